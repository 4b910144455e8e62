/** What each form makes of an invoice: its client, its lines and where it came from. */

import { span0250 } from '#shared/budget/words/screen-formats';
import { getOrCreate, sumBy } from '#shared/collections';
import { addDays, isDay } from '#shared/days';
import { amountOf } from '#shared/invoicing/order-amounts';
import type { InvoiceClient, InvoiceLine, InvoiceTax } from '#shared/invoicing/records';
import {
  integerOrNull,
  isPositiveInteger,
  type JsonRecord,
  record,
  records,
  text,
  texts,
  trimmedOrNull,
} from '#shared/values';
import { Books, type Office } from '../provisioning/books';
import { advanceIdOf } from '../provisioning/charters/account';
import { refuse } from '../refusals';
import { INVOICE_DOCUMENT_WORDS } from './document-words';
import { linesOfOrder, ordersTo } from './orders';
import { invoicedPeriods, invoicingState, type NewInvoice } from './store';

export const UNUSABLE = 2889;
const TERMS_DAYS = 30;

export const CURRENCIES = ['EUR', 'USD', 'GBP'];

/**
 * Rates are kept in basis points, hundredths of a percent: 550 becomes "VAT 5.5%" by name and
 * "5.50" as the rate.
 */
function taxAt(id: number, rate_bp: number, name = `VAT ${rate_bp / 100}%`): InvoiceTax {
  return { id, name, rate_bp, rate_percent: (rate_bp / 100).toFixed(2) };
}

const FRENCH_RATES_BP = [2000, 1000, 550];
const RATES_BP: Record<string, number[]> = {
  ES: [2100, 1000],
  FR: FRENCH_RATES_BP,
  IT: [2200, 1000],
  MC: FRENCH_RATES_BP,
  MT: [1800, 1200, 700],
};

/** Those of the country in which the company is taxed, the usual rate first. */
export function taxesOf({ network }: Office, companyUid: string): (InvoiceTax & { exempt: boolean })[] {
  const card = record(network.log.states(companyUid, 'entity').get(`qz:entity:${companyUid}`));
  // A company whose card names no country, or one that is not listed, gets the French rates.
  const rates = RATES_BP[text(record(card.tax).tax_country)] ?? FRENCH_RATES_BP;
  // The ids are places in the list, counted from 1, with the exemption last: Spain has 1 and 2 for
  // its rates and 3 for exempt. An id therefore means something only together with the company's
  // country, and a rate put in the middle would shift those after it.
  return [
    ...rates.map((rate, index) => ({ ...taxAt(index + 1, rate), exempt: false })),
    { ...taxAt(rates.length + 1, 0, 'Exempt'), exempt: true },
  ];
}

type UnnumberedLine = Partial<InvoiceLine> & Pick<InvoiceLine, 'name' | 'amount_minor'> & { tax: InvoiceTax | null };

/**
 * The defaults come before the line's own fields and may be replaced by them; the number and the
 * tax come after and may not. Tax is rounded line by line: two lines of 3 at 2000 basis points
 * carry 1 each, so 2 together, where a single line of 6 would carry 1.
 */
function numbered(lines: readonly UnnumberedLine[]): InvoiceLine[] {
  return lines.map((line, index) => ({
    summary: null,
    quantity: 1,
    unit: null,
    unit_price_minor: line.amount_minor,
    ...line,
    n: index + 1,
    tax_minor: Math.round((line.amount_minor * (line.tax?.rate_bp ?? 0)) / 10_000),
  }));
}

function untaxed(exempt_note: string): InvoiceTax {
  return { id: null, name: '0%', rate_bp: 0, rate_percent: '0.00', exempt_note };
}

function taxOf(office: Office, companyUid: string, { tax_id, exempt_note }: JsonRecord): InvoiceTax {
  // The exempt entry has a rate of 0 and is passed over here, as is an unknown id. Both then need
  // a note that says why there is no tax, or the line is refused.
  const taxed = taxesOf(office, companyUid).find(({ id, rate_bp }) => id === tax_id && rate_bp > 0);
  if (taxed) return { id: taxed.id, name: taxed.name, rate_bp: taxed.rate_bp, rate_percent: taxed.rate_percent };
  return untaxed(trimmedOrNull(exempt_note) ?? refuse(422, 2921, ''));
}

/**
 * Answers the stored list itself, not a copy: `addClient` relies on this when it pushes to it.
 */
export function clientsOf({ network }: Office, companyUid: string): InvoiceClient[] {
  return getOrCreate(invoicingState(network).clients, companyUid, () => []);
}

/** A company on the service becomes a client by its uid. */
export function addClient(office: Office, companyUid: string, client: Omit<InvoiceClient, 'id'>): InvoiceClient {
  const clients = clientsOf(office, companyUid);
  // With a uid only the uid counts, so a changed company name does not make a second client.
  // Without one the name decides.
  const known = clients.find(({ name, tolvik_uid }) =>
    client.tolvik_uid ? tolvik_uid === client.tolvik_uid : name === client.name,
  );
  // A known client is answered as it was first stored; an email sent now is not taken over.
  if (known) return known;
  // The id counts the clients of all companies together, so it is unique across them: with lists
  // of 2 and 3 clients the next gets 6. This holds as long as clients are never removed.
  const added = {
    ...client,
    id: sumBy([...invoicingState(office.network).clients.values()], ({ length }) => length) + 1,
  };
  clients.push(added);
  return added;
}

export function linkedClient(office: Office, companyUid: string, clientUid: string): InvoiceClient {
  const uid = clientUid.toLowerCase();
  // A company cannot be its own client: its own uid is treated like an unknown one.
  const company = uid === companyUid ? undefined : office.network.directory.companies.get(uid);
  if (!company) refuse(422, 2919, '');
  return addClient(office, companyUid, { name: company.name, tolvik_uid: uid });
}

function clientOf(office: Office, companyUid: string, sent: unknown): InvoiceClient {
  const { id, tolvik_uid } = record(sent);
  // A uid goes before an id, and may add the client. An id must belong to a client that the
  // company has already.
  if (typeof tolvik_uid === 'string') return linkedClient(office, companyUid, tolvik_uid);
  return clientsOf(office, companyUid).find((client) => client.id === id) ?? refuse(422, 2919, '');
}

function typedLine(office: Office, companyUid: string, line: JsonRecord): UnnumberedLine {
  const name = trimmedOrNull(line.name) ?? refuse(422, UNUSABLE, 'Each line needs a name.');
  const tax = taxOf(office, companyUid, line);
  const [amount, price, milli] = [line.amount_minor, line.unit_price_minor, line.qty_milli].map(integerOrNull);
  // A given amount, zero included, wins over price and quantity, which are then ignored;
  // `numbered` fills in a quantity of 1 at that price.
  if (typeof amount === 'number' && amount >= 0) return { name, tax, amount_minor: amount };
  // The price may be zero but the quantity may not. Quantities come in thousandths, so 1500 is
  // written on the line as 1.5.
  if (typeof price !== 'number' || price < 0 || !isPositiveInteger(milli))
    refuse(422, UNUSABLE, 'Each line needs an amount.');
  return { name, tax, quantity: milli / 1000, unit_price_minor: price, amount_minor: amountOf(milli, price) };
}

type Made = Pick<NewInvoice, 'lines' | 'source'>;

function fromBills({ bills }: Office, companyUid: string, named: string[], currency: string): Made {
  // One unusable bill refuses the whole invoice. An empty list passes here and is refused by
  // `invoiceFrom`, which wants at least one line.
  const lines = named.map((id): UnnumberedLine => {
    const bill = bills.find(companyUid, id);
    if (!bill || !['approved', 'paid', 'filed'].includes(bill.state))
      refuse(422, UNUSABLE, 'That bill is not yours to invoice.');
    const { payee, money } = bill.body;
    // Nothing is converted, so each bill must be in the currency of the invoice.
    if (money.currency !== currency) refuse(422, 2920, '');
    const name = [payee.name ?? 'A bill', money.invoice_number].filter(Boolean).join(' · ');
    // The bill's amount is passed on whole and without tax, under the note for a disbursement.
    return { name, amount_minor: Number(money.amount), tax: untaxed(INVOICE_DOCUMENT_WORDS.en.disbursement) };
  });
  return { lines: numbered(lines), source: { type: 'bills', label: null, order: null, bills: named } };
}

function fromOwnersWeek(office: Office, companyUid: string, source: JsonRecord, body: JsonRecord): Made {
  const week = new Books(office, companyUid).find('rec.period', text(source.period));
  const amount = source.amount_minor;
  // A period can be invoiced once. The id of the record found is compared, and the same id is
  // stored as the source below.
  if (!week || invoicedPeriods(office.network, companyUid).has(week.qzid))
    refuse(422, UNUSABLE, 'That period is not to be invoiced.');
  if (!isPositiveInteger(amount)) refuse(422, UNUSABLE, 'The amount is missing.');
  const { starts_on, ends_on, name } = week.body;
  const line = { name: `Owner charter ${span0250(starts_on, ends_on, { year: true })}`, amount_minor: amount };
  return {
    lines: numbered([{ ...line, tax: taxOf(office, companyUid, body) }]),
    source: { type: 'owner_charter', label: name ?? null, order: null, period: week.qzid },
  };
}

/** The order decides everything but the exemption. */
function fromOrder(office: Office, companyUid: string, source: JsonRecord, body: JsonRecord): NewInvoice {
  // The order's id is not enough: the yacht must be the one named as well.
  const order = ordersTo(office, companyUid).find(
    ({ order: id, yacht }) => id === source.order && yacht.uid === source.yacht,
  );
  // An order that is already invoiced gets the same answer as one that does not exist.
  if (!order || order.invoiced) refuse(403, 2923, '');
  // One reading of the day serves both dates, so the term is exactly 30 days: issued on
  // 2026-10-23, due on 2026-11-22.
  const today = new Books(office, companyUid).today();
  return {
    client: linkedClient(office, companyUid, order.yacht.uid),
    currency: order.currency,
    issueDate: today,
    dueDate: addDays(today, TERMS_DAYS),
    note: null,
    lines: numbered(linesOfOrder(order, taxOf(office, companyUid, body))),
    source: { type: 'order', label: null, order: { order: order.order, number: order.number } },
  };
}

export function invoiceFrom(office: Office, companyUid: string, body: JsonRecord): NewInvoice {
  const source = record(body.source);
  // An order leaves before the currency, client and days of the body are looked at, because it
  // brings its own.
  if (source.type === 'order') return fromOrder(office, companyUid, source, body);
  const currency = text(body.currency);
  if (!CURRENCIES.includes(currency)) refuse(422, 2920, '');
  const client = clientOf(office, companyUid, body.client);
  const [issueDate, dueDate] = [body.issue_date, body.due];
  // Days are text like 2026-10-23, which sorts in the order of time. A due day equal to the issue
  // day is allowed.
  if (!isDay(issueDate) || !isDay(dueDate) || dueDate < issueDate) refuse(422, UNUSABLE, 'The days do not fit.');
  const terms = { client, currency, issueDate, dueDate, note: trimmedOrNull(body.note) };
  // The source of the owner's week replaces nothing in the terms; its single line takes the tax
  // named on the body, not on a line.
  if (source.type === 'owner_charter') return { ...terms, ...fromOwnersWeek(office, companyUid, source, body) };
  // Kept as a function so that the lines are read only for a manual invoice. Read for bills too,
  // an unusable line in the body would refuse an invoice that does not need it.
  const typed = () => records(body.lines).map((line) => typedLine(office, companyUid, line));
  const made =
    source.type === 'bills'
      ? fromBills(office, companyUid, texts(source.bills), currency)
      : { lines: numbered(typed()), source: { type: 'manual', label: null, order: null } };
  return made.lines.length > 0 ? { ...terms, ...made } : refuse(422, UNUSABLE, 'An invoice needs a line.');
}

/** For more of a charter's advance, due at once and without VAT. */
export function topUpFor(office: Office, companyUid: string, period: string, amount_minor: number): NewInvoice {
  const books = new Books(office, companyUid);
  const charter = books.find('rec.period', period)?.body;
  // A period that is not found has no kind, so it is refused here along with periods of other
  // kinds.
  if (charter?.kind !== 'charter') refuse(404, 2878, 'No such charter.');
  const { name = 'Charter', starts_on, ends_on } = charter;
  const broker = record(charter.charter?.broker);
  // Without a uid the client is found by name, so all charters of a company that name no broker
  // share one client, "The charterer".
  const to = {
    name: trimmedOrNull(broker.name) ?? 'The charterer',
    tolvik_uid: null,
    email: trimmedOrNull(broker.email),
  };
  const line = { name: `APA top-up, charter ${name} ${span0250(starts_on, ends_on)}`, amount_minor };
  // The currency is that of the charter's advance, or EUR where none is found. The period in the
  // source matters later: `Invoices` uses it to pay the money received into this charter.
  return {
    client: addClient(office, companyUid, to),
    currency: books.find('apa.charter', advanceIdOf(period))?.body.currency ?? 'EUR',
    issueDate: books.today(),
    dueDate: books.today(),
    note: null,
    lines: numbered([{ ...line, tax: untaxed(INVOICE_DOCUMENT_WORDS.en.apa_note) }]),
    source: { type: 'apa_topup', label: name, order: null, period },
  };
}

/** As companies issued it before there were sources: a charter's advance, due on its first day. */
export function depositFor(
  charter: { name: string; starts_on: string; ends_on: string },
  amount_minor: number,
): InvoiceLine[] {
  // Gives only the lines; the client, the days and the source are up to the caller.
  const name = `APA, charter ${charter.name} ${span0250(charter.starts_on, charter.ends_on)}`;
  return numbered([{ name, amount_minor, tax: untaxed(INVOICE_DOCUMENT_WORDS.en.apa_note) }]);
}
