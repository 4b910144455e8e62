/*
 * Gives a company's vault progress and, when its screen opens, tells the vault's downloads, its
 * pass and the sync engine in turn, with each id coerced by `Number`.
 */
import type { Operations, Sender } from '#bridge/operations';
import { setPreferred } from '#core/sync/engine/preferred';
import { vaultLookFirst } from '../pass';
import { vaultFocus } from './downloads';
import { vaultProgressOf } from './state/progress';

export const vaultOperations = {
  vaultProgress: (_sender: Sender, id: number) => vaultProgressOf(Number(id)),

  /** A company's screen has opened. */
  vaultFocus(_sender: Sender, id: number) {
    vaultFocus(Number(id));
    vaultLookFirst(Number(id));
    setPreferred(Number(id));
  },
} satisfies Operations;
