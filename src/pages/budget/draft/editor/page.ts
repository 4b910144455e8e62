/** The page on which the captain reworks a draft that the owner has sent back. */

import { segSwitch } from '#pages/charts/switches';
import { button } from '#pages/kit/button';
import type { Content } from '#pages/kit/el';
import { row, spacer } from '#pages/kit/layout';
import { word0250 } from '#shared/budget/words/screen-formats';
import { joinPresent, plural } from '#shared/text';
import { dayLong } from '#shared/written-days';
import { askedBanner, lifeOf } from '../../approval/story';
import { monthsTables, shaped } from '../../approval/story-tables';
import { captainStep } from '../../frame/captain-step';
import type { Head, YearContext } from '../../frame/context';
import { openAside } from '../../frame/side-panel';
import { figureRow, figureTile } from '../../parts/figures';
import { atWords } from '../../words/days';
import { screenMoney0 } from '../../words/money';
import { ownerName, readerRoles } from '../../words/people';
import { addLineSheet } from '../add-line-sheet';
import { linePanel } from '../line-panel';
import { bigTotal, code } from '../parts';
import { setTotalSheet } from '../set-total-sheet';
import { draftState, whatIfOf } from '../state';
import { whatIfActions, whatIfView } from '../what-if';
import {
  baseOf,
  draftLines,
  draftSum,
  exactWords,
  lastShaped,
  monthName,
  planTime,
  proposalDay,
  setAfterAsk,
  standingTotal,
} from '../words';
import { linesCard } from './lines-card';

/**
 * Puts together the draft page: its heading and actions, the request banner, the figures, the
 * table of lines with the open line's panel, and the months. The page has two states, decided by
 * the what-if in the draft's state: while one is held, its own view and actions take the place of
 * the usual ones. The wording depends further on whether a total was set after the owner's request
 * and whether the months were shaped from the calendar.
 */
const PIN_HINT = 'Pin a month to type it by hand: the line keeps its year around it.';

const SHOWN = [
  ['lines', 'Lines'],
  ['months', 'Months'],
] as const;

export function draftView(ctx: YearContext): Content {
  // A what-if takes over the page under the banner, so the tables and the line panel are not built
  // at all.
  const pin = whatIfOf(ctx);
  if (pin) return [requestBanner(ctx), whatIfView(ctx, pin)];
  // Nothing is found when no line is open or the open one is no longer in the report; the panel is
  // then simply left out.
  const open = ctx.report.lines.find(({ qzid }) => qzid === ctx.openLine);
  const words = monthsWords(ctx);
  // The keys match those of SHOWN, because the switch in the bar uses the chosen key to find the
  // card to scroll to.
  const cards = {
    lines: linesCard(ctx),
    months: monthsTables(ctx, { title: `Months · ${ctx.fy} · ${words.title}`, note: words.note }),
  };
  return [
    requestBanner(ctx),
    bar(ctx, cards, words.bar),
    figures(ctx),
    cards.lines,
    open && linePanel(ctx, open),
    cards.months,
  ];
}

export function draftHead(ctx: YearContext): Head {
  const title = `Budget ${ctx.fy}`;
  const crumbs = [title, `Draft ${ctx.fy}`];
  const pin = whatIfOf(ctx);
  // Returning here keeps adding a line, setting the total and proposing out of reach while a
  // what-if is open; only the what-if's own actions are offered.
  if (pin) {
    const pinned = `${pin.line.head ?? pin.line.name} ${monthName(ctx.report, pin.month, true)} pinned`;
    return { title, crumbs: [...crumbs, pinned], actions: whatIfActions(ctx, pin) };
  }
  const actions = [
    button('Add line', { onClick: () => addLineSheet(ctx) }),
    button(word0250('edit.set_total'), { onClick: () => setTotalSheet(ctx) }),
    button('Propose to the owner…', { kind: 'primary', onClick: () => openAside(ctx, { kind: 'propose' }) }),
  ];
  // Each button passes through captainStep separately, so the rule on who may take a step applies
  // to all three.
  const steps = row(
    { class: 'b2-draft-actions' },
    actions.map((action) => captainStep(ctx, action)),
  );
  return { title, crumbs, actions: steps, sub: readyWords(ctx) };
}

export function draftNote(ctx: YearContext): string {
  // The order matters: an open what-if hides the other states, and a total set after the request
  // outranks the request itself, which would otherwise still read as “changes asked”.
  if (whatIfOf(ctx)) return 'what-if on the draft, not saved';
  if (setAfterAsk(ctx)) return 'draft, ready to propose again';
  return lifeOf(ctx).asked ? 'draft, changes asked' : 'draft';
}

function readyWords(ctx: YearContext): string | undefined {
  // Undefined until a total has been set after the request, which leaves out both the line under
  // the title and the banner's ready words.
  const total = setAfterAsk(ctx);
  return total ? `Set ${atWords(total.at, ctx.report.plan.time_zone)} · ready to propose again` : undefined;
}

function requestBanner(ctx: YearContext): HTMLElement | null {
  return askedBanner(ctx, nextStepWords(ctx), readyWords(ctx));
}

function nextStepWords(ctx: YearContext): string {
  // While a month is being tried, the banner says that the owner's request still stands, in place
  // of the next step.
  const pin = whatIfOf(ctx);
  if (pin) {
    const month = monthName(ctx.report, pin.month, true);
    return `A what-if on the draft: pinning ${month} does not change what ${ownerName(ctx)} asked for.`;
  }
  const total = standingTotal(ctx);
  const step = total
    ? `The total is set: ${exactWords(total, ctx.ccy())}. Propose it again with a note.`
    : `The proposal of ${proposalDay(ctx) ?? 'the owner'} is back to a draft: change it here, then propose it again.`;
  return `Sent to ${readerRoles(ctx)}. ${step}`;
}

function bar(ctx: YearContext, cards: Record<'lines' | 'months', HTMLElement>, how: string): HTMLElement {
  const state = draftState(ctx);
  // The choice is written to the draft's state so that the switch shows it again after a repaint.
  // Both cards stay on the page whatever is chosen; choosing only scrolls to one.
  const show = segSwitch('Show', SHOWN, state.show, (chosen) => {
    state.show = chosen;
    cards[chosen].scrollIntoView({ behavior: 'smooth', block: 'start' });
  });
  const shape = button(word0250('calendar.shape'), {
    // The calendar is opened with its shape entry already set to open in the memory handed over.
    onClick: () => ctx.goTo('calendar', { memory: { 'cal.shape': 'open' } }),
  });
  return row({ wrap: true, gap: 3 }, show, captainStep(ctx, shape), spacer(), code(how));
}

/** The day on which the present total was proposed; null when the owner has never seen it. */
function unchangedSince(ctx: YearContext): string | null {
  const { plan, totals } = ctx.report;
  const proposals = ctx.facts?.proposals;
  // Without a list of proposals the day comes from proposalDay instead. With one, only a proposal
  // of exactly the present total counts.
  if (!proposals?.length) return proposalDay(ctx);
  // Takes the first match in the list's own order. With proposals of 900,000 and 950,000 and a
  // draft of 950,000 the second gives the day; at 960,000 there is no match, and the Total tile
  // says “draft”.
  const same = proposals.find(({ total_minor }) => total_minor === totals.budget_minor);
  return same ? dayLong(same.at, plan.time_zone) : null;
}

function figures(ctx: YearContext): HTMLElement {
  const { report } = ctx;
  const ccy = ctx.ccy();
  const total = standingTotal(ctx);
  const day = unchangedSince(ctx);
  const unset = day ? `as proposed on ${day}` : 'draft';
  // Sum and count come from the same lines, so the two tiles cannot disagree with themselves.
  const bucketTile = (label: string, bucket: 'planned' | 'operational') => {
    const lines = draftLines(report, bucket);
    return figureTile(label, bigTotal(draftSum(lines), ccy), plural(lines.length, 'line'));
  };
  // The reserve has a tile of its own, and its words say that it stands apart; without one the
  // tile shows zero and says that none is set.
  const reserve = report.reserve ? 'P11 refit & survey reserve · apart' : 'no reserve set';
  const tiles = figureRow([
    figureTile('Total', bigTotal(report.totals.budget_minor, ccy), total ? exactWords(total, ccy) : unset, {
      lead: true,
    }),
    bucketTile('Planned', 'planned'),
    bucketTile('Operational', 'operational'),
    figureTile('Set aside', screenMoney0(report.reserve?.target_annual_minor ?? 0, ccy), reserve),
  ]);
  tiles.classList.add('b2-draft-figures');
  return tiles;
}

/** How the months came to be as they are. */
function monthsWords(ctx: YearContext): { bar: string; title: string; note: string } {
  const total = setAfterAsk(ctx);
  // A total set after the request is looked at before the calendar shape, so it describes the
  // months even where a shaping is also on record.
  if (total) {
    const time = planTime(ctx, total.at);
    return {
      bar: `months spread by Set the total ${atWords(total.at, ctx.report.plan.time_zone)}`,
      title: 'after Set the total',
      note: `Months after Set the total (${time}): each changed line keeps its month curve at the new year; monthly-fixed lines stay equal.`,
    };
  }
  const at = lastShaped(ctx);
  if (!at) return { bar: 'months by the year’s curve', title: 'by the year’s curve', note: PIN_HINT };
  return {
    bar: `shaped from the calendar ${atWords(at, ctx.report.plan.time_zone)}`,
    title: 'with the calendar shape',
    note: `The lines that follow use or the job plan (${shapedHeads(ctx)}) carry the calendar shape from ${planTime(ctx, at)}. ${PIN_HINT}`,
  };
}

function shapedHeads(ctx: YearContext): string {
  // Lines that are a percentage of others are listed apart, after a semicolon, with the head they
  // follow, as in “Fuel, Port; Agency follows Port”.
  const lines = draftLines(ctx.report).filter((line) => shaped(ctx, line));
  // Object.groupBy leaves out a group that has no members, so both lists need the empty default
  // before they are mapped.
  const { own = [], shares = [] } = Object.groupBy(lines, ({ method }) =>
    method === 'pct_of_lines' ? 'shares' : 'own',
  );
  const following = shares.map(
    (line) => `${line.head ?? line.name} follows ${baseOf(ctx, line)?.head ?? 'its base lines'}`,
  );
  return joinPresent([own.map(({ head, name }) => head ?? name).join(', '), following.join(', ')], '; ');
}
