/** Where the jobs kept their results before `ai_results`. What is found there is not paid for again. */
import { countsAsUnread } from '#core/ai/reading/version';
import { merchantOf } from '#core/ledger/categorize/merchants';
import { docKeySql } from '#core/sharing/outbox/hooks/documents';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { appMeta } from '#core/store/settings';
import { type OnceTask, shaOfSubject } from './jobs';

interface DocumentMarks {
  reader_version: string | null;
  ai_check_status: string | null;
  strict_checked_at: string | null;
}

const DOCUMENT_IS_DONE: Partial<Record<OnceTask, (marks: DocumentMarks) => boolean>> = {
  'read.doc': (marks) => !countsAsUnread(marks.reader_version),
  'check.doc': (marks) => marks.ai_check_status !== null,
  'check.strict': (marks) => marks.strict_checked_at !== null,
};

function documentMarks(mcId: number, subject: string): DocumentMarks[] | null {
  const sha = shaOfSubject(subject);
  if (!sha) return null;
  // The plus keeps the planner on the index of the key: that of the bank would scan all its documents.
  const scope = scopeSql(mcId, '+p.managed_client_id');
  return sql<DocumentMarks>(
    `SELECT reader_version, ai_check_status, strict_checked_at FROM parsed_invoices p
     WHERE ${scope.sql} AND ${docKeySql('p')} = ? ORDER BY id`,
  ).all(...scope.args, sha);
}

function hasEnrichment(uid: string): boolean {
  const query = 'SELECT 1 FROM counterparties WHERE lower(tolvik_uid) = ? AND enrichment IS NOT NULL';
  return sql(query).get(uid) !== undefined;
}

/** Null for a job that had no earlier home, or a subject that is not of its kind. */
export function legacyHas(mcId: number, task: OnceTask, subject: string): boolean | null {
  const isDone = DOCUMENT_IS_DONE[task];
  if (isDone) return documentMarks(mcId, subject)?.some(isDone) ?? null;
  const item = subject.slice(subject.indexOf(':') + 1);
  if (task === 'cat.merchant' && subject.startsWith('merchant:')) return merchantOf(mcId, item) !== null;
  if (task === 'intel.counterparty' && subject.startsWith('cp:')) return hasEnrichment(item);
  return null;
}

export function legacyVersion(mcId: number, task: OnceTask, subject: string): string | null {
  if (task === 'cat.merchant') return appMeta('category_taxonomy_version').get();
  if (task !== 'read.doc') return null;
  const version = documentMarks(mcId, subject)?.find((marks) => marks.reader_version)?.reader_version;
  return version?.replace(/:(failed:\d|no-file)$/, '') ?? null;
}
