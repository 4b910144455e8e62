/**
 * What the payment sheet's buttons do. The sheet never makes an idempotency key: it learns one from its opener or from
 * an outcome, and every press while it holds one resumes that same payment.
 */
import type { OutgoingPayment, PaidBefore, PaymentOutcome } from '#core/payments/records';
import { bridge } from '#pages/kit/bridge';
import { markBusy, setButtonLabel } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { raisePageEvent } from '#pages/kit/page-events';
import { toast } from '#pages/kit/toast';
import { channelName } from '#shared/code-channel';
import { SECOND_MS } from '#shared/days';
import { joinPresent } from '#shared/text';
import {
  askOwnerInPanel,
  confirmInPanel,
  onItsWayInPanel,
  otpInPanel,
  payAgainInPanel,
  preparedInPanel,
  sentInPanel,
} from './confirm';
import { factsOf } from './confirm/facts';
import { paysSame, paysToIban, type SheetDraft } from './form/model';
import type { Opening } from './form/opening';
import type { PaymentForm } from './form/payment-form';

interface SendView {
  card: HTMLElement;
  problems: HTMLElement;
  cancel: HTMLButtonElement;
  ask: HTMLButtonElement;
  send: HTMLButtonElement;
  close(): void;
}

type CodeOutcome = Extract<PaymentOutcome, { status: 'needs_verification' }>;

/** The log is heard and the banks are read first, which takes a while over a yacht's line. */
const PATIENCE_MS = 10 * SECOND_MS;
const STILL_WORKING = 'Still working — over a slow connection this can take a few minutes. Leave the app open.';
const COULD_NOT_ASK = 'Could not ask the owner';
const IN_DOUBT =
  'Status unknown — the payment may have gone through. Check the bank before retrying (a retry is safe — it won’t double-pay).';

const NOT_PAID =
  'Not paid: the bank has the payment, but did not make it. Once the cause is removed, send it again from here or under Payments.';

/** A deposit on a pro forma may have been the rest of its invoice. */
function goWord({ rest, mayBePart }: Pick<PaidBefore, 'rest' | 'mayBePart'>, { amount }: SheetDraft): string {
  if (!mayBePart || rest < amount) return 'Pay it all the same';
  return rest > amount ? 'Pay this part' : 'Pay the rest';
}

function documentWarningOf({ documentAttached, documentError }: CodeOutcome): string | null {
  if (documentAttached !== false) return null;
  const why = documentError ? ` (${documentError})` : '';
  return `Invoice could not be attached to the bank transfer${why} — it’s saved on the payment in-app.`;
}

export class Sending {
  isBusy = false;
  readonly #form: PaymentForm;
  readonly #opening: Opening;
  readonly #view: SendView;
  #resumeKey: string | null;
  /** The earlier payments of which the person knows, and pays `draft` all the same. */
  #told: { ids: string[]; draft: SheetDraft };
  #mustConfirm: boolean;
  /** For the owner. It outlives a request that was refused, or did not get through. */
  #note = '';
  #documentWarning: string | null = null;

  constructor(form: PaymentForm, view: SendView) {
    this.#form = form;
    this.#opening = form.opening;
    this.#view = view;
    this.#resumeKey = form.opening.options.resumeKey ?? null;
    this.#told = { ids: form.opening.options.told ?? [], draft: form.opening.seed };
    this.#mustConfirm = form.opening.options.locked === true;
    // What was wrong was said of the form as it stood.
    form.element.addEventListener('input', () => this.holdsKey || this.#showProblem(''));
    this.#fitButtons();
  }

  get holdsKey(): boolean {
    return this.#resumeKey !== null;
  }

  async send(): Promise<void> {
    if (this.isBusy) return;
    const { card, send } = this.#view;
    const draft = this.#form.collect();
    if (this.#asksForMore(draft) || !(await this.#isReady(draft))) return;
    if (!this.holdsKey || this.#mustConfirm) {
      const unread = paysToIban(draft.type) ? bridge.paymentUnreadBanks(this.#opening.mcId) : Promise.resolve(null);
      if (!(await confirmInPanel(card, factsOf(draft, this.#opening), unread))) return;
      this.#mustConfirm = false;
    }
    const rest = markBusy(send, 'Working…');
    this.#setBusy(true);
    try {
      await this.#handle(await this.#execute(draft), draft);
    } catch (error) {
      this.#alarm(`Payment error: ${ipcErrorText(error)}`);
    } finally {
      this.#setBusy(false);
      rest();
    }
  }

  async askOwner(): Promise<void> {
    if (this.isBusy || this.holdsKey) return;
    const { payMc } = this.#opening;
    const draft = this.#form.collect();
    if (this.#asksForMore(draft)) return;
    const note = await askOwnerInPanel(this.#view.card, factsOf(draft, this.#opening), this.#note);
    if (note === null) return;
    this.#note = note;
    this.#setBusy(true);
    try {
      const ask = () => bridge.paymentAskOwner(payMc, draft, note || null, this.#toldOf(draft));
      let answer = await ask();
      if (!answer.ok && answer.paidBefore) {
        if (!(await this.#paysAgain(answer.paidBefore, draft, 'Ask all the same'))) return;
        answer = await ask();
      }
      if (!answer.ok) return this.#showProblem(answer.error || COULD_NOT_ASK);
      toast('Saved — waiting for the owner’s decision');
      raisePageEvent('quendrill:payments-changed', { managedClientId: payMc });
      this.#view.close();
    } catch (error) {
      this.#showProblem(ipcErrorText(error, COULD_NOT_ASK));
    } finally {
      this.#setBusy(false);
    }
  }

  /** What would stop the payment is told before anybody types the amount or signs in to the bank. */
  async #isReady(draft: SheetDraft): Promise<boolean> {
    const { payMc } = this.#opening;
    this.isBusy = true;
    try {
      const problem = await bridge.paymentProblem(payMc, draft, this.#resumeKey);
      if (problem) this.#showProblem(problem);
      return !problem && (await (await import('#pages/bank/connect/sign-in')).ensureBankSession(payMc));
    } catch (error) {
      this.#showProblem(ipcErrorText(error));
      return false;
    } finally {
      this.isBusy = false;
    }
  }

  async #execute(draft: SheetDraft, verificationToken: string | null = null): Promise<PaymentOutcome> {
    const resume = { idempotencyKey: this.#resumeKey, verificationToken, told: this.#toldOf(draft) };
    const { problems } = this.#view;
    const word = setTimeout(
      () => problems.replaceChildren(el('p', { class: 'pay-working' }, STILL_WORKING)),
      PATIENCE_MS,
    );
    try {
      return await bridge.paymentExecute(this.#opening.payMc, draft, resume);
    } finally {
      clearTimeout(word);
      this.#showProblem('');
    }
  }

  /** Whether the person pays it although it seems to be paid. */
  async #paysAgain({ earlier, told }: PaidBefore, draft: SheetDraft, go: string): Promise<boolean> {
    if (!(await payAgainInPanel(this.#view.card, factsOf(draft, this.#opening), earlier, go))) return false;
    this.#told = { ids: told, draft };
    return true;
  }

  /** Another invoice may have been scanned since, or another payee chosen. */
  #toldOf(draft: SheetDraft): string[] {
    return paysSame(draft, this.#told.draft) ? this.#told.ids : [];
  }

  /** Whether the form lacks something without which there is nothing to review. It then says what. */
  #asksForMore({ amount, type, accounts = [], beneficiaryIban }: SheetDraft): boolean {
    const { texts, accounts: choice } = this.#form.controls;
    const isUnchosen = accounts.length > 0 && !beneficiaryIban && paysToIban(type);
    if (!amount) {
      this.#showProblem('Type the amount in figures, for example 1,250.50.');
      texts.amount.focus();
    } else if (isUnchosen) {
      this.#showProblem('Choose the account to pay.');
      choice.querySelector('input')?.focus();
    }
    return !amount || isUnchosen;
  }

  async #handle(outcome: PaymentOutcome, draft: SheetDraft): Promise<void> {
    const { card, close } = this.#view;
    switch (outcome.status) {
      case 'invalid':
        return this.#showProblem(outcome.problems.join(' '));
      case 'paid_before': {
        if (await this.#paysAgain(outcome, draft, goWord(outcome, draft)))
          await this.#handle(await this.#execute(draft), draft);
        return;
      }
      case 'failed':
        await this.#releaseIfFailed();
        return this.#alarm(`Payment failed: ${outcome.error}`);
      case 'indeterminate':
        this.#lockForRetry(outcome.idempotencyKey, draft);
        this.#alarm(IN_DOUBT, 'Payment status unknown — check your bank statement');
        return this.#nameCause(outcome.error);
      case 'not_paid':
        this.#lockForRetry(outcome.idempotencyKey, draft);
        this.#alarm(NOT_PAID, 'The bank did not make the payment');
        return this.#nameCause(outcome.error);
      case 'needs_verification':
        this.#lockForRetry(outcome.idempotencyKey, draft);
        return this.#askForCode(outcome, draft);
      case 'awaiting_bank':
        this.#resumeKey = null;
        this.#savePayee(draft);
        preparedInPanel(card, factsOf(draft, this.#opening), outcome.where, outcome.detail, close);
        return raisePageEvent('quendrill:payments-changed', { managedClientId: this.#opening.payMc });
      case 'on_its_way':
        this.#resumeKey = null;
        this.#savePayee(draft);
        onItsWayInPanel(card, factsOf(draft, this.#opening), outcome.where, close);
        return raisePageEvent('quendrill:payments-changed', { managedClientId: this.#opening.payMc });
      case 'executed':
        this.#resumeKey = null;
        return this.#showSent(outcome.payment, draft);
    }
  }

  #lockForRetry(idempotencyKey: string, draft: SheetDraft): void {
    this.#resumeKey = idempotencyKey;
    this.#form.lock(draft);
  }

  /**
   * "Failed" is also the answer when the owner declined or has not decided. Without its key that payment would go out
   * as a new one at the next press, so the key is let go only when the stored payment itself has failed.
   * A sheet opened on a recorded payment never lets go: a new one would carry neither its approval nor its bill, and
   * the bill would be offered for paying again.
   */
  async #releaseIfFailed(): Promise<void> {
    if (!this.holdsKey || this.#opening.options.resumeKey) return;
    const payments = await bridge.paymentList(this.#opening.payMc).catch(() => []);
    if (payments.find(({ idempotencyKey }) => idempotencyKey === this.#resumeKey)?.status !== 'failed') return;
    this.#resumeKey = null;
    if (!this.#opening.options.locked) this.#form.unlock();
  }

  async #askForCode(outcome: CodeOutcome, draft: SheetDraft): Promise<void> {
    const { payMc } = this.#opening;
    const { challenge } = outcome;
    // A resumed transfer says nothing of its document, and what was said of it before still holds.
    if (outcome.documentAttached !== null) this.#documentWarning = documentWarningOf(outcome);
    const resend = (channel: string) =>
      bridge.paymentResendOtp(payMc, challenge.action, channel).then(
        () => toast(`New code sent via ${channelName(channel)}`),
        (error) => toast(`Re-send failed: ${ipcErrorText(error)}`, { tone: 'error' }),
      );
    const facts = factsOf(draft, this.#opening);
    const code = await otpInPanel(this.#view.card, facts, challenge.channel, challenge.channels, resend);
    if (code === null) return;

    let verificationToken: string;
    try {
      verificationToken = await bridge.bankCardChallengeConfirm(payMc, challenge, code);
    } catch (error) {
      return this.#alarm(`Verification failed: ${ipcErrorText(error)}`);
    }
    await this.#handle(await this.#execute(draft, verificationToken), draft);
  }

  #showSent({ bankTransferId }: OutgoingPayment, draft: SheetDraft): void {
    const { amount, currency } = draft;
    this.#savePayee(draft);
    toast(joinPresent(['Payment sent', bankTransferId && `ref ${bankTransferId}`]));
    if (this.#documentWarning) toast(this.#documentWarning);
    this.#documentWarning = null;
    sentInPanel(this.#view.card, factsOf(draft, this.#opening), bankTransferId, this.#view.close);
    raisePageEvent('quendrill:payment-executed', {
      managedClientId: this.#opening.payMc,
      amount,
      currency,
      bankTransferId,
    });
  }

  #savePayee(draft: SheetDraft): void {
    const {
      beneficiaryName: name,
      beneficiaryIban: iban,
      beneficiaryBic: bic,
      beneficiaryBank: bank,
      currency,
    } = draft;
    if (!this.#form.controls.savePayee.input.checked || !paysToIban(draft.type) || !name || !iban) return;
    const opened = this.#opening.payees.find((payee) => payee.iban === iban);
    const payee = { name, iban, bic, bank, currency, tolvikUid: draft.beneficiaryTolvikUid, opened };
    // The bank has the payment; a payee that could not be saved must not read as one that went wrong.
    bridge.beneficiariesAdd(this.#opening.mcId, payee).catch(() => undefined);
  }

  #setBusy(busy: boolean): void {
    const { problems, cancel, ask, send } = this.#view;
    this.isBusy = busy;
    for (const control of [cancel, ask, send]) control.disabled = busy;
    this.#fitButtons();
    this.#form.element.inert = busy;
    if (busy) this.#showProblem('');
    // Not a button: one more Enter would send again, or throw the form away.
    else if (document.activeElement === document.body) (problems.textContent ? problems : this.#view.card).focus();
  }

  /** A recorded payment may be at the bank. Asking would record another beside it, and leaving the sheet cancels nothing. */
  #fitButtons(): void {
    const { ask, cancel } = this.#view;
    ask.hidden = this.holdsKey;
    // What is recorded stays in the list of payments.
    this.#form.element.toggleAttribute('data-let-go', this.holdsKey);
    setButtonLabel(cancel, this.holdsKey ? 'Close' : 'Cancel');
  }

  #showProblem(sentence: string): void {
    fill(this.#view.problems, sentence);
  }

  /** Often only the person can remove it, such as a missing document or too little money. */
  #nameCause(error: string): void {
    this.#view.problems.append(el('p', {}, `Cause: ${error}`));
  }

  #alarm(sentence: string, toasted = sentence): void {
    this.#showProblem(sentence);
    toast(toasted, { tone: 'error' });
  }
}
