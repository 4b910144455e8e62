/**
 * The page's end of the bridge: the one object through which a page reaches the core.
 */
import type { Cancel } from '#shared/clock';
import { appFlavor } from '#shared/edition';
import { eventChannel, LISTENERS, ONE_WAY, operationChannel } from './channels';
import { convertArguments } from './conversions';
import type { CoreEvents, EventName } from './events';
import type { Handlers, OperationsByArgument, Sender } from './operations';
import { type CoreMessage, decodeCoreMessage, decodeGreeting, encode, type PageLink } from './wire';

/** Each handler as a page calls it: without the sender, and always answering a promise. */
export type BridgeOperations = OperationsByArgument & {
  [Name in Exclude<keyof Handlers, keyof OperationsByArgument>]: Handlers[Name] extends (
    sender: Sender,
    ...args: infer Args
  ) => infer Answer
    ? (...args: Args) => Name extends typeof ONE_WAY ? undefined : Promise<Awaited<Answer>>
    : never;
};

type Heard<Listener extends keyof typeof LISTENERS> = (typeof LISTENERS)[Listener][number] & EventName;

/** A listener has a type, and so can be called, once its event is in `CoreEvents`. */
type BridgeListeners = {
  [Listener in keyof typeof LISTENERS as [Heard<Listener>] extends [never] ? never : Listener]: (
    callback: (...values: CoreEvents[Heard<Listener>]) => void,
  ) => Cancel;
};

interface Capabilities {
  /** The edition's flavor. */
  app: string;
  /** What a page may do with a payment's documents: everything, only send one for verification, or only read. */
  docWrite: 'full' | 'outbox' | 'none';
}

interface LocalMembers {
  capabilities: Capabilities;
  /** The path of a dropped or picked file; empty for one that has no place on disk. */
  getPathForFile(file: File): string;
}

export type Bridge = BridgeOperations & BridgeListeners & LocalMembers;

type Callback = (...values: unknown[]) => void;

/** Matches answers to their requests and hands events to their subscribers. */
class Connection {
  readonly #link: PageLink;
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>();
  readonly #subscriptions = new Set<{ channels: string[]; callback: Callback }>();
  #lastId = 0;

  constructor(link: PageLink) {
    this.#link = link;
    link.receive((text) => this.#receive(decodeCoreMessage(text)));
  }

  request(channel: string, args: unknown[]): Promise<unknown> {
    const id = ++this.#lastId;
    const call = Promise.withResolvers<unknown>();
    this.#waiting.set(id, call);
    try {
      this.#link.send(encode({ kind: 'request', id, channel, args }));
    } catch (error) {
      this.#take(id)?.reject(error);
    }
    return call.promise;
  }

  post(channel: string, args: unknown[]): void {
    this.#link.send(encode({ kind: 'one-way', channel, args }));
  }

  subscribe(channels: string[], callback: Callback): Cancel {
    const subscription = { channels, callback };
    this.#subscriptions.add(subscription);
    return () => void this.#subscriptions.delete(subscription);
  }

  #receive(message: CoreMessage): void {
    if (message.kind === 'event') this.#announce(message.channel, message.values);
    else if (message.kind === 'answer') this.#take(message.id)?.resolve(message.value);
    else this.#take(message.id)?.reject(new Error(message.message));
  }

  #take(id: number): PromiseWithResolvers<unknown> | undefined {
    const call = this.#waiting.get(id);
    this.#waiting.delete(id);
    return call;
  }

  /** Each callback has a task of its own, so one that throws is reported and the others still run. */
  #announce(channel: string, values: unknown[]): void {
    for (const subscription of this.#subscriptions) {
      if (!subscription.channels.includes(channel)) continue;
      queueMicrotask(() => {
        if (this.#subscriptions.has(subscription)) subscription.callback(...values);
      });
    }
  }
}

function operationMember(connection: Connection, name: string) {
  const channel = operationChannel(name);
  if (name === ONE_WAY) return (...args: unknown[]) => connection.post(channel, args);
  return (...args: unknown[]) => connection.request(channel, convertArguments(name, args));
}

function listenerMember(connection: Connection, events: readonly string[]) {
  return (callback: Callback) => connection.subscribe(events.map(eventChannel), callback);
}

/** Builds the bridge, once for each page load. It has only the operations that the core serves. */
export function createBridge(link: PageLink): Bridge {
  const connection = new Connection(link);
  const operations = decodeGreeting(link.greeting).map((name) => [name, operationMember(connection, name)]);
  const listeners = Object.entries(LISTENERS).map(([name, events]) => [name, listenerMember(connection, events)]);
  const local: LocalMembers = {
    capabilities: { app: appFlavor(), docWrite: 'full' },
    getPathForFile: (file) => link.pathForFile(file),
  };
  // The members are built from names at run time; their types come from the same tables.
  return { ...Object.fromEntries([...operations, ...listeners]), ...local };
}
