/** The passkeys on the person's account. */
import { KeyRound } from 'lucide';
import type { ChangeRefusal, Passkey } from '#core/sign-in/passkeys/account';
import type { PasskeyCaps } from '#core/sign-in/passkeys/capabilities';
import { orRefusal, wasCanceled } from '#pages/kit/answers';
import { iconTile } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { fill } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME, WEB_SECURITY_URL } from '#shared/addresses';
import { confirmItsYou } from '../../confirm';
import { passkeyCapsOrNull, reloadIdentity } from '../../identity';
import { passkeyNote } from '../../sign-in/words';
import { askingLine, emptyLine } from '../window/blocks';
import { passkeyDetails } from './words';

/**
 * A refusal is an ordinary value here, not an exception, so it can be inspected for `needsProof`
 * and handed on to `report`.
 */
type Change = { ok: true } | ChangeRefusal;

const WHAT_FOR =
  'A passkey signs you in with Touch ID, Face ID or your device’s lock — no password, no code. It also renews Tolvik admin access.';
const REFUSED = 'Its counter went backwards — Tolvik refused it. Remove it and add a new one.';

/**
 * The card is returned at once with a waiting line, and its rows are filled when the list arrives.
 * A refused list replaces that line with its error and leaves the add button as it was.
 */
export function passkeysCard(caps: PasskeyCaps, repaint: () => void): HTMLElement {
  const rows = list(askingLine());
  const note = muted(addingNote(caps));
  const addButton = addPasskeyButton(caps, repaint);

  void orRefusal(bridge.passkeyList()).then((answer) => {
    if (!answer.ok) return fill(rows, emptyLine(answer.error));
    // Removed passkeys can still be in the answer. They are neither shown nor counted towards the
    // limit.
    const live = answer.passkeys.filter(({ removed }) => !removed);
    const lines = live.map((passkey) => passkeyRow(passkey, () => removePasskey(passkey, repaint)));
    fill(rows, lines.length > 0 ? lines : emptyLine('No passkey yet.'));
    // The limit touches the button and the note only where a passkey could be added right here.
    // With a limit of 10, nine live ones change nothing and the tenth disables the button. In the
    // other two states the note already explains why.
    if (live.length < answer.max || caps.add !== 'ready') return;
    addButton.disabled = true;
    note.textContent = `${answer.max} passkeys is the most an account holds — remove one first.`;
  });
  return card(
    { title: 'Passkeys on this account', subtitle: WHAT_FOR, flush: true, footer: row({ gap: 3 }, addButton, note) },
    rows,
  );
}

/**
 * With `web` the button only opens the browser, so it is neither disabled nor given a busy label.
 * Otherwise the click runs the whole adding flow, and `repaint` is called only if that succeeds.
 */
export function addPasskeyButton({ add }: PasskeyCaps, repaint: () => void): HTMLButtonElement {
  if (add === 'web') {
    return button(`Add a passkey on ${SERVICE_NAME}`, { onClick: () => bridge.openExternal(WEB_SECURITY_URL) });
  }
  return button('Add a passkey', {
    disabled: add === 'unavailable',
    busyLabel: 'Waiting for your Mac…',
    onClick: () => addPasskey(repaint),
  });
}

/**
 * Null means that adding works here and needs no explanation. The note then stays empty until
 * `passkeysCard` finds the account full.
 */
function addingNote(caps: PasskeyCaps): string | null {
  if (caps.add === 'web')
    return `This computer adds a passkey in the browser, under Settings › Security on ${SERVICE_NAME}.`;
  return caps.add === 'unavailable' ? passkeyNote(caps) : null;
}

function passkeyRow(passkey: Passkey, onRemove: (passkey: Passkey) => unknown): HTMLElement {
  return listRow({
    start: iconTile(KeyRound),
    title: passkey.name,
    subtitle: passkeyDetails(passkey),
    end: [
      passkey.flagged && chip('refused by Tolvik', 'warn', { title: REFUSED }),
      linkButton('Remove…', () => onRemove(passkey)),
    ],
  });
}

/** Makes a change, and once more after the proof that the service asks for. Null when the person gave none. */
async function withProof(change: () => Promise<Change>): Promise<Change | null> {
  // The change comes as a function because it may have to be started twice; a promise already
  // under way could not be repeated.
  const answer: Change = await orRefusal(change());
  if (answer.ok || !answer.needsProof) return answer;
  // The second answer is final, even if it asks for proof again, so the person is never caught in
  // a loop of confirmations.
  return (await confirmItsYou(await passkeyCapsOrNull())) ? orRefusal(change()) : null;
}

async function report(
  answer: Change | null,
  words: { done: string; failed: string },
  repaint: () => void,
): Promise<void> {
  // Null (no proof given) and a canceled prompt were the person's own choice, so they end without
  // a toast or a repaint.
  if (!answer || wasCanceled(answer)) return;
  // An empty error text falls back to the caller's own words, so the toast is not blank.
  if (!answer.ok) return toast(answer.error || words.failed, { tone: 'error' });
  toast(words.done);
  // The identity is read again before the repaint, so the room is drawn after that reload and not
  // from the earlier state.
  await reloadIdentity();
  repaint();
}

async function addPasskey(repaint: () => void): Promise<void> {
  const words = {
    done: 'Passkey added — it signs you in on this Mac from now on',
    failed: 'The passkey was not added',
  };
  await report(await withProof(() => bridge.passkeyAdd()), words, repaint);
}

async function removePasskey({ id, name }: Passkey, repaint: () => void): Promise<void> {
  const agreed = await confirmSheet({
    title: `Remove “${name}”?`,
    message:
      'It stops signing you in to Tolvik at once, on every device. Your password and other passkeys keep working.',
    confirmLabel: 'Remove passkey',
    danger: true,
  });
  // Nothing has been sent up to here. The request, and with it any demand for proof, comes only
  // after this agreement.
  if (!agreed) return;
  const words = { done: 'Passkey removed', failed: 'The passkey was not removed' };
  await report(await withProof(() => bridge.passkeyRemove(id)), words, repaint);
}
