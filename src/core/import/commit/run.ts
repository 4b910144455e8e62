/** What the steps of one commit share. */
import { emit } from '#bridge/events';
import type { ImportLine } from '#shared/import/lines';
import type { CommitResult, ImportProgress, LineDecision, StagedFile } from '#shared/import/sessions';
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
export function problem({ result }: CommitRun, { index }: ImportLine, words: string): void {
  result.problems.push(`Line ${index + 1}: ${words}`);
}
