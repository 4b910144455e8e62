import { perRun } from '#core/base/lifecycle';
import type { Steps } from '#core/base/steps';
import { getOrCreate } from '#shared/collections';
import { dataVersion } from './db';

/** A snapshot is read across pauses in which others work with newer data, and each would undo the other's answer. */
const VERSIONS_KEPT = 3;

interface Known<Answer> {
  answer: Answer;
}

function lastAnswers<Answer>() {
  const kept = perRun(() => new Map<number, Map<number, Known<Answer>>>());
  return {
    at: (mcId: number, version: number) => kept().get(mcId)?.get(version),
    keep(mcId: number, version: number, known: Known<Answer>): Answer {
      const answers = getOrCreate(kept(), mcId, () => new Map());
      // The one that was used last is the last to go.
      answers.delete(version);
      answers.set(version, known);
      const [oldest = version] = answers.keys();
      if (answers.size > VERSIONS_KEPT) answers.delete(oldest);
      return known.answer;
    },
  };
}

/** `work` for a company, done once until any row is written. Callers share the answer, and must not change it. */
export function untilWritten<Answer>(work: (mcId: number) => Answer): (mcId: number) => Answer {
  const { at, keep } = lastAnswers<Answer>();
  return (mcId) => {
    const version = dataVersion();
    return keep(mcId, version, at(mcId, version) ?? { answer: work(mcId) });
  };
}

/** The same for long work, which reads from a snapshot: what was read while others wrote is of no one version, and not kept. */
export function untilWrittenInSteps<Answer>(work: (mcId: number) => Steps<Answer>): (mcId: number) => Steps<Answer> {
  const { at, keep } = lastAnswers<Answer>();
  return function* (mcId) {
    const version = dataVersion();
    const known = at(mcId, version) ?? { answer: yield* work(mcId) };
    return dataVersion() === version ? keep(mcId, version, known) : known.answer;
  };
}
