interface Listeners<Args extends unknown[]> {
  /** Adds a listener and answers the action that removes it. */
  add(listener: (...args: Args) => void): () => void;
  tell(...args: Args): void;
}

/** The listeners of one piece of page state. One that fails is reported and does not silence the others. */
export function listeners<Args extends unknown[] = []>(): Listeners<Args> {
  const added = new Set<(...args: Args) => void>();
  return {
    add(listener) {
      added.add(listener);
      return () => void added.delete(listener);
    },
    tell(...args) {
      for (const listener of [...added]) {
        if (added.has(listener)) runApart(() => listener(...args));
      }
    },
  };
}

/** Runs one action of a series, reporting its failure instead of passing it on. */
export function runApart(action: () => void): void {
  try {
    action();
  } catch (error) {
    reportError(error);
  }
}
