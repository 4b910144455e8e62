import { bridge } from '#pages/kit/bridge';
import { getModule } from '#pages/navigation/modules';
import { isPartOn } from '#pages/navigation/tab-switches';
import { bankRights } from '../rights';
import { paintFresh, refreshUpdatedLabel } from '../session-pill';
import { bankState, isSignedInInView } from '../state';
import { controls } from './markup';

export function isInWorkspace(): boolean {
  return document.body.classList.contains('shell');
}

/** Sets every button for the signed-in state, which is that of the banks in view unless given. */
export function updateButtons(loggedIn = isSignedInInView()): void {
  const parts = controls();
  const { fresh, statement, manage, taxes, payroll, budget, sync } = parts;
  const { refresh, pay, sort, exportHistory, invoices, ask, vat, payments } = parts;
  const isOpen = bankState.currentManagedId !== null;
  const isLive = isOpen && loggedIn;
  bankState.lastLoggedIn = loggedIn;

  for (const control of [fresh, statement, manage, taxes, payroll, budget, sync]) control.hidden = !isOpen;
  for (const control of [refresh, pay, sort, exportHistory, invoices, ask, vat, payments]) control.hidden = !isLive;
  // A shortcut is offered only where this build has its module.
  for (const [module, control] of Object.entries({ ask, payroll, budget })) control.hidden ||= !getModule(module);
  // With To Pay in the Payments tab's place, this is an approver's only way to a payment that waits for them.
  if (isOpen && isPartOn('toPay', bankState.scope.company)) payments.hidden = false;
  parts.connect.hidden = isInWorkspace() || !isOpen || loggedIn;
  // The drawer lies outside the panel, whose styles take the like away from a person who may only look.
  const { mayHold } = bankRights();
  parts.signIn.hidden = !isOpen || loggedIn || !mayHold;
  parts.logout.hidden = !isLive || !mayHold;
  fresh.classList.toggle('live', loggedIn);
  pay.classList.toggle('is-off', !bankState.paymentsEnabled);
  pay.title = bankState.paymentsEnabled ? 'Make a payment (⌘P)' : 'Payments are off — click to see how to enable them';
  paintFresh();
  void refreshUpdatedLabel();
}

export async function readPaymentsSetting(): Promise<void> {
  const settings = await bridge.getSettings().catch(() => null);
  if (settings) bankState.paymentsEnabled = settings.payments_enabled;
  updateButtons(bankState.lastLoggedIn);
}
