import { emit } from '#bridge/events';
import { textSetting } from '#core/store/settings';

export type RestoreProgress = { label: string; at: string } & (
  | { phase: 'restoring' }
  | { phase: 'failed'; reason: string }
  | { phase: 'done'; transactions: number; documents: number; links: number }
);

export function broadcastRestore(mcId: number, state: RestoreProgress): void {
  emit('restoreProgress', mcId, state);
}

/** Present once the first restore is done on this device. Each mode has its own. */
export function restoreMark(mcId: number, asPerson: boolean) {
  return textSetting(asPerson ? `machine_restore_person:${mcId}` : `machine_restore:${mcId}`);
}
