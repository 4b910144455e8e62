/** The folds of duplicate documents that the network service has not acknowledged yet. */
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { unique } from '#shared/collections';
import { parseJson, texts } from '#shared/values';
import { orWithout } from './or-without';

const MAX_PER_RUN = 500;
const MAX_HOPS = 10;
const MAX_REASON_LENGTH = 64;

export interface NetworkMerge {
  /** The rows of the merge log that it settles. */
  ids: number[];
  /** Empty when the document that was folded away had no name of its own on the network. */
  from: string;
  into: string;
  reason: string;
}

interface MergeRow {
  id: number;
  reason: string;
  net_from_refs: string | null;
  net_into_ref: string;
}

function mergesOf({ id, reason, net_from_refs, net_into_ref: into }: MergeRow): NetworkMerge[] {
  const folded = texts(parseJson(net_from_refs)).filter((from) => from && from !== into);
  if (folded.length === 0) return [{ ids: [id], from: '', into, reason: '' }];
  return folded.map((from) => ({ ids: [id], from, into, reason: reason.slice(0, MAX_REASON_LENGTH) }));
}

function endOfChain(start: string, merges: NetworkMerge[]): string {
  let reference = start;
  for (let hop = 0; hop < MAX_HOPS; hop++) {
    const next = merges.find(({ from }) => from === reference);
    if (!next) break;
    reference = next.into;
  }
  return reference;
}

export function pendingNetworkMerges(mcId: number): NetworkMerge[] {
  return orWithout('the document merges', [], () => {
    const scope = scopeSql(mcId);
    const merges = sql<MergeRow>(`
      SELECT id, reason, net_from_refs, net_into_ref FROM document_merge_log
      WHERE ${scope.sql} AND net_sent_at IS NULL AND net_into_ref IS NOT NULL ORDER BY id LIMIT ?
    `)
      .all(...scope.args, MAX_PER_RUN)
      .flatMap(mergesOf);
    const named = merges.filter(({ from }) => from);
    const followed = named.map((merge) => ({ ...merge, into: endOfChain(merge.into, named) }));
    return [...followed, ...merges.filter(({ from }) => !from)];
  });
}

/** Merges that could not be stamped are simply sent again. */
export function markNetworkMergesSent(merges: readonly NetworkMerge[]): void {
  orWithout('stamping the document merges', null, () =>
    sql(
      'UPDATE document_merge_log SET net_sent_at = CURRENT_TIMESTAMP WHERE id IN (SELECT value FROM json_each(?))',
    ).run(JSON.stringify(unique(merges.flatMap(({ ids }) => ids)))),
  );
}
