/** Every charter of the year in one row, with what it brought in and where its advance stands. */
import type { CharterCard } from '#core/budget/service/charters';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip, plainDot } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { type Column, table } from '#pages/kit/table';
import { muted, strong } from '#pages/kit/text';
import { type Tone, toneOf } from '#pages/kit/tone';
import { joinPresent, plural } from '#shared/text';
import { dayLong } from '#shared/written-days';
import { isViewOnly } from '../../frame/context';
import { sideways } from '../../lines/rows';
import { note } from '../../parts/text';
import { spanOf } from '../../words/days';
import { screenMoney0, screenMoney2 } from '../../words/money';
import { waitingLateBill } from '../advance/after';
import { apaCell } from '../advance/after-words';
import {
  apaState,
  guestDayChip,
  isOpen,
  justEnded,
  pct1,
  sumsInWords,
  weekName,
  weekWords,
} from '../advance/week-words';
import { afterOf, type ChartersContext, detailOf, openApa, referenceDay, refundsWords, topUpsWords } from './model';

const NOT_WORKED_OUT = '—';

/** As agreed while there is no rate that brings it into the plan's currency. */
export function feeOf({ week, period: { charter } }: CharterCard, ccy: string): { minor: number; currency: string } {
  // Amount and currency must be chosen together. A fee of 6,000,000 minor units agreed in USD
  // stays 6,000,000 USD while there is no week; once there is one, `week.fee_minor` goes with the
  // plan's currency.
  return week
    ? { minor: week.fee_minor, currency: ccy }
    : { minor: charter.fee_minor ?? 0, currency: charter.currency ?? ccy };
}

/** A value, and under it what it means. */
function withNote(value: Content, note: string | null): Content {
  // Content can be one item or a list, so the pair is flattened by one level. Without a note the
  // value is returned untouched.
  return note ? [value, el('div', { class: 'k-muted' }, note)].flat() : value;
}

function nameCell(ctx: ChartersContext, each: CharterCard, isSelected: boolean, full: boolean): Content {
  const isConfirmed = isOpen(each, referenceDay(ctx)) && each.period.status === 'confirmed';
  const name = row(
    { wrap: true },
    isSelected ? strong(weekName(each)) : weekName(each),
    isConfirmed && chip('confirmed', 'accent'),
    full && isSelected && chip('selected'),
  );
  return withNote(name, spanOf(each.period));
}

function guestDayCell(ctx: ChartersContext, each: CharterCard): Content {
  const { guest_day } = each;
  // The stored figure goes first and is in the plan's currency. The one from the statement, used
  // when there is none, is in the APA's currency and is shown with cents.
  if (guest_day) {
    const { word, tone } = guestDayChip(guest_day.state);
    return row({ wrap: true }, screenMoney0(guest_day.minor, ctx.ccy()), chip(word, toneOf(tone)));
  }
  // Tested below with `typeof`, so that a figure of 0 is shown as an amount and only a missing one
  // gives the dash.
  const minor = afterOf(ctx, each)?.statement.food_bar_per_guest_day_minor;
  return typeof minor === 'number'
    ? row({ wrap: true }, screenMoney2(minor, each.apa?.currency ?? ctx.ccy()), chip('ok', 'ok'))
    : NOT_WORKED_OUT;
}

function matchedDay({ refund }: CharterCard): string | null {
  // Only a matched refund has a day to tell. `matched_on` is preferred, and the refund's own day
  // stands in for it.
  const day = refund?.state === 'matched' && (refund.matched_on ?? refund.on);
  // Cuts the first word and the space after it, so a day written "Tue 3 August" would read "3
  // August".
  return day ? `matched ${dayLong(day).replace(/^\w+ /, '')}` : null;
}

/**
 * Takes the first case that fits: still open, ended with a next step, or neither. The order
 * matters, since the last case relies on the first two having returned.
 */
function advanceCell(ctx: ChartersContext, each: CharterCard, full: boolean): Content {
  const ccy = each.apa?.currency ?? ctx.ccy();
  const day = referenceDay(ctx);
  const open = (words: string) => linkButton(words, () => openApa(ctx, each));
  if (isOpen(each, day)) {
    // Comes from the detail, which may be absent; then only the received sum is told. A balance of
    // 0 is a number and is still shown as left.
    const left = detailOf(ctx, each)?.figures.balance_minor;
    const words = joinPresent([
      `${screenMoney0(each.apa?.received_minor ?? 0, ccy)} received`,
      typeof left === 'number' && `${screenMoney0(left, ccy)} left`,
    ]);
    return row({ wrap: true }, chip('Open', 'accent'), muted(words), full && open('Close APA…'));
  }
  const after = afterOf(ctx, each);
  if (after) {
    const { chip: state, sub } = apaCell(after, ccy);
    // The link names the step that is due. It appears only in the full table, and not for a
    // view-only reader, who still sees the state and its words.
    const action = waitingLateBill(after) ? 'True-up for a late bill…' : `Close APA · ${weekName(each, 'the charter')}`;
    return row(
      { wrap: true },
      chip(state, toneOf(after.tone)),
      sub && muted(sub),
      full && !isViewOnly(ctx) && open(action),
    );
  }
  // No step is waiting here. A view-only reader sees the day the refund was matched, if it was;
  // others get a link to close, only in the full table and only for a charter that has just ended.
  const { words, tone } = apaState(each, day);
  return row(
    { wrap: true },
    chip(words, toneOf(tone)),
    isViewOnly(ctx) && muted(matchedDay(each) ?? ''),
    full && !isViewOnly(ctx) && justEnded(each, day) && open('Close APA…'),
  );
}

function legend(ctx: ChartersContext, shown: CharterCard | null, full: boolean): HTMLElement {
  const key = (tone: Tone, words: string) => el('span', { class: 'k-row' }, plainDot(tone), words);
  // The accent dot takes the word of the selected charter's next step. With nothing selected, or
  // no step, it means "Open".
  const word = shown && afterOf(ctx, shown)?.word;
  return el(
    'span',
    { class: 'k-row k-muted' },
    key('ok', full ? 'Settled' : 'Settled or closed'),
    key('accent', word ?? 'Open'),
  );
}

function noteWords(ctx: ChartersContext, full: boolean): string {
  const result = 'Week result = fee − commission − the week’s own costs.';
  // The short table explains only the formula. With a fee of 50,000, a commission of 7,500 and
  // costs of 4,000, the result is 38,500.
  if (!full) return result;
  const day = referenceDay(ctx);
  const { charters } = ctx.charters;
  // Both searches stop at the first match in the order of the list, so the note names one charter
  // at most: the open one if there is one, or else the one that has just ended.
  const open = charters.find((each) => isOpen(each, day));
  const ended = charters.find((each) => justEnded(each, day));
  const holds = 'Trips & APA holds its APA.';
  // On the starting day itself the comparison is false and the word is "opened". Without an open
  // charter the word is not used.
  const opens = open && open.period.starts_on > day ? 'opens' : 'opened';
  const opened = open && `The ${weekName(open)} week ${opens} on ${dayLong(open.period.starts_on)}: ${holds}`;
  const over = ended && `The ${weekName(ended)} week ended on ${dayLong(ended.period.ends_on)}: ${holds}`;
  const apart = 'Charter costs paid from the APA stay on the APA, never in the owner’s budget.';
  return joinPresent([result, apart, opened ?? over], ' ');
}

/** With `full`, the list leads the page and has room for food and bar. */
export function weeksTable(ctx: ChartersContext, shown: CharterCard | null, { full }: { full: boolean }): HTMLElement {
  const { charters } = ctx.charters;
  const ccy = ctx.ccy();
  const count = plural(charters.length, 'week');
  // A column that is not wanted is `false` in the list, so the order of the columns can be read
  // here in one place for both sizes of the table.
  const columns: (Column<CharterCard> | false)[] = [
    {
      title: 'Charter',
      wrap: true,
      width: full ? 'max(120px, 10vw)' : undefined,
      // Compares by identity, as `isSelected` does below. `shown` must be the very object from the
      // list of charters; a copy with the same values would mark no row.
      cell: (each) => nameCell(ctx, each, each === shown, full),
      total: count,
    },
    {
      title: 'Fee',
      numeric: true,
      // The cell and the total both go through `feeOf`. Fees may be in different currencies, so
      // the total hands over the list of sums instead of adding up the minor units here.
      cell: (each) => sumsInWords([feeOf(each, ccy)]),
      total: sumsInWords(charters.map((each) => feeOf(each, ccy))),
    },
    { title: 'Week costs', numeric: true, cell: ({ week }) => screenMoney0(week?.costs_minor ?? 0, ccy) },
    {
      title: 'Week result',
      numeric: true,
      cell: ({ week }) => (week ? screenMoney0(week.result_minor, ccy) : NOT_WORKED_OUT),
    },
    {
      title: 'Owner cost',
      wrap: true,
      width: full ? 108 : undefined,
      cell: ({ week }) => (week ? withNote(pct1(week.owner_cost_bp), full ? week.usual_words : null) : NOT_WORKED_OUT),
    },
    full && { title: 'Food and bar a guest-day', wrap: true, cell: (each) => guestDayCell(ctx, each) },
    {
      title: 'APA',
      wrap: true,
      cell: (each) => advanceCell(ctx, each, full),
      total: muted(joinPresent([refundsWords(ctx), topUpsWords(ctx)])),
    },
  ];
  const grid = table({
    label: 'Charter weeks',
    columns,
    rows: charters,
    isSelected: (each) => each === shown,
    rowAttributes: (each) => {
      // Spoken in words, because the dash that stands in the cell tells a listener nothing.
      const result = each.week ? screenMoney0(each.week.result_minor, ccy) : 'not worked out';
      const name = `${weekWords(each)}: week result ${result}. Open it.`;
      return { 'aria-label': name, 'data-key': each.period.qzid };
    },
    onOpen: ({ period }) => {
      // The choice is stored before the repaint, so that the new drawing can find it. The id is
      // kept and not the object.
      ctx.ui.charter = period.qzid;
      ctx.paint();
    },
  });
  return card(
    {
      title: `Charter weeks · ${ctx.fy}`,
      actions: legend(ctx, shown, full),
      flush: true,
      footer: note(noteWords(ctx, full)),
    },
    sideways(grid),
  );
}
