/** Which of the moves that wait for a decision concerns the person on screen. */
import type { MoveBody } from '#shared/budget/plan/records';
import { norm } from '../words/people';

export type Move = MoveBody & { qzid: string };
type Viewer = { me: string | null; role: string | null; kind?: string | null };

/** Every captain counts a captain's move as their own. */
export function isOwnMove({ me, role }: Viewer, { asked }: Pick<Move, 'asked'>): boolean {
  const isAsker = Boolean(me) && norm(asked.by) === norm(me);
  return isAsker || (asked.role === 'captain' && role === 'captain');
}

/** Ashore there is no captain, so the small moves fall to the manager too. */
function decides({ role, kind = 'vessel' }: Viewer, { rule }: Move): boolean {
  const level = rule === 'captain' && kind !== 'vessel' ? 'manager' : rule;
  return level === role || (level === 'manager' && role === 'owner');
}

/** Nobody decides a move that they asked for, and an admin who passes through decides none. */
export function mayDecide(viewer: Viewer & { godmode?: boolean }, move: Move): boolean {
  return !viewer.godmode && !isOwnMove(viewer, move) && decides(viewer, move);
}

/** The first move that the viewer decides, else the first of their own. */
export function pendingMoveFor({ st, detail }: { st: Viewer; detail: { moves: readonly Move[] } | null }): Move | null {
  const waiting = detail?.moves.filter(({ state }) => state === 'asked') ?? [];
  const toDecide = waiting.find((move) => mayDecide(st, move));
  return toDecide ?? waiting.find((move) => isOwnMove(st, move)) ?? null;
}
