/** Gathers what every part of the core knows of one managed client into its status. */

import { pendingAccessEvents } from '#core/bank/access-events';
import { isPortalBank } from '#core/bank/capabilities';
import { bankAnswered, endedBanks } from '#core/bank/entity/answered';
import type { BankLeaseState } from '#core/bank/lease/records';
import { bankLeaseState } from '#core/bank/lease/state';
import { connectorStatus, isLoggedIn } from '#core/bank/router';
import { cardEditsWaiting } from '#core/company/card/store/queue';
import { colleaguesClients } from '#core/company/roster';
import { canAct, denyReason, isFrozen, mayStillRead, signedInAccount } from '#core/identity/access';
import { legacyKeysAllowed, personOnThisMac } from '#core/identity/one-sign-in';
import { sessionActive } from '#core/identity/session-store';
import { leftCount } from '#core/sharing/outbox/batch';
import { refusedToOthers } from '#core/sharing/outbox/refused';
import { pendingLocalRecords } from '#core/sharing/records/local';
import { recordsWaiting } from '#core/sharing/records/sync';
import { isPrimary, primaryOf, scopeIds } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import * as managed from '#core/store/managed-clients';
import { NOT_LISTED } from '#shared/abilities';
import { nextTurn } from '#shared/async';
import { bankName, isPortalKind } from '#shared/bank-kinds';
import { isRecent, now } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { DAY_MS, localDay, MINUTE_MS } from '#shared/days';
import { companyUidOf, type ManagedClient } from '#shared/managed-client';
import { maxIso, parseStamp } from '#shared/stamps';
import { status as notesSyncStatus } from '../annotation-sync';
import { tablesWaiting } from '../pass/unsent';
import { leftBeside } from '../status';
import type { OwnerViewPublication, SyncAccountStatus, VaultLine } from './record';
import { logInStepAt, shareWords, vaultLine } from './sources';
import {
  bankMerges,
  classes,
  hostedDocuments,
  ownerViewPublication,
  receiptQueueNeed,
  unsharedEntries,
} from './stored';
import { decideTruth, decideVerdict, THIS_MAC, type TruthFacts } from './truth';

/** While another Mac reads the bank, the vault must have been looked at this lately. */
const OWNER_VIEW_FRESH_MS = 30 * MINUTE_MS;

function isWithin(ms: number, stamp: string | null): boolean {
  return isRecent(parseStamp(stamp), ms);
}

async function hasExpiredConsent(client: ManagedClient | null): Promise<boolean> {
  // A portal bank, like a missing client, is answered with false before the connector is asked.
  if (!client || isPortalKind(reportedKind(client))) return false;
  return (await connectorStatus(client.id)).needsAuthorise === true;
}

/**
 * A lease held elsewhere wins even when this Mac has read the bank itself. An empty device label
 * also falls back to "another Mac", which is why this uses `||`. Null means that nobody is known
 * to hold the bank and it was not read here.
 */
function whereTheBankIs(lease: BankLeaseState, readHere: boolean): string | null {
  if (lease.status === 'held-elsewhere') return lease.heldBy?.deviceLabel || 'another Mac';
  return lease.status === 'held' || readHere ? THIS_MAC : null;
}

/** A signed-in person's companies reach the owner through the vault; with the older keys a snapshot is published. */
function isOwnerViewCurrent(publication: OwnerViewPublication, vault: VaultLine | undefined, heldElsewhere: boolean) {
  // With the older keys the vault plays no part: the last publication must have succeeded and left
  // no error.
  if (!personOnThisMac()) return publication.ok && !publication.lastError;
  if (!vault || vault.lastError) return false;
  // While another Mac holds the bank, this one can only look, so the look must be recent: 20
  // minutes ago passes, 40 does not. Otherwise a single push or merge is enough, however old it
  // is.
  return heldElsewhere ? isWithin(OWNER_VIEW_FRESH_MS, vault.checkedAt) : Boolean(vault.pushedAt || vault.mergedAt);
}

/**
 * Adds up six independent counts for one managed client. A new kind of unsent change has to join
 * this list, or the account could be called up to date while that change still waits. Entries that
 * only a colleague can share are taken off again by the caller.
 */
function waitingChanges(mcId: number): number {
  const counts = [recordsWaiting, pendingAccessEvents, pendingLocalRecords, unsharedEntries, tablesWaiting];
  return sumBy([...counts, cardEditsWaiting], (count) => count(mcId));
}

/** Those of the log count on the company's first bank, like all its entries. */
function entriesLeft(mcId: number, count: typeof leftCount): number {
  // A second bank of the same company gets 0, as does a company without a uid, so a sum over all
  // accounts holds each entry once.
  const uid = isPrimary(mcId) ? companyUidOf(managed.get(mcId)) : null;
  return uid ? count(uid) : 0;
}

/** Companies that a colleague's sign-in brought here stay on this Mac, as do those whose access was removed. */
function closedWords(mcId: number): string | null {
  if (isFrozen(mcId)) return 'Read-only — your access to this company was removed';
  // Both conditions are needed: a denial for some other reason, or a company that no colleague
  // brought here, does not close the account.
  const isNotTheirs = denyReason(mcId, 'member') === NOT_LISTED && colleaguesClients().includes(mcId);
  return isNotTheirs ? NOT_LISTED : null;
}

/**
 * Works in three stages: it gathers the facts, lets `decideTruth` and `decideVerdict` judge them,
 * and lays out the result. What the judgement needs should go into `facts`, which is also where
 * the result takes several of its fields from, so that the shown figures and the verdict agree.
 */
export async function syncAccountStatus(mcId: number, label: string): Promise<SyncAccountStatus> {
  const client = managed.get(mcId);
  // A question that fails counts as false. Without the catch, one unreachable connector would
  // reject this status, and with it the whole overview, which awaits all accounts together.
  const [live, consentExpired] = await Promise.all(
    [isLoggedIn(mcId), hasExpiredConsent(client)].map((question) => question.catch(() => false)),
  );
  const answered = bankAnswered(mcId);
  const network = notesSyncStatus(mcId);
  const { push } = network;
  const lease = bankLeaseState(mcId);
  const heldElsewhere = lease.status === 'held-elsewhere';
  // The vault is looked up by the company's primary, so a second bank is judged by the same line
  // although its result does not include it.
  const vault = vaultLine(primaryOf(mcId));
  const publication = ownerViewPublication(mcId);
  const personOnMac = personOnThisMac();
  // A signed-in person needs an account for this very client; without one, the older keys must be
  // allowed and the network configured. A company uid is required as well, but only `onNetwork`
  // checks that.
  const hasAccess = personOnMac ? signedInAccount(mcId) : legacyKeysAllowed() && network.configured;
  const left = entriesLeft(mcId, leftCount);
  // The newest of three signs of success. `teamSharedAt` below also takes the vault's push into
  // account, which this one leaves out.
  const lastOkAt = maxIso(push.lastOkAt, network.lastFlushAt, logInStepAt(companyUidOf(client)));

  // `waiting` leaves out what only a colleague can send: with 1 pending note, 4 other changes and
  // 2 of those left by a colleague, it is 1 + 4 − 2 = 3. Those 2 appear under `network.left`
  // instead, so they do not hold this person's status back.
  const facts: TruthFacts = {
    now: now(),
    bankAt: answered.at,
    bankWhere: whereTheBankIs(lease, answered.here),
    bankLive: live === true,
    takesOneSignIn: isPortalBank(mcId),
    heldElsewhere,
    mayHoldBank: canAct(mcId, 'bank.hold'),
    mayReadBank: mayStillRead(mcId, 'bank.read'),
    bankEnded: endedBanks(scopeIds(mcId), localDay()).includes(mcId),
    closed: closedWords(mcId),
    bankName: client && bankName(reportedKind(client)),
    personOnMac,
    sessionActive: sessionActive() || (!personOnMac && legacyKeysAllowed()),
    onNetwork: companyUidOf(client) !== null && hasAccess,
    online: network.online,
    waiting: network.pending + waitingChanges(mcId) - left,
    dirty: push.dirty,
    shareError: shareWords(push, companyUidOf(client)),
    teamSharedAt: maxIso(lastOkAt, vault?.pushedAt),
    ownerViewCurrent: isOwnerViewCurrent(publication, vault, heldElsewhere),
  };
  const truth = decideTruth(facts);
  // To count a large company's rows takes as long again, twice.
  await nextTurn();
  // Read after the truth is settled, so documents and the receipt queue can change the verdict but
  // not `upToDate`. The second pause comes before `classes` counts its tables.
  const documents = hostedDocuments(mcId);
  const receiptQueue = receiptQueueNeed(mcId);
  await nextTurn();

  // The order of the spreads matters: `needs` must follow `...truth`, or the receipt queue's need
  // would be overwritten. A closed company does not get that need, since its reader can do nothing
  // about it. `left` joins three sorts of change that this person cannot send: a colleague's
  // queued entries, those beside the log, and those refused to others.
  return {
    managedClientId: mcId,
    label,
    ...decideVerdict(facts, truth, { documents, receiptQueue }),
    ...truth,
    needs: receiptQueue && !facts.closed ? [...truth.needs, receiptQueue] : truth.needs,
    bank: { fetchedAt: answered.at, live: facts.bankLive, stale: !truth.bankFresh || !isWithin(DAY_MS, answered.at) },
    network: {
      configured: network.configured,
      needsPassphrase: network.needsPassphrase,
      online: network.online,
      running: push.running,
      lastOkAt,
      nextAt: push.nextAt,
      waiting: facts.waiting,
      left: left + leftBeside(mcId) + entriesLeft(mcId, refusedToOthers),
      lastError: push.lastError ?? network.lastError,
    },
    lanternwick: publication,
    documents,
    lease,
    classes: classes(mcId, push.lastOkAt),
    ...(isPrimary(mcId) && { vault, bankMerges: bankMerges(mcId) }),
    bankAt: answered.at,
    bankWhere: facts.bankWhere,
    consentExpired: consentExpired === true,
    teamSharedAt: facts.teamSharedAt,
    onNetwork: facts.onNetwork,
    closed: facts.closed !== null,
    checkedAt: maxIso(push.checkedAt, vault?.checkedAt, network.lastPollAt),
  };
}
