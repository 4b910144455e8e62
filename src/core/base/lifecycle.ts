/** What a run of the core holds in memory ends with that run, so that another can start in the same process. */

/** Nobody who quits waits longer for what is still being sent. */
export const LONGEST_QUIT_MS = 4000;

const resets = new Set<() => void>();

/** Runs the function once when the core stops. Call it when the thing is started, never on import. */
export function onStop(reset: () => void): void {
  resets.add(reset);
}

/**
 * State of one run of the core: caches, calls in flight, "started" marks. It is made on first use and forgotten
 * when the core stops.
 *
 *     const state = perRun(() => ({ lastErrors: new Map<number, string>() }));
 *     state().lastErrors.set(mcId, message);
 */
export function perRun<State>(create: () => State): () => State {
  let held: { state: State } | null = null;
  return () => {
    if (!held) {
      held = { state: create() };
      onStop(() => {
        held = null;
      });
    }
    return held.state;
  };
}

/** Runs what was registered, the latest first. A failure is reported and the rest still runs. */
export function endRun(report: (error: unknown) => void): void {
  while (resets.size > 0) {
    const due = [...resets].reverse();
    resets.clear();
    for (const reset of due) {
      try {
        reset();
      } catch (error) {
        report(error);
      }
    }
  }
}

const thisRun = perRun(() => {
  const run = { ended: false };
  onStop(() => {
    run.ended = true;
  });
  return run;
});

/** Like a sleep, this never wakes once the core has stopped, so that a late answer cannot write into the next run. */
export function inThisRun<Result>(work: Promise<Result>): Promise<Result> {
  const run = thisRun();
  return work.finally(() => (run.ended ? new Promise(() => {}) : undefined));
}

const end = perRun<{ work: Promise<unknown> | null }>(() => ({ work: null }));

/** Each way to end the app waits for this work. It must come to an end by itself. */
export function finishBeforeEnd<Result>(work: Promise<Result>): Promise<Result> {
  end().work = work;
  return work.finally(() => {
    if (end().work === work) end().work = null;
  });
}

export function workBeforeEnd(): Promise<unknown> | null {
  return end().work;
}
