/** Lays an official paper out as an A4 certificate. */

import { hasDayShape } from '#shared/days';
import { longDayText } from '#shared/written-days';
import type { SamplePaper } from './papers';
import { FOOTER_TOP, LABEL, LEFT, MUTED, markedPdf, RIGHT, Sheet, WIDTH } from './sheet';

/**
 * Draws a paper as a centred heading with a table of facts below, whatever its kind. drawPaper
 * takes out the fields for the heading and hands each remaining one that is not empty to drawFact,
 * which labels the row with the field's key. A fact added to a paper thus gets a row without a
 * change here.
 */
const ACCENT = '#1f3a5f';
const ROW_HEIGHT = 21;
const VALUES_LEFT = 220;

function drawFact(sheet: Sheet, key: string, value: string): void {
  sheet.advance(ROW_HEIGHT);
  // A key becomes its label: callSign turns into "call Sign" and then "CALL SIGN".
  sheet.text(key.replace(/[A-Z]/g, ' $&').toUpperCase(), LEFT, sheet.y, LABEL);
  sheet.text(hasDayShape(value) ? longDayText(value) : value, VALUES_LEFT, sheet.y, { width: RIGHT - VALUES_LEFT });
  sheet.rule(sheet.y + 7);
}

export function drawPaper(paper: SamplePaper, mark: string): Promise<Buffer> {
  // docType and country are taken out only to keep them from becoming rows.
  const { docType: _docType, country: _country, title, issuer, documentNumber, vessel, ...facts } = paper;
  return markedPdf(title, mark, (pdf) => {
    const sheet = new Sheet(pdf, ACCENT);
    sheet.box(0, 0, WIDTH, 8, sheet.accent);
    sheet.text(issuer.toUpperCase(), WIDTH / 2, 78, { bold: true, color: MUTED, align: 'center' });
    sheet.text(title, WIDTH / 2, 118, { size: 25, color: sheet.accent, align: 'center' });
    sheet.text(`No. ${documentNumber}`, WIDTH / 2, 140, { color: MUTED, align: 'center' });
    sheet.y = 170;
    for (const [key, value] of Object.entries({ ...vessel, ...facts })) if (value) drawFact(sheet, key, value);
    sheet.text('Specimen. This paper is made up and certifies nothing.', LEFT, FOOTER_TOP + 39, { color: MUTED });
  });
}
