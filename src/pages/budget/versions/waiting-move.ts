/** Which of the moves that wait for a decision concerns the person on screen. */
import type { MoveBody } from '#shared/budget/plan/records';
import { nobodyIs } from '#shared/company/people';
import type { BudgetContext } from '../frame/context';
import { norm } from '../words/people';

export type Move = MoveBody & { qzid: string };
type Viewer = { me: string | null; role: string | null; kind?: string | null; godmode?: boolean };
type Seat = Pick<BudgetContext, 'people'> & { st: Viewer };

/** Every captain counts a captain's move as their own. */
export function isOwnMove({ me, role }: Viewer, { asked }: Pick<Move, 'asked'>): boolean {
  const isAsker = Boolean(me) && norm(asked.by) === norm(me);
  return isAsker || (asked.role === 'captain' && role === 'captain');
}

/** Ashore, and aboard a yacht without a captain, the small moves fall to the manager too. */
export function deciderOf({ st, people }: Seat, rule: Move['rule']): Move['rule'] {
  const isManaged = (st.kind ?? 'vessel') !== 'vessel' || nobodyIs({ people }, 'captain');
  return rule === 'captain' && isManaged ? 'manager' : rule;
}

/** Nobody decides a move that they asked for, and an admin who passes through decides none. */
export function mayDecide(seat: Seat, move: Move): boolean {
  const { role, godmode } = seat.st;
  const level = deciderOf(seat, move.rule);
  return !godmode && !isOwnMove(seat.st, move) && (level === role || (level === 'manager' && role === 'owner'));
}

/** The first move that the viewer decides, else the first of their own. */
export function pendingMoveFor({ detail, ...seat }: Seat & { detail: { moves: readonly Move[] } | null }): Move | null {
  const waiting = detail?.moves.filter(({ state }) => state === 'asked') ?? [];
  const toDecide = waiting.find((move) => mayDecide(seat, move));
  return toDecide ?? waiting.find((move) => isOwnMove(seat.st, move)) ?? null;
}
