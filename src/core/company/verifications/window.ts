/** The window in which the provider's own pages run a company check. It goes nowhere else. */
import { background } from '#core/base/background';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import type { HostWindow } from '#host/host';
import { VERIFICATION_DOMAIN } from '#shared/addresses';

/** Kept in memory only. */
const PARTITION = 'didit-verify';
const DONE_PATH = /\/api\/v1\/didit\/done\/?$/;
const PROVIDER_HOST = new RegExp(`^([a-z0-9-]+\\.)*${VERIFICATION_DOMAIN.replaceAll('.', '\\.')}$`);

const slot = perRun<{ open: { window: HostWindow; url: string } | null }>(() => ({ open: null }));

function httpsAddress(url: string): URL | null {
  const address = URL.parse(url);
  return address?.protocol === 'https:' ? address : null;
}

function isVerificationUrl(url: string): boolean {
  return PROVIDER_HOST.test(httpsAddress(url)?.hostname ?? '');
}

function navigationFor(url: string): 'done' | 'didit' | 'blocked' {
  if (DONE_PATH.test(httpsAddress(url)?.pathname ?? '')) return 'done';
  return isVerificationUrl(url) ? 'didit' : 'blocked';
}

function openInBrowser(url: string): 'refuse' {
  if (httpsAddress(url)) background('[verifications] opening a link', () => host().shell.openExternal(url));
  return 'refuse';
}

/** Answers when the window has gone. A second call for the same link only brings it forward, and answers neither. */
export async function openVerification(
  url: string,
  title = 'Company check',
): Promise<{ finished: boolean; closed: boolean }> {
  if (!isVerificationUrl(url)) throw new Error('Not a Didit verification link');
  const held = slot();
  if (held.open?.url === url) {
    held.open.window.focus();
    return { finished: false, closed: false };
  }
  held.open?.window.close();

  let finished = false;
  const window = host().windows.openPopup({
    url,
    title,
    partition: PARTITION,
    size: { width: 520, height: 780 },
    minSize: { width: 400, height: 600 },
    onNewWindow: openInBrowser,
    allowNavigation(target) {
      const navigation = navigationFor(target);
      if (navigation === 'done') {
        finished = true;
        window.close();
      }
      return navigation === 'didit';
    },
  });
  held.open = { window, url };
  // The window itself shows that its page did not load.
  window.loaded.catch(() => {});
  await window.closed;
  if (held.open?.window === window) held.open = null;
  return { finished, closed: !finished };
}
