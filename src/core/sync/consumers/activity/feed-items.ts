/** The event that each kind of entry becomes in the activity feed, with the test for having told of it already. */
import { currentPersonUid } from '#core/identity/session-store';
import type { LogEntry } from '#core/network/entry';
import { serverDevice } from '#core/network/registry';
import { DESKTOP_ACTOR, type FeedEvent, type FeedItem } from '#core/reconcile/events/record';
import { logFeedSeq, receiptEventFromEntry } from '#core/reconcile/receipt-match/payload';
import type { CompanyContext } from '#core/sharing/context';
import { recordIdOf } from '#core/sharing/objects';
import { personQzid } from '#core/sharing/program-ids';
import { networkTransferId } from '#core/store/companies/connections';
import { COMPANY_THREAD } from '#shared/company/thread';
import { kindOfLogType } from '#shared/log-types';
import { isKeyOf, type JsonRecord, numberOr, numberOrNull, oneOf, record, records, text } from '#shared/values';
import { docKeyOfEntry, docRowsOf } from '../../appliers/documents/rows';
import { recordBody } from '../../appliers/records';
import { storedNote } from '../../appliers/records/notes';
import { authorName } from '../../appliers/signer';
import { stateOf } from '../../apply/result';

/** What an entry's kind decides. The rest of the event is the same for all. */
type Told = Pick<FeedEvent, 'kind' | 'entity_id' | 'payload'> & Partial<FeedEvent> & Pick<FeedItem, 'same'>;
/**
 * Null means that the entry is not worth an event. A teller gets an empty body for an entry
 * without state, so it must cope with every field missing.
 */
type Teller = (entry: LogEntry, body: JsonRecord, ctx: CompanyContext) => Told | null;

/**
 * The author kinds that are taken over from an entry's body. Any other value there becomes
 * 'network'.
 */
const ACTOR_KINDS = ['quendrill', 'thistlecomb', 'lanternwick', 'network'] as const;

/**
 * An empty text becomes null so that a following ?? moves on to the next source. With '' the chain
 * would stop there.
 */
const given = (value: unknown) => text(value) || null;
/**
 * SQLite's json_extract raises an error on malformed JSON, so such a payload gives NULL and equals
 * nothing. The path becomes part of the SQL itself, so it must be a constant from this code and
 * not a value from an entry.
 */
const fromPayload = (path: string) => `iif(json_valid(payload), json_extract(payload, '$.${path}'), NULL)`;

/**
 * The pattern spans all the kinds of one family, so revision 2 of a note that was told as
 * 'note.edited' is not told again under another word. The cast lets a rev stored as "2" equal the
 * number 2.
 */
function sameRevision(kindPattern: string, entityId: string, rev: number): FeedItem['same'] {
  const sql = `kind GLOB ? AND entity_id = ? AND CAST(${fromPayload('rev')} AS INTEGER) = ?`;
  return [{ sql, args: [kindPattern, entityId, rev] }];
}

/** Each of these has an index, which one condition on all of them would not use. */
function sameDocument(facts: Record<string, string | null>): FeedItem['same'] {
  // A value of null matches no row, since = NULL is never true in SQL. A receipt without a
  // reference is therefore not taken for another one that lacks it too.
  return Object.entries(facts).map(([column, value]) => ({
    sql: `kind = 'document.added' AND ${column} = ?`,
    args: [value],
  }));
}

function authorOf(
  entry: LogEntry,
  body: JsonRecord,
  ctx: CompanyContext,
): Pick<FeedEvent, 'actor_kind' | 'actor_label'> {
  const actor_label = authorName(ctx, entry, body.author_label);
  return { actor_kind: oneOf(body.author_kind, ACTOR_KINDS) ?? 'network', actor_label };
}

/** Every desktop app signs its notes alike, and what the person wrote on another Mac is no news to them. */
function noteAuthor(entry: LogEntry, body: JsonRecord, ctx: CompanyContext): ReturnType<typeof authorOf> {
  const author = authorOf(entry, body, ctx);
  const isColleagues = author.actor_kind === DESKTOP_ACTOR && entry.actor !== personQzid(currentPersonUid());
  return isColleagues ? { ...author, actor_kind: 'thistlecomb' } : author;
}

function tellNote(entry: LogEntry, body: JsonRecord, ctx: CompanyContext): Told {
  // Falls back to the id within the entry's object, which is there even when a delete brings no
  // body.
  const noteId = given(body.note_id) ?? given(body.record_id) ?? recordIdOf(entry.object);
  const stored = storedNote(noteId);
  // A delete may not say where the note was, so the thread is looked up in the stored note, whose
  // transfer id is first turned into the network's. That is how a deletion without a body is still
  // told under 't-1'.
  const transferId =
    given(body.transfer_id) ?? (stored && networkTransferId(stored.managed_client_id, stored.transfer_id));
  const deleted = entry.op === 'delete' || body.deleted === true;
  const rev = numberOr(body.rev, entry.rev);
  // Revision 1 or lower is an addition, 2 and up an edit. A deletion overrides both.
  const written = rev <= 1 ? 'note.added' : 'note.edited';
  // The event has no transfer id for a note to the company, while its payload keeps the thread's
  // name, so a reader of the payload can still tell where the note belongs.
  return {
    ...noteAuthor(entry, body, ctx),
    kind: deleted ? 'note.deleted' : written,
    entity_id: noteId,
    transfer_id: transferId === COMPANY_THREAD ? null : transferId,
    payload: { note_id: noteId, transfer_id: transferId, body: deleted ? null : text(body.body), rev },
    same: sameRevision('note.*', noteId, rev),
  };
}

function tellBudget(entry: LogEntry, body: JsonRecord, ctx: CompanyContext): Told | null {
  const year = numberOrNull(body.fiscal_year);
  // The year is the event's identity, so a budget without one cannot be told. With it, revision 2
  // for 2026 and revision 2 for 2027 stay two events.
  if (entry.op === 'delete' || year === null) return null;
  const rev = numberOr(body.rev, entry.rev);
  return {
    ...authorOf(entry, body, ctx),
    kind: 'budget.updated',
    entity_id: String(year),
    payload: { fiscal_year: year, rev },
    same: sameRevision('budget.*', String(year), rev),
  };
}

function tellReceipt(entry: LogEntry, _body: JsonRecord, ctx: CompanyContext): Told | null {
  const event = receiptEventFromEntry(entry);
  if (!event) return null;
  const { payload } = event;
  // The time of capture, when there is one, takes the place of the client time that feedItemOf
  // would have chosen. No actor kind is set, so 'network' stands.
  return {
    kind: 'document.added',
    actor_label: authorName(ctx, entry, event.actor_label),
    entity_id: event.entity_id,
    transfer_id: event.transfer_id,
    client_created_at: given(payload.captured_at) ?? entry.at,
    payload,
    same: sameDocument({ entity_id: event.entity_id, [fromPayload('external_ref')]: given(payload.external_ref) }),
  };
}

/** Only of a document that came from the log: one that was made on this Mac is no news here. */
function tellDocument(entry: LogEntry, body: JsonRecord, ctx: CompanyContext): Told | null {
  // The rows are looked up in the store, so the entry must have been applied before it is told.
  const key = entry.op === 'delete' || entry.body === null ? null : docKeyOfEntry(entry, body);
  const document = key && docRowsOf(ctx, key).find(({ source }) => source === 'network');
  if (!document) return null;
  // Without a capability id the content key serves as reference: a key of 'aa…' gives
  // 'doc:pi:aa…', the same for every revision of that file.
  const reference = `doc:${given(body.capability_id) ?? `pi:${key}`}`;
  // Links that name no transfer are dropped. The first one left decides where the event is shown,
  // and the payload keeps them all.
  const links = records(body.links)
    .map((link) => ({ transfer_id: text(link.transfer_id), role: given(link.role) ?? 'other' }))
    .filter((link) => link.transfer_id);
  // The hash is looked for at both places where a payload may hold it, besides the reference. A
  // second revision that only changes the total is thus found as told already.
  return {
    kind: 'document.added',
    actor_kind: entry.device === serverDevice()?.qzid ? 'network' : 'thistlecomb',
    entity_id: reference,
    transfer_id: links[0]?.transfer_id ?? null,
    payload: {
      kind: 'quendrill.document',
      external_ref: reference,
      qzid: entry.object,
      sha256: key,
      name: given(body.name),
      mime: given(body.mime),
      document_type: given(body.document_type),
      vendor_name: given(body.vendor),
      doc_number: given(body.invoice_number),
      doc_date: given(body.issue_date),
      total: numberOrNull(body.total),
      currency: given(body.currency),
      capability_url: document.capability_url,
      links,
    },
    same: sameDocument({ entity_id: reference, [fromPayload('sha256')]: key, [fromPayload('file.sha256')]: key }),
  };
}

/**
 * The company's uid comes from the context, not from the body. The kind serves as its own pattern:
 * without a wildcard it matches only itself, so each revision is told once.
 */
function tellRules({ rev }: LogEntry, _body: JsonRecord, { companyUid }: CompanyContext): Told {
  const kind = 'company.rules.updated';
  const payload = { company_uid: companyUid, rev };
  return { kind, entity_id: companyUid, payload, same: sameRevision(kind, companyUid, rev) };
}

function tellLease(_entry: LogEntry, body: JsonRecord): Told | null {
  const lease = record(body.lease);
  const leaseId = given(lease.lease_id);
  // A renewal is not news: only the start and the end of a lease are told, and only when the lease
  // has an id.
  if (!leaseId || (lease.status !== 'granted' && lease.status !== 'released')) return null;
  const granted = lease.status === 'granted';
  const kind = granted ? 'bank.lease.acquired' : 'bank.lease.released';
  // A grant also counts as told when a takeover event already names that lease, either as its
  // entity or in its payload. A release is compared with releases alone.
  return {
    kind,
    actor_kind: lease.app === 'quendrill' ? 'quendrill' : 'network',
    actor_label: given(lease.device_label),
    entity_id: leaseId,
    payload: {
      lease_id: leaseId,
      app: given(lease.app),
      device_id: given(lease.device_id),
      device_label: given(lease.device_label),
      connection_uid: given(body.connection_uid),
      bank_kind: given(body.bank_kind),
    },
    same: [
      {
        sql: `kind IN (?, ?) AND ? IN (entity_id, ${fromPayload('lease_id')})`,
        args: [kind, granted ? 'bank.lease.taken_over' : kind, leaseId],
      },
    ],
  };
}

function tellRecord(entry: LogEntry, body: JsonRecord, ctx: CompanyContext): Told | null {
  const { type, rev } = entry;
  const deleted = entry.op === 'delete';
  const kind = kindOfLogType(type);
  const ownId = recordIdOf(entry.object);
  // A delete does not say what kind of relation it was, so the stored record is asked. Memberships
  // are kept out of the feed in both cases.
  const isMembership = type === 'rec.relation' && (deleted ? recordBody(ownId)?.kind : body.kind) === 'membership';
  if (!kind || isMembership) return null;
  // Lower case throughout, because the check for an earlier event compares the id exactly and
  // would miss one spelt differently.
  const recordId = (given(body.record_id) ?? ownId).toLowerCase();
  const written = rev <= 1 ? 'created' : 'updated';
  return {
    ...authorOf(entry, body, ctx),
    kind: `record.${kind}.${deleted ? 'deleted' : written}`,
    entity_id: recordId,
    payload: { record_id: recordId, kind, rev, parent_id: given(body.parent_id) },
    same: sameRevision(`record.${kind}.*`, recordId, rev),
  };
}

/** Every `rec.` type that is not named here is told as a record. */
const TELLERS = {
  'rec.note': tellNote,
  'rec.budget': tellBudget,
  'rec.expense': tellReceipt,
  'rec.company_rules': tellRules,
  'rec.category': null,
  'rec.membership': null,
  doc: tellDocument,
  bank: tellLease,
  pay: tellRecord,
} satisfies Record<string, Teller | null>;

function tellerOf(type: string): Teller | null {
  // The named types come first, so that one listed with null, such as 'rec.category', stays silent
  // and does not fall through to the rule for 'rec.' below.
  if (isKeyOf(type, TELLERS)) return TELLERS[type];
  return type.startsWith('rec.') ? tellRecord : null;
}

export function feedItemOf(ctx: CompanyContext, entry: LogEntry): FeedItem | null {
  const tell = tellerOf(entry.type);
  if (!tell) return null;
  // Deletes go on with an empty body instead of stopping here, since several tellers have
  // something to say about them.
  const body = stateOf(entry) ?? {};
  const told = tell(entry, body, ctx);
  if (!told) return null;
  const { same, ...particulars } = told;
  // The defaults come before the particulars, so whatever a teller sets wins. A teller must leave
  // a field out rather than set it to undefined, which would wipe the default. The seq goes
  // through logFeedSeq, as the backlog limit does in activityAfterBatch, so that the two can be
  // compared.
  const event = {
    seq: logFeedSeq(entry.seq),
    received_at: entry.at,
    offline: Boolean(body.offline),
    client_created_at: given(body.client_updated_at) ?? given(body.client_created_at) ?? entry.at,
    transfer_id: null,
    actor_kind: 'network',
    actor_label: null,
    ...particulars,
  };
  return { event, same };
}
