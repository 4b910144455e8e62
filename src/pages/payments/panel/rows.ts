/** One payment of the Payments panel: a row, or its approval card while it is with the owner. */
import './panel.css';
import type { ApprovalItem } from '#core/payments/approval';
import type { ListedPayment } from '#core/payments/records';
import { amount } from '#pages/kit/amount';
import { bridge } from '#pages/kit/bridge';
import { button, markBusy } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { fmtMoney } from '#pages/kit/format';
import { row, stack } from '#pages/kit/layout';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { muted, strong, toned, truncated } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { joinPresent } from '#shared/text';
import { approvalCard } from '../approval-cards';
import { when } from '../approval-cards/words';
import {
  bankWords,
  type CancelNote,
  cancelConfirm,
  isCancellable,
  isOnItsWay,
  isShownAsAsked,
  maybeAtBank,
  statusWords,
} from './model';

/** What a row knows of its panel. */
export interface RowHost {
  approvals: readonly ApprovalItem[];
  /**
   * Results of cancels by payment id; the panel adds to them, a row only reads.
   */
  notes: ReadonlyMap<number, CancelNote>;
  /**
   * True when rows must say which bank they belong to.
   */
  namesBanks: boolean;
  /** Whoever prepares payments may also cancel them. */
  mayPrepare: boolean;
  mayPay: boolean;
  reload(): Promise<void>;
  /**
   * Settles after the panel has reloaded, and turns a failed call into a note.
   */
  cancel(payment: ListedPayment): Promise<void>;
  /**
   * Opens the payment form on this same payment, with its existing key.
   */
  resume(payment: ListedPayment, heading: string): void;
}

const MAYBE_AT_BANK =
  'The bank may already have it. Send it again to finish it — the same payment, under its own key, so it is never paid twice.';
const OTHERS_FINISH = 'The bank may already have it. Whoever makes the company’s payments finishes it.';
const OTHERS_SEND = 'Whoever makes the company’s payments sends it.';

/**
 * An approval card is used only while the payment counts as asked and an approval for it exists. A
 * pending payment with the error “Timed out” gets a plain row even if it was approved, because the
 * open question is then whether the bank has it.
 */
export function paymentRow(payment: ListedPayment, host: RowHost): HTMLElement {
  const outcome = host.notes.get(payment.id);
  // The filter matters for the card: `append` would write a null or an undefined as visible text,
  // so only real nodes may pass.
  const notes = [
    ...[payment.otherAccount, payment.rival].map((words) => words && muted(toned('warn', `${words}.`))),
    outcome && el('div', { role: 'status' }, muted(outcome.ok ? outcome.note : toned('bad', outcome.note))),
  ].filter((each) => each instanceof Node);
  const approval = isShownAsAsked(payment) && host.approvals.find(({ paymentId }) => paymentId === payment.id);
  if (!approval) return plainRow(payment, host, notes);
  const card = approvalCard(approval, {
    onChanged: host.reload,
    isPreparers: host.mayPrepare || host.mayPay,
    onSend: host.mayPay ? () => host.resume(payment, 'Send the approved payment') : undefined,
    firstAction: cancelButton(payment, host),
  });
  // Without the right to pay the card has no send action, so this line says who sends it.
  if (approval.state === 'approved' && !host.mayPay) card.append(muted(OTHERS_SEND));
  card.append(...notes);
  return card;
}

function statusChip(payment: ListedPayment): HTMLElement {
  // Must come first: a payment on its way has a transfer id, so `maybeAtBank` is true for it as
  // well and the chip would say that the bank is being checked.
  if (isOnItsWay(payment)) return chip('On its way', 'warn');
  const { text, tone } = statusWords(payment.status, payment.bankName, maybeAtBank(payment));
  return chip(text, tone);
}

function plainRow(payment: ListedPayment, host: RowHost, notes: Content): HTMLElement {
  const { beneficiaryName, toAccount, type, bankName, createdAt, reference, error } = payment;
  // Pending with a transfer id but no bank state is in doubt and may be sent again. Once a bank
  // state is known and there is no error, it is on its way and gets no send button.
  const isInDoubt = maybeAtBank(payment) && !isOnItsWay(payment);
  // Never true together with `isInDoubt`, so a row has one send button at most. A draft matches
  // neither and offers only its cancel.
  const isUnsent = payment.status === 'pending' && !maybeAtBank(payment);
  return el(
    'div',
    { class: 'pay-row' },
    stack(
      { gap: 1 },
      row({}, strong(truncated(beneficiaryName || toAccount || type.toUpperCase())), statusChip(payment)),
      muted(joinPresent([host.namesBanks && bankName, when(createdAt), reference, error])),
      isInDoubt && muted(toned('warn', host.mayPay ? MAYBE_AT_BANK : OTHERS_FINISH)),
      isUnsent && !host.mayPay && muted(OTHERS_SEND),
      notes,
    ),
    amount(payment.amount, payment.currency),
    isCancellable(payment) &&
      row(
        { justify: 'end', class: 'pay-row-actions' },
        cancelButton(payment, host),
        isInDoubt &&
          host.mayPay &&
          button('Send again…', { onClick: () => host.resume(payment, 'Send the payment again') }),
        isUnsent && host.mayPay && button('Send…', { onClick: () => host.resume(payment, 'Send the payment') }),
        payment.status === 'awaiting_bank' && button('Refresh', { onClick: () => askBank(payment, host) }),
      ),
  );
}

/**
 * A call that throws becomes null and gets the general sentence, while a refusal shows the bank's
 * own words if there are any. The list is reloaded in both cases.
 */
async function askBank({ id }: ListedPayment, host: RowHost): Promise<void> {
  const answer = await bridge.paymentRefreshAtBank(id).catch(() => null);
  if (!answer?.ok) toast(answer?.error || 'The bank did not answer', { tone: 'error' });
  else if (answer.detail) toast(answer.detail);
  await host.reload();
}

/**
 * Shared by the plain row and the approval card. It gives null to anyone who may not prepare
 * payments.
 */
function cancelButton(payment: ListedPayment, host: RowHost): HTMLElement | null {
  if (!host.mayPrepare) return null;
  async function cancelPayment(control: HTMLButtonElement): Promise<void> {
    // Asked before the button turns busy, so “Keep it” leaves everything as it was.
    if (!(await confirmSheet(cancelConfirm(payment, fmtMoney)))) return;
    const rest = markBusy(
      control,
      payment.status === 'awaiting_bank' ? `Asking ${bankWords(payment)}…` : 'Cancelling…',
    );
    // The button stays busy through the cancel and the reload that ends it, and is released even
    // if that fails.
    await host.cancel(payment).finally(rest);
  }
  return button('Cancel payment…', { kind: 'quiet', onClick: (control) => void cancelPayment(control) });
}
