/** The person's session: how every sign-in ends, how the token is renewed, and how the session ends. */

import { emit } from '#bridge/events';
import { closeOtherWindows } from '#core/app/main-window';
import { releaseBankConnection } from '#core/bank/lease';
import { attempt, background, backgroundEvery } from '#core/base/background';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { forgetLog, log } from '#core/base/log';
import { type Refusal, refusal } from '#core/base/refusal';
import { removeTemporaryFiles } from '#core/base/temporary-files';
import { mirrorOnlyOwnEdits } from '#core/company/card/store/mirror';
import {
  type CompanyRefreshResult,
  colleaguesClients,
  companiesLastError,
  companiesLastRefreshAt,
  failedRefresh,
  refreshCompanies,
  refreshUntilRead,
  startCompanies,
  watchPersonProblems,
} from '#core/company/roster';
import { endBankSession, giveUpBank, wipeActingSecrets } from '#core/company/roster/local';
import { attachUnfinished } from '#core/documents/attach';
import { dropAccessRows, everybodysAccountIds, signedInAccountIds } from '#core/identity/access-rows';
import { clearAllDeviceKeys, clearDeviceKey, saveDeviceKey } from '#core/identity/device-key';
import { forgetSetupKeys } from '#core/identity/provided-keys';
import { clearAllDeviceEncKeys } from '#core/identity/sealed-box';
import { encryptionAvailable } from '#core/identity/sealed-files';
import {
  clearSessionFile,
  loadSession,
  type Person,
  type PersonSession,
  parsePerson,
  personSigner,
  type SessionState,
  saveSession,
  sessionActive,
  updateSession,
} from '#core/identity/session-store';
import { clearStatementKeys } from '#core/identity/statement-keys';
import { forgetMerchantsOnceEmpty } from '#core/ledger/categorize/merchants';
import { forgetUnusedCounterparties } from '#core/ledger/counterparties/store';
import { type Answer, type HttpMethod, personCall } from '#core/network/client';
import { apiRootBase, personUrl } from '#core/network/endpoint';
import { deviceId, isOnline } from '#core/network/installation';
import { addUnfinished } from '#core/payments/bills/files';
import { forgetProvAnswers } from '#core/provisioning/client/transport';
import { countOnlyOwn } from '#core/provisioning/store/answered';
import { endReading } from '#core/sharing/left-out';
import { nameUnsentRows } from '#core/sharing/outbox/signing';
import { forgetKeyAsks } from '#core/sharing/pass/company-keys';
import { companyNameOf } from '#core/store/companies';
import { remove, removeFromCopies } from '#core/store/remove-client';
import { settingKeys, textSetting } from '#core/store/settings';
import { sendBeforeSignOut } from '#core/sync/at-quit';
import { resumeAfterSignIn as resumeSyncLog } from '#core/sync/engine';
import { resumeAfterSignIn as resumeNetworkSync } from '#core/sync/pass';
import { SERVICE_NAME } from '#shared/addresses';
import { ANSWER_CODES } from '#shared/answer-codes';
import { withTimeout } from '#shared/async';
import { isRecent, nowIso } from '#shared/clock';
import { unique } from '#shared/collections';
import { DAY_MS, HOUR_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { record, text, textOrNull } from '#shared/values';
import {
  endUnsharedGroup,
  ensureDeviceGroup,
  forgetGroupOnSignOut,
  forgetSharedGroup,
  startDeviceGroup,
} from './device-group';
import { startStepUp, watchStepUpRefusals } from './step-up';
import { testSessionFrom } from './test-session';
import { wipeLegacyKeys } from './wipe';

const RENEW_EVERY_MS = DAY_MS;
const RENEWAL_CHECK_MS = HOUR_MS;
/** A service that does not answer holds up nobody who signs out for longer. What is on its way may still arrive. */
const LONGEST_TELLING_MS = 4 * SECOND_MS;

/** Under these settings lies what the service last told the person of all their companies together. */
const PERSONS_ANSWERS = ['p3:0250:person:', 'inbox:done', 'me:personal', 'me:banking'];

/** What the pages learn of the sign-in. It never holds the token. */
export interface SignInStatus {
  state: SessionState | 'signed-out';
  person: Person | null;
  godmode: boolean;
  godmodeReady: boolean;
  godmodeNeedsAuthenticator: boolean;
  godmodeUntil: string | null;
  deviceId: string | null;
  expiresAt: string | null;
  lastRefreshAt: string | null;
  lastError: string | null;
  /** The managed clients that are here for colleagues alone. */
  colleagues: number[];
  secureStorage: boolean;
}

export interface SignedIn {
  ok: true;
  status: SignInStatus;
  companies: CompanyRefreshResult;
}

export interface SignedOut {
  ok: true;
  /** The companies whose data was to be removed from this Mac, and is still here. */
  notRemoved: string[];
}

const state = perRun(() => ({ renewalStarted: false }));

export function status(): SignInStatus {
  const session = loadSession();
  return {
    state: session?.state ?? 'signed-out',
    person: session?.person ?? null,
    godmode: session?.godmode ?? false,
    godmodeReady: session?.godmodeReady ?? false,
    godmodeNeedsAuthenticator: session?.godmodeNeedsAuthenticator ?? false,
    godmodeUntil: session?.godmodeUntil ?? null,
    deviceId: session?.deviceId ?? null,
    expiresAt: session?.expiresAt ?? null,
    lastRefreshAt: companiesLastRefreshAt() ?? session?.lastMeAt ?? null,
    lastError: companiesLastError(),
    colleagues: colleaguesClients(),
    secureStorage: encryptionAvailable(),
  };
}

function announceSession(): void {
  emit('sessionChanged', status());
}

/** The next person may not write, or not read, all that this one did. */
function leaveToNext(): void {
  closeOtherWindows();
  removeTemporaryFiles();
  nameUnsentRows();
  endReading();
}

function storeSignIn(person: Person, token: string, expiresAt: string | null, pkcs8: Uint8Array): void {
  saveDeviceKey(person.uid, pkcs8);
  const previousUid = loadSession()?.person.uid;
  if (previousUid !== undefined && previousUid !== person.uid) leaveToNext();
  saveSession({
    token,
    expiresAt,
    prevToken: null,
    person,
    godmode: false,
    godmodeReady: false,
    godmodeNeedsAuthenticator: false,
    deviceId: deviceId(),
    signedInAt: nowIso(),
    renewedAt: null,
    state: 'active',
    lastMeAt: null,
  });
  if (previousUid && previousUid !== person.uid) clearDeviceKey(previousUid);
  forgetProvAnswers();
}

/** Ends every kind of sign-in. `data` is the service's answer, `pkcs8` the device key made for the attempt. */
export async function finishSignIn(data: unknown, pkcs8: Uint8Array): Promise<SignedIn | Refusal> {
  const answer = record(data);
  const token = text(answer.token);
  const person = parsePerson(answer.person);
  if (!token || !/^[0-9a-f-]{36}$/.test(person.uid)) return refusal(`${SERVICE_NAME} did not return a usable sign-in.`);
  try {
    storeSignIn(person, token, textOrNull(answer.expires_at), pkcs8);
  } catch (error) {
    return refusal(errorText(error));
  }
  await attempt('[prov] what a colleague left unsent', countOnlyOwn);
  await attempt('[company-card] what a colleague left unsent', mirrorOnlyOwnEdits);
  wipeLegacyKeys();
  const companies = await refreshCompanies().catch((error: unknown) => failedRefresh(errorText(error)));
  if (!companies.ok) refreshUntilRead();
  announceSession();
  background('[one-login] device group', () => ensureDeviceGroup(answer));
  background('[netsync] resuming', resumeNetworkSync);
  resumeSyncLog();
  background('[bills] files that a sign-out cut off', addUnfinished);
  background('[payment-document] files that a sign-out cut off', attachUnfinished);
  return { ok: true, status: status(), companies };
}

/** Null when no answer came, or the call could not be signed. */
async function tryCall(method: HttpMethod, path: string): Promise<Answer | null> {
  return personCall(method, personUrl(path), null).catch(() => null);
}

/** False once the person has signed out or in again, or the service has refused the token. */
function isInForce(token: string): boolean {
  const session = loadSession();
  return session?.state === 'active' && session.token === token;
}

/** Takes a new token and keeps the old one until a call has proven the new. Answers whether it has. */
export async function renew(): Promise<boolean> {
  const old = loadSession();
  if (old?.state !== 'active' || !isOnline()) return false;
  const answer = await tryCall('POST', 'session/renew');
  const renewal = record(answer?.data);
  const token = text(renewal.token);
  if (answer?.status !== 200 || !token || !isInForce(old.token)) return false;
  updateSession({
    token,
    prevToken: old.token,
    expiresAt: textOrNull(renewal.expires_at) ?? old.expiresAt,
    renewedAt: nowIso(),
  });

  const probe = (await tryCall('GET', 'me'))?.status;
  if (isInForce(token) && probe === 200) updateSession({ prevToken: null });
  if (isInForce(token) && probe === 401) updateSession({ token: old.token, prevToken: null });
  announceSession();
  return probe === 200;
}

function isRenewalDue({ renewedAt, signedInAt }: PersonSession): boolean {
  return !isRecent(Date.parse(renewedAt ?? signedInAt), RENEW_EVERY_MS);
}

/** Whoever signed this Mac out from elsewhere may have lost it. */
async function removeBankSignIns(): Promise<void> {
  for (const mcId of everybodysAccountIds()) await giveUpBank(mcId);
  forgetSetupKeys();
  forgetKeyAsks();
}

/** The service says that the sign-in is no longer valid. The companies and their data stay. */
export function onSessionProblem(code: number): void {
  const session = loadSession();
  if (session?.state !== 'active') return;
  if (code === ANSWER_CODES.deviceRevoked) {
    updateSession({ state: 'revoked', token: '', prevToken: null });
    clearDeviceKey(session.person.uid);
    background('[one-login] forgetting the device group', forgetSharedGroup);
    background('[identity] removing the bank sign-ins', removeBankSignIns);
  } else if (session.prevToken) {
    updateSession({ token: session.prevToken, prevToken: null });
    return;
  } else {
    updateSession({ state: 'expired' });
  }
  log.warn(`[identity] sign-in no longer valid (code ${code}) — sync paused; this Mac's data stays`);
  announceSession();
}

/**
 * Shares what was just typed, and gives up the banks, of which none may stay open that somebody connected before. The
 * service takes neither once the sign-in has ended.
 */
export async function handOver(): Promise<number[]> {
  if (sessionActive()) await attempt('[sync] sending before the sign-out', sendBeforeSignOut);
  const bankIds = everybodysAccountIds();
  await Promise.all(bankIds.map(endBankSession));
  const giveUpLease = (mcId: number) =>
    attempt(`[identity] mc=${mcId}: giving up the bank lease`, () => releaseBankConnection(mcId));
  await withTimeout(Promise.all(bankIds.map(giveUpLease)), LONGEST_TELLING_MS, () => undefined);
  return bankIds;
}

/** Where the first answer comes too late, the next person may have signed in by then, and must not be signed out. */
async function endAtService(): Promise<void> {
  const token = text(loadSession()?.token);
  if (!(await endUnsharedGroup()) && isInForce(token)) await tryCall('POST', 'auth/sign-out');
}

/** Answers the names of the companies that could not be removed, as on a full disk. */
async function removeCompanies(personUid: string): Promise<string[]> {
  const mcIds = signedInAccountIds(personUid);
  const left = new Map(mcIds.map((mcId) => [mcId, companyNameOf(mcId)]));
  // What fails from here on is in the new one.
  await attempt('[identity] removing the log', forgetLog);
  for (const mcId of mcIds) {
    await attempt(`[identity] mc=${mcId}: removing its data`, () => {
      remove(mcId);
      left.delete(mcId);
    });
  }
  if (mcIds.length > 0) await attempt('[identity] removing it from the safety copies', removeFromCopies);
  await attempt('[identity] removing what was known of the person', () => {
    dropAccessRows(personUid);
    forgetUnusedCounterparties();
    forgetMerchantsOnceEmpty();
    for (const key of PERSONS_ANSWERS.flatMap(settingKeys)) textSetting(key).clear();
  });
  return unique([...left.values()]);
}

/** Works offline too. Without `removeData` the companies and their data stay on this Mac. */
export async function signOut({ removeData = false }: { removeData?: boolean } = {}): Promise<SignedOut> {
  const personUid = loadSession()?.person.uid;
  if (personUid === undefined) return { ok: true, notRemoved: [] };
  const bankIds = await handOver();
  if (sessionActive() && isOnline()) await withTimeout(endAtService(), LONGEST_TELLING_MS, () => undefined);
  for (const mcId of bankIds) await wipeActingSecrets(mcId);
  await attempt('[setup] forgetting the keys', forgetSetupKeys);
  forgetKeyAsks();
  forgetProvAnswers();
  await attempt('[sync] leaving to the next person', leaveToNext);
  clearSessionFile();
  await attempt('[one-login] forgetting the device group', forgetGroupOnSignOut);
  clearAllDeviceKeys();
  clearAllDeviceEncKeys();
  clearStatementKeys();
  const notRemoved = removeData ? await removeCompanies(personUid) : [];
  announceSession();
  return { ok: true, notRemoved };
}

/** All that was on one Mac may have been copied to this one. Two with one sign-in, or in one group, sign each other out. */
function leaveCopiedSession(): void {
  const session = loadSession();
  if (!session || session.deviceId === deviceId()) return;
  if (session.state === 'active') updateSession({ state: 'expired' });
  background('[one-login] forgetting the device group', forgetSharedGroup);
}

/** Makes the session and the pass-through react to the service's refusals. It must precede the first signed call. */
export function installSessionWatch(): void {
  background('[identity] leaving a copied sign-in', leaveCopiedSession);
  watchPersonProblems(onSessionProblem);
  watchStepUpRefusals();
}

export async function applyTestSession(): Promise<void> {
  const { session, reason } = testSessionFrom(process.env, apiRootBase(), host().app.isPackaged);
  if (reason) log.warn(`[identity] ${reason}`);
  if (!session || personSigner()?.token === session.token) return;
  const { token, person, pkcs8 } = session;
  const result = await finishSignIn({ token, person }, pkcs8);
  log.info(`[identity] test session for ${person.uid}: ${result.ok ? 'signed in' : `refused — ${result.error}`}`);
}

/** Starts the background work of the identity: the companies refresh, the step-up watch and the token's renewal. */
export function startIdentity(): void {
  startCompanies();
  startStepUp();
  if (loadSession()) background('[one sign-in] wipe', wipeLegacyKeys);
  // Whoever has found this Mac may have quit before they were gone.
  if (loadSession()?.state === 'revoked') background('[identity] removing the bank sign-ins', removeBankSignIns);
  applyTestSession().catch((error: unknown) => log.warn(`[identity] test session: ${errorText(error)}`));
  startDeviceGroup();
  if (state().renewalStarted) return;
  state().renewalStarted = true;
  backgroundEvery(RENEWAL_CHECK_MS, '[identity] renewal', () => {
    const session = loadSession();
    return session?.state === 'active' && isRenewalDue(session) && renew();
  });
}
