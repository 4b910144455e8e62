import { log } from '#core/base/log';
import { renderQrSvg } from '#core/base/qr';
import { nextTurn } from '#shared/async';
import type { StatementData } from '../records';
import { DASH } from '../vocabulary';
import { Html, html } from './html';

const PLAIN_SIZE = 132;
const SMALLEST_CERTIFIED_SIZE = 170;
const MODULE_MM = 0.33;
const PIXELS_PER_MM = 96 / 25.4;

/** The code of a link, which in the PDF can also be clicked. Null when it cannot be drawn. */
export async function makeVerifyQrSvg(url: string, hoverTitle = 'Open the linked page'): Promise<Html | null> {
  try {
    const svg = new Html(await renderQrSvg(url));
    return html`<a class="qr" href="${url}" title="${hoverTitle}">${svg}</a>`;
  } catch (error) {
    log.warn('[export] verification QR generation failed — code omitted:', error);
    return null;
  }
}

/** A register can hold thousands. Ask for them one after the other, and each is drawn in a turn of its own. */
export async function makeDocumentQrSvg(url: string): Promise<Html | null> {
  await nextTurn();
  return makeVerifyQrSvg(url, 'Scan to view the document');
}

/** In pixels. A certificate makes the link longer, and the code grows with it so that a phone can still read it. */
export function verifyQrSize(code: Html | null, { delegation }: Pick<StatementData, 'delegation'>): number {
  if (!delegation) return PLAIN_SIZE;
  const modules = Number(/viewBox="0 0 (\d+)/.exec(code?.markup ?? '')?.[1] ?? 0);
  return Math.max(SMALLEST_CERTIFIED_SIZE, Math.ceil(modules * MODULE_MM * PIXELS_PER_MM));
}

/** The cell of a register's row that opens the row's document. */
export async function qrCell(url: string | null | undefined): Promise<Html> {
  const code = url && (await makeDocumentQrSvg(url));
  return code ? html`<td><div class="row-qr">${code}</div></td>` : html`<td class="dim small">${url || DASH}</td>`;
}
