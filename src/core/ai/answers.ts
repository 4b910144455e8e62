/** The JSON object that a model was asked for. */
import { type JsonRecord, record } from '#shared/values';

/** Parses the text from its first "{" to its last "}". Null without such a span; a span that is no JSON throws. */
export function objectIn(answer: string): JsonRecord | null {
  const start = answer.indexOf('{');
  const end = answer.lastIndexOf('}');
  return start < 0 || end < start ? null : record(JSON.parse(answer.slice(start, end + 1)));
}

/** `objectIn` what the model has fenced, if anything. */
export function fencedObjectIn(answer: string): JsonRecord | null {
  return objectIn(/```(?:json)?([\s\S]*?)```/.exec(answer)?.[1] ?? answer);
}

/** `fencedObjectIn` an answer that is worth nothing without one: then throws `withoutOne`. */
export function neededObjectIn(answer: string, withoutOne: string): JsonRecord {
  const found = fencedObjectIn(answer);
  if (!found) throw new Error(withoutOne);
  return found;
}
