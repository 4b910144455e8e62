import { until } from '../lifetime';
import { isModalOpen } from '.';

/** Runs an action once, when sheets have been open and the last of them has closed. Never once the signal has fired. */
export function afterSheets(signal: AbortSignal, action: () => unknown): void {
  let seen = isModalOpen();
  const watcher = new MutationObserver(() => {
    if (isModalOpen()) {
      seen = true;
    } else if (seen) {
      watcher.disconnect();
      action();
    }
  });
  watcher.observe(document.body, { childList: true });
  until(signal, () => watcher.disconnect());
}
