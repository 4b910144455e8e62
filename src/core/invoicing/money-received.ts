/** What the banks have received for the issued invoices. */
import { linkDocument } from '#core/documents/links';
import { isKeptOff } from '#core/documents/links/decisions';
import { isOwnAccountMove } from '#core/ledger/categorize/rules';
import { setCategory } from '#core/ledger/transactions';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { crossBankOwnTransfers, holderOf, likenessTest } from '#core/store/own-transfers';
import type { Category } from '#shared/categories';
import { sumBy, unique } from '#shared/collections';
import { daysBetween } from '#shared/days';
import type { InvoicePayment, SalesInvoice } from '#shared/invoicing/records';
import { isOwnMove, MARKED_OWN } from '#shared/spending';
import { folded } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { filedAs, isSale } from './filed';
import { type Company, companyOf, keptDetails } from './kept';

const SALE: Category = 'Charter & revenue';
/** A payment may be recorded some days before its bank lists it. */
const LISTED_WITHIN_DAYS = 7;

const OF_LINK = 't.managed_client_id = l.managed_client_id AND t.transfer_id = l.transfer_id';
const minorOf = (amount: string) => `CAST(round(abs(${amount}) * 100) AS INTEGER)`;

interface Incoming {
  bank: number;
  id: string;
  date: string;
  minor: number;
  currency: string;
  category: string | null;
  payer: string | null;
  words: string;
}

interface Awaited {
  documentId: number;
  invoice: SalesInvoice;
  /** What no linked money has paid of it. */
  due: number;
}

/** Letters and digits as every bank writes them, without accents and marks. */
const plainWords = (words: string) =>
  folded(words)
    .replace(/[^a-z0-9]+/g, ' ')
    .trim();

const numberedOn = ({ created }: SalesInvoice) => created?.at.slice(0, 10) ?? '';

/**
 * Finds the one invoice that the words name, by its number or its pay request. Banks drop and replace the marks between a
 * number's parts.
 */
function invoiceNamed(invoices: readonly SalesInvoice[]): (said: string) => SalesInvoice | null {
  const names = invoices.flatMap((invoice) =>
    [invoice.number, invoice.request?.qz_ref ?? ''].flatMap((name) => {
      const spaced = plainWords(name);
      return unique([spaced, spaced.replaceAll(' ', '')]).map((spelling) => ({ invoice, spelling }));
    }),
  );
  const byLastWord = Map.groupBy(
    // A few digits alone may as well be a date or a count.
    names.filter(({ spelling }) => /[a-z]|\d{5}/.test(spelling)),
    ({ spelling }) => spelling.split(' ').at(-1),
  );
  return (said) => {
    const words = plainWords(said);
    const hits = words.split(' ').flatMap((word) => byLastWord.get(word) ?? []);
    const named = unique(
      hits.filter(({ spelling }) => ` ${words} `.includes(` ${spelling} `)).map(({ invoice }) => invoice),
    );
    return named.length === 1 ? (named[0] ?? null) : null;
  };
}

/** Money that has come since that day, and that neither a document nor a person explains. */
function unexplainedMoney(primary: number, since: string): Incoming[] {
  const scope = scopeSql(primary, 't.managed_client_id');
  return sql<Incoming>(`
    SELECT t.managed_client_id AS bank, t.transfer_id AS id, t.date, ${minorOf('t.amount')} AS minor, t.currency, t.category,
      data ->> 'partnerName' AS payer, concat_ws(' ', data ->> 'narrative', data ->> 'reference') AS words
    FROM bank_transactions t
    WHERE ${scope.sql} AND t.direction = 'in' AND t.date >= ? AND json_valid(data) AND (${MARKED_OWN}) IS NOT 1
      AND (t.compliance_status, t.compliance_source) IS NOT ('exempt_own_funds', 'manual')
      AND NOT EXISTS (
        SELECT 1 FROM document_links l WHERE ${OF_LINK} AND l.status = 'active' AND l.role IN ('invoice', 'receipt')
      )
  `).all(...scope.args, since);
}

/** Links the payment for the whole, or else those for its parts, unless they come to more than is still due. */
function linkMoney({ documentId, invoice, due }: Awaited, naming: readonly Incoming[]): void {
  const { total_minor, currency } = invoice;
  const named = naming.filter((payment) => {
    const mayPay = payment.currency === currency && payment.date >= numberedOn(invoice);
    return mayPay && !isKeptOff(documentId, payment.bank, payment.id);
  });
  const whole = due === total_minor ? named.filter(({ minor }) => minor === due) : [];
  const parts = sumBy(named, ({ minor }) => minor) <= due ? named : [];
  for (const { bank, id, minor } of whole.length === 1 ? whole : parts) {
    const part = minor < total_minor && { allocatedAmount: minor / 100, allocatedCurrency: currency };
    linkDocument(documentId, id, { by: 'auto', role: 'invoice', txnMc: bank, ...part });
  }
}

/** What pays an issued invoice is income, whatever its payer's name suggested. A person's category stays. */
function bookAsSale(documentId: number): void {
  const received = sql<{ bank: number; id: string }>(`
    SELECT t.managed_client_id AS bank, t.transfer_id AS id FROM document_links l
    JOIN bank_transactions t ON ${OF_LINK}
    WHERE l.invoice_id = ? AND l.status = 'active' AND t.direction = 'in'
      AND t.category IS NOT ? AND t.category_source IS NOT 'manual'
  `).all(documentId, SALE);
  for (const { bank, id } of received) setCategory(bank, id, SALE, 'invoice');
}

type Came = Pick<Incoming, 'minor' | 'date' | 'payer'>;

/** The money that is linked to an invoice's document, in its currency, and whoever sent it. */
function moneyFor(documentId: number, currency: string): Came[] {
  return sql<Came>(`
    SELECT ${minorOf('coalesce(l.allocated_amount, t.amount)')} AS minor, t.date,
      iif(json_valid(t.data), t.data ->> 'partnerName', NULL) AS payer
    FROM document_links l JOIN bank_transactions t ON ${OF_LINK}
    WHERE l.invoice_id = ? AND l.status = 'active' AND t.direction = 'in' AND t.currency = ?
    ORDER BY t.date, t.transfer_id
  `).all(documentId, currency);
}

/** What the banks have received for an issued invoice. */
export function receivedFor(company: Company, invoice: SalesInvoice) {
  const filed = filedAs(company, invoice);
  return filed ? moneyFor(filed.id, invoice.currency) : [];
}

/**
 * Without what one recorded payment stands for: money of its sum or, as it is proposed, several payments that came one after the other.
 * What came long after it is another instalment.
 */
function withoutRecorded(received: readonly Came[], { amount_minor, paid_on }: InvoicePayment): readonly Came[] {
  for (let count = 1; count <= received.length; count++) {
    const first = received.findIndex(({ date }, index) => {
      const together = sumBy(received.slice(index, index + count), ({ minor }) => minor);
      return together === amount_minor && !(daysBetween(paid_on, date) > LISTED_WITHIN_DAYS);
    });
    if (first >= 0) return received.toSpliced(first, count);
  }
  return received;
}

/** What the banks have received for an issued invoice and nobody has recorded; all that is due where they have brought nothing. */
export function leftToRecord(mcId: number, invoice: SalesInvoice): number {
  const company = companyOf(mcId);
  const received = company ? receivedFor(company, invoice) : [];
  const unrecorded = (invoice.payments ?? []).reduce<readonly Came[]>(withoutRecorded, received);
  const came = sumBy(unrecorded, ({ minor }) => minor);
  return came > 0 ? Math.min(came, invoice.due_minor) : invoice.due_minor;
}

function dueOf(documentId: number, { total_minor, currency }: SalesInvoice): number {
  return total_minor - sumBy(moneyFor(documentId, currency), ({ minor }) => minor);
}

/** One look at the ledger serves all invoices. What names none of them, or several, is for the matching of documents. */
export function settleReceived(company: Company, invoices: readonly SalesInvoice[]): void {
  const sales = invoices.filter(isSale).flatMap((invoice): Awaited[] => {
    const documentId = filedAs(company, invoice)?.id;
    return documentId ? [{ documentId, invoice, due: dueOf(documentId, invoice) }] : [];
  });
  const open = sales.filter(({ due }) => due > 0);
  const [since] = open.map(({ invoice }) => numberedOn(invoice)).sort();
  if (since !== undefined) {
    const named = invoiceNamed(invoices);
    const received = Map.groupBy(unexplainedMoney(company.primary, since), ({ words }) => named(words));
    const own = { ...holderOf(company.primary), hasSeveralBanks: true };
    // Whoever moves a client's money between the company's banks often copies its words.
    const likenessOf = likenessTest(own.holder);
    const isClients = ({ bank, id, category, payer: partnerName }: Incoming) => {
      if (isOwnMove({ category }) || isOwnAccountMove({ direction: 'in', partnerName }, own)) return false;
      // A client may bear the company's name, too, but their money has left none of its banks.
      return likenessOf({ partnerName }) < 1 || !crossBankOwnTransfers(company.primary, since).has(txnKey(bank, id));
    };
    for (const sale of open) linkMoney(sale, received.get(sale.invoice)?.filter(isClients) ?? []);
  }
  for (const { documentId } of sales) bookAsSale(documentId);
}

/** For money that a bank has just brought. The service is not asked. */
export function bookMoneyReceived(mcId: number): void {
  const company = companyOf(mcId);
  if (company) settleReceived(company, Object.values(keptDetails(company.uid).get() ?? {}));
}
