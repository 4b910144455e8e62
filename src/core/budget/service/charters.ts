/** A year's charter weeks. The network service works them out; its last answer is kept for when it is out of reach. */
import { companyUidOf } from '#core/sharing/outbox';
import { bestEffort, jsonSetting } from '#core/store/settings';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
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
} from '#shared/values';
import { charters as readCharters } from '../network/client';
import { BUDGET_CODES } from '../network/refusals';

const USUAL_COMMISSION_BP = 1500;

function keptWeeks(primary: number, fiscalYear: number) {
  const key = `budget2:charters:${companyUidOf(primary) ?? `mc${primary}`}:${fiscalYear}`;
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

function cardOf({ period, apa, week, guest_day, refund }: JsonRecord) {
  return {
    period: flat(record(period)),
    apa: isRecord(apa) ? flat(apa) : null,
    week: isRecord(week) ? weekOf(week) : null,
    guest_day: recordOrNull(guest_day),
    refund: isRecord(refund) ? record({ kind: 'refund', on: null, bill: null, ...refund }) : null,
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
      refunds_minor: whole(year.refunds_minor),
      topups_minor: whole(year.topups_minor),
      projected_minor: whole(year.projected_minor),
      net_cost_minor: whole(year.net_cost_minor),
    },
    from: { kept_at: keptAt, offline: keptAt !== null },
  };
}

/** `error` is set when there are no weeks to show. */
export async function charters(
  primary: number,
  fiscalYear: number,
): Promise<ReturnType<typeof weeksOf> & { error?: string }> {
  const answer = await readCharters(primary, fiscalYear);
  if (answer.ok) {
    keptWeeks(primary, fiscalYear).set({ at: nowIso(), data: answer.data });
    return weeksOf(answer.data);
  }
  const kept = answer.code === BUDGET_CODES.off ? null : keptWeeks(primary, fiscalYear).get();
  if (kept) return weeksOf(kept.data, kept.at);
  const outOfReach = `The charter weeks are worked out on ${SERVICE_NAME} — they show once this Mac reaches it.`;
  return { ...weeksOf({}), error: answer.offline ? outOfReach : answer.error };
}
