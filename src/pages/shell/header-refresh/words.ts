/*
 * Chooses the line, the button's name and the tone of the refresh control from the last status,
 * the time of the press and the present time. An outcome is told only for two minutes after a
 * press, and otherwise the age of the data. Nothing is kept here, so the words grow old only when
 * the caller asks again.
 */
import type { CompanyRefreshState } from '#core/sync/refresh/company';
import { updatedWords } from '#pages/sync/time-words';
import { MINUTE_MS } from '#shared/days';
import { upToDateWords } from '#shared/written-days';
import { formatCount } from '#shared/written-money';

export type RefreshStatus = Omit<CompanyRefreshState, 'managedClientId'>;

interface RefreshWords {
  line: string;
  button: 'Refresh' | 'Retry';
  tone: 'busy' | 'ok' | 'warn' | 'quiet';
}

/** How long after a press its outcome is told. */
const RESULT_MS = 2 * MINUTE_MS;

/**
 * The order decides: a running refresh hides whatever came before it, and a status whose ok is
 * null has no outcome to tell, however recent the press.
 */
export function refreshWords(status: RefreshStatus | null, pressedAt: number | undefined, now: number): RefreshWords {
  if (status?.running) return { line: 'Refreshing…', button: 'Refresh', tone: 'busy' };
  const justPressed = pressedAt !== undefined && now - pressedAt < RESULT_MS;
  if (!justPressed || !status || status.ok === null) {
    return { line: updatedWords(status?.at, now), button: 'Refresh', tone: 'quiet' };
  }
  if (!status.ok) return { line: failureWords(status), button: 'Retry', tone: 'warn' };
  // The rest did come, but the balances and the ledger are as old as before.
  if (status.bank === 'failed') return { line: 'A bank could not be read', button: 'Retry', tone: 'warn' };
  // A missing or unreadable time parses to NaN, which is falsy, so the present moment takes its
  // place.
  return { line: upToDateWords(Date.parse(status.at ?? '') || now), button: 'Refresh', tone: 'ok' };
}

function failureWords({ failedFiles, needsSignIn }: RefreshStatus): string {
  // Comes before the count of files, so a missing sign-in is named even when files failed too.
  if (needsSignIn) return 'Sign in again to sync';
  if (failedFiles === 1) return '1 file could not be fetched';
  if (failedFiles > 1) return `${formatCount(failedFiles)} files could not be fetched`;
  return 'The network service did not answer in full';
}
