// Every surface, sheet, drawer and popover has a signal that fires when it ends. What is started
// with that signal stops by itself; DOM listeners take it as `addEventListener(type, fn, { signal })`.

/** Ends subscriptions with their owner: `until(surface.signal, onRoute(paint), onSeats(paint))`. */
export function until(signal: AbortSignal, ...stops: (() => void)[]): void {
  for (const stop of stops) {
    if (signal.aborted) stop();
    else signal.addEventListener('abort', () => stop(), { once: true });
  }
}

/** For what is to be read again when the person comes back to the window, or this Mac to the network. */
export function onReturn(signal: AbortSignal, action: () => void): void {
  for (const type of ['focus', 'online']) window.addEventListener(type, action, { signal });
}

export function repeat(signal: AbortSignal, ms: number, action: () => void): void {
  const timer = setInterval(action, ms);
  until(signal, () => clearInterval(timer));
}

export function delay(signal: AbortSignal, ms: number, action: () => void): void {
  debounced(signal, ms, action)();
}

/** Runs the action once calls have paused for `ms`, with the arguments of the last call. */
export function debounced<Args extends unknown[]>(
  signal: AbortSignal,
  ms: number,
  action: (...args: Args) => void,
): (...args: Args) => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  until(signal, () => clearTimeout(timer));
  return (...args) => {
    clearTimeout(timer);
    if (!signal.aborted) timer = setTimeout(() => action(...args), ms);
  };
}

/**
 * Folds a burst of reloads into at most two: the one running, and one after it that sees every
 * change made meanwhile. Each call answers when a run that began after it has ended.
 */
export function coalesced(reload: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | null = null;
  let queued: Promise<void> | null = null;
  const start = () => {
    queued = null;
    running = reload().finally(() => {
      running = null;
    });
    return running;
  };
  return () => {
    if (running) queued ??= running.then(start, start);
    return queued ?? start();
  };
}
