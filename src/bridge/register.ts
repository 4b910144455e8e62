/**
 * The core's end of the bridge: it finds the handler for each call and sends back its answer.
 */
import { bankErrorText, WebbankError } from '#core/bank/errors';
import { background } from '#core/base/background';
import { host } from '#core/base/host';
import { inThisRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { awaited, promptly } from '#core/base/steps';
import { onFeaturesChanged } from '#core/identity/features';
import { DAMAGED, isDamage, tellOfDamage } from '#core/store/damage';
import type { BridgeEnd } from '#host/host';
import { nextTurn } from '#shared/async';
import { errorText } from '#shared/errors';
import { operationChannel } from './channels';
import { emit } from './events';
import { packAhead } from './long-lists';
import { type Operations, operationTables, type Sender } from './operations';
import { argumentsShown } from './shown-to';
import { decodePageMessage, encode, encodeGreeting, type PageMessage } from './wire';

/** In characters. */
const LONG_ANSWER = 500_000;

/** Called once, at start-up, before any window opens. */
export function registerIpc(): void {
  host().windows.connectBridge(createBridgeEnd(operationTables()));
  onFeaturesChanged((switches) => emit('featuresChanged', switches));
}

export function createBridgeEnd(tables: readonly Operations[]): BridgeEnd {
  const operations = tables.flatMap((table) => Object.entries(table));
  const handlers = new Map<string, { name: string; handler: Operations[string] }>();
  for (const [name, handler] of operations) {
    if (handlers.has(operationChannel(name))) throw new Error(`The operation ${name} is registered twice.`);
    handlers.set(operationChannel(name), { name, handler });
  }

  function run(sender: Sender, { channel, args }: PageMessage): unknown {
    const operation = handlers.get(channel);
    if (!operation) throw new Error(`This version of the app cannot answer "${channel}".`);
    return Reflect.apply(operation.handler, undefined, [sender, ...argumentsShown(operation.name, args)]);
  }

  /** Ends with the turn of the message that was taken last. */
  let turn: Promise<void> | null = null;
  /** A page asks for much at once. The first goes at once, and all in one turn of the event loop would be one long pause. */
  async function runInTurn(sender: Sender, message: PageMessage): Promise<unknown> {
    const before = turn;
    const own = (before ?? Promise.resolve()).then(() => inThisRun(nextTurn()));
    turn = own;
    void own.then(() => {
      if (turn === own) turn = null;
    });
    if (before) await before;
    return run(sender, message);
  }

  return {
    greeting: () => encodeGreeting(operations.map(([name]) => name)),
    receive(sender, text, reply) {
      const message = decodePageMessage(text);
      if (!message) return;
      const work = () => runInTurn(sender, message);
      if (message.kind === 'request') void awaited(() => answer(message.id, work)).then(reply);
      else background(`[bridge] ${message.channel}`, work);
    },
  };
}

/** An error crosses as its message alone. So does the failure to copy an answer that is not plain data. */
async function answer(id: number, work: () => unknown): Promise<string> {
  try {
    const value = await work();
    const written = encode({ kind: 'answer', id, value }, await promptly(packAhead(value)));
    // To send it takes the host as long again.
    if (written.length > LONG_ANSWER) await nextTurn();
    return written;
  } catch (error) {
    return encode({ kind: 'failure', id, message: failureWords(error) });
  }
}

function failureWords(error: unknown): string {
  if (error instanceof WebbankError) return bankErrorText(error);
  if (!isDamage(error)) return errorText(error);
  log.error(`[bridge] the database is damaged — ${errorText(error, 200)}`);
  tellOfDamage();
  return DAMAGED;
}
