/*
 * Turns a page and its footer into a print job with the brand fonts put in, then has the host
 * print it and saves the result at the given path.
 */
import { saveChosenFile } from '#core/base/files';
import { host } from '#core/base/host';
import type { PrintJob } from '#host/host';
import { brandFonts, withPdfFonts, withPdfFooterFonts } from './pdf-fonts';
import type { PageArtifact } from './records';

type Printable = Pick<PageArtifact, 'html' | 'footerHtml'>;

/**
 * If the fonts could not be read, both styles are empty and the HTML passes through unchanged.
 */
export function printJobOf({ html, footerHtml }: Printable): PrintJob {
  const { pageCss, footerCss } = brandFonts();
  return {
    html: withPdfFonts(html, pageCss),
    footerHtml: withPdfFooterFonts(footerHtml, footerCss),
    marginsInches: { top: 0.5, right: 0.5, bottom: 0.55, left: 0.5 },
  };
}

/** Replaces any file at the path, but only once the page has been printed. */
export async function printPdf(filePath: string, artifact: Printable): Promise<void> {
  await saveChosenFile(filePath, await host().printToPdf(printJobOf(artifact)));
}
