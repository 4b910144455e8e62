/** Reading the stored ledger, a page at a time, for the company, bank, tile and filter on screen. */

import { bankState, findCard, walletOf, watchCompany } from '#pages/bank/state';
import { last4Of } from '#pages/bank/wallets/tiles/model';
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import type { StoredTransaction, TransactionFilter, TransactionPage } from '#shared/bank-records';
import { countBy } from '#shared/collections';
import { linkedTxnKey } from '#shared/txn-key';
import { buildVatByTransfer } from './facts/line-vat';
import { storeFilter } from './list/filters';
import { ledgerRead } from './scope';

export const PAGE_SIZE = 100;
const MAX_PAGES = 5000;
/** What the face of a card without a known number shows. No transaction has it. */
const NO_DIGITS = '····';

type Page = TransactionPage<StoredTransaction>;
export type Rows = Pick<Page, 'transfers' | 'total'>;
type Documents = Awaited<ReturnType<typeof bridge.invoiceBriefs>>;

function tileFilter(): TransactionFilter | null {
  const { selectedAccountNumber, selectedCardId, selectedBankMc } = bankState;
  if (selectedAccountNumber !== null) return { accountNumber: selectedAccountNumber };
  if (selectedCardId === null) return null;
  const card = findCard(selectedCardId, selectedBankMc);
  // An empty filter would show the whole ledger as the card's.
  const last4 = (card && last4Of(card)) || NO_DIGITS;
  const isOnlyCard = card !== undefined && walletOf([card.bankMc]).cards.length === 1;
  return isOnlyCard ? { onlyCardLast4: last4 } : { cardLast4: last4 };
}

/** `bank` stands in for the picked bank. */
export function fetchPage(page: number, bank: number | null = null, limit = PAGE_SIZE): Promise<Page> {
  const scope = { ...bankState.scope, bank: bank ?? bankState.scope.bank };
  const read = ledgerRead<TransactionFilter>(scope, storeFilter(), bankState.selectedBankMc, tileFilter());
  return bridge.bankStoredTransactions(read.id, {
    page,
    limit,
    ...(read.company && { scope: 'company' }),
    ...(read.filter && { filter: read.filter }),
  });
}

/** How many transactions of one bank are stored, whatever is filtered; null when that cannot be read. */
export async function storedTotal(id: number): Promise<number | null> {
  return (await bridge.bankStoredTransactions(id, { page: 1, limit: 1 }).catch(() => null))?.total ?? null;
}

/** Answers a test of whether neither another company nor another first page has come since. */
export function watchLedger(): () => boolean {
  const isCurrent = watchCompany();
  const { txnRequestSeq } = bankState;
  return () => isCurrent() && txnRequestSeq === bankState.txnRequestSeq;
}

/** Begins a read that replaces the ledger, and makes every earlier one void. */
export function beginFirstPage(): () => boolean {
  bankState.txnRequestSeq += 1;
  return watchLedger();
}

export function ledgerFailure(error: unknown): string {
  return ipcErrorText(error, 'Failed to load transactions');
}

export async function fetchAllForScope(bank: number | null): Promise<Rows> {
  const all: Rows = { transfers: [], total: 0 };
  for (let page = 1; page <= MAX_PAGES; page += 1) {
    const { transfers, total } = await fetchPage(page, bank);
    all.transfers.push(...transfers);
    all.total = total;
    if (transfers.length === 0 || (transfers.length < PAGE_SIZE && all.transfers.length >= total)) break;
  }
  return all;
}

export function readDocuments(company: number): Promise<Documents> {
  return bridge.invoiceBriefs(company).catch(() => []);
}

/** Keeps, for each transaction, how many of the company's documents are linked to it and their VAT. */
export function takeDocuments(documents: Documents): void {
  bankState.linkedInvoiceCounts = countBy(documents.flatMap((document) => linkedTxnKey(document) ?? []));
  bankState.vatByTransfer = buildVatByTransfer(documents);
}
