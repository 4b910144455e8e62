/** A company that is new to the log here gets its history from its vault before its log is read. */
import { inThisRun, perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import { unreadMark } from '#core/sharing/arrival';
import { shortUid } from '#core/sharing/context';
import { cursorOf } from '#core/sharing/cursors';
import { memory } from '#core/sharing/memory';
import { nextTurn } from '#shared/async';
import { plural } from '#shared/text';
import { deps } from '../engine/deps';
import { forgetAbsent } from '../launch/absent';
import { HistoryQueue } from '../launch/history-queue';
import { broadcastSyncLog } from '../status';

const historyQueue = perRun(
  () =>
    new HistoryQueue({
      run: (uid) => inThisRun(deps().history([uid], () => {})),
      onScreen: () => memory().prefer,
      onDone: historyIn,
    }),
);

/** What lets the waiting pull go on, for each company that it waits for. */
const waiters = perRun(() => new Map<string, () => void>());

function historyIn(uid: string): void {
  memory().historyWaiting.delete(uid);
  waiters().get(uid)?.();
  waiters().delete(uid);
  const { size } = historyQueue();
  log.info(`[sync] ${shortUid(uid)}: history in — its log is read now${size > 0 ? ` (${size} still coming)` : ''}`);
  signals().historyArrived(uid);
}

export function isNewToLog(uid: string): boolean {
  return !memory().historyAsked.has(uid) && cursorOf(uid).seq === 0;
}

/** Waits until the history of at least one of the new companies is in. Each later one starts a pull of its own. */
export async function bringNewCompanies(companies: readonly string[], reason: string): Promise<void> {
  const engine = memory();
  const fresh = companies.filter(isNewToLog);
  if (fresh.length === 0) return;
  const firstIn = Promise.withResolvers<void>();
  for (const uid of fresh) {
    forgetAbsent(uid);
    if (cursorOf(uid).last_changes_at === null) unreadMark(uid).set('1');
  }
  // A full disk ends the pull above, and the next one has to find them new again.
  for (const uid of fresh) {
    for (const marked of [engine.historyAsked, engine.historyWaiting, engine.beingBrought]) marked.add(uid);
    waiters().set(uid, firstIn.resolve);
  }
  engine.bringing = { total: (engine.bringing?.total ?? 0) + fresh.length, done: engine.bringing?.done ?? 0 };
  const onScreen = fresh.find((uid) => uid === engine.prefer);
  const first = onScreen ? ` (${shortUid(onScreen)} on screen, first)` : '';
  const count = plural(fresh.length, 'company', 'companies');
  log.info(`[sync] bringing ${count} new to the log here: history first${first} (${reason})`);
  broadcastSyncLog();
  historyQueue().add(fresh);
  await firstIn.promise;
  // Companies that had no history to bring are all in by the next turn, and can share the first page.
  await inThisRun(nextTurn());
}

/** A company's log was read to its end, however many pages that took. */
export function countAsBrought(uid: string): void {
  const { beingBrought, bringing } = memory();
  if (beingBrought.delete(uid) && bringing) bringing.done += 1;
}

export function settleBringing(): void {
  const engine = memory();
  if (engine.historyWaiting.size > 0) return;
  engine.bringing = null;
  engine.beingBrought.clear();
}
