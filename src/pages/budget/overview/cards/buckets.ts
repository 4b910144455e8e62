/** The two buckets of a yacht's budget, and the reserve beside them. */
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import type { ReportBucket, ReportReserve } from '#shared/budget/report/records';
import { joinPresent } from '#shared/text';
import { shortMonthName, shortMonthText } from '#shared/written-days';
import { isOver, type YearContext } from '../../frame/context';
import { badWhen, bigMoney } from '../../parts/figures';
import { bucketBar } from '../../parts/line-row';
import { note } from '../../parts/text';
import { BUCKET_SUB, BUCKET_WORDS, WILL_NOT_LAST } from '../../words/lines';
import { mx, screenMoney0, screenSigned0 } from '../../words/money';

/**
 * Draws the report's buckets in their own order, then the reserve if the report has one. The
 * top-up card comes last, only when `isOver` is false and the context fills that slot.
 */
export function bucketCards(ctx: YearContext): HTMLElement {
  const { buckets, reserve } = ctx.report;
  return el(
    'div',
    { class: 'b2-cards' },
    buckets.map((bucket) => bucketCard(ctx, bucket)),
    reserve && reserveCard(reserve, ctx.ccy()),
    !isOver(ctx) && ctx.slots.nextTopUp?.(ctx),
  );
}

/**
 * The title has two subtitles to choose from: the planned bucket has its own, and any other bucket
 * takes the operational one. The note at the end appears only when the report flags that the
 * bucket will not last.
 */
function bucketCard(ctx: YearContext, figures: ReportBucket): HTMLElement {
  const { bucket, left_minor, needs_minor, delta_minor } = figures;
  const ccy = ctx.ccy();
  // The projected amount followed by its signed difference, in one cell. A difference above zero
  // marks the row as bad; zero or below leaves it plain.
  const projected = `${mx(figures.projected_minor, ccy)} · ${screenSigned0(delta_minor, ccy)}`;
  return card(
    {
      title: `${BUCKET_WORDS[bucket]} · ${BUCKET_SUB[bucket === 'planned' ? bucket : 'operational']}`,
      class: 'b2-bucket',
    },
    bigMoney(figures.budget_minor, ccy),
    bucketBar(ctx, figures, `${BUCKET_WORDS[bucket]}: open these lines`),
    keyValues(
      [
        [ctx.report.plan.basis === 'paid' ? 'Paid' : 'Spent', mx(figures.spent_minor, ccy)],
        ['Committed', mx(figures.committed_minor, ccy)],
        ['Left', mx(left_minor, ccy)],
        ['The projection needs', mx(needs_minor, ccy)],
        ['Projected', badWhen(delta_minor > 0, projected)],
      ],
      { spread: true },
    ),
    figures.will_not_last && shortfallNote(figures, ccy),
  );
}

/**
 * Two cases, told apart by the sign of what is left. Already over: 500 overspent with 200 still
 * needed reads "500 over its budget" and "needs 200 more". Not yet over: it reads "needs 800 with
 * 300 left". Zero left belongs to the second case.
 */
function shortfallNote(figures: ReportBucket, ccy: string): HTMLElement {
  const { bucket, left_minor, needs_minor } = figures;
  // Shared by both wordings; the first adds "more" to it, and leaves it out when nothing more is
  // needed.
  const needs = `needs ${screenMoney0(needs_minor, ccy)}`;
  // False for the planned bucket, whose note then goes straight to the amounts.
  const season = bucket === 'operational' && 'will not last the season: ';
  const words =
    left_minor < 0
      ? joinPresent([`${screenMoney0(-left_minor, ccy)} over its budget`, needs_minor > 0 && `${needs} more`])
      : [season, `${needs} with ${screenMoney0(left_minor, ccy)} left`];
  return note(chip(WILL_NOT_LAST, 'warn'), ' ', words);
}

/**
 * The large figure is the yearly target, not the balance. A null balance is passed on as null and
 * not written as zero, since not known and empty are different things.
 */
function reserveCard(reserve: ReportReserve, ccy: string): HTMLElement {
  const call = reserve.next_call;
  // Holds a month range only when there is a next call. The note tests `call` again before it
  // prints the range, so a missing call never shows as text.
  const when = call && `${shortMonthName(call.from)}–${shortMonthText(call.to)}`;
  return card(
    { title: 'Set aside · refit & survey reserve', class: 'b2-bucket' },
    bigMoney(reserve.target_annual_minor, ccy),
    keyValues(
      [
        ['Into the reserve', `${screenMoney0(reserve.monthly_minor, ccy)} a month`],
        ['Moved this year', screenMoney0(reserve.moved_minor, ccy)],
        ['Balance', reserve.balance_minor === null ? null : screenMoney0(reserve.balance_minor, ccy)],
      ],
      { spread: true },
    ),
    note(
      'A transfer, not spend.',
      call && ` Next call: ${call.what}, about ${screenMoney0(call.estimate_minor, ccy)}, ${when}.`,
    ),
  );
}
