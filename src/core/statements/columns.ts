/** The columns of a statement as a spreadsheet. People's formulas rely on their order, so a new one goes last. */
import { joinPresent } from '#shared/text';
import { text } from '#shared/values';
import type { StatementDoc, StatementRow } from './records';
import { directedAmount } from './vocabulary';

/**
 * A missing value stays null or undefined here, and it is left to the writer of the cells how that
 * looks.
 */
export type Cell = string | number | null | undefined;

/**
 * A column carries its own head and its own way to read a row, so heads and cells cannot drift
 * apart as long as both are made from one list.
 */
export interface Column {
  head: string;
  /** In characters. */
  width: number;
  cell(row: StatementRow): Cell;
}

/**
 * A neutral payment gets an empty word, so a filter on "In" or "Out" passes it by.
 */
const DIRECTION_WORDS = { in: 'In', out: 'Out', neutral: '' };

/**
 * Takes the first of number, vendor and id that isn't empty: an invoice numbered A-17 reads
 * "invoice:A-17", and one with neither number nor vendor shows its id.
 */
function documentWords(doc: StatementDoc): string {
  return `${doc.role}:${doc.docNumber || doc.vendorName || doc.invoiceId}`;
}

/**
 * Amount and currency share one cell, such as "1200 EUR", because the account's currency may
 * differ from the payment's. Without a balance the missing value is passed on as it is.
 */
function balanceAfter({ txn: { balanceAfter: balance } }: StatementRow): Cell {
  return balance && `${balance.amount} ${balance.currency}`;
}

/**
 * A document without an address becomes an empty list, which flatMap drops, so no double spaces
 * appear. A row without documents gives an empty string.
 */
function documentUrls({ docs }: StatementRow): Cell {
  return docs.flatMap((doc) => doc.capabilityUrl || []).join(' ');
}

/**
 * Kept out of COLUMNS because it goes in front, and just where the rows come from several banks.
 */
const BANK_COLUMN: Column = { head: 'Bank', width: 18, cell: ({ txn }) => txn.ownBankName };

/**
 * Most cells read the payment itself; those that take the whole row show what was added to it,
 * such as documents, attachments and compliance. A payment without a fee leaves both fee cells
 * undefined through the optional chaining.
 */
const COLUMNS: readonly Column[] = [
  { head: 'Date', width: 11, cell: ({ txn }) => txn.date },
  { head: 'Time', width: 8, cell: ({ txn }) => txn.time },
  { head: 'Type', width: 18, cell: ({ txn }) => txn.typeLabel || txn.type },
  { head: 'Direction', width: 9, cell: ({ txn }) => DIRECTION_WORDS[txn.direction] },
  { head: 'Amount', width: 13, cell: ({ txn }) => directedAmount(txn) },
  { head: 'Currency', width: 8, cell: ({ txn }) => txn.currency },
  { head: 'Counterparty', width: 28, cell: ({ txn }) => txn.partnerName },
  { head: 'Counterparty account', width: 26, cell: ({ txn }) => txn.partnerAccount },
  { head: 'Counterparty country', width: 8, cell: ({ txn }) => txn.partnerCountryCode },
  { head: 'Counterparty address', width: 36, cell: ({ txn }) => txn.partnerAddress },
  { head: 'Counterparty bank', width: 24, cell: ({ txn }) => txn.bankName },
  { head: 'Counterparty bank SWIFT', width: 14, cell: ({ txn }) => txn.bankSwift },
  { head: 'Counterparty bank country', width: 10, cell: ({ txn }) => txn.bankCountryCode },
  { head: 'Intermediary bank', width: 22, cell: ({ txn }) => txn.intermediaryBankName },
  { head: 'Intermediary bank SWIFT', width: 14, cell: ({ txn }) => txn.intermediaryBankSwift },
  { head: 'Narrative', width: 40, cell: ({ txn }) => txn.narrative },
  { head: 'Reference', width: 16, cell: ({ txn }) => txn.reference },
  { head: 'Bank reference', width: 18, cell: ({ txn }) => txn.bankReference },
  { head: 'Merchant', width: 22, cell: ({ txn }) => txn.merchant },
  { head: 'Merchant city', width: 18, cell: ({ txn }) => txn.merchantCity },
  { head: 'Merchant country', width: 8, cell: ({ txn }) => txn.merchantCountry },
  { head: 'Card last4', width: 10, cell: ({ txn }) => txn.cardLast4 },
  { head: 'Card type', width: 10, cell: ({ txn }) => txn.cardTypeLocator },
  { head: 'Wallet', width: 18, cell: ({ txn }) => txn.accountName },
  { head: 'Wallet type', width: 14, cell: ({ txn }) => txn.accountType },
  { head: 'State', width: 12, cell: ({ txn }) => txn.state },
  { head: 'Fee amount', width: 12, cell: ({ txn }) => txn.fee?.amount },
  { head: 'Fee currency', width: 8, cell: ({ txn }) => txn.fee?.currency },
  { head: 'Fee name', width: 22, cell: ({ txn }) => txn.feeName },
  { head: 'Balance after', width: 16, cell: balanceAfter },
  { head: 'Invoice #', width: 16, cell: (row) => row.invoiceNumber },
  { head: 'Attachments', width: 30, cell: (row) => row.attachments },
  { head: 'Documents', width: 30, cell: (row) => joinPresent(row.docs.map(documentWords)) },
  { head: 'Documentation', width: 18, cell: (row) => row.compliance },
  { head: 'Document URLs', width: 40, cell: documentUrls },
  { head: 'Transaction ID', width: 18, cell: ({ txn }) => text(txn.id) },
  { head: 'Own transfer', width: 12, cell: (row) => (row.internal ? 'Yes' : '') },
];

/** A company statement has each row's bank in front. */
export function columnsOf(withBank: boolean): readonly Column[] {
  // Putting the bank in front moves the others one place to the right: Amount is the fifth column
  // without it and the sixth with it. The spread makes a new array, so the shared list stays as it
  // was.
  return withBank ? [BANK_COLUMN, ...COLUMNS] : COLUMNS;
}

/**
 * Pass the same list that the heads were made from. With the list for the other value of withBank,
 * each cell would stand under its neighbour's head.
 */
export function rowToColumns(row: StatementRow, columns: readonly Column[]): Cell[] {
  return columns.map((column) => column.cell(row));
}
