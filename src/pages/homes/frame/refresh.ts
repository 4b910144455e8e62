/** Brings every company up to date, and says how fresh they are. */
import { RotateCw } from 'lucide';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { isShortcut } from '#pages/kit/keys';
import { until } from '#pages/kit/lifetime';
import { isModalOpen } from '#pages/kit/sheets';
import { updatedWords } from '#pages/sync/time-words';
import { SERVICE_NAME } from '#shared/addresses';
import { now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { plural } from '#shared/text';

const REFRESHING = 'Refreshing…';
/** How long after a press its failure is told, also by a home that was drawn since. */
const TOLD_MS = 2 * MINUTE_MS;
let pressedAt = -Infinity;

/** The words and the button for a home's header. `reload` draws the home again, with a new button. */
export function refreshEverything(signal: AbortSignal, reload: () => unknown): HTMLElement[] {
  let pressed = false;
  let isFollowing = false;
  const words = el('span', { class: 'rh-meta hb-upd', 'aria-live': 'polite' });
  const control = button('Refresh everything', {
    icon: RotateCw,
    title: `Bring every company up to date from ${SERVICE_NAME} — a bank too, if it is already signed in (⌘R)`,
    onClick: () => void refresh(),
    attributes: { class: 'rh-btn glass' },
  });
  const show = (text: string, isRunning: boolean) => {
    words.textContent = text;
    control.disabled = isRunning;
  };

  async function refresh(): Promise<void> {
    pressed = true;
    pressedAt = now();
    show(REFRESHING, true);
    const answer = await bridge.companyRefresh(null).catch(() => null);
    if (signal.aborted) return;
    if (answer?.ok) await reload();
    // While somebody is writing in the home, it stands as it was.
    show(answer?.ok ? '' : failureWords(answer), false);
  }

  /** Follows a refresh that was started before this home was drawn. One started here has words of its own. */
  async function readStatus(): Promise<void> {
    const status = await bridge.companyRefreshStatus(null).catch(() => null);
    if (!status || signal.aborted || pressed) return;
    const { running, at, ok } = status;
    // What the home shows was read before it ended.
    if (isFollowing && !running && control.isConnected) return void reload();
    isFollowing = running;
    const hasJustFailed = ok === false && now() - pressedAt < TOLD_MS;
    const idle = hasJustFailed ? failureWords(status) : at ? updatedWords(at, now()) : '';
    show(running ? REFRESHING : idle, running);
  }
  void readStatus();
  document.addEventListener(
    'keydown',
    (event) => {
      if (!isShortcut(event, 'r') || !control.isConnected || isModalOpen()) return;
      event.preventDefault();
      control.click();
    },
    { signal },
  );
  until(
    signal,
    bridge.onCompanyRefreshChanged(() => void readStatus()),
  );
  return [words, control];
}

function failureWords(answer: { failedFiles: number; needsSignIn: boolean } | null): string {
  if (answer?.needsSignIn) return 'Sign in again to sync';
  const { failedFiles = 0 } = answer ?? {};
  return failedFiles > 0
    ? `${plural(failedFiles, 'file')} could not be fetched`
    : `${SERVICE_NAME} did not answer in full`;
}
