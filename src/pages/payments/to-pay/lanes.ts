/** Where a bill stands on the board, and how far its payee is vouched for. */
import { listDay, parseAt } from '#pages/sync/time-words';
import type { BillDetail } from '#shared/bills/detail';
import type { BillRow } from '#shared/bills/row';
import { type BillState, UNDECIDED_BILLS } from '#shared/bills/vocabulary';
import { now } from '#shared/clock';
import { daysBetween, localDay, localTime } from '#shared/days';
import type { Assurance } from '#shared/payment-requests/words';
import { isOneOf } from '#shared/values';

/**
 * Sorts bills into the lanes of the board and words two facts about a bill: how well its payee is
 * vouched for and when something was read. `laneOf` picks one lane for a bill from its state and
 * from what is asked of the person, and `lanesOf` groups a list by it. The order here is the order
 * in which the lanes are returned.
 */
const LANE_ORDER = ['asked', 'new', 'needs_info', 'ready', 'paying', 'paid', 'closed'] as const;

type Lane = (typeof LANE_ORDER)[number];

const LANE_TITLES: Record<Lane, string> = {
  asked: 'Asked of you',
  new: 'New',
  needs_info: 'Needs info',
  ready: 'Ready to pay',
  paying: 'Paying',
  paid: 'Paid',
  closed: 'Closed',
};

/**
 * A state that is not named here lands in "Closed", through the fallback in `laneOf`. A new state
 * therefore needs an entry if it belongs elsewhere.
 */
const LANE_OF_STATE: Partial<Record<BillState, Lane>> = {
  received: 'new',
  reading: 'new',
  to_review: 'new',
  needs_info: 'needs_info',
  approved: 'ready',
  paying: 'paying',
  paid: 'paid',
  filed: 'paid',
};

type Placed = Pick<BillRow, 'state' | 'askedOfMe' | 'needsInfoFromMe'>;

export function isClearedToPay(state: BillState): boolean {
  return state === 'approved' || state === 'paying';
}

/**
 * What is asked of the person outranks the state, but only while the bill is undecided. After that
 * both flags are ignored and the state alone decides.
 */
export function laneOf({ state, askedOfMe, needsInfoFromMe }: Placed): Lane {
  const isUndecided = isOneOf(state, UNDECIDED_BILLS);
  return isUndecided && (askedOfMe || needsInfoFromMe) ? 'asked' : (LANE_OF_STATE[state] ?? 'closed');
}

/** The lanes that hold a bill. */
export function lanesOf<Row extends Placed>(bills: readonly Row[]): { lane: Lane; title: string; rows: Row[] }[] {
  // An empty lane gives an empty array, which `flatMap` drops. Within a lane the bills keep the
  // order they came in.
  return LANE_ORDER.flatMap((lane) => {
    const rows = bills.filter((bill) => laneOf(bill) === lane);
    return rows.length > 0 ? { lane, title: LANE_TITLES[lane], rows } : [];
  });
}

/** The review's worst word on the payee overrules what the request says of itself. Null for an ordinary bill. */
export function payreqAssurance({ payreq, ai }: Pick<BillDetail, 'payreq' | 'ai'>): Assurance | null {
  if (!payreq) return null;
  // Several checks may speak of the payee, and the most severe verdict wins: "fine" together with
  // "check" gives "published". Without any such verdict the request's own assurance stands.
  const verdicts = (ai?.checks ?? []).filter(({ check }) => check === 'payee_verified').map(({ verdict }) => verdict);
  if (verdicts.includes('stop')) return 'none';
  if (verdicts.includes('check')) return 'published';
  return verdicts.includes('fine') ? 'strong' : payreq.assurance;
}

/** When something was last read: "09:05 today", "yesterday 09:05", "5 Mar". */
export function when(stamp: string | null | undefined, at = now()): string {
  const time = parseAt(stamp);
  if (time === null) return 'not yet';
  // Calendar days are counted, not spans of 24 hours: a stamp of 23:50 read at 00:10 is already
  // "yesterday 23:50".
  const days = daysBetween(localDay(time), localDay(at));
  if (days === 0) return `${localTime(time)} today`;
  return days === 1 ? `yesterday ${localTime(time)}` : listDay(time);
}
