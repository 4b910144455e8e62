/** A charter that ended lately, from the statement of its advance to the settled refund. */
import type { CharterCard } from '#core/budget/service/charters';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import type { Child } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { toneOf } from '#pages/kit/tone';
import { joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { MINUS } from '#shared/written-money';
import { note } from '../../parts/text';
import { screenMoney0, screenMoney2 } from '../../words/money';
import { nameInRole } from '../../words/people';
import { type ApaAfter, heldFor, waitingLateBill } from '../advance/after';
import { chartererOwes, lateDayWords, refundDays, statementRows, trueUpApprovedWords } from '../advance/after-words';
import { charterNo, weekName } from '../advance/week-words';
import { costsButton } from './costs-sheet';
import { type ChartersContext, openApa, zoneOf } from './model';
import { box, charterCard, daysWords, type Facts, resultFigure } from './parts';

/**
 * What the columns of the card share. `afterDetail` builds it once, so the statement, refund and
 * held-back sums all go through the same `money`. The week's fee and commission don't: they are
 * written with `ctx.ccy()`, and the two must not be swapped where the advance has a currency of
 * its own.
 */
interface Ended {
  ctx: ChartersContext;
  each: CharterCard;
  after: ApaAfter;
  /** In the advance's currency. */
  money: (minor: number) => string;
}

function weekColumn({ ctx, each, after, money }: Ended): Child[] {
  const { period, week } = each;
  const { guest_days, food_bar_per_guest_day_minor: perDay, seq } = after.statement;
  const ccy = ctx.ccy();
  // Null where the card has no week. It is turned into undefined below, so `resultFigure` is then
  // called as if without these words.
  const how =
    week &&
    `week result · fee ${screenMoney0(week.fee_minor, ccy)} − commission ${screenMoney0(week.commission_minor, ccy)}`;
  return [
    resultFigure(each, ccy, how ?? undefined),
    ...box('The week', [
      ['Dates', joinPresent([daysWords(each), charterNo(period)])],
      period.guests ? ['Guests', `${period.guests} · ${guest_days} guest-days`] : null,
      isPresent(perDay) && ['Food and bar a guest-day', money(perDay)],
      [`Statement ${seq}`, after.sentWords],
    ]),
  ];
}

/** Who is paid back: the broker, or the firm of whoever acknowledged the statement. */
function payeeWords({ each, after }: Ended): string {
  // The acknowledgement is read as "name, firm": split at the comma and space, its second part is
  // "firm". Where it has no such comma there is no second part, and the refund is said to go to
  // the charterer.
  const name = each.period.charter.broker.name ?? after.ack?.by?.split(', ')[1];
  return name ? `${name} (client account)` : 'the charterer';
}

/**
 * Null when the statement holds nothing back. `trued` is tested before the rest is put together,
 * because once there is a second statement the money no longer waits for an invoice.
 */
function heldWords({ after, money }: Ended): string | null {
  const { statement, held, late, trued } = after;
  if (statement.holdback_minor <= 0) return null;
  if (trued) return `Statement 2 settles the ${money(statement.holdback_minor)} that were held back.`;
  // "Engine oil invoice" becomes "Engine oil", as the sentence ends in "until its invoice comes"
  // and would say the word twice. The supplier is named in brackets after the order, so without an
  // order it is left out too.
  const thing = heldFor(statement.note)?.replace(/ invoice$/i, '');
  const order = late?.order ?? held?.order;
  const supplier = late?.supplier ?? held?.supplier;
  const where = order ? ` of ${order}${supplier ? ` (${supplier})` : ''}` : '';
  return `${money(statement.holdback_minor)} stays held back${thing ? ` for the ${thing}` : ''}${where} until its invoice comes.`;
}

/**
 * Shown until the refund is matched. The top-up is tested first: a statement that asks for money
 * and refunds 0 would otherwise end in the words that nothing is refunded now.
 */
function nextColumn(ended: Ended): Child[] {
  const { ctx, after, money } = ended;
  const { refund_now_minor, top_up_due_minor } = after.statement;
  const held = heldWords(ended);
  if (top_up_due_minor > 0) {
    return box(
      'Next',
      [['Top-up due', money(top_up_due_minor)]],
      note('The charter spent more than its APA. Asking for the top-up makes the invoice to the charterer.'),
    );
  }
  const manager = nameInRole(ctx, 'manager') ?? 'the manager';
  if (refund_now_minor === 0) {
    return box('Next', [], note('Nothing is refunded now, so no bill goes to To Pay.'), held && note(held));
  }
  // Where there are no days to tell, the whole box is left out, but the note on the bill in To Pay
  // still stands.
  const days = refundDays(after.refund, zoneOf(ctx), after.dueOn);
  return [
    ...box('Next', days ? [['Refund', days]] : []),
    note(
      `The refund ${money(refund_now_minor)} goes to To Pay as a bill to ${payeeWords(ended)}. Once it is approved there, ${manager} pays it from the APA account.`,
    ),
    held && note(held),
  ];
}

/**
 * Takes the place of `nextColumn` once the refund or top-up is matched. A late bill that still
 * waits adds its own rows and, where the charterer owes for it, a note.
 */
function settledColumn({ ctx, each, after, money }: Ended): Child[] {
  const { refund, late, heldMinor, held, trued, trueUp } = after;
  const waiting = waitingLateBill(after);
  const heldAt = joinPresent([late?.order ?? held?.order, late?.supplier ?? held?.supplier], ', ');
  // Needs both the second statement and its true-up; with either missing, the row is left out.
  const approved = trued && trueUp && trueUpApprovedWords(trueUp, zoneOf(ctx));
  const what = refund?.kind === 'top_up' ? 'Top-up' : 'Refund';
  const facts: Facts = [
    [what, refundDays(refund, zoneOf(ctx), null) || 'matched'],
    heldMinor > 0 && ['Held back', joinPresent([money(heldMinor), heldAt])],
    approved ? ['Refund approved', approved] : null,
    ...(waiting ? lateFacts(waiting, after, money) : []),
  ];
  // Falls back to the plan's currency just as `afterDetail` does for `money`. Change one without
  // the other and the note could name another currency than the rows above it.
  const owes = waiting && chartererOwes(waiting.due_from_charterer_minor, each.apa?.currency ?? ctx.ccy());
  return box(
    `${what} · settled`,
    facts,
    owes && note(`${owes} The late bill is paid in To Pay, from the APA account.`),
  );
}

/**
 * Shows how the late bill changes what was held back. With an estimate of 3,000, a bill of 2,600
 * and 1,000 held back, the difference is −400, so the row reads "= 1,000 + 400" beside a refund of
 * 1,400. The refund itself is read from `refund_minor`, not worked out here, so the sum in words
 * holds as long as that figure follows the same rule.
 */
function lateFacts(late: NonNullable<ApaAfter['late']>, { statement }: ApaAfter, money: Ended['money']): Facts {
  const difference = late.actual_minor - late.estimate_minor;
  const size = money(Math.abs(difference));
  const which = late.number ?? late.supplier ?? 'A bill';
  return [
    ['Late bill', joinPresent([which, money(late.actual_minor), lateDayWords(late)])],
    [difference < 0 ? 'Below the estimate' : 'Above the estimate', size],
    [
      `Refund on statement ${statement.seq + 1}`,
      money(late.refund_minor),
      `= ${money(statement.holdback_minor)} ${difference < 0 ? '+' : MINUS} ${size}`,
    ],
  ];
}

export function afterDetail(ctx: ChartersContext, each: CharterCard, after: ApaAfter): HTMLElement {
  const ccy = each.apa?.currency ?? ctx.ccy();
  const money = (minor: number) => screenMoney2(minor, ccy);
  const ended: Ended = { ctx, each, after, money };
  const { refund, statement } = after;
  // Picks both the chip and the third column, so the two can't disagree. As a constant it also
  // tells the compiler that `refund` is present where its amount is written into the chip.
  const isSettled = refund?.state === 'matched';
  const what = refund?.kind === 'top_up' ? 'top-up' : 'refund';
  const state = isSettled
    ? chip(`Settled · ${what} ${money(refund.minor)} matched`, 'ok')
    : chip(after.word, toneOf(after.tone));
  // Shared by the true-up and the close: both open the same sheet, which is given the charter's id
  // and not which of the buttons was pressed.
  const open = () => openApa(ctx, each);
  const actions = row(
    { wrap: true, justify: 'end' },
    costsButton(ctx, each),
    waitingLateBill(after) && button('True-up for a late bill…', { onClick: open }),
    button(`Close APA · ${weekName(each, 'the charter')}`, { kind: 'primary', onClick: open }),
  );
  // The rows come with amounts in minor units and are put into words here. `as const` keeps each
  // one a pair of label and text instead of a loose array.
  const rows = statementRows(statement).map(([label, minor]) => [label, money(minor)] as const);
  return charterCard(
    each,
    state,
    [
      weekColumn(ended),
      box(`Statement ${statement.seq} · APA`, rows),
      isSettled ? settledColumn(ended) : nextColumn(ended),
    ],
    actions,
  );
}
