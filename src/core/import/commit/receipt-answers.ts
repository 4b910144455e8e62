/** What the network service says of a receipt that it was sent. */
import { SERVICE_NAME } from '#shared/addresses';
import { isUuid, type JsonRecord, numberOrNull, record, recordOrNull, trimmedOrNull } from '#shared/values';

/** The receipt that the one sent was folded into. */
export interface MergedInto {
  receiptId: string;
  /** Its object in the log. */
  object: string | null;
  expenseId: number | null;
  /** The document of the file that was kept. */
  doc: string | null;
  rule: string | null;
  /** The object of its link to a payment. */
  linkObject: string | null;
  into: string | null;
}

export interface PossibleDuplicate {
  receiptId: string | null;
  object: string | null;
  expenseId: number | null;
  rule: string | null;
}

const WHY: Record<string, string> = {
  number: ' (the same supplier and number, another total)',
  fuzzy: ' (the same amount and day, a similar supplier)',
};

function expenseIdOf({ expense_id }: JsonRecord): number | null {
  const id = Math.trunc(numberOrNull(expense_id) ?? 0);
  return id > 0 ? id : null;
}

/** The id in lower case; null unless it names an object of that kind by a hash. */
function hashedObject(value: unknown, kind: 'doc' | 'rec'): string | null {
  const object = trimmedOrNull(value)?.toLowerCase() ?? '';
  return new RegExp(`^qz:${kind}:[0-9a-f]{64}$`).test(object) ? object : null;
}

export function readMergedInto(answer: unknown): MergedInto | null {
  const merged = record(record(answer).merged_into);
  const receiptId = trimmedOrNull(merged.receipt_id);
  if (!isUuid(receiptId)) return null;
  return {
    receiptId: receiptId.toLowerCase(),
    object: trimmedOrNull(merged.object),
    expenseId: expenseIdOf(merged),
    doc: hashedObject(merged.doc, 'doc'),
    rule: trimmedOrNull(merged.rule),
    linkObject: hashedObject(merged.link_object, 'rec'),
    into: trimmedOrNull(merged.into),
  };
}

export function readPossibleDuplicate(answer: unknown): PossibleDuplicate | null {
  const possible = recordOrNull(record(answer).possible_duplicate_of);
  if (!possible) return null;
  const receiptId = trimmedOrNull(possible.receipt_id);
  const object = trimmedOrNull(possible.object);
  const expenseId = expenseIdOf(possible);
  if (!receiptId && !object && expenseId === null) return null;
  return { receiptId, object, expenseId, rule: trimmedOrNull(possible.rule) };
}

/** The line is counted from 1. */
export function possibleDuplicateWords(line: number, { expenseId, rule }: PossibleDuplicate): string {
  const what = expenseId === null ? `a receipt already on ${SERVICE_NAME}` : `expense #${expenseId}`;
  const why = WHY[rule ?? ''] ?? '';
  return `Line ${line}: possible duplicate of ${what}${why} — kept as its own receipt; look at both`;
}
