import { emit } from '#bridge/events';
import { defer } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';

const due = perRun(() => new Set<number>());

/** Tells the windows once the running transaction has ended, and once for all the rows that it wrote. */
export function budgetChanged(primaryId: number): void {
  if (due().has(primaryId)) return;
  due().add(primaryId);
  defer('[budget] telling the windows', () => {
    if (due().delete(primaryId)) emit('budgetChanged', primaryId);
  });
}
