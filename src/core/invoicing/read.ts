/** A company's invoices, read from the service, and from what this Mac keeps when there is no connection. */
import { isDeepStrictEqual } from 'node:util';
import { background } from '#core/base/background';
import { rememberInvoicesOff } from '#core/company/seats';
import { accessOf } from '#core/identity/access';
import { isOnline } from '#core/network/installation';
import { SERVICE_NAME } from '#shared/addresses';
import { mapConcurrently } from '#shared/async';
import { nowIso } from '#shared/clock';
import { uniqueBy } from '#shared/collections';
import {
  DETAIL_FIELDS,
  type InvoiceFacts,
  type InvoiceList,
  type InvoiceOrder,
  type InvoiceRefusal,
  type InvoicesAnswer,
  isOpen,
  type SalesInvoice,
} from '#shared/invoicing/records';
import { isOneOf } from '#shared/values';
import { type Result, orders as readOrders, list as readPage, show } from './client';
import { factsOf, rightsOf } from './facts';
import { type Company, companyOf, keptDetails, keptList, keptOrders } from './kept';
import { CODES, fail, NO_UID, refusal } from './refusals';

const FURTHER_PAGES = 200;
const DETAIL_PARALLEL = 4;

const NEVER_READ = fail(`${SERVICE_NAME} cannot be reached, and this Mac has not read this invoice before.`, null, {
  offline: true,
});

export interface ShownInvoice {
  ok: true;
  invoice: SalesInvoice;
  readAt: string | null;
  offline: boolean;
  facts: InvoiceFacts;
}

/** What came behind these when the list was last read. */
function lastReadBehind(uid: string, items: readonly SalesInvoice[]): SalesInvoice[] {
  const kept = keptList(uid).get()?.list.items ?? [];
  return kept.slice(kept.findIndex(({ id }) => id === items.at(-1)?.id) + 1);
}

/**
 * Every page joined. Behind one that fails, the invoices stand as they were last read. One that is issued meanwhile moves another to
 * the next page, which then has it, too.
 */
async function readList(uid: string): Promise<Result<{ list: InvoiceList }>> {
  const first = await readPage(uid);
  if (!first.ok) return first;
  const { list } = first;
  for (let pages = 0; list.cursor && pages < FURTHER_PAGES; pages++) {
    const next = await readPage(uid, { cursor: list.cursor });
    list.items.push(...(next.ok ? next.list.items : lastReadBehind(uid, list.items)));
    if (!next.ok) break;
    list.cursor = next.list.cursor;
  }
  list.items = uniqueBy(list.items, ({ id }) => id);
  return first;
}

/** Reads only the invoices that have changed, and keeps the result only if there were any. */
export async function detailsFor(
  uid: string,
  items: readonly SalesInvoice[],
  force: boolean,
): Promise<Record<string, SalesInvoice>> {
  const before = keptDetails(uid).get() ?? {};
  const isFresh = ({ id, updated_at, state }: SalesInvoice) =>
    !force && before[id]?.updated_at === updated_at && before[id].state === state;
  const changed = items.filter((item) => !isFresh(item));
  const answers = await mapConcurrently(changed, DETAIL_PARALLEL, ({ id }) => show(uid, id));
  const read = new Map(answers.flatMap((answer) => (answer.ok ? [[answer.invoice.id, answer.invoice]] : [])));

  const details = Object.fromEntries(
    items.flatMap(({ id }) => {
      const detail = read.get(id) ?? before[id];
      return detail ? [[id, detail]] : [];
    }),
  );
  const isSame = read.size === 0 && Object.keys(before).length === Object.keys(details).length;
  if (!isSame) keptDetails(uid).set(details);
  return details;
}

function invoicesOrders({ menu, kind }: InvoiceList): boolean {
  return kind === 'supplier' || menu.includes('order');
}

async function freshOrders(uid: string): Promise<InvoiceOrder[] | null> {
  const answer = await readOrders(uid);
  if (!answer.ok) return keptOrders(uid).get();
  keptOrders(uid).set(answer.orders);
  return answer.orders;
}

async function answerNow({ primary, uid }: Company, list: InvoiceList, force: boolean): Promise<InvoicesAnswer> {
  const readAt = nowIso();
  keptList(uid).set({ list, at: readAt });
  background('[invoices] on', () => rememberInvoicesOff(primary, false));
  const details = await detailsFor(uid, list.items, force);
  const orders = invoicesOrders(list) ? await freshOrders(uid) : null;
  return { ok: true, list, details, orders, readAt, offline: false, error: null, facts: factsOf(primary, list) };
}

/** Several people may sign in on one Mac, and not all of them may see what is kept here. */
function mayRead(primary: number): boolean {
  return rightsOf(accessOf(primary)).read;
}

/**
 * What clients still owe, as the service has it now: nothing for whoever may not read it, and null while the service cannot
 * be reached.
 */
export async function readOpen(mcId: number): Promise<SalesInvoice[] | null> {
  const company = companyOf(mcId);
  if (!company || !mayRead(company.primary)) return [];
  const answer = await readList(company.uid);
  if (answer.ok) return answer.list.items.filter(isOpen);
  return answer.offline ? null : [];
}

function keptFor({ primary, uid }: Company): Pick<InvoicesAnswer, 'list' | 'details' | 'orders' | 'readAt'> {
  if (!mayRead(primary)) return { list: null, details: {}, orders: null, readAt: null };
  const { list = null, at: readAt = null } = keptList(uid).get() ?? {};
  const orders = list && !invoicesOrders(list) ? null : keptOrders(uid).get();
  return { list, details: keptDetails(uid).get() ?? {}, orders, readAt };
}

/** What this Mac has last read of them, for whoever may see it. The service is not asked. */
export function lastRead(company: Company): SalesInvoice[] {
  return Object.values(keptFor(company).details);
}

function answerFromKept(company: Company, unreached: boolean, error: string | null): InvoicesAnswer {
  const kept = keptFor(company);
  const offline = kept.list !== null || unreached;
  return { ok: true, ...kept, offline, error, facts: factsOf(company.primary, kept.list) };
}

/** What was last read on this Mac. The service is not asked. */
export async function readLast(mcId: number): Promise<InvoicesAnswer | InvoiceRefusal> {
  const company = companyOf(mcId);
  return company ? answerFromKept(company, true, null) : NO_UID;
}

/** `force` asks the service even when this Mac believes that it is offline, and reads every invoice again. */
export async function read(mcId: number, force = false): Promise<InvoicesAnswer | InvoiceRefusal> {
  const company = companyOf(mcId);
  if (!company) return NO_UID;
  if (!force && !isOnline()) return readLast(mcId);
  const answer = await readList(company.uid);
  if (answer.ok) return answerNow(company, answer.list, force);
  const refused = refusal(company.primary, answer);
  if (answer.code === CODES.off) return refused;
  return answerFromKept(company, answer.offline === true, refused.error);
}

/** Puts a freshly read invoice in the place of its kept copies, if it differs from them. */
function keep(uid: string, invoice: SalesInvoice): void {
  const details = keptDetails(uid).get();
  if (isDeepStrictEqual(details?.[invoice.id], invoice)) return;
  keptDetails(uid).set({ ...details, [invoice.id]: invoice });
  const kept = keptList(uid).get();
  if (!kept?.list.items.some(({ id }) => id === invoice.id)) return;
  const fields = Object.entries(invoice).filter(([name]) => !isOneOf(name, DETAIL_FIELDS));
  const items = kept.list.items.map((row) =>
    row.id === invoice.id ? { ...row, ...(Object.fromEntries(fields) as Partial<SalesInvoice>) } : row,
  );
  keptList(uid).set({ ...kept, list: { ...kept.list, items } });
}

export async function showOne(mcId: number, id: number, force = false): Promise<ShownInvoice | InvoiceRefusal> {
  const company = companyOf(mcId);
  if (!company) return NO_UID;
  const { primary, uid } = company;
  if (force || isOnline()) {
    const answer = await show(uid, id);
    if (answer.ok) {
      keep(uid, answer.invoice);
      const facts = factsOf(primary, keptList(uid).get()?.list ?? null);
      return { ok: true, invoice: answer.invoice, readAt: nowIso(), offline: false, facts };
    }
    if (!answer.offline) return refusal(primary, answer);
  }
  const invoice = mayRead(primary) && keptDetails(uid).get()?.[id];
  if (!invoice) return NEVER_READ;
  const kept = keptList(uid).get();
  return { ok: true, invoice, readAt: kept?.at ?? null, offline: true, facts: factsOf(primary, kept?.list ?? null) };
}
