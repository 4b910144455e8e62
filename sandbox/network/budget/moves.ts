/** Moving money between the lines of an approved plan: at once, or once someone has decided. */
import { randomUUID } from 'node:crypto';
import { inTotal } from '#shared/budget/plan/bodies';
import type { LineRow, MoveBody, Row } from '#shared/budget/plan/records';
import { routeMove } from '#shared/budget/rules/approvals';
import { moveMonths } from '#shared/budget/rules/move-months';
import { isPositiveInteger, text } from '#shared/values';
import { refuse } from '../refusals';
import { type Actor, type Budgets, CODES, lineIn, requiredReason, requireStatus, type Year } from './budgets';
import { reportOf } from './report';

const MOVE = 'rec.budget_move';
const TOO_LITTLE = 'The line has less left than that.';

/** Who may decide a move, by its rule. */
const DECIDERS: Record<string, string[]> = { captain: ['captain', 'manager', 'owner'], manager: ['manager', 'owner'] };

export type MoveAsk = Partial<Record<'from' | 'to' | 'amount_minor' | 'reason' | 'move', unknown>>;

function routeOf(budgets: Budgets, year: Year, by: Actor, from: string, amount_minor: number) {
  const source = reportOf(budgets, year).lines.find(({ qzid }) => qzid === from);
  const route = routeMove({
    amount_minor,
    from_budget_minor: source?.budget_minor ?? 0,
    from_left_minor: source?.left_minor ?? 0,
    by_role: by.role,
    rules: budgets.rulesOf(year.companyUid),
  });
  return route.result === 'refused' ? refuse(422, route.code, TOO_LITTLE) : route;
}

/** Both lines as the move leaves them. Their months are fixed from then on, so that nothing works them out again. */
function movedLines(budgets: Budgets, year: Year, { from, to, amount_minor }: MoveBody): LineRow[] {
  const changed = (id: string, amount: number): LineRow => {
    const line = lineIn(year, id);
    const moved = moveMonths({
      ...year.plan.body,
      as_of: budgets.today(),
      monthly_minor: line.body.monthly_minor,
      amount_minor: amount,
    });
    if (moved.refused) refuse(422, moved.code, moved.code === CODES.wrongStep ? 'The year is over.' : TOO_LITTLE);
    const { monthly_minor, annual_minor } = moved;
    return {
      ...line,
      body: { ...line.body, monthly_minor, annual_minor, method: 'monthly', dated: null, source: 'move' },
    };
  };
  return [changed(from, -amount_minor), changed(to, amount_minor)];
}

function save(budgets: Budgets, year: Year, id: string, move: MoveBody, by: Actor) {
  const lines = move.state === 'applied' || move.state === 'asked' ? movedLines(budgets, year, move) : [];
  if (move.state === 'applied') {
    for (const { qzid, body } of lines) budgets.write(year.companyUid, 'rec.budget_line', qzid, body, by);
  }
  budgets.write(year.companyUid, MOVE, id, move, by);
  return answerOf(id, move);
}

function answerOf(move: string, { state, rule, captain_limit_minor }: MoveBody) {
  return { move, state, rule, captain_limit_minor };
}

/** The same key again answers the move that it made. */
export function askMove(budgets: Budgets, year: Year, by: Actor, ask: MoveAsk) {
  const id = text(ask.move) || `qz:rec:${randomUUID()}`;
  if (budgets.network.log.current(year.companyUid, id)) return answerOf(id, moveIn(budgets, year, id).body);
  requireStatus(year, 'approved');
  const [from, to] = [lineIn(year, ask.from), lineIn(year, ask.to)];
  const { amount_minor } = ask;
  if (from === to || !inTotal(from.body) || !inTotal(to.body) || !isPositiveInteger(amount_minor)) {
    refuse(422, CODES.invalid, 'A move takes an amount from one of the owner’s lines to another.');
  }
  const reason = requiredReason(ask.reason);
  const route = routeOf(budgets, year, by, from.qzid, amount_minor);
  const stamp = budgets.stamp(by);
  const outcome =
    route.result === 'applied'
      ? ({ state: 'applied', rule: by.role, decided: stamp } as const)
      : ({ state: 'asked', rule: route.approver, decided: null } as const);
  const terms = { from: from.qzid, to: to.qzid, amount_minor, reason, captain_limit_minor: route.captain_limit_minor };
  const asked = { ...stamp, role: by.role };
  return save(budgets, year, id, { v: 1, plan: year.plan.qzid, ...terms, asked, ...outcome }, by);
}

function moveIn(budgets: Budgets, { companyUid, plan }: Year, id: string): Row<MoveBody> {
  const move = budgets.row<MoveBody>(companyUid, MOVE, id);
  return move?.body.plan === plan.qzid ? move : refuse(404, CODES.notFound, 'That move is not in this budget.');
}

function waitingMove(budgets: Budgets, year: Year, id: string): MoveBody {
  const { body } = moveIn(budgets, year, id);
  return body.state === 'asked' ? body : refuse(409, CODES.wrongStep, `The move is ${body.state}.`);
}

/** Whether the rules let this person decide a move that waits. Nobody decides their own. */
export function mayDecide(by: Pick<Actor, 'uid' | 'role'>, { asked, rule }: MoveBody): boolean {
  return asked.by !== `qz:person:${by.uid}` && Boolean(DECIDERS[rule]?.includes(by.role));
}

/** Refuses unless the move waits and this person may decide it. */
export function moveToDecide(budgets: Budgets, year: Year, by: Actor, id: string): MoveBody {
  const move = waitingMove(budgets, year, id);
  if (move.asked.by === `qz:person:${by.uid}`) refuse(403, CODES.ownMove, 'You asked for this move yourself.');
  if (!mayDecide(by, move)) {
    refuse(403, CODES.notYours, 'This move is not yours to decide.', { error: { details: { needs: move.rule } } });
  }
  return move;
}

/** The line may have been spent since the move was asked for, so it is looked at again. */
export function decideMove(budgets: Budgets, year: Year, by: Actor, id: string, applies: boolean, note: string | null) {
  const move = moveToDecide(budgets, year, by, id);
  if (applies) {
    requireStatus(year, 'approved');
    routeOf(budgets, year, by, move.from, move.amount_minor);
  }
  const decided = { ...budgets.stamp(by), note };
  return save(budgets, year, id, { ...move, state: applies ? 'applied' : 'declined', decided }, by);
}

/** Whoever asked takes it back. The app has no way to; the service's own pages do. */
export function cancelMove(budgets: Budgets, year: Year, by: Actor, id: string) {
  return save(budgets, year, id, { ...waitingMove(budgets, year, id), state: 'cancelled' }, by);
}
