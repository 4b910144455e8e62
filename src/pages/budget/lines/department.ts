/** One department's lines: the whole budget of a head of department who may read no more of it. */
import { Ellipsis } from 'lucide';
import { bridge } from '#pages/kit/bridge';
import { button, iconButton } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { failedState } from '#pages/kit/states';
import { departmentCard } from '#shared/budget/report/department';
import { DEFAULT_RULES } from '#shared/budget/rules/approvals';
import { say0250, word0250 } from '#shared/budget/words/screen-formats';
import { joinPresent, plural } from '#shared/text';
import { dayLong } from '#shared/written-days';
import { heldRead } from '../calendar/held-read';
import { type BudgetContext, type Head, hasReport, isOver } from '../frame/context';
import { openAside } from '../frame/side-panel';
import { note } from '../parts/text';
import { ownLines } from '../words/lines';
import { screenSigned0 } from '../words/money';
import {
  asOfMoment,
  bookedWords,
  deptCard,
  deptName,
  figuresOf,
  linesCard,
  movementsCard,
  movementsTable,
  overBudgetBy,
} from './slice-cards';
import { yourMoves } from './your-moves';

const WHOSE_MONEY =
  'A head of department sees their own department’s money. Other departments and the lines outside a department are the captain’s and the manager’s.';

/** The largest move that the captain decides, by the company's rules. */
const moveLimitOf = heldRead(async ({ mcId }) => {
  // A refused read gives null rather than an error, and deptView then falls back on the default
  // rules.
  const read = await bridge.rules(mcId);
  return read.ok ? read.answer.rules.matrix.move_captain_minor : null;
});

/**
 * Draws the error state unless the slice, the department and a clean read are all there. A failure
 * of the whole page is named before the slice's own error, and the fixed sentence is left for when
 * neither says anything. Retry reloads the whole page.
 */
export function deptView(ctx: BudgetContext): Content {
  const { dept, failure, ui } = ctx;
  if (!ui.dept || !dept || failure) {
    return failedState(failure ?? ui.deptError ?? 'Your department’s budget could not be read.', {
      onRetry: ctx.reload,
    });
  }
  const { report, departments, movements, movements_total: total, offline, at } = ui.dept;
  const ccy = ctx.ccy();
  const lines = ownLines(report.lines);
  // The department's card comes from the read list when it is there. When the list is missing or
  // lacks this department, a card is built from the department's own lines, so that the figures
  // and the last card still have something to draw.
  const own = departments?.find((each) => each.dept === dept) ?? departmentCard(dept, lines, () => 0);
  // Has words only when the slice is an offline copy with a known moment; the day is written in
  // the plan's time zone.
  const keptFrom = offline && at && `kept from ${dayLong(at, report.plan.time_zone)}`;
  // The default limit stands in while the rules have no answer yet as well as when they could not
  // be read, so the sentence about the limit can be drawn at once. A limit of 0 is kept, because
  // ?? replaces only null and undefined.
  const limit_minor = moveLimitOf(ctx, ctx.fy).answer ?? DEFAULT_RULES.move_captain_minor;
  return [
    note(joinPresent(['Your department', asOfMoment(report), 'read only', keptFrom])),
    figuresOf(ctx, lines, {
      committedSub: 'approved bills and orders',
      leftExtra: bookedWords(own, ccy),
      projSub: `${screenSigned0(overBudgetBy(lines), ccy)} on the budget`,
    }),
    linesCard(ctx, 'Your lines', lines, say0250('scope.read_only', { limit_minor }, ccy)),
    movementsCard(el('div', {}, movementsTable({ rows: movements, total }, 'your department’s lines', ccy))),
    deptCard(ctx, [own], { title: 'Your department · budget and left', mine: dept, foot: [WHOSE_MONEY] }),
    yourMoves(ctx, report),
  ];
}

/**
 * Can be drawn before the slice has arrived: the count is then 0, the button for asking is
 * disabled and the subtitle leaves out the number of lines.
 */
export function deptHead(ctx: BudgetContext): Head {
  const title = ctx.dept ? deptName(ctx.dept) : 'Your department';
  const lines = ctx.ui.dept && ownLines(ctx.ui.dept.report.lines);
  const count = lines?.length ?? 0;
  // A move needs an approved budget whose year is not over. This reads the report in ctx, not the
  // one in the slice that gives the count.
  const isRunning = hasReport(ctx) && ctx.report.plan.status === 'approved' && !isOver(ctx);
  // Explains the disabled button for exactly one line. With two or more there is nothing to
  // explain, and with none the button is disabled without this reason.
  const ofOneLine = count === 1 ? 'Money moves between two lines, and your department has one' : undefined;
  const ask = button(word0250('scope.ask_to_move'), {
    disabled: !isRunning || count < 2,
    title: isRunning ? ofOneLine : 'Money moves between the lines of an approved budget, until its year is over',
    onClick: () => openAside(ctx, { kind: 'move' }),
  });
  // Copies its disabled state from the button for asking, which is why that one is made first
  // although it comes second in the actions.
  const more = iconButton(Ellipsis, 'More', {
    disabled: ask.disabled,
    onClick: () => ask.focus(),
    attributes: { 'aria-haspopup': 'menu' },
  });
  const sub = joinPresent(['Your department', lines && plural(count, 'line')]);
  return { title, crumbs: ['Budget', title], sub, actions: [more, ask] };
}
