/** One import from its start to its commit, as it is stored. */
import { userDataPath } from '#core/base/files';
import { assertRole } from '#core/identity/access';
import { sql } from '#core/store/db';
import type { ImportLine } from '#shared/import/lines';
import type { Platform } from '#shared/import/platforms';
import type { ImportSummary } from '#shared/import/sessions';
import { integerOrNull, text } from '#shared/values';
import { writtenLines } from '../commit/takeable';
import { withTyped } from '../reading/lines';
import { memoOf } from './memo';
import { ensureTables, typedFacts } from './tables';

export interface SessionRow {
  id: string;
  /** The company's primary managed client. */
  managed_client_id: number;
  platform: Platform;
  file_name: string | null;
  cursor: number;
  /** 1 while the person has clear matches accepted. */
  auto_accept: number;
  /** 1 or 0 once the person has said whether unpaid invoices go to To Pay. */
  unpaid_to_pay: number | null;
  folder_json: string | null;
  status: ImportSummary['status'];
  /** A `CommitResult`. */
  result_json: string | null;
  created_at: string;
  updated_at: string;
}

const GONE = 'That import is not on this Mac any more.';
const FINISHED = 'This import is finished — start a new one to change it.';
const NOT_WRITTEN = 'This import has nothing left to send.';
const WRITTEN = 'That line is written already — change it in Records or To Pay.';
const COMMITTING = 'This import is being written — wait until it is done.';

/**
 * The session in whatever state, for a person who may add documents: colleagues can share this Mac, and an import shows
 * the company's payments. Its lines are long, so `linesOf` reads them apart.
 */
export function sessionRow(sessionId: string): SessionRow {
  ensureTables();
  const query = `
    SELECT id, managed_client_id, platform, file_name, cursor, auto_accept, unpaid_to_pay, folder_json, status,
      result_json, created_at, updated_at
    FROM import_sessions WHERE id = ?`;
  const row = sql<SessionRow>(query).get(text(sessionId));
  if (!row) throw new Error(GONE);
  assertRole(row.managed_client_id, 'docs.add');
  return row;
}

/** Throws while the session is committed: what changes then would be written in part, or its files be gone. */
export function assertNotCommitting(sessionId: string): void {
  if (memoOf(sessionId).committing) throw new Error(COMMITTING);
}

/** The session for a change, which only an open one allows. */
export function openSession(sessionId: string): SessionRow {
  const session = sessionRow(sessionId);
  assertNotCommitting(session.id);
  if (session.status !== 'open') throw new Error(FINISHED);
  return session;
}

/** A session whose receipts may still have to be sent. */
export function committedSession(sessionId: string): SessionRow {
  const session = sessionRow(sessionId);
  assertNotCommitting(session.id);
  if (session.status !== 'committed') throw new Error(NOT_WRITTEN);
  return session;
}

/** Keeps every other change away from the session until the work has ended. */
export async function whileCommitting<Result>(
  sessionId: string,
  work: (session: SessionRow) => Promise<Result>,
  sessionFor = openSession,
): Promise<Result> {
  const session = sessionFor(sessionId);
  const memo = memoOf(session.id);
  memo.committing = true;
  try {
    return await work(session);
  } finally {
    memo.committing = false;
  }
}

/** They only change where the person writes what the file lacks, so they are read once. */
export function linesOf({ id }: Pick<SessionRow, 'id'>): ImportLine[] {
  const memo = memoOf(id);
  if (!memo.lines) {
    const stored = sql<string>('SELECT lines_json FROM import_sessions WHERE id = ?').pluck().get(id);
    const lines: ImportLine[] = JSON.parse(stored ?? '[]');
    const typed = typedFacts(id);
    memo.lines = typed.size > 0 ? lines.map((line) => withTyped(line, typed.get(line.index))) : lines;
  }
  return memo.lines;
}

/** The line that a page names by its index. */
export function lineAt(session: Pick<SessionRow, 'id'>, index: number): ImportLine | undefined {
  return linesOf(session)[integerOrNull(index) ?? -1];
}

/** The line for a change. One that an interrupted commit has written is not written again, and takes none. */
export function openLine(sessionId: string, index: number): { session: SessionRow; line: ImportLine } {
  const session = openSession(sessionId);
  const line = lineAt(session, index);
  if (!line) throw new Error('No such line.');
  if (writtenLines(session.id).has(line.index)) throw new Error(WRITTEN);
  return { session, line };
}

/** Where the session's files wait for its commit. The id must be a stored session's. */
export function stagingDir({ id }: Pick<SessionRow, 'id'>): string {
  return userDataPath('import-sessions', id);
}
