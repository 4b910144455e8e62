/**
 * Two sessions at one bank lock the account, so one device at a time holds a bank connection. Every path that opens a
 * session asks `guardBankConnection` first, and every path that closes one calls `releaseBankConnection`.
 */

import { attempt, background, backgroundEvery } from '#core/base/background';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { inTurns } from '#core/base/steps';
import { hasRole, holdRefusal, isInactive, personModeFor, signInExpiredFor } from '#core/identity/access';
import { loadSession } from '#core/identity/session-store';
import { tellUnshared } from '#core/ledger/stored-notices';
import type { Answer } from '#core/network/client';
import { signedCall, uidOf } from '#core/network/company-calls';
import { NeedsPassphrase, NeedsSignIn } from '#core/network/errors';
import { authorLabel, deviceId, deviceLabel, isOnline } from '#core/network/installation';
import { connectionDescriptor } from '#core/store/companies/connections';
import { get, list } from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import { withTimeout } from '#shared/async';
import { now, nowIso } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { appFlavor } from '#shared/edition';
import { type JsonRecord, record, text } from '#shared/values';
import { recordAccessEvent } from '../access-events';
import { isPortalBank } from '../capabilities';
import { asBackground, setServerStop } from '../request-budget';
import { isLoggedIn, logoutFromBank } from '../router';
import { deviceLeasesOn, dropLocalLock, lockKeyOf, otherLocalHolder, writeLocalLock } from './local-lock';
import { type BankLeaseState, type GuardResult, type LeaseInfo, toInfo } from './records';
import { bankLeaseState, forgetReleases, heldNetworkLeaseId, recordLeaseState, storedLease } from './state';
import { freedNote, heldMessage, sharedMessage, sharedWords, stopSentence, takenOverMessage } from './words';

const RENEW_EVERY_MS = 15 * MINUTE_MS;
const LEARN_WAIT_MS = 2 * SECOND_MS;
const ROUTE = 'bank-lease';
const SIGN_IN_FIRST = `Sign in again to ${SERVICE_NAME}, then connect the bank.`;

const renewal = perRun(() => ({ started: false }));
/** The banks that nobody here held before a sign-in which has not come through yet. */
const takenToSignIn = perRun(() => new Set<number>());

const labelOf = (mcId: number) => get(mcId)?.label;
const activeIds = () =>
  list()
    .map(({ id }) => id)
    .filter((id) => !isInactive(id));

function post(
  mcId: number,
  action: 'acquire' | 'takeover' | 'renew' | 'release',
  leaseId: string | null,
  more: JsonRecord = {},
): Promise<Answer> {
  const holder = {
    app: appFlavor(),
    device_id: deviceId(),
    device_label: deviceLabel(),
    user_label: authorLabel(),
    app_version: host().app.version,
  };
  return signedCall(mcId, 'POST', ROUTE, ROUTE, { action, lease_id: leaseId, holder, reason: null, ...more });
}

/** Takes the lease. When this computer may not connect now, `message` says why. */
export async function guardBankConnection(
  mcId: number,
  { takeover = false, reason = null }: { takeover?: boolean; reason?: string | null } = {},
): Promise<GuardResult> {
  const asPerson = personModeFor(mcId);
  // Without a sign-in the service cannot say whether a colleague holds the bank.
  const denied = holdRefusal(mcId) ?? (signInExpiredFor(mcId) ? SIGN_IN_FIRST : null);
  if (denied) return refuse(mcId, denied);
  const key = lockKeyOf(mcId);
  if (!key) return holdLocally(mcId, null, 'No Tolvik UID');

  const heldBy = takeover ? null : otherLocalHolder(key);
  if (heldBy) {
    const note = 'Held by another Tolvik app on this Mac.';
    const state = recordLeaseState(mcId, { status: 'held-elsewhere', safeguard: 'local-only', heldBy, note });
    return { ok: false, state, message: heldMessage(labelOf(mcId), heldBy, true) };
  }

  let answer: Answer;
  try {
    const connection = connectionDescriptor(mcId) ?? undefined;
    answer = await post(mcId, takeover ? 'takeover' : 'acquire', heldNetworkLeaseId(mcId), { reason, connection });
  } catch (error) {
    if (!asPerson) return holdLocally(mcId, key, whyNotAsked(error));
    return refuse(
      mcId,
      `${SERVICE_NAME} could not be reached — connecting a bank from Thistlecomb needs the network to confirm who holds it. Try again when online.`,
    );
  }

  const data = record(answer.data);
  if (answer.status === 200)
    return data.status === 'shared' ? shared(mcId, data, answer.message) : hold(mcId, key, data);
  if (answer.status === 409) return heldElsewhere(mcId, toInfo(data.lease));
  if (answer.status === 423) return refuse(mcId, pause(mcId, answer.message));
  if (asPerson) return refuse(mcId, refusalWords(answer));
  if (answer.status === 404) return holdLocally(mcId, key, `${SERVICE_NAME} does not guard bank connections yet`);
  return holdLocally(mcId, key, `${SERVICE_NAME} answered HTTP ${answer.status}`);
}

function whyNotAsked(error: unknown): string {
  if (error instanceof NeedsSignIn) return 'Not signed in to Tolvik';
  return error instanceof NeedsPassphrase ? 'No sync passphrase on this Mac' : `${SERVICE_NAME} could not be reached`;
}

function refusalWords({ status, message }: Answer): string {
  if (status === 401) return SIGN_IN_FIRST;
  if (status === 403) return message || `${SERVICE_NAME} did not allow this bank connection for your role.`;
  if (status === 404) return `${SERVICE_NAME} does not know this company’s bank connection yet.`;
  return `${SERVICE_NAME} answered HTTP ${status} — the bank connection was not confirmed. Try again.`;
}

function refuse(mcId: number, message: string): GuardResult {
  const state = recordLeaseState(mcId, { status: 'unknown', safeguard: 'network', note: message });
  return { ok: false, state, message };
}

/** Stops the managed client's bank requests, and answers the sentence that says so. */
function pause(mcId: number, serverMessage: string): string {
  const sentence = stopSentence(labelOf(mcId), serverMessage);
  setServerStop(mcId, sentence);
  return sentence;
}

function holdLocally(mcId: number, key: string | null, why: string): GuardResult {
  if (key) writeLocalLock(key);
  const note = `${why} — only this Mac is checked.`;
  return { ok: true, state: recordLeaseState(mcId, { status: 'held', safeguard: 'local-only', note }) };
}

function hold(mcId: number, key: string, data: JsonRecord): GuardResult {
  const heldBy = toInfo(data.lease);
  if (heldBy?.leaseId) {
    const acquired_at = heldBy.acquiredAt ?? nowIso();
    storedLease(mcId).set({ lease_id: heldBy.leaseId, device_id: deviceId(), acquired_at });
  }
  setServerStop(mcId, null);
  writeLocalLock(key);
  startRenewal();
  const note = data.freed ? freedNote(text(record(data.freed).device_label)) : null;
  return { ok: true, state: recordLeaseState(mcId, { status: 'held', safeguard: 'network', heldBy, note }) };
}

function heldElsewhere(mcId: number, heldBy: LeaseInfo | null): GuardResult {
  const state = recordLeaseState(mcId, { status: 'held-elsewhere', safeguard: 'network', heldBy });
  return { ok: false, state, message: heldMessage(labelOf(mcId), heldBy, false) };
}

function shared(mcId: number, data: JsonRecord, serverMessage: string): GuardResult {
  const heldBy = toInfo(data.lease ?? data.held_by);
  if (heldBy) heldBy.app ||= text(record(data.held_by).device_app) || 'thistlecomb';
  const note = sharedWords(serverMessage, heldBy);
  storedLease(mcId).clear();
  const state = recordLeaseState(mcId, { status: 'held-elsewhere', safeguard: 'network', heldBy, note, shared: true });
  return { ok: false, state, message: sharedMessage(note) };
}

export async function releaseBankConnection(mcId: number): Promise<void> {
  const leaseId = heldNetworkLeaseId(mcId);
  storedLease(mcId).clear();
  dropLocalLock(mcId);
  recordLeaseState(mcId, { status: 'released', safeguard: bankLeaseState(mcId).safeguard });
  if (leaseId && uidOf(mcId)) await attempt(`[bankLease] mc=${mcId}: release`, () => post(mcId, 'release', leaseId));
}

/** For a sign-in, which takes one step or two. It ends with `signInDone` or `giveUpSignIn`. */
export async function guardSignIn(mcId: number): Promise<GuardResult> {
  const wasHeld = bankLeaseState(mcId).status === 'held';
  const lease = await guardBankConnection(mcId);
  if (lease.ok && !wasHeld) takenToSignIn().add(mcId);
  return lease;
}

export function signInDone(mcId: number): void {
  takenToSignIn().delete(mcId);
}

/**
 * Frees what the sign-in had taken, so that no colleague has to take over a bank that nobody uses. Whoever held it before goes on
 * holding it: that computer also reads the company's documents.
 */
export async function giveUpSignIn(mcId: number): Promise<void> {
  const wasTaken = takenToSignIn().delete(mcId) && bankLeaseState(mcId).status === 'held';
  if (wasTaken && !(await isLoggedIn(mcId))) await releaseBankConnection(mcId);
}

/** Asks the network service who holds the bank now. Without an answer, the last known state. */
export async function fetchBankLease(mcId: number): Promise<BankLeaseState> {
  const connection = uidOf(mcId) && connectionDescriptor(mcId);
  if (!connection) return bankLeaseState(mcId);
  const path = `${ROUTE}?connection_uid=${connection.uid}${connection.primary ? '&primary=1' : ''}`;
  const ours = heldNetworkLeaseId(mcId);
  const answer = await signedCall(mcId, 'GET', ROUTE, path).catch(() => null);
  // An answer from before this computer took the lease, or gave it up, is out of date.
  if (heldNetworkLeaseId(mcId) !== ours) return bankLeaseState(mcId);
  if (answer?.status === 200) return recordHolder(mcId, toInfo(record(answer.data).lease));
  if (answer?.status !== 404) return bankLeaseState(mcId);
  const note = `${SERVICE_NAME} does not guard bank connections yet.`;
  return recordLeaseState(mcId, { ...bankLeaseState(mcId), safeguard: 'local-only', note });
}

/** Takes the lease of a bank that is connected here already. What was read without it, nobody has shared. */
export async function guardConnected(
  mcId: number,
  options: { takeover?: boolean; reason: string },
): Promise<GuardResult> {
  const result = await guardBankConnection(mcId, options);
  if (result.ok) {
    background(`[bankLease] mc=${mcId}: sharing what was read before`, () => inTurns(tellUnshared(mcId)));
  }
  return result;
}

async function takeIfFree(mcId: number, reason = 'connected by its keys'): Promise<BankLeaseState> {
  const found = await fetchBankLease(mcId);
  return found.status === 'free' ? (await guardConnected(mcId, { reason })).state : found;
}

/**
 * Says who has taken the bank over since this computer was allowed to connect to it. Null while nobody has, or once they have
 * given it up, since this computer then holds it again.
 */
export async function takenOverMeanwhile(mcId: number): Promise<string | null> {
  const { status, heldBy } = await takeIfFree(mcId, 'signed in');
  return status === 'held-elsewhere' ? heldMessage(labelOf(mcId), heldBy, false) : null;
}

/**
 * Keys that the maker set up connect a bank on every colleague's computer without the lease being asked for. Finds out
 * who holds such a bank, which is this computer if nobody did, waiting only a moment for the first answer. Later it is asked
 * now and then, as the holder may have disconnected.
 */
export async function learnBankLease(mcId: number): Promise<BankLeaseState> {
  const known = bankLeaseState(mcId);
  const { status, checkedAt } = known;
  if (status === 'held' || status === 'released' || !isOnline()) return known;
  if (!checkedAt) return withTimeout(takeIfFree(mcId), LEARN_WAIT_MS, () => bankLeaseState(mcId));
  if (now() - Date.parse(checkedAt) >= RENEW_EVERY_MS) {
    background(`[bankLease] mc=${mcId}: asking who holds it`, () => takeIfFree(mcId));
  }
  return known;
}

function recordHolder(mcId: number, heldBy: LeaseInfo | null): BankLeaseState {
  if (!heldBy?.active) {
    return storedLease(mcId).get()?.local
      ? recordLeaseState(mcId, { status: 'held', safeguard: 'local-only', heldBy })
      : recordLeaseState(mcId, { status: 'free', safeguard: 'network', heldBy });
  }
  if (heldBy.leaseId === heldNetworkLeaseId(mcId))
    return recordLeaseState(mcId, { status: 'held', safeguard: 'network', heldBy });
  const earlier = bankLeaseState(mcId);
  const isStillShared =
    earlier.shared && heldBy.leaseId && heldBy.leaseId === earlier.heldBy?.leaseId && deviceLeasesOn();
  const sharing = isStillShared ? { shared: earlier.shared, note: earlier.note } : {};
  return recordLeaseState(mcId, { status: 'held-elsewhere', safeguard: 'network', heldBy, ...sharing });
}

async function lost(mcId: number, by: LeaseInfo | null): Promise<void> {
  storedLease(mcId).clear();
  dropLocalLock(mcId);
  const note = 'Taken over — this Mac disconnected.';
  recordLeaseState(mcId, { status: 'held-elsewhere', safeguard: 'network', heldBy: by, note });
  await attempt(`[bankLease] mc=${mcId}: logout`, () => asBackground(() => logoutFromBank(mcId)));
  recordAccessEvent(mcId, 'bank.disconnect', { via: 'taken over', by: by?.deviceLabel ?? null });
  const { notifications } = host();
  if (notifications.isSupported()) {
    notifications.show({ title: 'Bank connection moved', body: takenOverMessage(labelOf(mcId), by) });
  }
}

/** A lease event of the network's feed or of the sync log. Only a takeover from this computer matters. */
export async function onBankLeaseEvent(mcId: number, kind: string, payload: unknown): Promise<void> {
  if (kind !== 'bank.lease.taken_over') return;
  const previous = record(record(payload).previous);
  const ours = heldNetworkLeaseId(mcId);
  // The feed tells every bank of the company, so another lease's id means another bank, or a lease of long ago.
  const wasOurs =
    ours && previous.lease_id
      ? previous.lease_id === ours
      : previous.device_id === deviceId() && previous.app === appFlavor();
  if (wasOurs) await lost(mcId, toInfo(payload));
}

function startRenewal(): void {
  if (renewal().started) return;
  renewal().started = true;
  backgroundEvery(RENEW_EVERY_MS, '[bankLease] renewal', renewAll);
}

async function renewAll(): Promise<void> {
  for (const mcId of activeIds()) await attempt(`[bankLease] mc=${mcId}: renewal`, () => renew(mcId));
}

async function renew(mcId: number): Promise<void> {
  const leaseId = heldNetworkLeaseId(mcId);
  if (!leaseId) return;
  const { status, data, message } = await post(mcId, 'renew', leaseId);
  // The lease may have been given up, or taken anew, while the call was under way.
  if (heldNetworkLeaseId(mcId) !== leaseId) return;
  if (status === 200) setServerStop(mcId, null);
  else if (status === 423) pause(mcId, message);
  else if (status === 409 || status === 404) await lost(mcId, toInfo(record(data).lease));
}

/** Somebody who may not hold the bank has signed in where a colleague's sign-in had expired. */
async function endColleaguesSession(mcId: number): Promise<void> {
  await attempt(`[bankLease] mc=${mcId}: logout`, () => asBackground(() => logoutFromBank(mcId)));
  await releaseBankConnection(mcId);
}

/** Takes the lease of a bank whose session outlived the last run, or ends that session. Null where it was left as it is. */
async function reclaim(mcId: number): Promise<BankLeaseState['status'] | null> {
  // Until the service has answered this sign-in, nobody knows here what the person may do.
  if (isPortalBank(mcId) && loadSession()?.lastMeAt && !hasRole(mcId, 'bank.hold')) {
    await endColleaguesSession(mcId);
    return null;
  }
  if (!isOnline() || signInExpiredFor(mcId)) return null;
  const wasHeld = heldNetworkLeaseId(mcId) !== null;
  const { status, safeguard, shared: isShared, heldBy } = (await guardConnected(mcId, { reason: 'relaunch' })).state;
  if (status === 'held-elsewhere' && safeguard === 'network' && !isShared) {
    // It was taken over while the app was closed, and the session that outlived it would be a second one.
    if (wasHeld && isPortalBank(mcId)) await lost(mcId, heldBy);
    else storedLease(mcId).clear();
  }
  return status;
}

/** Of all banks, or only of those among the given ones. */
export async function reclaimLeases(
  among?: readonly number[],
): Promise<{ checked: number; held: number; elsewhere: number }> {
  const counts = { checked: 0, held: 0, elsewhere: 0 };
  for (const mcId of activeIds().filter((id) => among?.includes(id) ?? true)) {
    if (!(await isLoggedIn(mcId).catch(() => false))) continue;
    counts.checked += 1;
    await attempt(`[bankLease] mc=${mcId}: reclaim`, async () => {
      const status = await reclaim(mcId);
      if (status === 'held') counts.held += 1;
      if (status === 'held-elsewhere') counts.elsewhere += 1;
    });
  }
  if (list().some(({ id }) => heldNetworkLeaseId(id))) startRenewal();
  return counts;
}

/** As at launch: nothing was renewed without a sign-in, so a colleague may hold by now what this computer held. */
export async function checkLeasesAfterSignIn(): Promise<void> {
  forgetReleases();
  await reclaimLeases();
  await renewAll();
}
