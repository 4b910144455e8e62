/** Showing a payment in the ledger just after it was sent. */
import { isShown } from '#pages/kit/el';
import type { PageEvents } from '#pages/kit/page-events';
import { isModalOpen } from '#pages/kit/sheets';
import { toast } from '#pages/kit/toast';
import { focusTransactionRow } from '#pages/ledger/focus';
import { region } from '#pages/navigation/frame';
import { setActivity } from '#pages/sync/activity';
import type { StoredTransaction } from '#shared/bank-records';
import { isRecent, now, sleep } from '#shared/clock';
import { localDay, MINUTE_MS, SECOND_MS } from '#shared/days';
import { HALF_CENT } from '#shared/money';
import { bankState, inScopeId, rowMc } from '../state';
import { refreshBank } from './refresh';

type Payment = PageEvents['quendrill:payment-executed'];

/** The bank needs a moment before it lists a payment. */
const POSTING_MS = 2500;

/** Whoever pays again so soon pays in a row, and goes on to the next. */
const IN_A_ROW_MS = 5 * MINUTE_MS;
const THROUGH_AFTER_MS = 20 * SECOND_MS;

let latest: { payment: Payment; at: number } | null = null;

/**
 * Only for whoever sees the tab, as it takes the requests of another payment. The core reads the bank in any case, once nobody pays
 * any more.
 */
export async function followPayment(payment: Payment): Promise<void> {
  const id = payment.managedClientId;
  const wait = latest && isRecent(latest.at, IN_A_ROW_MS) ? THROUGH_AFTER_MS : POSTING_MS;
  latest = { payment, at: now() };
  const isLatest = () => latest?.payment === payment;
  do await sleep(wait);
  while (isLatest() && isModalOpen());
  if (!isLatest() || !inScopeId(id) || !isShown(region('bank-body'))) return;
  setActivity('bank', { label: 'Payment sent — refreshing…' });
  await refreshBank(id, { forceFresh: true, awaitHistory: true, afterPayment: true });
  if (inScopeId(id)) highlightExecutedPayment(payment);
}

function highlightExecutedPayment({ managedClientId, amount, currency, bankTransferId }: Payment): void {
  const rows = bankState.loadedTxns.filter((row) => row.id !== null && rowMc(row) === managedClientId);
  const looksLikeIt = (row: StoredTransaction) =>
    row.direction === 'out' &&
    row.currency === currency &&
    Math.abs(Math.abs(row.amount) - Math.abs(amount)) < HALF_CENT &&
    (row.date ?? '') >= localDay();
  const found = rows.find(({ id }) => String(id) === String(bankTransferId)) ?? rows.find(looksLikeIt);
  if (found) focusTransactionRow(String(found.id), managedClientId);
  else toast('Payment sent — it will appear in the ledger once the bank posts it');
}
