/** Signing in with a password and the one-time code that follows it. Both forms share it. */
import type { SignInChallenge } from '#core/sign-in/password-sign-in';
import { CHALLENGE_EXPIRED, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { FORGOT_URL, SUPPORT_EMAIL } from '#shared/addresses';
import { NO_INTERNET } from '#shared/errors';
import { CODE_LENGTH, codeField, selectAll } from '../controls';
import {
  browserLink,
  complain,
  type ErrorBox,
  errorBox,
  heading,
  links,
  note,
  primary,
  type SignInSheet,
  step,
} from './steps';
import { codeSentWords, mentionsPassword, NEW_CODE_SENT, NO_INTERNET_TO_SIGN_IN } from './words';

const WRONG_LOGIN = 2001;

/** The step of a form on which the password is typed. */
interface PasswordStep {
  step: HTMLElement;
  password: HTMLInputElement;
  error: ErrorBox;
}

interface PasswordSignIn {
  codeStep: HTMLElement;
  startPassword(email: string): Promise<void>;
}

export function passwordSignIn(sheet: SignInSheet, form: PasswordStep): PasswordSignIn {
  // The challenge that submitCode and resend work on. Null until a password is accepted; a later
  // accepted password replaces it, and going back leaves it in place.
  let pending: SignInChallenge | null = null;
  const sentTo = el('span');
  const code = codeField();
  const error = errorBox(sheet);
  const resendLink = linkButton('Send a new code', resend);
  const lostPhone = note(
    `Lost the phone with the app? Go back to sign in another way. If you have no other, write to ${SUPPORT_EMAIL}.`,
  );
  const codeStep = step(
    heading('Enter the 6-digit code', sentTo),
    code,
    error,
    primary('Verify', submitCode, { busyLabel: 'Verifying…', fields: [code] }),
    links(
      linkButton('‹ Back', () => backToPassword(null)),
      resendLink,
    ),
    note(
      'On board with no signal? An authenticator-app code works without internet. An email code needs a connection.',
    ),
    lostPhone,
  );

  async function startPassword(email: string): Promise<void> {
    const answer = await orRefusal(bridge.sessionStart(email, form.password.value), NO_INTERNET_TO_SIGN_IN);
    if (!answer.ok) {
      // Both must hold before the reset link is offered: the refusal code and a sentence that
      // speaks of a password. Otherwise the sentence stands alone.
      const offersReset = answer.code === WRONG_LOGIN && mentionsPassword(answer.error);
      form.error.show(offersReset ? [answer.error, ' ', browserLink('Reset my password', FORGOT_URL)] : answer.error);
      return selectAll(form.password);
    }
    // Stored before the code step is shown, because the buttons of that step read it. With method
    // 'none' no code is asked for, and the challenge is verified at once.
    pending = answer;
    return answer.method === 'none' ? verify(answer) : toCodeStep(answer);
  }

  function toCodeStep(challenge: SignInChallenge): void {
    // Only 'authenticator' depends on the phone alone: nothing was sent, so there is nothing to
    // resend. With 'both', needsPhone is false, so the resend link shows and the lost-phone note
    // is hidden.
    const needsPhone = challenge.method === 'authenticator';
    resendLink.hidden = needsPhone;
    lostPhone.hidden = !needsPhone;
    sentTo.textContent = codeSentWords(challenge);
    error.show(null);
    // The step is built once and used for each challenge, so the code and error of an earlier try
    // must be cleared.
    code.value = '';
    sheet.show(codeStep, code);
  }

  function submitCode(): Promise<void> | void {
    // A code of the wrong length is refused here, without spending a request on it.
    if (!pending || code.value.length !== CODE_LENGTH) return complain(error, 'Enter the 6-digit code.', code);
    error.show(null);
    return verify(pending, code.value);
  }

  async function verify({ challenge, method }: SignInChallenge, typed?: string): Promise<void> {
    const answer = await orRefusal(bridge.sessionVerify(challenge, typed), NO_INTERNET_TO_SIGN_IN);
    if (answer.ok) return sheet.finish({ outcome: 'signed-in', verified: answer });
    // With 'none' the code step was never shown, and an expired challenge accepts no further code.
    // Both return to the password; any other refusal stays here with the code selected for
    // retyping.
    if (method === 'none' || answer.code === CHALLENGE_EXPIRED) return backToPassword(answer.error);
    error.show(answer.error);
    selectAll(code);
  }

  async function resend(): Promise<void> {
    // A new code belongs to the same challenge, so `pending` is not replaced. A refusal that
    // mentions the password cannot be solved on this step and leads back to the form.
    if (!pending) return;
    const answer = await orRefusal(bridge.sessionResend(pending.challenge), NO_INTERNET);
    if (answer.ok) error.confirm(NEW_CODE_SENT);
    else if (mentionsPassword(answer.error)) backToPassword(answer.error);
    else error.show(answer.error || 'Could not send a new code.');
  }

  function backToPassword(why: string | null): void {
    // The password is not kept for a second try: whoever comes back types it again, and the form's
    // own error box says why.
    form.password.value = '';
    form.error.show(why);
    sheet.show(form.step, form.password);
  }

  return { codeStep, startPassword };
}
