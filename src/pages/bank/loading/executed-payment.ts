/** Showing a payment in the ledger just after it was sent. */
import { bridge } from '#pages/kit/bridge';
import type { PageEvents } from '#pages/kit/page-events';
import { toast } from '#pages/kit/toast';
import { focusTransactionRow } from '#pages/ledger/focus';
import { endActivity, setActivity } from '#pages/sync/activity';
import type { StoredTransaction } from '#shared/bank-records';
import { sleep } from '#shared/clock';
import { localDay } from '#shared/days';
import { HALF_CENT } from '#shared/money';
import { bankState, inScopeId, rowMc } from '../state';
import { refreshBank } from './refresh';

type Payment = PageEvents['quendrill:payment-executed'];

/** The bank needs a moment before it lists a payment. */
const POSTING_MS = 2500;

export async function followPayment(payment: Payment): Promise<void> {
  const id = payment.managedClientId;
  setActivity('bank', { label: 'Payment sent — refreshing…' });
  await sleep(POSTING_MS);
  if (!inScopeId(id)) return readUnseen(id);
  await refreshBank(id, { forceFresh: true, awaitHistory: true, afterPayment: true });
  if (inScopeId(id)) highlightExecutedPayment(payment);
}

/** Sent from a home, or with another company in the Bank tab: whatever opens next has the payment and the new balance. */
async function readUnseen(id: number): Promise<void> {
  await bridge.bankAccounts(id).catch(() => null);
  await bridge.bankSyncHistory(id, { latest: true }).catch(() => null);
  endActivity('bank');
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
