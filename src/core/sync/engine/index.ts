/** The sync log's engine: when the heads are checked, the logs are pulled and the outbox is pushed. */

import { docsDue, retryFilesNow } from '#core/archive/file-uploads';
import { background, backgroundAfter, backgroundEvery } from '#core/base/background';
import { host } from '#core/base/host';
import { onStop, perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { onUpdateGate, syncLogEnabled, whenSyncLogEnabled } from '#core/network/registry';
import { cursorOf, pausedCompanies, saveCursor } from '#core/sharing/cursors';
import { memory } from '#core/sharing/memory';
import { companiesWithQueued, onQueued, pruneOutbox } from '#core/sharing/outbox/rows';
import { steadyNow } from '#shared/clock';
import { HOUR_MS, SECOND_MS } from '#shared/days';
import { REGISTRY_VERSION } from '#shared/log-types';
import { installBankHooks } from '../bank-entries';
import { startActivity } from '../consumers/activity';
import { startMeRefresh } from '../consumers/activity/me-refresh';
import { startDocs } from '../consumers/documents';
import { startReceipts } from '../consumers/receipts';
import { launchRepairs } from '../launch';
import { endHistoryWaits } from '../pass/companions/history';
import { pull } from '../pull';
import { kick, push } from '../push';
import { readAgain } from '../read-ahead';
import { broadcastSyncLog } from '../status';
import { deps } from './deps';
import { resetBackoff } from './failures';
import { checkHeads } from './heads';
import { setPreferred } from './preferred';

export const HEADS_EVERY_MS = 15 * SECOND_MS;
/** While no window has the focus, only every so-manyth tick asks. */
export const HEADS_UNFOCUSED_EVERY = 4;
const LAUNCH_DELAY_MS = 1500;
const FOCUS_GAP_MS = 5 * SECOND_MS;
const PRUNE_EVERY_MS = 6 * HOUR_MS;

const schedule = perRun(() => ({ idleTicks: 0, focusedAt: Number.NEGATIVE_INFINITY }));

async function pullThenPush(reason: string): Promise<void> {
  await pull(reason);
  await push(reason);
}

async function tick(): Promise<void> {
  if (deps().focused()) readAgain();
  const { needsSignIn, headsRefusedUntil } = memory();
  if (!deps().windowsOpen() || needsSignIn || steadyNow() < headsRefusedUntil) return;
  const held = schedule();
  held.idleTicks = deps().focused() ? 0 : held.idleTicks + 1;
  if (held.idleTicks % HEADS_UNFOCUSED_EVERY !== 0) return;
  await checkHeads('tick');
  if (companiesWithQueued().length > 0) await push('tick');
  else if (docsDue()) await push('documents due');
}

async function onFocus(): Promise<void> {
  if (steadyNow() - schedule().focusedAt < FOCUS_GAP_MS) return;
  schedule().focusedAt = steadyNow();
  readAgain({ isBack: true });
  if (!(await checkHeads('focus'))) await pull('focus');
  await push('focus');
}

async function onWake(): Promise<void> {
  await checkHeads('wake');
  await push('wake');
}

function onGateChange(updateRequired: boolean): void {
  broadcastSyncLog();
  if (!updateRequired) background('[sync] after the update', () => pullThenPush('update in'));
}

function startConsumers(): void {
  const online = () => deps().online();
  startReceipts({ companies: () => deps().companies(), online });
  startActivity();
  startMeRefresh();
  startDocs({ online });
}

export function startSyncLog(): void {
  if (memory().started) return;
  if (!syncLogEnabled()) {
    whenSyncLogEnabled(startSyncLog);
    return;
  }
  memory().started = true;
  onQueued(kick);
  startConsumers();
  onUpdateGate(onGateChange);
  installBankHooks();
  launchRepairs();
  log.info(
    '[sync] engine started — heads every 15 s, changes on launch/focus/head, entries on change, ' +
      `one company per call (registry v${REGISTRY_VERSION})`,
  );
  backgroundAfter(LAUNCH_DELAY_MS, '[sync] launch', () => pullThenPush('launch'));
  backgroundEvery(HEADS_EVERY_MS, '[sync] tick', tick);
  onStop(host().on('focus', () => background('[sync] focus', onFocus)));
  onStop(host().on('resume', () => background('[sync] wake', onWake)));
  backgroundEvery(PRUNE_EVERY_MS, '[sync] pruning the outbox', () => pruneOutbox());
}

function endWaits(): void {
  resetBackoff();
  endHistoryWaits();
  memory().headsRefusedUntil = 0;
}

/** "Check now". The managed client's company, when one is given, becomes the preferred one. */
export async function syncNow(mcId: number | null = null): Promise<void> {
  if (!syncLogEnabled()) return;
  if (mcId !== null) setPreferred(mcId);
  const { pushing: earlier } = memory();
  endWaits();
  await checkHeads('check now');
  await pull('check now');
  // Where a pull was already under way, ours is the one that follows it.
  await memory().pulling;
  await push('check now');
  // What others sent just before ours is read as well, and may have been answered here.
  await memory().pulling;
  // A push that was under way may have failed on a line that was down when it began.
  if (earlier) resetBackoff();
  if (companiesWithQueued().length > 0) await push('after reading');
}

/** For a person who waits, as for a payment. What people wrote goes before a long history, which then goes on. */
export async function syncWanted(mcId?: number): Promise<void> {
  const engine = memory();
  engine.peopleWaiting += 1;
  try {
    await syncNow(mcId);
  } finally {
    engine.peopleWaiting -= 1;
    if (companiesWithQueued().length > 0) kick();
  }
}

/** The service says again which companies wait for a code. Answers which ones did. */
function endPauses(): string[] {
  const paused = [...pausedCompanies()];
  for (const uid of paused) saveCursor(uid, { paused: null });
  return paused;
}

export function resumeAfterSignIn(): void {
  if (!memory().started || !syncLogEnabled()) return;
  memory().needsSignIn = false;
  // They may be an administrator's, who has left.
  endPauses();
  endWaits();
  retryFilesNow();
  background('[sync] after the sign-in', () => pullThenPush('signed in'));
}

/** The administrator's pass-through was renewed. Answers how many of the paused companies sync again. */
export async function resumeAfterStepUp(): Promise<number> {
  if (!syncLogEnabled()) return 0;
  const paused = endPauses();
  resetBackoff();
  await pullThenPush('step-up renewed');
  return paused.map(cursorOf).filter((cursor) => cursor.paused === null && cursor.last_error === null).length;
}
