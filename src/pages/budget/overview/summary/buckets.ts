/** How far each bucket has come, as a bar with its runway. */
import { card } from '#pages/kit/card';
import { type Content, el } from '#pages/kit/el';
import { muted, strong, toned } from '#pages/kit/text';
import type { ReportBucket, ReportReserve } from '#shared/budget/report/records';
import { joinPresent } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { shortMonthText } from '#shared/written-days';
import { paidInWords } from '../../charter/advance/week-words';
import type { YearContext } from '../../frame/context';
import { spentTitle } from '../../lines/rows';
import { bar, barLegend } from '../../parts/figures';
import { bucketBar } from '../../parts/line-row';
import { note } from '../../parts/text';
import { BUCKET_SUB, BUCKET_WORDS, linesOfBucket, pusherNames, runwayWords } from '../../words/lines';
import { screenMoney0, screenSigned0 } from '../../words/money';

/**
 * Keyed by bucket. A bucket without an entry here gets no paragraph, as `bucketRow` checks the key
 * first.
 */
const DESCRIPTIONS = {
  planned:
    'Money that does not depend on how much the yacht is used: crew, insurance, management, flag and class, winter berth, comms, crew mess (it follows crew-days), routine maintenance.',
  operational:
    'Money that follows owner trips and use: owner-paid fuel, marinas, owner and guest food, interior stores, deck and toys, unplanned repairs, travel. Charter costs paid from the APA are not here.',
};

/**
 * Stacks a row for each bucket of the report, and for a vessel the reserve and the APA note as
 * well. Other plans get a plain title and rows without the bucket's subtitle and description. The
 * reserve has its own row because its money is a transfer and does not belong to the spending
 * buckets.
 */
export function bucketsCard(ctx: YearContext): HTMLElement {
  const { report } = ctx;
  const isYacht = report.plan.kind === 'vessel';
  return card(
    { title: isYacht ? 'Planned and Operational' : 'The year' },
    report.buckets.map((bucket) => bucketRow(ctx, bucket, isYacht)),
    isYacht && report.reserve && reserveRow(report.reserve, ctx.ccy()),
    barLegend({
      paid: spentTitle(report.plan.basis),
      committed: 'Committed',
      tick: 'The black tick is the plan to date',
    }),
    isYacht && advanceNote(ctx),
  );
}

/**
 * Gives buckets and the reserve the same frame: title and figures on one line, then whatever the
 * caller adds, such as a bar and a note.
 */
function progressRow(title: string, figures: Content, ...rest: Content[]): HTMLElement {
  return el(
    'div',
    { class: 'b2-progress' },
    el('div', { class: 'b2-split' }, el('h4', {}, title), muted(figures)),
    ...rest,
  );
}

/**
 * Puts a bucket's spent, committed and budgeted money over its bar, then the runway and the
 * projection. The bar's label repeats the main figures in words, for those who cannot read them
 * off the drawing.
 */
function bucketRow(ctx: YearContext, figures: ReportBucket, isYacht: boolean): HTMLElement {
  const { bucket, delta_minor, will_not_last } = figures;
  const ccy = ctx.ccy();
  const [spent, budget] = [screenMoney0(figures.spent_minor, ccy), screenMoney0(figures.budget_minor, ccy)];
  // The word follows the plan's basis, because on the incurred basis the amount also covers costs
  // that are not paid yet.
  const how = ctx.report.plan.basis === 'paid' ? 'paid' : 'spent';
  // Looks for the one line that pushes the bucket up, and only when the projection runs over.
  // Otherwise this is false and the outlook names no line.
  const pusher = delta_minor > 0 && pusherNames(linesOfBucket(ctx.report, bucket), 1);
  // Parts that do not apply are left out: a zero difference is not written as "+0", and the
  // warning about the season is kept for the operational bucket.
  const outlook = joinPresent([
    `projected ${screenMoney0(figures.projected_minor, ccy)}`,
    delta_minor !== 0 && `${screenSigned0(delta_minor, ccy)}${pusher ? ` (${pusher})` : ''}`,
    bucket === 'operational' && will_not_last && 'it will not last the season',
  ]);
  // The outlook is coloured only when the difference is above zero: bad if the money will not
  // last, a warning if it will. At or below zero it stays plain, whatever `will_not_last` says.
  return progressRow(
    joinPresent([BUCKET_WORDS[bucket], isYacht && BUCKET_SUB[bucket]]),
    [strong(spent), ` ${how} · ${screenMoney0(figures.committed_minor, ccy)} committed · of ${budget}`],
    bucketBar(ctx, figures, `${BUCKET_WORDS[bucket]}: ${how} ${spent} of ${budget}. Open these lines.`),
    note(`${runwayWords(figures, ccy)} · `, delta_minor > 0 ? toned(will_not_last ? 'bad' : 'warn', outlook) : outlook),
    isYacht && isKeyOf(bucket, DESCRIPTIONS) && el('p', { class: 'k-figure-note' }, DESCRIPTIONS[bucket]),
  );
}

/**
 * Shows what was moved into the reserve against the year's target, with the account's state in the
 * note below.
 */
function reserveRow(reserve: ReportReserve, ccy: string): HTMLElement {
  const { target_annual_minor, moved_minor, behind_minor, balance_minor, next_call: call } = reserve;
  const money = (minor: number) => screenMoney0(minor, ccy);
  // A null balance is unknown and is left out, while a balance of zero is a fact and is shown.
  // Being behind is mentioned only above zero, and the next call only when there is one.
  const facts = joinPresent([
    `${money(reserve.monthly_minor)} a month into the reserve account`,
    balance_minor !== null && `balance ${money(balance_minor)}`,
    behind_minor > 0 && `${money(behind_minor)} behind`,
    call &&
      `next call: ${call.what.toLowerCase()}, ${shortMonthText(call.from)}–${shortMonthText(call.to)}, estimate ${money(call.estimate_minor)}`,
    'a transfer, not spend',
  ]);
  return progressRow(
    `${BUCKET_WORDS.reserve} · ${BUCKET_SUB.reserve}`,
    [strong(money(moved_minor)), ` moved this year · of ${money(target_annual_minor)}`],
    bar(target_annual_minor, moved_minor, 0),
    note(facts),
  );
}

/**
 * Tells the reader why APA money is missing from the totals above. There is no note when nothing
 * was received and nothing topped up. With top-ups alone the note still appears and states the
 * received amount as well.
 */
function advanceNote({ report, charters }: YearContext): HTMLElement | null {
  const { apa } = report.totals;
  if (apa.received_minor === 0 && apa.topups_minor === 0) return null;
  // Carries its own leading space, so the sentence closes up properly when there were no top-ups.
  const topUps = apa.topups_minor === 0 ? '' : ` plus ${paidInWords(charters, report, 'topups_minor')} in top-ups`;
  return note(
    `APA money for charters is kept apart: ${paidInWords(charters, report, 'received_minor')} received in advance this year${topUps}, not in these totals.`,
  );
}
