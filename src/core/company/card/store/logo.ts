/** Logos reach the pages inside the view, since a page fetches nothing. */
import { background } from '#core/base/background';
import { readAtMost } from '#core/base/guarded-fetch';
import { perRun } from '#core/base/lifecycle';
import { refuseWebPage } from '#core/base/stray-page';
import { withAbortAfter } from '#shared/async';
import { LOGO_MAX_BYTES } from '#shared/company/card/records';
import { SECOND_MS } from '#shared/days';
import { fileKind } from '../files/kinds';
import { broadcast } from './rows';

const LOGO_TIMEOUT_MS = 10 * SECOND_MS;

/** Data URLs by address. Null while one loads, and for good when the address gave no picture. */
const logos = perRun(() => new Map<string, string | null>());

async function fetchLogo(url: string, signal: AbortSignal): Promise<string | null> {
  const response = await fetch(url, { signal });
  if (!response.ok || Number(response.headers.get('content-length')) > LOGO_MAX_BYTES) {
    await response.body?.cancel();
    return null;
  }
  const bytes = await readAtMost(LOGO_MAX_BYTES, response.body);
  refuseWebPage(response, bytes);
  const kind = fileKind(bytes);
  return kind === 'png' || kind === 'jpeg' ? `data:image/${kind};base64,${bytes.toString('base64')}` : null;
}

async function loadLogo(url: string, primary: number): Promise<void> {
  const cache = logos();
  cache.set(url, null);
  try {
    cache.set(url, await withAbortAfter(LOGO_TIMEOUT_MS, (signal) => fetchLogo(url, signal)));
  } catch {
    // The next view asks again.
    cache.delete(url);
  }
  if (cache.get(url)) broadcast(primary);
}

/** Null until it has loaded; the windows are then told. */
export function logoData(url: string | null, primary: number): string | null {
  if (!url || !/^https:\/\//i.test(url)) return null;
  if (!logos().has(url)) background('[company-card] loading the logo', () => loadLogo(url, primary));
  return logos().get(url) ?? null;
}
