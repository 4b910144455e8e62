/** The person signs in on the bank's own page. We never see the password: we only wait for the session cookie. */
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { get } from '#core/store/managed-clients';
import type { Cookie, HostWindow } from '#host/host';
import { after } from '#shared/clock';
import { TOKEN_COOKIE } from './portal/token';

/** Lets the page set the cookies that follow the token. */
const SETTLE_MS = 200;

export type LoginWindowResult = { ok: true } | { ok: false; reason: 'unknown-client' | 'window-closed' };

const WINDOW_CLOSED: LoginWindowResult = { ok: false, reason: 'window-closed' };

const openWindows = perRun(() => new Map<number, HostWindow>());

function isSessionCookie(cookie: Cookie, bankHost: string): boolean {
  if (cookie.name !== TOKEN_COOKIE) return false;
  const domain = cookie.domain.replace(/^\./, '');
  return !bankHost || bankHost === domain || bankHost.endsWith(`.${domain}`) || domain.endsWith(`.${bankHost}`);
}

/** While the managed client's window is open, a second call only brings it to the front. */
export async function openBankLogin(mcId: number): Promise<LoginWindowResult> {
  const client = get(mcId);
  if (!client) return { ok: false, reason: 'unknown-client' };
  const windows = openWindows();
  if (windows.has(mcId)) {
    windows.get(mcId)?.focus();
    return WINDOW_CLOSED;
  }

  const window = host().windows.openPopup({
    title: `${client.label} — Bank login`,
    size: { width: 520, height: 800 },
    minSize: { width: 380, height: 560 },
    url: client.bank_url,
    partition: client.bank_partition,
  });
  windows.set(mcId, window);

  const { promise: finished, resolve: finish } = Promise.withResolvers<LoginWindowResult>();
  const bankHost = URL.parse(client.bank_url)?.hostname ?? '';
  let isSignedIn = false;
  const stopWatching = host()
    .partition(client.bank_partition)
    .onCookieChanged((cookie, removed) => {
      if (removed || !isSessionCookie(cookie, bankHost)) return;
      isSignedIn = true;
      after(SETTLE_MS, () => finish({ ok: true }));
    });
  void window.closed.then(() => finish(isSignedIn ? { ok: true } : WINDOW_CLOSED));
  window.loaded.catch(() => finish(WINDOW_CLOSED));

  const result = await finished;
  stopWatching();
  windows.delete(mcId);
  if (!window.isClosed()) window.close();
  return result;
}
