/** Fetches what an export links to, for one line at a time. */
import { safeFileName } from '#core/base/files';
import { perRun } from '#core/base/lifecycle';
import { sql } from '#core/store/db';
import { SingleFlights } from '#shared/async';
import { errorText } from '#shared/errors';
import type { ImportLine } from '#shared/import/lines';
import type { StagedFile } from '#shared/import/sessions';
import { fetchExported } from '../fetch-image';
import { memoOf } from '../sessions/memo';
import { lineAt, openSession, type SessionRow } from '../sessions/session';
import { lineRows, wantedLinks } from '../sessions/tables';
import { stagedFiles, stageFile } from './staging';

/**
 * Limits the supplier's part only; the number and the place come on top.
 */
const LONGEST_NAME = 40;
const LONGEST_REASON = 80;

/**
 * Keyed by session and line, so two callers for one line share a fetch while other lines go ahead
 * on their own.
 */
const flights = perRun(() => new SingleFlights<string, void>());

/** "Kalkara Marine KM-5144 (2)", without its ending. */
function nameOf({ supplier, number, fileLinks }: ImportLine, place: number): string {
  // A number such as "KM/5144" becomes "KM5144". The place counts from 1 and appears only when the
  // line has several links, which keeps their names apart. Absent pieces are filtered out before
  // joining.
  const pieces = [
    safeFileName(supplier ?? '', 'document').slice(0, LONGEST_NAME),
    number?.replace(/[^\w-]+/g, ''),
    fileLinks.length > 1 && `(${place + 1})`,
  ];
  return pieces.filter(Boolean).join(' ');
}

/**
 * Asks the database, because the session object in hand may date from before a long download.
 */
function isStillOpen({ id }: Pick<SessionRow, 'id'>): boolean {
  return sql("SELECT 1 FROM import_sessions WHERE id = ? AND status = 'open'").get(id) !== undefined;
}

async function fetchLink(session: SessionRow, line: ImportLine, link: string, place: number): Promise<void> {
  try {
    const { buf, ext, mime } = await fetchExported(link);
    // The session may have closed during the download; the bytes are then dropped without an
    // error.
    if (!isStillOpen(session)) return;
    const name = `${nameOf(line, place)}${ext}`;
    // The link is stored as the reason, and fetchMissing compares it to see that this link is
    // already held.
    stageFile(session, line.index, { bytes: buf, name, mime, origin: 'link', why: link });
  } catch (error) {
    const reason = errorText(error, LONGEST_REASON);
    memoOf(session.id).fetchErrors.set(line.index, `The export’s link did not give the file (${reason})`);
  }
}

/**
 * Takes the links one after another and checks files, wishes and session before each, since they
 * may change while the one before downloads.
 */
async function fetchMissing(session: SessionRow, line: ImportLine): Promise<void> {
  const { fetching } = memoOf(session.id);
  fetching.add(line.index);
  try {
    for (const [place, link] of line.fileLinks.entries()) {
      const held = stagedFiles(session.id, line.index);
      if (held.some(({ origin, why }) => origin === 'link' && why === link)) continue;
      if (!wantedLinks(line, lineRows(session.id).get(line.index)).includes(link)) continue;
      if (!isStillOpen(session)) return;
      await fetchLink(session, line, link, place);
    }
  } finally {
    // Cleared in a failure too, or the line would count as being fetched for good.
    fetching.delete(line.index);
  }
}

/** Fetches what the line lacks. A fetch under way is waited for, not started again. It never fails its caller. */
export function fetchFilesOf(session: SessionRow, line: ImportLine): Promise<void> {
  return flights().run(`${session.id} ${line.index}`, () => fetchMissing(session, line));
}

/** The line's files, once those it links to are here. */
export async function fetchLineFiles(sessionId: string, lineIndex: number): Promise<StagedFile[]> {
  const session = openSession(sessionId);
  const line = lineAt(session, lineIndex);
  if (!line) return [];
  if (!memoOf(session.id).fetching.has(line.index)) await fetchFilesOf(session, line);
  return stagedFiles(session.id, line.index);
}
