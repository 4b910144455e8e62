/** The ledger's push and pull, as a person and with the older keys. */

import { randomBytes } from 'node:crypto';
import { getOrCreate } from '#shared/collections';
import { isConnectionUid } from '#shared/connection-uid';
import { LABELS } from '#shared/labels';
import { type JsonRecord, record, records, text } from '#shared/values';
import { isSignedBy } from '../crypto';
import type { BankConnection, Company } from '../directory';
import { INGEST_KEY, requireIngestKey } from '../keys/company-keys';
import type { Call, Network } from '../network';
import { refuse, requiredText } from '../refusals';
import { checkChunk, emptyCopy, type LedgerCopy, pageOf, storeChunk } from './copy';

/** By the service's word on who holds the bank. */
const STOP_CODES: Record<string, number> = { mismatch: 2280, other_company: 2281, review: 2290, unchecked: 2291 };

/** A bank that is first heard of in a push is taken on trust. The company's first one is its original. */
function connectionOf({ bankConnections }: Company, named: JsonRecord): BankConnection {
  // The uid is checked before the search, so a malformed one is refused and cannot be added as a
  // new connection.
  if (!isConnectionUid(named.uid)) refuse(422, 2282, 'This is not a connection uid.');
  const known = bankConnections.find(({ connection_uid }) => connection_uid === named.uid);
  if (known) return known;
  const added: BankConnection = {
    connection_uid: named.uid,
    bank_kind: requiredText(named, 'kind'),
    label: text(named.label),
    status: 'active',
    is_legacy_alias: bankConnections.length === 0,
    ownership: 'unverified',
  };
  // The list belongs to the company, so the next push with this uid finds the connection and keeps
  // its first kind and label.
  bankConnections.push(added);
  return added;
}

export function ledgerRoutes(network: Network) {
  const copies = network.keep('network.ledgers', () => new Map<string, LedgerCopy>());
  const ownerKeys = network.companyKeys.owners;
  const nonces = new Set<string>();
  const copyOf = (companyUid: string) => getOrCreate(copies, companyUid, emptyCopy);

  function takeChunk(company: Company, chunk: JsonRecord) {
    if (requiredText(chunk, 'tolvik_uid').toLowerCase() !== company.uid) refuse(422, null, 'That is another company.');
    // The check comes before `connectionOf`, so a chunk that is refused here leaves no new
    // connection behind.
    checkChunk(chunk);
    // Without a connection the rows are stored under null.
    const connection = chunk.connection ? connectionOf(company, record(chunk.connection)) : null;
    // Only the listed ownerships have a code. A connection that this push has just added is
    // "unverified", finds none and passes.
    const stopCode = STOP_CODES[connection?.ownership ?? ''];
    if (stopCode) refuse(409, stopCode, 'This bank’s data is not taken.');
    // Rows of a connection that was merged go under the uid it was merged into, and the answer
    // tells the sender that uid.
    const uid = connection?.merged_into ?? connection?.connection_uid ?? null;
    storeChunk(copyOf(company.uid), chunk, uid, network.nowIso());
    return { connection: { connection_uid: uid }, document_merges: { applied: records(chunk.document_merges).length } };
  }

  function readPage({ uid, name, bankConnections }: Company, { query }: Call) {
    // Left undefined, `connections` drops out of the JSON answer.
    const connections = query.connections === '1' ? bankConnections : undefined;
    return pageOf(copyOf(uid), query, { company: { name }, connections });
  }

  function withIngestKey(call: Call, companyUid: string): Company {
    // The key is checked before the company is looked up, so a caller without it cannot tell an
    // unknown company from a known one.
    requireIngestKey(call);
    return network.directory.companies.get(companyUid.toLowerCase()) ?? refuse(404, null, 'No such company.');
  }

  function asOwner(call: Call): { company: Company; key: string } {
    const company = withIngestKey(call, call.param('uid'));
    const key = ownerKeys.get(company.uid);
    // A company without a registered key and a caller with the wrong key get the same answer.
    if (!key || key !== call.headers.get('X-Tolvik-Pubkey')) refuse(404, null, 'There is no directory entry.');
    return { company, key };
  }

  network.companyRoute('POST', 'sync', 'bank.hold', ({ company, body }) => takeChunk(company, body));
  network.companyRoute('GET', 'ledger', 'txn.read', (call) => readPage(call.company, call));

  network.openRoute('POST', 'quendrill/sync', (call) =>
    takeChunk(withIngestKey(call, requiredText(call.body, 'tolvik_uid')), call.body),
  );

  network.openRoute('POST', 'quendrill/:uid/pull/challenge', (call) => {
    // Called only for its refusals: a nonce is given out only after the company and the key have
    // matched.
    asOwner(call);
    const nonce = randomBytes(32).toString('hex');
    nonces.add(nonce);
    return { nonce };
  });

  network.openRoute('GET', 'quendrill/:uid/pull', (call) => {
    const { company, key } = asOwner(call);
    const nonce = text(call.headers.get('X-Tolvik-Nonce'));
    // The company's uid is part of the signed text, so a signature made for one company does not
    // fit another, although all share one set of nonces.
    const message = [LABELS.reconcilePull, 'v1', company.uid, nonce].join('|');
    // `delete` is true only when the nonce was still held, and it runs before the signature check.
    // A nonce therefore serves one attempt: after a bad signature the device must ask for a new
    // challenge.
    if (!nonces.delete(nonce) || !isSignedBy(key, message, text(call.headers.get('X-Tolvik-Sig'))))
      refuse(401, null, 'The challenge was not met.');
    return readPage(company, call);
  });

  return { of: copyOf, ingestKey: INGEST_KEY, ownerKeys };
}
