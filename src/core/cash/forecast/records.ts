/** Reads the service's forecast and funding requests. An unreadable member of a list is dropped by itself. */
import {
  type BasisPeriod,
  type BreakdownRow,
  CASH_ZOOMS,
  CASHCALL_STATES,
  type CashAnswer,
  type CashCall,
  type CashItem,
  type CashPeriod,
  type CashSeries,
  type CashTopUp,
  CONFIDENCES,
  type ExcludedItem,
  type NextYearBasis,
  type OperatingNow,
  type TopUpCovers,
  type TopUpWorking,
} from '#shared/cash/forecast';
import { CADENCES, CASH_DEFAULTS, type CashRules } from '#shared/company/rules';
import { dayParts, isDay } from '#shared/days';
import { flag, listOf, type Reader, type Shape, shaped, shapedOrNull } from '#shared/shapes';
import { timeOrNull } from '#shared/tidy';
import { integerOrNull, isPresent, list, oneOf, record, textOrNull, texts } from '#shared/values';

/**
 * Rejects a text that is not plain digits before it is converted: `12.5`, `1e3` and the empty text
 * give null. Digit texts such as `-40` pass on, as does the amount that `cancelQueued` cuts out of
 * an id.
 */
function wholeOrNull(value: unknown): number | null {
  return typeof value === 'string' && !/^-?\d+$/.test(value) ? null : integerOrNull(value);
}

/** A time reads as its day. */
function day(value: unknown): string | null {
  // Cuts before checking: `2025-03-14T09:30:00Z` becomes `2025-03-14`. The day is taken as
  // written, without conversion to another time zone.
  const start = textOrNull(value)?.slice(0, 10);
  return isDay(start) ? start : null;
}

/**
 * An empty text counts as missing here, so the fallbacks given through `or` and `??` apply to it
 * too.
 */
function filled(value: unknown): string | null {
  return textOrNull(value) || null;
}

/**
 * Falls back only when the reader gives null. A 0 or false that was really read is kept.
 */
function or<Value>(read: Reader<Value | null>, fallback: Value): Reader<Value> {
  return (value) => read(value) ?? fallback;
}

function choice<const Choice>(choices: readonly Choice[]): Reader<Choice | null> {
  return (value) => oneOf(value, choices);
}

/**
 * Unreadable members are left out rather than kept as null, so positions in the result may differ
 * from those in the service's list.
 */
function each<Item>(read: Reader<Item | null>): Reader<Item[]> {
  return (value) => list(value).map(read).filter(isPresent);
}

/** A record that is null unless each of its `needed` fields can be read. */
function needing<Fields, Needed extends keyof Fields>(
  needed: { [Name in Needed]: Reader<Fields[Name] | null> },
  rest: Shape<Omit<Fields, Needed>>,
): Reader<Fields | null> {
  // Needed and optional fields are read in one pass. The cast is there because the compiler cannot
  // see that the two halves together make up `Fields`.
  const read = shaped<Fields>({ ...needed, ...rest } as Shape<Fields>);
  const names = Object.keys(needed) as Needed[];
  return (value) => {
    const fields = read(value);
    // Compares with null and not for truth, so an amount of 0 is accepted. A needed field must
    // therefore use a reader that can give null: with `whole`, a missing amount would read as 0
    // and the record would never be refused.
    return names.every((name) => fields[name] !== null) ? fields : null;
  };
}

/**
 * For sums where missing and zero mean the same. Where they differ, as with `floor_minor`,
 * `wholeOrNull` is used, so that no floor stays distinct from a floor of 0.
 */
const whole = or(wholeOrNull, 0);
const words = or(filled, '');
const currency = or(filled, 'EUR');
const confidence = choice(CONFIDENCES);
const cadence = or(choice(CADENCES), 'monthly');
const zoom = or(choice(CASH_ZOOMS), 'week');

const SPAN = { starts: day, ends: day };
const FLOWS = { in_firm_minor: whole, in_option_minor: whole, out_firm_minor: whole, out_plan_minor: whole };
const STAMP = { at: timeOrNull, by: filled, name: filled };

const basisPeriod = needing<BasisPeriod, 'starts' | 'ends'>(SPAN, FLOWS);

/**
 * An item without a day or an amount is dropped from its period, since it can be neither placed
 * nor counted. An unknown class is missing only as a text: any filled text is kept, and `plan`
 * stands in for an empty one.
 */
const item = needing<CashItem, 'on' | 'minor'>(
  { on: day, minor: wholeOrNull },
  { class: or(filled, 'plan'), group: or(filled, 'other'), what: words, line: filled, head: filled, target: filled },
);

/**
 * `label` and `isoWeek` are left out because `period` adds them: one falls back on another field,
 * the other has a different name in the service's answer.
 */
const periodFields = needing<Omit<CashPeriod, 'label' | 'isoWeek'>, 'starts' | 'ends'>(SPAN, {
  ...FLOWS,
  week: wholeOrNull,
  today: flag,
  balance_minor: whole,
  balance_cautious_minor: whole,
  topup_in_minor: whole,
  balance_with_topups_minor: whole,
  below_floor: flag,
  items: each(item),
});

/**
 * A period without both days is null and falls out of the list. One without a label shows its
 * first day instead, for example `2025-03-10`.
 */
function period(value: unknown): CashPeriod | null {
  const fields = periodFields(value);
  const { label, iso_week } = record(value);
  return fields && { ...fields, label: filled(label) ?? fields.starts, isoWeek: filled(iso_week) };
}

const covers = needing<TopUpCovers, 'first' | 'last' | 'from' | 'to'>(
  { first: wholeOrNull, last: wholeOrNull, from: day, to: day },
  { unit: zoom },
);

/**
 * An unknown class stays null here and does not become `plan`, so the row does not claim a class
 * the service did not give.
 */
const breakdownRow = needing<BreakdownRow, 'what' | 'minor'>(
  { what: filled, minor: wholeOrNull },
  { class: choice(['firm', 'plan']), on: day, names: texts },
);

/** Why a top-up is what it is; its request carries the same. */
const GROUNDS = {
  why: texts,
  breakdown: each(breakdownRow),
  working: shapedOrNull<TopUpWorking>({
    before_on: day,
    balance_before_minor: wholeOrNull,
    money_out_minor: wholeOrNull,
    money_in_minor: wholeOrNull,
    lowest_minor: wholeOrNull,
    lowest_on: day,
    needed_minor: wholeOrNull,
    floor_minor: wholeOrNull,
    opening_minor: wholeOrNull,
    cautious_minor: wholeOrNull,
    as_of: day,
  }),
  next_year: needing<NextYearBasis, 'fiscal_year'>(
    { fiscal_year: wholeOrNull },
    {
      status: or(choice(['approved', 'previous', 'proposed']), 'proposed'),
      // Keeps only texts shaped like `2025-03`; `2025-3` and `2025-03-01` are dropped one by one,
      // and the rest of the basis stays.
      months: (value) => texts(value).filter((month) => /^\d{4}-\d{2}$/.test(month)),
    },
  ),
};

/**
 * `covers` is itself a `needing` record, so a top-up whose weeks or days cannot be read is refused
 * whole. That is why `parseTopUp` may use `covers.first` without a check.
 */
const topUpFields = needing<Omit<CashTopUp, 'period' | 'ask_by'>, 'due_on' | 'amount_minor' | 'covers'>(
  { due_on: day, amount_minor: wholeOrNull, covers },
  {
    ...GROUNDS,
    ask_today: flag,
    cautious_amount_minor: wholeOrNull,
    confidence: or(confidence, 'medium'),
    firm_bp: wholeOrNull,
    confidence_base: confidence,
    stale: flag,
    as_of: day,
  },
);

/**
 * Fills the two fields whose fallback lies in another field. A top-up covering periods 4 to 7
 * without a `period` of its own gets 4, and one without `ask_by` is to be asked for on its due
 * day.
 */
export function parseTopUp(value: unknown): CashTopUp | null {
  const fields = topUpFields(value);
  const given = record(value);
  if (!fields) return null;
  return {
    ...fields,
    period: wholeOrNull(given.period) ?? fields.covers.first,
    ask_by: day(given.ask_by) ?? fields.due_on,
  };
}

/**
 * Laxer than `parseTopUp`: only the due day is required. A missing amount or period reads as 0 and
 * does not drop the entry.
 */
function cautiousTopUp(value: unknown): CashAnswer['cautious_topups'][number] | null {
  const given = record(value);
  const due_on = day(given.due_on);
  if (!due_on) return null;
  return {
    due_on,
    period: whole(given.period),
    ask_by: day(given.ask_by) ?? due_on,
    amount_minor: whole(given.amount_minor),
  };
}

/**
 * Also reads requests made on this Mac: `shownAsCall` and `cancelQueued` pass their drafts through
 * it, so a change to the needed fields affects them too. `covers` may be null here, unlike in a
 * top-up. An unknown state reads as `drafted`, so the `sent` stamp has to be checked as well
 * before a request is taken for a mere draft.
 */
export const parseCashCall = needing<Omit<CashCall, 'queued' | 'unnamed'>, 'id' | 'amount_minor' | 'due_on'>(
  { id: filled, amount_minor: wholeOrNull, due_on: day },
  {
    ...GROUNDS,
    state: or(choice(CASHCALL_STATES), 'drafted'),
    rev: or(wholeOrNull, 1),
    currency,
    ask_by: day,
    received_minor: whole,
    left_minor: whole,
    received: each(
      needing<CashCall['received'][number], 'minor' | 'on'>({ minor: wholeOrNull, on: day }, { txn: filled }),
    ),
    reference: filled,
    request: filled,
    number: filled,
    pdf: needing<NonNullable<CashCall['pdf']>, 'doc'>({ doc: filled }, { name: filled, sha256: filled, draft: flag }),
    to: shapedOrNull({ tolvik_uid: filled, email: filled, name: filled, linked: flag }),
    covers,
    confidence,
    floor_minor: wholeOrNull,
    low_minor: wholeOrNull,
    forecast_sha: filled,
    drafted: shapedOrNull(STAMP),
    sent: shapedOrNull(STAMP),
    cancelled: shapedOrNull({ ...STAMP, reason: filled, received_minor: whole, left_minor: whole }),
    account: filled,
    pay: shapedOrNull({ url: filled, payer: filled, paid_at: timeOrNull, paid_from: filled, declined: flag }),
  },
);

export const parseCashCalls: Reader<CashCall[]> = each(parseCashCall);

/**
 * Unreadable amounts in the two lists become 0, while an unreadable floor stays null.
 */
export const parseSeries = shapedOrNull<CashSeries>({
  labels: texts,
  starts: texts,
  without_minor: listOf(whole),
  with_minor: listOf(whole),
  floor_minor: wholeOrNull,
});

/**
 * An account without a `ref` cannot be told from others and is null. One without a name is shown
 * by its `ref`.
 */
function namedAccount(value: unknown): { ref: string; name: string } | null {
  const given = record(value);
  const ref = filled(given.ref);
  return ref ? { ref, name: filled(given.name) ?? ref } : null;
}

/**
 * The reader is built once for the shape and reused for each account. Its fields are spread last,
 * so a shape that had its own `ref` or `name` would replace those checked by `namedAccount`.
 */
function accountWith<Fields>(shape: Shape<Fields>): Reader<({ ref: string; name: string } & Fields) | null> {
  const read = shaped(shape);
  return (value) => {
    const account = namedAccount(value);
    return account && { ...account, ...read(value) };
  };
}

/**
 * A movement needs its time, its amount and the balance after it; without one of them it is left
 * out of the list.
 */
const movement = needing<OperatingNow['movements'][number], 'at' | 'amount_minor' | 'balance_after_minor'>(
  { at: timeOrNull, amount_minor: wholeOrNull, balance_after_minor: wholeOrNull },
  { what: words, ref: filled, kind: or(choice(['bill', 'txn']), 'txn'), object: filled },
);

const excludedItem = needing<ExcludedItem, 'minor'>(
  { minor: wholeOrNull },
  { head: filled, name: words, words, why: words, days: each(day) },
);

/**
 * Only the day and the fingerprint decide whether there is an answer at all; everything else has a
 * fallback or may be null. The fingerprint is required because `draftBody` sends it along as
 * `forecast_sha`. The three omitted fields depend on others and are filled in by
 * `parseCashAnswer`.
 */
const answerFields = needing<Omit<CashAnswer, 'fiscal_year' | 'window' | 'periods'>, 'as_of' | 'inputs_sha'>(
  { as_of: day, inputs_sha: filled },
  {
    as_of_at: timeOrNull,
    time_zone: or(filled, 'UTC'),
    currency,
    by: zoom,
    cadence,
    rules: shaped<CashRules>({
      floor_minor: wholeOrNull,
      cadence,
      lead_days: or(wholeOrNull, CASH_DEFAULTS.lead_days),
      terms_days: or(wholeOrNull, CASH_DEFAULTS.terms_days),
      apa_accounts: texts,
      apa_in_operating: flag,
      charter_income: or(choice(['operating', 'elsewhere']), 'operating'),
    }),
    opening: shaped({
      minor: whole,
      accounts: each(accountWith({ minor: whole, currency, at: timeOrNull, role: or(filled, 'operating') })),
      at: timeOrNull,
      stale: flag,
      operating: namedAccount,
      since_read_minor: whole,
    }),
    operating_now: accountWith({
      read: shaped({ minor: whole, at: timeOrNull }),
      movements: each(movement),
      balance_minor: whole,
      at: timeOrNull,
    }),
    floor_minor: wholeOrNull,
    needs_floor: flag,
    topups: each(parseTopUp),
    topups_unit: or(choice(['week', 'month']), 'week'),
    series: parseSeries,
    cautious_topups: each(cautiousTopUp),
    low_minor: wholeOrNull,
    first_below: wholeOrNull,
    total_minor: whole,
    basis_periods: each(basisPeriod),
    excluded: each(excludedItem),
    excluded_minor: whole,
    funded: shaped({
      received_minor: whole,
      asked_minor: whole,
      needed_minor: whole,
      projected_minor: whole,
      reserve_minor: whole,
      charter_net_minor: whole,
    }),
    requests: parseCashCalls,
    next_year: needing<NonNullable<CashAnswer['next_year']>, 'fiscal_year'>(
      { fiscal_year: wholeOrNull },
      { status: or(filled, 'proposed') },
    ),
  },
);

/** Null without its day, its fingerprint or a single period. */
export function parseCashAnswer(value: unknown): CashAnswer | null {
  const given = record(value);
  const fields = answerFields(given);
  // Taking the first period apart proves to the compiler that the list is not empty. It is the
  // first readable one, as `each` has already dropped the others.
  const [first, ...later] = each(period)(given.periods);
  if (!fields || !first) return null;
  // Limits for a window the service left out. They rely on the order in which the periods came:
  // with periods 2025-01-06 to 2025-01-12 and 2025-01-13 to 2025-01-19, the window runs from
  // 2025-01-06 to 2025-01-19. A single period gives both ends.
  const [start, end] = [or(day, first.starts), or(day, (later.at(-1) ?? first).ends)];
  return {
    ...fields,
    fiscal_year: wholeOrNull(given.fiscal_year) ?? dayParts(fields.as_of).year,
    window: shaped({ from: start, to: end, weeks_from: start, horizon_to: end })(given.window),
    periods: [first, ...later],
  };
}
