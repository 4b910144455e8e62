import { type JsonRecord, record } from '#shared/values';

/** The object in a model's answer, also when it is fenced or has words around it. */
export function extractJson(answer: string, withoutOne = 'The model returned no JSON'): JsonRecord {
  const bare = answer.replace(/```(json)?/g, '');
  const start = bare.indexOf('{');
  const end = bare.lastIndexOf('}');
  if (start < 0 || end < start) throw new Error(withoutOne);
  return record(JSON.parse(bare.slice(start, end + 1)));
}
