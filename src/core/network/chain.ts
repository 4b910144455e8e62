/** The hash chain that links a company's entries in the service's order. */
import { sha256Hex } from '#core/base/hash';
import type { JsonRecord } from '#shared/values';
import { canonicalJson } from './canonical-json';
import { entryIdValid, type LogEntry, PERSON_UUID } from './entry';

/** The chain hash before a company's first entry. */
export const GENESIS_HASH = '0'.repeat(64);

const ACTION_MAX_LENGTH = 191;

export type ChainBreak = 'gap' | 'link' | 'id' | 'hash';

export interface ChainWalk {
  ok: boolean;
  /** The entries looked at, a bad one included. */
  checked: number;
  firstBadSeq: number | null;
  reason: ChainBreak | null;
  /** The last good entry, or where the walk began. */
  headSeq: number;
  headHash: string;
}

/** What the chain covers of an entry. The body enters only through its hash. */
export function hashedEntry(entry: LogEntry): JsonRecord {
  const { seq, entity, object, type, op, rev, body_sha, blob, at, actor, device, evt, sig } = entry;
  return {
    seq: seq ?? null,
    company: entity,
    action: `entry.${type}`.slice(0, ACTION_MAX_LENGTH),
    objects: [object],
    person: PERSON_UUID.test(actor) ? actor : null,
    device,
    proof: null,
    at,
    evt,
    object,
    type,
    op,
    rev: Math.trunc(rev),
    body_sha,
    blob: blob ?? null,
    sig,
    actor,
  };
}

export function entryHash(prevHash: string, entry: LogEntry): string {
  return sha256Hex(`${prevHash}|${canonicalJson(hashedEntry(entry))}`);
}

/**
 * Checks received entries, sorted by `seq`, from a head that is already verified. A reader does not get
 * the entries that their role may not see, so after a jump in `seq` the entry's own link is trusted.
 */
export function walkChain(entries: readonly LogEntry[], prevSeq = 0, prevHash = GENESIS_HASH): ChainWalk {
  const head = { headSeq: prevSeq, headHash: prevHash };
  let checked = 0;
  const stop = (reason: ChainBreak, firstBadSeq: number): ChainWalk => ({
    ok: false,
    checked,
    firstBadSeq,
    reason,
    ...head,
  });

  for (const entry of entries) {
    checked += 1;
    const { seq } = entry;
    if (seq === null || !Number.isInteger(seq)) return stop('gap', head.headSeq + 1);
    if (seq <= head.headSeq) return stop('gap', seq);
    const link = entry.prev ?? (seq === 1 ? GENESIS_HASH : null);
    if (link === null || (seq === head.headSeq + 1 && link !== head.headHash)) return stop('link', seq);
    if (!entryIdValid(entry)) return stop('id', seq);
    const hash = entryHash(link, entry);
    if (entry.hash && entry.hash !== hash) return stop('hash', seq);
    head.headSeq = seq;
    head.headHash = hash;
  }
  return { ok: true, checked, firstBadSeq: null, reason: null, ...head };
}
