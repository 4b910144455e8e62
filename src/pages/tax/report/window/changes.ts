/*
 * Builds the card that tells what a rereading changed for one company: the moves between verdicts,
 * then a table of documents and a table of payments. The tables are cut to a fixed number of rows,
 * while their headings count everything. The CSV is fetched through the bridge at the click and is
 * not built from the report passed in.
 */
import type { RereadReport } from '#core/ai-jobs/reread/report';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { downloadCsv } from '#pages/kit/download';
import { muted } from '#pages/kit/text';
import { plural } from '#shared/text';
import type { TaxCompany } from '../../company';
import { noted, titledTable } from '../../parts';
import { DASH, money } from '../../words';
import { amountChange, verdictChange, verdictMoves } from './words';

/**
 * Applies to each table by itself. The sentence at the foot of the card spells the number out, so
 * both must change together. Exactly 300 rows bring no such sentence; 301 do.
 */
const SHOWN = 300;

async function saveCsv({ managedClientId, clientLabel }: TaxCompany): Promise<void> {
  const csv = await bridge.rereadReportCsv(managedClientId);
  // The optional `\r` in the pattern keeps a line that already ends in `\r\n` from getting a
  // second one.
  downloadCsv(`Documents-read-again-${clientLabel}`, csv.replace(/\r?\n/g, '\r\n'));
}

/** What reading the documents again has changed. */
export function changesCard(company: TaxCompany, report: RereadReport, onHide: () => void): HTMLElement {
  const { documentChanges, categoryChanges } = report;
  const actions = [
    button('Save CSV for the accountant', { onClick: () => saveCsv(company) }),
    button('Hide', { kind: 'quiet', onClick: onHide }),
  ];
  return card(
    { title: `Read again: ${plural(report.documents, 'document')}`, actions },
    muted(verdictMoves(report.verdicts)),
    titledTable(
      `Documents whose VAT verdict or amounts changed (${documentChanges.length})`,
      documentChanges.slice(0, SHOWN),
      [
        { title: 'Date', cell: ({ issueDate }) => issueDate ?? DASH },
        { title: 'Supplier', wrap: true, cell: ({ vendor, number }) => noted(vendor ?? DASH, number) },
        {
          title: 'Total',
          numeric: true,
          // One figure stands here when the total did not really change, since a row may be listed
          // for its verdict alone.
          cell: (change) => amountChange(change.totalBefore, change.totalAfter, change.currency),
        },
        {
          title: 'VAT',
          numeric: true,
          cell: (change) => amountChange(change.vatBefore, change.vatAfter, change.currency),
        },
        {
          title: 'VAT invoice',
          wrap: true,
          cell: (change) => noted(verdictChange(change.verdictBefore, change.verdictAfter), change.reason),
        },
      ],
    ),
    titledTable(`Payments whose category changed (${categoryChanges.length})`, categoryChanges.slice(0, SHOWN), [
      { title: 'Date', cell: ({ date }) => date || DASH },
      {
        title: 'Amount',
        numeric: true,
        // Tested against null, so that an amount of 0 is still written as money.
        cell: ({ amount, currency }) => (amount === null ? DASH : money(amount, currency)),
      },
      {
        title: 'Category',
        wrap: true,
        cell: ({ before, after, split }) => noted(`${before ?? 'none'} → ${after ?? 'none'}`, split),
      },
    ]),
    Math.max(documentChanges.length, categoryChanges.length) > SHOWN &&
      muted('The first 300 of each are shown — the CSV holds all.'),
  );
}
