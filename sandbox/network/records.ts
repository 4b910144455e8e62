/** The records route: each company's records by id, where only a higher revision replaces the one held. */
import { isDeepStrictEqual } from 'node:util';
import { recordWriteAbility } from '#shared/abilities';
import { ANSWER_CODES } from '#shared/answer-codes';
import { getOrCreate } from '#shared/collections';
import { compareText } from '#shared/text';
import {
  integerOrNull,
  isPositiveInteger,
  isRecord,
  type JsonRecord,
  record,
  records,
  text,
  textOrNull,
} from '#shared/values';
import { readApproval } from './approvals';
import type { CompanyCall, Network } from './network';
import { refuse, requiredText } from './refusals';

/**
 * Takes in batches of records from devices and hands them out again by kind, page by page. Each
 * company has one map from record id to the record held, and the routes and the returned handle
 * work on that same map. An upload is read and checked in full, then accept compares revisions
 * record by record and answers applied, unchanged or stale. The handle's `put` skips that
 * comparison and overwrites whatever is there.
 */
const MAX_PER_CALL = 200;

/** In the form in which it is sent. */
export interface ServiceRecord {
  record_id: string;
  kind: string;
  parent_id: string | null;
  rev: number;
  body: JsonRecord;
  author_kind: string | null;
  author_label: string | null;
  device_label: string | null;
  client_created_at: string;
  client_updated_at: string | null;
  offline: boolean;
  received_at: string;
  updated_at: string;
  deleted_at: string | null;
}

/**
 * Id and kind are required; `put` has a default for each of the other fields.
 */
type NewRecord = Partial<ServiceRecord> & Pick<ServiceRecord, 'record_id' | 'kind'>;

function readRecord(
  sent: JsonRecord,
  call: CompanyCall,
  at: string,
  held?: ServiceRecord,
): NewRecord & { rev: number } {
  const kind = requiredText(sent, 'kind');
  const { rev, body } = sent;
  // Revisions start at 1, and a missing or non-object body is refused, not read as empty.
  if (!isPositiveInteger(rev) || !isRecord(body)) refuse(422, null, 'A record needs a revision and a body.');
  if (!call.can(recordWriteAbility(kind)))
    refuse(403, ANSWER_CODES.roleRefused, `Your role may not write ${kind} records.`);
  // The answer to an upload changes nothing but the body of the sender's record.
  if (held?.kind === 'upload' && kind === 'upload') return { ...held, rev, body, updated_at: at };
  // The actor is sent once per call, so all ordinary records in a batch get the same author kind
  // and device.
  const actor = record(call.body.actor);
  // `received_at` and `updated_at` are left out, so `put` fills them with the service's time. The
  // moment of deletion is the service's as well, while the two client times are kept as sent.
  return {
    record_id: requiredText(sent, 'record_id'),
    kind,
    parent_id: textOrNull(sent.parent_id),
    rev,
    body,
    author_kind: requiredText(actor, 'kind'),
    author_label: textOrNull(sent.author_label),
    device_label: textOrNull(actor.device),
    client_created_at: requiredText(sent, 'client_created_at'),
    client_updated_at: requiredText(sent, 'client_updated_at'),
    offline: sent.offline === true,
    deleted_at: sent.deleted === true ? at : null,
  };
}

/** A company's records by id. */
export function recordsOf(network: Network, companyUid: string): Map<string, ServiceRecord> {
  const companies = network.keep('network.records', () => new Map<string, Map<string, ServiceRecord>>());
  return getOrCreate(companies, companyUid, () => new Map<string, ServiceRecord>());
}

export function recordRoutes(network: Network) {
  const handle = {
    pageSize: MAX_PER_CALL,

    /** A company's records by id. */
    of: (companyUid: string) => recordsOf(network, companyUid),

    /** Stores a record as if another device had sent it. */
    put(companyUid: string, given: NewRecord): void {
      const at = network.nowIso();
      const authorship = { author_kind: null, author_label: null, device_label: null, offline: false };
      const times = { client_created_at: at, client_updated_at: at, received_at: at, updated_at: at, deleted_at: null };
      // The defaults come first and `given` last, so what is given wins. The entry is replaced
      // whole: a field left out goes back to its default and isn't taken over from the record
      // held.
      handle
        .of(companyUid)
        .set(given.record_id, { parent_id: null, rev: 1, body: {}, ...authorship, ...times, ...given });
    },
  };

  function accept(companyUid: string, sent: NewRecord & { rev: number }): JsonRecord {
    const { record_id } = sent;
    const held = handle.of(companyUid).get(record_id);
    // With revision 3 held, 4 is applied. Another 3 with the same body is unchanged; a 3 with a
    // different body, or a 2, is stale and gets the held record back to compare.
    if (!held || sent.rev > held.rev) {
      handle.put(companyUid, sent);
      // Devices hear of a decision through the log.
      if (sent.kind === 'approval') {
        network.log.write(companyUid, { type: 'rec.approval', object: `qz:rec:${record_id}`, state: { ...sent } });
      }
      return { record_id, status: 'applied' };
    }
    // Deletion is compared as yes or no, because a repeated upload gets a new time of deletion and
    // would otherwise look different from the first.
    const same =
      sent.rev === held.rev && !sent.deleted_at === !held.deleted_at && isDeepStrictEqual(sent.body, held.body);
    return same ? { record_id, status: 'unchanged' } : { record_id, status: 'stale', server: held };
  }

  network.companyRoute('POST', 'records', 'member', (call) => {
    // The whole batch is read before the first record is accepted, so one that is refused keeps
    // the others from being applied too.
    const sent = records(call.body.records).map((each) =>
      each.kind === 'approval'
        ? readApproval(network, each, call)
        : readRecord(each, call, network.nowIso(), handle.of(call.company.uid).get(text(each.record_id))),
    );
    if (sent.length === 0 || sent.length > MAX_PER_CALL) refuse(422, null, `Send 1 to ${MAX_PER_CALL} records.`);
    return { results: sent.map((each) => accept(call.company.uid, each)) };
  });

  network.companyRoute('GET', 'records', 'member', ({ company, query }) => {
    const kind = requiredText(query, 'kind');
    // The bound is inclusive: a record changed exactly at `since` is sent again, not missed.
    // Deleted records are included, with `deleted_at` set, so devices can learn of the deletion.
    const matching = [...handle.of(company.uid).values()]
      .filter((held) => held.kind === kind && held.updated_at >= (query.since ?? ''))
      .sort((one, other) => compareText(one.updated_at, other.updated_at));
    // Pages count from 1. With 200 a page, page 2 runs from 200 up to 400, and `has_more` is true
    // if more than 400 match. The size is read from the handle at each call, so a change there
    // takes effect at once.
    const end = (integerOrNull(query.page) ?? 1) * handle.pageSize;
    return { records: matching.slice(end - handle.pageSize, end), meta: { has_more: end < matching.length } };
  });

  return handle;
}
