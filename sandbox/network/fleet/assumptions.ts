/** Price sets, and what they do to the drafts of the yachts that they are applied to. Each save is a new version. */
import { randomUUID } from 'node:crypto';
import { withFigures } from '#shared/budget/engine/phasing';
import type { DriverComponent, LineRow } from '#shared/budget/plan/records';
import type {
  AppliedCompany,
  AssumptionSet,
  FleetAssumptions,
  PreviewedCompany,
  SetValues,
} from '#shared/budget/service-reports/fleet';
import { rate } from '#shared/budget/words/formats';
import { sumBy } from '#shared/collections';
import { isPositiveInteger, type JsonRecord, record, text } from '#shared/values';
import type { Year } from '../budget/budgets';
import { inCurrency } from '../budget/money';
import type { Desk } from '../budget-reports/owner-report';
import type { PersonCall } from '../network';
import { refuse } from '../refusals';
import { REPORTING_CURRENCY, yachtsOf } from './fleet';

const INVALID = 2913;
const NOT_YOURS = 2910;
const NO_DRAFT = 2871;

/**
 * A save puts a new object in the place of the old one, while applying a set adds to its applied
 * list in place.
 */
export interface KeptSet {
  set: string;
  name: string;
  version: number;
  fiscal_year: number;
  currency: string;
  values: SetValues;
  /** The companies that have this version, by uid. */
  applied: string[];
}

/**
 * By the set's own id. A save overwrites the entry, so only the latest version of a set can be
 * previewed or applied.
 */
export type Sets = Map<string, KeptSet>;

/** The components that a value prices. A berth is priced by the night, however long the yacht is. */
const PRICED: Record<keyof SetValues, (component: DriverComponent) => boolean> = {
  // Fuel is recognised by its unit, whatever the component's key, and the other two by their key.
  fuel_l_minor: ({ unit }) => unit === 'L',
  berth_night_minor: ({ key }) => key === 'marina_nights',
  crew_day_minor: ({ key }) => key === 'crew_days',
};

/**
 * The order of PRICED carries over to here, and it counts: repriced takes the first value that
 * fits a component.
 */
const VALUES = Object.keys(PRICED) as (keyof SetValues)[];

/**
 * Keeps the known prices that are positive integers and silently drops the rest. For example, a
 * fuel price of 95 sent with a berth price of 0 leaves only the fuel price. If nothing is left,
 * saveSet refuses the set.
 */
function valuesOf(sent: unknown): SetValues {
  const given = record(sent);
  return Object.fromEntries(VALUES.flatMap((key) => (isPositiveInteger(given[key]) ? [[key, given[key]]] : [])));
}

/**
 * Without an id a new set starts at version 1; with a known id, version 2 becomes 3 under the same
 * id. Nothing but the id and the version comes from the held set, so each save must send all the
 * prices again, and a currency left out becomes the reporting currency. The applied list starts
 * empty, because no draft has the new version's prices yet.
 */
export function saveSet(sets: Sets, sent: JsonRecord): KeptSet {
  const held = sent.set === undefined ? undefined : (sets.get(text(sent.set)) ?? refuse(404, INVALID, 'No such set.'));
  const values = valuesOf(sent.values);
  const fiscal_year = Number(sent.fiscal_year);
  const name = text(sent.name).trim();
  if (!name || !isPositiveInteger(fiscal_year) || Object.keys(values).length === 0)
    refuse(422, INVALID, 'A set needs a name, a year and a price.');
  const { set, version } = held ?? { set: randomUUID(), version: 0 };
  const currency = text(sent.currency) || REPORTING_CURRENCY;
  const saved = { set, name, version: version + 1, fiscal_year, currency, values, applied: [] };
  sets.set(set, saved);
  return saved;
}

/** The plan's lines at the set's prices. A line that is a share of others follows them. */
function repriced({ plan, lines }: Year, { values, currency }: KeptSet, today: string): LineRow[] {
  // Changes a component only if the set has a price for it and that price converts to something
  // other than zero; otherwise the component stays as it was. A new berth or crew price also sets
  // the factor to 1000, so that an earlier factor no longer scales it. Fuel keeps its factor.
  const priceOf = (component: DriverComponent): DriverComponent => {
    const value = VALUES.find((key) => values[key] !== undefined && PRICED[key](component));
    const minor = value && inCurrency(values[value] ?? 0, currency, plan.body.currency, today);
    if (!minor) return component;
    return { ...component, rate_minor: minor, ...(value !== 'fuel_l_minor' && { factor_milli: 1000 }) };
  };
  const priced = lines.map((line) => {
    const { driver } = line.body;
    return driver ? { ...line, body: { ...line.body, driver: { components: driver.components.map(priceOf) } } } : line;
  });
  // The figures are worked out again for all lines, since a line that is a share of others can
  // change without a price of its own. Old and new are compared by position, so withFigures must
  // return the lines in the order it was given. Rates are compared too: a line can reach the same
  // annual figure by another rate or factor, and it still has to be written.
  return withFigures(priced, plan.body).filter(({ body }, index) => {
    const before = lines[index]?.body;
    return body.annual_minor !== before?.annual_minor || ratesOf(body) !== ratesOf(before);
  });
}

/**
 * As text, so that two lists compare by value. A line without a driver gives an empty list.
 */
function ratesOf({ driver }: LineRow['body']): string {
  return JSON.stringify(driver?.components.map(({ rate_minor, factor_milli }) => [rate_minor, factor_milli]) ?? []);
}

/** The draft that a set may change, or why there is none. */
function draftOf(desk: Desk, call: PersonCall, uid: string, { fiscal_year }: KeptSet) {
  const grant = yachtsOf(desk, call).find(({ company }) => company.uid === uid);
  const name = grant?.company.name ?? null;
  // A null year tells the callers to pass the answer on as it stands, so one refused yacht does
  // not stop the others.
  const refused = (code: number, words: string) => ({
    year: null,
    answer: { uid, name, status: 'refused', code, words },
  });
  // A yacht outside the caller's fleet and one without the right to edit get the same refusal; for
  // the first the name is null.
  if (!grant?.can('budget.edit'))
    return refused(NOT_YOURS, 'This yacht’s budget is not yours to change from the fleet.');
  const year = desk.pilot.companies.has(uid) ? desk.budget.findYear(uid, fiscal_year) : null;
  if (!year) return refused(NO_DRAFT, `There is no ${fiscal_year} budget to re-price.`);
  const { status } = year.plan.body;
  if (status !== 'draft')
    return refused(NO_DRAFT, `The ${fiscal_year} budget is ${status}: a set changes drafts only.`);
  return { year, answer: { uid, name, status: 'ok' } };
}

/**
 * Writes nothing. It takes the same path through draftOf and repriced as applySet, so it shows the
 * lines that applying would write while the drafts and the day's rates stay the same.
 */
export function previewSet(
  desk: Desk,
  call: PersonCall,
  set: KeptSet,
  companies: readonly string[],
): PreviewedCompany[] {
  return companies.map((uid) => {
    const { year, answer } = draftOf(desk, call, uid, set);
    if (!year) return answer;
    const { currency, status, version } = year.plan.body;
    const lines = repriced(year, set, desk.budget.today()).map(({ qzid, body }) => {
      const from_minor = year.lines.find((line) => line.qzid === qzid)?.body.annual_minor ?? 0;
      // Only the first component's rate is shown, even where the line has several.
      const [component] = body.driver?.components ?? [];
      const chip = component ? `at ${rate(component.rate_minor, currency)}` : null;
      const { head, name, annual_minor: to_minor } = body;
      return { line: qzid, head, name, chip, from_minor, to_minor, delta_minor: to_minor - from_minor };
    });
    // Only changed lines are in the sum. A line going from 120000 to 138000 adds 18000, and one
    // that gets cheaper takes away.
    const delta_minor = sumBy(lines, (line) => line.delta_minor);
    return { ...answer, plan: { status, version: version + 1 }, currency, delta_minor, lines };
  });
}

export function applySet(desk: Desk, call: PersonCall, set: KeptSet, companies: readonly string[]): AppliedCompany[] {
  return companies.map((uid) => {
    const { year, answer } = draftOf(desk, call, uid, set);
    if (!year) return answer;
    const lines = repriced(year, set, desk.budget.today());
    // Must be worked out before the company joins the applied list below. Otherwise a first
    // application that changes no line would be reported as existing.
    const existing = set.applied.includes(uid) && lines.length === 0;
    const by = desk.budget.actor(uid, call.person.uid);
    for (const { qzid, body } of lines) desk.budget.write(uid, 'rec.budget_line', qzid, body, by);
    if (!set.applied.includes(uid)) set.applied.push(uid);
    return { ...answer, existing, lines: lines.length };
  });
}

/**
 * The currency is taken out of what is sent, and the uids become names. The directory throws for a
 * uid that it does not know, so a company on the applied list has to stay there.
 */
function shownSet({ network }: Desk, { currency: _currency, applied, ...set }: KeptSet): AssumptionSet {
  const names = applied.map((uid) => ({ name: network.directory.company(uid).name }));
  return { ...set, chip: names.length > 0 ? 'In use' : 'Not applied yet', applied: names };
}

export function assumptionsOf(desk: Desk, call: PersonCall, sets: Sets): FleetAssumptions {
  return {
    words: null,
    sets: [...sets.values()].map((set) => shownSet(desk, set)),
    fleet: yachtsOf(desk, call).map(({ company: { uid, name } }) => {
      return { uid, name, budget_on: desk.pilot.companies.has(uid) };
    }),
  };
}
