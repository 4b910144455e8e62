/** The assistant's operations. Its code loads with the first of them. */
import { emitToSender } from '#bridge/events';
import type { Operations, Sender } from '#bridge/operations';
import { mayRead } from '#core/identity/access';
import { idOf, text } from '#shared/values';
import type { AskInput } from './loop';
import type { ChoiceRequest } from './stored-answers';

/**
 * Every step carries the company's id, so the receiver can tell which company's question it
 * belongs to.
 */
function progressTo(sender: Sender, mcId: number): (step: string) => void {
  return (step) => emitToSender(sender, 'askProgress', { mcId, step });
}

export const askOperations = {
  // The import runs on the first call, and later calls get the module already loaded. The input's
  // type is not relied on: `askQuery` takes it as unknown and reads each field itself.
  askQuery: async (sender: Sender, id: number, input: AskInput) =>
    (await import('./loop')).askQuery(idOf(id), input, progressTo(sender, idOf(id))),
  copilotQuery: async (_sender: Sender, id: number, question: string) =>
    (await import('./loop')).copilotQuery(idOf(id), question),
  askWelcome: async (_sender: Sender, id: number) => (await import('./welcome')).askWelcome(idOf(id)),
  askChat: async (_sender: Sender, id: number, chatId: string) =>
    (await import('./stored-answers')).askChat(idOf(id), text(chatId)),
  askChoose: async (_sender: Sender, id: number, choice: ChoiceRequest) =>
    (await import('./stored-answers')).askChoose(idOf(id), choice),
  // The right to read is checked here, before the module is loaded. Without it the result is null,
  // not an error.
  askTxnDetail: async (_sender: Sender, id: number, key: string) =>
    mayRead(idOf(id), 'txn.read') ? (await import('./display')).detailOf(idOf(id), text(key)) : null,
} satisfies Operations;
