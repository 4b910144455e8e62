/** The state of sharing as one sentence. */
import type { SyncLogStatus } from '#core/sync/status/record';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import { joinPresent } from '#shared/text';
import { COMPANIES, countOf } from './names';
import { bottomLine, type StatusRow } from './rules';
import { bottomStateFromLog } from './state';

interface ShareRun {
  /** How many companies were asked to share, and how many of those calls failed. */
  asked: number;
  failed: number;
  errors: string[];
  /** The engine's status after the run. */
  log: SyncLogStatus | null;
}

export function syncLogWords(status: SyncLogStatus, at = now()): StatusRow {
  return bottomLine(bottomStateFromLog(status), at);
}

/** A time either finishes the sentence or stands beside it. */
export function lineParts({ text, time }: Pick<StatusRow, 'text' | 'time'>): {
  sentence: string;
  aside: string | null;
} {
  return time && /\bat$/.test(text) ? { sentence: `${text} ${time}`, aside: null } : { sentence: text, aside: time };
}

export function lineText(row: Pick<StatusRow, 'text' | 'time'>): string {
  const { sentence, aside } = lineParts(row);
  return joinPresent([sentence, aside]);
}

export function shareOutcome({ asked, failed, errors, log }: ShareRun, at: number): string {
  if (asked === 0) return `No company on this Mac shares with ${SERVICE_NAME}`;
  const shared = `Shared with ${SERVICE_NAME}`;
  const failure = (reason = 'try again in a moment') => {
    const what = failed === asked && failed > 1 ? 'any of the companies' : countOf(Math.max(1, failed), COMPANIES);
    return `Couldn’t share ${what} — ${reason}`;
  };
  if (log?.enabled) {
    const row = syncLogWords(log, at);
    if (row.row !== 'shared') return lineText(row);
    return failed > 0 ? failure() : shared;
  }
  const reason = errors.map((error) => error.trim()).find(Boolean);
  return failed > 0 || reason ? failure(reason) : shared;
}
