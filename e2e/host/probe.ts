import { Hono } from 'hono';
import { startSandbox } from '#sandbox/sandbox';
import { test as base } from '#testing/window';
import { bundleForThisRun } from '../../scripts/lib/bundle';
import type { Probe } from './probe-core';

export const SITE = 'https://bank.test';

function siteRoutes(): Hono {
  const links = `<a href="/login">Sign in</a> <a href="/consent">Allow</a> <a href="/second" target="_blank" rel="opener">More</a>`;
  return new Hono()
    .get('/login', (c) =>
      c.body(null, 302, { location: '/cookies', 'set-cookie': 'COToken=plain-secret; Secure; HttpOnly; Max-Age=600' }),
    )
    .get('/consent', (c) => c.redirect('/done?code=42'))
    .get('/cookies', (c) => c.html(c.req.header('cookie') ?? 'none'))
    .get('*', (c) => c.html(links));
}

let build: Promise<string> | undefined;

/** The real host under the probe's core and page, with a small site to visit. */
export const test = base.extend<{ probe: Probe }>({
  // biome-ignore lint/correctness/noEmptyPattern: Playwright reads what a fixture needs from this pattern.
  async build({}, use) {
    const page = 'e2e/host/probe-page.ts';
    build ??= bundleForThisRun({ core: 'e2e/host/probe-core.ts', pages: { shell: page, second: page } });
    await use(await build);
  },
  // biome-ignore lint/correctness/noEmptyPattern: as above.
  async sandbox({}, use) {
    const sandbox = await startSandbox({
      extra: { site: { hosts: ['bank.test'], routes: siteRoutes(), handle: null } },
    });
    await use(sandbox);
    await sandbox.stop();
  },
  probe: ({ app }, use) => use(app.operations<Probe>()),
});
