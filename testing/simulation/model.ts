/** What the devices have acknowledged, and so what may be found at rest. It knows nothing of logs or revisions. */
import { getOrCreate } from '#shared/collections';
import type { MacName } from './plan';

export interface Write {
  /** Null takes the thing away. */
  value: string | null;
  by: MacName;
}

interface NotedWrite extends Write {
  isAcknowledged: boolean;
  /** Someone wrote over it knowingly, so it must not come back. */
  isReplaced: boolean;
}

/** What people were told about one bill, over all their attempts to pay it. */
export interface Bill {
  wasPaid: boolean;
  /** By the owner, in Wise's own app. */
  wasPaidInWise?: boolean;
  wasCancelled: boolean;
  /** Left out unless the owner was asked. */
  approval?: 'asked' | 'approved' | 'declined';
  /** The keys of the attempts that an answer named. */
  keys: Set<string>;
}

export class Model {
  /** By a fact's name, oldest first. */
  readonly #writes = new Map<string, NotedWrite[]>();
  /** By their payments' reference. */
  readonly bills = new Map<string, Bill>();

  /** It replaces the device's own earlier writes, and the one whose value the device showed. */
  acknowledged(name: string, write: Write, shown?: string): void {
    const writes = this.#writesOf(name);
    for (const earlier of writes) earlier.isReplaced ||= earlier.by === write.by || earlier.value === shown;
    writes.push({ ...write, isAcknowledged: true, isReplaced: false });
  }

  /** The call failed or its device died, so the write may have happened or not. */
  inDoubt(name: string, write: Write): void {
    this.#writesOf(name).push({ ...write, isAcknowledged: false, isReplaced: false });
  }

  wasWritten(name: string, value: string): boolean {
    return this.#writesOf(name).some((write) => write.value === value);
  }

  names(): string[] {
    return [...this.#writes.keys()];
  }

  /** Of writes that were made without knowing of each other, the conflict rules may keep any one. */
  allowed(name: string): Write['value'][] {
    const writes = this.#writesOf(name);
    const standing = writes.filter(({ isReplaced }) => !isReplaced).map(({ value }) => value);
    return writes.some(({ isAcknowledged }) => isAcknowledged) ? standing : [...standing, null];
  }

  bill(reference: string): Bill {
    return getOrCreate(this.bills, reference, () => ({ wasPaid: false, wasCancelled: false, keys: new Set() }));
  }

  #writesOf(name: string): NotedWrite[] {
    return getOrCreate(this.#writes, name, () => []);
  }
}
