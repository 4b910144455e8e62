/*
 * Turns the loosely typed arguments of a window's calls into clean ids and texts, then hands them
 * to the functions that add banks, move logins and answer the iPhone's asks.
 */
import type { Operations, Sender } from '#bridge/operations';
import { idOf, idOrNull, text } from '#shared/values';
import { addBankFirst, discardPending } from './add-first';
import { moveOffer, moveToNetwork } from './move-login';
import { declineBankAccess, sendBankAccess, watchBankAccess } from './watcher';

/** Adding a bank before its company is known, and passing a bank's access on. */
export const bankAccessOperations = {
  bankAddFirst: (_sender: Sender, kind: string, from?: number | null) => addBankFirst(text(kind), idOrNull(from)),
  bankAddDiscard: (_sender: Sender, id: number) => discardPending(idOf(id)),
  bankCredsMoveOffer: (_sender: Sender, id: number) => moveOffer(idOf(id)),
  bankCredsMove: (_sender: Sender, id: number) => moveToNetwork(idOf(id)),
  // The one operation that needs its sender, since watching is counted by window. Anything but a
  // literal true counts as closing.
  bankAccessWatch: (sender: Sender, on: boolean) => watchBankAccess(sender, on === true),
  bankAccessSend: (_sender: Sender, grantId: string) => sendBankAccess(text(grantId)),
  bankAccessDecline: (_sender: Sender, grantId: string) => declineBankAccess(text(grantId)),
} satisfies Operations;
