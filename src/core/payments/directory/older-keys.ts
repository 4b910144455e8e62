/** Publishing with older keys: the entry belongs to the key of the company's sync passphrase. */
import { encryptionAvailable } from '#core/identity/sealed-files';
import { normUid, passphraseSigner } from '#core/network/keys';
import { reportedKind } from '#core/store/companies/connections';
import { decryptText, encryptText } from '#core/store/secret-files';
import { type Setting, textSetting } from '#core/store/settings';
import { SERVICE_NAME } from '#shared/addresses';
import { unique } from '#shared/collections';
import { errorText } from '#shared/errors';
import { compactIban } from '#shared/iban';
import { LABELS } from '#shared/labels';
import type { ManagedClient } from '#shared/managed-client';
import { directoryAccounts, type Receiving } from './accounts';
import { type DirectoryAccount, publishDirectoryEntry } from './service';

const ENCRYPTED = 'e:';

interface Publication extends Receiving {
  client: ManagedClient;
  uid: string;
  passphrase: string;
  /** The other passphrases on this Mac, of which one may still hold the entry. */
  candidates: readonly string[];
  claimOnly: boolean;
}

function lastPassphrase(mcId: number): Setting<string> {
  return textSetting(`paydir_last_pass:${mcId}`);
}

/** The passphrase with which the directory last took the entry. */
export function formerPassphrase(mcId: number): string | null {
  const stored = lastPassphrase(mcId).get();
  try {
    return stored?.startsWith(ENCRYPTED) ? decryptText(stored.slice(ENCRYPTED.length)) : null;
  } catch {
    // Sealed under a keychain key that is gone.
    return null;
  }
}

function directoryMessage(uid: string, accounts: readonly DirectoryAccount[]): string {
  const pairs = unique(accounts.map(({ iban, bic }) => `${iban}:${bic ?? ''}`)).sort();
  return [LABELS.payDirectoryMessage, normUid(uid), pairs.join(',')].join('|');
}

function isHeldByAnotherKey(error: unknown): boolean {
  return /\b403\b|owned by a different key/i.test(errorText(error));
}

/** Answers the function that sends the entry, with the signature of an earlier passphrase if one is given. */
function signedEntry({ client, uid, passphrase, holderName, claimOnly, ...receiving }: Publication) {
  const accounts = directoryAccounts(receiving.accounts).map((each) => ({
    ...each,
    bic: compactIban(each.bic) || null,
  }));
  if (accounts.length === 0 && !claimOnly) throw new Error('no valid IBAN to publish to the directory');
  function signWith(secret: string) {
    const key = passphraseSigner(uid, secret);
    return { pubKeyB64url: key.pubKeyB64url, sig: key.sign(directoryMessage(uid, accounts)) };
  }
  const connection = { connection_uid: client.connection_uid, bank_kind: reportedKind(client) };
  const entry = { tolvik_uid: uid, holder_name: holderName, accounts, ...connection, ...signWith(passphrase) };
  return (earlier: string | null) => {
    const old = earlier ? signWith(earlier) : null;
    return publishDirectoryEntry({ ...entry, oldPubKeyB64url: old?.pubKeyB64url, oldSig: old?.sig });
  };
}

async function sendEntry(publication: Publication): Promise<void> {
  const { client, passphrase, candidates } = publication;
  const send = signedEntry(publication);
  const former = formerPassphrase(client.id);
  if (former && former !== passphrase) return send(former);
  try {
    await send(null);
  } catch (error) {
    for (const candidate of isHeldByAnotherKey(error) ? candidates : []) {
      const isTaken = await send(candidate).then(
        () => true,
        () => false,
      );
      if (isTaken)
        return console.info(`[payDirectory] mc=${client.id}: rotated the directory entry to the current passphrase`);
    }
    throw error;
  }
}

/** Answers a warning when the directory did not take the entry, which does not fail the publication. */
export async function publishSigned(publication: Publication): Promise<string | null> {
  try {
    await sendEntry(publication);
  } catch (error) {
    const message = errorText(error);
    console.warn('[payDirectory] authoritative directory publish:', message);
    return /ingest key/i.test(message)
      ? `Saved for your own fleet. External pay-by-UID needs the ${SERVICE_NAME} ingest key set in Settings — then re-publish.`
      : `Saved for your own fleet, but the Tolvik directory rejected the publish (${message}). External pay-by-UID is not live yet.`;
  }
  if (encryptionAvailable()) lastPassphrase(publication.client.id).set(ENCRYPTED + encryptText(publication.passphrase));
  return null;
}
