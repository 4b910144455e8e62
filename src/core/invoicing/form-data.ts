/** What the forms for a new invoice offer. */
import { log } from '#core/base/log';
import { charters } from '#core/budget/network/client';
import { lineOf, periodsOf } from '#core/budget/store';
import { isOnline } from '#core/network/installation';
import { listEveryBill } from '#core/payments/bills/client';
import type { BillRow } from '#shared/bills/row';
import { uniqueBy } from '#shared/collections';
import { dayParts, daysBetween, makeDay } from '#shared/days';
import { errorText } from '#shared/errors';
import type {
  BillToInvoice,
  InvoiceClient,
  InvoiceFacts,
  InvoiceForm,
  InvoiceFormData,
  InvoiceRefusal,
  InvoicesAnswer,
  OwnerCharterPeriod,
} from '#shared/invoicing/records';
import { compareText, joinWords } from '#shared/text';
import { isPresent, type JsonRecord, record, records, text, textOrNull, texts } from '#shared/values';
import { form, type ServedForm } from './client';
import { nameOfFirst } from './facts';
import { companyOf } from './kept';
import { read } from './read';
import { fail, NO_UID } from './refusals';

type Offer = Pick<InvoiceFormData, 'next' | 'clients' | 'taxes' | 'currencies'>;

function offerOf({ list, details }: InvoicesAnswer, served: ServedForm | null): Offer {
  const rows = list?.items ?? [];
  const usedClients = new Map(rows.flatMap(({ client }) => (client ? [[client.id, client]] : [])));
  const usedTaxes = Object.values(details).flatMap(({ lines = [] }) => lines.flatMap(({ tax }) => tax ?? []));
  const taxes = served ? served.taxes.filter(({ exempt }) => !exempt) : usedTaxes;
  const currencies = served?.currencies.map(({ code }) => code) ?? [];
  return {
    next: served ? served.next_number : (list?.next_number ?? null),
    clients: served ? uniqueBy(served.clients, ({ id }) => id) : [...usedClients.values()],
    taxes: uniqueBy(taxes, ({ id }) => id)
      .filter(({ rate_bp }) => rate_bp > 0)
      .map(({ id, rate_percent, name }) => ({ id, rate_percent, name })),
    currencies: currencies.length > 0 ? currencies : [...new Set(['EUR', ...rows.map(({ currency }) => currency)])],
  };
}

/** The name of a budget line, which a bill names by its id. */
function lineName(primary: number, line: string | null | undefined): string | null {
  if (!line?.startsWith('qz:')) return line ?? null;
  return lineOf(primary, line)?.body.name ?? null;
}

function reinvoiceable(primary: number, row: BillRow): BillToInvoice | null {
  const { bill, payeeName, invoiceNumber, createdAt, budget, amount, currency, reinvoiced } = row;
  if (!currency || !/^-?\d+$/.test(amount ?? '')) return null;
  return {
    bill,
    payee: payeeName || 'A bill',
    reference: invoiceNumber,
    date: createdAt?.slice(0, 10) ?? null,
    line: lineName(primary, budget?.line),
    amount_minor: Number(amount),
    currency,
    invoiced: reinvoiced ? (reinvoiced.number ?? reinvoiced.invoice) : null,
  };
}

type Bills = Pick<InvoiceFormData, 'bills' | 'error'>;

/** The bills that the company has approved or paid, to be invoiced on, and why some of them may be missing. */
async function billsToInvoice(primary: number): Promise<Bills> {
  try {
    const pages = [
      await listEveryBill(primary, { state: 'approved' }),
      await listEveryBill(primary, { state: 'paid' }),
    ];
    const rows = pages.flatMap((page) => (page.ok ? page.bills : []));
    const error = pages.find((page) => !page.ok)?.error ?? null;
    return { bills: rows.map((row) => reinvoiceable(primary, row)).filter(isPresent), error };
  } catch (error) {
    log.warn(`[invoices] bills: ${errorText(error, 100)}`);
    return { bills: [], error: errorText(error, 100) };
  }
}

/** A colleague may have passed a bill on while the form was open. Its client would be charged twice. */
export async function passedOnMeanwhile(
  primary: number,
  source: unknown,
  told: readonly string[],
): Promise<InvoiceRefusal | null> {
  const { type, bills } = record(source);
  if (type !== 'bills') return null;
  const offered = await billsToInvoice(primary);
  if (offered.error) return fail(offered.error);
  const again = offered.bills.flatMap(({ bill, payee, invoiced }) =>
    invoiced && texts(bills).includes(bill) && !told.includes(invoiced) ? { payee, invoiced } : [],
  );
  if (again.length === 0) return null;
  const words = joinWords(again.map(({ payee, invoiced }) => `${payee} on ${invoiced}`));
  return { ...fail(`Invoiced meanwhile: ${words}`), told: [...told, ...again.map(({ invoiced }) => invoiced)] };
}

function periodIn({ qzid, name, starts_on, ends_on }: JsonRecord): OwnerCharterPeriod {
  const [from, to] = [text(starts_on), text(ends_on)];
  const nights = Math.max(0, Math.round(daysBetween(from, to) || 0));
  return { qzid: text(qzid), name: textOrNull(name), starts_on: from, ends_on: to, nights };
}

/** The weeks of one budget year, invoiced or not. Null where it has no budget, or can't be read now. */
async function servedPeriods(primary: number, year: number): Promise<JsonRecord[] | null> {
  const answer = isOnline() ? await charters(primary, year).catch(() => null) : null;
  const served = answer?.ok ? record(answer.data).owner_charters : null;
  return Array.isArray(served) ? records(served) : null;
}

/**
 * The owner's own weeks aboard, from last year on, that are still to be invoiced as far as this Mac can tell: around New
 * Year a year may have no budget yet, and its weeks are known only here.
 */
async function ownerPeriods(primary: number, year: number): Promise<OwnerCharterPeriod[]> {
  const years = [year - 1, year, year + 1];
  const answers = await Promise.all(years.map((asked) => servedPeriods(primary, asked)));
  const served = answers.flatMap((weeks) => weeks ?? []);
  const isServed = new Set(served.map(({ qzid }) => qzid));
  const from = makeDay(answers[0] ? year : year - 1, 1, 1);
  const here = periodsOf(primary)
    .map(({ qzid, body }): JsonRecord => ({ ...body, qzid }))
    .filter(({ owner_charter, status }) => owner_charter === true && status !== 'cancelled')
    .filter(({ qzid, starts_on }) => !isServed.has(qzid) && text(starts_on) >= from);
  const open = [...served.filter(({ invoiced }) => !invoiced), ...here];
  return open.map(periodIn).sort((a, b) => compareText(a.starts_on, b.starts_on));
}

/** Whether a name begins with these words, and not with longer ones: "Jeanneau" is not "Jean". */
function beginsWith(name: string, words: string): boolean {
  return name.startsWith(words) && !/^\p{L}/u.test(name.slice(words.length));
}

/** The owner among the company's clients: by the full name where one bears it, else by the first name. */
function ownerAmong(clients: readonly InvoiceClient[], owner: string | null): InvoiceFormData['owner'] {
  if (!owner) return null;
  for (const beginning of [owner, owner.split(' ', 1)[0] ?? owner]) {
    const client = clients.find(({ name, tolvik_uid }) => tolvik_uid && beginsWith(name, beginning));
    if (client?.tolvik_uid) return { name: client.name, tolvik_uid: client.tolvik_uid };
  }
  return null;
}

export async function newData(
  mcId: number,
  type: InvoiceForm,
): Promise<{ ok: true; data: InvoiceFormData; facts: InvoiceFacts } | InvoiceRefusal> {
  const company = companyOf(mcId);
  if (!company) return NO_UID;
  const answer = await read(mcId);
  if (!answer.ok) return answer;
  const { primary, uid } = company;
  const served = isOnline() ? await form(uid) : null;
  const offer = offerOf(answer, served?.ok ? served.form : null);
  const isOwners = type === 'owner_charter';
  const { bills, error } = type === 'bills' ? await billsToInvoice(primary) : { bills: [], error: null };
  const data: InvoiceFormData = {
    ...offer,
    clients: offer.clients.toSorted((a, b) => a.name.localeCompare(b.name)),
    bills,
    periods: isOwners ? await ownerPeriods(primary, dayParts(answer.facts.today).year) : [],
    owner: isOwners ? ownerAmong(offer.clients, nameOfFirst(primary, 'owner')) : null,
    // Without the form, clients and rates that no invoice bears yet are missing.
    error: answer.error ?? (served?.ok === false ? served.error : error),
  };
  return { ok: true, data, facts: answer.facts };
}
