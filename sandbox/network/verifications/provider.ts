/** The provider's own page. Two buttons stand in for the papers and the selfie. */
import { Hono } from 'hono';
import { html } from 'hono/html';
import type { StandIn } from '#sandbox/frame/stand-in';
import { MAKER_SITE_URL, NETWORK_API_URL } from '#shared/addresses';
import { type Check, type Checks, PROVIDER_HOST } from './checks';

/**
 * Serves the page behind a check's link and passes the button pressed on to `Checks`. A GET shows
 * the form and a POST to the same address decides the check, then sends the browser on to the
 * network's closing page.
 */
function pageOf({ kind }: Check) {
  const title = kind === 'kyb' ? 'Company check' : 'Identity check';
  return html`<!doctype html><title>${title}</title><link rel="icon" href="data:,">
    <body style="font: 16px system-ui; margin: 48px">
      <h1>${title}</h1>
      <p>This is the sandbox. Choose how the check ends.</p>
      <form method="post">
        <button name="state" value="approved">Approve</button>
        <button name="state" value="declined">Decline</button>
      </form>
      <p><a href="${MAKER_SITE_URL}">Back to Tolvik</a></p>
    </body>`;
}

export function verificationProviderStandIn(checks: Checks): StandIn<null> {
  const routes = new Hono().on(['GET', 'POST'], '/session/:token', async (c) => {
    // Calling `all` first expires old links, and a settled check has no url, so used and outdated
    // links both end in the 410.
    const check = checks.all().find(({ record }) => record.url?.endsWith(c.req.path));
    if (!check) return c.text('This link has been used, or has run out.', 410);
    if (c.req.method === 'GET') return c.html(pageOf(check));
    const { state } = await c.req.parseBody();
    // Anything but an exact `approved` declines, a missing field included.
    checks.decide(check, state === 'approved' ? state : 'declined');
    // With a 303 the browser follows by GET, so the form is not posted again.
    return c.redirect(`${NETWORK_API_URL}/didit/done`, 303);
  });
  return { hosts: [PROVIDER_HOST], routes, handle: null };
}
