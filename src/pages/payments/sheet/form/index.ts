/** The payment sheet: the one place from which a person sends a payment or puts it before the owner. */
import '../sheet.css';
import { Lock } from 'lucide';
import { can } from '#pages/companies/access';
import { banner } from '#pages/kit/banner';
import { button } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { openSheet } from '#pages/kit/sheets';
import { sheetNote } from '#pages/kit/sheets/card';
import { showProgressOverlay } from '#pages/kit/surfaces';
import { toastError } from '#pages/kit/toast';
import { joinPresent } from '#shared/text';
import { reviewSteps, stepEscape } from '../confirm';
import { startLookups } from '../lookups';
import { documentPane, scanButton } from '../lookups/document';
import { Sending } from '../send';
import { currencyWith, otherBankKey, type PayAccount, payingFrom } from './model';
import { type Opening, type PaymentSheetOptions, readOpening } from './opening';
import { PaymentForm } from './payment-form';

/**
 * Takes the place of the scan button when the sheet is opened locked.
 */
const LOCKED_NOTE =
  'This is the payment as it was stored — it cannot be changed here. To change it, cancel it and start a new one.';

/** A second sheet would share the Escape slot of the first, and invite paying twice. */
let isShowing = false;

/** Opens the sheet, unless one is open already. Nobody needs to wait for it. */
export function openPaymentModal(mcId: number, options: PaymentSheetOptions = {}): void {
  if (isShowing) return;
  // Set before the accounts are read and not when the sheet appears, so a second click during the
  // wait opens nothing.
  isShowing = true;
  // A failure has to free the flag here, because there may be no sheet whose closing would do it.
  // Otherwise no payment sheet could be opened until the page is loaded again.
  buildPaymentModal(mcId, options).catch((error) => {
    isShowing = false;
    toastError(error);
  });
}

async function buildPaymentModal(mcId: number, options: PaymentSheetOptions): Promise<void> {
  const waiting = showProgressOverlay('Reading the accounts…');
  try {
    showSheet(await readOpening(mcId, options));
  } finally {
    // Runs whether the reading succeeds or fails; an error still goes on to the caller, which
    // shows it.
    waiting.remove();
  }
}

function sheetWords({ options, source, isSentInBankApp, canAskOwner }: Opening, mayPay: boolean) {
  const bank = source?.bankName ?? 'the bank';
  const send = isSentInBankApp ? `Prepare in ${bank}` : 'Sign & pay';
  let subtitle =
    'Review the details, then Sign & pay — you’ll confirm the amount, and the bank may send you a code to enter. Nothing is sent until you sign.';
  // Asked before the bank app: a person who may not send reads about their role, even where the
  // bank only prepares the payment.
  if (!mayPay) {
    const next = canAskOwner ? 'Review the details, then Ask the owner. ' : '';
    subtitle = `${next}Your role here prepares payments; someone who makes them for the company sends it.`;
  } else if (isSentInBankApp) {
    subtitle = `Review the details, then ${send} — Tolvik prepares it in ${bank}, where it is sent and approved. Nothing moves until then.`;
  }
  return {
    title: options.heading ?? (options.invoiceId === undefined ? 'New payment' : 'Pay invoice'),
    send,
    subtitle,
  };
}

function showSheet(opening: Opening): void {
  const { options } = opening;
  // The right is checked for the connection that the money leaves from, which is `payMc`, and
  // decides both the subtitle and whether there is a send button.
  const mayPay = can(opening.payMc, 'payments.execute');
  const words = sheetWords(opening, mayPay);
  const form = new PaymentForm(opening);
  form.element.dataset.form = options.isTyped ? 'filled' : '';
  const card = el('div', { class: 'modal sheet pay-sheet', tabindex: -1 });
  const sheet = openSheet({
    card,
    label: words.title,
    focus: options.locked ? undefined : form.controls.type,
    // A click beside the sheet is easily made by accident, so it does not close it during a review
    // step or while `sending` holds a key. `sending` is declared below, which works because this
    // runs later.
    backdropCloses: () => !stepEscape.action && !sending.holdsKey,
    // A step that is shown takes the dismissal first and goes back to the form or finishes.
    // Without a step the sheet closes, unless a sending is under way.
    onDismiss() {
      if (stepEscape.action) stepEscape.action();
      else if (!sending.isBusy) sheet.close();
    },
  });
  // Bound to the sheet's signal rather than to one button, so that the different ways of closing
  // share the same cleanup.
  sheet.signal.addEventListener('abort', () => {
    stepEscape.action = null;
    isShowing = false;
  });

  // The parts of the sheet that `Sending` works with. The buttons reach `sending` through
  // functions, since it is created from this very object.
  const view = {
    card,
    close: sheet.close,
    problems: el('div', { class: 'pay-problems', role: 'alert', tabindex: -1 }),
    cancel: button('Cancel', { onClick: sheet.close }),
    ask: button('Ask the owner', { onClick: () => void sending.askOwner() }),
    send: button(words.send, { kind: 'primary', onClick: () => void sending.send() }),
  };
  const sending: Sending = new Sending(form, view);
  const lookups = startLookups(form, sheet.signal);
  const preview = documentPane(form, card, sheet.signal);
  const opener = options.locked ? banner({ icon: Lock, text: LOCKED_NOTE }) : scanButton(form, lookups, preview);
  card.append(
    stack(
      { class: 'pay-head' },
      // Opened from a page of all companies, nothing else on it says whose money it is.
      el('h3', {}, joinPresent([words.title, opening.company])),
      reviewSteps(opening),
      sheetNote(words.subtitle),
    ),
    el('div', { class: 'pay-panes' }, stack({ gap: 4, class: 'pay-fields' }, opener, form.element), preview.element),
    view.problems,
    el('div', { class: 'sheet-footer' }, view.cancel, opening.canAskOwner && view.ask, mayPay && view.send),
  );

  form.controls.type.addEventListener('change', () => form.applyVisibility());
  // The change event tells only the new choice, so the previous account is kept here for
  // `currencyWith` to compare with.
  let paidFrom = form.fromAccount;
  form.controls.from.addEventListener('change', () => {
    const elsewhere = accountElsewhere(form);
    const account = elsewhere?.account ?? form.fromAccount;
    // Written before `followCurrency`, so that the lookups find the new currency in the form.
    form.write({ currency: currencyWith(form.read(), paidFrom, account) });
    lookups.followCurrency();
    paidFrom = account;
    // An account at the same bank needs no new sheet, only the parts of the form brought up to
    // date.
    if (!elsewhere) return form.applyVisibility();
    // The sheet starts again at the other bank.
    const draft = { ...form.collect(), ...payingFrom(account), quoteId: null, rate: null };
    // Closing has to come first: `openPaymentModal` does nothing while `isShowing` is set, and the
    // closing sheet's signal is what clears it.
    sheet.close();
    openPaymentModal(opening.mcId, { bankMc: elsewhere.bankMc, draft, isTyped: true, heading: words.title });
  });
  // Neither of these is awaited. They run once at the start because the sheet may open with an
  // IBAN or a document already filled in.
  void lookups.lookupIban();
  void preview.renderPreview();
}

/** The account that was chosen, where it lies at another bank. */
function accountElsewhere(form: PaymentForm): { bankMc: number; account: PayAccount } | null {
  // Builds the key of each account again and compares it with the chosen value. Null means that
  // the choice is an account of the bank already in use, or that nothing matches.
  for (const source of form.opening.sources) {
    const account = source.accounts.find((each) => otherBankKey(source, each) === form.controls.from.value);
    if (account) return { bankMc: source.mcId, account };
  }
  return null;
}
