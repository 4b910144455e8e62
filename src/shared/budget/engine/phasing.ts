/** Lays a line's year over its twelve months. */
import { sumBy } from '#shared/collections';
import { record } from '#shared/values';
import type { DatedItem, DriverComponent, Keyed, LineBody, PlanBody, PlanUse } from '../plan/records';
import { type FiscalYear, fiscalMonths, monthKey, planBounds } from './calendar';
import { BAD_MONTHS, check12, checkBp, isCurve, no, nonneg } from './checks';
import { big, rhu, sumBig, sumExact } from './exact';
import { addAt, spreadEven, spreadWeights, twelve } from './spreads';

/** The curve of a yacht with one Mediterranean season, which a plan has until it is given another. */
export const MED_SINGLE_BP: readonly number[] = [750, 850, 950, 850, 850, 900, 1000, 1000, 900, 750, 600, 600];

/** A line as phasing takes it: each method reads its own fields. */
export type EngineLine = {
  method: string;
  annual_minor?: number | null;
  monthly_minor?: readonly number[] | null;
  phasing_bp?: readonly number[] | null;
  dated?: readonly DatedItem[] | null;
  components?: readonly DriverComponent[] | null;
  base_minor?: number | null;
  bp?: number | null;
  /**
   * Absent or null counts as true in phase, while phase0250 refuses a null that is given.
   */
  inclusive?: boolean | null;
};

export type PhasingPlan = FiscalYear & { phasing_bp: readonly number[] };
export type LineFigures = { annual_minor: number; monthly_minor: number[] };

type StoredPlan = FiscalYear & Pick<PlanBody, 'phasing_bp' | 'use'>;
/** A line that another may be a share of. */
type BaseLine = { qzid?: string; head: string | null; annual_minor: number };

export function driverValue(component: Pick<DriverComponent, 'qty' | 'factor_milli' | 'rate_minor'>): number {
  // The factor is in thousandths and counts as 1 when missing. The product is rounded once, at the
  // end: 10 × 1500 × 333 / 1000 = 4995.
  return rhu(big(component.qty) * big(component.factor_milli ?? 1000) * big(component.rate_minor), 1000);
}

/** An inclusive share is that many basis points of the base and itself together. */
export function shareOf(base: number, bp: number, inclusive: boolean): number {
  // With a base of 90,000 and 1000 bp, the inclusive share is 90,000 × 1000 / 9000 = 10,000, a
  // tenth of 100,000; the other kind is 9000. At 10,000 bp the inclusive divisor would be zero, so
  // pctCheck stops there.
  return rhu(big(base) * big(bp), inclusive ? 10_000 - bp : 10_000);
}

export function phase(line: EngineLine, plan: PhasingPlan): LineFigures {
  const curve = line.phasing_bp == null ? plan.phasing_bp : checkBp(line.phasing_bp, 'line.phasing_bp');
  const months = monthsOf(line, plan, curve);
  // The year is added up from the months, so the two agree, and an annual figure given with a
  // monthly or dated line has no effect.
  return { annual_minor: sumExact(months), monthly_minor: months };
}

function monthsOf(line: EngineLine, plan: FiscalYear, curve: readonly number[]): number[] {
  switch (line.method) {
    case 'monthly':
      if (!Array.isArray(line.monthly_minor) || line.monthly_minor.length !== 12) {
        no('a monthly line needs 12 figures', BAD_MONTHS);
      }
      return [...line.monthly_minor];
    case 'monthly_fixed':
    case 'reserve':
      return spreadEven(line.annual_minor ?? 0);
    case 'annual_spread':
      return spreadWeights(line.annual_minor ?? 0, curve);
    case 'dated':
      return datedMonths(line.dated ?? [], plan);
    case 'driver':
      // The components are added before the spread, so spare units are handed out once for the
      // line and not once per component.
      return spreadWeights(sumBig((line.components ?? []).map(driverValue)), curve);
    case 'pct_of_lines':
      return spreadWeights(shareOf(line.base_minor ?? 0, line.bp ?? 0, line.inclusive ?? true), curve);
    default:
      return no(`unknown method ${line.method}`);
  }
}

function datedMonths(items: readonly DatedItem[], plan: FiscalYear): number[] {
  const keys = fiscalMonths(plan.fiscal_year, plan.start_month).map((key) => monthKey(...key));
  const months = twelve(0);
  for (const item of items) {
    const index = keys.indexOf(item.month);
    if (index < 0) no(`${item.month} is outside the fiscal year`, BAD_MONTHS);
    addAt(months, index, Number(big(item.amount_minor)));
  }
  return months;
}

/** `phase` with every check, for a line that a person has just edited. */
export function phase0250({ plan, line }: { plan: PhasingPlan; line: EngineLine }): LineFigures {
  // The checks come before phase, which puts defaults in place of missing figures and would let
  // them pass as zero.
  planBounds(plan);
  checkBp(plan.phasing_bp, 'plan.phasing_bp');
  if (line.phasing_bp != null) checkBp(line.phasing_bp, 'line.phasing_bp');
  if (line.method === 'monthly') check12(line.monthly_minor, 'monthly_minor', BAD_MONTHS);
  // A missing inclusive means true, but a key that is there with null or undefined reaches
  // pctCheck and is refused.
  if (line.method === 'pct_of_lines') pctCheck(line.base_minor, line.bp, 'inclusive' in line ? line.inclusive : true);
  if (line.method === 'driver') driverCheck(line.components);
  return phase(line, plan);
}

export function pctCheck(base: unknown, bp: unknown, inclusive: unknown): void {
  nonneg(base, 'base_minor');
  nonneg(bp, 'bp');
  if (typeof inclusive !== 'boolean') no('inclusive: a boolean');
  // The divisor in shareOf would be zero at 10,000 and negative above it. A share that is not
  // inclusive may be 10,000 or more, as its divisor is fixed.
  if (inclusive && Number(bp) >= 10_000) no('an inclusive share of 100% or more');
}

export function driverCheck(components: unknown): void {
  if (!Array.isArray(components)) no('components');
  for (const component of components.map(record)) {
    nonneg(component.qty, 'qty');
    nonneg(component.rate_minor, 'rate_minor');
    for (const field of ['factor_milli', 'rate_min_minor', 'rate_max_minor']) {
      // These fields may be missing, but one that is present has to pass, even the two rate limits
      // that driverValue does not read.
      if (field in component) nonneg(component[field], field);
    }
  }
}

export function phasingOf(plan: Pick<PlanBody, 'phasing_bp'>): number[] {
  // Only the length is tested here; spreadWeights later refuses twelve figures that do not total
  // 10,000. Either way the caller gets a copy, so MED_SINGLE_BP stays as it is.
  return [...(Array.isArray(plan.phasing_bp) && plan.phasing_bp.length === 12 ? plan.phasing_bp : MED_SINGLE_BP)];
}

/** A stored plan as phasing takes it. */
export function phasingPlanOf(plan: StoredPlan): PhasingPlan {
  return { fiscal_year: plan.fiscal_year, start_month: plan.start_month, phasing_bp: phasingOf(plan) };
}

/** A stored curve that is not valid is passed over, and the plan's serves. */
export function curveOf(line: Pick<LineBody, 'phasing_bp'>): number[] | null {
  return isCurve(line.phasing_bp) ? [...line.phasing_bp] : null;
}

/** The count of the plan's use that a component follows: lubricants go by the engine's hours. */
export function useKeyOf({ key }: Pick<DriverComponent, 'key'>): string {
  return key === 'lubricants_engine_h' ? 'engine_h_owner' : (key ?? '');
}

export function componentsWithUse(
  components: readonly DriverComponent[],
  use: PlanUse | null | undefined,
): DriverComponent[] {
  return components.map((component) => {
    const planned = use?.[useKeyOf(component)];
    const isQuantity = typeof planned === 'number' && Number.isFinite(planned);
    // A planned use is cut to a whole number and held at zero or above: 100.9 gives 100 and -3
    // gives 0. A planned 0 counts too; the stored quantity stays only when there is no finite
    // number.
    return { ...component, qty: isQuantity ? Math.max(0, Math.trunc(planned)) : component.qty };
  });
}

/** A stored line as phasing takes it. With its `qzid` beside it, a share leaves itself out of its base. */
export function engineLineOf(
  line: LineBody & { qzid?: string },
  plan: StoredPlan,
  lines: readonly BaseLine[] = [],
): EngineLine {
  const { method } = line;
  switch (method) {
    case 'monthly':
      return { method, monthly_minor: line.monthly_minor };
    case 'dated':
      return { method, dated: (line.dated ?? []).map(({ month, amount_minor }) => ({ month, amount_minor })) };
    case 'driver':
      return {
        method,
        components: componentsWithUse(line.driver?.components ?? [], plan.use),
        phasing_bp: curveOf(line),
      };
    case 'pct_of_lines': {
      const heads: readonly unknown[] = line.pct?.heads ?? [];
      // Without a qzid the line cannot be told from the others, and its own old figure would count
      // when its head is listed.
      const base = lines.filter((other) => heads.includes(other.head) && !(line.qzid && other.qzid === line.qzid));
      return {
        method,
        base_minor: sumBy(base, (other) => other.annual_minor),
        bp: line.pct?.bp ?? 0,
        inclusive: line.pct?.inclusive ?? true,
        phasing_bp: curveOf(line),
      };
    }
    case 'annual_spread':
      return { method, annual_minor: line.annual_minor, phasing_bp: curveOf(line) };
    // monthly_fixed and reserve need just the year. An unknown name passes through too and is
    // refused in monthsOf.
    default:
      return { method, annual_minor: line.annual_minor };
  }
}

export function figuresOf(
  line: LineBody & { qzid?: string },
  plan: StoredPlan,
  lines: readonly BaseLine[] = [],
): LineFigures {
  return phase(engineLineOf(line, plan, lines), phasingPlanOf(plan));
}

/** Copies of the rows with their figures worked out again. Shares come last, so that they see the new figures. */
export function withFigures<Line extends Keyed<LineBody>>(rows: readonly Line[], plan: StoredPlan): Line[] {
  // The row and its body are copied, which is enough, as the loop sets fields of body and replaces
  // driver instead of changing it.
  const copies = rows.map((row) => ({ ...row, body: { ...row.body } }));
  // groupBy leaves out a group without rows, hence the empty defaults. The groups hold the same
  // objects as copies, so the result keeps the order of the rows.
  const { own = [], shares = [] } = Object.groupBy(copies, (row) =>
    row.body.method === 'pct_of_lines' ? 'shares' : 'own',
  );
  for (const { qzid, body } of [...own, ...shares]) {
    // Taken anew on each pass, since the pass before may have changed an annual_minor.
    const current = copies.map((row) => ({ qzid: row.qzid, head: row.body.head, annual_minor: row.body.annual_minor }));
    Object.assign(body, figuresOf({ ...body, qzid }, plan, current));
    if (body.method === 'driver' && body.driver) {
      // Stores the quantities that the figures were worked out with, so that the row's components
      // and its year agree.
      body.driver = { ...body.driver, components: componentsWithUse(body.driver.components ?? [], plan.use) };
    }
  }
  return copies;
}
