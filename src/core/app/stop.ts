/** How the core goes down. It lies apart from the start-up, which may be the very thing that could not be loaded. */
import { abandonBackground } from '#core/base/background';
import { endRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { closeDb } from '#core/store/db';
import { cancelAllTimers } from '#shared/clock';

/** Ends the timers, forgets the run's state and closes the database. The core can then be started again. */
export function stopCore(): void {
  cancelAllTimers();
  abandonBackground();
  endRun((error) => log.warn('[app] a step of stopping failed', error));
  closeDb();
}
