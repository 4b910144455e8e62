/** What the About corner shows, and the problem report that a person mails from it. */
import { arch, release } from 'node:os';
import { readerState } from '#core/ai-jobs/background-reader';
import { ensureDir } from '#core/base/files';
import { host } from '#core/base/host';
import { loadSession } from '#core/identity/session-store';
import { primaryOf } from '#core/store/companies';
import { dropFolderOf } from '#core/store/drop-folders';
import { syncOverview } from '#core/sync/overview';
import { type CheckOutcome, lastCheckOutcome, updaterState } from '#core/updater';
import { SUPPORT_EMAIL } from '#shared/addresses';
import { appDisplayName } from '#shared/edition';
import { mailtoLink } from '#shared/mailto';

const REPORTED_COMPANIES = 12;
/** Mail programs cut longer links. */
const REPORT_MAX = 1800;
/**
 * A level that is not listed here is worded "not in step" by `companyLines`.
 */
const LEVEL_WORDS: Record<string, string> = { ok: 'up to date', warn: 'needs a look' };

export interface AboutInfo {
  app: string;
  version: string;
  packaged: boolean;
  pendingVersion: string | null;
  lastCheckAt: string | null;
  lastCheckOutcome: CheckOutcome | null;
  minimumVersion: string | null;
  updateRequired: boolean;
}

/** A report is wanted most when something is broken, so a fact that cannot be had is done without. */
function factOr<Fact>(fallback: Fact, read: () => Fact): Fact {
  // Only what `read` throws at once is caught. A promise that rejects later would pass through,
  // which is why `reportLines` gives `companyLines` a `catch` of its own.
  try {
    return read();
  } catch {
    return fallback;
  }
}

export function aboutInfo(): AboutInfo {
  const { version, isPackaged } = host().app;
  // It has the shape of the updater's state, so the spread below fills the same fields either way.
  // The 0 stands for no check and ends up as null, like any other empty time.
  const unknown = { pendingVersion: null, lastCheckAt: 0, minimumVersion: null, updateRequired: false };
  const { lastCheckAt, ...updates } = factOr(unknown, updaterState);
  // The outcome of the last check is read apart from the updater's state: if one of the two
  // throws, the other is still shown.
  return {
    app: appDisplayName(),
    version,
    packaged: isPackaged,
    ...updates,
    lastCheckAt: lastCheckAt ? new Date(lastCheckAt).toISOString() : null,
    lastCheckOutcome: factOr(null, lastCheckOutcome),
  };
}

function systemLine(): string {
  const { version, platform } = host().app;
  // On a Mac the kernel's release is not the version of macOS, so it is named as what it is.
  const system = platform === 'darwin' ? `macOS (Darwin ${release()})` : `${platform} ${release()}`;
  return `${appDisplayName()} ${version} · ${system} · ${arch()}`;
}

function signInLine(): string {
  const session = loadSession();
  if (!session) return 'Not signed in';
  // Only the ends of the uid go into the mail: one that starts with 2222 and ends with 00aa
  // becomes "2222…00AA". With an empty uid the whole part is left out, its separator too.
  const uid = session.person.uid.toUpperCase();
  return `Signed in · session ${session.state}${uid && ` · Tolvik ID ${uid.slice(0, 4)}…${uid.slice(-4)}`}`;
}

async function companyLines(): Promise<string[]> {
  const { companies } = await syncOverview();
  const lines = companies
    .slice(0, REPORTED_COMPANIES)
    .map(
      ({ label, level, reason }) => `· ${label} — ${LEVEL_WORDS[level] ?? 'not in step'}${reason ? `: ${reason}` : ''}`,
    );
  return [`Companies on this Mac: ${lines.length}`, ...lines];
}

function readingLines(): string[] {
  const { setUp, readThisMonth, remaining, note } = readerState();
  const counts = `${readThisMonth} read this month · ${remaining} waiting`;
  return [`Reading documents: ${setUp ? 'set up' : 'not set up'} · ${counts}${note ? ` · ${note}` : ''}`];
}

export async function reportLines(): Promise<string[]> {
  // When the overview fails, the heading with the count goes as well, so the report does not claim
  // that there are no companies.
  const companies = await companyLines().catch(() => []);
  return [systemLine(), factOr('Sign-in: unknown', signInLine), ...companies, ...factOr([], readingLines)];
}

export async function reportMailto(): Promise<{ mailto: string }> {
  // The empty lines at the top are for the person to write in. The cut takes from the end, so a
  // long report loses its reading and company lines before the line on the system. It may fall
  // inside a character, which `mailtoLink` has to bear.
  const body = ['What happened:', '', '', '— This Mac —', ...(await reportLines())].join('\n').slice(0, REPORT_MAX);
  return { mailto: mailtoLink(SUPPORT_EMAIL, `${appDisplayName()} ${host().app.version} — a report`, body) };
}

export async function revealInbox(mcId: number): Promise<void> {
  // The folder is made first if it is missing, so that the shell has something to open.
  await host().shell.openPath(ensureDir(dropFolderOf(primaryOf(mcId))));
}
