/** A company's funding requests, each joined to the payment request that collects it. */
import { SIGN_IN_FIRST } from '#core/identity/sign-in-words';
import { usualFee } from '#core/ledger/returned';
import { isOnline } from '#core/network/installation';
import { listPayreqs } from '#core/payments/requests';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { guarded } from '#core/store/guarded';
import { crossBankOwnTransfers } from '#core/store/own-transfers';
import { type CashCall, isOpenCall } from '#shared/cash/forecast';
import { FUNDING_CATEGORIES } from '#shared/categories';
import { now } from '#shared/clock';
import { indexBy, sumBy } from '#shared/collections';
import { OPEN_END } from '#shared/days';
import { toCents } from '#shared/money';
import type { Payreq } from '#shared/payment-requests/records';
import { MARKED_OWN } from '#shared/spending';
import { compareText } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { isOneOf, type JsonRecord, records } from '#shared/values';
import { parseCashCall, parseCashCalls } from '../forecast/records';
import {
  type CashCompany,
  callService,
  companyOf,
  loadCopy,
  OFFLINE,
  type StoredCopy,
  saveCopy,
  wordsOf,
} from '../forecast/service';
import { flushQueue, withQueued } from './queue';

const STORED_AS = 'cashcalls';
const PAYREQ_PAGES = 3;

export interface CashCallsRead {
  calls: CashCall[];
  /** The list is the stored one, because the service gave none. */
  kept: boolean;
  at: number | null;
  error: string | null;
}

export function noCalls(error: string): CashCallsRead {
  return { calls: [], kept: false, at: null, error };
}

export function storedCalls(company: CashCompany): CashCall[] {
  return parseCashCalls(loadCopy(company, STORED_AS)?.data.items);
}

/** By id, as far as they could be read. */
async function paymentRequests(primary: number): Promise<Map<string, Payreq>> {
  const pages: Payreq[][] = [];
  let cursor: string | undefined;
  do {
    const page = await listPayreqs(primary, { state: 'all', cursor }).catch(() => null);
    if (!page?.ok) break;
    pages.push(page.payreqs);
    cursor = page.cursor ?? undefined;
  } while (cursor && pages.length < PAYREQ_PAGES);
  return indexBy(pages.flat(), ({ request }) => request);
}

function payOf(call: CashCall, { url, payer, paid, state }: Payreq): CashCall['pay'] {
  return {
    url: isOpenCall(call) ? url : null,
    payer: payer?.name ?? null,
    paid_at: paid?.at ?? null,
    paid_from: paid && (paid.bank ?? 'personal'),
    declined: isOpenCall(call) && state === 'declined',
  };
}

async function withPayLinks(company: CashCompany, items: JsonRecord[]): Promise<JsonRecord[]> {
  if (!items.some(({ request }) => typeof request === 'string')) return items;
  const payreqs = await paymentRequests(company.primary);
  const before = indexBy(storedCalls(company), ({ id }) => id);
  return items.map((item) => {
    const call = parseCashCall(item);
    if (!call) return item;
    const payreq = payreqs.get(call.request?.toLowerCase() ?? '');
    const pay = payreq ? payOf(call, payreq) : before.get(call.id)?.pay;
    return pay ? { ...item, pay } : item;
  });
}

interface Receipt {
  rowid: number;
  mcId: number;
  id: string;
  minor: number;
  on: string;
  category: string | null;
}

/** What a request still asks for, or did when it was cancelled. */
const askedBy = ({ cancelled, left_minor }: CashCall) => cancelled?.left_minor ?? left_minor;

/** The service finds a payment by its reference alone, which owners who pay at a bank of their own leave out. */
function unnamedReceipts(primary: number, call: CashCall): Receipt[] {
  const { sent, cancelled, currency } = call;
  const asked = askedBy(call);
  if (!sent?.at || asked <= 0) return [];
  const scope = scopeSql(primary);
  const query = sql<Receipt>(`
    SELECT rowid, managed_client_id AS mcId, transfer_id AS id, round(abs(amount) * 100) AS minor,
      substr(date, 1, 10) AS "on", category
    FROM bank_transactions
    WHERE ${scope.sql} AND direction = 'in' AND currency = ? AND date BETWEEN ? AND ? AND abs(amount) <= ?
      AND coalesce(nullif(category, ''), 'Other') IN (SELECT value FROM json_each(?)) AND instr(upper(data), 'QZ-') = 0
      AND (${MARKED_OWN}) IS NOT 1
    ORDER BY date, rowid`);
  const days = [sent.at.slice(0, 10), cancelled?.at?.slice(0, 10) ?? OPEN_END] as const;
  // It may also come from an account of the company at a bank that isn't connected.
  const categories = JSON.stringify([...FUNDING_CATEGORIES, 'Internal transfer', 'Other']);
  const receipts = query.all(...scope.args, currency, ...days, asked / 100 + 0.005, categories);
  const between = receipts.length > 0 ? crossBankOwnTransfers(primary, ...days) : new Set();
  return receipts.filter(({ mcId, id }) => !between.has(txnKey(mcId, id)));
}

/** By how much what pays a request may differ from it: by a bank's fee, or by shares that were rounded. */
const leewayOf = (call: CashCall) => Math.min(toCents(usualFee(call.currency)), askedBy(call) / 10);

function wholeOf(call: CashCall, receipts: readonly Receipt[]): Receipt[] {
  return receipts.filter(({ minor }) => minor >= askedBy(call) - leewayOf(call)).slice(0, 1);
}

/** Several owners may each send their share: the first payments in a row that come to what is asked. */
function sharesOf(call: CashCall, receipts: readonly Receipt[]): Receipt[] {
  const shares = receipts.filter(({ category }) => isOneOf(category, FUNDING_CATEGORIES));
  for (const first of shares.keys()) {
    let left = askedBy(call);
    for (const [index, { minor }] of shares.entries().drop(first)) {
      left -= minor;
      if (Math.abs(left) <= leewayOf(call)) return shares.slice(first, index + 1);
    }
  }
  return [];
}

function unnamedOf(paying: readonly Receipt[]): CashCall['unnamed'] {
  const parts = paying.length > 1 ? { parts: paying.length } : {};
  return { minor: sumBy(paying, ({ minor }) => minor), on: paying.at(-1)?.on ?? '', ...parts };
}

/** Requests often ask for the same sum. A payment is told of the first due alone, also once that was cancelled for it. */
function withUnnamed(primary: number, calls: readonly CashCall[]): CashCall[] {
  const taken = new Set<number>();
  const paid = new Map<string, Receipt[]>();
  const asked = calls
    .filter(({ pay }) => !pay?.declined)
    .sort((one, other) => compareText(one.due_on, other.due_on))
    .map((call) => ({ call, receipts: unnamedReceipts(primary, call) }));
  // What pays a request whole is no share of another.
  for (const payingOf of [wholeOf, sharesOf]) {
    for (const { call, receipts } of asked) {
      const free = receipts.filter(({ rowid }) => !taken.has(rowid));
      const paying = paid.has(call.id) ? [] : payingOf(call, free);
      if (paying.length > 0) paid.set(call.id, paying);
      for (const { rowid } of paying) taken.add(rowid);
    }
  }
  return calls.map((call) => {
    const paying = isOpenCall(call) && paid.get(call.id);
    return paying ? { ...call, unnamed: unnamedOf(paying) } : call;
  });
}

function listed({ uid, primary }: CashCompany, copy: StoredCopy | null, error: string | null): CashCallsRead {
  const known = withQueued(uid, parseCashCalls(copy?.data.items));
  const calls = guarded('the owner’s payments', () => withUnnamed(primary, known)) ?? known;
  return { calls, kept: copy !== null && error !== null, at: copy?.at ?? null, error };
}

export async function cashcalls(mcId: number, force: boolean): Promise<CashCallsRead> {
  const company = companyOf(mcId);
  if (!company) return noCalls(SIGN_IN_FIRST);
  const { uid } = company;
  const copy = loadCopy(company, STORED_AS);
  if (!isOnline()) return listed(company, copy, OFFLINE);

  await flushQueue();
  const reply = await callService('GET', uid, 'budget/cashcalls', { etag: force ? null : copy?.etag });
  const kept = reply.status === 304 ? copy : null;
  if (!kept && !reply.ok) return listed(company, copy, wordsOf(reply));
  // The owner's answer to a request changes only its payment request.
  const items = await withPayLinks(company, records((kept ?? reply).data.items));
  return listed(
    company,
    saveCopy(company, STORED_AS, { etag: (kept ?? reply).etag, at: now(), data: { items } }),
    null,
  );
}
