/** The sheet that sets up or removes the key with which Touch ID confirms payments. */
import { Fingerprint } from 'lucide';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { raisePageEvent } from '#pages/kit/page-events';
import { openSheet } from '#pages/kit/sheets';
import { errorLine, sheetCard } from '#pages/kit/sheets/card';
import { eyebrow } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { confirmItsYou } from './confirm';
import { passkeyCapsOrNull } from './identity';
import { canSetUpKey, paymentKeyWords } from './payment-key-words';
import { addPasskeyButton } from './settings/passkeys';

export async function openPaymentKeySheet(): Promise<void> {
  // Both stay reassignable because refresh() replaces them and paint() reads whatever they hold at
  // that moment.
  let [status, caps] = await Promise.all([bridge.paymentKeyStatus(), passkeyCapsOrNull()]);
  const note = el('div');
  const error = errorLine();
  const toSetUp = button('Set up Touch ID', { kind: 'primary', onClick: () => whileBusy(setUp) });
  const toRemove = button('Remove from this Mac', { kind: 'caution', onClick: () => whileBusy(remove) });
  // Built once, from the first answer: when caps is null there is no button, and a later refresh()
  // does not add one. paint() therefore tests for the button before hiding it.
  const passkey = caps && addPasskeyButton(caps, refresh);
  const close = button('Close', { onClick: () => sheet.close() });
  const body = [note, error];
  const card = sheetCard({
    title: 'Touch ID for payments',
    body,
    footer: [close, passkey, toRemove, toSetUp],
    width: 440,
  });
  card
    .querySelector('h3')
    ?.replaceWith(el('div', {}, eyebrow('Your payment key'), el('h3', {}, 'Touch ID for payments')));
  const sheet = openSheet({ card });
  paint();

  function paint(): void {
    const { lead, text } = paymentKeyWords(status);
    fill(note, banner({ tone: status.key ? 'ok' : 'neutral', icon: Fingerprint, title: lead, text }));
    toRemove.hidden = status.key === null;
    toSetUp.hidden = !canSetUpKey(status);
    // Without either, no payment could be approved from this Mac.
    const hasPasskey = caps?.stepUpMethods.includes('passkey') === true;
    // Offered only while there is no key, no passkey among the step-up methods and no 'hidden'
    // from caps. If a refresh reads caps as null, both caps tests are false and the key alone
    // decides.
    if (passkey) passkey.hidden = status.key !== null || hasPasskey || caps?.add === 'hidden';
  }

  async function refresh(): Promise<void> {
    [status, caps] = await Promise.all([bridge.paymentKeyStatus(), passkeyCapsOrNull()]);
    paint();
  }

  // Runs one piece of work at a time: a click while the sheet is busy is dropped. The old error is
  // cleared first, a rejection becomes text in the sheet, and the finally block frees the sheet on
  // either outcome. Since setUp() and remove() return finish(), the sheet also stays busy through
  // the refresh.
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

  async function finish(message: string): Promise<void> {
    toast(message);
    raisePageEvent('quendrill:settings-changed');
    await refresh();
    // The next Enter must not undo it.
    close.focus();
  }

  async function setUp(): Promise<void> {
    let answer = await bridge.paymentKeySetUp();
    // A refusal that asks for proof gets one more try, and only after confirmItsYou() answers
    // true. If the proof is not given, `answer` still holds the first refusal and its error is
    // shown below; if the second try is refused, the newer error is shown instead.
    if (!answer.ok && answer.needsProof) {
      const isProven = await confirmItsYou(await passkeyCapsOrNull(), answer.error);
      if (isProven) answer = await bridge.paymentKeySetUp();
    }
    if (answer.ok) return finish('Touch ID set up for payments');
    error.show(answer.error);
  }

  async function remove(): Promise<void> {
    const answer = await bridge.paymentKeyRemove();
    if (answer.ok) return finish('Payment key removed from this Mac');
    error.show(answer.error);
  }
}
