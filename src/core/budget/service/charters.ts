/** A year's charter weeks. The network service works them out; its last answer is kept for when it is out of reach. */
import { companyUidOf } from '#core/store/managed-clients';
import { bestEffort, jsonSetting } from '#core/store/settings';
import { SERVICE_NAME } from '#shared/addresses';
import { USUAL_COMMISSION_BP } from '#shared/budget/rules/advance-and-stock';
import { nowIso } from '#shared/clock';
import { sumBy } from '#shared/collections';
import {
  integerOrNull,
  isRecord,
  type JsonRecord,
  oneOf,
  record,
  recordOrNull,
  records,
  text,
  textOrNull,
  trimmedOrNull,
} from '#shared/values';
import { mayReadBudget } from '../access';
import { charters as readCharters } from '../network/client';
import { BUDGET_CODES } from '../network/refusals';
import { runningYear } from '../running-year';
import { apaOf, periodsOf, yearsOf } from '../store';

/** Whoever only orders for the charters is answered less than those who read the budget, and has a copy apart. */
function keptWeeks(primary: number, fiscalYear: number) {
  const company = companyUidOf(primary) ?? `mc${primary}`;
  const key = `budget2:charters:${company}:${fiscalYear}${mayReadBudget(primary) ? '' : ':advances'}`;
  return bestEffort(
    jsonSetting(key, (stored) => {
      const { at, data } = record(stored);
      return typeof at === 'string' && isRecord(data) ? { at, data } : null;
    }),
  );
}

function whole(value: unknown): number {
  return integerOrNull(value) ?? 0;
}

/** A row's body with the row's id beside its fields. */
function flat(row: JsonRecord): JsonRecord {
  return isRecord(row.body) ? { ...row.body, qzid: row.qzid } : row;
}

function costOf(cost: JsonRecord) {
  return {
    line: textOrNull(cost.line),
    head: textOrNull(cost.head),
    line_name: textOrNull(cost.line_name),
    amount_minor: whole(cost.amount_minor ?? cost.minor),
    what: text(cost.what),
    on: textOrNull(cost.on),
    target: textOrNull(cost.target),
    how: oneOf(cost.how, ['in_period']) ?? ('tagged' as const),
  };
}

function weekOf(week: JsonRecord) {
  return {
    fee_minor: whole(week.fee_minor),
    commission_minor: whole(week.commission_minor),
    commission_bp: whole(week.commission_bp) || USUAL_COMMISSION_BP,
    costs_minor: whole(week.costs_minor),
    result_minor: whole(week.result_minor),
    owner_cost_bp: whole(week.owner_cost_bp),
    in_usual: week.in_usual === true,
    usual: recordOrNull(week.usual),
    usual_side: oneOf(week.usual_side, ['below', 'inside', 'above']),
    usual_words: textOrNull(week.usual_words),
    costs: records(week.costs).map(costOf),
  };
}

function periodOf(period: JsonRecord) {
  const row = flat(period);
  const { broker, crew_food, ...terms } = record(row.charter);
  return {
    ...row,
    qzid: text(row.qzid),
    ref: textOrNull(row.ref),
    status: text(row.status),
    name: trimmedOrNull(row.name),
    starts_on: text(row.starts_on).slice(0, 10),
    ends_on: text(row.ends_on).slice(0, 10),
    guests: integerOrNull(row.guests),
    crew: integerOrNull(row.crew),
    charter: {
      ...terms,
      fee_minor: integerOrNull(terms.fee_minor ?? row.fee_minor),
      /** In which the fee was agreed; null for the plan's. */
      currency: trimmedOrNull(terms.currency ?? row.currency),
      terms: trimmedOrNull(terms.terms),
      broker: { name: trimmedOrNull(record(broker).name) },
      /** Null while nobody has said whose the crew's food is. */
      crew_food: isRecord(crew_food) ? { charged: crew_food.charged === true } : null,
    },
    source: { charter_no: trimmedOrNull(record(row.source).charter_no) },
  };
}

function advanceOf(apa: JsonRecord) {
  const row = flat(apa);
  const sumOf = (receipts: unknown) => sumBy(records(receipts), ({ minor }) => whole(minor));
  return {
    ...row,
    state: text(row.state),
    currency: trimmedOrNull(row.currency) ?? 'EUR',
    received_minor: integerOrNull(row.received_minor) ?? sumOf(row.received),
    topups_minor: integerOrNull(row.topups_minor) ?? sumOf(row.topups),
    refund: recordOrNull(row.refund),
    /** What a second statement gave back of the money that the first one held. */
    second_refund_minor:
      row.state === 'closed' ? sumBy(records(row.true_ups), ({ refund_minor }) => whole(refund_minor)) : 0,
  };
}

function refundOf(refund: JsonRecord) {
  const topup = record(refund.topup);
  return {
    kind: oneOf(refund.kind, ['top_up']) ?? ('refund' as const),
    minor: whole(refund.minor),
    state: text(refund.state),
    on: textOrNull(refund.on),
    matched_on: textOrNull(refund.matched_on),
    bill: textOrNull(refund.bill),
    /** The invoice that asked for the top-up. */
    topup: { number: textOrNull(topup.number), reference: textOrNull(topup.reference), on: textOrNull(topup.on) },
  };
}

/** Food and bar for one guest and one day. */
function guestDayOf({ minor, state, guest_days, rate_minor }: JsonRecord) {
  return { minor: whole(minor), state: text(state), guest_days: whole(guest_days), rate_minor: whole(rate_minor) };
}

export type CharterCard = ReturnType<typeof cardOf>;

function cardOf({ period, apa, week, guest_day, refund }: JsonRecord) {
  return {
    period: periodOf(record(period)),
    apa: isRecord(apa) ? advanceOf(apa) : null,
    week: isRecord(week) ? weekOf(week) : null,
    guest_day: isRecord(guest_day) ? guestDayOf(guest_day) : null,
    refund: isRecord(refund) ? refundOf(refund) : null,
  };
}

function incomeOf(figures: JsonRecord) {
  return {
    fees_minor: whole(figures.fees_minor),
    commission_minor: whole(figures.commission_minor),
    net_income_minor: whole(figures.net_income_minor),
  };
}

function weeksOf(data: JsonRecord, keptAt: string | null = null) {
  const year = record(data.year);
  const closed = record(year.closed);
  return {
    charters: records(data.charters).map(cardOf),
    year: {
      ...incomeOf(year),
      closed: { count: whole(closed.count), ...incomeOf(closed) },
      projected_minor: whole(year.projected_minor),
      net_cost_minor: whole(year.net_cost_minor),
    },
    from: { kept_at: keptAt, offline: keptAt !== null },
  };
}

/** As this Mac knows them, without the figures that the service works out. */
function knownCharters(primary: number, fiscalYear: number, areCancelled: boolean) {
  const advances = apaOf(primary);
  return periodsOf(primary)
    .filter(({ body }) => body.kind === 'charter' && (body.status === 'cancelled') === areCancelled)
    .filter(({ body }) => runningYear(primary, body.starts_on) === fiscalYear)
    .map((period) => {
      const apa = advances.find(({ body }) => body.period === period.qzid) ?? null;
      return { period, apa, refund: record(apa?.body).refund };
    });
}

/** The booked charters of a year without a plan, for which the service works nothing out. */
function unplannedWeeks(primary: number, fiscalYear: number): JsonRecord {
  return yearsOf(primary).includes(fiscalYear) ? {} : { charters: knownCharters(primary, fiscalYear, false) };
}

/** The service lists no cancelled charter, though the charterer may have paid the advance before. */
function cancelledWithMoney(primary: number, fiscalYear: number): CharterCard[] {
  const cancelled = knownCharters(primary, fiscalYear, true).map(cardOf);
  return cancelled.filter(({ apa }) => apa && apa.received_minor > 0 && apa.state !== 'closed');
}

/** `error` is set when the year's money could not be read. Only a year without a plan may have charters all the same. */
export type CharterYear = ReturnType<typeof weeksOf> & { error?: string; cancelled?: CharterCard[] };

export async function charters(primary: number, fiscalYear: number): Promise<CharterYear> {
  return { ...(await bookedCharters(primary, fiscalYear)), cancelled: cancelledWithMoney(primary, fiscalYear) };
}

async function bookedCharters(primary: number, fiscalYear: number): Promise<CharterYear> {
  const answer = await readCharters(primary, fiscalYear);
  if (answer.ok) {
    keptWeeks(primary, fiscalYear).set({ at: nowIso(), data: answer.data });
    return weeksOf(answer.data);
  }
  const kept = answer.code === BUDGET_CODES.off ? null : keptWeeks(primary, fiscalYear).get();
  if (kept) return weeksOf(kept.data, kept.at);
  const outOfReach = `The charter weeks are worked out on ${SERVICE_NAME} — they show once this Mac reaches it.`;
  const held = answer.code === BUDGET_CODES.off ? {} : unplannedWeeks(primary, fiscalYear);
  return { ...weeksOf(held), error: answer.offline ? outOfReach : answer.error };
}
