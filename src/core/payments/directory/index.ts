/** The pay directory: a company publishes its receiving accounts under its uid, and anyone with the uid can pay it. */
import { getEncBlob, putBlobRecovering } from '#core/archive/encrypted-store';
import { rotationCandidates, setLanternwickPassphrase } from '#core/archive/encrypted-store/passphrases';
import { canAct, personModeFor } from '#core/identity/access';
import { legacyKeysAllowed } from '#core/identity/one-sign-in';
import { passphraseOf, signedCall, uidOf } from '#core/network/company-calls';
import { passphraseSigner } from '#core/network/keys';
import { companyBanks, primaryIdForUid } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { isDisconnected } from '#core/store/companies/disconnected';
import * as managed from '#core/store/managed-clients';
import { type Setting, textSetting } from '#core/store/settings';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import type { ManagedClient } from '#shared/managed-client';
import { isUuid } from '#shared/values';
import { type Refused, refused } from '../records';
import { directoryAccounts, gatherReceiving, holderNameOf, type Receiving, receivingAccount } from './accounts';
import { publishSigned } from './older-keys';
import { openOwnEntry, payDirLocator, sealOwnEntry, storeFailureWords } from './own-entry';
import { type DirectoryEntry, directoryEntryOf, resolveDirectoryEntry } from './service';

/**
 * `canPublish` and `needsPassphrase` can both be true: with older keys the company may publish,
 * but a passphrase has to be given first.
 */
export interface PayDirectoryStatus {
  published: boolean;
  publishedAt: string | null;
  canPublish: boolean;
  needsPassphrase: boolean;
}

/** `locator` and `warning` come with older keys only. */
export type PayDirectoryPublished = { ok: true; locator?: string; warning?: string } | Refused;

/**
 * `source` tells where the accounts came from: the directory's answer, or the sealed entry of one
 * of this Mac's own companies.
 */
export type PayDirectoryAnswer =
  | ({ found: true; source: 'directory' | 'own'; tolvikUid: string } & Receiving)
  /** `external` says that the uid is none of this Mac's companies. A malformed uid has none. */
  | { found: false; external?: boolean };

function publicationTime(mcId: number): Setting<string> {
  return textSetting(`paydir_published:${mcId}`);
}

/**
 * Reads only what is known here and does not ask the directory. A signed-in person needs the right
 * to hold the bank; otherwise older keys must still be allowed. Without a uid neither way is open.
 */
export function payDirectoryStatus(mcId: number): PayDirectoryStatus {
  const publishedAt = publicationTime(mcId).get();
  const hasUid = uidOf(mcId) !== null;
  const asPerson = personModeFor(mcId);
  const withOlderKeys = !asPerson && legacyKeysAllowed();
  return {
    published: publishedAt !== null,
    publishedAt,
    canPublish: hasUid && (asPerson ? canAct(mcId, 'bank.hold') : withOlderKeys),
    needsPassphrase: hasUid && withOlderKeys && !passphraseOf(mcId),
  };
}

/** A claim publishes no account: it only registers the passphrase's key as the owner of the entry. */
export async function publishPayDirectory(
  mcId: number,
  passphrase?: string | null,
  { claimOnly = false } = {},
): Promise<PayDirectoryPublished> {
  const client = managed.get(mcId);
  if (!client) return refused('Unknown account');
  const uid = uidOf(mcId);
  if (!uid) return refused("Set this account's Tolvik UID first (Edit account).");
  // Person mode is tested before older keys, so a passphrase given by a signed-in person is
  // ignored.
  if (personModeFor(mcId)) return publishAsPerson(client, uid, claimOnly);
  if (legacyKeysAllowed()) return publishWithOlderKeys(client, uid, passphrase?.trim() ?? '', claimOnly);
  return refused('Sign in to Tolvik to publish this account — there is no passphrase any more.');
}

async function publishAsPerson(client: ManagedClient, uid: string, claimOnly: boolean): Promise<PayDirectoryPublished> {
  if (!canAct(client.id, 'bank.hold')) return refused('Your role does not publish this company’s receiving details.');
  // A person's calls are signed without a passphrase, so there is no key to register. Nothing is
  // sent and no publication time is set.
  if (claimOnly) return { ok: true };
  // This has to come before the accounts are gathered, as a bank that was left is not to be asked.
  // The successors are filtered to connected banks, so the recursion goes one level deep.
  if (isDisconnected(client.id)) return publishSuccessors(client, uid);
  const receiving = await gatherReceiving(client);
  if (!receiving.ok) return receiving;

  const { connection_uid } = client;
  // A call that throws becomes status 0, so it takes the same path as a refusal by the service and
  // reads as "offline".
  const { status, message } = await signedCall(client.id, 'POST', 'directory', 'directory', {
    tolvik_uid: uid,
    holder_name: receiving.holderName,
    accounts: directoryAccounts(receiving.accounts),
    ...(connection_uid && { connection_uid, bank_kind: reportedKind(client) }),
  }).catch((error) => ({ status: 0, message: errorText(error) }));
  if (status !== 200) {
    return refused(`${SERVICE_NAME} did not take the receiving details (${status || 'offline'}) ${message}`.trim());
  }
  publicationTime(client.id).set(nowIso());
  return { ok: true };
}

/** The pages publish for a company's first bank. A company that has left it is paid into its others. */
async function publishSuccessors({ id }: ManagedClient, uid: string): Promise<PayDirectoryPublished> {
  const others = companyBanks(id).filter((bank) => !isDisconnected(bank.id));
  // The banks publish under the company's one uid, each with its own accounts and its own check of
  // the role. Each that succeeds sets its own publication time.
  const answers = await Promise.all(others.map((bank) => publishAsPerson(bank, uid, false)));
  // One success is enough, and the time is then set for the first bank too, because the status is
  // asked by its id. If all fail, the first refusal is shown; with no other bank, the last words
  // apply.
  const published = answers.find(({ ok }) => ok);
  if (published) publicationTime(id).set(nowIso());
  return published ?? answers[0] ?? refused('Connect a bank first, then publish again.');
}

async function publishWithOlderKeys(
  client: ManagedClient,
  uid: string,
  givenPassphrase: string,
  claimOnly: boolean,
): Promise<PayDirectoryPublished> {
  // A passphrase that was given is stored before it is read back, and stays stored if a later step
  // fails. A blank one leaves the stored passphrase in use.
  if (givenPassphrase) setLanternwickPassphrase(client.id, givenPassphrase);
  const passphrase = passphraseOf(client.id);
  if (!passphrase) return refused('A sync passphrase is required — it signs your directory entry.');
  // A claim needs no bank: it takes the holder's name from the company's record and an empty list
  // of accounts.
  const receiving = claimOnly
    ? { ok: true as const, holderName: holderNameOf(client), accounts: [] }
    : await gatherReceiving(client);
  if (!receiving.ok) return receiving;

  const locator = payDirLocator(uid);
  // The sealed entry is stored before the directory is told. If storing fails, the publication
  // ends here and the directory hears nothing.
  if (!claimOnly) {
    try {
      const entry = sealOwnEntry(client.id, uid, receiving);
      await putBlobRecovering(client.id, uid, locator, entry, passphraseSigner(uid, passphrase));
    } catch (error) {
      return refused(storeFailureWords(error));
    }
  }
  const candidates = rotationCandidates(client.id);
  // A refusal by the directory comes back as a warning and does not throw, so the answer is still
  // ok and the time is set.
  const warning = await publishSigned({ ...receiving, client, uid, passphrase, candidates, claimOnly });
  publicationTime(client.id).set(nowIso());
  return { ok: true, locator, ...(warning && { warning }) };
}

/**
 * Signed-in people ask with a signed call, others through the lookup that needs no company key. In
 * person mode a failed call and any status but 200 give null, which lets the caller try the
 * company's own entry.
 */
async function askDirectory(mcId: number, uid: string): Promise<DirectoryEntry | null> {
  if (!personModeFor(mcId)) return resolveDirectoryEntry(uid);
  const answer = await signedCall(mcId, 'GET', 'directory', `directory/${encodeURIComponent(uid)}`).catch(() => null);
  return answer?.status === 200 ? directoryEntryOf(answer.data, uid) : null;
}

/**
 * Both the place of the entry and its opening depend on the uid alone, so no passphrase is asked
 * for. Errors pass to the caller.
 */
async function readOwnEntry(uid: string): Promise<Receiving | null> {
  const envelope = await getEncBlob(payDirLocator(uid));
  return envelope ? openOwnEntry(uid, envelope) : null;
}

/** Any failure reads as not found. The publisher's signature was the service's to check. */
export async function resolvePayDirectory(mcId: number, written: string): Promise<PayDirectoryAnswer> {
  const tolvikUid = written.trim();
  if (!isUuid(tolvikUid)) return { found: false };
  const entry = await askDirectory(mcId, tolvikUid);
  if (entry) {
    // The directory writes `bank_name`, which `receivingAccount` would not pick up, so it is
    // renamed here. Members that are null are dropped on the way.
    const accounts = entry.accounts.map((each) => receivingAccount({ ...each, bankName: each.bank_name }));
    return { found: true, source: 'directory', holderName: entry.holderName, tolvikUid, accounts };
  }
  // The own entry is sought only for a company of this Mac. For any other uid the search ends
  // here, with `external` set.
  if (primaryIdForUid(tolvikUid) === null) return { found: false, external: true };
  const own = await readOwnEntry(tolvikUid).catch(() => null);
  return own ? { found: true, source: 'own', tolvikUid, ...own } : { found: false, external: false };
}
