/** The sheet that sets up or removes the key with which Touch ID confirms payments. */
import { Fingerprint } from 'lucide';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button, setButtonLabel } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { textInput } from '#pages/kit/field';
import { ipcErrorText } from '#pages/kit/format';
import { row } from '#pages/kit/layout';
import { openSheet } from '#pages/kit/sheets';
import { errorLine, sheetCard } from '#pages/kit/sheets/card';
import { eyebrow, muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { record, textOrNull } from '#shared/values';
import { paymentKeyAction, paymentKeyWords } from './words';

/**
 * `attempt` sends one proof and answers an unchecked value; `fallback` is the text shown when that
 * answer brings no error text of its own.
 */
type Prove = (attempt: () => Promise<unknown>, fallback: string) => Promise<void>;

export async function openPaymentKeySheet(): Promise<void> {
  let status = await bridge.paymentKeyStatus();
  const note = el('div');
  const error = errorLine();
  // prove() is a function declaration, so it can be handed over before its place in the code. It
  // reaches `sheet` only when a proof is sent, by which time openSheet() has assigned it.
  const proof = proofArea(prove);
  // One button serves both directions. The choice is made at each click from the current status,
  // so once finish() has read the status again the same button does the opposite.
  const action = button('', { kind: 'primary', onClick: () => whileBusy(status.key ? remove : setUp) });
  const close = button('Close', { onClick: () => sheet.close() });
  const body = [note, proof, error];
  const card = sheetCard({ title: 'Touch ID for payments', body, footer: [close, action], width: 440 });
  card
    .querySelector('h3')
    ?.replaceWith(el('div', {}, eyebrow('Your payment key'), el('h3', {}, 'Touch ID for payments')));
  const sheet = openSheet({ card, onDismiss: () => sheet.close() });
  paint();

  function paint(): void {
    const { lead, text } = paymentKeyWords(status);
    const label = paymentKeyAction(status);
    fill(note, banner({ tone: status.key ? 'ok' : 'neutral', icon: Fingerprint, title: lead, text }));
    setButtonLabel(action, label ?? '');
    // Without a label there is nothing to do in this state, so the button goes away rather than
    // standing there blank.
    action.hidden = !label;
  }

  async function whileBusy(work: () => Promise<void>): Promise<void> {
    if (sheet.isBusy()) return;
    error.show(null);
    sheet.setBusy(true);
    try {
      await work();
    } catch (failure) {
      error.show(ipcErrorText(failure));
    } finally {
      sheet.setBusy(false);
    }
  }

  // The status is read anew before painting, because the banner, the label and the button's next
  // action all depend on it. The proof area is put away here, since a finished change needs no
  // further proof.
  async function finish(message: string): Promise<void> {
    toast(message);
    status = await bridge.paymentKeyStatus();
    proof.hidden = true;
    paint();
  }

  // Does not wait for a proof: when one is needed it shows the error, reveals the proof area and
  // ends. prove() calls it again once a proof has succeeded.
  async function setUp(): Promise<void> {
    const answer = await bridge.paymentKeySetUp();
    if (answer.ok) return finish('Touch ID set up for payments');
    error.show(answer.error);
    if ('needsProof' in answer && answer.needsProof) proof.hidden = false;
  }

  async function remove(): Promise<void> {
    const answer = await bridge.paymentKeyRemove();
    if (answer.ok) return finish('Payment key removed from this Mac');
    error.show(answer.error);
  }

  function prove(...[attempt, fallback]: Parameters<Prove>): Promise<void> {
    return whileBusy(async () => {
      // A rejected attempt becomes null here, so it never reaches the catch in whileBusy() and its
      // raw error text is not shown.
      const answer = record(await attempt().catch(() => null));
      // Called directly and not through whileBusy(), because the sheet is already busy at this
      // point and a nested call would return without doing anything.
      if (answer.ok === true) return setUp();
      // `||` rather than `??`, so an error text that is there but blank gives way to the fallback
      // as well.
      error.show(textOrNull(answer.error) || fallback);
    });
  }
}

/**
 * Offers two ways to prove who is there, by passkey or by code, and sends both through the same
 * `prove`. The area starts hidden and is only revealed by setUp() when the core asks for proof.
 */
function proofArea(prove: Prove): HTMLElement {
  const byPasskey = () => prove(() => bridge.passkeyStepUp(), 'The passkey did not confirm it');
  // Reads the input when it runs, not when it is defined, which is why it can stand before `code`
  // and still be the input's own onEnter. Spaces around the code are dropped before it is sent.
  const byCode = () => prove(() => bridge.stepUpSubmit(code.value.trim()), 'That code did not confirm it');
  const code: HTMLInputElement = textInput({
    label: 'Your code',
    placeholder: 'Code',
    maxLength: 6,
    mono: true,
    onEnter: byCode,
    attributes: { inputmode: 'numeric', autocomplete: 'one-time-code', style: 'width: 88px' },
  });
  const area = row(
    { wrap: true },
    button('Confirm with your passkey', { onClick: byPasskey }),
    muted('or'),
    row({}, code, button('Confirm with the code', { onClick: byCode })),
  );
  area.hidden = true;
  return area;
}
