/** The steps that the signed-in person may take on a bill. The service says which. */
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { type MenuItem, menuButton } from '#pages/kit/menu';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { pageEdition } from '#pages/navigation/edition';
import { type BillDetail, canCorrect, canFillIn } from '#shared/bills/detail';
import { payableFromWords } from '#shared/bills/words';
import { FILLED_IN, fillInSheet } from '../fill-in';
import { confirmDiscard, MAIL_DONE } from '../unknown-mail';
import { plainMoney } from '../words';
import { billPayOffer } from '../words/offer';
import { act } from './act';
import { alreadyPaid, payFlow, payWithCash } from './pay';
import type { Screen } from './screen';
import { adviceSheet, askSheet, declineSheet, duplicateSheet, infoSheet, rejectSheet } from './sheets';

/**
 * Turns the `can` flags of one bill into its buttons, and gives each button the step that it
 * starts. A step that needs no further answer goes straight to `act`, which sends it, shows the
 * refusal or the `done` words, and reloads the board. The others first open a sheet or a
 * confirmation, and paying is handed to `payFlow`. Nothing is remembered between two drawings:
 * each handler keeps the bill with which its button was drawn.
 */
const NOT_A_BILL = 'Not a bill — moved to Records';

/** The view-only edition decides on bills, but pays none. */
function asOffered(bill: BillDetail): BillDetail {
  // Clearing `pay` also takes "Paid with cash" out of the menu, which tests the same flag. `can`
  // is copied along with the bill, so the served bill keeps its own flags.
  if (pageEdition() !== 'lanternwick') return bill;
  return { ...bill, can: { ...bill.can, pay: false, already_paid: false } };
}

/** `payableAt` is given while the bill's payee is too new to be paid. */
export function billActions(screen: Screen, served: BillDetail, payableAt: string | null): HTMLElement {
  // Everything below works on this narrowed bill. A button or handler that was given `served`
  // instead would bring back the payment that this edition leaves out.
  const bill = asOffered(served);
  const { can, payreq } = bill;
  // Whoever may approve is not offered advice as well. The filter drops the false entries and the
  // null of an empty menu, so the length tells below whether there is a row to draw.
  const others = [
    can.ask && button('Ask…', { onClick: () => askSheet(screen, bill) }),
    can.info && button('Needs info', { onClick: () => infoSheet(screen, bill) }),
    can.advice && !can.approve && button('Give advice…', { onClick: () => adviceSheet(screen, bill) }),
    can.deny &&
      button(payreq ? 'Decline…' : 'Reject…', {
        kind: 'caution',
        // The sheet is chosen by the same test as the label, so the two must change together.
        onClick: () => (payreq ? declineSheet : rejectSheet)(screen, bill),
      }),
    moreMenu(screen, bill),
  ].filter(Boolean);
  return el(
    'div',
    { class: 'tp-actions' },
    mailButtons(screen, bill),
    payButton(screen, bill, payableAt),
    canFillIn(bill) &&
      button('Fill it in…', {
        kind: 'primary',
        size: 'large',
        onClick: () => fillIn(screen, bill),
      }),
    can.approve && approveButton(screen, bill),
    others.length > 0 && row({ wrap: true }, others),
  );
}

/**
 * Shown only while the trust in the mail is unknown and at least one of the two answers is
 * allowed; null otherwise, so no empty row is left. Accepting is sent at once, while discarding
 * asks first.
 */
function mailButtons(screen: Screen, bill: BillDetail): Content {
  const { can, mailTrust } = bill;
  if (mailTrust !== 'unknown' || !(can.accept || can.discard)) return null;
  const accept = () => act(screen, bill, { action: 'accept', done: MAIL_DONE.accept });
  return row(
    {},
    can.accept && button('Accept', { kind: 'primary', size: 'large', onClick: accept }),
    can.discard && button('Discard', { kind: 'caution', size: 'large', onClick: () => discard(screen, bill) }),
  );
}

/**
 * `billPayOffer` decides whether there is a button at all; without one, its reason is shown as
 * text if it gives any. A payee who is too new leaves the button in view but disabled, with the
 * words on when it can be used. `paintBill` passes null for a bill in state "paying", so "Open the
 * payment" is never held back by that wait.
 */
function payButton(screen: Screen, bill: BillDetail, payableAt: string | null): Content {
  const { show, onePress, why } = billPayOffer(bill, screen.personal);
  if (!show) return why && muted(why);
  const words = onePress ? `Pay ${plainMoney(bill.money.amount, bill.money.currency)}` : 'Pay';
  return [
    button(bill.state === 'paying' ? 'Open the payment' : words, {
      kind: 'primary',
      size: 'large',
      disabled: payableAt !== null,
      onClick: () => payFlow(screen, bill),
    }),
    payableAt && muted(payableFromWords(payableAt)),
  ];
}

/**
 * The fingerprint sent is that of the bill as it was drawn; a bill without one sends only the
 * decision. The button is primary only where neither paying nor filling in is offered, since those
 * buttons are primary themselves.
 */
function approveButton(screen: Screen, bill: BillDetail): HTMLElement {
  const { fingerprint } = bill;
  const body = { decision: 'approve', ...(fingerprint && { fingerprint }) };
  return button('Approve', {
    kind: billPayOffer(bill, screen.personal).show || canFillIn(bill) ? undefined : 'primary',
    size: 'large',
    // `act` may ask before this is through: a refusal that carries `told` opens a question, and a
    // yes sends the same body again with `told` added.
    onClick: () => act(screen, bill, { action: 'decide', body, done: 'Approved' }),
  });
}

/**
 * Serves both "Fill it in…" and "Correct it…". The sheet gets the answer of `act`, which is the
 * sentence of a refusal or null.
 */
function fillIn(screen: Screen, bill: BillDetail): void {
  fillInSheet(bill, (body) => act(screen, bill, { action: 'edit', body, done: FILLED_IN }));
}

function moreMenu(screen: Screen, bill: BillDetail): HTMLElement | null {
  const { can, state } = bill;
  // Answers a list of one entry or none, so that `flat` below leaves out whatever is not offered.
  const entry = (label: string, isOffered: boolean, step: (screen: Screen, bill: BillDetail) => unknown): MenuItem[] =>
    isOffered ? [{ label, onSelect: () => step(screen, bill) }] : [];
  // "Correct it…" gives way to the large "Fill it in…" button, as both run the same step. "Move to
  // Records" needs only one of two rights, because `toRecords` can take a bill out by withdrawing
  // or by denying it.
  const entries = [
    entry('Correct it…', canCorrect(bill) && !canFillIn(bill), fillIn),
    entry('Already paid…', can.already_paid, alreadyPaid),
    entry('Paid with cash', can.pay && screen.cashBook && state === 'approved', () => payWithCash(screen, bill)),
    entry('A duplicate of…', can.duplicate, duplicateSheet),
    entry('Move to Records', can.withdraw || can.deny, toRecords),
    entry('Withdraw', can.withdraw, withdraw),
    entry('Reopen', can.reopen, () => act(screen, bill, { action: 'reopen', done: 'Back in review' })),
  ].flat();
  return entries.length > 0 ? menuButton('More…', () => entries, { endIcon: undefined }) : null;
}

async function discard(screen: Screen, bill: BillDetail): Promise<void> {
  if (await confirmDiscard()) await act(screen, bill, { action: 'discard', done: MAIL_DONE.discard });
}

async function withdraw(screen: Screen, bill: BillDetail): Promise<void> {
  const isSure = await confirmSheet({
    title: 'Withdraw this bill?',
    message: 'It leaves To Pay. Nobody is asked to pay it.',
    confirmLabel: 'Withdraw',
    danger: true,
  });
  if (isSure) await act(screen, bill, { action: 'withdraw', done: 'Withdrawn' });
}

async function toRecords(screen: Screen, bill: BillDetail): Promise<void> {
  const isSure = await confirmSheet({
    title: 'Move to Records?',
    message:
      'This is not a bill to pay (a statement, a receipt, a contract). It leaves To Pay and its file stays with the company’s documents.',
    confirmLabel: 'Move',
  });
  if (!isSure) return;
  // Withdrawing is preferred where both are allowed. Either way the same sentence goes along, as a
  // note or as the reason. No `done` is given, because the toast at the end speaks for the whole
  // move.
  const refusal = bill.can.withdraw
    ? await act(screen, bill, { action: 'withdraw', body: { note: NOT_A_BILL } })
    : await act(screen, bill, { action: 'decide', body: { decision: 'deny', reason: NOT_A_BILL } });
  if (refusal) return;
  // A failure here does not bring the bill back to To Pay, so the message names the file as the
  // part that failed.
  const filed = await orNull(bridge.billToRecords(screen.mcId, bill.bill));
  if (!filed?.ok) return toast('It left To Pay, but its file could not be put in Records.', { tone: 'error' });
  toast('Moved to Records');
  // The screen may have been left during the waits above, and Records must not open over whatever
  // the person has gone to since.
  if (!screen.signal.aborted) screen.openRecords();
}
