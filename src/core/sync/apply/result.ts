/** What comes of applying one entry, and the words by which the consumers tell the cases apart. */
import type { LogEntry } from '#core/network/entry';
import type { CompanyContext } from '#core/sharing/context';
import { isRecord, type JsonRecord, parseJson } from '#shared/values';

/** `skipped`: read and recorded, but its applier did not run. `failed`: it does not verify, or its applier threw. */
export type Outcome = 'applied' | 'skipped' | 'failed';

export interface ApplyResult extends Pick<LogEntry, 'seq' | 'evt' | 'object' | 'type'> {
  applied: Outcome;
  note: string | null;
}

export type Judgement = Pick<ApplyResult, 'applied' | 'note'>;

/** The consumers receive a batch as a list of these, in the log's order. */
export interface AppliedEntry {
  entry: LogEntry;
  result: ApplyResult;
}

/** An entry's body. Null for a delete, and for a body that is withheld or is not JSON. */
export type EntryState = JsonRecord | null;

/** Writes one entry into this Mac's tables, and may answer a note. When it throws, its writes are undone. */
export type Applier = (ctx: CompanyContext, entry: LogEntry, state: EntryState) => string | null;

/** Begins the note of an applier that wrote nothing. The body is then kept as the object's state. */
export const KEPT = 'kept as state: ';

/** Begins the note of a bank fact that was skipped because this Mac reads that bank itself. */
export const BANK_WINS_SKIP = 'the bank is read on this Mac';

/** Begins the note of a second body that was skipped because its object cannot change. */
export const IMMUTABLE_SKIP = 'immutable';

export function keptAsState(note: string | null | undefined): boolean {
  return note?.startsWith(KEPT) ?? false;
}

export function wasSkippedAs(result: ApplyResult, noteStart: string): boolean {
  return result.applied === 'skipped' && (result.note?.startsWith(noteStart) ?? false);
}

export function stateOf({ body }: Pick<LogEntry, 'body'>): EntryState {
  if (typeof body !== 'string') return null;
  const value = parseJson(body);
  if (value === null && body.trim() !== 'null') return null;
  return isRecord(value) ? value : { value };
}
