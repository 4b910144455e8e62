/** Adding a further address that signs the person in. */

import { orNull, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { field, onEnterKey } from '#pages/kit/field';
import { errorLine, sheetNote } from '#pages/kit/sheets/card';
import { toast } from '#pages/kit/toast';
import { CODE_LENGTH, codeField, emailField } from '../controls';
import { reloadIdentity } from '../identity';
import { sheet } from '../light-sheet';

/**
 * Serves the first sending and the resend alike, since asking to add the same address again sends
 * a new code.
 */
function sendCode(email: string) {
  return orRefusal(bridge.peopleCall('addMyEmail', email), 'Could not send the code');
}

/** The core learns the person's addresses together with their companies. */
async function showAddresses(repaint: () => void): Promise<void> {
  // The refresh comes first, so that the identity read after it holds the new addresses when
  // repaint draws them.
  await orNull(bridge.companiesRefresh());
  await reloadIdentity();
  repaint();
}

/** `repaint` redraws the opener once the address is added, and again once it is confirmed. */
export function addEmailFlow(repaint: () => void): void {
  const input = emailField('email');
  const error = errorLine();
  const send = button('Send a code', { kind: 'primary', onClick: submit });
  const note = sheetNote('We send a 6-digit code to the new address. Once you enter it, that email signs you in too.');
  // Reads opened on a click, by which time the sheet below has been assigned.
  const cancel = button('Cancel', { onClick: () => opened.close() });
  const opened = sheet('Add an email', 420, [note, field('Email', input), error], [cancel, send]);
  onEnterKey(input, () => send.click());

  // An empty field does nothing. A refusal is shown in this sheet, which keeps the typed address,
  // while success closes it and moves on to the code.
  async function submit(): Promise<void> {
    const email = input.value.trim();
    if (!email) return;
    const answer = await sendCode(email);
    if (!answer.ok) return error.show(answer.error);
    opened.close();
    confirmEmailFlow(email, true, repaint);
    // The address now waits for its code, also if that sheet is left.
    await showAddresses(repaint);
  }
}

/**
 * The justSent flag changes only the wording. No code is sent on opening, so a caller that passes
 * false relies on an earlier code or on the resend button.
 */
export function confirmEmailFlow(email: string, justSent: boolean, repaint: () => void): void {
  const code = codeField();
  const error = errorLine();
  const confirm = button('Confirm', { kind: 'primary', onClick: submit });
  const note = sheetNote(justSent ? `We sent a code to ${email}.` : `Enter the code we sent to ${email}.`);
  const opened = sheet(
    'Confirm your email',
    400,
    [note, code, error],
    [button('Send a new code', { onClick: resend }), confirm],
  );
  onEnterKey(code, () => confirm.click());

  // Answers by toast and leaves the sheet open, so a code already typed stays.
  async function resend(): Promise<void> {
    const answer = await sendCode(email);
    if (answer.ok) toast('New code sent');
    else toast(answer.error, { tone: 'error' });
  }

  async function submit(): Promise<void> {
    // A code of the wrong length is ignored, without a message and without a call.
    if (code.value.length !== CODE_LENGTH) return;
    const answer = await orRefusal(bridge.peopleCall('confirmMyEmail', email, code.value), 'Could not confirm');
    if (!answer.ok) return error.show(answer.error);
    opened.close();
    toast('Email confirmed — it signs you in too');
    await showAddresses(repaint);
  }
}
