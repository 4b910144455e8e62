/** The hosted documents that support a statement, each listed once with the payments it settles. */
import { getOrCreate, unique } from '#shared/collections';
import { roleCaption } from '#shared/document-kinds';
import { joinPresent } from '#shared/text';
import type { StatementDoc, StatementRow } from '../../records';
import { DASH, directedAmount, signed } from '../../vocabulary';
import { block, type Html, html } from '../html';
import { makeDocumentQrSvg } from '../qr';
import { numCell } from '../tables';
import { section, unsigned } from '../vocabulary';

const LEGEND = [
  '● documented',
  'scan any QR to view the original document',
  'OWN FUNDS marks owner-funded movements',
  'OWN TRANSFER marks movements between the holder’s own accounts (excluded from categories and P&L)',
].join(' \u00a0·\u00a0 ');

/**
 * Narrows a document to one whose link is present, so the code lookups below need no null check on
 * it.
 */
type HostedDoc = StatementDoc & { capabilityUrl: string };

/**
 * `doc` is the copy from the first row that carried the document, and the printed role, supplier
 * and amount come from it. `payments` gains one text for each later row as well.
 */
interface Entry {
  number: number;
  doc: HostedDoc;
  payments: string[];
}

export interface Register {
  /** By document id, in the order in which the ledger first meets them. */
  entries: ReadonlyMap<number, Entry>;
  /** By link. A code is drawn once, however often it is printed. */
  codes: ReadonlyMap<string, Html | null>;
}

export function hostedDocs({ docs }: StatementRow): HostedDoc[] {
  // An empty link counts as missing. `documentationWords`, the ledger and the register share this
  // test, so they agree on which documents are listed.
  return docs.filter((doc): doc is HostedDoc => Boolean(doc.capabilityUrl));
}

function paymentWords({ txn }: StatementRow, { allocatedAmount, total }: StatementDoc): string {
  // The share is stated only when both figures are known, as for 40 allocated out of a total of
  // 100. A zero is a known figure and is printed.
  const share =
    allocatedAmount !== null && total !== null ? ` (${unsigned(allocatedAmount)} of ${unsigned(total)})` : '';
  return joinPresent([txn.date, `${signed(directedAmount(txn), txn.currency)} ${txn.currency}${share}`]);
}

export async function buildRegister(rows: readonly StatementRow[]): Promise<Register> {
  const entries = new Map<number, Entry>();
  for (const row of rows) {
    for (const doc of hostedDocs(row)) {
      // The size is read before the new entry is stored, so numbering starts at 1 and has no gaps.
      // Rows carrying documents 7, 9 and 7 again give 7 number 1 and 9 number 2, and the third row
      // only adds a payment to number 1.
      const entry = getOrCreate(entries, doc.invoiceId, (): Entry => ({ number: entries.size + 1, doc, payments: [] }));
      entry.payments.push(paymentWords(row, doc));
    }
  }
  // The rows' own links are collected beside those of their documents, because the ledger prints a
  // code for a row that has no linked document. Missing links become empty arrays and vanish in
  // the flattening.
  const links = unique(rows.flatMap((row) => [row, ...row.docs]).flatMap((item) => item.capabilityUrl || []));
  const codes = new Map<string, Html | null>();
  // Each code is awaited before the next is begun. A null result is stored as it is, and the
  // ledger then prints nothing in its place.
  for (const link of links) codes.set(link, await makeDocumentQrSvg(link));
  return { entries, codes };
}

function entryRow({ number, doc, payments }: Entry, codes: Register['codes']): Html {
  // An unknown supplier, number, date or total is shown as a dash. Only a null total counts as
  // unknown, so a total of zero is printed as an amount.
  return html`<tr>
    <td class="nowrap">№${number}</td>
    <td class="small nowrap">${roleCaption(doc.role)}</td>
    <td>${doc.vendorName || DASH}</td>
    <td>${doc.docNumber || DASH}</td>
    <td class="nowrap">${doc.docDate || DASH}</td>
    ${numCell(doc.total === null ? DASH : [unsigned(doc.total, doc.currency), block('sub', doc.currency)])}
    <td>${payments.map((payment) => block('small', payment))}</td>
    <td>${block('row-qr', codes.get(doc.capabilityUrl))}</td>
  </tr>`;
}

export function renderRegister({ entries, codes }: Register): Html | null {
  // With no linked documents there is no section at all, not even the legend.
  if (entries.size === 0) return null;
  // The entries are printed in the order in which they were added to the map, which is also the
  // order of their numbers, so no sort is needed.
  const listing = html`<table class="register">
    <thead><tr>
      <th>№</th><th>Role</th><th>Supplier</th><th>Doc №</th><th>Date</th>
      <th class="num">Amount</th><th>Transaction(s)</th><th>QR</th>
    </tr></thead>
    <tbody>${[...entries.values()].map((entry) => entryRow(entry, codes))}</tbody>
  </table>`;
  return section('Document register', null, [listing, block('note legend', LEGEND)]);
}
