/** What a search finds on this Mac, source by source. */

import { entityTypeFor } from '#pages/companies/roster';
import { modulesFor } from '#pages/companies/tabs';
import { bridge } from '#pages/kit/bridge';
import { dayWord, fmtMoney } from '#pages/kit/format';
import { openBanking } from '#pages/navigation/ledger-link';
import { getRoute, navigate } from '#pages/navigation/routes';
import { openInShell } from '#pages/navigation/routes/open-in-shell';
import type { StoredTransaction } from '#shared/bank-records';
import { type CompanyGroup, groupByCompany } from '#shared/company-groups';
import { joinPresent } from '#shared/text';

/**
 * `kind` picks the icon in the results list. `open` already holds the ids it needs, so a hit can
 * still be opened after the list has been emptied.
 */
export interface Hit {
  kind: 'company' | 'tab' | 'txn' | 'doc';
  label: string;
  sub: string;
  open: () => void;
}

const COMPANIES_ASKED = 8;
const TRANSACTIONS_PER_COMPANY = 4;
/**
 * Tested after each company's answer, so the total can pass it: five hits so far and four from the
 * next company make nine.
 */
const ENOUGH_TRANSACTIONS = 6;
const DOCUMENTS_SHOWN = 5;

/** Shows the companies and tabs at once, then all the hits. Once `signal` has fired it stops at its next answer. */
export async function findHits(text: string, signal: AbortSignal, show: (hits: Hit[]) => void): Promise<void> {
  // Lower case is for the matching done here through `holds`. The bank search is given the text as
  // it was typed.
  const needle = text.toLowerCase();
  const companies = groupByCompany(await bridge.listManagedClients().catch(() => []));
  if (signal.aborted) return;
  // Found only when the route names the primary record of a group. On a home screen there is no
  // current company, and so no hits for tabs or documents.
  const current = companies.find(({ primary }) => primary.id === getRoute().mcId);
  const named = [...companyHits(companies, needle), ...(current ? tabHits(current, needle) : [])];
  // Needs nothing more than the list of companies, so it need not wait for the slower sources. The
  // last call below repeats these hits in front, because each call replaces the whole list.
  show(named);

  const transactions: Hit[] = [];
  // Puts the company on screen first and leaves the others in their order, since the sort is
  // stable: with B on screen, A, B, C becomes B, A, C. They are then asked one at a time, so that
  // enough early hits spare the remaining reads.
  const currentFirst = companies.toSorted((a, b) => Number(b === current) - Number(a === current));
  for (const company of currentFirst.slice(0, COMPANIES_ASKED)) {
    transactions.push(...(await transactionHits(company, text)));
    if (signal.aborted) return;
    if (transactions.length >= ENOUGH_TRANSACTIONS) break;
  }
  const documents = current ? await documentHits(current, needle) : [];
  if (!signal.aborted) show([...named, ...transactions, ...documents]);
}

function holds(text: string, needle: string): boolean {
  return text.toLowerCase().includes(needle);
}

function companyHits(companies: readonly CompanyGroup[], needle: string): Hit[] {
  // A company with several banks also answers to its name joined with each bank, so typing a
  // bank's name finds the company.
  const namesOf = ({ name, primary, multi, banks }: CompanyGroup) => [
    name,
    primary.label,
    ...(multi ? banks.map(({ bank }) => `${name} · ${bank}`) : []),
  ];
  return companies
    .filter((company) => namesOf(company).some((name) => holds(name, needle)))
    .map(({ name, primary, multi, banks }) => ({
      kind: 'company',
      label: name,
      sub: multi ? `Company · ${banks.length} banks` : 'Company · Overview',
      open: () => navigate({ mcId: primary.id, module: 'dashboard' }),
    }));
}

function tabHits({ name, primary: { id: mcId } }: CompanyGroup, needle: string): Hit[] {
  return modulesFor(entityTypeFor(mcId), null, mcId)
    .filter(({ title }) => holds(title, needle))
    .map(({ id, title }) => ({ kind: 'tab', label: title, sub: name, open: () => navigate({ mcId, module: id }) }));
}

async function transactionHits(company: CompanyGroup, search: string): Promise<Hit[]> {
  const scope = company.multi ? 'company' : 'bank';
  const page = await bridge
    .bankStoredTransactions(company.primary.id, { page: 1, limit: TRANSACTIONS_PER_COMPANY, scope, filter: { search } })
    .catch(() => null);
  // A failed read counts as no hits, so one company cannot end the search for the others.
  return page?.transfers.map((transaction) => transactionHit(company, transaction)) ?? [];
}

function transactionHit({ name, primary, multi }: CompanyGroup, transaction: StoredTransaction): Hit {
  const { id, partnerName, narrative, amount, currency, date, ownBankName, bankMc = primary.id } = transaction;
  return {
    kind: 'txn',
    label: `${partnerName || narrative || 'Transaction'} · ${fmtMoney(amount, currency)}`,
    sub: joinPresent([name, multi && ownBankName?.replace(/ Business$/, ''), date && dayWord(date)]),
    open() {
      // openInShell answers false when the transaction has no id to focus on, among other cases.
      // Banking then opens on the right bank without pointing at the row.
      if (!openInShell('bankTxn', bankMc, { transferId: id?.toString() })) openBanking(primary.id, { bank: bankMc });
    },
  };
}

async function documentHits({ name, primary }: CompanyGroup, needle: string): Promise<Hit[]> {
  const documents = await bridge.invoiceBriefs(primary.id).catch(() => []);
  // Filtered before the cut, so the five places go to documents that match and not to the first
  // five read.
  return documents
    .filter(({ vendor, invoiceNumber }) => holds(`${vendor?.name ?? ''} ${invoiceNumber ?? ''}`, needle))
    .slice(0, DOCUMENTS_SHOWN)
    .map(({ vendor, invoiceNumber, issueDate }) => ({
      kind: 'doc',
      label: joinPresent([vendor?.name || 'Document', invoiceNumber]),
      sub: joinPresent([name, 'document', issueDate && dayWord(issueDate)]),
      open: () => openInShell('documents', primary.id),
    }));
}
