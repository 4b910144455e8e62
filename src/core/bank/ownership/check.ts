/**
 * A bank account may feed a company's shared ledger only when the company holds it. After every sign-in, and before
 * anything that it read is shared, the network service is asked whether the bank's holder is the company.
 */

import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { personModeFor } from '#core/identity/access';
import { hasFeature } from '#core/identity/features';
import { snapshotWallets } from '#core/ledger/wallets';
import { holdBankWrites, releaseBankWrites } from '#core/ledger/write-notices';
import { type Answer, personCall, statusWords } from '#core/network/client';
import { uidOf } from '#core/network/company-calls';
import { companyUrl } from '#core/network/endpoint';
import { isOnline } from '#core/network/installation';
import { settingKeys, textSetting } from '#core/store/settings';
import { SERVICE_NAME } from '#shared/addresses';
import type { WalletAccount } from '#shared/bank-records';
import type { BankRefusal } from '#shared/bank-refusal-words';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { integerOrNull, oneOf } from '#shared/values';
import { buildEvidence, givesEvidence, isEmptyEvidence, type OwnershipEvidence } from './evidence';
import { readFirst, reportedKindOf } from './first-read';
import { identifyAfterLogin } from './identify';
import type { IdentifyOffer } from './offer';
import {
  allowBank,
  type CheckedBank,
  type Holdings,
  holdingsOf,
  logOwnership,
  type Objection,
  refusalOf,
  refuseBank,
} from './outcomes';
import { clearRefusal, connectionUidOf, networkWordOf } from './standing';
import { GOOD_STANDINGS, type GoodStanding, isNotCheckedHere, readCheck } from './verdict';

/**
 * The bank's id follows the prefix, as in “ownership_recheck:12”, and `loadOwnershipRechecks`
 * reads the 12 back from the key.
 */
const RECHECK_PREFIX = 'ownership_recheck:';

type SkipReason = 'no-company' | 'not-signed-in' | 'feature-off' | 'unknown-bank' | 'not-checked-here';

/**
 * A skipped check also counts as ok, but carries no standing. Callers have to look for `skipped`
 * before they rely on one.
 */
export type LoginCheck =
  | { ok: true; standing: GoodStanding; basis: string[] }
  | { ok: true; skipped: SkipReason; identify?: IdentifyOffer }
  | { ok: false; refusal: BankRefusal };

/** One sign-in under check, with what was known before it read anything. */
interface SignIn extends CheckedBank, Holdings {
  /**
   * Null when there is no good word yet, and also for a new holder, where the old word was about
   * somebody else.
   */
  earlierWord: GoodStanding | null;
}

/**
 * `marked` are the banks waiting for a good read, `running` those being re-checked now. A bank
 * moves from the first to the second, so that two reads close together do not start two checks.
 */
const rechecks = perRun(() => ({ marked: new Set<number>(), running: new Set<number>() }));

/** The bank to check, or why there is nothing to check. */
function applicable(mcId: number): CheckedBank | SkipReason {
  // The order decides which reason is given. A missing company comes first, because that reason
  // alone leads on to identifying the bank.
  const uid = uidOf(mcId)?.toLowerCase();
  if (!uid) return 'no-company';
  if (!personModeFor(mcId)) return 'not-signed-in';
  if (!hasFeature('bank_ownership')) return 'feature-off';
  const kind = reportedKindOf(mcId);
  if (!givesEvidence(kind)) return 'unknown-bank';
  const conn = connectionUidOf(mcId);
  return conn ? { mcId, uid, conn, kind } : 'not-checked-here';
}

/**
 * A word that is not among the good standings counts like no word at all.
 */
function okVerdict(mcId: number): GoodStanding | null {
  return oneOf(networkWordOf(mcId), GOOD_STANDINGS);
}

/** Null when the service could not be reached. */
function askService({ uid, conn }: CheckedBank, evidence: OwnershipEvidence): Promise<Answer | null> {
  // Null stands for a call that threw. An answer with an error status is still an answer, and the
  // callers look at its status themselves.
  return personCall('POST', companyUrl(uid, `connections/${conn}/check`), uid, evidence).catch(() => null);
}

/** Before a sign-in; null lets it go on. An earlier refusal is forgotten, so that a person can always try again. */
export function ownershipPreflight(mcId: number): BankRefusal | null {
  const bank = applicable(mcId);
  if (typeof bank === 'string') return null;
  // Cleared before the connection is tested, so a refusal given now is the current one and not
  // left from an earlier try. Offline, a good earlier word lets the sign-in go on; without one it
  // is refused.
  clearRefusal(mcId);
  if (isOnline()) return null;
  if (!okVerdict(mcId)) return refusalOf(bank, { kind: 'offline' });
  logOwnership(mcId, 'offline — signing in on the earlier verdict, to be checked again at the next sign-in');
  return null;
}

/**
 * After a sign-in. When it refuses, the session is already closed and nothing that was read has been shared.
 * With `isNewHolder` an earlier verdict was about somebody else, and cannot stand in for a check that fails.
 */
export async function afterBankLogin(mcId: number, { isNewHolder = false } = {}): Promise<LoginCheck> {
  // Held before the check begins, because the check itself reads from the bank. `accepted` starts
  // as false, so that an exception on the way drops the held writes just as a refusal does.
  holdBankWrites(mcId);
  let accepted = false;
  try {
    const outcome = await checkAfterLogin(mcId, isNewHolder);
    accepted = outcome.ok;
    return outcome;
  } finally {
    const held = releaseBankWrites(mcId, accepted);
    const fate = accepted ? 'passed on after the check' : 'dropped — the login was refused';
    if (held > 0) logOwnership(mcId, `${held} held bank write(s) ${fate}`);
  }
}

async function checkAfterLogin(mcId: number, isNewHolder: boolean): Promise<LoginCheck> {
  const bank = applicable(mcId);
  if (typeof bank === 'string') {
    // A bank without a company is not checked, but may be offered one. Otherwise `identify` is
    // false and the spread adds nothing to the result.
    const identify = bank === 'no-company' && (await identifyAfterLogin(mcId));
    return { ok: true, skipped: bank, ...(identify && { identify }) };
  }
  // This check takes the place of an earlier mark. `acceptUntilRecheck` sets it again when no
  // verdict can be had now.
  markForRecheck(mcId, false);
  // Built before the first read: a refusal later needs the holdings from before this sign-in, and
  // they could not be told apart afterwards.
  const signIn: SignIn = { ...bank, ...holdingsOf(mcId), earlierWord: isNewHolder ? null : okVerdict(mcId) };
  // Tested before the read, so that no bank call is spent on evidence that cannot be sent.
  if (!isOnline()) return giveUpForNow(signIn, 'offline');

  // A failed read does not end the sign-in here; it goes on as a read without evidence, and the
  // choice below decides.
  const read = await readFirst(mcId, bank.kind).catch((error) => {
    logOwnership(mcId, `the first read failed (${errorText(error, 100)}) — no evidence`);
    return null;
  });
  const evidence = buildEvidence(bank.kind, read);
  // A live read is sent even when it yields no evidence, and evidence is sent even when the read
  // was not live. With neither, the service is not asked. A new holder is then refused, since what
  // was established before belongs to another.
  if (read?.live || !isEmptyEvidence(evidence)) return checkEvidence(signIn, evidence);
  return isNewHolder ? refuse(signIn, { kind: 'unread' }) : withNothingToCheck(signIn);
}

async function checkEvidence(signIn: SignIn, evidence: OwnershipEvidence): Promise<LoginCheck> {
  const { mcId } = signIn;
  const answer = await askService(signIn, evidence);
  if (!answer) return giveUpForNow(signIn, 'unreachable', evidence);
  // Tested before the answer is read, so that this ends as a skipped check and not as an
  // unreachable service.
  if (isNotCheckedHere(answer)) {
    logOwnership(mcId, `not checked (${statusWords(answer)})`);
    return { ok: true, skipped: 'not-checked-here' };
  }
  // A status other than 200 and a body that cannot be read are treated alike: a 500 leads to the
  // same fallback as no connection.
  const reading = answer.status === 200 ? readCheck(answer.data) : null;
  if (!reading) {
    logOwnership(mcId, `${SERVICE_NAME} answered ${statusWords(answer)} — could not be checked`);
    return giveUpForNow(signIn, 'unreachable', evidence);
  }
  if (reading.allow) {
    // Awaited before the result is returned, so the approval is in place when `afterBankLogin`
    // passes the held writes on.
    await allowBank(signIn, reading.standing, evidence);
    return { ok: true, standing: reading.standing, basis: reading.basis };
  }
  // A review only adds a line to the log; it is refused below like any other objection.
  if (reading.kind === 'review') {
    const reasons = reading.reasons.join(', ') || 'review';
    logOwnership(mcId, `Tolvik must confirm this bank's holder first (${reasons}) — nothing is pushed`);
  }
  return refuse(signIn, reading, evidence);
}

async function refuse(signIn: SignIn, objection: Objection, evidence?: OwnershipEvidence): Promise<LoginCheck> {
  const refusal = refusalOf(signIn, objection, evidence);
  // The sign-in is given twice, once as the bank and once as the holdings from before the read,
  // which the refusal works with.
  await refuseBank(signIn, refusal, signIn);
  return { ok: false, refusal };
}

/**
 * Accepts without a verdict and marks the bank, so that the question stays open. The basis is
 * empty because nothing was checked, and without an earlier word the standing is “unknown”.
 */
function acceptUntilRecheck({ mcId, earlierWord }: SignIn, why: string): LoginCheck {
  logOwnership(mcId, why);
  markForRecheck(mcId, true);
  return { ok: true, standing: earlierWord ?? 'unknown', basis: [] };
}

async function giveUpForNow(
  signIn: SignIn,
  kind: 'offline' | 'unreachable',
  evidence?: OwnershipEvidence,
): Promise<LoginCheck> {
  // Only an earlier good word helps here. A bank that is established but has no such word is
  // refused when the service can't be asked, unlike in `withNothingToCheck`.
  if (!signIn.earlierWord) return refuse(signIn, { kind }, evidence);
  return acceptUntilRecheck(
    signIn,
    `could not be checked now (${kind}) — signed in on the earlier verdict (${signIn.earlierWord}), to be checked again from the next good read`,
  );
}

async function withNothingToCheck(signIn: SignIn): Promise<LoginCheck> {
  // Either an established bank or an earlier good word is enough here; a bank with neither is
  // refused as unread.
  if (!signIn.established && !signIn.earlierWord) return refuse(signIn, { kind: 'unread' });
  const how = signIn.earlierWord ? `on the earlier verdict (${signIn.earlierWord})` : 'as it was';
  return acceptUntilRecheck(
    signIn,
    `nothing to check from the first read — signed in ${how}, checked again from the next good read`,
  );
}

/** A marked bank is checked from its next good read of the accounts, at no extra bank call. */
export function markForRecheck(mcId: number, on = true): void {
  // The set changes at once and is what the next accounts read looks at. The setting is written in
  // the background and serves to restore the set; only its key is read back, not the time in it.
  if (on) rechecks().marked.add(mcId);
  else rechecks().marked.delete(mcId);
  const mark = textSetting(`${RECHECK_PREFIX}${mcId}`);
  background('[ownership] storing a re-check mark', () => (on ? mark.set(nowIso()) : mark.clear()));
}

export function loadOwnershipRechecks(): void {
  for (const key of settingKeys(RECHECK_PREFIX)) {
    // A key whose ending is not a whole number is passed over.
    const mcId = integerOrNull(key.slice(RECHECK_PREFIX.length));
    if (mcId !== null) rechecks().marked.add(mcId);
  }
}

export function afterGoodAccountsRead(mcId: number, accounts: WalletAccount[]): void {
  const { marked, running } = rechecks();
  // An empty list of accounts could prove nothing, so the mark stays for a later read.
  if (!marked.has(mcId) || running.has(mcId) || accounts.length === 0) return;
  // Both sets change before the background work starts, so a second read in the meantime finds the
  // bank unmarked and running, and returns.
  marked.delete(mcId);
  running.add(mcId);
  background(`[ownership] mc=${mcId}: re-check`, async () => {
    try {
      await recheckOwnership(mcId, accounts);
    } catch (error) {
      // The re-check clears the stored mark only at its end, so after an error just the one in
      // memory has to be put back.
      marked.add(mcId);
      throw error;
    } finally {
      running.delete(mcId);
    }
  });
}

export async function recheckOwnership(
  mcId: number,
  accounts: WalletAccount[],
): Promise<'skipped' | 'later' | 'refused' | 'allowed'> {
  const bank = applicable(mcId);
  if (typeof bank === 'string') return 'skipped';
  // The identity is left empty on purpose of cost: the accounts were just read, and they are the
  // whole evidence.
  const evidence = buildEvidence(bank.kind, { identity: {}, accounts, live: true });
  const answer = isEmptyEvidence(evidence) ? null : await askService(bank, evidence);
  const reading = answer?.status === 200 ? readCheck(answer.data) : null;
  // Covers a service that was not reached, a status other than 200, an unreadable answer and
  // accounts without evidence. None of them is a verdict, so the session stays and the bank is
  // marked again.
  if (!reading) {
    markForRecheck(mcId, true);
    return 'later';
  }
  if (reading.allow) {
    await allowBank(bank, reading.standing, evidence);
    logOwnership(mcId, `re-checked from the next read (${reading.standing}) — no extra bank call`);
  } else {
    const finding =
      reading.kind === 'review' ? 'Tolvik must confirm the holder first' : 'this bank is not the company’s';
    logOwnership(mcId, `the re-check from the next read says ${finding} — signed out, the mirror kept`);
    // Unlike at a sign-in, the bank has been in use: it counts as established, and the wallets are
    // taken as they are now.
    await refuseBank(bank, refusalOf(bank, reading, evidence), { established: true, snapshot: snapshotWallets(mcId) });
  }
  // Reached with a verdict only, for or against; this also removes the stored mark.
  markForRecheck(mcId, false);
  return reading.allow ? 'allowed' : 'refused';
}
