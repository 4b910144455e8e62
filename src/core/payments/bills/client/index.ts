/** The bills that the network service holds for a company. Every `mcId` is the company's primary one. */
import { type BillMoved, type BillPayOrder, billMovedOf, billPayOrderOf } from '#shared/bills/answers';
import { type BillDetail, billDetailOf } from '#shared/bills/detail';
import { type BillsPage, billsPageOf } from '#shared/bills/row';
import { BILL_ACTIONS, isBillId } from '#shared/bills/vocabulary';
import { unique, uniqueBy } from '#shared/collections';
import { hasDayShape } from '#shared/days';
import { isOneOf, type JsonRecord, list, record, text, textOrNull, texts } from '#shared/values';
import { billsChanged } from '../../change-notices';
import { probeHeard } from './probe-times';
import { rememberCounts, rememberOn } from './remembered';
import { revisionHeard } from './revisions';
import { send } from './send';
import { failed, type Result, unreadable } from './transport';

/** The service's answer for a file of which it has a bill. */
export const ALREADY_IN_TO_PAY = 2601;
const LONGEST_NOTE = 500;
const MOST_BILLS_FILED = 500;
const MOST_PAGES = 5;

export interface BillsQuery {
  /** One state, several joined by commas, or a group: "open", "paid", "all". */
  state?: string;
  asked?: 'me';
  from?: string;
  to?: string;
  cursor?: string | null;
}

/** A file that is in the company's vault already. */
export interface VaultFile {
  sha256: string;
  name: string;
  mime: string;
  bytes: number;
  role?: string;
}

type Sent = Result<{ data: JsonRecord }>;

function listPath({ state, asked, from, to, cursor }: BillsQuery): string {
  const day = (value: unknown) => (hasDayShape(text(value)) ? value : null);
  const given = { state, asked: asked === 'me' ? asked : null, from: day(from), to: day(to), cursor };
  const pairs = Object.entries(given).flatMap(([name, value]) => (value ? [[name, text(value)]] : []));
  return pairs.length > 0 ? `bills?${new URLSearchParams(pairs)}` : 'bills';
}

/** Reads the bill, or posts to one of its steps. Only a well-formed id ever enters the signed path. */
async function sendToBill(mcId: number, bill: string, step?: string, payload?: JsonRecord): Promise<Sent> {
  if (!isBillId(bill)) return failed('No such bill');
  const path = `bills/${bill.toLowerCase()}`;
  return send(mcId, step ? { method: 'POST', path: `${path}/${step}`, payload } : { method: 'GET', path });
}

function movedBy(mcId: number, sent: Sent): Result<{ moved: BillMoved }> {
  if (!sent.ok) return sent;
  const moved = billMovedOf(sent.data);
  if (!moved) return unreadable();
  revisionHeard(moved);
  billsChanged(mcId);
  return { ok: true, moved };
}

export async function listBills(mcId: number, query: BillsQuery = {}, timeoutMs?: number): Promise<Result<BillsPage>> {
  const sent = await send(mcId, { method: 'GET', path: listPath(query), timeoutMs });
  if (!sent.ok) return sent;
  if (!Array.isArray(sent.data.bills)) return unreadable();
  const page = billsPageOf(sent.data);
  page.bills.forEach(revisionHeard);
  rememberOn(mcId, true);
  rememberCounts(mcId, page.counts);
  probeHeard(mcId);
  return { ok: true, ...page };
}

/** The bills of all pages, up to a limit. The cursor tells whether some are left, be it because a later page failed. */
export async function listEveryBill(mcId: number, query: BillsQuery): Promise<Result<BillsPage>> {
  const first = await listBills(mcId, query);
  if (!first.ok) return first;
  const bills = [...first.bills];
  let { cursor } = first;
  for (let pages = 1; cursor && pages < MOST_PAGES; pages++) {
    const page = await listBills(mcId, { ...query, cursor });
    if (!page.ok) break;
    bills.push(...page.bills);
    cursor = page.cursor;
  }
  // A bill may have moved to a later page meanwhile.
  return { ...first, bills: uniqueBy(bills, ({ bill }) => bill), cursor };
}

export async function getBill(mcId: number, bill: string): Promise<Result<{ bill: BillDetail }>> {
  const sent = await sendToBill(mcId, bill);
  if (!sent.ok) return sent;
  const detail = billDetailOf(sent.data);
  if (!detail) return unreadable();
  revisionHeard(detail);
  return { ok: true, bill: detail };
}

export async function addBill(
  mcId: number,
  files: VaultFile[],
  { channel, note }: { channel: string; note?: string | null },
): Promise<Result<{ moved: BillMoved }>> {
  const docs = files.map(({ sha256, name, mime, bytes, role = 'invoice' }) => ({
    blob: sha256,
    name,
    mime,
    bytes,
    role,
  }));
  const payload = { docs, channel, ...(note && { note: note.slice(0, LONGEST_NOTE) }) };
  return movedBy(mcId, await send(mcId, { method: 'POST', path: 'bills', payload }, [200, 201]));
}

/** The body goes to the service as it is given. */
export async function actOnBill(
  mcId: number,
  bill: string,
  action: string,
  body: JsonRecord = {},
): Promise<Result<{ moved: BillMoved }>> {
  if (!isOneOf(action, BILL_ACTIONS)) return failed('Unknown action');
  return movedBy(mcId, await sendToBill(mcId, bill, action, body));
}

/** Says that the bill is not from the order that the service proposed. */
export async function dismissOrderMatch(
  mcId: number,
  bill: string,
  reason?: string | null,
): Promise<Result<{ dismissed: { at: string | null; by_label: string | null } }>> {
  const sent = await sendToBill(mcId, bill, 'order-match/dismiss', reason ? { reason } : {});
  if (!sent.ok) return sent;
  billsChanged(mcId);
  const { at, by_label } = record(sent.data.order_match_dismissed);
  return { ok: true, dismissed: { at: textOrNull(at), by_label: textOrNull(by_label) } };
}

export async function payBill(
  mcId: number,
  bill: string,
  body: JsonRecord,
): Promise<Result<{ moved: BillMoved; order: BillPayOrder | null }>> {
  const sent = await sendToBill(mcId, bill, 'pay', body);
  if (!sent.ok) return sent;
  const paid = movedBy(mcId, sent);
  return paid.ok ? { ...paid, order: billPayOrderOf(sent.data.pay) } : paid;
}

/** The address to which suppliers mail their bills. `rotate` replaces it with a new one. */
export async function mailAddress(
  mcId: number,
  rotate = false,
): Promise<Result<{ address: string | null; mailOn: boolean }>> {
  const sent = await send(mcId, { method: rotate ? 'POST' : 'GET', path: 'bills/mail-address' });
  if (!sent.ok) return sent;
  return { ok: true, address: textOrNull(sent.data.address), mailOn: isOneOf(sent.data.mail_on, [true, 1, '1']) };
}

/** Marks bills as filed with a VAT run, after which the service refuses to change them. */
export async function fileBills(
  mcId: number,
  bills: string[],
  vatRun: string,
  period: string,
): Promise<Result<{ filed: string[]; skipped: { bill: string | null; state: string | null }[] }>> {
  const ids = unique(bills.filter(isBillId).map((bill) => bill.toLowerCase())).slice(0, MOST_BILLS_FILED);
  if (ids.length === 0) return { ok: true, filed: [], skipped: [] };
  const payload = { bills: ids, vat_run: vatRun, period };
  const sent = await send(mcId, { method: 'POST', path: 'bills/filed', payload });
  if (!sent.ok) return sent;
  billsChanged(mcId);
  const skipped = list(sent.data.skipped)
    .map(record)
    .map(({ bill, state }) => ({ bill: textOrNull(bill), state: textOrNull(state) }));
  return { ok: true, filed: texts(sent.data.filed), skipped };
}
