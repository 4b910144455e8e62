/** Everything about one line: where it stands, what landed on it, how it is projected, and what may be done to it. */
import './drawer.css';
import { button } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { row, stack } from '#pages/kit/layout';
import type { ReportLine } from '#shared/budget/report/records';
import { isOneOf } from '#shared/values';
import { captainStep } from '../../frame/captain-step';
import { isViewOnly, type YearContext } from '../../frame/context';
import { bodyOf } from '../../frame/plan-lines';
import { openAside } from '../../frame/side-panel';
import { SPENT_VERBS } from '../../overview/year-words';
import { lwLineMoney } from '../../owner/overview-notes';
import { stateChip } from '../../parts/figures';
import { note } from '../../parts/text';
import { lineHow } from '../../words/how';
import { screenMoney0 } from '../../words/money';
import { doneFromWords } from '../../words/projection';
import { editable, notesOpen } from '../edit-rules';
import { headAndName } from '../rows';
import { toggleLine } from '../saving';
import { box } from './boxes/box';
import { commentsBox } from './boxes/comments';
import { marketBox } from './boxes/market';
import { movementsBox } from './boxes/movements';
import { noteBox } from './boxes/note';
import { ordersBox } from './boxes/orders';
import { ruleBox } from './boxes/rule';
import { moneyEditor, removeButton } from './money-editor';
import { projectionFacts } from './projection';

/**
 * Builds two columns from parts that each decide what to show. View-only pages lose the orders,
 * and keep the rule only when the plan line can be found. The money editor needs both an editable
 * year and that plan line. Comments appear on a line that has some, or on any line while the
 * budget is proposed.
 */
export function lineDrawer(ctx: YearContext, line: ReportLine): HTMLElement {
  const body = bodyOf(ctx, line.qzid);
  const left = stack(
    { gap: 5 },
    heading(ctx, line),
    movementsBox(ctx, line),
    !isViewOnly(ctx) && ordersBox(ctx, line),
    (body || !isViewOnly(ctx)) && ruleBox(ctx, line, body),
    projectionBox(ctx, line),
    editable(ctx) && body && moneyEditor(ctx, line, body),
  );
  const right = stack(
    { gap: 5 },
    marketBox(ctx, line),
    (line.needs_note || line.noted || line.variance_note) && noteBox(ctx, line),
    (line.comments > 0 || ctx.report.plan.status === 'proposed') && commentsBox(ctx, line),
    row({ wrap: true }, moveAction(ctx, line), removeButton(ctx, line), closeAction(ctx, line)),
  );
  const drawer = el('section', { class: 'b2-drawer', 'aria-label': line.name, 'data-line': line.qzid }, left, right);
  // The page still holds its last drawing, which tells a line that has just been opened from one painted again.
  const isNew = ctx.page.querySelector<HTMLElement>('.b2-drawer')?.dataset.line !== line.qzid;
  // The drawer is not in the page yet, and scrolling a detached element does nothing. The
  // microtask runs once the current code has finished, so the caller has to attach the drawer in
  // that same run. Painting the same line again does not scroll, which leaves the reader's
  // position alone.
  if (isNew) queueMicrotask(() => drawer.scrollIntoView({ block: 'nearest' }));
  return drawer;
}

/**
 * The verb for the spent amount follows the plan's basis, so it agrees with how the figures are
 * counted. View-only pages get one more piece about the line's money.
 */
function heading(ctx: YearContext, line: ReportLine): HTMLElement {
  const money = (minor: number) => screenMoney0(minor, ctx.ccy());
  const spent = SPENT_VERBS[ctx.report.plan.basis];
  return stack(
    { gap: 1 },
    row({ wrap: true }, el('h3', {}, headAndName(line, ' · ')), stateChip(line)),
    note(
      `${money(line.spent_minor)} ${spent} of ${money(line.budget_minor)} · projected ${money(line.projected_minor)}`,
    ),
    isViewOnly(ctx) && lwLineMoney(line, ctx.report.plan),
  );
}

/**
 * The rows and their total come ready from projectionFacts, on the same basis as the heading. The
 * sentence on where the projection was done from needs a projection on the line and is left out
 * when there are no words for it.
 */
function projectionBox(ctx: YearContext, line: ReportLine): HTMLElement {
  const { rows, total } = projectionFacts(line, ctx.report.plan.basis, ctx.ccy());
  const doneFrom = line.projection && doneFromWords(line.projection);
  return box(
    'The projection worked out',
    keyValues(rows, { spread: true, total }),
    doneFrom && note(doneFrom),
    note(`How it is budgeted: ${lineHow(line, ctx.ccy())}.`),
  );
}

/**
 * Offers a move only while notes are open, the budget is approved and the flavor is thistlecomb;
 * otherwise the row of buttons goes without it. The button is passed through captainStep before it
 * is shown.
 */
function moveAction(ctx: YearContext, { qzid, state, delta_minor }: ReportLine): HTMLElement | null {
  if (!notesOpen(ctx) || ctx.report.plan.status !== 'approved' || ctx.flavor !== 'thistlecomb') return null;
  // Decides the direction of the move. A projection above the budget, or one of the three states,
  // makes this line the receiver; otherwise it is the giver. With a difference of 5000 the panel
  // opens with this line as "to", and with -2000 and none of those states, as "from". A line at 0
  // whose state is "over" still receives.
  const isShort = delta_minor > 0 || isOneOf(state, ['over', 'over_once_paid', 'will_be_over']);
  const onClick = () => openAside(ctx, isShort ? { kind: 'move', to: qzid } : { kind: 'move', from: qzid });
  return captainStep(ctx, button(isShort ? 'Move money to this line…' : 'Move money from this line…', { onClick }));
}

function closeAction(ctx: YearContext, { qzid }: ReportLine): HTMLElement {
  // Handed to toggleLine as its callback. Painting comes first, because focus has to land on the
  // row of the new drawing; focus put on the old row would be lost with it. This returns a
  // keyboard user to the line they came from.
  function close(): void {
    ctx.paint();
    // CSS.escape keeps quotes or other special characters in the id from breaking the selector. If
    // the row is not on the page, nothing is focused.
    ctx.page.querySelector<HTMLElement>(`tr[data-act="${CSS.escape(qzid)}"]`)?.focus();
  }
  return button('Close', { onClick: () => toggleLine(ctx, qzid, close) });
}
