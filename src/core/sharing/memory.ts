/** What the engine remembers for one run of the core. What lasts is in `sync_cursor` and `sync_state`. */
import { perRun } from '#core/base/lifecycle';
import type { CompanyHead } from '#core/sync/transport';

export interface Bringing {
  total: number;
  done: number;
}

interface EngineMemory {
  started: boolean;
  /** The company on screen. */
  prefer: string | null;
  pulling: Promise<void> | null;
  pushing: Promise<void> | null;
  /** The reason of one more pull, asked for while one ran. */
  pullAgain: string | null;
  /** How many people wait until the logs are read to their end and have what they wrote, as for a payment. */
  peopleWaiting: number;

  failures: number;
  lastFailAt: number;
  lastError: string | null;
  needsSignIn: boolean;
  /** When the service last answered well. */
  answeredAt: number | null;

  /** Of the last good heads answer. */
  etag: string | null;
  lastHeads: Record<string, CompanyHead>;
  headsRefusedUntil: number;
  /** The service refused our entries because it knows newer types. */
  registryRefused: boolean;

  bringing: Bringing | null;
  /** The companies that `bringing` counts and that are not read to their end yet. */
  beingBrought: Set<string>;
  historyAsked: Set<string>;
  historyWaiting: Set<string>;
  /** When each company was last sound at the end of a pull of this run, by the steady clock. */
  pulledAt: Map<string, number>;
}

export const memory = perRun<EngineMemory>(() => ({
  started: false,
  prefer: null,
  pulling: null,
  pushing: null,
  pullAgain: null,
  peopleWaiting: 0,
  failures: 0,
  lastFailAt: 0,
  lastError: null,
  needsSignIn: false,
  answeredAt: null,
  etag: null,
  lastHeads: {},
  headsRefusedUntil: 0,
  registryRefused: false,
  bringing: null,
  beingBrought: new Set(),
  historyAsked: new Set(),
  historyWaiting: new Set(),
  pulledAt: new Map(),
}));
