/** Keeps this Mac's picture of the signed-in person's companies in step with the network service. */

import { EVERY_COMPANY, emit } from '#bridge/events';
import { checkLeasesAfterSignIn } from '#core/bank/lease';
import { background, backgroundAfter } from '#core/base/background';
import { host } from '#core/base/host';
import { onStop, perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import { accessByUid, denyReason } from '#core/identity/access';
import { markRowOpened, retireKeyRows, rowsOfPerson } from '#core/identity/access-rows';
import { rememberFeatures } from '#core/identity/features';
import { legacyKeysAllowed } from '#core/identity/one-sign-in';
import {
  currentPersonUid,
  loadSession,
  type Person,
  parsePerson,
  sessionActive,
  updateSession,
} from '#core/identity/session-store';
import { rememberMe } from '#core/ledger/company-rules';
import { onPersonProblem } from '#core/network/answers';
import { type Answer, personCall } from '#core/network/client';
import { companyUrl, personUrl } from '#core/network/endpoint';
import { isOnline } from '#core/network/installation';
import { rememberRegistry } from '#core/network/registry';
import { rememberMePersonal } from '#core/payments/personal/state';
import { markDirtyLazy, markKeyringDirtyLazy } from '#core/sharing/changed';
import { keysForAll } from '#core/sharing/pass/company-keys';
import { entityMcIds } from '#core/store/companies';
import { get, list } from '#core/store/managed-clients';
import { applyMinimumVersion } from '#core/updater';
import { NOT_LISTED } from '#shared/abilities';
import { SERVICE_NAME } from '#shared/addresses';
import { ANSWER_CODES } from '#shared/answer-codes';
import { type Cancel, nowIso } from '#shared/clock';
import { unique } from '#shared/collections';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { companyUidOf, type ManagedClient } from '#shared/managed-client';
import { isPresent, isRecord, isUuid, type JsonRecord, textOrNull, texts } from '#shared/values';
import { applyGrants, noCounts, type RefreshCounts } from './grants';
import { listedAdminCompanies, listedMemberships } from './listed';
import { freeze, giveUpBank, materialize } from './local';

const REFRESH_MS = 30 * MINUTE_MS;
const SOON_MS = 5 * SECOND_MS;
const RETRY_MS = 15 * SECOND_MS;

export interface CompanyRefreshResult extends RefreshCounts {
  ok: boolean;
  /** Also set, beside `ok`, when the person has no companies. */
  error: string | null;
}

export type OpenedCompany = { ok: true; managedClientId: number | null } | { ok: false; error: string };

interface State {
  lastError: string | null;
  hasFailed: boolean;
  lastRefreshAt: string | null;
  started: boolean;
  confirmationPending: boolean;
  /** Somebody has signed in, and it is not known yet which of the open banks they may hold. */
  hasNewPerson: boolean;
  cancelNext?: Cancel;
}

const state = perRun<State>(() => ({
  lastError: null,
  hasFailed: false,
  lastRefreshAt: null,
  started: false,
  confirmationPending: false,
  hasNewPerson: false,
}));

export function companiesLastError(): string | null {
  return state().lastError;
}

export function companiesLastRefreshAt(): string | null {
  return state().lastRefreshAt;
}

export function failedRefresh(error: string): CompanyRefreshResult {
  Object.assign(state(), { lastError: error, hasFailed: true });
  return { ok: false, error, ...noCounts() };
}

function goodRefresh(counts: RefreshCounts, error: string | null = null): CompanyRefreshResult {
  Object.assign(state(), { lastError: error, hasFailed: false, lastRefreshAt: nowIso() });
  return { ok: true, error, ...counts };
}

function refusalWords({ status, message }: Answer): string {
  if (status === 401) return 'Sign in again to sync.';
  return `${SERVICE_NAME} answered HTTP ${status}${message ? ` — ${message}` : ''}`;
}

/** The "me" answer also carries facts for other features. None of them may stop the refresh. */
function handOn(me: JsonRecord): void {
  try {
    rememberMe(me);
  } catch (error) {
    log.warn(`[identity] rules not kept: ${errorText(error, 120)}`);
  }
  rememberRegistry(me);
  rememberFeatures(me);
  try {
    rememberMePersonal(me);
  } catch (error) {
    log.warn(`[identity] personal accounts not kept: ${errorText(error, 120)}`);
  }
  background('[identity] minimum version', () => applyMinimumVersion(me.min_version));
  background('[identity] log re-read', () => signals().rewindAsked(me.sync_rewind));
}

function rememberPerson(person: Person, me: JsonRecord): void {
  updateSession({
    person,
    godmode: me.godmode === true,
    godmodeReady: me.godmode_ready === true,
    godmodeNeedsAuthenticator: me.godmode_needs_authenticator === true,
    ...('godmode_until' in me && { godmodeUntil: textOrNull(me.godmode_until) }),
    ...(Array.isArray(me.step_up_methods) && { stepUpMethods: texts(me.step_up_methods) }),
    lastMeAt: nowIso(),
  });
}

function announceCompanies(): void {
  emit('recordsChanged', EVERY_COMPANY, 'account_profile');
}

/** Whether the service takes the person for one of the company's; null when its answer doesn't say. */
async function isMemberOf(companyUid: string): Promise<boolean | null> {
  const answer = await personCall('GET', companyUrl(companyUid, 'company-card'), companyUid).catch(() => null);
  if (answer?.status === 200 || answer?.code === ANSWER_CODES.roleRefused) return true;
  return answer?.code === ANSWER_CODES.notAMember ? false : null;
}

async function endRefused(personUid: string): Promise<number> {
  const ending = rowsOfPerson(personUid).map(async ({ company_uid: uid, managed_client_id: primaryId, via, state }) => {
    if (via !== 'member' || state !== 'active' || primaryId === null) return false;
    if ((await isMemberOf(uid)) !== false) return false;
    await freeze(uid, primaryId);
    return true;
  });
  return (await Promise.all(ending)).filter(Boolean).length;
}

/**
 * An answer without companies may be the service's mistake, or the person was removed from their only one. So it ends
 * only what the service also refuses company by company, and says nothing where the service lets them into another.
 */
async function takeNoCompanies(personUid: string): Promise<CompanyRefreshResult> {
  // These refusals are asked for, and need no refresh to confirm them.
  state().confirmationPending = true;
  try {
    const frozen = await endRefused(personUid);
    if (frozen > 0) announceCompanies();
    const uids = unique(notListed().map(companyUidOf).filter(isPresent));
    const others = await Promise.all(uids.map(isMemberOf));
    if (others.includes(true)) return failedRefresh(`${SERVICE_NAME} did not name your companies.`);
    return goodRefresh(
      { ...noCounts(), frozen },
      `Your ${SERVICE_NAME} account has no companies yet — ask a manager to invite you.`,
    );
  } finally {
    state().confirmationPending = false;
  }
}

async function takeAnswer(me: JsonRecord): Promise<CompanyRefreshResult> {
  const person = parsePerson(me.person);
  if (!isUuid(person.uid) || person.uid !== currentPersonUid()) {
    return failedRefresh(`${SERVICE_NAME} answered for a different person — sign in again.`);
  }
  handOn(me);
  rememberPerson(person, me);

  const memberships = listedMemberships(me);
  const adminCompanies = listedAdminCompanies(me);
  if (memberships.length === 0 && adminCompanies.length === 0) return takeNoCompanies(person.uid);
  const applied = applyGrants(person.uid, memberships, adminCompanies);
  await Promise.all(applied.ended.map(({ companyUid, primaryId }) => freeze(companyUid, primaryId)));
  await Promise.all(applied.lowered.flatMap((primaryId) => entityMcIds(primaryId)).map(giveUpBank));
  const result = goodRefresh(applied.counts);
  announceCompanies();
  background('[netsync] asking for the keys', keysForAll);
  for (const mcId of applied.kicked) markDirtyLazy(mcId, 'signed in');
  if (applied.kicked.size > 0) markKeyringDirtyLazy('roster');
  return result;
}

export async function refreshCompanies(): Promise<CompanyRefreshResult> {
  if (!sessionActive()) return failedRefresh(`Sign in to ${SERVICE_NAME} to see your companies.`);
  if (!isOnline()) return failedRefresh('offline');
  if (!legacyKeysAllowed()) background('[identity] retiring company-key access', retireKeyRows);
  let answer: Answer;
  try {
    answer = await personCall('GET', personUrl('me'), null);
  } catch (error) {
    return failedRefresh(`${SERVICE_NAME} could not be reached (${errorText(error, 80)})`);
  }
  if (answer.status !== 200 || !isRecord(answer.data)) return failedRefresh(refusalWords(answer));
  if (!loadSession()?.lastMeAt) state().hasNewPerson = true;
  const result = await takeAnswer(answer.data);
  if (state().hasNewPerson && result.ok) {
    state().hasNewPerson = false;
    background('[bankLease] after the sign-in', checkLeasesAfterSignIn);
  }
  return result;
}

/** Half an hour after an answer, but soon after a failure: nobody may act on access that was last confirmed days ago. */
function refreshIn(ms: number): void {
  state().cancelNext?.();
  state().cancelNext = backgroundAfter(ms, '[identity] companies refresh', async () => {
    let isRead = false;
    try {
      isRead = !sessionActive() || (await refreshCompanies()).ok;
    } finally {
      refreshIn(isRead ? REFRESH_MS : RETRY_MS);
    }
  });
}

/** For a new sign-in whose companies could not be read: until they are, this Mac has none to show. */
export function refreshUntilRead(): void {
  refreshIn(RETRY_MS);
}

function notListed(): ManagedClient[] {
  return list().filter(({ id }) => denyReason(id, 'member') === NOT_LISTED);
}

/**
 * The managed clients of companies in which the person has no part, as far as that is certain: the service has answered
 * this sign-in, and its last answer did not fail. An administrator may open every company.
 */
export function colleaguesClients(): number[] {
  const session = loadSession();
  const { lastRefreshAt, hasFailed } = state();
  if (!session?.lastMeAt || session.godmode || !lastRefreshAt || hasFailed || !sessionActive()) return [];
  return notListed().map(({ id }) => id);
}

/** Brings a company of the person's access to this Mac, unless it is here already. */
export function materializeOnOpen(companyUid: string): OpenedCompany {
  if (!currentPersonUid()) return { ok: false, error: 'Sign in first.' };
  const access = accessByUid(companyUid);
  if (!access) return { ok: false, error: NOT_LISTED };
  const { managedClientId } = access;
  if (access.state === 'frozen' || (managedClientId !== null && get(managedClientId)))
    return { ok: true, managedClientId };

  const { id } = materialize({ uid: access.companyUid, name: access.companyName, bankKind: access.bankKind });
  markRowOpened(access.companyUid, id);
  announceCompanies();
  markDirtyLazy(id, 'opened');
  return { ok: true, managedClientId: id };
}

/** A refusal may mean that access has ended. However many come, one refresh soon after finds out. */
function confirmAccessSoon(): void {
  if (state().confirmationPending) return;
  state().confirmationPending = true;
  backgroundAfter(SOON_MS, '[identity] confirming access', () => {
    state().confirmationPending = false;
    return refreshCompanies();
  });
}

/** Hears the service's refusals of the person: of a company, or of the sign-in itself. */
export function watchPersonProblems(onSessionProblem: (code: number) => void): void {
  onPersonProblem(({ kind, code }) => (kind === 'forbidden' ? confirmAccessSoon() : onSessionProblem(code)));
}

export function startCompanies(): void {
  if (state().started) return;
  state().started = true;
  refreshIn(loadSession() ? SOON_MS : REFRESH_MS);
  // The wait stood still while the computer slept.
  onStop(host().on('resume', () => refreshIn(SOON_MS)));
}
