/** A funding request as the owner reads it on paper. */
import { PDFDocument } from 'pdf-lib';
import { LEFT, RIGHT, Sheet } from '#sandbox/model/samples/sheet';
import type { CashCall } from '#shared/cash/forecast';
import { sumBy } from '#shared/collections';
import { capitalize, joinPresent } from '#shared/text';
import { longDayText } from '#shared/written-days';
import { MINUS, money2 } from '#shared/written-money';

/**
 * Lays out one funding request as a PDF. sectionsOf turns the request into headings with rows of
 * label and value, and paperOf draws them from the top down by moving the sheet's position before
 * each piece of text. A new row needs an entry in sectionsOf and no change to the drawing.
 */
const ACCENT = '#7a2840';

/** A row without a value is left out. */
type Rows = [label: string, value: string | null | undefined][];

function sectionsOf(call: CashCall): Record<string, Rows> {
  const { covers, working, breakdown } = call;
  // The built-in fonts have no minus sign.
  const money = (minor: number | null | undefined) =>
    typeof minor === 'number' ? money2(minor, call.currency).replace(MINUS, '-') : null;
  // Sections are printed in the order they stand here. The total under 'Money out' sums the
  // breakdown and can differ from the amount asked, which depends on the balance and the floor and
  // is rounded up when it comes from a top-up.
  return {
    Request: [
      ['To', call.to?.name],
      ['Amount', money(call.amount_minor)],
      ['Due', longDayText(call.due_on)],
      ['Covers', covers && `${longDayText(covers.from)} to ${longDayText(covers.to)}`],
      ['Reference', call.reference ?? 'Draft: given when it is sent'],
    ],
    'Why this amount': [
      ['Balance before', money(working?.balance_before_minor)],
      ['Lowest without this top-up', money(call.low_minor)],
      ['Floor', money(call.floor_minor)],
      ['Needed to stay at the floor', money(working?.needed_minor)],
    ],
    'Money out': [
      ...breakdown.map(({ what, minor }): Rows[number] => [capitalize(what.replaceAll('_', ' ')), money(minor)]),
      ['Total', money(sumBy(breakdown, ({ minor }) => minor))],
    ],
  };
}

export function paperName(call: CashCall, companyName: string): string {
  return `${joinPresent(['Funding request', companyName, money2(call.amount_minor, call.currency)])}.pdf`;
}

export async function paperOf(call: CashCall, companyName: string): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  const sheet = new Sheet(pdf, ACCENT);
  sheet.advance(86);
  sheet.text('Funding request', LEFT, sheet.y, { size: 22, color: sheet.accent });
  sheet.advance(22);
  sheet.text(companyName, LEFT, sheet.y, { size: 13, bold: true });
  for (const [heading, rows] of Object.entries(sectionsOf(call))) {
    sheet.advance(36);
    sheet.text(heading, LEFT, sheet.y, { size: 10.5, bold: true, color: sheet.accent });
    sheet.advance(6);
    sheet.rule(sheet.y);
    for (const [label, value] of rows) {
      // The skip comes before the advance, so a row that is left out leaves no gap. An amount of
      // zero is still printed, because it is already text by now.
      if (!value) continue;
      sheet.advance(18);
      sheet.text(label, LEFT, sheet.y, { size: 10.5 });
      sheet.text(value, RIGHT, sheet.y, { size: 10.5, align: 'right' });
    }
  }
  return pdf.save();
}
