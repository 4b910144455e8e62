import type { Cancel } from '#shared/clock';
import type { HostEvents } from '../host';
import { Listeners } from '../listeners';

/** How long the browsers get to close. They end with this process anyway. */
const CLOSE_GRACE_MS = 5_000;
const QUIT_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;

/** The host's events, and the way from a wish to quit to the end of the process. */
export class LifeCycle {
  readonly #events: { [Name in keyof HostEvents]: Listeners<HostEvents[Name]> } = {
    'will-quit': new Listeners(),
    'window-all-closed': new Listeners(),
    activate: new Listeners(),
    focus: new Listeners(),
    resume: new Listeners(),
  };
  readonly #closeEverything: () => Promise<unknown>;
  #state: 'running' | 'asking' | 'ending' = 'running';

  constructor(closeEverything: () => Promise<unknown>) {
    this.#closeEverything = closeEverything;
  }

  on<Name extends keyof HostEvents>(name: Name, listener: (...args: HostEvents[Name]) => void): Cancel {
    return this.#events[name].add(listener);
  }

  /** Windows that close because the app is ending are no news. */
  emit<Name extends keyof HostEvents>(name: Name, ...args: HostEvents[Name]): void {
    if (this.#state !== 'ending') this.#events[name].emit(...args);
  }

  quitOnSignals(): void {
    for (const signal of QUIT_SIGNALS) process.on(signal, () => this.quit());
  }

  quit(): void {
    if (this.#state !== 'running') return;
    let heldBack = false;
    this.#state = 'asking';
    this.emit('will-quit', {
      holdBack() {
        heldBack = true;
      },
    });
    if (!heldBack) this.exit(0);
    else if (this.#state === 'asking') this.#state = 'running';
  }

  exit(status: number): void {
    if (this.#state === 'ending') return;
    this.#state = 'ending';
    // Not on the app's clock: the core ends all of that clock's timers as it stops.
    setTimeout(() => process.exit(status), CLOSE_GRACE_MS);
    void this.#closeEverything().finally(() => process.exit(status));
  }
}
