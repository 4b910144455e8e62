/** A company's funding requests, each joined to the payment request that collects it. */
import { SIGN_IN_FIRST } from '#core/identity/sign-in-words';
import { isOnline } from '#core/network/installation';
import { listPayreqs } from '#core/payments/requests';
import { type CashCall, isOpenCall } from '#shared/cash/forecast';
import { now } from '#shared/clock';
import { indexBy } from '#shared/collections';
import type { Payreq } from '#shared/payment-requests/records';
import { type JsonRecord, records } from '#shared/values';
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

function listed(uid: string, copy: StoredCopy | null, error: string | null): CashCallsRead {
  const calls = withQueued(uid, parseCashCalls(copy?.data.items));
  return { calls, kept: copy !== null && error !== null, at: copy?.at ?? null, error };
}

export async function cashcalls(mcId: number, force: boolean): Promise<CashCallsRead> {
  const company = companyOf(mcId);
  if (!company) return noCalls(SIGN_IN_FIRST);
  const { uid } = company;
  const copy = loadCopy(company, STORED_AS);
  if (!isOnline()) return listed(uid, copy, OFFLINE);

  await flushQueue();
  const reply = await callService('GET', uid, 'budget/cashcalls', { etag: force ? null : copy?.etag });
  const kept = reply.status === 304 ? copy : null;
  if (!kept && !reply.ok) return listed(uid, copy, wordsOf(reply));
  // The owner's answer to a request changes only its payment request.
  const items = await withPayLinks(company, records((kept ?? reply).data.items));
  return listed(uid, saveCopy(company, STORED_AS, { etag: (kept ?? reply).etag, at: now(), data: { items } }), null);
}
