/** The cheap question that is asked all day: has any company's log moved? */
import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { personModeFor } from '#core/identity/access';
import { rememberRegistry } from '#core/network/registry';
import { ctxOf, shortUid, shortUids } from '#core/sharing/context';
import { cursorOf, isSound, saveCursor } from '#core/sharing/cursors';
import { memory } from '#core/sharing/memory';
import { ANSWER_CODES } from '#shared/answer-codes';
import { now, steadyNow } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { companiesMoved, meNow } from '../consumers/activity/me-refresh';
import { rememberAbsent } from '../launch/absent';
import { retryHistories } from '../pass/companions/history';
import { pullInBackground } from '../pull';
import { isNewToLog } from '../pull/new-companies';
import { broadcastSyncLog } from '../status';
import type { CompanyHead, HeadsReply } from '../transport';
import { deps, mayCallService } from './deps';
import { fail, inBackoff, pauseNamed, ranThrough, statusAndCode, unexpectedStatus } from './failures';
import { fetchRegistryOnce } from './type-registry';

/**
 * Only the tick looks at this wait. Gaining the focus, waking and "Check now" still ask, and the
 * last of these also ends it.
 */
const HEADS_REFUSED_MS = 15 * MINUTE_MS;
const UNCHANGED_LINE_EVERY_MS = 5 * MINUTE_MS;

const unchanged = perRun<{ count: number; loggedAt: number | null }>(() => ({ count: 0, loggedAt: null }));

function logUnchangedHeads(reason: string): void {
  const held = unchanged();
  held.count += 1;
  // The first unchanged answer is logged at once. After that, with one every 15 s, a line follows
  // after 5 minutes and stands for 20 answers.
  if (held.loggedAt !== null && now() - held.loggedAt < UNCHANGED_LINE_EVERY_MS) return;
  const since = held.loggedAt === null ? 'launch' : new Date(held.loggedAt).toISOString();
  log.info(`[sync] heads: unchanged ×${held.count} since ${since} (${reason})`);
  held.count = 0;
  held.loggedAt = now();
}

function saveHead(uid: string, head: CompanyHead): void {
  // Touches only what the service reports. The cursor's own seq, which says how far this Mac has
  // read, moves elsewhere.
  saveCursor(uid, { head_seq: head.seq, head_hash: head.hash, paused: head.paused });
}

/**
 * Unchanged heads do not mean that everything is read: a pull may have failed or stopped at its last page,
 * and a company may have come to this Mac since its head was reported, perhaps with an empty log.
 */
function isAnyBehind(): boolean {
  // A 304 carries no companies, so the last full answer stands in for it.
  const { lastHeads, historyWaiting } = memory();
  const companies = deps().companies();
  for (const uid of companies) {
    const head = lastHeads[uid];
    // No hash means that no head was saved yet, as for a company that came here after that answer.
    // The comparison below needs it first.
    if (head && cursorOf(uid).head_hash === null) saveHead(uid, head);
  }
  // A company still waiting for its history, or with an unsound cursor, is left out, so it does
  // not start a pull at every check. Otherwise head 12 against cursor 9 is enough.
  return companies
    .filter((uid) => !historyWaiting.has(uid) && isSound(cursorOf(uid)))
    .some((uid) => isNewToLog(uid) || cursorOf(uid).head_seq > cursorOf(uid).seq);
}

function noteRefusal(reply: HeadsReply, reason: string): void {
  // A missing administrator's code pauses companies and is neither a lost sign-in nor a refusal of
  // the heads as such, so the 15 minutes do not apply.
  if (reply.code === ANSWER_CODES.stepUpNeeded) {
    pauseNamed('heads', reply.companies);
    return;
  }
  const engine = memory();
  // Assigned both ways: a 403 also takes back what an earlier 401 had set.
  engine.needsSignIn = reply.status === 401;
  if (!engine.needsSignIn) engine.headsRefusedUntil = steadyNow() + HEADS_REFUSED_MS;
  const tail = engine.needsSignIn ? 'sign in to Tolvik' : 'not asked again for 15 min';
  log.warn(`[sync] heads: HTTP ${statusAndCode(reply)} — ${tail} (${reason})`);
}

/** Answers whether a company moved. */
function noteHeads(heads: Record<string, CompanyHead>, reason: string): boolean {
  const here = new Set(deps().companies());
  const moved: string[] = [];
  const paused: string[] = [];
  let absent = 0;
  for (const [uid, head] of Object.entries(heads)) {
    // A company that is not here gets no cursor. Its head is only remembered, and it does not
    // count as moved.
    if (!here.has(uid)) {
      rememberAbsent(uid, head.seq);
      absent += 1;
      continue;
    }
    const cursor = cursorOf(uid);
    const isAhead = head.seq > cursor.seq;
    // The pause is compared too, so one that the service has lifted reaches the cursor even when
    // no entry was added.
    if (isAhead || head.hash !== cursor.head_hash || head.paused !== cursor.paused) saveHead(uid, head);
    // A paused company does not count as moved, however far ahead its head is. Otherwise cursor 4
    // and head 7 are logged as "4→7" and lead to a pull.
    if (head.paused !== null) paused.push(uid);
    else if (isAhead) moved.push(`${shortUid(uid)} ${cursor.seq}→${head.seq}`);
  }
  const facts = [`${Object.keys(heads).length} companies`, `moved ${moved.join(', ') || 'none'}`];
  if (paused.length > 0) facts.push(`paused (2096) ${shortUids(paused)}`);
  if (absent > 0) facts.push(`not on this Mac ${absent}`);
  log.info(`[sync] heads: ${facts.join(' · ')} (${reason})`);
  return moved.length > 0;
}

/** Whether this Mac believes that the signed-in person still has access to the company. */
function isThoughtOpen(uid: string): boolean {
  // Without a primary id there is no access here that could have been lost, so the company is not
  // reported as left.
  const { primaryId } = ctxOf(uid);
  return primaryId !== null && personModeFor(primaryId);
}

async function askHeads(reason: string): Promise<boolean> {
  const engine = memory();
  const reply = await deps().transport.heads(engine.etag);
  // Refusals are dealt with here and do not reach fail(). Any other unexpected status is thrown,
  // and checkHeads turns it into a back-off.
  if (reply.status === 401 || reply.status === 403) {
    noteRefusal(reply, reason);
    return false;
  }
  if (reply.status !== 200 && reply.status !== 304) throw unexpectedStatus('heads', reply);
  // A 304 counts as an answer as well, so the status shows a fresh time although nothing moved.
  engine.answeredAt = now();
  background('[sync] the missing histories', () => retryHistories(deps().companies()));
  if (reply.status === 304) {
    logUnchangedHeads(reason);
    return isAnyBehind();
  }
  rememberRegistry(reply);
  // Whoever was removed can no longer read the entry that says so, and a newcomer can't yet: only the heads tell.
  const here = deps().companies();
  const hasLeft = (uid: string) => !(uid in reply.companies) && isThoughtOpen(uid);
  // Compared with the answer before, so a company that stays away from this Mac causes one reading
  // of the person's access, not one at every answer.
  const hasCome = (uid: string) => !(uid in engine.lastHeads) && !here.includes(uid);
  if (here.some(hasLeft)) meNow('a company left the heads');
  else if (Object.keys(reply.companies).some(hasCome)) meNow('a company came into the heads');
  // Only after the comparison above: set earlier, it would hold every company in the reply and no
  // newcomer would be found.
  engine.lastHeads = reply.companies;
  background('[sync] reading the registry', () => fetchRegistryOnce(reason));
  const moved = noteHeads(reply.companies, reason);
  // Kept only once the heads are saved. If something above throws, the old tag is sent again and
  // the service can repeat the full answer instead of a 304.
  engine.etag = reply.etag;
  ranThrough();
  return moved;
}

/** Answers whether a company has entries to read, in which case a pull has started. */
export async function checkHeads(reason: string): Promise<boolean> {
  // False can also mean that nothing was asked. Callers such as syncNow end the back-off first,
  // and onFocus pulls by itself on false.
  if (!mayCallService() || inBackoff()) return false;
  // A failure ends here as a back-off and "nothing moved", so the caller's pull or push still gets
  // its turn.
  const moved = await askHeads(reason).catch((error: unknown) => {
    fail(error);
    return false;
  });
  // Sent after failures too, since the error or the needed sign-in is part of what the person
  // sees.
  broadcastSyncLog();
  if (moved) {
    companiesMoved('heads');
    // Not awaited: the answer comes back while the pull is still running. Whoever needs its end
    // waits for memory().pulling, as syncNow does.
    pullInBackground(`heads moved (${reason})`);
  }
  return moved;
}
