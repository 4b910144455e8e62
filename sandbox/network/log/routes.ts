/** The four calls of the sync log: heads, changes, entries and registry. */
import type { Ability } from '#shared/abilities';
import { ANSWER_CODES } from '#shared/answer-codes';
import { unique } from '#shared/collections';
import { REGISTRY_SHA256, REGISTRY_VERSION, syncType } from '#shared/log-types';
import { clamp, integerOrNull, type JsonRecord, parseJson, record, records } from '#shared/values';
import { hashHex } from '../crypto';
import type { Grant, Network, PersonCall } from '../network';
import { refuse } from '../refusals';
import { acceptEntry, REFUSALS, readEntry, refused } from './accept';
import type { ChainedEntry } from './format';

/**
 * Serves the sync log to devices. A device compares the heads, fetches what follows its cursor and
 * sends its own entries, which go one by one through `acceptEntry`. Reading is limited by the
 * grant, by the type's readers and by the handle's `denied` set, which also closes a company to
 * writing. The routes read the returned handle at each call, so a change to its registry or rewind
 * shows in the next answer.
 */
const MAX_ENTRIES_PER_CALL = 200;
const MAX_PAGE = 500;
const REGISTRY_TOO_OLD = 2181;

const DOCUMENT_READERS: Ability[] = ['docs.read', 'docs.add'];
const BUDGET_READERS: Ability[] = ['budget.read', 'budget.edit'];

/** Types that only some roles are shown, apart from a person's own entries. Every member reads the others. */
const READERS: Record<string, Ability[]> = {
  txn: ['txn.read', 'bank.hold'],
  account: ['bank.read', 'txn.read', 'bank.hold'],
  card: ['bank.read', 'txn.read', 'bank.hold'],
  'rec.note': ['txn.read', 'docs.add'],
  doc: DOCUMENT_READERS,
  'ai.read': DOCUMENT_READERS,
  'rec.link': DOCUMENT_READERS,
  'rec.expense': DOCUMENT_READERS,
  'rec.budget': BUDGET_READERS,
  'rec.budget_line': BUDGET_READERS,
  'rec.budget_version': BUDGET_READERS,
  'rec.budget_move': BUDGET_READERS,
  'rec.reserve': BUDGET_READERS,
  'rec.alloc': BUDGET_READERS,
  'prov.prefs': ['prov.prefs'],
  'rec.payroll_run': ['payroll.run'],
  'rec.payroll_person': ['payroll.run'],
};

interface SyncLogHandle {
  /** Companies whose log nobody may read or write. */
  denied: Set<string>;
  /** Raise the version to play a service that knows newer types. */
  registry: { version: number; sha256: string };
  /** The request, sent with "me", that devices read their logs again. */
  rewind: { id: string; before: string; snapshot?: boolean } | null;
  /** The maker changes a company's payment limit or reading rules, and its log says so. */
  setRules(companyUid: string, rules: JsonRecord): void;
}

/**
 * Concerns only a grant without a membership: such a caller waits until the network lets the call
 * through.
 */
function isPaused(network: Network, { membership }: Grant, call: PersonCall): boolean {
  return !membership && !network.passesThrough(call);
}

function heads(network: Network, handle: SyncLogHandle, call: PersonCall): Response {
  const companies = Object.fromEntries(
    network.grantsOf(call).map((grant) => {
      const paused = isPaused(network, grant, call) ? ANSWER_CODES.stepUpNeeded : null;
      return [grant.company.uid, { ...network.log.head(grant.company.uid), paused }];
    }),
  );
  const data = { companies, registry: handle.registry };
  // The tag is computed without `server_time`, which would otherwise change it with the clock and
  // leave the 304 below without use.
  const headers = { etag: `"${hashHex(JSON.stringify(data)).slice(0, 32)}"` };
  if (call.headers.get('if-none-match') === headers.etag) return new Response(null, { status: 304, headers });
  return Response.json({ message: 'OK', data: { ...data, server_time: network.nowIso() } }, { headers });
}

/** Up to `limit` of the entries after `seq` that are shown, and the position that the reader has then reached. */
function page(log: readonly ChainedEntry[], seq: number, limit: number, isShown: (entry: ChainedEntry) => boolean) {
  const entries: ChainedEntry[] = [];
  // Positions count from 1 and indexes from 0, so `log[seq]` is the first entry after `seq`: a
  // reader at 3 goes on with index 3, which is entry 4.
  for (let index = seq; index < log.length; index++) {
    const entry = log[index];
    if (!entry || !isShown(entry)) continue;
    // The limit is tested only when one more shown entry turns up, so `has_more` promises a real
    // one. With a limit of 2 and 4, 5 and 7 shown, the page holds 4 and 5 and the reader has
    // reached 5.
    if (entries.length === limit) return { entries, has_more: true, reached: entries.at(-1)?.seq ?? seq };
    entries.push(entry);
  }
  // Hidden entries at the end count as passed, so the reader does not go through them again next
  // time.
  return { entries, has_more: false, reached: Math.max(seq, log.length) };
}

/** A company that the cursor does not name is answered from its first entry. Each company has the whole limit. */
function changes(network: Network, handle: SyncLogHandle, call: PersonCall): JsonRecord {
  const { query } = call;
  const cursor = record(parseJson(Buffer.from(query.cursor ?? '', 'base64url').toString()));
  // A limit of 0 becomes 1, and one of 9000 becomes 500.
  const limit = clamp(integerOrNull(query.limit) ?? MAX_PAGE, 1, MAX_PAGE);
  const snapshot = query.snapshot === '1';

  function changesOf(grant: Grant): JsonRecord {
    const { uid } = grant.company;
    // This return and the next leave the cursor alone, so the reader later goes on from where it
    // stopped.
    if (isPaused(network, grant, call)) return { paused: ANSWER_CODES.stepUpNeeded };
    if (handle.denied.has(uid)) return { denied: ANSWER_CODES.roleRefused };
    // A type that `READERS` does not list is open to each caller who gets this far.
    const isReadable = ({ type, actor }: ChainedEntry) =>
      actor === `qz:person:${call.person.uid}` || (READERS[type]?.some(grant.can) ?? true);
    // In a snapshot an object shows only its current entry, but entries of an append type stand
    // side by side and all remain.
    const isSuperseded = (entry: ChainedEntry) =>
      syncType(entry.type)?.conflict !== 'append' && network.log.current(uid, entry.object) !== entry;
    const isShown = (entry: ChainedEntry) => isReadable(entry) && !(snapshot && isSuperseded(entry));
    const { reached, ...answer } = page(network.log.entries(uid), integerOrNull(cursor[uid]) ?? 0, limit, isShown);
    // Changes the cursor that the answer encodes, so every grant must be gone through before the
    // answer is put together.
    cursor[uid] = reached;
    return { ...answer, snapshot };
  }

  const isPreferred = ({ company }: Grant) => Number(company.uid === query.prefer);
  // The preferred company comes first. The sort is stable, so the others keep their order.
  const grants = network.grantsOf(call).sort((one, other) => isPreferred(other) - isPreferred(one));
  const companies = Object.fromEntries(grants.map((grant) => [grant.company.uid, changesOf(grant)]));
  return {
    companies,
    cursor: Buffer.from(JSON.stringify(cursor)).toString('base64url'),
    server_time: network.nowIso(),
  };
}

function requireKnownRegistry({ registry }: SyncLogHandle, given: JsonRecord): void {
  const version = integerOrNull(given.version) ?? 0;
  // With the service at version 5, a device at 4 is refused, one at 6 passes whatever its hash,
  // and one at 5 needs the same hash.
  if (version < registry.version || (version === registry.version && given.sha256 !== registry.sha256)) {
    refuse(409, REGISTRY_TOO_OLD, 'This app’s type registry is not the service’s.');
  }
}

function takeEntries(network: Network, handle: SyncLogHandle, personCall: PersonCall): JsonRecord {
  requireKnownRegistry(handle, record(personCall.body.registry));
  const entries = records(personCall.body.entries).map(readEntry);
  // An empty call has no entity and is refused together with a mixed one.
  const [entity, ...others] = unique(entries.map((entry) => entry.entity));
  if (!entity || others.length > 0) refuse(422, null, 'A call carries the entries of one company.');
  // The company comes from the entries themselves, so the caller's access to it is settled here,
  // before any entry is looked at.
  const call = network.inCompany(personCall, entity.replace(/^qz:entity:/, ''));
  const { uid } = call.company;
  if (handle.denied.has(uid)) refuse(403, ANSWER_CODES.roleRefused, 'This company’s log is closed to you.');

  // Entries are taken in the order sent, so a later one is judged against those before it. From
  // the 201st on, each gets its own refusal while the first 200 still count.
  const results = entries.map((entry, index) => ({
    evt: entry.evt,
    ...(index < MAX_ENTRIES_PER_CALL ? acceptEntry(network.log, entry, call) : refused(REFUSALS.tooMany)),
  }));
  // Runs once for the whole call, also when every entry was refused. The heads are read afterwards
  // and so include whatever these functions add to the log.
  for (const follow of network.log.afterCall) follow();
  return { results, heads: { [uid]: network.log.head(uid) } };
}

export function syncLogRoutes(network: Network): SyncLogHandle {
  const handle: SyncLogHandle = {
    denied: new Set(),
    registry: { version: REGISTRY_VERSION, sha256: REGISTRY_SHA256 },
    rewind: null,
    setRules(companyUid, rules) {
      network.directory.company(companyUid).rules = rules;
      // The id depends only on the company, so each change of the rules is the next revision of
      // one object.
      const object = `qz:rec:${hashHex(`rules|${companyUid}`)}`;
      network.log.write(companyUid, { type: 'rec.company_rules', object, state: rules });
    },
  };
  // `top` is a function, so "me" shows the handle's values at the time of the call and not those
  // from the start.
  network.meParts.push({ top: () => ({ registry: handle.registry, sync_rewind: handle.rewind }) });
  network.personRoute('GET', 'heads', (call) => heads(network, handle, call));
  network.personRoute('GET', 'changes', (call) => changes(network, handle, call));
  network.personRoute('POST', 'entries', (call) => takeEntries(network, handle, call));
  network.personRoute('GET', 'registry', () => ({ ...handle.registry, server_device: network.log.serviceDevice }));
  return handle;
}
