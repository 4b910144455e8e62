/** The owner's report as a PDF to read and a CSV to count with. */
import { PDFDocument } from 'pdf-lib';
import { LEFT, RIGHT, Sheet } from '#sandbox/model/samples/sheet';
import type { OwnerReport } from '#shared/budget/service-reports/owner-report';
import { signed0 } from '#shared/budget/words/formats';
import { sumBy } from '#shared/collections';
import { BYTE_ORDER_MARK, csvEscape } from '#shared/csv';
import { joinPresent } from '#shared/text';
import { dayAndMonth } from '#shared/written-days';
import { MINUS, money0, plainHundredths } from '#shared/written-money';

/**
 * Turns one owner report into two downloads: a PDF of headed label-and-amount sections, and a CSV
 * of the budget lines by month. For the PDF, sectionsOf first flattens the report into strings
 * that are already formatted, and reportPdf then draws them top to bottom on one Sheet, whose `y`
 * is the shared cursor. The CSV bypasses those sections and reads `by_month` directly, so its
 * figures come out as plain hundredths for a spreadsheet to add up.
 */
const ACCENT = '#7a2840';

type Rows = [label: string, value: string][];

/**
 * The order of the keys is the order of the printed sections. A section the report lacks becomes
 * an empty array, which reportPdf passes over; only `year` has to be there, as it is read without
 * a check.
 */
function sectionsOf({ currency, sections }: OwnerReport): Record<string, Rows> {
  // The built-in fonts have no minus sign.
  const plain = (words: string) => words.replaceAll(MINUS, '-');
  const money = (minor: number) => plain(money0(minor, currency ?? 'EUR'));
  const difference = (minor: number) => plain(signed0(minor, currency ?? 'EUR'));
  const { year, over, charters, cash, apa, reconciliation, moves, by_month } = sections;
  return {
    'Where the year ends': [
      ['Budget', money(year.budget_minor)],
      ['Projected', money(year.projected_minor)],
      ['Difference', difference(year.delta_minor)],
      ['Paid', money(year.paid_minor)],
      ['Committed', money(year.committed_minor)],
    ],
    'What is over and why': (over?.rows ?? []).map(({ name, delta_minor, note }) => [
      joinPresent([name, note?.text]),
      difference(delta_minor),
    ]),
    Charters: charters
      ? [
          ['Charter fees', money(charters.fees_minor)],
          ['Net income', money(charters.net_income_minor)],
          ['Net cost of ownership', money(charters.net_cost_minor)],
        ]
      : [],
    'Cash in the next 60 days': (cash?.topups ?? []).map(({ due_on, amount_minor }) => [
      `Funding request due ${dayAndMonth(due_on)}`,
      money(amount_minor),
    ]),
    APA: (apa?.rows ?? []).map(({ name, received_minor, currency: paidIn }) => [
      `${name}, received`,
      plain(money0(received_minor, paidIn ?? currency ?? 'EUR')),
    ]),
    Reconciliation: (reconciliation?.accounts ?? []).map(({ role, balance_minor }) => [role, money(balance_minor)]),
    Moves: (moves?.open ?? []).map(({ from, to, amount_minor }) => [`${from.name} to ${to.name}`, money(amount_minor)]),
    'Lines of the year': (by_month?.lines ?? []).map(({ name, budget_minor }) => [name, money(budget_minor)]),
  };
}

export async function reportPdf(report: OwnerReport): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  const sheet = new Sheet(pdf, ACCENT);
  sheet.advance(86);
  sheet.text(report.title ?? 'Owner report', LEFT, sheet.y, { size: 22, color: sheet.accent });
  sheet.advance(22);
  sheet.text(joinPresent([report.yacht, report.as_of_day_words], ' - '), LEFT, sheet.y, { size: 13, bold: true });
  for (const [heading, rows] of Object.entries(sectionsOf(report))) {
    // Without this, an empty section would still print its heading and rule.
    if (rows.length === 0) continue;
    sheet.advance(36);
    sheet.text(heading, LEFT, sheet.y, { size: 10.5, bold: true, color: sheet.accent });
    sheet.advance(6);
    sheet.rule(sheet.y);
    for (const [label, value] of rows) {
      // The cursor moves before each draw, and label and value share the same `y`. A section of
      // two rows asks for 36 + 6 + 2 × 18 = 78 units.
      sheet.advance(18);
      sheet.text(label, LEFT, sheet.y, { size: 10, width: RIGHT - LEFT - 100 });
      sheet.text(value, RIGHT, sheet.y, { size: 10, align: 'right' });
    }
  }
  return pdf.save();
}

/** A row for each line, with its months as planned. */
export function reportCsv({ currency, sections: { by_month } }: OwnerReport): string {
  // A report without months still gives a table: the header and the total row.
  const { keys = [], lines = [], totals_minor = [] } = by_month ?? {};
  const rows = lines.map(({ head, name, monthly_minor, budget_minor }) => [
    head,
    name,
    ...monthly_minor.map(plainHundredths),
    plainHundredths(budget_minor),
  ]);
  // The empty first cell keeps 'Total' under the Line column. The month totals come ready from the
  // report, while the year's total is summed here from the lines.
  const total = [
    '',
    'Total',
    ...totals_minor.map(plainHundredths),
    plainHundredths(sumBy(lines, ({ budget_minor }) => budget_minor)),
  ];
  const table = [['Head', 'Line', ...keys, `Year (${currency})`], ...rows, total];
  return BYTE_ORDER_MARK + table.map((cells) => cells.map(csvEscape).join(',')).join('\r\n');
}
