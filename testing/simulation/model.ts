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
  /** Its device has been given an older folder since, and knows nothing of it. */
  isForgotten?: true;
  /** That folder has yet to send it, though the others may have it. */
  isSentAnew?: true;
}

/** What people were told about one bill, over all their attempts to pay it. */
export interface Bill {
  wasPaid: boolean;
  /** By the owner, in Wise's own app. */
  wasPaidInWise?: boolean;
  wasCancelled: boolean;
  /** It is a bill of To Pay or a salary, which stays to be paid whatever becomes of a payment. */
  isOwed?: boolean;
  /** It pays a part of a bill, and people go on when they are told of the other parts. */
  isPart?: boolean;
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
  /** The names of the orders that the service has taken or received, and how often people tried to receive each. */
  readonly orders = {
    submitted: new Set<string>(),
    received: new Set<string>(),
    deliveries: new Map<string, number>(),
  };
  /** Sentences for what people did though their role no longer let them. */
  readonly beyondRole: string[] = [];
  haveRolesChanged = false;
  readonly #outOfHand = new Set<string>();

  /**
   * It replaces the device's own earlier writes, and the one whose value the device showed. Two devices can make the same
   * link: whoever then removes the own one need not have heard of the other.
   */
  acknowledged(name: string, write: Write, shown?: string): void {
    const writes = this.#writesOf(name);
    const showsOwn = writes.some(({ by, value, isReplaced }) => by === write.by && value === shown && !isReplaced);
    for (const earlier of writes) {
      const isOwn = earlier.by === write.by;
      const isShown = earlier.value === shown;
      earlier.isReplaced ||= isOwn ? isShown || !earlier.isForgotten : isShown && !showsOwn;
    }
    writes.push({ ...write, isAcknowledged: true, isReplaced: false });
  }

  /** The call failed or its device died, so the write may have happened or not. */
  inDoubt(name: string, write: Write): void {
    this.#writesOf(name).push({ ...write, isAcknowledged: false, isReplaced: false });
  }

  /** The device lost a write before anybody else heard of it. What that had replaced may be back. */
  lost(name: string, by: MacName): void {
    for (const write of this.#writesOf(name)) write.isAcknowledged &&= write.by !== by;
    this.#outOfHand.add(name);
  }

  /** What a device no longer knows of its own writes it can neither replace knowingly nor tell of. */
  forgotten(by: MacName, isForgotten: (name: string, value: string) => boolean): void {
    for (const [name, writes] of this.#writes) {
      for (const write of writes) {
        if (write.by === by && write.value !== null && isForgotten(name, write.value)) write.isForgotten = true;
      }
    }
  }

  /** To the others, what an older folder sends anew is what they have, so it may stand over the device's next write. */
  sentAnew(by: MacName, isUnsent: (value: string) => boolean): void {
    for (const write of [...this.#writes.values()].flat()) {
      if (write.by === by && write.value !== null && isUnsent(write.value)) write.isSentAnew = true;
    }
  }

  /** Who may have been told that this stands, though they have written over it knowingly. */
  sendersAnew(name: string, value: string): MacName[] {
    const writes = this.#writesOf(name).filter((write) => write.isSentAnew && write.value === value);
    return writes.map(({ by }) => by);
  }

  /** The service takes the thing over. It may refuse a change made elsewhere, though that had replaced another. */
  leavesHands(name: string): void {
    this.#outOfHand.add(name);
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
    const mayReturn = this.#outOfHand.has(name);
    const standing = writes.filter(({ isReplaced }) => mayReturn || !isReplaced).map(({ value }) => value);
    return writes.some(({ isAcknowledged }) => isAcknowledged) ? standing : [...standing, null];
  }

  /** What people wrote, was acknowledged and is not there, though nobody wrote over it knowingly. */
  outdone(name: string, standing: string | null): Write[] {
    return this.#writesOf(name).filter(
      (write) => write.isAcknowledged && !write.isReplaced && !write.isForgotten && write.value !== standing,
    );
  }

  bill(reference: string): Bill {
    return getOrCreate(this.bills, reference, () => ({ wasPaid: false, wasCancelled: false, keys: new Set() }));
  }

  #writesOf(name: string): NotedWrite[] {
    return getOrCreate(this.#writes, name, () => []);
  }
}
