/** What the steps of one commit share. */
import { emit } from '#bridge/events';
import { removePath } from '#core/base/files';
import type { ImportLine } from '#shared/import/lines';
import type { CommitResult, ImportProgress, LineDecision, StagedFile } from '#shared/import/sessions';
import { stagedFolder } from '../files/staging';
import type { SessionRow } from '../sessions/session';
import type { LineRow } from '../sessions/tables';

export interface CommitRun {
  session: SessionRow;
  /** The company's managed clients, its primary one among them. */
  scope: number[];
  /** In which the company mostly pays, and so keeps its books. */
  currency: string;
  /** Grows with each step. */
  result: CommitResult;
}

/** A line that writes something, with what it has at the commit. */
export interface DecidedLine {
  line: ImportLine;
  decision: LineDecision;
  files: StagedFile[];
  row: LineRow | undefined;
}

export function announce(
  { session }: Pick<CommitRun, 'session'>,
  phase: ImportProgress['phase'],
  done: number,
  total: number,
  message: string,
): void {
  emit('importProgress', { sessionId: session.id, phase, done, total, message });
}

/** The line is named as the person counts. */
export function lineWords({ index }: ImportLine, words: string): string {
  return `Line ${index + 1}: ${words}`;
}

export function problem({ result }: CommitRun, line: ImportLine, words: string): void {
  result.problems.push(lineWords(line, words));
}

/** Removes the files that waited for the commit, unless some still have to be sent. */
export function emptyStaging(session: SessionRow, { unsent = [] }: CommitResult): void {
  if (unsent.length === 0) removePath(stagedFolder(session));
}
