/** Signing in to a bank, and out of it. */
import { Landmark } from 'lucide';
import { bridge } from '#pages/kit/bridge';
import { button, setButtonLabel } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { emptyState } from '#pages/kit/states';
import { muted } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import { bankName } from '#shared/bank-kinds';
import { rosterRow } from '../chips/company';
import { updateButtons } from '../frame/buttons';
import { controls, showInBody, showText } from '../frame/markup';
import { paintFromMirror, readLocalExtras } from '../frame/mirror';
import { paintChipsAndKinds } from '../frame/show';
import { refreshBank } from '../loading/refresh';
import { updateSessionIndicator } from '../session-pill';
import {
  bankNameOf,
  bankState,
  banksInView,
  clearSelection,
  hasSeveralBanks,
  inScopeId,
  isSignedIn,
  notLiveBanks,
  revealedCards,
  setBankWallet,
  signedIn,
  watchCompany,
} from '../state';
import { closeSheet } from '../wallets/side-sheet';
import { refreshWalletStripDom } from '../wallets/strip';
import { isBodyPainted } from '../wallets/strip/body';
import { connectWords } from './words';

export async function showConnectCta(): Promise<void> {
  const id = bankState.currentManagedId;
  if (id === null) return;
  const isCurrent = watchCompany();
  showInBody(null);
  const [client, caps] = await Promise.all([
    rosterRow(id).catch(() => null),
    bridge.bankCapabilities(id).catch(() => null),
  ]);
  const status = caps && caps.auth !== 'portal' ? await bridge.bankConnectorStatus(id).catch(() => null) : null;
  if (!isCurrent() || isBodyPainted()) return;
  const words = connectWords({ caps, hasKeys: status?.configured ?? false, bankUrl: client?.bank_url });
  const connect = button(words.action, { kind: 'primary', size: 'large', onClick: () => onConnect() });
  showInBody(
    emptyState({
      icon: Landmark,
      title: words.title,
      text: el('span', { class: 'bank-cta' }, words.explanation),
      actions: stack({ align: 'center', class: 'bank-cta' }, connect, words.betaNote && muted(words.betaNote)),
    }),
  );
  showText(controls().status, 'not connected');
}

function connectTarget(): number | null {
  return banksInView().find((id) => !isSignedIn(id)) ?? bankState.currentManagedId;
}

/** Resolves after the first refresh of the connected bank, or when its sheet closes without a connection. */
export async function onConnect(id = connectTarget()): Promise<void> {
  if (id === null) return toast('Select a managed client first');
  setConnecting(true);
  try {
    if (!(await openSignIn(id)) || !inScopeId(id)) return;
    notLiveBanks.delete(id);
    showSession(id, true);
    toast('Bank connected — loading data…');
    await refreshBank(id, { forceFresh: true });
  } catch (error) {
    toastError(error);
  } finally {
    setConnecting(false);
  }
}

function setConnecting(isConnecting: boolean): void {
  const { connect, signIn } = controls();
  connect.disabled = isConnecting;
  signIn.disabled = isConnecting;
  setButtonLabel(connect, isConnecting ? 'Signing in…' : 'Connect');
}

async function openSignIn(id: number): Promise<boolean> {
  const [client, caps] = await Promise.all([rosterRow(id), bridge.bankCapabilities(id).catch(() => null)]);
  const label = client?.label ?? 'your bank';
  if (caps && caps.auth !== 'portal') return (await import('../connect/connector')).openConnectorSheet(id, label, caps);
  return (await import('../connect/login')).openBankLoginSheet(id, label, bankName(client?.bank_kind));
}

function showSession(id: number, isIn: boolean): void {
  signedIn.set(id, isIn);
  updateButtons();
  void updateSessionIndicator();
  void paintChipsAndKinds();
}

export async function onLogout(): Promise<void> {
  const id = bankState.currentManagedId;
  if (id === null) return;
  const isCurrent = watchCompany();
  const message = hasSeveralBanks()
    ? `Disconnect the bank session for ${bankNameOf(id)}?`
    : 'Disconnect the bank session for this client?';
  if (!(await confirmSheet({ title: 'Disconnect bank', message, confirmLabel: 'Disconnect', danger: true }))) return;
  await bridge.bankLogout(id);
  if (!isCurrent()) return;

  revealedCards.clear();
  for (const element of [controls().totals, controls().stale]) showText(element, '');
  showSession(id, false);
  if (hasSeveralBanks()) return refreshWalletStripDom({ animate: false });

  closeSheet();
  clearSelection();
  setBankWallet(id, [], []);
  Object.assign(bankState, { loadedTxns: [], pagesLoaded: 0, totalAvailable: 0 });
  const isStored = await paintFromMirror();
  if (isCurrent()) await (isStored ? readLocalExtras() : showConnectCta());
}
