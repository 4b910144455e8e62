/** What the model is told of a company before it sees a question, so that most need no tool. */
import { isDeepStrictEqual } from 'node:util';
import { oldestBankAnswered } from '#core/bank/entity/answered';
import type { Steps } from '#core/base/steps';
import { mayRead } from '#core/identity/access';
import { inSlices } from '#core/ledger/slices';
import { scopeIds, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { STATION_SOURCE } from '#shared/categories';
import { getOrCreate, sum, unique } from '#shared/collections';
import { utcDay } from '#shared/days';
import { currencyDecimals } from '#shared/money';
import { OWN_MOVE_CATEGORIES } from '#shared/spending';
import { bankDay } from '#shared/stamps';
import { collapseSpaces, compareText } from '#shared/text';
import { isKeyOf, text } from '#shared/values';
import { type AskContext, bankNames, readPromptly, rowsByKeys } from './records';
import { CURRENCY, OWN, UNCLASSIFIED, whereOf } from './records/filter';
import { countedParts } from './records/row';

export interface AskCoverage {
  lines: number;
  from: string | null;
  to: string | null;
  documents: number;
  /** The one with most lines first. */
  currencies: string[];
  banks: { name: string; lines: number }[];
  /** When the stalest bank last answered, unless that is today: nothing here tells what has moved since. */
  readUntil: string | null;
  has: { budget: boolean; payroll: boolean; vat: boolean };
}

/** The sums of the lines that share their `keys`. */
interface Sums<Keys extends unknown[]> {
  /**
   * The values stand in the order of the grouping's SQL keys, so callers read them by position.
   * cents covers both directions, and lines counts joined rows: a payment split over two
   * categories counts once in each.
   */
  keys: Keys;
  inCents: number;
  outCents: number;
  cents: number;
  lines: number;
  first: string | null;
  last: string | null;
}

const MAX_MONTHLY_ROWS = 900;
const MAX_UNCERTAIN_MERCHANTS = 20;
const TOP_PAID = 15;
const TOP_PAYING = 10;

/**
 * The empty key stands for a status that is null, which documentStatus turns into an empty string.
 */
const STATUS_WORDS = {
  '': 'not checked yet',
  complete: 'documented',
  partial: 'partly documented',
  missing: 'no document',
  unverified: 'document not checked yet',
  exempt_own_funds: 'not needed (own funds)',
  exempt_fee: 'not needed (bank fee)',
  not_required: 'not needed',
};

/** With a dinar's thousandths, as tenths. */
const LINE_CENTS = 'round(abs(coalesce(bt.amount, 0)) * 1000) / 10';
/** The keys are bound as one JSON list: there can be more of them than a statement takes values. */
const IS_AMONG = "bt.managed_client_id || ':' || bt.transfer_id IN (SELECT value FROM json_each(?))";
/** For `category_allocations` as `ca`. */
const OF_LINE = 'ca.managed_client_id = bt.managed_client_id AND ca.transfer_id = bt.transfer_id';
/** The parts of a split are in whole hundredths, and of the amount that the payment had then. */
const PART_CENTS = `ca.amount_cents * (${LINE_CENTS}) / (SELECT sum(ca.amount_cents) FROM category_allocations ca WHERE ${OF_LINE})`;
/**
 * These names are pasted into the SQL between single quotes, so a category name may not contain
 * one.
 */
const STAYED = OWN_MOVE_CATEGORIES.map((category) => `'${category}'`).join(', ');
/**
 * A blank field becomes null, which lets the coalesce around it go on to the next name.
 */
const nameIn = (field: string) => `nullif(trim(bt.data ->> '${field}'), '')`;

/**
 * keys, where, join and cents are SQL fragments over bt, pasted into the query as they are. Values
 * that come from data go through args.
 */
interface Grouping {
  keys: string[];
  where?: string;
  join?: string;
  cents?: string;
  /** For the placeholder in `where` or in `join`. */
  args?: string[];
}

/**
 * Null or empty means no date, and the other date then wins. Dates compare as text, which holds
 * for year-month-day: "2025-01-31" comes before "2025-02-01".
 */
function earlier(a: string | null, b: string | null): string | null {
  return a && b ? (a < b ? a : b) : a || b;
}

function later(a: string | null, b: string | null): string | null {
  return a && b ? (a > b ? a : b) : a || b;
}

/**
 * One group can turn up in several slices, so the figures of each slice are added to those already
 * held for its keys. The steps are passed on with yield*, so whoever runs the generator can pause
 * between them.
 */
function* sumsBy<Keys extends unknown[]>(mcId: number, grouping: Grouping): Steps<Sums<Keys>[]> {
  const { keys, where = 'true', join = '', cents = LINE_CENTS, args = [] } = grouping;
  const scope = whereOf(mcId, {});
  const all = new Map<string, Sums<Keys>>();
  const query = (lines: string) => `
    SELECT json_array(${keys.join(', ')}) AS keys, count(*) AS lines, min(bt.date) AS first, max(bt.date) AS last,
      total(${cents}) AS cents, total(iif(bt.direction = 'in', ${cents}, 0)) AS inCents,
      total(iif(bt.direction = 'out', ${cents}, 0)) AS outCents
    FROM ${lines} ${join} WHERE ${where} GROUP BY 1`;
  // Values are bound by position: the scope belongs to the lines, which stand before join and
  // where in the query. A placeholder in keys or cents would come earlier still and shift them
  // all.
  const condition = { sql: scope.sql, args: [...scope.args, ...args] };
  yield* inSlices<Omit<Sums<Keys>, 'keys'> & { keys: string }>(query, condition, (slice) => {
    // The JSON text of the keys identifies the group, since two arrays with equal content would be
    // different keys in a Map.
    const sums = getOrCreate(all, slice.keys, () => {
      return { keys: JSON.parse(slice.keys), inCents: 0, outCents: 0, cents: 0, lines: 0, first: null, last: null };
    });
    for (const figure of ['inCents', 'outCents', 'cents', 'lines'] as const) sums[figure] += slice[figure];
    sums.first = earlier(sums.first, slice.first);
    sums.last = later(sums.last, slice.last);
  });
  return [...all.values()];
}

function mostLinesFirst(a: { lines: number }, b: { lines: number }): number {
  return b.lines - a.lines;
}

/**
 * table and where go into the statement as SQL, so they must be fixed text from the code, as all
 * calls here pass.
 */
function countOf(mcId: number, table: string, where = 'true'): number {
  const scope = scopeSql(mcId);
  const count = sql<number>(`SELECT count(*) FROM ${table} WHERE ${scope.sql} AND ${where}`).pluck();
  return count.get(...scope.args) ?? 0;
}

/**
 * Payroll also reads as absent when the person may not read it, so the model is not told that it
 * exists.
 */
function onFile(mcId: number): AskCoverage['has'] {
  const holdsAny = (...tables: string[]) => tables.some((table) => countOf(mcId, table) > 0);
  // json_valid comes first because json_array_length raises an error on malformed JSON. A broken
  // plan counts as one without lines.
  const hasLines = "iif(json_valid(plan_json), json_array_length(plan_json, '$.lines'), 0) > 0";
  return {
    budget: countOf(mcId, 'budget_plans', hasLines) > 0 || holdsAny('budget_v2_lines'),
    payroll: mayRead(mcId, 'payroll.read') && holdsAny('payroll_contracts', 'payroll_runs'),
    vat: holdsAny('vat_profiles', 'vat_determinations'),
  };
}

function lastAnswerBefore(today: string, mcId: number): string | null {
  // An answer from today gives null, and so does a bank without a known day. With today at
  // 2025-05-05, a last answer on 2025-05-03 is returned.
  const day = bankDay(oldestBankAnswered(scopeIds(mcId), today));
  return day && day < today ? day : null;
}

export async function coverage(mcId: number): Promise<AskCoverage> {
  // Lines, dates, currencies and banks all come from this one grouping, so their counts agree with
  // each other.
  const sums = await readPromptly(sumsBy<[number, string]>(mcId, { keys: ['bt.managed_client_id', CURRENCY] }));
  // Works for both keys, as a company id is a number and a currency a string. With 120 lines for
  // [3, EUR], 5 for [3, USD] and 10 for [4, EUR], company 3 has 125 and EUR has 130.
  const linesOf = (key: number | string) => sum(sums.map(({ keys, lines }) => (keys.includes(key) ? lines : 0)));
  const names = bankNames(mcId);
  return {
    lines: sum(sums.map(({ lines }) => lines)),
    from: sums.map(({ first }) => first).reduce(earlier, null),
    to: sums.map(({ last }) => last).reduce(later, null),
    documents: countOf(mcId, 'parsed_invoices'),
    currencies: unique(sums.map(({ keys }) => keys[1])).sort((a, b) => linesOf(b) - linesOf(a)),
    banks: unique(sums.map(({ keys }) => keys[0]))
      .sort((a, b) => a - b)
      .map((id) => ({ name: names.get(id) ?? 'Bank', lines: linesOf(id) })),
    readUntil: lastAnswerBefore(utcDay(), mcId),
    has: onFile(mcId),
  };
}

/**
 * The order must match the keys in both queries of monthlyFacts, and tableRow writes the columns
 * in this order too.
 */
type MonthKeys = [month: string, category: string, currency: string];

/** The queries pass over the payments that came back, of which the banks may have kept a fee. */
function addFees(context: AskContext, sums: Sums<MonthKeys>[]): void {
  const charged = [...context.kept].flatMap(([key, fee]) => (fee > 0 ? key : []));
  // Own funds are skipped, as monthlyFacts sums them in a query of their own.
  for (const row of rowsByKeys(context, charged).filter(({ own }) => !own)) {
    for (const { category, cents } of countedParts(row, undefined)) {
      // The month is cut as in the SQL, "2025-05-05" to "2025-05", so that a fee finds the group
      // it belongs to.
      const keys: MonthKeys = [text(row.date).slice(0, 7), category, row.currency];
      const fee = { keys, inCents: 0, outCents: cents, cents, lines: 1, first: row.date, last: row.date };
      // Compared by content, because these arrays are separate objects and === would not match
      // them. Without a match, the fee starts a group of its own.
      const same = sums.find((each) => isDeepStrictEqual(each.keys, keys));
      if (!same) sums.push(fee);
      else for (const figure of ['outCents', 'cents', 'lines'] as const) same[figure] += fee[figure];
    }
  }
}

/**
 * The two queries do not overlap: the first leaves out own funds and payments that came back, the
 * second takes own funds alone. Fees are added before the sort, since they can change the order or
 * bring new groups.
 */
function* monthlyFacts(context: AskContext) {
  const { mcId, ownMoves, kept } = context;
  const month = 'substr(bt.date, 1, 7)';
  // A split payment gives a row for each part, scaled to the amount of today: parts of 600 and 200
  // on 10000 cents become 7500 and 2500. A category set by hand keeps the split only if it is that
  // of the largest part. With Food 700 and Fuel 300 but Fuel set by hand, the whole payment goes
  // to Fuel.
  const others = yield* sumsBy<MonthKeys>(mcId, {
    keys: [month, `coalesce(ca.category, nullif(bt.category, ''), '${UNCLASSIFIED}')`, CURRENCY],
    join: `LEFT JOIN category_allocations ca ON ${OF_LINE} AND (bt.category_source IS NOT 'manual' OR bt.category = (
      SELECT ca.category FROM category_allocations ca WHERE ${OF_LINE} ORDER BY ca.amount_cents DESC, ca.category LIMIT 1))`,
    where: `bt.date <> '' AND bt.category IS NOT '${OWN}' AND NOT ${IS_AMONG}`,
    cents: `coalesce(${PART_CENTS}, ${LINE_CENTS})`,
    args: [JSON.stringify([...ownMoves, ...kept.keys()])],
  });
  // No allocations are joined here, so each of these payments counts whole and once.
  const own = yield* sumsBy<MonthKeys>(mcId, {
    keys: [month, `'${OWN}'`, CURRENCY],
    where: `bt.date <> '' AND (bt.category = '${OWN}' OR ${IS_AMONG})`,
    args: [JSON.stringify([...ownMoves])],
  });
  addFees(context, others);
  // The newest month comes first because monthlyLines cuts the end of the list. Within a month the
  // largest sum leads, and the category's name settles ties.
  return [...others, ...own].sort(
    (a, b) => compareText(b.keys[0], a.keys[0]) || b.cents - a.cents || compareText(a.keys[1], b.keys[1]),
  );
}

/**
 * The partner's name is tried first, then the merchant, then the first 40 characters of the
 * narrative. The coalesce on the category matters: NULL NOT IN (...) is not true in SQL and would
 * drop each line without a category.
 */
function* topCounterparties({ mcId, ownMoves, kept }: AskContext) {
  const name = `coalesce(${nameIn('partnerName')}, ${nameIn('merchant')}, substr(${nameIn('narrative')}, 1, 40), '—')`;
  const all = yield* sumsBy<[direction: string, name: string, currency: string]>(mcId, {
    keys: ['bt.direction', name, CURRENCY],
    where: `coalesce(bt.category, '') NOT IN (${STAYED}) AND NOT ${IS_AMONG}`,
    args: [JSON.stringify([...ownMoves, ...kept.keys()])],
  });
  all.sort((a, b) => b.cents - a.cents);
  // filter keeps the order, so the list must be sorted before the cuts to 15 paid and 10 paying.
  const going = (direction: string) => all.filter(({ keys }) => keys[0] === direction);
  return [...going('out').slice(0, TOP_PAID), ...going('in').slice(0, TOP_PAYING)];
}

/**
 * Only payments going out are counted. A status without words of its own is shown as stored.
 */
function* documentStatus(mcId: number): Steps<string[]> {
  const grouping = { keys: ["coalesce(bt.compliance_status, '')"], where: "bt.direction = 'out'" };
  return (yield* sumsBy<[string]>(mcId, grouping))
    .sort(mostLinesFirst)
    .map(({ keys: [status], lines }) => `${isKeyOf(status, STATUS_WORDS) ? STATUS_WORDS[status] : status} ${lines}`);
}

/**
 * The merchant comes before the partner here, the other way round from topCounterparties. Sorting
 * precedes the cut, so the 20 with most lines remain.
 */
function* uncertainMerchants(mcId: number): Steps<string[]> {
  const name = `coalesce(${nameIn('merchant')}, ${nameIn('partnerName')}, '—')`;
  return (yield* sumsBy<[string]>(mcId, { keys: [name], where: `bt.category_source = '${STATION_SOURCE}'` }))
    .sort(mostLinesFirst)
    .slice(0, MAX_UNCERTAIN_MERCHANTS)
    .map(({ keys, lines }) => `${cell(keys[0])} (${lines})`);
}

/** Payers write their own names. With a line break or a bar in one, they could write whole rows. */
function cell(value: string | number | null): string {
  return collapseSpaces(String(value ?? '')).replaceAll('|', '/');
}

function tableRow(...cells: (string | number | null)[]): string {
  // Each value passes through cell, so a null leaves an empty column and the number of columns
  // stays the same in each row.
  return cells.map(cell).join('|');
}

/**
 * Cents can carry a tenth. An amount of 12.345 is held as 1234.5 and is written as "12.345" in a
 * currency with three decimals, or "12.35" or "12.34" with two, as toFixed rounds.
 */
function money(cents: number, currency: string): string {
  return (cents / 100).toFixed(currencyDecimals(currency));
}

/**
 * The banks are listed only when there are several, and the warning about later payments appears
 * only when readUntil holds a day.
 */
function coverageLines({ lines, from, to, documents, currencies, banks, readUntil, has }: AskCoverage): string[] {
  const yesOrNo = (holds: boolean) => (holds ? 'yes' : 'no');
  const span = `${from ?? '—'} to ${to ?? '—'}`;
  return [
    `COVERAGE: ${lines} bank lines, ${span}; ${documents} documents; currencies ${cell(currencies.join(', ')) || '—'}`,
    ...(banks.length > 1 ? [`BANKS: ${banks.map((bank) => `${bank.name} ${bank.lines} lines`).join(' · ')}`] : []),
    ...(readUntil
      ? [`BANK LAST READ: ${readUntil} — later payments are missing here; say so when the question is about them`]
      : []),
    `ALSO ON FILE: budget ${yesOrNo(has.budget)} · payroll ${yesOrNo(has.payroll)} · VAT ${yesOrNo(has.vat)}`,
  ];
}

function* monthlyLines(context: AskContext): Steps<string[]> {
  const facts = yield* monthlyFacts(context);
  const written = facts.slice(0, MAX_MONTHLY_ROWS);
  // With 950 groups, 900 are written and the closing line reports 50. Without any groups nothing
  // is left out, and that line does not appear.
  const leftOut = facts.length - written.length;
  const older = `… ${leftOut} older rows not listed — use the aggregate tool for months before ${written.at(-1)?.keys[0]}.`;
  return [
    `MONTHLY TOTALS — month|category|currency|in|out|lines (payments split by their invoice lines; "${OWN}" = own funds, never spend or income; "${UNCLASSIFIED}" = not classified yet)`,
    ...written.map(({ keys, inCents, outCents, lines }) =>
      tableRow(...keys, money(inCents, keys[2]), money(outCents, keys[2]), lines),
    ),
    ...(leftOut > 0 ? [older] : []),
  ];
}

/**
 * covered comes from the caller, while the other sections are summed here one after another,
 * before the text is put together. An empty list of statuses shows a dash, but the line on
 * uncertain categories disappears when there are none, so the model is not warned about nothing.
 */
export function* factsBlock(context: AskContext, company: string, today: string, covered: AskCoverage): Steps<string> {
  const statuses = yield* documentStatus(context.mcId);
  const uncertain = (yield* uncertainMerchants(context.mcId)).join(', ');
  const parties = yield* topCounterparties(context);
  return [
    `COMPANY: ${cell(company)}`,
    `TODAY: ${today}`,
    ...coverageLines(covered),
    `MONEY OUT, DOCUMENTS: ${statuses.join(' · ') || '—'}`,
    ...(uncertain
      ? [`UNCERTAIN CATEGORIES (fuel guessed from a station's name — ask before asserting): ${uncertain}`]
      : []),
    '',
    ...(yield* monthlyLines(context)),
    '',
    'TOP COUNTERPARTIES — direction|name|currency|total|lines|first|last',
    ...parties.map(({ keys, cents, lines, first, last }) =>
      tableRow(...keys, money(cents, keys[2]), lines, first, last),
    ),
  ].join('\n');
}
