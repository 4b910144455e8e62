/** "Confirm it’s you": a fresh proof that the person at this Mac is the one who is signed in. */
import { KeyRound } from 'lucide';
import type { PasskeyCaps } from '#core/sign-in/passkeys/capabilities';
import type { SignInChallenge } from '#core/sign-in/password-sign-in';
import { CHALLENGE_EXPIRED, orRefusal, refusalWords } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button, setButtonLabel } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { onEnterKey, textInput } from '#pages/kit/field';
import { stack } from '#pages/kit/layout';
import { until } from '#pages/kit/lifetime';
import { errorLine, sheetNote } from '#pages/kit/sheets/card';
import { muted } from '#pages/kit/text';
import { FORGOT_URL, SERVICE_NAME } from '#shared/addresses';
import { NO_INTERNET } from '#shared/errors';
import { CODE_LENGTH, codeField, selectAll } from './controls';
import { handoffLine, withLine } from './handoff-line';
import { getStatus, reloadIdentity } from './identity';
import { mainEmail } from './identity/words';
import { focusFirst, sheetOnTop } from './light-sheet';
import { browserLink } from './sign-in/steps';
import { takesCode } from './step-up/words';

const FOR_PASSKEYS = 'To add or remove a passkey, confirm it’s you first. Tolvik asks again after 12 hours.';
const WIDE = { class: 'tca-wide' };
const BY_PASSWORD = 'Confirm with my password';

/** How a proof reports to the sheet. */
interface Outcome {
  /**
   * Called only after an answer that was ok; it settles the promise of confirmItsYou and closes
   * the sheet.
   */
  proved(): void;
  /**
   * Each attempt starts with null, so that an earlier refusal does not stay beside it.
   */
  say(sentence: string | null): void;
}

/** Answers whether the person proved it. Without capabilities only the password is offered. */
export function confirmItsYou(caps: PasskeyCaps | null, why = FOR_PASSKEYS): Promise<boolean> {
  // The proofs in the sheet share this one promise, and the first to succeed settles it.
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const error = errorLine();
  const outcome: Outcome = {
    say: error.show,
    proved() {
      // Must come before the close: closing ends the sheet's signal, whose handler resolves with
      // false, and a promise keeps its first result.
      resolve(true);
      opened.close();
    },
  };
  // Also decides the focus: the passkey button has it when a passkey is ready, otherwise the
  // password field. The code field never asks for it.
  const withPasskey = caps?.stepUp === 'ready';
  const body = [
    sheetNote(why),
    withPasskey && passkeyProof(caps, outcome),
    caps?.admin && takesCode(caps) && codeProof(withPasskey, outcome),
    passwordProof({ isAlternative: withPasskey || caps?.admin === true, takesFocus: !withPasskey }, outcome),
    error,
  ];
  const opened = sheetOnTop('Confirm it’s you', 440, body, button('Cancel', { onClick: () => opened.close() }));
  // Cancelling, or the sheet going away for another reason, counts as not proved. Without this the
  // caller would wait for ever.
  until(opened.signal, () => resolve(false));
  return promise;
}

function passkeyProof({ via }: PasskeyCaps, outcome: Outcome): HTMLElement {
  const inBrowser = via === 'handoff';
  const slot = el('div', { class: 'tca-slot' });
  const prove = async () => {
    outcome.say(null);
    // Only the browser way has a live line. It stays in the slot until the call settles, whether
    // that ends well or not.
    const answer = await withLine(slot, inBrowser ? handoffLine() : null, orRefusal(bridge.passkeyStepUp()));
    if (answer.ok) outcome.proved();
    else outcome.say(refusalWords(answer));
  };
  const label = inBrowser ? 'Use my passkey in the browser' : 'Use my passkey';
  const control = button(label, { kind: 'primary', size: 'large', icon: KeyRound, onClick: prove, attributes: WIDE });
  focusFirst(control);
  return stack({ gap: 2 }, control, slot);
}

/**
 * Has no button of its own: the field hands over its digits at every change, and a full code is
 * sent at once.
 */
function codeProof(isAlternative: boolean, outcome: Outcome): HTMLElement {
  const code: HTMLInputElement = codeField('Authenticator code', async (typed) => {
    // Five digits do nothing; the sixth sends the code.
    if (typed.length < CODE_LENGTH) return;
    outcome.say(null);
    const answer = await orRefusal(bridge.stepUpSubmit(typed));
    if (answer.ok) return outcome.proved();
    outcome.say(answer.error);
    // The refused code is selected so that the next digit typed replaces it; a full field would
    // take no more.
    selectAll(code);
  });
  const words = isAlternative
    ? 'Or the 6-digit code from your authenticator app:'
    : 'The 6-digit code from your authenticator app:';
  return stack({ gap: 2 }, muted(words), code);
}

/** A whole sign-in of the same person: the password, then its one-time code. */
function passwordProof(place: { isAlternative: boolean; takesFocus: boolean }, outcome: Outcome): HTMLElement {
  // Null during the password step, otherwise the challenge that waits for its code. Change it
  // through setPending, which keeps the code field and the button's label in step with it.
  let pending: SignInChallenge | null = null;
  const password = textInput({
    type: 'password',
    label: 'Password',
    placeholder: `Your ${SERVICE_NAME} password`,
    attributes: { autocomplete: 'current-password' },
  });
  const code = codeField();
  const codeNote = muted();
  const codePart = stack({ gap: 2 }, codeNote, code);
  const confirm = button(BY_PASSWORD, {
    kind: place.takesFocus ? 'primary' : undefined,
    size: 'large',
    onClick: submit,
    attributes: WIDE,
  });
  // Enter goes through the button, so both fields take the same path as a click.
  for (const input of [password, code]) onEnterKey(input, () => confirm.click());
  if (place.takesFocus) focusFirst(password);
  // Starts with the password step. It has to follow the creation of the code field, its
  // surrounding part and the button, all of which it changes.
  setPending(null);

  function setPending(challenge: SignInChallenge | null): void {
    // The code is emptied together with this change, so digits typed for one challenge are not
    // sent with the next.
    pending = challenge;
    code.value = '';
    codePart.hidden = !challenge;
    setButtonLabel(confirm, challenge ? 'Confirm' : BY_PASSWORD);
  }

  async function submit(): Promise<void> {
    outcome.say(null);
    // The address comes from the status and is not asked for, which ties the proof to the person
    // already signed in.
    const email = mainEmail(getStatus()?.person);
    if (!email) return outcome.say('Your sign-in has no email on this Mac — sign out and in again.');
    // One button serves both steps: without a pending challenge it sends the password, with one it
    // sends the code.
    if (!pending) return password.value ? start(email) : outcome.say('Enter your password.');
    return code.value.length === CODE_LENGTH ? verify(pending, code.value) : outcome.say('Enter the 6-digit code.');
  }

  async function start(email: string): Promise<void> {
    const answer = await orRefusal(bridge.sessionStart(email, password.value), NO_INTERNET);
    // A refusal leaves the password step as it was, so the person can correct the password and try
    // again.
    if (!answer.ok) return outcome.say(answer.error);
    // Such a challenge is never kept: after a refusal there would be no code field to go on with.
    if (answer.method === 'none') return verify(answer);
    codeNote.textContent =
      answer.method === 'authenticator'
        ? 'Now the code from your authenticator app:'
        : `Now the code we sent to ${answer.maskedDestination || 'your email'}:`;
    setPending(answer);
    // Only possible now: setPending has just shown the field, and a hidden one cannot take the
    // focus.
    code.focus();
  }

  // The typed code is left out when the challenge asks for none.
  async function verify({ challenge }: SignInChallenge, typed?: string): Promise<void> {
    const answer = await orRefusal(bridge.sessionVerify(challenge, typed), NO_INTERNET);
    if (!answer.ok) {
      // An expired challenge accepts no further code, so the form returns to the password. After
      // another refusal the challenge stays and the code can be typed again.
      if (answer.code === CHALLENGE_EXPIRED) setPending(null);
      return outcome.say(answer.error);
    }
    // Awaited before the proof is reported, so that whoever waits on the sheet goes on after the
    // identity has been read again.
    await reloadIdentity();
    outcome.proved();
  }

  return stack(
    { gap: 2 },
    muted(place.isAlternative ? 'Or your password:' : 'Your password:'),
    password,
    codePart,
    confirm,
    // Whoever signs in by phone, passkey or Google may never have had one.
    browserLink('Forgot password?', FORGOT_URL),
  );
}
