/*
 * Opens a bank's consent page in a popup and turns whatever ends it into a single promise: a code,
 * a refusal, a closed window or a time-out. Navigations and new windows both pass through
 * `catchRedirect`, which settles the promise when the address is the redirect. The first ending
 * wins, since a settled promise ignores later calls, and the window is closed in every case.
 */
import { host } from '#core/base/host';
import { withTimeout } from '#shared/async';
import { stripTrailingSlashes } from '#shared/text';
import { WebbankError } from '../errors';

const WINDOW_SIZE = { width: 520, height: 760 };
const SMALLEST_SIZE = { width: 400, height: 500 };

interface ConsentOptions {
  url: string;
  redirectUri: string;
  partition: string;
  title: string;
  bankName: string;
  timeoutMs: number;
}

/** The query of an address that is the redirect; null for any other. */
function redirectQuery(address: string, redirectUri: string): URLSearchParams | null {
  // `URL.parse` gives null for text that is not an address, so a malformed one counts as no
  // redirect and does not throw.
  const target = URL.parse(address);
  const redirect = URL.parse(redirectUri);
  if (!target || !redirect || target.host !== redirect.host) return null;
  // The path is compared as a prefix without its trailing slash: a redirect to `/done/` also
  // matches `/done` and `/done/?code=x`.
  return target.pathname.startsWith(stripTrailingSlashes(redirect.pathname)) ? target.searchParams : null;
}

/** Shows a bank's consent page and answers the authorisation code. The redirect is caught before it is sent. */
export async function captureConsentCode(options: ConsentOptions): Promise<string> {
  const { url, redirectUri, partition, title, bankName, timeoutMs } = options;
  const outcome = Promise.withResolvers<string>();

  function catchRedirect(address: string): boolean {
    const query = redirectQuery(address, redirectUri);
    if (!query) return false;
    const code = query.get('code');
    const why = query.get('error') ? ` (${query.get('error')})` : '';
    if (code) outcome.resolve(code);
    else outcome.reject(new WebbankError(`${bankName} did not grant access${why}.`, 403, 'CONSENT_DENIED'));
    return true;
  }

  const window = host().windows.openPopup({
    url,
    partition,
    title,
    size: WINDOW_SIZE,
    minSize: SMALLEST_SIZE,
    // Answering false stops the navigation, so the code in the address does not travel on to the
    // redirect's host.
    allowNavigation: (address) => !catchRedirect(address),
    onNewWindow: (address) => (catchRedirect(address) ? 'refuse' : 'open'),
  });
  window.loaded.catch(outcome.reject);
  void window.closed.then(() =>
    outcome.reject(new WebbankError('Authorisation window closed before access was granted.', 499, 'CONSENT_CLOSED')),
  );

  try {
    return await withTimeout(outcome.promise, timeoutMs, () => {
      throw new WebbankError(`${bankName} authorisation timed out.`, 408, 'CONSENT_TIMEOUT');
    });
  } finally {
    // Closing also sets off the `closed` handler above, but by then the outcome has been decided
    // and its rejection changes nothing.
    window.close();
  }
}
