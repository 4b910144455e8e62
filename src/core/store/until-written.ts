import { perRun } from '#core/base/lifecycle';
import { getOrCreate } from '#shared/collections';
import { dataVersion } from './db';

/** A snapshot is read across pauses in which others work with newer data, and each would undo the other's answer. */
const VERSIONS_KEPT = 3;

/** `work` for a company, done once until any row is written. Callers share the answer, and must not change it. */
export function untilWritten<Answer>(work: (mcId: number) => Answer): (mcId: number) => Answer {
  const kept = perRun(() => new Map<number, Map<number, { answer: Answer }>>());
  return (mcId) => {
    const version = dataVersion();
    const answers = getOrCreate(kept(), mcId, () => new Map());
    const known = answers.get(version) ?? { answer: work(mcId) };
    // The one that was used last is the last to go.
    answers.delete(version);
    answers.set(version, known);
    const [oldest = version] = answers.keys();
    if (answers.size > VERSIONS_KEPT) answers.delete(oldest);
    return known.answer;
  };
}
