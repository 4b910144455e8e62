/** Signs in to a portal bank: with a typed login, a remembered one, or in the bank's own window. */

import type { FormSignIn } from '#core/bank/local-login';
import type { SavedSignIn } from '#core/bank/saved-logins/sign-in';
import { accessFor } from '#pages/companies/access';
import { orNull, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { openSheet, type SheetHandle } from '#pages/kit/sheets';
import { toast, toastError, toastOutcome } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { bankName, bankSpec } from '#shared/bank-kinds';
import type { BankRefusal } from '#shared/bank-refusal-words';
import { openBankMismatchSheet } from '../mismatch';
import { canTakeOver, takeOver } from '../take-over';
import { confirmForgetOnMac, confirmForgetOnNetwork, confirmUse, moveToNetwork, saveAfterProof } from './keeping';
import { CONNECTED, connectedWords, FIRST_STATE, type LoginState, WAITING } from './model';
import { type LoginView, loginView } from './view';

/** Answers whether the bank is connected. */
export function openBankLoginSheet(managedId: number, label: string, bankLabel?: string | null): Promise<boolean> {
  // Settles only through `#finish`, so a caller waits as long as the sheet is open. A blank
  // `bankLabel` falls back to `label`.
  return new Promise((resolve) => {
    void new BankLogin(managedId, label, bankLabel?.trim() || label, resolve).load();
  });
}

/**
 * One sign-in from the opening of its sheet to its end. `#state` is the single source for what the
 * view shows; typed text and ticks stay in the view's controls. Calls to the bank run inside
 * `#whileBusy`, their answers become a new state through `#set` or `#show`, and `#finish` closes
 * the sheet and answers the caller.
 */
class BankLogin {
  readonly #view: LoginView;
  readonly #sheet: SheetHandle;
  #state = FIRST_STATE;
  /** The core holds a half-done sign-in, and the bank for it, which it must drop when the sheet goes. */
  #isBegun = false;
  /** What a takeover of the bank goes on with. */
  #retry = (): Promise<void> => this.#submit();

  constructor(
    private readonly mcId: number,
    private readonly label: string,
    private readonly bank: string,
    private readonly resolve: (connected: boolean) => void,
  ) {
    // While a call is under way the sheet stays and only says that it waits; its outcome would
    // otherwise arrive with nobody to take it.
    const leave = () => (this.#state.busy ? this.#set({ error: WAITING }) : this.#finish(false));
    // Whoever works for several companies has a login, and gets a code, for each.
    this.#view = loginView(bank, accessFor(mcId)?.companyName, {
      submit: () => this.#submit(),
      cancel: leave,
      back: () => this.#back(),
      useForm: () => this.#show({ mode: 'form' }),
      useOwnWindow: () => this.#useOwnWindow(),
      forgetKeychain: () => this.#forgetKeychain(),
      forgetNetwork: () => this.#forgetNetwork(),
      move: () => this.#move(),
      // Only hides the offer in this sheet; nothing is stored about the answer.
      keepOnMac: () => this.#show({ movable: null }),
      takeOver: () => this.#takeOver(),
    });
    // Painted before the sheet opens, so that the parts of other steps are not seen first.
    this.#view.paint(this.#state);
    this.#sheet = openSheet({ card: this.#view.card, onDismiss: leave });
  }

  /** Finds out which logins are remembered. A read that fails leaves the plain form. */
  async load(): Promise<void> {
    // Not awaited: the logo has no bearing on the login, and must not delay the form.
    void this.#nameLogo();
    const saved = await orNull(bridge.bankLoginSavedStatus(this.mcId));
    if (saved?.available) {
      // A login that the network service can use ends the search, so the Keychain is not asked
      // about.
      if (saved.state === 'active') return this.#show({ mode: 'saved', networkKeeps: true });
      const error = saved.state === 'reenter' ? 'The bank no longer accepts the saved login — type it again.' : null;
      // The service can keep a login but has none that works, so the form appears with its network
      // checkbox. The Keychain is still read below and may fill that form.
      this.#set({ networkKeeps: true, error });
      const move = await orNull(bridge.bankCredsMoveOffer(this.mcId));
      if (move?.offer) this.#set({ movable: move.username });
    }
    const keychain = await orNull(bridge.bankCredentialsStatus(this.mcId));
    if (!keychain?.saved) return;
    // Only the username is filled in. The password field stays blank, which `#submit` accepts as
    // long as `hasKeychainLogin` is set.
    this.#view.username.value = keychain.username ?? '';
    this.#view.rememberHere.input.checked = true;
    this.#set({ hasKeychainLogin: true });
    // With the login already known there is nothing to type, so Enter can connect at once.
    this.#view.primary.focus();
  }

  async #nameLogo(): Promise<void> {
    const caps = await orNull(bridge.bankCapabilities(this.mcId));
    if (caps && bankSpec(caps.kind)?.logo === 'generic') this.#view.nameInLogo(bankName(caps.kind));
  }

  /**
   * Replaces the state and repaints in one go. Changing `#state` elsewhere would leave the view
   * behind.
   */
  #set(change: Partial<LoginState>): void {
    this.#state = { ...this.#state, ...change };
    this.#view.paint(this.#state);
  }

  /** Moves to a step: the first of the mode, unless another is named. */
  #show(change: Partial<LoginState>): void {
    // `change` is spread last, so a step or error given by the caller beats the defaults. The mode
    // is not reset: `{ step: 'otp' }` during a saved sign-in stays in `saved`, which `#submit`
    // needs to send the code the right way.
    this.#set({ step: 'cred', error: null, offersTakeover: false, ...change });
    this.#focusStep();
  }

  #focusStep(): void {
    const { code, primary, username } = this.#view;
    // The code field comes first for either mode; in `saved` there is no field to type in before
    // it, only the button.
    if (this.#state.step === 'otp') code.focus();
    else (this.#state.mode === 'saved' ? primary : username).focus();
  }

  #finish(connected: boolean): void {
    // Makes a second call harmless: a late answer after the sheet has gone neither drops the
    // sign-in nor resolves again.
    if (this.#sheet.signal.aborted) return;
    this.#sheet.close();
    this.#dropSignIn();
    this.resolve(connected);
  }

  #connected(): void {
    toast(CONNECTED);
    this.#finish(true);
  }

  #dropSignIn(): void {
    // The flag falls without waiting for the answer, so each begun sign-in is cancelled once at
    // most, be it by Back or by the end of the sheet.
    if (this.#isBegun) void orNull(bridge.bankLoginSavedCancel(this.mcId));
    this.#isBegun = false;
  }

  /** One call to the bank at a time. */
  async #whileBusy(busy: LoginState['busy'], work: () => Promise<void>): Promise<void> {
    // A second call is ignored, not queued. The old error and takeover offer go at the start, so
    // whatever shows afterwards belongs to this call.
    if (this.#state.busy) return;
    this.#set({ busy, error: null, offersTakeover: false });
    try {
      await work();
    } catch (failure) {
      this.#set({ error: ipcErrorText(failure) });
    } finally {
      // Removes the waiting note that an attempt to leave may have put up, but keeps an error set
      // by `work`. Both go in one change, so the buttons come back together with the final text.
      this.#set({ busy: null, ...(this.#state.error === WAITING && { error: null }) });
      // A button loses the focus while it is disabled.
      if (!this.#view.card.contains(document.activeElement)) this.#focusStep();
    }
  }

  /**
   * Four ways in one: the form or the saved login, each before and after the code. Enter in a
   * field and the primary button both end here, so the input is checked here too.
   */
  async #submit(): Promise<void> {
    const { mode, step, busy, hasKeychainLogin } = this.#state;
    if (busy) return;
    const { username, password } = this.#view;
    // A blank password counts when the Keychain has one. The username is trimmed, but the password
    // is taken as typed, since spaces may belong to it.
    const hasLogin = username.value.trim() && (password.value || hasKeychainLogin);
    // Checked at the code step as well, because `#attempt` sends username and password again along
    // with the code.
    if (mode === 'form' && !hasLogin) return this.#set({ error: 'Enter your username and password.' });
    // The two modes are also names of busy states, so the mode itself picks the label on the
    // button.
    if (step === 'cred') return this.#whileBusy(mode, () => (mode === 'saved' ? this.#startSaved() : this.#attempt()));
    const code = this.#view.code.value.trim();
    if (!code) return this.#set({ error: 'Enter the code.' });
    return this.#whileBusy('code', () => (mode === 'saved' ? this.#finishSaved(code) : this.#attempt(code)));
  }

  /**
   * The same call serves both steps: without a code it starts the sign-in, with one it completes
   * it.
   */
  async #attempt(code?: string): Promise<void> {
    const { username, password, rememberHere, rememberOnNetwork } = this.#view;
    // Set before the call, so that a sign-in whose call throws is still dropped when the sheet
    // goes.
    this.#isBegun = true;
    const answer = await bridge.bankLoginProgrammatic(
      this.mcId,
      username.value.trim(),
      password.value,
      code,
      rememberHere.input.checked,
      this.#state.networkKeeps ? rememberOnNetwork.input.checked : undefined,
    );
    if (answer.status === 'failed') return this.#formFailed(answer);
    if (answer.status === 'needs_otp') {
      // A bank may ask for a code again after one was sent; the used one must not be left in the
      // field.
      this.#view.code.value = '';
      return this.#show({ step: 'otp', channel: answer.channel });
    }
    const words = connectedWords(answer);
    // The Bank tab then says that it loads, which must not hide what became of the login.
    const tell = words === CONNECTED ? toast : toastOutcome;
    tell(words, { tone: answer.saved?.state === 'not_saved' ? 'error' : 'info' });
    this.#finish(true);
    // Comes after `#finish`, so the caller already knows that the bank is connected. Whether the
    // login is then saved cannot undo that.
    if (answer.saved?.state === 'needs_proof') saveAfterProof(this.mcId).catch(toastError);
  }

  /**
   * Takes the causes in order: a refusal has its own sheet, a password to retype reopens the form,
   * a connection held by another app offers a takeover, and the rest is only an error text.
   */
  async #formFailed({ refusal, reenter, leaseHeld, error }: Extract<FormSignIn, { status: 'failed' }>): Promise<void> {
    if (refusal) return this.#refused(refusal);
    // The bank has not seen the code while another app holds the connection, so it serves again after a takeover.
    if (!leaseHeld) this.#view.code.value = '';
    if (!reenter) return leaseHeld ? this.#heldElsewhere(error) : this.#set({ error: error || 'Login failed.' });
    this.#view.password.value = '';
    const note = error || 'The bank no longer accepts the saved password — type it again.';
    // Without the Keychain login a blank password no longer passes, and the offer to move that
    // login goes with it.
    this.#show({ hasKeychainLogin: false, movable: null, error: note });
    // `#show` has just put the focus on the username, which is still right; only the password
    // needs typing.
    this.#view.password.focus();
  }

  /**
   * Remembers which way in was blocked, so that a takeover resumes that one. The error appears
   * only after `canTakeOver` has answered, together with the button if there is one.
   */
  async #heldElsewhere(error: string, retry = () => this.#submit()): Promise<void> {
    this.#retry = retry;
    this.#set({ error, offersTakeover: await canTakeOver(this.mcId) });
  }

  async #takeOver(): Promise<void> {
    const answer = await takeOver(this.mcId, this.label);
    if (answer?.ok === false) return this.#set({ error: answer.error });
    // No answer leaves everything as it was. The sheet may have been closed during the takeover,
    // and a retry would then sign in for nobody.
    if (answer && !this.#sheet.signal.aborted) await this.#retry();
  }

  /**
   * Runs at most twice. The first unproven answer asks for a proof and starts again with
   * `hasConfirmed`; a second one ends in an error instead of asking without end.
   */
  async #startSaved(hasConfirmed = false): Promise<void> {
    this.#isBegun = true;
    const answer = await bridge.bankLoginSavedStart(this.mcId);
    if (answer.status === 'ok') return this.#connected();
    if (answer.status === 'failed') return this.#savedFailed(answer);
    if (answer.status === 'needs_otp') return this.#show({ step: 'otp', channel: answer.channel });
    if (hasConfirmed) {
      const error = `${SERVICE_NAME} still wants a recent proof — sign in to Tolvik again, then try once more.`;
      return this.#set({ error });
    }
    if (await confirmUse()) return this.#startSaved(true);
    this.#set({ error: 'Not confirmed — your saved login was not used.' });
  }

  async #finishSaved(code: string): Promise<void> {
    const answer = await bridge.bankLoginSavedFinish(this.mcId, code);
    if (answer.status === 'ok') return this.#connected();
    // The code is kept only when another app held the connection, so that a retry after the
    // takeover can send it again.
    if (answer.status !== 'failed' || !answer.leaseHeld) this.#view.code.value = '';
    if (answer.status === 'failed') await this.#savedFailed(answer);
  }

  async #savedFailed(answer: Extract<SavedSignIn, { status: 'failed' }>): Promise<void> {
    const { refusal, reenter, none, closed, leaseHeld, error } = answer;
    if (refusal) return this.#refused(refusal);
    // With no usable saved login the form takes over. When there simply was none, the form opens
    // without an error, as nothing went wrong that the person must know of.
    if (reenter || none) return this.#show({ mode: 'form', error: reenter || leaseHeld ? error : null });
    if (leaseHeld) return this.#heldElsewhere(error);
    // Only a sign-in that was closed at the code step ends the sheet, since the code has nothing
    // left to complete. Before that step the error stays in the sheet and the person can start
    // again.
    if (!closed || this.#state.step !== 'otp') return this.#set({ error });
    toast(error, { tone: 'error' });
    this.#finish(false);
  }

  #useOwnWindow(): Promise<void> {
    // An answer that is missing, or has neither a refusal nor a held lease, leaves the sheet as it
    // was, without an error. A held lease retries the window, not the form.
    return this.#whileBusy('window', async () => {
      const answer = await orNull(bridge.bankOpenLogin(this.mcId));
      if (!answer) return;
      if (answer.ok) return this.#connected();
      if (answer.refusal) return this.#refused(answer.refusal);
      if (answer.leaseHeld) await this.#heldElsewhere(answer.reason, () => this.#useOwnWindow());
    });
  }

  /**
   * The typed password and code are cleared before the question. `retry` returns to the form even
   * from a saved sign-in, so that another login can be typed; any other answer ends the sheet as
   * not connected.
   */
  async #refused(refusal: BankRefusal): Promise<void> {
    this.#view.password.value = '';
    this.#view.code.value = '';
    if ((await openBankMismatchSheet(refusal)) === 'retry') this.#show({ mode: 'form' });
    else this.#finish(false);
  }

  /**
   * The started sign-in is dropped before the first step returns, so the next submit begins a new
   * one. Username and password stay filled in.
   */
  #back(): void {
    this.#view.code.value = '';
    this.#dropSignIn();
    this.#show({});
  }

  async #move(): Promise<void> {
    const { moved, error } = await moveToNetwork(this.mcId);
    // A move that was called off has a null error, which also clears an older one from the sheet.
    if (!moved) return this.#set({ error });
    toast('Your bank login is kept with Tolvik now — this Mac’s copy is deleted');
    // Left ticked, the box would ask for a copy on this Mac again at the next sign-in through the
    // form.
    this.#view.rememberHere.input.checked = false;
    this.#show({ mode: 'saved', movable: null, hasKeychainLogin: false });
  }

  async #forgetNetwork(): Promise<void> {
    if (!(await confirmForgetOnNetwork(this.bank))) return;
    const answer = await orRefusal(bridge.bankLoginRemove(this.mcId));
    if (!answer.ok) return this.#set({ error: answer.error });
    toast(`Your bank login is no longer kept on ${SERVICE_NAME}`);
    // `networkKeeps` stays set, so the form offers to save the login there again.
    this.#show({ mode: 'form' });
  }

  /**
   * Fields and flags change only after the Keychain has let go of the login; a failure returns
   * early and leaves the form as it was.
   */
  async #forgetKeychain(): Promise<void> {
    if (!(await confirmForgetOnMac(this.bank))) return;
    try {
      await bridge.bankCredentialsClear(this.mcId);
    } catch (failure) {
      return this.#set({ error: `The saved login could not be forgotten: ${ipcErrorText(failure)}` });
    }
    this.#view.username.value = '';
    this.#view.password.value = '';
    this.#view.rememberHere.input.checked = false;
    toast('Saved login forgotten');
    this.#show({ hasKeychainLogin: false, movable: null });
  }
}
