/** Keeping a bank login on the network service, and the questions before one is given up. */

import { passkeyCapsOrNull } from '#pages/account/identity';
import { orNull, orRefusal, refusalWords } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';

const TO_KEEP = `To keep your bank login on ${SERVICE_NAME}, confirm it’s you first.`;
const NOT_SAVED = 'Your login was not saved';

/**
 * The confirmation page is loaded only when a proof is needed. Answers false when the person does
 * not confirm, and each caller decides what that means.
 */
async function confirmFirst(why: string): Promise<boolean> {
  const { confirmItsYou } = await import('#pages/account/confirm');
  return confirmItsYou(await passkeyCapsOrNull(), why);
}

export function confirmUse(): Promise<boolean> {
  return confirmFirst('To use your saved bank login, confirm it’s you first. Tolvik asks again after 15 minutes.');
}

/** Runs once the login sheet has gone, and so reports by toasts. */
export async function saveAfterProof(mcId: number): Promise<void> {
  // Not confirming is the person's own choice, so it gets a plain toast; a save that fails after
  // the proof gets an error tone.
  if (!(await confirmFirst(`${TO_KEEP} Tolvik asks again after 15 minutes.`))) return toast(NOT_SAVED);
  const saved = await orRefusal(bridge.bankLoginSaveRetry(mcId), NOT_SAVED);
  if (saved.ok) toast('Your login is saved with Tolvik — next time only the code');
  else toast(saved.error || NOT_SAVED, { tone: 'error' });
}

/** A move that the person called off has no error. */
export async function moveToNetwork(mcId: number): Promise<{ moved: boolean; error: string | null }> {
  // Tries the move first and asks for a proof only if the service wants one, so a recent proof
  // spares the question.
  const answer = await orRefusal(bridge.bankCredsMove(mcId));
  if (answer.ok) return { moved: true, error: null };
  // A refusal that does not ask for a proof is final, and its words go to the sheet.
  if (!('needsProof' in answer)) return { moved: false, error: refusalWords(answer) };
  if (!(await confirmFirst(TO_KEEP))) return { moved: false, error: null };
  // After the proof the pending save is tried again, rather than the move started over. Its
  // success counts as the move.
  const saved = await orNull(bridge.bankLoginSaveRetry(mcId));
  if (saved?.ok) return { moved: true, error: null };
  return { moved: false, error: saved?.error ?? 'Your login was not moved.' };
}

export function confirmForgetOnNetwork(bank: string): Promise<boolean> {
  return confirmSheet({
    title: `Forget your bank login on ${SERVICE_NAME}?`,
    message: `Tolvik deletes the saved login for ${bank}; no device can use it any more. You can save it again the next time you sign in.`,
    confirmLabel: 'Forget it',
    danger: true,
  });
}

/**
 * Asks only; the caller clears the Keychain after a yes.
 */
export function confirmForgetOnMac(bank: string): Promise<boolean> {
  return confirmSheet({
    title: 'Forget the saved login?',
    message: `The username and password for ${bank} are removed from this Mac’s Keychain. You type them the next time you sign in.`,
    confirmLabel: 'Forget it',
    danger: true,
  });
}
