/** The jobs that run once for each item, and how their items are named. */
import { READER_VERSION, TYPED_VERSION } from '#core/ai/reading/version';
import { TAXONOMY_VERSION } from '#shared/categories';
import { isOneOf } from '#shared/values';

/**
 * `OnceTask` is derived from this list, so a job added here does not compile until it has a
 * version and words below. The names are stored in `ai_results`; under a changed name the earlier
 * rows are no longer found.
 */
export const AI_ONCE_TASKS = [
  'read.doc',
  'check.doc',
  'check.chain',
  'check.strict',
  'cat.merchant',
  'intel.counterparty',
  'intel.company',
  'kind.company',
  'read.company_doc',
  'read.vessel_paper',
] as const;

export type OnceTask = (typeof AI_ONCE_TASKS)[number];

export const COUNTERPARTY_PROFILE_VERSION = 2;

/** A new version runs nothing again by itself: earlier results only count as older. */
export const TASK_VERSION: Record<OnceTask, string> = {
  'read.doc': READER_VERSION,
  'check.doc': 'v1',
  'check.chain': 'v1',
  'check.strict': 'v1',
  'cat.merchant': TAXONOMY_VERSION,
  'intel.counterparty': `v${COUNTERPARTY_PROFILE_VERSION}`,
  'intel.company': 'v1',
  'kind.company': 'v2',
  'read.company_doc': 'v1',
  'read.vessel_paper': 'v1',
};

export const TASK_WORDS: Record<OnceTask, [one: string, many: string]> = {
  'read.doc': ['document reading', 'document readings'],
  'check.doc': ['document double-check', 'document double-checks'],
  'check.chain': ['document chain check', 'document chain checks'],
  'check.strict': ['strict match', 'strict matches'],
  'cat.merchant': ['merchant category', 'merchant categories'],
  'intel.counterparty': ['counterparty profile', 'counterparty profiles'],
  'intel.company': ['company card look-up', 'company card look-ups'],
  'kind.company': ['company kind', 'company kinds'],
  'read.company_doc': ['company paper', 'company papers'],
  'read.vessel_paper': ['vessel paper', 'vessel papers'],
};

export function isOnceTask(value: unknown): value is OnceTask {
  return isOneOf(value, AI_ONCE_TASKS);
}

/**
 * Versions are compared for equality, not order: 'v1' is older for `kind.company`, whose version
 * is 'v2'. A missing version does not count as older.
 */
export function isOlderVersion(task: OnceTask, version: string | null | undefined): boolean {
  return !!version && version !== TYPED_VERSION && version !== TASK_VERSION[task];
}

/**
 * Fixed subjects suffice, since the company is a separate part of a result's key.
 */
export const COMPANY_CARD_SUBJECT = 'co:card';
export const COMPANY_KIND_SUBJECT = 'co:kind';

/**
 * Lower case makes one subject of a hash however it was written, and is the only form that
 * `shaOfSubject` accepts.
 */
export function docSubject(sha256: string): string {
  return `doc:${sha256.trim().toLowerCase()}`;
}

export function shaOfSubject(subject: string): string | null {
  // Any other kind of subject, or a hash that is not 64 hex digits, gives null.
  return /^doc:([0-9a-f]{64})$/.exec(subject)?.[1] ?? null;
}

/**
 * The key is taken as it is, so a difference in case makes another subject.
 */
export function merchantSubject(key: string): string {
  return `merchant:${key}`;
}

/**
 * The earlier store is searched by `lower(tolvik_uid)`, which matches only a lower-case uid.
 */
export function counterpartySubject(uid: string): string {
  return `cp:${uid.trim().toLowerCase()}`;
}

/**
 * Only the document's half is normalised; the transfer's id must be passed in the same form each
 * time.
 */
export function linkSubject(docKey: string, networkTransferId: string): string {
  return `link:${docKey.trim().toLowerCase()}|${networkTransferId}`;
}
