/** How an order over plan goes ahead: with money from another line, or with a reason. */
import type { ProvState } from '#core/provisioning/state';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { radioGroup } from '#pages/kit/choice';
import { type Content, el, fill } from '#pages/kit/el';
import { field, select, textArea } from '#pages/kit/field';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { routeMove } from '#shared/budget/rules/approvals';
import { bareUid } from '#shared/provisioning/ids';
import { OVER_PLAN } from '#shared/provisioning/order/approval';
import type { Approval } from '#shared/provisioning/records';
import { joinPresent } from '#shared/text';
import { isKeyOf, isOneOf } from '#shared/values';
import { dayTime } from '#shared/written-days';
import { money0, money2 } from '#shared/written-money';
import type { ProvContext } from '../../frame/context';
import { done, failed } from '../../kit/answers';
import { TOLD } from '../../words/tables';
import type { LineEdits } from '../lines-card';
import { type OrderDetail, planCurrency, quoted, type WordsContext } from '../words/context';

type AskedMove = OrderDetail['moves_asked'][number];
type GivingLine = OrderDetail['moves_from'][number];

/** A move that was asked for already is named by its id. */
type Way = 'reason' | 'move' | `asked:${string}`;

export interface Grounds {
  reason: string | null;
  /**
   * Either the id of a move that was asked for already, or a new move with its giving line and
   * amount. Null goes with a reason.
   */
  move: Approval['move'];
}

/** What the card asks of the approver. `grounds` answers null, and says why, while something is missing. */
export interface Question {
  title: string;
  content: Content;
  /**
   * A function and not a text, because the answer changes with the choice; the button asks for it
   * again after each one.
   */
  label(): string;
  grounds(): Grounds | null;
}

export interface Deciding {
  ctx: ProvContext;
  page: OrderDetail;
  context: WordsContext;
  edits: LineEdits;
}

/**
 * The fields are written in place by the handlers below, so everybody who needs the choice must
 * hold this same object and not a copy.
 */
interface Choice {
  order: string;
  /**
   * Null until the person chooses; the first option on offer stands meanwhile.
   */
  way: Way | null;
  /** The line that gives the money. */
  from: string | null;
}

/** What was chosen last outlasts a repaint that the person did not ask for. */
const chosen = new WeakMap<ProvContext, Choice>();

function choiceFor(ctx: ProvContext, order: string): Choice {
  const earlier = chosen.get(ctx);
  // A choice belongs to one order. Opening another order in the same context replaces it, so a
  // giving line picked for one is never carried over to the next.
  if (earlier?.order === order) return earlier;
  const fresh = { order, way: null, from: null };
  chosen.set(ctx, fresh);
  return fresh;
}

export function forgetChoice(ctx: ProvContext): void {
  chosen.delete(ctx);
}

/** What the order takes from its line above the budget. */
function overBy({ answer: { check } }: OrderDetail): number {
  // Other kinds of check, and a line that is not over, count as 0.
  return check?.kind === 'line' && check.level === 'over' ? check.over_by_minor : 0;
}

function overPlanSentence(page: OrderDetail): string {
  const over = money2(overBy(page), planCurrency(page));
  return `Over plan by ${over}: approve with a reason, or move money from another line.`;
}

/** The lines from which enough can move, those of the order's own kind first. */
function givingLines(page: OrderDetail): GivingLine[] {
  const { check } = page.answer;
  // The kind is the first character of the line's head; the page's own line goes before the one in
  // the check.
  const kind = (page.line?.head ?? (check?.kind === 'line' ? check.head : null))?.charAt(0);
  const isOfKind = ({ head }: GivingLine) => Number(head?.charAt(0) === kind);
  // With kind “3” and 500 over, a line of kind “3” with 900 left comes before one of kind “4” with
  // 5000 left, and a line that can move just 400 is dropped. Within a kind the line with most left
  // leads. `filter` makes a new array, so the sort leaves the page's list alone.
  return page.moves_from
    .filter(({ movable_minor }) => movable_minor >= overBy(page))
    .sort((a, b) => isOfKind(b) - isOfKind(a) || b.left_minor - a.left_minor);
}

/** What would become of a move from this line. */
function moveWords({ ctx, page }: Deciding, line: GivingLine): string {
  const money = (minor: number) => money0(minor, planCurrency(page));
  // The outcome is worked out here with the shared budget rules, so the words can change with the
  // chosen line without a call to the core. A line with no budget figure is measured by what it
  // has left.
  const route = routeMove({
    amount_minor: overBy(page),
    from_budget_minor: line.budget_minor || line.left_minor,
    from_left_minor: line.left_minor,
    by_role: ctx.st.role ?? 'crew',
    rules: page.rules,
  });
  const confirmed =
    route.result === 'asks' &&
    (route.approver === 'manager'
      ? `over ${money(route.captain_limit_minor)}, so the manager confirms`
      : 'the captain confirms');
  // The sum that can move is named just where it is smaller than what is left: with 900 left and
  // 600 movable both are told, with 900 and 900 only the first.
  return joinPresent([
    `${money(line.left_minor)} left there`,
    line.movable_minor < line.left_minor && `${money(line.movable_minor)} of it can move`,
    route.result === 'applied' ? 'made at once' : confirmed,
    isKeyOf(line.dept, TOLD) && `${TOLD[line.dept]} is told`,
  ]);
}

function decidesMoves({ readOnly, st }: ProvContext): boolean {
  return !readOnly && !st.godmode && isOneOf(st.role, ['manager', 'owner']);
}

function isOwn(move: AskedMove, { me }: ProvState): boolean {
  // The first test keeps a person without an id from matching a move that has no author.
  return Boolean(me) && bareUid(move.by) === bareUid(me);
}

function mayApply({ ctx }: Deciding, move: AskedMove): boolean {
  // Whoever asked for a move does not get to apply it, even as a manager or an owner.
  return decidesMoves(ctx) && !isOwn(move, ctx.st);
}

function askedMoveWords(deciding: Deciding, move: AskedMove): { label: string; hint: string } {
  const { ctx, page } = deciding;
  const amount = money0(move.amount_minor, planCurrency(page));
  const waits = mayApply(deciding, move) ? 'waiting for you' : 'waiting for the manager';
  return {
    label: `${isOwn(move, ctx.st) ? 'On your move' : 'On the move'}: ${amount} from ${move.from_name ?? 'another line'}`,
    hint: joinPresent([
      move.at && `Asked of the manager ${dayTime(move.at, ctx.tz())}`,
      move.reason && quoted(move.reason),
      waits,
    ]),
  };
}

/**
 * Applies the move and no more: the order itself still has to be approved afterwards.
 */
async function applyMove({ ctx, page }: Deciding, move: AskedMove): Promise<void> {
  const answer = await bridge.budget2DecideMove(ctx.mcId, page.fiscal_year, move.qzid, 'apply', null);
  if (failed(answer, 'Not applied')) return;
  const amount = money0(move.amount_minor, planCurrency(page));
  await done(ctx, `The move of ${amount} from ${move.from_name ?? 'another line'} is applied`);
}

/** One way to go ahead. `details` is what it asks for, and stands under the choices. */
interface Option {
  value: Way;
  label: string;
  hint: string;
  details: Content;
  grounds(): Grounds | null;
}

function askedOption(deciding: Deciding, move: AskedMove): Option {
  const apply = () => applyMove(deciding, move);
  return {
    value: `asked:${move.qzid}`,
    ...askedMoveWords(deciding, move),
    details: mayApply(deciding, move) && button('Apply the move', { onClick: apply }),
    // The id is enough, since the move already holds its giving line and amount.
    grounds: () => ({ reason: null, move: move.qzid }),
  };
}

function newMoveOption(deciding: Deciding, givers: readonly [GivingLine, ...GivingLine[]], choice: Choice): Option {
  const { page, edits } = deciding;
  // With other quantities the order is over by another sum, which its check tells as it is approved.
  const amount = () => (edits.quantities.size > 0 ? null : overBy(page));
  // Looked up afresh at every call, so it follows the picker. If the remembered line can no longer
  // give enough, the first giver stands in; the tuple type guarantees that there is one.
  const giver = () => givers.find(({ qzid }) => qzid === choice.from) ?? givers[0];
  const routed = muted(moveWords(deciding, giver()));
  const from = select(
    givers.map(({ qzid, name, left_minor }) => ({
      value: qzid,
      label: `${name} · ${money0(left_minor, planCurrency(page))} left there`,
    })),
    {
      value: giver().qzid,
      onChange(line) {
        // Must come before the words are filled in, because `giver` reads it.
        choice.from = line;
        fill(routed, moveWords(deciding, giver()));
      },
    },
  );
  return {
    value: 'move',
    label: 'Move from another line',
    hint: 'Move money now from a line with money left.',
    details: [field('Move money from', from), routed],
    // Read as the person approves. If the order is 12000 over, the move asks for 12000; once a
    // quantity was edited the amount is null.
    grounds: () => ({ reason: null, move: { from: giver().qzid, amount_minor: amount() } }),
  };
}

function reasonOption(page: OrderDetail): Option {
  const reason = textArea({ label: 'Reason for approving over plan' });
  return {
    value: 'reason',
    label: 'Approve over plan, with a reason',
    hint: `The line goes over by ${money2(overBy(page), planCurrency(page))}; the manager is told.`,
    details: field('Reason', reason),
    grounds() {
      // Spaces alone do not count as a reason. A real one is passed on as it was typed.
      if (reason.value.trim()) return { reason: reason.value, move: null };
      reason.focus();
      toast(overPlanSentence(page), { tone: 'error' });
      return null;
    },
  };
}

/** Asks whether the money comes from another line, or the line goes over. */
export function overPlanQuestion(deciding: Deciding, onChoose: () => void): Question {
  const { ctx, page } = deciding;
  const choice = choiceFor(ctx, page.answer.order.qzid);
  // What was applied is in the line's budget, and the order is over it all the same.
  const asked = page.moves_asked.filter(({ state, amount_minor }) => state === 'asked' && amount_minor >= overBy(page));
  const [giver, ...others] = givingLines(page);
  // The reason is offered whatever the lines hold, so there is at least one way to go ahead.
  const last = reasonOption(page);
  // The order matters, as the first option is preselected: a move already asked for, then a new
  // move, then the reason.
  const options = [
    ...asked.map((move) => askedOption(deciding, move)),
    ...(giver ? [newMoveOption(deciding, [giver, ...others], choice)] : []),
    last,
  ];
  // A remembered way may be gone after a repaint, for instance when its move has been applied. The
  // first option then takes its place.
  const current = () => options.find(({ value }) => value === choice.way) ?? options[0] ?? last;
  const details = el('div', { class: 'k-stack' }, current().details);
  const ways = radioGroup(options, {
    label: 'How it goes ahead',
    value: current().value,
    cards: true,
    onChange(way) {
      // Set first, since `current` reads it for the details and for the button's label. The
      // options keep their elements, so a reason typed before switching away is still there on
      // coming back.
      choice.way = way;
      fill(details, current().details);
      onChoose();
    },
  });
  return {
    title: 'Choose one',
    content: [
      ways,
      details,
      muted(`With neither a move nor a reason, Approve is refused: “${overPlanSentence(page)}” (${OVER_PLAN}).`),
    ],
    label: () => (current().value === 'reason' ? 'Approve over plan' : 'Approve with the move'),
    // Asked of the option chosen at that moment; the reason's option is the one that can answer
    // null.
    grounds: () => current().grounds(),
  };
}
