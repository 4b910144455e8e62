/** The bank's one-time code, which stands before every secret of a card and before lifting a block. */

import type { BankChallenge, BankId } from '#core/bank/records';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { codeInput, field } from '#pages/kit/field';
import { ipcErrorText } from '#pages/kit/format';
import { row, spacer } from '#pages/kit/layout';
import { formSheet } from '#pages/kit/sheets/form';
import { muted } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import { channelName } from '#shared/code-channel';
import { ensureBankSession } from '../../connect/sign-in';
import { hasNoChannel, verificationTokens } from './model';

interface Verification {
  mcId: number;
  cardId: BankId;
  action: 'details' | 'pin' | 'pin/change' | 'unblock';
  /** Heads the code sheet. */
  title: string;
}

/**
 * One store serves every card on the page, so its keys must tell cards and actions apart.
 */
const tokenCache = verificationTokens();

/**
 * Returns null so that a catch handler can report a failure and end the flow in one expression.
 */
export function tellFailure(lead: string, error: unknown): null {
  toast(`${lead}: ${ipcErrorText(error)}`, { tone: 'error' });
  return null;
}

/**
 * Runs a call with a valid token, and asks for a code only when there is none. Null when the person
 * left or the bank refused; the answer is wrapped because some calls succeed without one.
 */
export async function withVerification<Answer>(
  verification: Verification,
  call: (token: string) => Promise<Answer>,
): Promise<{ answer: Answer } | null> {
  if (!(await ensureBankSession(verification.mcId))) return null;
  // The action is part of the key, so a token gained for a PIN is not reused for card details.
  const key = `${verification.mcId}:${verification.cardId}:${verification.action}`;
  async function callWith(token: string) {
    // Taken out before the call and put back only on success, so a refused token is not tried
    // again. Success restarts its three minutes. An empty token is not kept.
    tokenCache.forget(key);
    const answer = await call(token);
    if (token) tokenCache.remember(key, token);
    return { answer };
  }

  const held = tokenCache.find(key);
  // A failure with a remembered token is silent and leads on to a new code. The call can therefore
  // run twice, and callers must pass one that can be repeated.
  const repeated = held && (await callWith(held).catch(() => null));
  if (repeated) return repeated;
  // When the bank has no channel for codes, the call goes on with an empty token. That is why the
  // check below compares with null and not with any falsy value.
  const token = await runOtpFlow(verification).catch((error) =>
    hasNoChannel(ipcErrorText(error)) ? '' : tellFailure('Could not start verification', error),
  );
  if (token === null) return null;
  return callWith(token).catch((error) => {
    toastError(error);
    return null;
  });
}

/**
 * One challenge links the start, each resend and the confirmation. A failed start is left to the
 * caller, while a failed confirmation is reported here and becomes null.
 */
async function runOtpFlow({ mcId, cardId, action, title }: Verification): Promise<string | null> {
  const challenge = await bridge.bankCardChallengeStart(mcId, cardId, action);
  const resend = (channel: string) => bridge.bankCardChallengeSendOtp(mcId, challenge, channel);
  const code = await promptOtp(title, challenge, resend);
  if (code === null) return null;
  return bridge
    .bankCardChallengeConfirm(mcId, challenge, code)
    .catch((error) => tellFailure('OTP verification failed', error));
}

async function promptOtp(
  title: string,
  { channel, channels }: BankChallenge,
  resend: (channel: string) => Promise<unknown>,
): Promise<string | null> {
  const code = codeInput({
    placeholder: '4–6 digit code',
    onInput(typed) {
      // Rewrites the field only when a non-digit is present, since setting the value moves the
      // cursor. "12-34" becomes "1234".
      if (/\D/.test(typed)) code.value = typed.replace(/\D/g, '');
    },
  });
  const sentVia = el('span');
  const showSent = (over: string) => {
    sentVia.textContent = `Sent via ${channelName(over.toLowerCase())}`;
  };
  showSent(channel);
  async function sendAgain(over: string): Promise<void> {
    try {
      await resend(over);
    } catch (error) {
      // Leaving here keeps the chip on the channel that last worked.
      return void tellFailure('Re-send failed', error);
    }
    showSent(over);
    toast(`OTP re-sent via ${channelName(over)}`);
  }
  const resendButton = (label: string, over: string) =>
    button(label, { size: 'small', busyLabel: 'Sending…', onClick: () => sendAgain(over) });
  // Several channels get a button each, while a single one gets a plain resend button.
  const resending =
    channels.length > 1
      ? [muted('Resend via:'), ...channels.map((other) => resendButton(channelName(other), other))]
      : resendButton('Resend code', channel);
  const form = formSheet({
    title,
    note: 'Enter the one-time code from your bank to authorize this action.',
    body: [row({ wrap: true }, chip(sentVia, 'busy'), spacer(), resending), field('Code', code)],
    confirmLabel: 'Verify',
    width: 440,
    focus: code,
    // Only an empty field is refused here. The length is not checked.
    onSubmit: () => (code.value ? null : { error: 'Enter the code', field: code }),
  });
  // Not awaited, so the form can be used while the clipboard is being read.
  void fillFromClipboard(code);
  return (await form.done) ? code.value : null;
}

async function fillFromClipboard(code: HTMLInputElement): Promise<void> {
  const copied = (await navigator.clipboard.readText().catch(() => '')).trim();
  // The field is checked after the read, because the person may have typed meanwhile. An
  // unreadable clipboard counts as empty text and fails the digit test.
  if (code.value || !/^\d{4,8}$/.test(copied)) return;
  code.value = copied;
  // Selecting the pasted code lets the next keystroke replace it.
  code.select();
}
