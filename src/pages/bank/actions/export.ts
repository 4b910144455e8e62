/** Gathers one bank's history for the export window. */
import { bridge } from '#pages/kit/bridge';
import { markBusy } from '#pages/kit/button';
import { sheetSurface } from '#pages/kit/surfaces';
import { toast } from '#pages/kit/toast';
import { fetchAllForScope } from '#pages/ledger/reading';
import { bankName } from '#shared/bank-kinds';
import { unique } from '#shared/collections';
import { companyFor, rosterRow } from '../chips/company';
import { controls } from '../frame/markup';
import { type BankAccount, bankState, hasSeveralBanks, rowMc, walletOf } from '../state';
import { fundingOf } from '../wallets/funding';
import { resolveStatementHolder } from '../wallets/statement-holder';
import { scopeChipLabel } from '../wallets/strip/selection';

/**
 * Gathers everything first and opens the sheet last, so the window starts with complete data. It
 * needs loaded transactions even though exportRows reads the history anew, because those are what
 * it falls back on.
 */
export async function onExport(id = bankState.currentManagedId): Promise<void> {
  if (id === null) return toast('Pick a managed client first');
  if (bankState.loadedTxns.length === 0) return toast('No transactions loaded yet — refresh the bank panel first');
  const client = await rosterRow(id);
  // The awaits in this literal run one after another in the order written. A failure that its
  // helper does not catch ends the export before a sheet is opened.
  const exported = {
    managedClientId: id,
    clientLabel: client?.label || 'Tolvik',
    walletLabel: scopeChipLabel() ?? 'All wallets',
    bankName: bankName(client?.bank_kind),
    accounts: await exportAccounts(id),
    accountHolder: await resolveStatementHolder(id, client),
    ...(await exportRows(id)),
    company: await exportCompany(id),
  };
  const { renderExport } = await import('../statements/export-window');
  renderExport(sheetSurface({ title: 'Export' }), exported);
}

/** One failed read leaves all the accounts without their details, so that none looks as if it had none. */
async function exportAccounts(id: number) {
  const { accounts } = walletOf([id]);
  // Promise.all keeps the order of the accounts, which is what lets the map below pair each
  // account with its funding by index.
  const fundings = await Promise.all(accounts.map((account) => fundingOf(id, account, { anew: true }))).catch(() => []);
  // After a failed read `fundings` is empty, and each account keeps its number, name and balance.
  // The `|| undefined` turns an empty text into a missing value as well, so there is one form of
  // "not known".
  return accounts.map(({ number, name, currency, amount, master }: BankAccount, index) => {
    const funding = fundings[index];
    return {
      number,
      name,
      currency,
      balance: amount,
      master,
      iban: funding?.iban || undefined,
      bic: funding?.bic || undefined,
      bankName: funding?.bankName || undefined,
      intermediaryBic: funding?.intermediaryBic || undefined,
      bankAddress: funding?.bankAddress || undefined,
      bankCountry: funding?.bankCountry || undefined,
      beneficiaryName: funding?.beneficiaryName || undefined,
      fundingHint: funding?.fundingHint || undefined,
    };
  });
}

/**
 * Reads the bank's whole history, and makes do with the rows already loaded when that fails.
 */
async function exportRows(id: number) {
  const rest = markBusy(controls().exportHistory, 'Loading…');
  // The failure is caught here so that the button is released on the next line in either case.
  // Null stands for the scope when there is only one bank.
  const all = await fetchAllForScope(hasSeveralBanks() ? id : null).catch(() => null);
  rest();
  if (all) return { transactions: all.transfers, totalAvailable: all.total };
  // The loaded rows can belong to several banks, and the export is for one.
  const transactions = bankState.loadedTxns.filter((row) => rowMc(row) === id);
  return { transactions, totalAvailable: bankState.totalAvailable };
}

/**
 * Gives the company around the bank, and undefined unless it has several banks. The holder is
 * resolved for the company's own id, which need not be that of the exported bank.
 */
async function exportCompany(bank: number) {
  const { id, label, several } = await companyFor(bank);
  if (!several) return undefined;
  const holder = await resolveStatementHolder(id, await rosterRow(id));
  const sources = await bridge.paymentSources(id).catch(() => []);
  // Two sources at the same bank give its name once. If the sources cannot be read, the list is
  // empty and the export goes on.
  return { id, label, holder, banks: unique(sources.map((source) => source.bankName)) };
}
