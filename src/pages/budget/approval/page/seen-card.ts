/** The proposal as it stands on the owner's phone. */
import { headlineAmount } from '#pages/kit/amount';
import { banner } from '#pages/kit/banner';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { row, spacer, stack } from '#pages/kit/layout';
import { eyebrow, muted } from '#pages/kit/text';
import { pct } from '#shared/budget/words/formats';
import { pointer } from '#shared/budget/words/screen-formats';
import { maxBy, sumBy } from '#shared/collections';
import { joinPresent, plural } from '#shared/text';
import { drafterOf } from '../../frame/captain-step';
import { isViewOnly, type YearContext } from '../../frame/context';
import { wholeYear } from '../../frame/plan-lines';
import { lineName } from '../../parts/line-table';
import { note } from '../../parts/text';
import { mx, screenMoney0, screenMoney2, screenSigned0 } from '../../words/money';
import { norm } from '../../words/people';
import { commentCounts } from '../comments';
import { changeList, changeRow, phrases, topRises, toWholeUnits } from '../story';
import { otherChangesWords, type Scene, seenFigures } from './words';

/**
 * Every amount in the head of the card comes from seenFigures, not straight from the plan, so that
 * a draft under edit still shows what was proposed. The reserve is the exception and is read from
 * the current report.
 */
export function seenCard(scene: Scene): HTMLElement {
  const {
    ctx,
    isDraft,
    decided,
    proposal,
    request,
    again,
    fy,
    ccy,
    version,
    owner,
    Owner,
    proposer,
    time,
    atTime,
    day,
  } = scene;
  // Null for a draft whose proposal is not among the recorded ones. The headline then shows a dash
  // and the planned and operational parts have no value.
  const seen = seenFigures(scene);
  // People are keyed by the normalized id, so the lookup must pass through norm. A proposer who is
  // not found counts as the captain, and that word then appears in the heading of the note and in
  // the line under it.
  const role = ctx.people[norm(proposal.by)]?.role ?? 'captain';
  const title = isDraft
    ? `What ${owner} saw · Budget ${fy} as proposed on ${scene.shortDay(proposal)}`
    : `What ${owner} sees · Budget ${fy}`;
  // Tests the type, so an amount of 0 is still shown, while null or undefined gives false.
  const part = (minor: number | null | undefined) => typeof minor === 'number' && mx(minor, ccy);
  // For a plan that is no draft, the seen total is itself taken from wholeYear, so the comparison
  // below holds and the changes appear. For a draft it holds only while the total equals the
  // proposed one; with no seen figures, undefined matches no total. At the foot, a request brings
  // its banner, a decided plan brings nothing, and otherwise the owner's buttons appear.
  const content = stack(
    { gap: 4 },
    row(
      { wrap: true },
      headlineAmount(seen ? screenMoney2(seen.total_minor, ccy) : '—', { large: true }),
      decided
        ? chip(decided)
        : chip(isDraft ? joinPresent(['Changes asked', request && time(request)]) : `Proposed v${version}`, 'warn'),
      spacer(),
      muted(
        isDraft || !again
          ? joinPresent([day(proposal), isDraft && 'as proposed'])
          : `proposed again ${atTime(proposal)}`,
      ),
    ),
    keyValues(
      [
        ['Planned', part(seen?.planned_minor)],
        ['Operational', part(seen?.operational_minor)],
        ['Set aside', `${screenMoney0(ctx.report.reserve?.target_annual_minor ?? 0, ccy)} apart`],
      ],
      { spread: true },
    ),
    proposal.note &&
      stack(
        { gap: 1 },
        eyebrow(`The ${role}’s note`),
        el('blockquote', { class: 'b2-quote' }, `“${proposal.note}”`),
        muted(`${proposer} · ${role} · ${isDraft ? day(proposal) : time(proposal)}`),
      ),
    // The changes are those of the plan as it is now, which the owner has not seen once it was edited.
    seen?.total_minor === wholeYear(ctx).totals.budget_minor && changedWithReasons(ctx, isDraft),
    mostCommented(ctx),
    request && isViewOnly(ctx) && note(pointer('changes_asked', { who: drafterOf(ctx) })),
    request
      ? banner({
          title: `Ask for changes… · sent ${time(request)}`,
          text: `${Owner} asked: “${request.comment}”`,
        })
      : !decided && ownersButtons(Owner),
  );
  return card({ title }, content);
}

/** The three largest rises with their reasons and, but for a draft, the other changes in one row. */
export function changedWithReasons(ctx: YearContext, isDraft: boolean): HTMLElement | null {
  const { changes, plan } = ctx.report;
  const ccy = plan.currency;
  if (!changes) return null;
  // Only a null share is left out; a change of 0 still prints its percentage.
  const share = changes.delta_bp === null ? '' : ` (${pct(changes.delta_bp)})`;
  const { top, rest } = topRises(changes.lines);
  // The exact minor amounts are added first and turned into whole units once, so what each line
  // would lose in that step does not pile up in the sum. With no other lines the sum is 0 and goes
  // unused, since the row below needs at least one.
  const others = screenSigned0(toWholeUnits(sumBy(rest, (line) => line.delta_minor)), ccy);
  return changeList(
    `What changed against the ${changes.against.fiscal_year} budget · ${screenSigned0(changes.delta_minor, ccy)}${share}`,
    top.map((line) =>
      changeRow(lineName(line.name, line.head), line.reason.text, screenSigned0(line.delta_minor, ccy)),
    ),
    !isDraft &&
      rest.length > 0 &&
      changeRow(plural(rest.length, 'more line'), phrases(otherChangesWords(ctx, rest)), others),
  );
}

/**
 * The counts from commentCounts go before the number in the report, even when they are 0. With no
 * lines, or when the highest count is 0, no note appears.
 */
function mostCommented(ctx: YearContext): Content {
  const counts = commentCounts(ctx);
  const lines = ctx.report.lines.map(({ qzid, name, comments }) => ({ name, count: counts[qzid] ?? comments }));
  const most = maxBy(lines, ({ count }) => count);
  return most && most.count > 0 && note(`${plural(most.count, 'comment')} on ${most.name}`);
}

/**
 * A picture of the owner's controls for a reader who is not the owner: all are disabled and have
 * no click handler. The name arrives capitalized because it opens the tooltip and the note.
 */
function ownersButtons(owner: string): HTMLElement {
  const theirs = { disabled: true, title: `${owner}’s, on iPhone and in the online bank` };
  return stack(
    { gap: 2 },
    row(
      { wrap: true },
      button('Approve budget', { ...theirs, kind: 'primary' }),
      button('Ask for changes…', theirs),
      button('Comment on a line', theirs),
    ),
    note(`${owner}’s buttons · on iPhone and in the online bank`),
  );
}
