/**
 * Reads the bodies of the budget's records. Null for one without the days or the money that it stands for: a single odd
 * line must not take the whole year's report away.
 */
import { asKind } from '#shared/company-kind';
import { isDay, pad2 } from '#shared/days';
import type { Reader } from '#shared/shapes';
import { each, exactOrNull, LARGEST, type Readers, tidy, timeOrNull, whole } from '#shared/tidy';
import {
  isRecord,
  type JsonRecord,
  list,
  record,
  recordOrNull,
  records,
  text,
  textOrNull,
  texts,
} from '#shared/values';
import { BudgetError, isCurve, isWholeIn } from '../engine/checks';
import { seasonsCheck } from '../engine/seasons';
import type {
  AllocBody,
  ApaBody,
  DatedItem,
  DriverComponent,
  LineBody,
  MoveBody,
  PeriodBody,
  PlanBody,
  ReserveBody,
  ReserveCall,
  Season,
  Stamp,
  VersionBody,
  VersionLine,
} from './records';

/**
 * Sees the values as they came, before any reader has tidied them, so it must cope with any type.
 */
type Test = (given: JsonRecord) => boolean;

/**
 * Negative amounts are accepted here, although `lineBody` raises an annual amount to zero.
 */
const isMoney = (value: unknown) => isWholeIn(value, -LARGEST, LARGEST);
const isYear = (value: unknown) => isWholeIn(value, 1, 9998);
/**
 * A list of eleven months, or one month that is not money, fails the whole list; nothing is
 * padded.
 */
const areMonths = (value: unknown) => list(value).length === 12 && list(value).every(isMoney);
const isText = (value: unknown) => typeof value === 'string';
/**
 * A bad curve is dropped by itself and does not cost the record.
 */
const curveOrNull = (value: unknown) => (isCurve(value) ? value : null);

/** A record that passes the test, or null. The fields of `always` are read even when absent. */
function only<Fields>(
  isSound: Test,
  whenGiven: Readers<NoInfer<Fields>>,
  always: Readers<NoInfer<Fields>> = {},
): Reader<Fields | null> {
  // The reader is built once, when `only` is called, and then serves each value.
  const read = tidy<Fields>(always, whenGiven);
  // `isRecord` must come first, since the tests take fields out of their argument and would throw
  // on null.
  return (value) => (isRecord(value) && isSound(value) ? read(value) : null);
}

/** The entries that pass the test; null without a list. */
function all<Entry>(isSound: Test, whenGiven: Readers<NoInfer<Entry>>): Reader<Entry[] | null> {
  const read = tidy<Entry>({}, whenGiven);
  // Unlike `only`, this loses just the entries that fail: of three with one bad, two remain. An
  // empty list stays an empty list, which differs from the null for no list.
  return (value) => (Array.isArray(value) ? records(value).filter(isSound).map(read) : null);
}

/** Who did something and when, with what else was said. */
function stamped<Fields extends Stamp>(whenGiven: Readers<NoInfer<Omit<Fields, keyof Stamp>>>): Reader<Fields | null> {
  const fields: Readers<Stamp> = { by: textOrNull, by_label: textOrNull };
  // Without a readable `at` the whole stamp is null, whatever else it holds. The cast is needed
  // because TypeScript cannot prove that the two spread sets of readers make up those of `Fields`.
  return only<Fields>(({ at }) => timeOrNull(at) !== null, { ...fields, ...whenGiven } as Readers<Fields>);
}

/**
 * Turns a check that throws into a yes or no, so that the readers can fall back to null.
 */
function areSeasons(value: unknown): value is Season[] {
  try {
    seasonsCheck(value);
    return true;
  } catch (error) {
    if (error instanceof BudgetError) return false;
    // Only a `BudgetError` means bad seasons. Other errors go on up, or a fault in the program
    // would look like a plan without seasons.
    throw error;
  }
}

/**
 * Only the format, the year and the start month can cost the plan; a bad field among those below
 * falls back by itself. The single `season` is given a made-up key and label, because
 * `seasonsCheck` judges whole seasons.
 */
export const readPlan = only<PlanBody>(
  ({ v, fiscal_year, start_month }) => v === 2 && isYear(fiscal_year) && isWholeIn(start_month, 1, 12),
  {
    currency: text,
    // An unknown kind is read as shore, and `lineRefusal` then turns down Planned and Operational
    // lines for it.
    kind: (value) => asKind(value) ?? 'shore',
    status: text as Reader<PlanBody['status']>,
    version: whole,
    approved_version: exactOrNull,
    phasing_bp: curveOrNull,
    season: only(({ from, to }) => areSeasons([{ key: 'season', label: 'Season', from, to }]), {}),
    // All or nothing: one bad season drops the list, where `all` would keep the others.
    seasons: (value) => (areSeasons(value) ? value : null),
    use: recordOrNull,
    profile: only(() => true, {
      loa_cm: exactOrNull,
      band: textOrNull,
      use: textOrNull,
      programme: textOrNull,
      hull: textOrNull,
      age: textOrNull,
      area: textOrNull,
      crew_on_paper: exactOrNull,
      hull_value_minor: exactOrNull,
      insured_value_minor: exactOrNull,
      pattern: textOrNull,
    }),
    proposed: stamped({ note: textOrNull }),
    proposed_first: stamped({ note: textOrNull }),
    changes_asked: stamped({ comment: text, line: textOrNull, target_total_minor: exactOrNull }),
    approved: stamped({ version: whole }),
    revision: stamped({ reason: textOrNull, applied_at: timeOrNull, opened_from: textOrNull }),
    calendar_copied: stamped({ periods: whole, from_fy: whole }),
    benchmark_set: textOrNull,
    set_total: stamped({ target_minor: whole, from_minor: whole, lines: texts }),
    total_set: stamped({ target_minor: whole, total_minor: whole }),
  },
);

const MONTH = /^\d{4}-(0[1-9]|1[0-2])$/;

/**
 * An item needs its month and its money; the day may be missing. A month such as 2026-13 drops the
 * item.
 */
const datedItems = all<DatedItem>(({ month, amount_minor }) => MONTH.test(text(month)) && isMoney(amount_minor), {
  day: exactOrNull,
  what: textOrNull,
});

/** A day that the month does not have would fail every chart of the year. */
function withRealDay(item: DatedItem): DatedItem {
  // The 30th of 2026-02 gives "2026-02-30", which is no day, so the item loses its day but keeps
  // its money in February. The change is made on a copy.
  return item.day == null || isDay(`${item.month}-${pad2(item.day)}`) ? item : { ...item, day: null };
}

/**
 * The fields in the test are those without which a line cannot be counted. `bucket` may be any
 * text, and `sortLines` puts an unknown one last. That the months add up to the annual amount is
 * not checked here.
 */
export const readLine = only<LineBody>(
  ({ plan, fiscal_year, bucket, annual_minor, monthly_minor }) =>
    isText(plan) && isYear(fiscal_year) && isText(bucket) && isMoney(annual_minor) && areMonths(monthly_minor),
  {
    head: textOrNull,
    name: text,
    category: textOrNull,
    parent: textOrNull,
    dept: textOrNull,
    order: exactOrNull,
    // The days are mended after the filter, when each item's month is known to be well formed.
    // Without a list the result is null.
    dated: (value) => datedItems(value)?.map(withRealDay) ?? null,
    driver: only(({ components }) => Array.isArray(components), {
      components: each(
        tidy<DriverComponent>(
          { qty: whole, rate_minor: whole },
          {
            key: text,
            sub: textOrNull,
            unit: textOrNull,
            // A given factor that cannot be read exactly becomes 1000, one whole in thousandths,
            // where null would leave the component without a number.
            factor_milli: (value) => exactOrNull(value) ?? 1000,
            rate_min_minor: whole,
            rate_max_minor: whole,
          },
        ),
      ),
    }),
    pct: only(({ bp }) => isMoney(bp), { heads: texts }),
    match: only(() => true, { counterparties: texts, categories: texts, keywords: texts }),
    source: textOrNull,
    market: only(({ min_minor, typ_minor, max_minor }) => [min_minor, typ_minor, max_minor].every(isMoney), {
      set: text,
      cell: text,
      tag: text,
    }),
    note: textOrNull,
    variance_note: only(({ at }) => timeOrNull(at) !== null, { text, by: text }),
    phasing_bp: curveOrNull,
    // Months are counted from 0, so 11 is the last: [0, 11, 12] is read as [0, 11]. Bad entries
    // are dropped one by one.
    pinned_months: (value) => (Array.isArray(value) ? value.filter((month) => isWholeIn(month, 0, 11)) : null),
    shape: only(() => true, { from: text, class: textOrNull, base_bp: exactOrNull, kinds: texts, of: texts }),
    set_total: only(({ at }) => timeOrNull(at) !== null, { target_minor: whole, before_minor: whole }),
  },
);

/**
 * The totals and the lines are in the third argument, so they are read even when absent. A record
 * with no more than a plan and a version still passes, and version 0 is accepted.
 */
export const readVersion = only<VersionBody>(
  ({ plan, version }) => isText(plan) && isWholeIn(version, 0, LARGEST),
  { approved: stamped({}), told: only(({ at }) => timeOrNull(at) !== null, {}), reason: textOrNull },
  {
    total_minor: whole,
    planned_minor: whole,
    operational_minor: whole,
    reserve_minor: whole,
    lines: each(
      tidy<VersionLine>(
        { line: text, annual_minor: whole, monthly_minor: (months) => list(months).map(whole) },
        { head: textOrNull, bucket: text as Reader<VersionLine['bucket']> },
      ),
    ),
  },
);

/**
 * `asked` is tested for its time first, and that is what lets the cast below drop the null that
 * `stamped` may give. Loosening the test would let a null through where `MoveBody` promises a
 * stamp.
 */
export const readMove = only<MoveBody>(
  ({ plan, asked }) => isText(plan) && timeOrNull(record(asked).at) !== null,
  {
    asked: stamped<MoveBody['asked']>({ role: textOrNull }) as Reader<MoveBody['asked']>,
    captain_limit_minor: exactOrNull,
    decided: stamped({ note: textOrNull, received_at: timeOrNull }),
    order: textOrNull,
  },
  {
    state: text as Reader<MoveBody['state']>,
    from: text,
    to: text,
    amount_minor: whole,
    reason: textOrNull,
    rule: text,
  },
);

/**
 * Days are written year first with padded numbers, so comparing them as text puts them in date
 * order. A period may start and end on the same day; one that ends before it starts is null.
 */
export const readPeriod = only<PeriodBody>(
  ({ starts_on, ends_on }) => isDay(starts_on) && isDay(ends_on) && starts_on <= ends_on,
  {
    kind: text,
    status: textOrNull,
    name: textOrNull,
    guests: exactOrNull,
    crew: exactOrNull,
    fee_minor: exactOrNull,
    currency: textOrNull,
    charter: only(() => true, {
      fee_minor: exactOrNull,
      currency: textOrNull,
      commission_bp: exactOrNull,
      terms: textOrNull,
      crew_food: only(() => true, { rate_minor: exactOrNull }),
      allowance_bp: exactOrNull,
    }),
    copied: stamped({ from_fy: whole }),
    copied_from: only(({ starts_on }) => isDay(starts_on), {}),
  },
);

/**
 * A receipt without `on` is kept, but one whose `on` is given and is no day is dropped along with
 * its amount.
 */
const receipts = all<{ on?: string; minor: number }>(
  ({ on, minor }) => isMoney(minor) && (on === undefined || isDay(on)),
  {},
);

/**
 * Only the period is required. A bad receipt is left out of its list and does not cost the record.
 */
export const readApa = only<ApaBody>(({ period }) => isText(period), {
  state: textOrNull,
  currency: textOrNull,
  received: receipts,
  topups: receipts,
});

export const readReserve = only<ReserveBody>(({ target_annual_minor }) => isMoney(target_annual_minor), {
  basis: only(({ bp }) => isMoney(bp), {}),
  monthly_minor: whole,
  account: textOrNull,
  opening_minor: exactOrNull,
  // An unreadable opening day becomes null, and the reserve and its opening amount remain.
  opening_on: (value) => (isDay(value) ? value : null),
  calls: all<ReserveCall>(({ from, to, estimate_minor }) => isDay(from) && isDay(to) && isMoney(estimate_minor), {
    what: text,
    maint: textOrNull,
  }),
});

/**
 * Only `target` can fail the record. Parts without a sound amount are dropped one by one, so those
 * that remain need not add up to `amount_minor`.
 */
export const readAlloc = only<AllocBody>(({ target }) => isText(target), {
  currency: text,
  amount_minor: whole,
  by: textOrNull,
  rule: textOrNull,
  parts: all(({ amount_minor }) => isMoney(amount_minor), { line: textOrNull, head: textOrNull, period: textOrNull }),
});
