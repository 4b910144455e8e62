/** The two buckets of a yacht's budget, and the reserve beside them. */
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import type { ReportBucket, ReportReserve } from '#shared/budget/report/records';
import type { YearContext } from '../../frame/context';
import { badWhen, bigMoney } from '../../parts/figures';
import { bucketBar } from '../../parts/line-row';
import { note } from '../../parts/text';
import { monWord } from '../../words/days';
import { BUCKET_SUB, BUCKET_WORDS } from '../../words/lines';
import { money0, mx, signed0 } from '../../words/money';

export function bucketCards(ctx: YearContext): HTMLElement {
  const { buckets, reserve } = ctx.report;
  return el(
    'div',
    { class: 'b2-cards' },
    buckets.map((bucket) => bucketCard(ctx, bucket)),
    reserve && reserveCard(reserve, ctx.ccy()),
    ctx.slots.nextTopUp?.(ctx),
  );
}

function bucketCard(ctx: YearContext, figures: ReportBucket): HTMLElement {
  const { bucket, left_minor, needs_minor, delta_minor } = figures;
  const ccy = ctx.ccy();
  const projected = `${mx(figures.projected_minor, ccy)} · ${signed0(delta_minor, ccy)}`;
  const shortfall = `needs ${money0(needs_minor, ccy)} with ${money0(left_minor, ccy)} left`;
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
    figures.will_not_last &&
      note(chip('Will not last', 'warn'), ' ', bucket === 'operational' && 'will not last the season: ', shortfall),
  );
}

function reserveCard(reserve: ReportReserve, ccy: string): HTMLElement {
  const call = reserve.next_call;
  const when = call && `${monWord(call.from)}–${monWord(call.to)} ${call.to.slice(0, 4)}`;
  return card(
    { title: 'Set aside · refit & survey reserve', class: 'b2-bucket' },
    bigMoney(reserve.target_annual_minor, ccy),
    keyValues(
      [
        ['Into the reserve', `${money0(reserve.monthly_minor, ccy)} a month`],
        ['Moved this year', money0(reserve.moved_minor, ccy)],
        ['Balance', money0(reserve.balance_minor, ccy)],
      ],
      { spread: true },
    ),
    note(
      'A transfer, not spend.',
      call && ` Next call: ${call.what}, about ${money0(call.estimate_minor, ccy)}, ${when}.`,
    ),
  );
}
