/** What a plan that waits for a decision changes against the version, or the year, that it would replace. */
import { indexBy, sumBy, uniqueBy } from '#shared/collections';
import { compareText } from '#shared/text';
import { isOneOf } from '#shared/values';
import { big, rhu } from '../engine/exact';
import { headInfo } from '../heads';
import { inTotal } from '../plan/bodies';
import type { Keyed, LineBody, PlanBody } from '../plan/records';
import { say } from '../words/fill';
import { howFacts, method } from '../words/how';
import { reason } from '../words/reasons';
import type { ChangeRow, Changes, ChangesBase } from './records';

type Line = Keyed<LineBody>;

/** Each head goes by the name of its first line. */
export function headNamesOf(lines: readonly Line[]): Record<string, string> {
  const firsts = uniqueBy(lines, ({ body }) => body.head);
  // A line without a head gives an empty array, which flatMap drops, so the record holds no entry
  // under an empty key.
  return Object.fromEntries(firsts.flatMap(({ body }) => (body.head ? [[body.head, body.name]] : [])));
}

/**
 * Null means that there is nothing to compare: no base, or a plan in a state other than the three
 * that wait for a decision. The total is taken from the counted lines and not from the rows, yet
 * the two agree, because the rows leave out only groups whose sum has not moved.
 */
export function whatChanged(
  plan: PlanBody,
  lines: readonly Line[],
  base: ChangesBase | null,
  rosterYear: number | null,
): Changes | null {
  if (!base || !isOneOf(plan.status, ['draft', 'revising', 'proposed'])) return null;

  const currency = plan.currency.toUpperCase();
  // The largest change comes first whichever way it goes, so -500 stands before 300. Equal changes
  // go by line id, which keeps the order the same from run to run.
  const rows = changeRows(plan, lines, base, rosterYear).sort(
    (left, right) => Math.abs(right.delta_minor) - Math.abs(left.delta_minor) || compareText(left.line, right.line),
  );
  const total = difference(yearOf(base.lines.filter(inTotal)), yearOf(lines.map(({ body }) => body).filter(inTotal)));
  const against = { kind: base.kind, fiscal_year: base.fiscal_year, version: base.version };
  const words = say(`changes.against.${base.kind}`, against, currency);
  // Without a share to show, the title without one is chosen, and the 0 for delta_bp merely fills
  // the argument.
  const title = say(
    total.delta_bp === null ? 'changes.title' : 'changes.title_bp',
    { against: words, delta_minor: total.delta_minor, delta_bp: total.delta_bp ?? 0 },
    currency,
  );
  return { against: { ...against, words }, title, ...total, lines: rows };
}

function yearOf(lines: readonly { annual_minor: number }[]): number {
  return sumBy(lines, (line) => line.annual_minor ?? 0);
}

/**
 * The share is in hundredths of a percent: from 200,000 to 230,000 is 30,000 × 10,000 / 200,000 =
 * 1,500. The product is a bigint because it can outgrow what a number holds exactly. From 0 there
 * is no share, hence null.
 */
function difference(from: number, to: number) {
  const share = from === 0 ? null : rhu(big(to - from) * 10_000n, from);
  return { from_minor: from, to_minor: to, delta_minor: to - from, delta_bp: share };
}

function changeRows(plan: PlanBody, lines: readonly Line[], base: ChangesBase, rosterYear: number | null): ChangeRow[] {
  // Another year's lines have other ids, so years are compared by head, and the lines without one by name.
  const keyOf = (id: string, head: string | null, name?: string) =>
    base.kind === 'previous_year' ? head || name || id : id;
  const keyOfRow = ({ qzid, body }: Line) => keyOf(qzid, body.head, body.name);
  const counted = lines.filter(({ body }) => inTotal(body));
  const namesBefore = new Map(base.bodies.map(({ qzid, body }) => [qzid, body.name]));
  // Lines of the base carry no name, so it is looked up among the base's bodies by id. Without a
  // head or a name, a line is keyed by its id even between years.
  const before = Map.groupBy(base.lines.filter(inTotal), ({ line, head }) => keyOf(line, head, namesBefore.get(line)));
  const now = Map.groupBy(counted, keyOfRow);
  const bodiesBefore = indexBy(base.bodies.toReversed(), keyOfRow);
  const names = headNamesOf(lines);
  const { fiscal_year } = plan;
  const currency = plan.currency.toUpperCase();

  const changed = [...now].flatMap(([key, group]): ChangeRow[] => {
    const change = difference(yearOf(before.get(key) ?? []), yearOf(group.map(({ body }) => body)));
    const [first] = group;
    // A line that the base lacks is listed even at 0, while one that both sides have must differ
    // in amount.
    if (!first || (before.has(key) && change.delta_minor === 0)) return [];
    // Where several lines share a key, the figures are those of the whole group, but id, name and
    // reason come from its first line.
    const { qzid, body } = first;
    const context = {
      fiscal_year,
      roster_minor: rosterYear,
      names,
      was_missing: !before.has(key),
      base_minor: shareBaseOf(body, counted),
      how: method(howFacts(body, plan, fiscal_year, {}, names), currency),
    };
    const { from, text } = reason(body, bodiesBefore.get(key)?.body, context, currency);
    const line = { line: qzid, head: body.head ?? null, name: body.name ?? '', bucket: body.bucket ?? 'single' };
    return [{ ...line, ...change, reason: { from, text } }];
  });

  // A line that is still in the plan but no longer passes inTotal counts as removed too, because
  // `now` holds only counted lines.
  const removed = [...before].flatMap(([key, group]): ChangeRow[] => {
    const [first, last] = [group[0], group.at(-1)];
    if (!first || !last || now.has(key) || yearOf(group) === 0) return [];
    const name = bodiesBefore.get(key)?.body.name ?? headInfo(last.head)?.name ?? '';
    const { from, text } = reason(null, null, { fiscal_year }, currency);
    const line = { line: first.line, head: last.head ?? null, name, bucket: last.bucket ?? 'single' };
    return [{ ...line, ...difference(yearOf(group), 0), reason: { from, text } }];
  });
  return [...changed, ...removed];
}

/**
 * The share's own head is left out, so that a line is no part of its own base: with heads A and B
 * on a line of head B, only A's lines are summed. A line without pct gives 0.
 */
function shareBaseOf(share: LineBody, lines: readonly Line[]): number {
  const heads = (share.pct?.heads ?? []).filter((head) => head !== share.head);
  return yearOf(lines.map(({ body }) => body).filter((body) => isOneOf(body.head, heads)));
}
