/** Opening a company in the Bank tab, and switching between its banks. */
import { Landmark } from 'lucide';
import { renderWelcomeStage } from '#pages/account/welcome';
import { bridge } from '#pages/kit/bridge';
import { el } from '#pages/kit/el';
import { raisePageEvent } from '#pages/kit/page-events';
import { skeletonRows } from '#pages/kit/progress';
import { emptyState } from '#pages/kit/states';
import { updateComplianceHeader } from '#pages/ledger/documentation';
import { whileOpening } from '#pages/ledger/focus';
import { onFilterChange, reloadLedger } from '#pages/ledger/list';
import { takeFilter } from '#pages/ledger/list/filters';
import { storedTotal } from '#pages/ledger/reading';
import type { BankScope } from '#pages/ledger/scope';
import { region } from '#pages/navigation/frame';
import type { LedgerFilter } from '#pages/navigation/ledger-link';
import { groupByCompany } from '#shared/company-groups';
import type { RosterEntry } from '#shared/managed-client';
import { showConnectCta } from '../actions/connect-cta';
import { paintChipsAndKinds, updateBankChips } from '../chips';
import { openAddManagedClient } from '../connections';
import { showBusy } from '../loading/busy';
import { refreshBank } from '../loading/refresh';
import { renderOverview } from '../overview';
import { refreshStalePill, refreshUpdatedLabel, updateSessionIndicator } from '../session-pill';
import {
  acctScope,
  bankKinds,
  bankState,
  banksInView,
  clearSelection,
  EMPTY_SCOPE,
  forgetCompany,
  hasSelection,
  hasSeveralBanks,
  isSignedIn,
  scopeOf,
  setScope,
  walletOf,
  watchCompany,
} from '../state';
import { closeSheet } from '../wallets/side-sheet';
import { refreshWalletStripDom } from '../wallets/strip';
import { paint, paintWalletSummary } from '../wallets/strip/body';
import { selectScope, showSelection } from '../wallets/strip/selection';
import { loadWalletStats } from '../wallets/strip/stats';
import { updateButtons } from './buttons';
import { paintBankHead } from './head';
import { closeAccountDrawer, controls, showInBody, showText } from './markup';
import { paintFromMirror, readLocalExtras } from './mirror';
import { readSignedIn } from './sessions';

/** The tile that a link names. */
interface TileLink {
  account?: string;
  card?: string;
}

interface ShowOptions extends TileLink {
  /** Null for all banks. When absent, the given managed client is picked unless it is the company's primary. */
  bank?: number | null;
  /** False asks no bank now. */
  live?: boolean;
  filter?: LedgerFilter | null;
}

/** Whom the tab was last asked to show. An answer about another company comes too late. */
let wanted: number | null = null;

/** Resolves once the first paint is decided; what a bank has to add follows in the background. */
export async function showForClient(managedClientId: number | null, options: ShowOptions = {}): Promise<void> {
  wanted = managedClientId;
  if (options.filter) takeFilter(options.filter);
  if (managedClientId === null) return showNoCompany();
  // While this company's banks are read, another's money must not stand under its name.
  if (!bankState.scope.ids.includes(managedClientId)) clearPanel(EMPTY_SCOPE);
  const ids = await bridge.companyScope(managedClientId);
  const isOtherWanted = wanted !== managedClientId && (wanted === null || !ids.includes(wanted));
  if (isOtherWanted) return;
  const implied = managedClientId === ids[0] ? null : managedClientId;
  const next = scopeOf(ids, options.bank === undefined ? implied : options.bank);
  if (ids.join() !== bankState.scope.ids.join()) return openCompany(next, options);
  // The payments behind a figure may be on any account or card.
  if (options.filter && hasSelection()) dropSelection();
  await filterBank(next.bank, options);
  if (options.filter) onFilterChange();
}

/** Shows the company again with its banks read afresh, after one was added, changed or removed. */
export async function reloadScope({ onlyOtherBanks = false } = {}): Promise<void> {
  const { company, bank, ids: shown } = bankState.scope;
  if (company === null) return;
  const isCurrent = watchCompany();
  const ids = await bridge.companyScope(company).catch(() => null);
  if (!ids || !isCurrent() || (onlyOtherBanks && ids.join() === shown.join())) return;
  await openCompany(scopeOf(ids, bank), { live: false });
}

function resetPanel(scope: BankScope): void {
  const { totals, status, stale, updated, ledgerAge, complianceLine, addBank } = controls();
  const isOtherCompany = scope.company !== bankState.scope.company;
  bankState.loadSeq += 1;
  setScope(scope);
  closeSheet();
  forgetCompany();
  Object.assign(bankState, { bankNotLiveNow: false, freshAt: null, lacksUntil: null });
  if (isOtherCompany) {
    Object.assign(bankState, { companyLabel: '', currentClientMeta: null });
    closeAccountDrawer();
    showBusy('');
  }
  for (const element of [totals, status, complianceLine]) showText(element, '');
  for (const element of [stale, updated, ledgerAge, addBank]) element.hidden = true;
  paintBankHead();
  updateBankChips();
}

async function showNoCompany(): Promise<void> {
  if (bankState.scope.company === null) return;
  resetPanel(EMPTY_SCOPE);
  updateButtons();
  void updateSessionIndicator();
  const isCurrent = watchCompany();
  const roster = await bridge.listManagedClients().catch(() => []);
  if (!isCurrent()) return;
  if (roster.length === 0) return showWelcome();
  const host = el('div');
  showInBody(host);
  await renderOverview(host);
}

export function showWelcome(): void {
  renderWelcomeStage(region('bank-body'), { onPrimary: openAddManagedClient });
}

function clearPanel(scope: BankScope): void {
  resetPanel(scope);
  showInBody(skeletonRows());
}

async function openCompany(scope: BankScope, options: ShowOptions): Promise<void> {
  clearPanel(scope);
  const firstPaint = paintStored(options);
  void whileOpening(firstPaint.then((isPainted) => complete(isPainted, options.live ?? true)));
  await firstPaint;
}

/** Answers whether anything is stored, or null when another company came meanwhile. */
async function paintStored(link: TileLink): Promise<boolean | null> {
  const isCurrent = watchCompany();
  const roster = await bridge.listManagedClients().catch(() => []);
  if (!isCurrent()) return null;
  takeRoster(roster);
  const [isPainted] = await Promise.all([paintFromMirror(), readSignedIn()]);
  if (!isCurrent()) return null;
  updateButtons();
  void updateSessionIndicator();
  void paintChipsAndKinds();
  await selectFromLink(link);
  return isCurrent() ? isPainted : null;
}

function takeRoster(roster: readonly RosterEntry[]): void {
  const { company, ids } = bankState.scope;
  const primary = roster.find(({ id }) => id === company);
  const group = groupByCompany(roster).find(({ banks }) => banks.some(({ client }) => client.id === company));
  bankState.companyLabel = group?.name ?? primary?.label ?? '';
  bankState.currentClientMeta = primary ? { ...primary, label: bankState.companyLabel } : null;
  for (const { id, bank_kind } of roster) {
    if (ids.includes(id)) bankKinds.set(id, bank_kind);
  }
  paintBankHead();
}

/** What follows the stored copy. Opening a company of several banks asks none of them. */
async function complete(isPainted: boolean | null, live: boolean): Promise<void> {
  const { currentManagedId: id, lastLoggedIn } = bankState;
  if (id === null || isPainted === null) return;
  const isCurrent = watchCompany();
  if (hasSeveralBanks()) {
    if (!isPainted) paint();
    return readLocalExtras();
  }
  if (lastLoggedIn && live) return refreshBank(id, { live });

  const isStored = isPainted || (await hasStoredRows(id));
  if (!isCurrent()) return;
  if (isStored && live) return refreshBank(id);
  if (isStored) {
    if (!isPainted) paint();
    return readLocalExtras();
  }
  if (!lastLoggedIn) return showConnectCta();
  const text = 'Nothing from the bank is stored on this Mac yet — press Refresh to ask it.';
  showInBody(emptyState({ icon: Landmark, text }));
}

async function hasStoredRows(id: number): Promise<boolean> {
  const state = await bridge.bankSyncState(id).catch(() => null);
  return Boolean(state?.count || (await storedTotal(id)));
}

/** Picks one of the company's banks, or all of them. */
export async function filterBank(bank: number | null, link: TileLink = {}): Promise<void> {
  const { scope, selectedBankMc } = bankState;
  if (scope.company === null) return;
  if (bank !== scope.bank) {
    setScope({ ...scope, bank });
    if (bank !== null && hasSelection() && selectedBankMc !== bank) dropSelection();
    paintWalletSummary();
    updateButtons();
    refreshWalletStripDom({ animate: false });
    updateBankChips();
    for (const repaint of [updateSessionIndicator, refreshStalePill, refreshUpdatedLabel, updateComplianceHeader]) {
      void repaint();
    }
    void loadWalletStats(true);
    await reloadLedger();
  }
  await selectFromLink(link);
}

/** A bank that the company's keys have connected was read by nobody yet, and would look like one without accounts. */
async function askIfNeverRead(bank: number | null): Promise<void> {
  if (bank === null || !isSignedIn(bank) || walletOf([bank]).accounts.length > 0 || (await hasStoredRows(bank))) return;
  await refreshBank(bank);
}

function dropSelection(): void {
  closeSheet();
  clearSelection();
  showSelection();
}

/** A click in the chips row. A second click on the picked bank returns to all banks. */
export function pickBank(clicked: number | null): void {
  const { company, bank: picked } = bankState.scope;
  if (company === null) return;
  const bank = clicked === picked ? null : clicked;
  if (bank === null && picked === null) {
    closeSheet();
    void selectScope({ kind: 'all' });
  } else {
    if (bank === null) dropSelection();
    void filterBank(bank).then(() => askIfNeverRead(bank));
  }
  raisePageEvent('quendrill:bank-filtered', { company, bank });
}

async function selectFromLink({ account: number, card: cardId }: TileLink): Promise<void> {
  const { accounts, cards } = walletOf(banksInView());
  const account = accounts.find((candidate) => candidate.number === number);
  const card = cards.find(({ id }) => String(id) === cardId);
  if (account) await selectScope({ kind: 'account', accountNumber: acctScope(account), bankMc: account.bankMc });
  else if (card) await selectScope({ kind: 'card', cardId: String(card.id), bankMc: card.bankMc });
}
