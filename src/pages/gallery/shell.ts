import { confirmItsYou } from '#pages/account/confirm';
import { passkeyCapsOrNull } from '#pages/account/identity';
import { openPaymentKeySheet } from '#pages/account/payment-key';
import { openStepUpSheet } from '#pages/account/step-up';
import { renderWelcomeStage } from '#pages/account/welcome';
import { openAddManagedClient } from '#pages/bank/connections';
import { openAskTolvikForBank } from '#pages/bank/connections/ask-tolvik';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Content, el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { toast } from '#pages/kit/toast';
import { renderNotesCard } from '#pages/sync/notes-card';

export function shellSection(): Content {
  return row(
    { wrap: true },
    button('Welcome stage', { onClick: showStage }),
    button('Add a company', { onClick: openAddManagedClient }),
    button('Ask for a bank', { onClick: openAskTolvikForBank }),
    button('Notes card', { onClick: showNotes }),
    button('Payment key', { onClick: openPaymentKeySheet }),
    button('Confirm it’s you', { onClick: async () => confirmItsYou(await passkeyCapsOrNull()) }),
    button('Admin step-up', { onClick: openStepUpSheet }),
  );
}

/** The card of the first transaction that has notes. */
async function showNotes(): Promise<void> {
  for (const { id } of await bridge.listManagedClients()) {
    const [transferId] = Object.keys(await bridge.notesCounts(id));
    if (!transferId) continue;
    const slot = el('div');
    document.body.replaceChildren(el('main', { style: 'width: 560px; margin: 48px auto' }, card({}, slot)));
    return renderNotesCard(slot, { managedId: id, transferId });
  }
  toast('No transaction has a note yet');
}

function showStage(): void {
  const host = el('main', { style: 'height: 100%' });
  document.body.replaceChildren(host);
  renderWelcomeStage(host, { onPrimary: () => toast('The stage’s button was pressed') });
}
