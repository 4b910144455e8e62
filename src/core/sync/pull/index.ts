/** Reads what others added to every company's log, page by page. */

import { fetchDocuments } from '#core/archive/file-uploads/downloads';
import { background } from '#core/base/background';
import { log } from '#core/base/log';
import { inTurns } from '#core/base/steps';
import { refreshAfterSync } from '#core/budget/network/rates';
import { shortUid, shortUids } from '#core/sharing/context';
import { cursorOf, isBroken, isSound } from '#core/sharing/cursors';
import { memory } from '#core/sharing/memory';
import { ANSWER_CODES } from '#shared/answer-codes';
import { now, steadyNow } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { checkAhead } from '../apply';
import { companiesMoved } from '../consumers/activity/me-refresh';
import { applyHooks, deps, mayCallService } from '../engine/deps';
import { fail, pauseNamed, ranThrough, unexpectedStatus } from '../engine/failures';
import { fetchRegistryOnce } from '../engine/type-registry';
import { rewindPending, settleRewind } from '../reread';
import { broadcastSyncLog } from '../status';
import type { ChangesReply } from '../transport';
import { placeWhatWaitsFor } from '../vault/pull';
import { bringNewCompanies, settleBringing } from './new-companies';
import { pageRequest, type Tallies, type Tally, takePage } from './page';

/**
 * Sent as the limit of each request. 40 full pages of 500 bring one long log 20,000 entries
 * further in a pull.
 */
const CHANGES_LIMIT = 500;
/** A longer backlog goes on at the next heads check. */
const MAX_PAGES = 40;
/** So many pages in a row may bring nothing, though there is more to read. The next heads check asks again. */
const MOST_IN_VAIN = 2;

/**
 * pullInner calls this before it takes rewindPending(), so the set it works with is the one left
 * after the drop.
 */
function dropUnreadableFromRewind(companies: readonly string[]): void {
  const { dropped, finished } = settleRewind(companies, (uid) => isBroken(cursorOf(uid)));
  if (dropped.length === 0) return;
  log.info(
    `[sync] re-read: ${shortUids(dropped)} not read further (not here, or its log does not verify)` +
      (finished ? ' — the re-read is over' : ''),
  );
}

/** Notes a refusal that only the person can lift, and answers whether this was one. */
function noteRefusal({ status, code, companies }: ChangesReply, reason: string): boolean {
  if (status === 401) {
    // The next 200 clears this again in readPages.
    memory().needsSignIn = true;
    log.warn(`[sync] changes: HTTP 401 — sign in to Tolvik (${reason})`);
    return true;
  }
  // A 403 with another code answers false here, and readPages then throws it as an unexpected
  // status.
  const isPause = status === 403 && code === ANSWER_CODES.stepUpNeeded;
  if (isPause) pauseNamed('changes', companies);
  return isPause;
}

interface PagesRead {
  tallies: Tallies;
  /** The companies that have more to read. */
  unfinished: string[];
}

/** Null when the service refused. */
async function readPages(companies: readonly string[], reason: string): Promise<PagesRead | null> {
  const engine = memory();
  const tallies: Tallies = new Map();
  let unfinished: string[] = [];
  let [taken, inVain] = [0, 0];
  for (let page = 0; page < MAX_PAGES && inVain < MOST_IN_VAIN; page++) {
    // Built anew for each page, because takePage moves the cursors that the positions are read
    // from.
    const request = pageRequest(companies);
    const { cursor, snapshot } = request;
    const reply = await deps().transport.changes(cursor, engine.prefer, CHANGES_LIMIT, { snapshot });
    // Has to come before the status check, which would turn a needed sign-in into a thrown error.
    if (noteRefusal(reply, reason)) return null;
    if (reply.status !== 200) throw unexpectedStatus('changes', reply);
    engine.answeredAt = now();
    engine.needsSignIn = false;
    await checkAhead(
      Object.values(reply.companies).flatMap(({ entries }) => entries),
      applyHooks(),
    );
    unfinished = await inTurns(takePage(request, reply, tallies), () => engine.peopleWaiting > 0);
    broadcastSyncLog();
    if (unfinished.length === 0) break;
    const takenBefore = taken;
    // The tallies run on through the pages, so progress is a rise of this sum, and skipped or
    // failed entries count too. With 3 entries on the first page and none on the next two, taken
    // stays 3 and inVain goes 0, 1, 2: the loop ends with the company still unfinished.
    taken = sumBy([...tallies.values()], ({ applied, skipped, failed }) => applied + skipped + failed);
    inVain = taken > takenBefore ? 0 : inVain + 1;
  }
  return { tallies, unfinished };
}

/**
 * A move from 2 to 5 with three applied and one skipped reads "2→5 +3 skipped 1" after the short
 * uid.
 */
function tallyText([uid, { from, to, applied, skipped, failed, notes }]: [string, Tally]): string {
  const words = [`${shortUid(uid)} ${from}→${to} +${applied}`];
  if (skipped > 0) words.push(`skipped ${skipped}`);
  if (failed > 0) words.push(`failed ${failed}`);
  if (notes.size > 0) words.push([...notes].join(' · '));
  return words.join(' ');
}

function finishRead(companies: readonly string[], { tallies, unfinished }: PagesRead, reason: string): void {
  const { historyWaiting, pulledAt } = memory();
  ranThrough();
  for (const uid of companies) {
    // A company with more to read, or without a sound cursor, keeps its old time, so it does not
    // pass for read to the end.
    if (unfinished.includes(uid) || !isSound(cursorOf(uid))) continue;
    // Looked up before the next line sets it, or no company would count as read for the first
    // time.
    const isFirst = !pulledAt.has(uid);
    pulledAt.set(uid, steadyNow());
    if (isFirst) background('[vault] what waited for the log', () => placeWhatWaitsFor(uid));
  }
  if (tallies.values().some(({ applied }) => applied > 0)) companiesMoved('changes');
  // A paused or denied company has a tally too, so it is listed with +0 and its note.
  const per = tallies.size > 0 ? `: ${[...tallies].map(tallyText).join(' · ')}` : ' — nothing new';
  const history = historyWaiting.size > 0 ? ` · history coming for ${historyWaiting.size}` : '';
  log.info(`[sync] changes read${per}${history} (${reason})`);
}

async function pullInner(reason: string): Promise<void> {
  // Stands outside the try, so neither the settling nor the background jobs below run.
  if (!mayCallService()) return;
  try {
    // Whose word an entry is depends on which device is the service's.
    await fetchRegistryOnce(reason);
    const here = deps().companies();
    dropUnreadableFromRewind(here);
    const rereading = rewindPending();
    // A company under re-read can stand at entry 0 as well, and could be taken here for one that
    // is new to the log.
    await bringNewCompanies(
      here.filter((uid) => !rereading.has(uid)),
      reason,
    );
    // Worked out after the wait above, which adds to historyWaiting and ends once the first
    // history is in. Companies still waiting are left out of this pull.
    const ready = here.filter((uid) => !memory().historyWaiting.has(uid));
    const pages = await readPages(ready, reason);
    // After a refusal the finally block still runs, but the two background jobs below are not
    // started.
    if (!pages) return;
    finishRead(ready, pages, reason);
  } catch (error) {
    fail(error);
  } finally {
    settleBringing();
  }
  background('[sync] fetching documents', fetchDocuments);
  background('[budget] FX rates', refreshAfterSync);
}

/** One pull at a time. A call during a pull gets the running one, and one more follows it. */
export function pull(reason: string): Promise<void> {
  const engine = memory();
  if (engine.pulling) {
    // A later call overwrites the reason, so three calls during one pull lead to one more pull,
    // with the last reason.
    engine.pullAgain = reason;
    return engine.pulling;
  }
  // The then puts pullInner off until engine.pulling is set, so a call made from inside it finds
  // the running pull.
  engine.pulling = Promise.resolve(reason)
    .then(pullInner)
    .finally(() => {
      const { pullAgain } = engine;
      // Cleared before the follow-up starts: with the old promise still here, pull() would hand
      // that one back and read nothing.
      engine.pulling = null;
      engine.pullAgain = null;
      broadcastSyncLog();
      if (pullAgain !== null) pullInBackground(pullAgain);
    });
  broadcastSyncLog();
  return engine.pulling;
}

export function pullInBackground(reason: string): void {
  background('[sync] pull', () => pull(reason));
}
