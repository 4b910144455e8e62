/*
 * Takes a screen key and a bank record's id and moves the window to the matching screen. Once
 * installShellNavigator has run, openScreen is the handler for such requests: the Banking keys go
 * through openBanking, the others find their module in a table and navigate there. The record's id
 * is first turned into its company's, and where the two differ the record goes along as the chosen
 * bank. The answer is false when the request was not taken up, so that a caller can try another
 * way.
 */
import { entityTypeFor } from '#pages/companies/roster';
import { modulesFor } from '#pages/companies/tabs';
import { focusTransactionIn } from '#pages/ledger/focus';
import { showInboxOf } from '#pages/ledger/network-inbox';
import { openBanking } from '#pages/navigation/ledger-link';
import { companyOf, getRoute, navigate, type Route, type RouteParams } from '#pages/navigation/routes';
import { setShellNavigator } from '#pages/navigation/routes/open-in-shell';
import { isKeyOf } from '#shared/values';

/** Where each screen key leads. */
const TAB = {
  overview: { module: 'dashboard' },
  payments: { module: 'payments' },
  documents: { module: 'documents', params: { tab: 'library' } },
  reconcile: { module: 'documents', params: { tab: 'reconcile' } },
  company: { module: 'company' },
  vat: { module: 'tax', params: { view: 'vat' } },
  tax: { module: 'tax', params: { view: 'tax' } },
  budget: { module: 'budget' },
  payroll: { module: 'payroll' },
  statements: { module: 'statements' },
  ask: { module: 'ask' },
  automations: { module: 'automations' },
  people: { module: 'people' },
  cash: { module: 'cash' },
};

/** How long Banking is given to take up its route. */
const OPENING_MS = 150;

export function installShellNavigator(): void {
  setShellNavigator(openScreen);
}

/** Opens Banking on the record's company, with that bank chosen. */
function showBank(mcId: number): void {
  openBanking(companyOf(mcId), { bank: mcId });
}

function openScreen(key: string, mcId: number, params: RouteParams): boolean {
  if (key === 'bank') {
    showBank(mcId);
    return true;
  }
  if (key === 'bankTxn') return openTransaction(mcId, params.transferId);
  if (key === 'bankInbox') {
    inBanking(mcId, () => showInboxOf(companyOf(mcId)));
    return true;
  }
  if (!isKeyOf(key, TAB)) return false;
  const company = companyOf(mcId);
  if ((key === 'company' || key === 'people') && !hasTab(company, key)) return false;
  const tab: Omit<Route, 'mcId'> = TAB[key];
  const bank = mcId === company ? {} : { bank: String(mcId) };
  // Later spreads win: the caller's params override the table's, and the bank overrides both.
  // Record 12 of company 10 adds `bank: '12'`; record 10 itself adds nothing.
  navigate({ mcId: company, module: tab.module, params: { ...tab.params, ...params, ...bank } });
  return true;
}

function hasTab(company: number, id: string): boolean {
  return modulesFor(entityTypeFor(company), null, company).some((module) => module.id === id);
}

function openTransaction(mcId: number, transferId: string | undefined): boolean {
  if (!transferId) return false;
  inBanking(mcId, () => focusTransactionIn(mcId, transferId));
  return true;
}

function inBanking(mcId: number, show: () => void): void {
  // Must be read before showBank, which can change the route. If the company's Banking is already
  // on screen, `show` runs at once and the chosen bank stays as it is; otherwise it waits 150 ms.
  const shown = getRoute();
  const isThere = shown.module === 'bank' && shown.mcId === companyOf(mcId);
  if (!isThere) showBank(mcId);
  if (isThere) show();
  else setTimeout(show, OPENING_MS);
}
