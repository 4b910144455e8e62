/** A person's change of the card. It shows at once, here and in the profile, and is sent behind it. */
import { assertCan } from '#core/identity/access';
import { primaryOf } from '#core/store/companies';
import { withTimeout } from '#shared/async';
import { baseOf } from '#shared/company/card/changes';
import { mergeOnConflict, opForConflict } from '#shared/company/card/merging';
import { sameValue, valueAt } from '#shared/company/card/paths';
import type { CardConflict, CardOp, CardView, CompanyCard } from '#shared/company/card/records';
import { SECOND_MS } from '#shared/days';
import { stableStringify } from '#shared/stable-json';
import type { JsonRecord } from '#shared/values';
import { checkOps } from '../model/checks';
import { changeShownCard } from '../store/mirror';
import { queueEdit, refusals, withGivenRefs } from '../store/queue';
import { broadcast, cardMode, conflictsOf, setConflicts, uidForAccount } from '../store/rows';
import { cardView, shownCard } from '../store/view';
import { applyLegacy } from './older-way';
import { flush } from './sending';

/** A send that takes longer goes on, and the view shows the change as on its way. */
const EDIT_WAIT_MS = 8 * SECOND_MS;

/** What remains of a change when others have changed the same since its editor was opened. The rest is a conflict. */
function withoutOvertaken(uid: string, ops: readonly CardOp[], shown: CompanyCard, opened: JsonRecord) {
  if (stableStringify(opened) === stableStringify(baseOf(shown, ops))) return ops;
  const merged = mergeOnConflict(ops, opened, shown);
  setConflicts(uid, [...conflictsOf(uid), ...merged.conflicts]);
  return merged.ops;
}

/** Whoever changes a field as it stands now has decided what was still open there. */
function settleConflicts(uid: string, ops: readonly CardOp[], shown: CompanyCard): void {
  const isDecided = ({ path }: CardConflict) =>
    path !== 'bank.details' &&
    ops.some((op) => op.kind === 'set' && op.path === path && !sameValue(op.value, valueAt(shown, path)));
  const conflicts = conflictsOf(uid);
  const open = conflicts.filter((conflict) => !isDecided(conflict));
  if (open.length < conflicts.length) setConflicts(uid, open);
}

/**
 * Throws when the change is refused here. Otherwise it is made, and what is answered is the wait for its send. `opened` is
 * what the card held at each place that the ops change when the person began to type.
 */
function makeChange(primary: number, given: readonly CardOp[], opened: JsonRecord | null): Promise<void> | null {
  assertCan(primary, 'people.admin');
  if (given.length === 0) return null;
  const uid = uidForAccount(primary);
  const shown = shownCard(primary);
  const ops = uid ? withGivenRefs(uid, given, shown) : given;
  const refusal = checkOps(shown, ops);
  if (refusal) throw new Error(refusal);
  dismissRefusal(primary);

  if (uid && cardMode(primary) !== 'legacy') {
    changeShownCard(primary, () => {
      const kept = opened ? withoutOvertaken(uid, ops, shown, opened) : ops;
      settleConflicts(uid, kept, shown);
      if (kept.length > 0) queueEdit({ primary, uid }, kept, shown);
    });
    return withTimeout(flush(uid), EDIT_WAIT_MS, () => {});
  }
  try {
    applyLegacy(primary, ops, shown, opened);
  } finally {
    broadcast(primary);
  }
  return null;
}

export async function editCard(
  mcId: number,
  ops: readonly CardOp[],
  opened: JsonRecord | null = null,
): Promise<CardView> {
  await makeChange(primaryOf(mcId), ops, opened);
  return cardView(mcId);
}

/** The stored card holds theirs already. When mine cannot be put back, the conflict stays. */
export async function resolveConflict(mcId: number, path: string, keep: 'mine' | 'theirs'): Promise<CardView> {
  const primary = primaryOf(mcId);
  assertCan(primary, 'people.admin');
  const uid = uidForAccount(primary);
  if (!uid) return cardView(primary);
  const conflicts = conflictsOf(uid);
  const settled = conflicts.find((conflict) => conflict.path === path);
  const others = conflicts.filter((conflict) => conflict !== settled);
  const op = settled && keep === 'mine' ? opForConflict(settled, shownCard(primary)) : null;
  const sent = op && makeChange(primary, [op], null);
  setConflicts(uid, others);
  broadcast(primary);
  await sent;
  return cardView(primary);
}

export function dismissRefusal(mcId: number): void {
  const uid = uidForAccount(mcId);
  if (uid) refusals().delete(uid);
}
