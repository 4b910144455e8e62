/** After a repair the company's vault, which its other devices read, is written again. */

import { backgroundAfter } from '#core/base/background';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import { primaryOf } from '#core/store/companies';
import { nowIso } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { plural } from '#shared/text';
import { isMarked, markedClients, marker } from './markers';

/** Long enough for the network sync to have started. */
const WAIT_MS = 30 * SECOND_MS;

/** Also those that an earlier launch marked and did not get to. */
function pendingCompanies(): number[] {
  return markedClients('freshVault').filter((primaryId) => {
    const mark = marker('freshVault', primaryId).get();
    return mark !== null && !mark.done;
  });
}

function askForVaults(): void {
  let asked = 0;
  for (const primaryId of pendingCompanies()) {
    try {
      signals().dataChanged(primaryId, 'repaired');
      const mark = marker('freshVault', primaryId);
      mark.set({ ...mark.get(), done: nowIso() });
      asked += 1;
    } catch (error) {
      log.warn(`[txn-repair] mc=${primaryId}: the readers’ copy not marked — ${errorText(error, 160)}`);
    }
  }
  if (asked === 0) return;
  log.info(
    `[txn-repair] the readers’ copy is built again for ${plural(asked, 'repaired company', 'repaired companies')}`,
  );
}

function markCompanies(mcIds: readonly number[], why: string): void {
  for (const primaryId of mcIds.map(primaryOf)) {
    if (!isMarked('freshVault', primaryId)) marker('freshVault', primaryId).set({ at: nowIso(), why, done: null });
  }
}

/** Takes the managed clients whose wallet lists, and those whose rows, were repaired. */
export function markVaultsFresh(walletsRepaired: readonly number[], rowsRepaired: readonly number[]): void {
  try {
    markCompanies(walletsRepaired, 'account and card lists');
    markCompanies(rowsRepaired, 'bank rows');
    if (pendingCompanies().length > 0) backgroundAfter(WAIT_MS, '[txn-repair] the readers’ copy', askForVaults);
  } catch (error) {
    log.warn(`[txn-repair] the readers’ copy not marked — ${errorText(error, 160)}`);
  }
}
