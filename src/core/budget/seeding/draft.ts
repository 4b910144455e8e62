/** The first draft of a year, so that nobody starts from an empty sheet. Nothing here reads or writes the store. */
import { budgetQzid } from '#core/sharing/program-ids';
import { isoOf, planBounds } from '#shared/budget/engine/calendar';
import { bpOf } from '#shared/budget/engine/exact';
import { phase, phasingPlanOf } from '#shared/budget/engine/phasing';
import { spreadEven } from '#shared/budget/engine/spreads';
import { categoryOfHead, headInfo } from '#shared/budget/heads';
import { firstWindow, lineBody, newPlanBody } from '#shared/budget/plan/bodies';
import { FLAT_BP, PATTERNS, patternOf, rotate } from '#shared/budget/plan/patterns';
import type {
  Bucket,
  LineBody,
  LineMethod,
  LineRow,
  PlanBody,
  PlanProfile,
  PlanRow,
  ReserveBody,
} from '#shared/budget/plan/records';
import { sumBy } from '#shared/collections';
import { isKeyOf } from '#shared/values';
import { inKeyOrder } from './amounts';
import { applySeedRules0250 } from './calendar-rules';
import { flagWords, offOutturnFlags } from './flags';
import type { PreviewRow, SeedInput, SeedResult, SeedTotals, WorkingHead, WorkingHeads } from './records';
import { type DraftBasis, draftBasis } from './working-heads';

/** Of the hull's value, set aside each year for refits and surveys. */
const RESERVE_BP = 75;

/**
 * Builds the plan's row from the blank body of its type, overriding what the profile and market
 * decide. The rest of the draft reads its phasing and start from here, so it has to come before
 * the lines.
 */
function seededPlan(input: SeedInput, { profile, market }: DraftBasis): PlanRow {
  const pattern = input.kind === 'vessel' ? patternOf(profile) : null;
  // Each season is copied, so that editing the plan's seasons can't change the shared pattern.
  const seasons = pattern && PATTERNS[pattern].seasons.map((season) => ({ ...season }));
  const programme = profile.programme || 'med_single';
  const curves = input.market.phasing_bp;
  // Without a market, or with a programme it has no curve for, this is null. The plan then gets a
  // copy of the flat curve, and `phasing_from` stays null.
  const marketCurve = market && isKeyOf(programme, curves) ? curves[programme].value : null;
  const blank = newPlanBody(input);
  const body: PlanBody = {
    ...blank,
    profile: pattern ? { ...profile, pattern } : profile,
    use: input.use,
    phasing_bp: marketCurve ? rotate(marketCurve, blank.start_month) : [...FLAT_BP],
    phasing_from: marketCurve ? programme : null,
    season: firstWindow(seasons ?? []),
    seasons,
    benchmark_set: market ? input.market.set : null,
  };
  return { qzid: budgetQzid(input.uid, input.fiscal_year), rev: 1, body };
}

/** A bare yearly figure has no items, quantities or base, so of the heads' methods only two can lay it out. */
function methodFor(head: string | null): LineMethod {
  return headInfo(head)?.method === 'monthly_fixed' ? 'monthly_fixed' : 'annual_spread';
}

/**
 * Works out a line's amounts from its working head. For a share of other heads, those heads are
 * laid out first and their yearly sums become the base.
 */
function figuresOfHead(key: string, entry: WorkingHead, method: LineMethod, heads: WorkingHeads, plan: PlanBody) {
  // `line` is spread last, so its method and base win over what the head itself brings.
  const phased = (head: WorkingHead, line: { method: LineMethod; base_minor?: number }) =>
    phase(
      { annual_minor: head.annual_minor, components: head.driver?.components, ...head.pct, ...line },
      phasingPlanOf(plan),
    );
  const base_minor = sumBy(entry.pct?.heads ?? [], (code) => {
    // A head is never part of its own base, and one that the draft lacks adds 0. A base head is
    // laid out without a base of its own, so shares are not followed from one head to the next.
    const base = code === key ? undefined : heads[code];
    return base ? phased(base, { method: base.method ?? 'annual_spread' }).annual_minor : 0;
  });
  return phased(entry, { method, base_minor });
}

/**
 * Turns a working head into a line's body. `heads` is passed whole because a share needs the
 * amounts of its neighbours.
 */
function seededLine(key: string, entry: WorkingHead, heads: WorkingHeads, plan: PlanRow, order: number): LineBody {
  const { fiscal_year, kind } = plan.body;
  const info = kind === 'vessel' ? headInfo(key) : null;
  // For a company other than a yacht the key is a category and not a head, so the line has none
  // and the category falls back to the key.
  const head = info?.head ?? null;
  const category = entry.category || (headInfo(key) ? categoryOfHead(key) : key);
  // A method set on the entry, such as `driver` or `pct_of_lines`, comes first. Guessing from the
  // head is for bare yearly figures.
  const method = entry.method ?? methodFor(head);
  const body = lineBody({
    plan: plan.qzid,
    fiscal_year,
    kind,
    head,
    method,
    name: entry.name || info?.name || category || key,
    category,
    order,
    source: entry.from,
    ...figuresOfHead(key, entry, method, heads, plan.body),
  });
  // These fields are laid over the finished body. An empty `dept` or a missing `match` keeps what
  // `lineBody` chose, while driver, share and note become null when absent.
  return {
    ...body,
    dept: entry.dept || body.dept,
    driver: entry.driver ?? null,
    pct: entry.pct ?? null,
    match: entry.match ?? body.match,
    market: entry.market,
    note: entry.note ?? null,
  };
}

/** No market figure covers sails and rigging: the line is there for the rigger's quote. */
function sailLine(name: string, plan: PlanRow, order: number): LineBody {
  return lineBody({
    plan: plan.qzid,
    fiscal_year: plan.body.fiscal_year,
    kind: 'vessel',
    head: 'P09',
    name,
    category: 'Maintenance & repairs',
    method: 'annual_spread',
    order,
    source: 'market',
    extra: { dept: 'deck', match: null },
  });
}

/**
 * Sets the draft of one key beside the market's figure and last year's. The flag stays null here,
 * because flags are raised once the lines are complete; `draftOf` fills it in.
 */
function previewRow(key: string, { qzid, body }: LineRow, input: SeedInput, basis: DraftBasis): PreviewRow {
  const entry = input.last_year[key];
  return {
    line: qzid,
    head: key,
    name: body.name,
    bucket: body.bucket,
    market_minor: basis.market?.heads[key]?.annual_minor ?? null,
    draft_minor: body.annual_minor,
    from: body.source,
    outturn_minor: entry?.outturn_minor ?? null,
    outturn: entry ? { minor: entry.outturn_minor, from: entry.from, fiscal_year: entry.fiscal_year } : null,
    flag: null,
  };
}

function seededLines(input: SeedInput, basis: DraftBasis, plan: PlanRow): { lines: LineRow[]; rows: PreviewRow[] } {
  const named = (key: string, body: LineBody): LineRow => ({ qzid: input.lineId(key), rev: 1, body });
  let lastOrder = 0;
  const seeded = inKeyOrder(Object.entries(basis.heads)).map(([key, entry]) => {
    // The counter moves only for entries without an order of their own. Of three entries where the
    // second has order 7, the lines get 1, 7 and 2.
    const line = named(key, seededLine(key, entry, basis.heads, plan, entry.order ?? ++lastOrder));
    return { line, row: previewRow(key, line, input, basis) };
  });

  let lines = seeded.map(({ line }) => line);
  if (input.kind === 'vessel' && input.rules0250) {
    const pattern = patternOf(plan.body.profile);
    // The rules run on yachts' lines, and only when the input brings them. They need the plan's
    // phasing, so the plan is settled by then.
    lines = applySeedRules0250(lines, {
      ...input.rules0250,
      plan: phasingPlanOf(plan.body),
      previous: input.previous,
      pattern,
    });
  }
  const sails = basis.market?.adds_line;
  // Added after the rules, so they never see this line. It has no preview row either: the result
  // names it in `adds_line`.
  if (sails) lines.push(named(sails, sailLine(sails, plan, lastOrder + 1)));
  return { lines, rows: seeded.map(({ row }) => row) };
}

function seededReserve({ hull_value_minor, insured_value_minor }: PlanProfile, opening_on: string): ReserveBody | null {
  // A hull value of 0 counts as missing, and the insured value takes its place. With neither there
  // is no reserve.
  const value = hull_value_minor || insured_value_minor || 0;
  if (value <= 0) return null;
  // A hull worth 1,000,000,000 minor units gives 7,500,000 a year, as 75 basis points are 0.75%.
  const target = bpOf(value, RESERVE_BP);
  // `basis` records which of the two values was used, next to the rate, so the target can be
  // worked out again.
  return {
    v: 1,
    target_annual_minor: target,
    basis: { ...(hull_value_minor ? { hull_value_minor } : { insured_value_minor: value }), bp: RESERVE_BP },
    monthly_minor: spreadEven(target)[0] ?? 0,
    account: null,
    opening_minor: 0,
    opening_on,
    calls: [],
  };
}

function seedTotals(lines: readonly LineBody[]): SeedTotals {
  const totalOf = (bucket: Bucket) =>
    sumBy(lines, (line) => (line.bucket === bucket && line.head !== 'O11' ? line.annual_minor : 0));
  // A line of head O11 counts in none of the sums, whatever its bucket.
  return {
    planned_minor: totalOf('planned'),
    operational_minor: totalOf('operational'),
    single_minor: totalOf('single'),
    reserve_minor: totalOf('reserve'),
    apa_minor: totalOf('apa'),
    total_minor: totalOf('planned') + totalOf('operational') + totalOf('single'),
  };
}

/**
 * Runs the steps in their order: plan, lines, flags, sentences, reserve. Both kinds of draft pass
 * through here and differ only in their basis.
 */
function draftOf(input: SeedInput, basis: DraftBasis): SeedResult {
  const { previous, fiscal_year, currency } = input;
  const plan = seededPlan(input, basis);
  const { lines, rows } = seededLines(input, basis, plan);
  const bodies = lines.map((line) => line.body);
  // The flags of the basis are handed over too, so that a head already flagged gets no second
  // warning.
  const flags = [...basis.flags, ...offOutturnFlags(bodies, input.last_year, basis.flags)];
  // Keeps the order of `flags`, as the rows below find their sentence by the flag's index.
  const sentences = flags.map((flag) => flagWords(flag, fiscal_year, currency));
  const reserve = input.kind === 'vessel' ? seededReserve(basis.profile, isoOf(planBounds(plan.body).start)) : null;
  // A row shows the first flag of its head; where there is none, the index is -1 and the flag
  // becomes null. The reserve total is the yearly target, not the sum of reserve lines. Money that
  // is not filed is reported as 0 when the draft starts from the market.
  return {
    plan,
    lines,
    reserve,
    rows: rows.map((row) => ({ ...row, flag: sentences[flags.findIndex((flag) => flag.head === row.head)] ?? null })),
    totals: { ...seedTotals(bodies), reserve_minor: reserve?.target_annual_minor ?? 0 },
    adds_line: basis.market?.adds_line ?? null,
    previous: previous && {
      fiscal_year: previous.fiscal_year,
      budget_minor: previous.budget_minor,
      outturn_minor: previous.outturn_minor,
      is_part: previous.is_part,
    },
    unfiled_minor: input.from === 'market' ? 0 : (input.history?.unfiled_minor ?? 0),
    flags,
    flag_words: sentences,
  };
}

/** Throws a `BudgetError` with code 2881 when there is nothing to start from. */
export function seedDraft(input: SeedInput): SeedResult {
  return draftOf(input, draftBasis(input));
}

/** A plan without lines, for a company that has neither a market nor a past. */
export function emptyDraft(input: SeedInput): SeedResult {
  // Goes round `draftBasis`, which would throw here. Without a market the phasing is flat and no
  // sail line is added, but a yacht with a value still gets her reserve.
  return draftOf(input, { profile: input.profile, market: null, heads: {}, flags: [] });
}
