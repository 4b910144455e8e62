/** A longer press drags, selects or scrolls. Its release may never be heard of. */
const LONGEST_CLICK_MS = 1000;

/**
 * What the core sends often draws a screen anew. Between press and release, of the mouse or the space bar, that would take the
 * control away, and with it the click, so it waits until the click has landed.
 */
export function betweenPresses(deliver: (message: string) => void): (message: string) => void {
  const waiting: string[] = [];
  let press: ReturnType<typeof setTimeout> | undefined;

  function end(): void {
    clearTimeout(press);
    press = undefined;
    for (const message of waiting.splice(0)) deliver(message);
  }

  const wait = (ms: number) => {
    clearTimeout(press);
    press = setTimeout(end, ms);
  };
  const begin = () => wait(LONGEST_CLICK_MS);
  // The click follows at once, before any timer.
  const release = () => press && wait(0);
  addEventListener('pointerdown', begin, { capture: true });
  for (const type of ['pointerup', 'pointercancel']) addEventListener(type, release, { capture: true });
  addEventListener('keydown', ({ key, repeat }) => key === ' ' && !repeat && begin(), { capture: true });
  addEventListener('keyup', ({ key }) => key === ' ' && release(), { capture: true });

  return (message) => {
    if (press) waiting.push(message);
    else deliver(message);
  };
}
