/**
 * The maker's administrators can open customers' companies for 12 hours after proving a second factor. This follows
 * that pass: it notices when the companies are refused, asks for the code, and brings them back.
 */

import { emit, showAndEmit } from '#bridge/events';
import { attempt, background, backgroundEvery } from '#core/base/background';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { refreshCompanies } from '#core/company/roster';
import { accessByUid, listAccess } from '#core/identity/access';
import { isWrongCode } from '#core/identity/refusals';
import { loadSession, type PersonSession, updateSession } from '#core/identity/session-store';
import { SIGN_IN_FIRST } from '#core/identity/sign-in-words';
import { onStepUpNeeded } from '#core/network/answers';
import { type Answer, personCall } from '#core/network/client';
import { personUrl } from '#core/network/endpoint';
import { isOnline } from '#core/network/installation';
import { syncLogEnabled } from '#core/network/registry';
import { resumeAfterStepUp } from '#core/sync/engine';
import { resumeAfterSignIn, syncNow } from '#core/sync/pass';
import { pushStatus } from '#core/sync/pass/status';
import { SERVICE_NAME } from '#shared/addresses';
import { ANSWER_CODES } from '#shared/answer-codes';
import { now, nowIso } from '#shared/clock';
import { unique } from '#shared/collections';
import { HOUR_MS, MINUTE_MS } from '#shared/days';
import { errorText, SERVICE_UNREACHABLE } from '#shared/errors';
import { plural } from '#shared/text';
import { isPresent, record } from '#shared/values';

const STEP_UP_HOURS = 12;
const NOTICE_BEFORE_MS = 30 * MINUTE_MS;
const TICK_MS = MINUTE_MS;
const NAMES_SHOWN = 3;
/**
 * The uid must be followed by a slash, a question mark or the end, so a longer run of characters
 * is not cut down to a match.
 */
const COMPANY_IN_URL = /\/quendrill\/([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})(?:[/?]|$)/i;

export interface StepUpStatus {
  /** Whether the pass concerns this person on this Mac at all. */
  relevant: boolean;
  state: 'paused' | 'ending' | 'ok';
  until: string | null;
  /** How many companies wait, and the names of the first few. */
  companies: number;
  names: string[];
  /** What the last renewal brought back. */
  resumed: { at: string; companies: number; synced: number } | null;
  /** The waiting companies are being resumed. */
  busy: boolean;
}

export type StepUpResult = { ok: true; until: string } | { ok: false; error: string };

/**
 * Kept in memory for the run. That the pass has ended is also written to the session as
 * godmodeReady, so a pause does not hang on this map alone.
 */
interface State extends Pick<StepUpStatus, 'resumed' | 'busy'> {
  /** When each company, by uid, was first refused. */
  paused: Map<string, number>;
  /** The end of the pass that the desktop was last told of. */
  notifiedFor: string | null;
  lastSent: string;
  started: boolean;
}

const state = perRun<State>(() => ({
  paused: new Map(),
  notifiedFor: null,
  resumed: null,
  busy: false,
  lastSent: '',
  started: false,
}));

function activeSession(): PersonSession | null {
  const session = loadSession();
  return session?.state === 'active' ? session : null;
}

function timeOf(value: unknown): number | null {
  const time = typeof value === 'string' ? Date.parse(value) : Number.NaN;
  return Number.isNaN(time) ? null : time;
}

/** The customers' companies that are on this Mac, by name. */
export function adminCompanies(): { uid: string; name: string | null; mcId: number }[] {
  try {
    return listAccess().flatMap(
      ({ via, state: rowState, companyUid: uid, companyName: name, managedClientId: mcId }) =>
        via === 'godmode' && rowState === 'active' && mcId !== null ? [{ uid, name, mcId }] : [],
    );
  } catch (error) {
    log.warn(`[identity] administrators' companies not read: ${errorText(error, 120)}`);
    return [];
  }
}

export function stepUpStatus(): StepUpStatus {
  const { paused, resumed, busy } = state();
  const session = activeSession();
  const until = timeOf(session?.godmodeUntil);
  const opened = session?.godmode ? adminCompanies().map(({ uid }) => uid) : [];
  // The pass has lapsed when the session says it is not ready, or when its end is reached, even if
  // no request was refused yet. An unset godmodeReady does not count as lapsed.
  const lapsed = session?.godmodeReady === false || (until !== null && now() >= until);
  // A company that is both refused and lapsed counts once: with A refused and A and B opened, a
  // lapse gives two waiting.
  const waiting = unique([...(session?.godmode ? paused.keys() : []), ...(lapsed ? opened : [])]);
  // Stays true after the end as well, but then the opened companies are waiting and 'paused' wins.
  const ending = opened.length > 0 && until !== null && until - now() <= NOTICE_BEFORE_MS;
  const calmState = ending ? 'ending' : 'ok';
  return {
    relevant: session?.godmode === true && (opened.length > 0 || waiting.length > 0),
    state: waiting.length > 0 ? 'paused' : calmState,
    until: until === null ? null : new Date(until).toISOString(),
    companies: waiting.length,
    names: waiting.flatMap((uid) => accessByUid(uid)?.companyName || []).slice(0, NAMES_SHOWN),
    resumed,
    busy,
  };
}

/** The status for a page that asks. It then counts as sent. */
export function stepUpNow(): StepUpStatus {
  const status = stepUpStatus();
  state().lastSent = JSON.stringify(status);
  return status;
}

function notifyPaused({ until, companies }: StepUpStatus): void {
  const { windows, notifications } = host();
  // One notification for each end of the pass; without a known end they share one key until a
  // renewal clears it.
  const key = until ?? 'lapse';
  // Returning before the key is stored matters: a pause seen while the window had focus can still
  // be told at a later broadcast.
  if (windows.focused() || state().notifiedFor === key || !notifications.isSupported()) return;
  state().notifiedFor = key;
  notifications.show({
    title: 'Sync paused — Tolvik needs your code',
    body: `Your Tolvik admin access ended after 12 hours. Enter your authenticator code to bring back ${plural(companies, 'company', 'companies')}.`,
    onClick: () => showAndEmit('stepUpOpen'),
  });
}

function broadcast({ force = false } = {}): void {
  // Read first, since stepUpNow overwrites it.
  const sentBefore = state().lastSent;
  const status = stepUpNow();
  if (!force && state().lastSent === sentBefore) return;
  emit('stepUpChanged', status);
  if (status.state === 'paused') notifyPaused(status);
}

/** The service has refused a request because the pass has ended. */
export function notePaused(url: string): void {
  const session = activeSession();
  if (!session) return;
  const { paused } = state();
  // A URL without a company still ends the pass below, which makes the opened companies wait.
  const uid = COMPANY_IN_URL.exec(url)?.[1]?.toLowerCase();
  // The time of the first refusal is kept, as tickStepUp compares it with the last refresh.
  if (uid && !paused.has(uid)) paused.set(uid, now());
  if (session.godmodeReady) updateSession({ godmodeReady: false });
  state().resumed = null;
  broadcast();
}

/** Answers how many of the companies have synced again. */
async function resume(mcIds: number[]): Promise<number> {
  await attempt('[identity] companies refresh', refreshCompanies);
  // With the sync log on, the engine resumes and gives the count, and mcIds is not used. Otherwise
  // the companies sync side by side, and those left without an error are counted.
  if (syncLogEnabled()) return resumeAfterStepUp();
  await Promise.all(mcIds.map(syncNow));
  resumeAfterSignIn();
  return mcIds.filter((mcId) => pushStatus(mcId).lastError === null).length;
}

async function resumeWaiting(mcIds: number[]): Promise<void> {
  let synced = 0;
  await attempt('[identity] resuming the paused companies', async () => {
    // Set only when resume finishes; until then the count stays 0.
    synced = await resume(mcIds);
  });
  state().resumed = { at: nowIso(), companies: mcIds.length, synced };
  state().busy = false;
  broadcast({ force: true });
}

/** Takes the service's answer to a proven second factor, be it a code or a passkey. */
export function applyRenewal(data: unknown): { ok: true; until: string } {
  const renewal = record(data);
  // A factor proven at 10:30 lasts until 22:30. Without a readable time the 12 hours start now.
  const usualEnd = (timeOf(renewal.two_factor_at) ?? now()) + STEP_UP_HOURS * HOUR_MS;
  // Only an explicit false stops here: the factor is accepted, but the session and the pauses stay
  // as they are.
  if (renewal.godmode_ready === false) return { ok: true, until: new Date(usualEnd).toISOString() };

  const until = new Date(timeOf(renewal.godmode_until) ?? usualEnd).toISOString();
  // The session comes first, because the broadcast below works out the status from it.
  updateSession({ godmodeReady: true, godmodeUntil: until });
  const held = state();
  // Must be read before the map is cleared. A company with no managed client id is left out.
  const pausedIds = [...held.paused.keys()].map((uid) => accessByUid(uid)?.managedClientId).filter(isPresent);
  // Companies that lapsed without a refused request were never in the map, so they are added here.
  const mcIds = unique([...pausedIds, ...adminCompanies().map(({ mcId }) => mcId)]);
  held.paused.clear();
  // Lets the next end be notified, also when its key is again 'lapse'.
  held.notifiedFor = null;
  held.resumed = null;
  // Set before the broadcast so that pages show the resuming at once; resumeWaiting sets it back.
  held.busy = mcIds.length > 0;
  broadcast({ force: true });
  // Not awaited, so the person gets the answer to the code while the companies still sync.
  if (held.busy) background('[identity] step-up', () => resumeWaiting(mcIds));
  return { ok: true, until };
}

function codeWords(answer: Answer): string {
  const { status, code, message } = answer;
  // Answer codes go before the plain status, so that a wrong code sent with 401 is not told as an
  // expired sign-in.
  if (code === ANSWER_CODES.wrongStepUpCode || isWrongCode(answer)) return 'That code isn’t right — try the next one.';
  if (code === ANSWER_CODES.tooManyStepUpCodes || status === 429)
    return 'Too many codes — wait 10 minutes, then try again.';
  if (code === ANSWER_CODES.notAnAdministrator) return 'Only Tolvik admins renew this access.';
  if (status === 404 || status === 405) {
    return `${SERVICE_NAME} can’t take the code here yet — sign out and in again with your authenticator code.`;
  }
  if (status === 401) return 'Your sign-in has expired — sign in to Tolvik again.';
  return message || `${SERVICE_NAME} answered HTTP ${status} — try again in a moment.`;
}

export async function submitStepUp(typed: string): Promise<StepUpResult> {
  const code = typed.replace(/\s/g, '');
  if (!/^\d{6}$/.test(code)) return { ok: false, error: 'Enter the 6-digit code from your authenticator app.' };
  if (!activeSession()) return { ok: false, error: SIGN_IN_FIRST };
  if (!isOnline()) return { ok: false, error: 'No internet — connect, then enter the code.' };
  // A call that fails outright becomes null and is told as an unreachable service instead of being
  // thrown to the caller.
  const answer = await personCall('POST', personUrl('session/step-up'), null, { code }).catch(() => null);
  if (!answer) return { ok: false, error: SERVICE_UNREACHABLE };
  return answer.status === 200 ? applyRenewal(answer.data) : { ok: false, error: codeWords(answer) };
}

/** Releases the companies whose pause a later refresh has overtaken, as when the pass was renewed in another app. */
export function tickStepUp(): void {
  const session = activeSession();
  const { paused } = state();
  if (session?.godmodeReady && (timeOf(session.godmodeUntil) ?? 0) > now()) {
    const refreshedAt = timeOf(session.lastMeAt) ?? 0;
    for (const [uid, pausedAt] of paused) {
      // Refused at 23:00 and refreshed at 23:01, a company is released; at equal times it stays,
      // since the refresh may have come before the refusal.
      if (pausedAt < refreshedAt) paused.delete(uid);
    }
  }
  // Runs even when nothing was released, because time alone moves the state from ok to ending to
  // paused.
  broadcast();
}

export function watchStepUpRefusals(): void {
  onStepUpNeeded(notePaused);
}

export function startStepUp(): void {
  if (state().started) return;
  state().started = true;
  backgroundEvery(TICK_MS, '[identity] step-up watch', tickStepUp);
}
