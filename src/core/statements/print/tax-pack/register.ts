/** Every invoice of a jurisdiction, each with a code that opens its hosted copy. */
import { mapConcurrently } from '#shared/async';
import { asCounted } from '#shared/document-kinds';
import { joinPresent, plural } from '#shared/text';
import type { IssueCode, RegisterEntry } from '../../tax-pack/records';
import { DASH, signed } from '../../vocabulary';
import { block, type Html, html } from '../html';
import { qrCell } from '../qr';
import { numCell, table, wideRow } from '../tables';
import { issueChips, section } from '../vocabulary';

const REGISTER_NOTE =
  'Every invoice in this jurisdiction for the period. Scan a QR to open the original document (hosted copy). Amber marks are data gaps the operator still needs to close; red marks mean the document cannot support a VAT claim as it stands.';

/**
 * Keyed by the entry's `bucket`; a new bucket needs its word here.
 */
const FLOWS = { output: 'Sale', input: 'Purchase', unlinked: 'Unlinked' };

/**
 * Keyed by the entry's `fiscal` state. The tone ends up as a CSS class on the badge.
 */
const BADGES = {
  valid: { tone: 'ok', words: 'VAT invoice' },
  pending: { tone: 'warn', words: 'pending' },
  review: { tone: 'warn', words: 'to check' },
  invalid: { tone: 'bad', words: 'not valid' },
};

/**
 * `statusCell` drops these codes from the chips, because the badge already says the same in words.
 */
const TOLD_BY_BADGE: readonly IssueCode[] = ['fiscal_pending', 'fiscal_invalid', 'fiscal_review', 'not_read'];

/**
 * Null means the figure is unknown and gives a dash; a zero is still printed as a number.
 */
function figure(entry: RegisterEntry, amount: number | null): string {
  return amount === null ? DASH : signed(asCounted(entry, amount), entry.currency);
}

function flowCell({ bucket, transferId, transactionDate }: RegisterEntry): Html {
  // The date sits inside the transaction's block, so it appears only when there is a `transferId`.
  const day = transactionDate && html` · <span class="nowrap">${transactionDate}</span>`;
  return html`<td class="dim">${FLOWS[bucket]}${transferId && block('small', block('mono', [`txn ${transferId}`, day]))}</td>`;
}

function statusCell({ fiscal, issues, claimStatus, claimable, claimedIn, currency }: RegisterEntry): Html {
  const { tone, words } = BADGES[fiscal];
  // An unread document is also pending, and the more exact words replace "pending".
  const isUnread = fiscal === 'pending' && issues.includes('not_read');
  const claim = joinPresent([`reclaim ${signed(claimable ?? 0, currency)}`, claimedIn && `in ${claimedIn}`], ' ');
  // Null or zero claims get no line, even when the status is `claimable`.
  const reclaim = claimStatus === 'claimable' && claimable ? claim : null;
  return html`<td>
    <div><span class="status nowrap ${tone}">${isUnread ? 'not read yet' : words}</span></div>
    ${block('small good', reclaim)}${issueChips(issues.filter((issue) => !TOLD_BY_BADGE.includes(issue)))}
  </td>`;
}

/**
 * Its cells follow the order of the heads in `registerSection`. The rate is compared with null
 * instead of tested for truth, so that a rate of 0 still prints "0%".
 */
async function entryRow(entry: RegisterEntry): Promise<Html> {
  return html`<tr>
    <td class="dim nowrap">${entry.issueDate || DASH}</td>
    <td>${entry.vendorName || DASH}${block('sub', block('mono', entry.supplierVatId))}</td>
    <td class="mono">${entry.invoiceNumber || DASH}</td>
    ${flowCell(entry)}
    ${numCell(figure(entry, entry.subtotal))}
    ${numCell([figure(entry, entry.vatAmount), block('sub', entry.vatRate !== null && `${entry.vatRate}%`)])}
    ${numCell([figure(entry, entry.total), block('sub', entry.currency)])}
    ${statusCell(entry)}
    ${await qrCell(entry.capabilityUrl)}
  </tr>`;
}

export async function registerSection(register: readonly RegisterEntry[]): Promise<Html | null> {
  // Entries are worked through with a limit of 1, so the codes are not all drawn at once for a
  // long register.
  const rows = await mapConcurrently(register, 1, entryRow);
  // The empty row spans 9 columns because there are 4 + 3 + 2 heads; a new column changes that
  // number too.
  const entries = table({
    heads: ['Date', 'Supplier / customer', 'Invoice no.', 'Flow'],
    figures: ['Net', 'VAT', 'Total'],
    lastHeads: ['Status', 'Doc'],
    rows: rows.length > 0 ? rows : wideRow('empty', 9, 'No invoices for this jurisdiction in the period.'),
  });
  // The wrapper puts the register on a new page, where a section that comes first drops its top
  // margin.
  return block(
    'new-page',
    section(`Invoice register · ${plural(register.length, 'document')}`, REGISTER_NOTE, entries),
  );
}
