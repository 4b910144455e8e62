/** What was decided today, worked out from this Mac's own records for a company whose service does not tell. */
import { linesOf, movesOf, planOf } from '#core/budget/store';
import { recordDataOf } from '#core/provisioning/data-set';
import { supplierOf, withTripNow } from '#core/provisioning/orders/summary';
import { zoneOf } from '#core/provisioning/state';
import type { MoveBody, PlanRow, Row } from '#shared/budget/plan/records';
import { nowIso } from '#shared/clock';
import { dayParts } from '#shared/days';
import { bareUid } from '#shared/provisioning/ids';
import type { OrderRow } from '#shared/provisioning/records';
import { compareText, joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { dayOf, timeIn } from '#shared/zones';
import { journalOf } from './journal';
import type { DoneItem } from './records';
import { movedBetween, moveTitle, quoted } from './words';

/**
 * An order in one of these states counts as sent to the supplier. In any other state its line says
 * neither "Sent" nor "sent by e-mail".
 */
const SENT = ['sent', 'confirmed', 'part_received', 'received', 'closed', 'invoiced', 'paid'];

type RecordData = Awaited<ReturnType<typeof recordDataOf>>;

/**
 * What stays the same for all lines of one company, set once in `linesIn` so that each record is
 * held against the same day. `person` must be a bare uid, since the builders compare it with
 * `bareUid(...)` of what is stored.
 */
interface Day {
  mcId: number;
  person: string;
  timeZone: string;
  /**
   * A type guard: after it has passed, `at` is a string. Null, undefined and an empty string are
   * not today.
   */
  isToday(at: string | null | undefined): at is string;
}

/**
 * Gives one line or an empty array, which `flatMap` in `linesIn` drops. If the person approved an
 * order twice today, the first approval in the list supplies the time and the words about the
 * move.
 */
function orderLines(data: RecordData, { qzid, body }: OrderRow, { mcId, person, timeZone, isToday }: Day): DoneItem[] {
  const approval = body.approvals?.find(({ by, at }) => bareUid(by) === person && isToday(at));
  if (!approval?.at) return [];
  const isSent = isOneOf(body.state, SENT);
  return [
    {
      mcId,
      kind: 'order',
      id: qzid,
      title: body.number || 'Order',
      sub: joinPresent([
        supplierOf(data, body)?.name ?? body.supplier,
        withTripNow(data, body).for?.label,
        `approved by you${approval.move ? ' with the move' : ''}`,
        isSent && 'sent by e-mail',
      ]),
      amount_minor: body.est_minor,
      currency: body.currency || 'EUR',
      state: joinPresent(['Approved', isSent && 'Sent', timeIn(approval.at, timeZone)]),
      tone: 'ok',
      at: approval.at,
      mine_asked: false,
    },
  ];
}

/**
 * Tells a move to the person who asked for it and to the one who decided it. Anyone else gets an
 * empty array, as does a move without a decision from today.
 */
function moveLines(data: RecordData, plan: PlanRow, { qzid, body }: Row<MoveBody>, day: Day): DoneItem[] {
  const { decided, asked, amount_minor, state, reason } = body;
  const [asker, decider] = [bareUid(asked.by), bareUid(decided?.by)];
  if (!day.isToday(decided?.at) || !isOneOf(day.person, [asker, decider])) return [];
  const at = decided?.at ?? '';
  const nameOf = (person: string) => data.people.get(person)?.name ?? null;
  const lines = linesOf(day.mcId, plan.qzid);
  // A line id that the plan does not hold leaves its name undefined, and `movedBetween` then
  // writes "a line" in its place.
  const [from_name, to_name] = [body.from, body.to].map((id) => lines.find((line) => line.qzid === id)?.body.name);
  // Someone who decided a move of their own counts as the decider, so the state then reads
  // "Applied" rather than "Applied by" and a name.
  const isMine = asker === day.person && decider !== day.person;
  // A decided move in any state but `applied` is told as declined, in grey.
  const isApplied = state === 'applied';
  const currency = plan.body.currency || 'EUR';
  const by_label = nameOf(decider);
  const verb = isApplied ? 'Applied' : 'Declined';
  return [
    {
      mcId: day.mcId,
      kind: 'move',
      id: qzid,
      title: moveTitle({ amount_minor, currency, asker: nameOf(asker), isMine }),
      sub: joinPresent([movedBetween(from_name, to_name), quoted(decided?.note || reason)]),
      amount_minor,
      currency,
      state: joinPresent([isMine ? `${verb} by ${by_label ?? 'the manager'}` : verb, timeIn(at, day.timeZone)]),
      tone: isApplied ? 'ok' : 'grey',
      at,
      mine_asked: isMine,
      by_label,
      from_name,
      to_name,
      verb: isApplied ? 'applied' : 'declined',
    },
  ];
}

/** A budget can be changed before its year begins, and one that begins in April also holds the next January. */
function yearsAround(day: string): number[] {
  // The order matters to `withFiscalYear`, which takes the first match: a day in February 2026
  // gives 2026, 2027, 2025.
  const { year } = dayParts(day);
  return [year, year + 1, year - 1];
}

/**
 * Returns a copy with the year of the first plan that holds the move, or with `fiscal_year`
 * undefined when none of the three does. Orders and bills come back as they are.
 */
export function withFiscalYear(item: DoneItem): DoneItem {
  if (item.kind !== 'move') return item;
  const fiscal_year = yearsAround(item.at).find((year) => {
    const plan = planOf(item.mcId, year);
    return plan && movesOf(item.mcId, plan.qzid).some(({ qzid }) => qzid === item.id);
  });
  return { ...item, fiscal_year };
}

async function linesIn(mcId: number, person: string): Promise<DoneItem[]> {
  const timeZone = zoneOf(mcId);
  // The company's zone decides which day it is: 22:30 UTC on 30 June is already 1 July in Malta.
  const today = dayOf(nowIso(), timeZone);
  const isToday = (at: string | null | undefined): at is string => Boolean(at) && dayOf(at ?? '', timeZone) === today;
  const day: Day = { mcId, person, timeZone, isToday };
  const data = await recordDataOf(mcId);
  const moves = yearsAround(today).flatMap((fiscalYear) => {
    const plan = planOf(mcId, fiscalYear);
    return plan ? movesOf(mcId, plan.qzid).flatMap((move) => moveLines(data, plan, move, day)) : [];
  });
  // The journal keeps one list for all companies, so the bills are narrowed to this one, and to
  // today, since older ones stay in it.
  const bills = journalOf(person).filter((item) => item.mcId === mcId && isToday(item.at));
  return [...data.orders.flatMap((order) => orderLines(data, order, day)), ...moves, ...bills];
}

/**
 * Without a person there is nothing to tell. The companies are read side by side, and if one read
 * fails the whole call fails.
 */
export async function doneToday(mcIds: readonly number[], person: string | null): Promise<DoneItem[]> {
  if (!person) return [];
  const lines = await Promise.all(mcIds.map((mcId) => linesIn(mcId, bareUid(person))));
  // Merges the companies into one list by comparing `at` as text, which follows time only as long
  // as the stamps share one format.
  return lines.flat().sort((one, other) => compareText(one.at, other.at));
}
