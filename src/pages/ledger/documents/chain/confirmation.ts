/*
 * Offers a button that exports one payment as a confirmation PDF through the bridge. A click looks
 * up the company's roster row, resolves the account holder with it, and sends an export of that
 * single transaction. The outcome is told in a toast, and thrown and returned failures end in the
 * same message.
 */
import { rosterRow } from '#pages/bank/chips/company';
import { resolveStatementHolder } from '#pages/bank/wallets/statement-holder';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { ipcErrorText } from '#pages/kit/format';
import { toast, toastError } from '#pages/kit/toast';
import type { StoredTransaction } from '#shared/bank-records';

/** Saves a signed confirmation of one payment, wherever the person chooses. */
export function confirmationButton(mcId: number, txn: StoredTransaction): HTMLElement {
  return button('Confirmation', {
    size: 'small',
    title: 'Generate an official payment-confirmation PDF (signed + QR)',
    busyLabel: 'Generating…',
    onClick: () => saveConfirmation(mcId, txn).catch(tellFailure),
  });
}

async function saveConfirmation(mcId: number, txn: StoredTransaction): Promise<void> {
  const client = await rosterRow(mcId);
  // Start, end and label of the period are all the payment's own day; without a date they are
  // empty.
  const day = txn.date || '';
  const answer = await bridge.exportHistory({
    managedClientId: mcId,
    format: 'pdf',
    docType: 'payment_confirmation',
    transactions: [txn],
    from: day,
    to: day,
    rangeLabel: day,
    clientLabel: client?.label || 'Tolvik',
    accountHolder: await resolveStatementHolder(mcId, client),
    accounts: [],
  });
  if (answer.ok) {
    toast(answer.notCertified ? `Payment confirmation saved. ${answer.notCertified}` : 'Payment confirmation saved');
  } else if (answer.error !== 'cancelled') {
    // A cancelled export is the person's own choice and gets no message.
    tellFailure(answer.error);
  }
}

function tellFailure(error: unknown): void {
  toastError(`Export failed: ${ipcErrorText(error, 'unknown error')}`);
}
