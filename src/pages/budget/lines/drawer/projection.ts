/** The sum that leads from what is paid to a line's projection. */
import { componentToCome, type EngineComponent } from '#shared/budget/engine/figures';
import type { Basis, ProjectionWorking, ReportLine } from '#shared/budget/report/records';
import { WORDS } from '#shared/budget/words/table';
import { sumBy } from '#shared/collections';
import { capitalize, joinPresent } from '#shared/text';
import { mx, screenMoney0, screenMoney2, screenSigned0 } from '../../words/money';
import {
  driverKeyWords,
  oneDecimal,
  type ProjectionRow,
  projectionCommitted,
  projectionRows0250,
} from '../../words/projection';

type Fact = readonly [words: string, amount: string];
/** A report of an older service has no working. */
type Projected = Omit<ReportLine, 'projection'> & { projection?: ProjectionWorking };

/**
 * Adds to a component what is left of it, in quantity and in money, and the pieces of the formula
 * that the rows print. The amount comes from `componentToCome` and is not multiplied out again
 * here.
 */
function restOf(component: EngineComponent, isAlone: boolean) {
  const { qty_left: left, amount_minor: minor } = componentToCome(component, isAlone);
  // The latest rate is used only if the component asks for it and has one; otherwise the set rate
  // holds. `??` lets a latest rate of 0 stand.
  const rate = (component.rate_rule === 'latest' ? component.latest_rate_minor : null) ?? component.rate_minor;
  const counted = `${oneDecimal(left)} ${component.key ? driverKeyWords(component.key) : 'units'}`;
  return { ...component, left, minor, rate, counted, factor: (component.factor_milli ?? 1000) / 1000 };
}

type Rest = ReturnType<typeof restOf>;

/**
 * Puts all components measured in litres into one row. With 300 engine hours planned and 200 done,
 * at 180 L each, it reads 100 × 180 L = 18,000 L, and at €1.50 the amount is 2,700,000 minor
 * units.
 */
function litresRow(rests: readonly Rest[], ccy: string): ProjectionRow[] {
  const [first] = rests;
  if (!first) return [];
  const parts = rests.map(({ counted, factor }) => `${counted} × ${oneDecimal(factor)} L`).join(' + ');
  const litres = oneDecimal(sumBy(rests, ({ left, factor }) => left * factor));
  const words = `Still to run · ${parts} = ${litres} L × ${screenMoney2(first.rate, ccy)}`;
  return [{ words, minor: sumBy(rests, ({ minor }) => minor) }];
}

/** What is still to come on a line that follows use, from its components alone. */
export function workedOut(components: readonly EngineComponent[], ccy: string): ProjectionRow[] {
  const isAlone = components.length === 1;
  const rests = components.map((component) => restOf(component, isAlone));
  // A group without members is missing from the result, hence the two defaults.
  const { litres = [], others = [] } = Object.groupBy(rests, ({ unit }) => (unit === 'L' ? 'litres' : 'others'));
  const rows = others.flatMap(({ key, qty, sub, left, minor, rate, counted, factor }) => {
    const label = sub && !isAlone ? capitalize(sub) : 'Still to come';
    // A base with a quantity of one is either still to come or done, so it needs no formula. Once
    // nothing is left, the empty array removes its row.
    if (key === 'base' && qty === 1) return left > 0 ? { words: `${label} · the base still to come`, minor } : [];
    // A factor of 1 would say nothing, so it is left out: 10 units at €4 read "10 … × €4".
    return {
      words: `${label} · ${joinPresent([counted, factor !== 1 && oneDecimal(factor), mx(rate, ccy)], ' × ')}`,
      minor,
    };
  });
  // Litres come first wherever they stood among the components.
  return [...litresRow(litres, ccy), ...rows];
}

/**
 * Takes the best account there is. The report's own working is shown to the cent, while amounts
 * worked out here carry "≈" and no cents.
 */
function stillToCome({ projection, components = [], method, to_come_minor }: Projected, ccy: string): Fact[] {
  const about = (minor: number) => `≈ ${screenMoney0(minor, ccy)}`;
  const worked = projection
    ? projectionRows0250(projection, ccy, method).map(({ words, minor }): Fact => [words, screenMoney2(minor, ccy)])
    : workedOut(components, ccy).map(({ words, minor }): Fact => [words, about(minor)]);
  // No rows come from a line without components, or from one whose base is done. Such a line falls
  // back to the single figure `to_come_minor`.
  if (worked.length > 0) return worked;
  const planned = WORDS.projection[method === 'pct_of_lines' ? 'still_to_come_share' : 'still_to_come'];
  return [[method === 'driver' ? 'Still to come · the use still to come × its rate' : planned, about(to_come_minor)]];
}

export function projectionFacts(line: Projected, basis: Basis, ccy: string): { rows: Fact[]; total: Fact } {
  const words = WORDS.projection;
  // A report without working gets the least that `projectionCommitted` can read. `stillToCome`
  // below is still given the plain `line`, so it sees that the working is absent and goes by the
  // components.
  const projection = line.projection ?? { still_to_come_minor: line.to_come_minor, committed_covers: false };
  const covered = projectionCommitted({ ...line, projection });
  // The rows follow the order of the sum: what is spent, what is committed, what is still to come,
  // then the words on cover. A commitment of zero gets no row, so the position of the later ones
  // is not fixed.
  const rows: Fact[] = [[basis === 'paid' ? words.paid : words.spent, screenMoney2(line.spent_minor, ccy)]];
  if (line.committed_minor !== 0) rows.push([words.committed, screenMoney2(line.committed_minor, ccy)]);
  rows.push(...stillToCome(line, ccy));
  if (covered) rows.push([covered.words, screenMoney0(covered.minor, ccy)]);
  // False when the projection is on budget, and `joinPresent` then shows the total alone.
  const delta = line.delta_minor !== 0 && screenSigned0(line.delta_minor, ccy);
  return { rows, total: [words.projected, joinPresent([screenMoney2(line.projected_minor, ccy), delta])] };
}
