/*
 * Callers get one company's answer from memory while it is fresh, else from a call already under
 * way, else from a new one. Failures become answers too, so a caller never has to catch a rejected
 * call.
 */
import { now } from '#shared/clock';
import { errorText } from '#shared/errors';

interface NoAnswer {
  ok: false;
  error: string;
  code: null;
}

/** Keeps each company's answer to a list call for a while, a refusal for less long. */
export function createListCache<Answer extends { ok: boolean }>({ okMs = 60_000, failMs = 15_000, clock = now } = {}) {
  type Call = (action: 'list', company: number) => Promise<Answer>;
  const kept = new Map<number, { answer: Answer | NoAnswer; at: number }>();
  const running = new Map<number, Promise<Answer | NoAnswer>>();

  function fresh(company: number): Answer | NoAnswer | undefined {
    const entry = kept.get(company);
    return entry && clock() - entry.at < (entry.answer.ok ? okMs : failMs) ? entry.answer : undefined;
  }

  function ask(company: number, call: Call): Promise<Answer | NoAnswer> {
    // Promise.try turns a synchronous throw into a rejection, so the catch below covers both.
    const flight = Promise.try(call, 'list', company)
      .catch((error): NoAnswer => ({ ok: false, error: errorText(error) || 'No answer', code: null }))
      .then((answer) => {
        kept.set(company, { answer, at: clock() });
        // A forced call may have replaced this flight meanwhile, and its entry must stay.
        if (running.get(company) === flight) running.delete(company);
        return answer;
      });
    running.set(company, flight);
    return flight;
  }

  return {
    async get(company: number, call: Call, force = false): Promise<Answer | NoAnswer> {
      return (force ? undefined : (fresh(company) ?? running.get(company))) ?? ask(company, call);
    },
    // Ignores age, so an expired answer still shows.
    peek: (company: number): Answer | NoAnswer | undefined => kept.get(company)?.answer,
  };
}
