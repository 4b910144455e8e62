/** Asks how a bill was paid that was paid another way than from here. */
import { orRefusal } from '#pages/kit/answers';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { openSheet } from '#pages/kit/sheets';
import { sheetCard } from '#pages/kit/sheets/card';
import { toast } from '#pages/kit/toast';

interface PaidOtherwise {
  method: 'card' | 'outside';
  /**
   * Null when no new file was picked because the bill already holds a document with the role
   * proof.
   */
  proofPath: string | null;
}

/** Null when the person has no proof or leaves the question, which must not mark the bill paid. */
export async function askHowPaid(mcId: number, id: string): Promise<PaidOtherwise | null> {
  const read = await orRefusal(bridge.billGet(mcId, id));
  if (!read.ok) {
    toast(read.error, { tone: 'error' });
    return null;
  }
  const { docs } = read.bill;
  // Only the first picked file counts. An empty pick becomes null, which is how the result says
  // that no new proof came.
  const [proofPath = null] = await bridge.billPickFiles('The proof it was paid (the card slip, the bank confirmation)');
  if (!proofPath && !docs.some(({ role }) => role === 'proof')) {
    toast('Add the proof it was paid — the card slip or the bank’s confirmation.');
    return null;
  }
  const method = await askMethod(read.owedAgain);
  // A null method passes through as it is, so leaving the question gives null even when a proof
  // was picked before it.
  return method && { method, proofPath };
}

function askMethod(owedAgain: string | null): Promise<PaidOtherwise['method'] | null> {
  return new Promise((resolve) => {
    // Makes the handler for one answer. It names the sheet that is opened further down, which
    // works because a handler runs only once that sheet is there and the constant is set.
    const answer = (method: PaidOtherwise['method'] | null) => () => {
      sheet.close();
      resolve(method);
    };
    const byCard = button('By card', { kind: 'primary', onClick: answer('card') });
    const card = sheetCard({
      title: 'Paid by card?',
      note: 'Card: the receipt matcher links it to the card line. Otherwise it was paid outside Tolvik.',
      body: owedAgain && banner({ tone: 'warn', text: `${owedAgain} Only go on if it was paid once more.` }),
      footer: [
        button('Cancel', { onClick: answer(null) }),
        button('Outside Tolvik', { onClick: answer('outside') }),
        byCard,
      ],
      width: 420,
    });
    const sheet = openSheet({ card, focus: byCard, onDismiss: answer(null) });
  });
}
