/** The ways from the Bank tab to the other modules. Each is a tab of the shell, or a sheet where the shell declines. */

import { companyLabelOf } from '#pages/companies/roster';
import { bridge } from '#pages/kit/bridge';
import { toast, toastError } from '#pages/kit/toast';
import { refreshComplianceMaps } from '#pages/ledger/documentation';
import { openInShell } from '#pages/navigation/routes/open-in-shell';
import { storedHolder, storedLedger } from '#pages/navigation/stored';
import { isPartOn } from '#pages/navigation/tab-switches';
import { openSyncModal } from '../connections';
import { controls } from '../frame/markup';
import { bankState, hasSeveralBanks } from '../state';
import { refreshTolvikLine } from '../wallets/drawer';
import { onExport } from './export';
import { pairingWords } from './words';

const NO_COMPANY = 'Pick an account first';

/** `asSheet` is given the company's primary bank, then the bank that the tab acts on. */
async function openModule(key: string, asSheet?: (company: number, bank: number) => Promise<unknown>): Promise<void> {
  // The shell is given the bank. A sheet also gets the company, for which the bank's id stands in
  // when the scope has none: company 3 with bank 12 gives (3, 12), and bank 12 alone gives (12,
  // 12).
  const { currentManagedId: bank, scope } = bankState;
  if (bank === null) toast(NO_COMPANY);
  else if (!openInShell(key, bank)) await asSheet?.(scope.company ?? bank, bank);
}

/**
 * Where there is no tab, the export takes its place for the bank that is current. onExport gives
 * its own notice when none is chosen.
 */
export async function openStatements(id: number | null): Promise<void> {
  if (id === null || !openInShell('statements', id)) await onExport();
}

export function openDocuments(): Promise<void> {
  return openModule('documents', async (company) => {
    // With several banks the loaded rows need not cover the company, so its stored ledger is read
    // instead.
    const rows = hasSeveralBanks() ? await storedLedger(company) : bankState.loadedTxns;
    return (await import('#pages/ledger/documents/library')).openInvoiceLibrary(company, rows);
  });
}

/**
 * Works on the bank and not on the company, unlike the library of documents.
 */
export function openReconciliation(): Promise<void> {
  return openModule('reconcile', async (_company, bank) =>
    (await import('#pages/ledger/reconcile')).openReconcileWorkspace(bank),
  );
}

/**
 * Opens the sheet directly where To Pay is switched on, and otherwise goes by the shell like the
 * other modules. With nothing selected it falls through to openModule, which shows the notice.
 */
export function openPayments(): Promise<void> {
  const asSheet = async (bank: number) => (await import('#pages/payments/panel')).openPaymentsPanel(bank);
  const { currentManagedId: shown, scope } = bankState;
  // To Pay takes the Payments tab's place but lists only bills, so a payment in doubt could be finished nowhere.
  if (shown !== null && isPartOn('toPay', scope.company ?? shown)) return asSheet(shown);
  return openModule('payments', (_company, bank) => asSheet(bank));
}

/**
 * The caller hands in the sheet, so this file needs no import of the assistant.
 */
export function openAssistant(asSheet: (bank: number) => Promise<void>): Promise<void> {
  return openModule('ask', (_company, bank) => asSheet(bank));
}

/**
 * Shared by the VAT report and the tax packs, so that both name the company and its holder alike.
 */
async function taxCompany(company: number) {
  return { managedClientId: company, clientLabel: companyLabelOf(company), accountHolder: await storedHolder(company) };
}

export function openVat(): Promise<void> {
  return openModule('vat', async (company) => {
    // Rows are passed along only for a single bank. With several they are left undefined, as the
    // loaded ones need not be the whole company's.
    const transactions = hasSeveralBanks() ? undefined : bankState.loadedTxns;
    (await import('#pages/tax/report/window')).openVatReport({ ...(await taxCompany(company)), transactions });
  });
}

export function openTaxes(): Promise<void> {
  return openModule('tax', async (company) =>
    (await import('#pages/tax/packs')).openTaxesPanel(await taxCompany(company)),
  );
}

export function openPayroll(): Promise<void> {
  // Imported when the sheet is needed, so the panel's code is not loaded where the shell has a tab
  // for it.
  return openModule('payroll', async (company) => (await import('#pages/payroll/panel')).openPayrollPanel(company));
}

export function openBudget(): Promise<void> {
  return openModule('budget', async (company) =>
    (await import('#pages/budget/panel')).openBudgetPanel({
      managedClientId: company,
      clientLabel: companyLabelOf(company),
    }),
  );
}

export async function openSync(): Promise<void> {
  const { currentManagedId, currentClientMeta } = bankState;
  // The details can be missing for two reasons, and each has its own notice: no bank is chosen, or
  // one is chosen and still loading.
  if (currentClientMeta) await openSyncModal(currentClientMeta);
  else toast(currentManagedId === null ? NO_COMPANY : 'Account not loaded yet');
}

/**
 * Goes to the form only when a bank is given and payments are enabled. Otherwise it opens the
 * payments module, which also answers for the case without a bank.
 */
export async function startPayment(bank = bankState.currentManagedId): Promise<void> {
  if (bank === null || !bankState.paymentsEnabled) return openPayments();
  // The form is started and not awaited, so this resolves once it has been opened and not when the
  // payment is done.
  void (await import('#pages/payments/sheet/form')).openPaymentModal(bank);
}

/**
 * Without a company nothing happens, not even a notice. `reload` is handed on to the form.
 */
export async function addBank(company: number | null, reload: () => unknown): Promise<void> {
  if (company !== null) void (await import('../connect/add-bank')).openAddBank({ company, reload });
}

/**
 * Pairs the transfers, reports the result in a toast, and then has the compliance maps read again
 * without waiting for them.
 */
export async function pairInternalTransfers(): Promise<void> {
  controls().tolvikLine.textContent = 'Pairing Tolvik transfers and sharing issued invoices…';
  try {
    toast(pairingWords(await bridge.internalTransfersRun()));
    void refreshComplianceMaps();
  } catch (error) {
    toastError(error, 'Pairing failed');
  }
  // Stands after the catch so that the "Pairing…" text is replaced after a failure too.
  await refreshTolvikLine();
}
