/** The company's To Pay board. It is read again after every act, so an unchanged bill is not asked for twice. */
import { perRun } from '#core/base/lifecycle';
import { readingOnce } from '#core/budget/inputs/shared-reads';
import { lockKnown } from '#core/budget/service-reports/lock';
import { accessOf } from '#core/identity/access';
import { zoneOf } from '#core/provisioning/state';
import { primaryOf } from '#core/store/companies';
import { mapConcurrently } from '#shared/async';
import type { BillDetail } from '#shared/bills/detail';
import type { BillRow, BillsPage } from '#shared/bills/row';
import { nowIso } from '#shared/clock';
import { getOrCreate, indexBy } from '#shared/collections';
import { startOfMonth } from '#shared/days';
import { isOneOf } from '#shared/values';
import { dayOf } from '#shared/zones';
import { getBill, listEveryBill, mailAddress } from '../../bills/client';
import { companyPeople } from '../../bills/client/people';
import { toPayOn } from '../../bills/client/remembered';
import type { Failure, Result } from '../../bills/client/transport';
import { billsGivenBack } from '../../bills/money-back';
import { payFromAccounts } from '../facts/accounts';
import { readChartersAhead } from '../facts/apa';
import { orderBook } from '../facts/orders';
import { keptView } from '../kept';
import type { ToPayBill, ToPaySeat, ToPayView } from '../records';
import { tpBillOf } from './bill-record';
import { factsOf } from './facts';
import { holds, seatOf, unknownSeat, viewerOf } from './seat';

const BILLS_AT_ONCE = 6;

interface ReadBills {
  viewer: string;
  /** The latest revision of each. */
  bills: Map<string, BillDetail>;
}

/** By company. A bill says what its reader may do with it, so it is kept for that reader alone. */
const readBills = perRun(() => new Map<number, ReadBills>());

function billsReadBy(primary: number, viewer: string): Map<string, BillDetail> {
  const read = getOrCreate(readBills(), primary, () => ({ viewer, bills: new Map() }));
  if (read.viewer !== viewer) Object.assign(read, { viewer, bills: new Map() });
  return read.bills;
}

export function nothingToShow(error: string, seat: ToPaySeat | null, off = false): ToPayView {
  return { ok: false, error, off, seat, open: [], paid: [], accounts: [], more: false };
}

/** The service is not asked. */
export function lastShown(mcId: number, viewer = viewerOf(primaryOf(mcId))): ToPayView | null {
  const kept = keptView(primaryOf(mcId), viewer).get();
  return kept?.seat ? { ...kept, seat: { ...kept.seat, offline: true, now: nowIso() } } : null;
}

/** The bills with their rows. One that the service refuses is left out; without an answer, nothing is known of the rest. */
async function detailsOf(
  primary: number,
  viewer: string,
  wanted: ReadonlyMap<string, BillRow | null>,
): Promise<Result<{ read: { row: BillRow | null; bill: BillDetail }[] }>> {
  const known = billsReadBy(primary, viewer);
  const unanswered: Failure[] = [];
  const read = await mapConcurrently([...wanted], BILLS_AT_ONCE, async ([id, row]) => {
    const held = known.get(id);
    if (held && held.rev === row?.rev) return [{ row, bill: held }];
    if (unanswered.length > 0) return [];
    const answer = await getBill(primary, id);
    if (!answer.ok) {
      if (answer.offline) unanswered.push(answer);
      return [];
    }
    known.set(id, answer.bill);
    return [{ row, bill: answer.bill }];
  });
  return unanswered[0] ?? { ok: true, read: read.flat() };
}

/** The bills paid since the month began, for those who pay. */
async function listPaid(primary: number): Promise<Result<Pick<BillsPage, 'bills' | 'cursor'>>> {
  const today = dayOf(nowIso(), zoneOf(primary));
  const listed = await listEveryBill(primary, { state: 'paid', from: startOfMonth(today), to: today });
  return listed.ok || listed.offline ? listed : { ok: true, bills: [], cursor: null };
}

/** Each bill is a request of its own, so a first visit would wait for dozens of them. */
export async function readBillsAhead(mcId: number): Promise<void> {
  const primary = primaryOf(mcId);
  const viewer = viewerOf(primary);
  if (!toPayOn(primary)) return;
  const listed = await listEveryBill(primary, { state: 'open' });
  const paid = holds(accessOf(primary), 'payments.execute') ? await listPaid(primary) : null;
  const rows = [listed, paid].flatMap((list) => (list?.ok ? list.bills : []));
  const details = await detailsOf(
    primary,
    viewer,
    indexBy(rows, ({ bill }) => bill),
  );
  if (!details.ok) return;
  const refunds = details.read.map(({ bill }) => bill).filter(({ kind }) => kind === 'apa_refund');
  await readChartersAhead(primary, refunds);
}

async function addressFor({ mailAddress: listed }: BillsPage, primary: number): Promise<string | null> {
  if (listed) return listed;
  const answer = await mailAddress(primary);
  return answer.ok ? answer.address : null;
}

/** The service is some way off, so whatever does not need another's answer is asked for together. */
async function readView(primary: number, viewer: string): Promise<Result<{ view: ToPayView }>> {
  const canPay = holds(accessOf(primary), 'payments.execute');
  const orders = orderBook(primary);
  const lists = Promise.all([
    listEveryBill(primary, { state: 'open' }),
    canPay ? listPaid(primary) : null,
    companyPeople(primary),
  ]);
  const [open, paid, people] = await lists;
  if (!open.ok) return open;
  if (paid && !paid.ok) return paid;
  // A bill that was paid between the two answers stands in both.
  const rows = indexBy([...open.bills, ...(paid?.bills ?? [])], ({ bill }) => bill);
  // The money of a bill that was paid in an earlier month may have come back since.
  const returned = [...billsGivenBack(primary).keys()].map((id) => [id, null] as const);
  const wanted = new Map([...returned, ...rows]);
  const readDetails = detailsOf(primary, viewer, wanted);
  // The service works out a whole report for it, and a listed bill says by itself whether its period is locked.
  const lock = [...wanted.values()].every((row) => row?.locked !== undefined) ? null : lockKnown(primary);
  const factsRead = readDetails.then((details) => {
    const bills = details.ok ? details.read.map(({ bill }) => bill) : [];
    return factsOf(primary, bills, people, orders);
  });
  const [details, facts, seat, accounts] = await Promise.all([
    readDetails,
    factsRead,
    addressFor(open, primary).then((address) => seatOf(primary, people, address, lock)),
    canPay ? payFromAccounts(primary) : [],
  ]);
  if (!details.ok) return details;

  const bills = details.read.flatMap(({ row, bill }, index) => {
    const known = facts[index];
    return known ? [tpBillOf(bill, row, known)] : [];
  });
  const isListed = new Set(details.read.map(({ bill }) => bill.bill));
  const more = Boolean(open.cursor || paid?.cursor) || [...rows.keys()].some((id) => !isListed.has(id));
  const isPaid = ({ state, moneyBack }: ToPayBill) => isOneOf(state, ['paid', 'filed']) && !moneyBack;
  const view = {
    ...{ ok: true, error: null, off: false, seat, accounts, more },
    open: bills.filter((bill) => !isPaid(bill)),
    paid: bills.filter(isPaid),
  };
  return { ok: true, view };
}

export async function view(mcId: number): Promise<ToPayView> {
  const primary = primaryOf(mcId);
  const viewer = viewerOf(primary);
  const answer = await readingOnce(() => readView(primary, viewer));
  if (!answer.ok) {
    const { error, off = false } = answer;
    return (!off && lastShown(primary, viewer)) || nothingToShow(error, unknownSeat(), off);
  }
  // Somebody else may have signed in since, or lost a right.
  if (viewerOf(primary) === viewer) keptView(primary, viewer).set(answer.view);
  return answer.view;
}

export async function bill(mcId: number, id: string): Promise<Result<{ bill: ToPayBill; seat: ToPaySeat }>> {
  const primary = primaryOf(mcId);
  const viewer = viewerOf(primary);
  const read = await getBill(primary, id);
  if (!read.ok) return read;
  billsReadBy(primary, viewer).set(read.bill.bill, read.bill);
  const people = await companyPeople(primary);
  const seat = await seatOf(primary, people, null);
  const [facts] = await factsOf(primary, [read.bill], people, orderBook(primary));
  return facts
    ? { ok: true, bill: tpBillOf(read.bill, null, facts), seat }
    : { ok: false, code: null, error: 'No such bill' };
}
