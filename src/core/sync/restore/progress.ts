/*
 * Names the three phases of a restore, and emits each state together with the `mcId` it belongs
 * to.
 */
import { emit } from '#bridge/events';

export type RestoreProgress = { label: string; at: string } & (
  | { phase: 'restoring' }
  | { phase: 'failed'; reason: string }
  | { phase: 'done'; transactions: number; documents: number; links: number }
);

export function broadcastRestore(mcId: number, state: RestoreProgress): void {
  emit('restoreProgress', mcId, state);
}
