import { perRun } from '#core/base/lifecycle';
import { dataVersion } from './db';

/** `work` for a company, done once until any row is written. Callers share the answer, and must not change it. */
export function untilWritten<Answer>(work: (mcId: number) => Answer): (mcId: number) => Answer {
  const kept = perRun(() => new Map<number, { version: number; answer: Answer }>());
  return (mcId) => {
    const version = dataVersion();
    const known = kept().get(mcId);
    if (known?.version === version) return known.answer;
    const answer = work(mcId);
    kept().set(mcId, { version, answer });
    return answer;
  };
}
