/** Starts a year from what the company already knows, and tells the start screen what that is. */

import { randomUUID } from 'node:crypto';
import type { Refusal } from '#core/base/refusal';
import { hasRole } from '#core/identity/access';
import { NO_UID } from '#core/network/company-calls';
import { budgetLineQzid } from '#core/sharing/program-ids';
import { getSingleton } from '#core/sharing/records/local';
import { primaryOf } from '#core/store/companies';
import { exchange, latestDay } from '#core/store/exchange-rates';
import { companyUidOf } from '#core/store/managed-clients';
import { big, rhu } from '#shared/budget/engine/exact';
import type { PlanProfile } from '#shared/budget/plan/records';
import { nobodyApprovesBudgets } from '#shared/company/people';
import { addDays, localDay, startOfMonth } from '#shared/days';
import { integerOrNull, isPresent, type JsonRecord, numberOr, oneOf, record, textOrNull } from '#shared/values';
import { writeRefused } from '../edits/gates';
import { payrollYear, windowOf } from '../inputs';
import { bandOf, bandWords } from '../market/bands';
import { type MarketPreview, marketPreview, useDefaults } from '../market/preview';
import { MARKET, marketCurrent } from '../market/table';
import { serverReport } from '../network/client';
import { syncInBackground } from '../network/transport';
import { BudgetWriteError } from '../refusal';
import { report } from '../service';
import { kindOf, planOf, reserveOf } from '../store';
import { writePlan, writeReserve } from '../store/writers';
import { people } from '../views/people';
import { HUNDRED_MINOR, seededCells } from './amounts';
import { emptyDraft, seedDraft } from './draft';
import { currencyAfter, history, monthsSince, previousPlan, type StoredYear, toldSince } from './history';
import { isApprovedYearBefore, lastYearOf, YEAR } from './last-year';
import { type FromEuros, SEED_STARTS, type SeedInput, type SeedResult } from './records';
import { NOTHING_TO_START_FROM, refuseSeed } from './working-heads';

export type SeedAnswer = { ok: true; result: SeedResult; preview: MarketPreview | null } | Refusal;

const PROFILE_TEXTS = ['band', 'use', 'programme', 'hull', 'age', 'area', 'pattern'] as const;
const PROFILE_FIGURES = ['loa_cm', 'crew_on_paper', 'hull_value_minor', 'insured_value_minor'] as const;

/** A profile as a page sent it or a plan kept it, with its band from its length when it names none. */
function profileOf(value: unknown): PlanProfile {
  const given = record(value);
  const profile: PlanProfile = {};
  for (const field of PROFILE_TEXTS) {
    const word = textOrNull(given[field]);
    if (word) profile[field] = word;
  }
  for (const field of PROFILE_FIGURES) {
    const figure = integerOrNull(given[field]);
    if (isPresent(figure) && figure >= 0) profile[field] = figure;
  }
  return { ...profile, band: profile.band ?? bandOf(profile.loa_cm) };
}

/** The length overall in her particulars, in centimetres. */
function loaOf(mcId: number): number | null {
  const metres = numberOr(getSingleton(primaryOf(mcId), 'vessel_particulars')?.body.loa, 0);
  return metres > 0 ? Math.round(metres * 100) : null;
}

/** At the last known day's rate, which is near enough for an estimate. */
function fromEurosTo(currency: string): FromEuros | null {
  const rate = exchange(HUNDRED_MINOR, 'EUR', currency, latestDay() ?? localDay());
  return rate === null ? null : (minor) => rhu(big(minor) * big(rate), HUNDRED_MINOR);
}

function outturnOf(mcId: number, { plan }: StoredYear) {
  return report(mcId, plan.body.fiscal_year, { basis: 'paid', season: 'all' });
}

/** Where nobody can approve a budget, the company works to the one that it has. */
async function versionInForce(mcId: number, { plan }: StoredYear): Promise<number | null> {
  const { approved_version = null } = plan.body;
  if (approved_version !== null) return approved_version;
  return nobodyApprovesBudgets({ people: await people(mcId) }, hasRole(mcId, 'budget.approve')) ? 0 : null;
}

export async function seedStart(mcId: number, fiscalYear: number) {
  const earlier = previousPlan(mcId, fiscalYear);
  const known = profileOf(earlier?.plan.body.profile);
  const loa_cm = known.loa_cm ?? loaOf(mcId);
  const usual = { use: 'charter_and_owner', hull: 'motor', programme: 'med_single', age: '6-10' };
  const profile: PlanProfile = { ...usual, ...known, loa_cm, band: known.band ?? bandOf(loa_cm) };
  const defaults = useDefaults(MARKET, profile, fiscalYear);
  const { done: _done, ...earlierUse } = earlier?.plan.body.use ?? {};
  const spent = await history(mcId, fiscalYear);
  const approved = earlier && { ...earlier.plan.body, approved_version: await versionInForce(mcId, earlier) };
  const hasOutturn = earlier && isApprovedYearBefore(approved, fiscalYear);
  const lastYear = hasOutturn && (await outturnOf(mcId, earlier));
  return {
    profile,
    use: { ...defaults, ...earlierUse, crew_days: defaults.crew_days },
    market_use: defaults,
    history: spent && { months_with_history: spent.months, by_head: spent.by_head, spent_minor: spent.spent_minor },
    currency: currencyAfter(earlier),
    previous: lastYear ? { fiscal_year: fiscalYear - 1, outturn_minor: lastYear.totals.projected_minor } : null,
    market: { set: MARKET.set, review_by: MARKET.review_by, current: marketCurrent(MARKET, localDay()) },
    hasPlan: planOf(mcId, fiscalYear) !== null,
    bands: MARKET.bands.map(({ band }) => ({ band, words: bandWords(band) })),
  };
}

export function marketFor(given: unknown, fiscalYear: number) {
  const profile = profileOf(given);
  const preview = marketPreview(MARKET, profile);
  const cells = seededCells(MARKET.cells, profile).map(
    ({ head, min, typ, max, tag }) => [head, { min, typ, max, tag }] as const,
  );
  return {
    preview: preview && { ...preview, cells: Object.fromEntries(cells) },
    use: useDefaults(MARKET, profile, fiscalYear),
    band: profile.band ?? null,
    rates: MARKET.unit_rates.map(({ key, unit, min, typ, max, tag }) => ({
      key,
      unit,
      min,
      typ,
      max,
      tag: tag ?? 'E',
    })),
    set: MARKET.set,
  };
}

/**
 * On which days last year’s costs were billed, or paid without a bill, where a whole year is known. The next yard period has
 * days of its own in the calendar.
 */
function paidOnDays(spent: Awaited<ReturnType<typeof history>>) {
  if (spent?.known !== YEAR) return {};
  const { P10: _yard, ...payments } = spent.payments;
  return payments;
}

async function seedInput(mcId: number, uid: string, fiscal_year: number, ask: JsonRecord): Promise<SeedInput> {
  const from = oneOf(ask.from, SEED_STARTS) ?? refuseSeed(NOTHING_TO_START_FROM);
  const kind = kindOf(mcId);
  const profile = profileOf(ask.profile);
  const earlier = previousPlan(mcId, fiscal_year);
  const spent = await history(mcId, fiscal_year);
  const lastReport = earlier?.plan.body.fiscal_year === fiscal_year - 1 ? await outturnOf(mcId, earlier) : null;
  const since = toldSince(mcId);
  const outturn_months = earlier && since ? monthsSince(since, windowOf(earlier.plan.body).from) : 0;
  const previous = earlier && {
    fiscal_year: earlier.plan.body.fiscal_year,
    approved_version: await versionInForce(mcId, earlier),
    lines: earlier.lines.map((line) => line.body),
    budget_minor: lastReport?.totals.budget_minor ?? 0,
    outturn_minor: lastReport?.totals.projected_minor ?? 0,
    is_part: lastReport !== null && outturn_months < YEAR,
  };
  const currency = currencyAfter(earlier);
  const isYacht = kind === 'vessel';
  const outturn = lastReport?.lines ?? null;
  // Begun in February, a draft reads last year as it would have in January.
  const yearEnd = earlier && outturn && outturn_months === YEAR ? addDays(windowOf(earlier.plan.body).to, 1) : '';
  const isOver = yearEnd && yearEnd < startOfMonth(localDay());
  const past = isOver ? await history(mcId, fiscal_year, yearEnd) : spent;
  const last_year = isYacht ? lastYearOf({ fiscal_year, previous, outturn, outturn_months, history: past }) : {};
  return {
    uid,
    fiscal_year,
    // Years that start in other months would overlap, and their shared months' money count in both.
    start_month: earlier?.plan.body.start_month,
    currency,
    fromEuros: fromEurosTo(currency),
    kind,
    profile,
    use: { ...useDefaults(MARKET, profile, fiscal_year), ...record(ask.use) },
    from,
    market: MARKET,
    history: spent,
    last_year,
    roster_year_minor: isYacht ? payrollYear(primaryOf(mcId), currency) : null,
    lineId: (key) => budgetLineQzid(uid, fiscal_year, key),
    today: localDay(),
    previous,
    // Spread over the year, a premium would be over the plan from the day on which it is paid.
    rules0250: {
      history: paidOnDays(spent),
      last_year_by_head: Object.fromEntries(
        Object.entries(last_year).map(([head, { outturn_minor }]) => [head, outturn_minor]),
      ),
    },
  };
}

function assertUnplanned(mcId: number, fiscalYear: number): void {
  if (planOf(mcId, fiscalYear)) throw alreadyPlanned();
}

function alreadyPlanned(): BudgetWriteError {
  return new BudgetWriteError('This year already has a plan — revise it instead', 2886);
}

/** Another device may have started the year since this one last read the log. The lines of both plans would then count. */
async function assertUnplannedAnywhere(mcId: number, fiscalYear: number): Promise<void> {
  const held = await serverReport(mcId, fiscalYear);
  // A second press may have started it meanwhile.
  assertUnplanned(mcId, fiscalYear);
  if (!held.ok) return;
  syncInBackground(mcId);
  throw alreadyPlanned();
}

export async function seed(mcId: number, fiscalYear: number, asked: unknown): Promise<SeedAnswer> {
  const ask = record(asked);
  try {
    const uid = companyUidOf(primaryOf(mcId));
    if (!uid) throw new BudgetWriteError(NO_UID);
    assertUnplanned(mcId, fiscalYear);
    const input = await seedInput(mcId, uid, fiscalYear, ask);
    // The market has nothing for a company that is no yacht: its wizard offers that start as "An empty draft".
    const isEmpty = input.from === 'market' && (input.kind !== 'vessel' || ask.empty === true);
    const result = isEmpty ? emptyDraft(input) : seedDraft(input);
    if (!ask.dry) {
      await assertUnplannedAnywhere(mcId, fiscalYear);
      const plan = { ...result.plan, body: { ...result.plan.body, begun: randomUUID() } };
      writePlan(mcId, plan, result.lines);
      if (result.reserve && !reserveOf(mcId)) writeReserve(mcId, result.reserve);
    }
    return { ok: true, result, preview: marketPreview(MARKET, input.profile) };
  } catch (error) {
    return writeRefused(error);
  }
}
