/** The brand's faces, embedded so that a PDF looks the same whatever fonts the computer has. */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { errorText } from '#shared/errors';
import { joinPresent } from '#shared/text';

/** IvyMode, the brand's title face, may not be redistributed. Marcellus fills its role until a deployment names its own file. */
const PDF_FONT_FILES = {
  text: '@fontsource-variable/raleway/files/raleway-latin-wght-normal.woff2',
  accents: '@fontsource-variable/raleway/files/raleway-latin-ext-wght-normal.woff2',
  titles: '@expo-google-fonts/marcellus/400Regular/Marcellus_400Regular.ttf',
  /** Twemoji's flags (CC BY 4.0). Not every system has its own. */
  flags: 'country-flag-emoji-polyfill/dist/TwemojiCountryFlags.woff2',
};

/** The letters of Croatian, Maltese and Turkish names, which the package keeps in a file of their own. */
const ACCENTS_RANGE = 'U+0100-0130, U+0132-0151, U+0154-02BA, U+1E00-1EFF';
const PDF_TITLE_SELECTORS = 'h1, h2, h3, .ac-name, .vp-title';
const TEXT_STACK = "Raleway, Flags, -apple-system, BlinkMacSystemFont, 'Helvetica Neue', Arial, sans-serif";

function fontSource(file: string): string {
  const [mediaType, format] = file.endsWith('.woff2') ? ['font/woff2', 'woff2'] : ['font/ttf', 'truetype'];
  const content = readFileSync(createRequire(import.meta.url).resolve(file), 'base64');
  return `url(data:${mediaType};base64,${content}) format('${format}')`;
}

function fontFace(family: string, file: string, rules: string): string {
  return `@font-face { font-family: ${family}; src: ${fontSource(file)}; font-style: normal; ${rules} }`;
}

function pdfFontCss({ forPage }: { forPage: boolean }): string {
  const rules = [
    fontFace('Raleway', PDF_FONT_FILES.text, 'font-weight: 100 900;'),
    fontFace('Raleway', PDF_FONT_FILES.accents, `font-weight: 100 900; unicode-range: ${ACCENTS_RANGE};`),
    forPage && fontFace('IvyMode', PDF_FONT_FILES.titles, 'font-weight: 400;'),
    forPage && fontFace('Flags', PDF_FONT_FILES.flags, 'unicode-range: U+1F1E6-1F1FF;'),
    `body { font-family: ${TEXT_STACK}; font-feature-settings: 'lnum'; }`,
    forPage && `${PDF_TITLE_SELECTORS} { font-family: IvyMode, ${TEXT_STACK}; font-synthesis: none; }`,
  ];
  return joinPresent(rules, '\n');
}

/** Read once a run. Empty styles print with the computer's own fonts. */
export const brandFonts = perRun(() => {
  try {
    return { pageCss: pdfFontCss({ forPage: true }), footerCss: pdfFontCss({ forPage: false }) };
  } catch (error) {
    log.info(`[export] brand fonts not read — ${errorText(error, 80)}`);
    return { pageCss: '', footerCss: '' };
  }
});

function styleElement(css: string): string {
  return `<style data-fonts="brand">${css}</style>`;
}

export function withPdfFonts(page: string, css: string): string {
  if (!css) return page;
  const headEnd = Math.max(page.indexOf('</head>'), 0);
  return page.slice(0, headEnd) + styleElement(css) + page.slice(headEnd);
}

/** The footer is printed as a document of its own, which inherits nothing from the page. */
export function withPdfFooterFonts(template: string, css: string): string {
  return template && css ? styleElement(css) + template : template;
}
