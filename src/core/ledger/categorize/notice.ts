import { emit } from '#bridge/events';
import { defer } from '#core/base/background';
import { scheduleComplianceRecompute } from '#core/documents/compliance';
import { markDirtyLazy } from '#core/sharing/changed';

/** Tells the pages, and whatever depends on categories, that some of the managed client's have changed. */
export function broadcast(mcId: number): void {
  emit('bankCategorized', mcId);
  markDirtyLazy(mcId, 'categories');
  defer('[categorize] documentation status', () => scheduleComplianceRecompute(mcId));
}
