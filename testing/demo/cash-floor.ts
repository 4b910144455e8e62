import { setAureliasFloor } from '#sandbox/demo/funding';
import type { Visit } from './visit';

const STEP_MINOR = 1_000_000;
const WEEKS = 5;

/** Whatever the season has left in Aurelia's account, her balance falls below the floor within five weeks. */
export async function raiseTheFloor({ bridge, sandbox, mcIdOf }: Visit): Promise<void> {
  await bridge.syncLogNow(null);
  const { answer, error } = await bridge.cash(mcIdOf('aurelia'));
  if (!answer) throw new Error(`Aurelia has no cash forecast: ${error}`);
  if (answer.first_below !== null && answer.first_below <= WEEKS) return;
  const lowest = Math.min(...answer.periods.slice(0, WEEKS).map(({ balance_minor }) => balance_minor));
  setAureliasFloor(sandbox, (Math.floor(lowest / STEP_MINOR) + 1) * STEP_MINOR);
}
