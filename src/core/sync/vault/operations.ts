/*
 * Hands calls from the bridge on to vault sync, each with its id passed through `idOf` first. Two
 * return an answer; the third only sets things going.
 */
import type { Operations, Sender } from '#bridge/operations';
import { isYetToArrive } from '#core/sharing/arrival';
import { idOf } from '#shared/values';
import { setPreferred } from '../engine/preferred';
import { vaultLookFirst } from '../pass';
import { vaultFocus } from './downloads';
import { vaultProgressOf } from './progress';

export const vaultOperations = {
  vaultProgress: (_sender: Sender, id: number) => vaultProgressOf(idOf(id)),
  isYetToArrive: (_sender: Sender, id: number) => isYetToArrive(idOf(id)),

  /** A company's screen has opened. */
  vaultFocus(_sender: Sender, id: number) {
    // Calls the imported function, as a method's own name is not in scope inside it.
    vaultFocus(idOf(id));
    vaultLookFirst(idOf(id));
    setPreferred(idOf(id));
  },
} satisfies Operations;
