/** The directory of receiving accounts. Each bank connection of a company publishes its own. */

import { getOrCreate, unique, uniqueBy } from '#shared/collections';
import { LABELS } from '#shared/labels';
import { type JsonRecord, records, text, textOrNull } from '#shared/values';
import { nextHolder, requireIngestKey } from './keys/company-keys';
import type { Call, Network } from './network';
import { refuse, requiredText } from './refusals';

/** In the form in which it is sent. */
export interface PublishedAccount {
  iban: string;
  bic: string | null;
  bank_name: string | null;
  currency: string | null;
  label: string | null;
}

/**
 * The holder's name belongs to the company as a whole, so the latest publication sets it for every
 * connection. The accounts stay apart by connection.
 */
interface Entry {
  holderName: string;
  byConnection: Map<string, PublishedAccount[]>;
}

/**
 * By company uid. The routes here write it in lower case, and `publishedEntry` lowers what it is
 * asked for to match.
 */
function entries(network: Network): Map<string, Entry> {
  return network.keep('network.pay-directory', () => new Map<string, Entry>());
}

/** Null until the company has published an account. */
export function publishedEntry(
  network: Network,
  companyUid: string,
): { holderName: string; accounts: PublishedAccount[] } | null {
  const entry = entries(network).get(companyUid.toLowerCase());
  if (!entry) return null;
  // Joins the connections' lists into one. An IBAN that two connections have published appears
  // once.
  return {
    holderName: entry.holderName,
    accounts: uniqueBy([...entry.byConnection.values()].flat(), ({ iban }) => iban),
  };
}

/** Accounts that were published without a connection's uid are under "legacy". */
export function publishedByConnection(network: Network, companyUid: string): Record<string, PublishedAccount[]> {
  const published = entries(network).get(companyUid)?.byConnection ?? [];
  // The key for "no connection" is an empty string rather than null, hence `||`: `??` would let it
  // through as it is.
  return Object.fromEntries([...published].map(([connectionUid, accounts]) => [connectionUid || 'legacy', accounts]));
}

function readAccount({ iban, bic, bank_name, currency, label }: JsonRecord): PublishedAccount {
  // Looks at the form alone: 5 to 34 capitals and digits. Spaces or small letters are refused, not
  // tidied.
  if (!/^[A-Z0-9]{5,34}$/.test(text(iban))) refuse(422, null, 'An account needs a compact IBAN.');
  return {
    iban: text(iban),
    bic: textOrNull(bic),
    bank_name: textOrNull(bank_name),
    currency: textOrNull(currency),
    label: textOrNull(label),
  };
}

export function payDirectoryRoutes(network: Network) {
  // Replaces the connection's whole list, so an account left out of a new publication is gone,
  // while other connections keep theirs.
  function put(companyUid: string, holderName: string, accounts: PublishedAccount[], connectionUid = ''): void {
    const entry = getOrCreate(entries(network), companyUid, () => ({ holderName, byConnection: new Map() }));
    // Needed for an entry that existed already, since the factory above runs just for a new one.
    entry.holderName = holderName;
    entry.byConnection.set(connectionUid, accounts);
  }

  network.companyRoute('POST', 'directory', 'bank.hold', ({ company, body }) => {
    if (requiredText(body, 'tolvik_uid').toLowerCase() !== company.uid) refuse(422, null, 'That is another company.');
    const accounts = records(body.accounts).map(readAccount);
    // An empty list is refused here, whereas the route for the older keys accepts it as a claim.
    if (accounts.length === 0) refuse(422, null, 'Publish at least one account.');
    put(company.uid, requiredText(body, 'holder_name'), accounts, text(body.connection_uid));
    return {};
  });

  // Serves both reading routes, which differ in who may call them and not in the answer.
  function lookUp({ param }: Call): JsonRecord {
    const uid = param('uid').toLowerCase();
    const entry = publishedEntry(network, uid) ?? refuse(404, null, 'There is no directory entry.');
    return { tolvik_uid: uid, holder_name: entry.holderName, accounts: entry.accounts };
  }

  network.companyRoute('GET', 'directory/:uid', 'member', lookUp);

  network.openRoute('GET', 'quendrill/directory/:uid', (call) => {
    requireIngestKey(call);
    return lookUp(call);
  });

  // With the older keys. An entry without accounts only claims the company for the key.
  network.openRoute('POST', 'quendrill/directory', (call) => {
    requireIngestKey(call);
    const { body, headers } = call;
    const uid = requiredText(body, 'tolvik_uid').toLowerCase();
    const accounts = records(body.accounts).map(readAccount);
    // Without duplicates and sorted, so that the message is the same in whatever order the
    // accounts were sent. Accounts B, A and A without a BIC give "A:,B:".
    const pairs = unique(accounts.map(({ iban, bic }) => `${iban}:${bic ?? ''}`)).sort();
    const message = [LABELS.payDirectoryMessage, uid, pairs.join(',')].join('|');
    const { owners } = network.companyKeys;
    // The refusal is thrown before `set` runs, so a key that may not hold the company leaves its
    // owner as it was.
    owners.set(uid, nextHolder(owners.get(uid), message, headers) ?? refuse(403, null, 'Owned by a different key.'));
    // A bare claim ends with the owner recorded. It needs no holder's name and leaves accounts
    // published earlier in place.
    if (accounts.length > 0) put(uid, requiredText(body, 'holder_name'), accounts, text(body.connection_uid));
    return {};
  });

  return { of: (companyUid: string) => publishedEntry(network, companyUid), put };
}
