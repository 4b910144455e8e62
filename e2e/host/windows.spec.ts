/*
 * Drives the desktop host end to end and checks what its windows let a page do: navigate, open
 * pop-ups, keep storage, follow redirects, use the menu, quit and reload. The app fixture gives
 * the windows and the life cycle, the probe calls into the host, and the sandbox tells which
 * requests were made. Outcomes that arrive after the triggering call are polled, and where a test
 * expects that nothing happened, it first waits for something that did.
 */
import { globSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from '@playwright/test';
import { DOWNLOADS_URL, MAKER_SITE_URL } from '#shared/addresses';
import { SITE, test } from './probe';

test('a page can neither navigate away nor open a window', async ({ app, probe, sandbox }) => {
  const home = app.page.url();
  // The three targets differ in kind: a remote site, a blank page and a local file. Nothing is
  // asserted inside the loop; the address check at the end of the test covers all three attempts.
  for (const url of [SITE, 'about:blank', `file://${app.file('page.html', 'Foreign')}`]) {
    await app.page.evaluate((to) => location.assign(to), url);
  }
  await app.page.evaluate(
    ([site, trusted]) => {
      open(site);
      Object.assign(document.body.appendChild(document.createElement('a')), {
        href: trusted,
        target: '_blank',
      }).click();
    },
    [SITE, `${MAKER_SITE_URL}/help`],
  );
  // The exact list proves two things. The link to the help page went to the desktop, and
  // open(site) before it did not, or the list would hold two entries.
  await expect.poll(() => app.desktop.opened()).toEqual([`${MAKER_SITE_URL}/help`]);

  // The host holds the page even when the navigation does not pass the page's own guard.
  const session = await app.page.context().newCDPSession(app.page);
  // A navigation sent over CDP starts on the browser's side, so no script in the page can stop it.
  // The aborted error therefore has to come from the host.
  expect(await session.send('Page.navigate', { url: SITE })).toMatchObject({ errorText: 'net::ERR_ABORTED' });

  expect(await probe.echo('still here')).toEqual(['still here']);
  expect(app.windows().map((page) => page.url())).toEqual([home]);
  expect(sandbox.requests('bank.test')).toEqual([]);
});

test('page storage and cookies survive a restart on another computer, and no file shows a cookie', async ({
  app,
  probe,
}) => {
  await app.page.evaluate(() => localStorage.setItem('route', 'bank'));
  await probe.openPopup(SITE);
  await (await app.window(SITE)).getByText('Sign in').click();
  await expect
    .poll(() => probe.cookies(SITE))
    .toMatchObject([{ name: 'COToken', value: 'plain-secret', httpOnly: true }]);

  await app.stop();
  // Chromium marks a profile as in use by a SingletonLock link whose target reads host name, then
  // process number. This one names a foreign host and process 4242, and the start below has to get
  // past it. It must be planted while the app is stopped, and symlinkSync would throw if a link
  // were still there.
  symlinkSync('former-computer-4242', join(app.userData, 'browser', 'SingletonLock'));
  await app.start();

  expect(await app.page.evaluate(() => localStorage.getItem('route'))).toBe('bank');
  expect(await probe.fetchText(`${SITE}/cookies`)).toBe('COToken=plain-secret');
  await probe.openPopup(`${SITE}/cookies`);
  const popup = await app.window(SITE);
  await expect(popup.locator('body')).toHaveText('COToken=plain-secret');
  await probe.setCookie(SITE, { name: 'COToken', value: 'plain-renewed', secure: true });
  // The first cookie was httpOnly and could be seen only through what the server echoed. The
  // renewed one can be read by script, so the open pop-up itself shows that it has arrived.
  await expect.poll(() => popup.evaluate(() => document.cookie)).toBe('COToken=plain-renewed');

  await app.stop();
  // The search runs with the app stopped, so what it writes on closing is covered too. A path that
  // no longer leads anywhere gives undefined instead of throwing, and is dropped.
  const files = globSync(join(app.userData, '**')).filter((path) =>
    statSync(path, { throwIfNoEntry: false })?.isFile(),
  );
  // latin1 turns every byte into one character, so binary databases can be searched like text.
  // Both the old and the renewed value are looked for.
  expect(files.filter((path) => /plain-(secret|renewed)/.test(readFileSync(path, 'latin1')))).toEqual([]);
});

test('a redirect is caught before it loads, also in a window that the pop-up opened', async ({
  app,
  probe,
  sandbox,
}) => {
  // The catch is set up before the clicks and awaited after them; started later, it could miss the
  // redirect.
  const caught = probe.catchRedirect(SITE);
  await (await app.window(SITE)).getByText('More').click();
  await (await app.window('/second')).getByText('Allow').click({ noWaitAfter: true });

  expect(await caught).toBe(`${SITE}/done?code=42`);
  expect(sandbox.requests('/done')).toEqual([]);
  // One window left means that the pop-up and the second window it opened are both gone.
  await expect.poll(() => app.windows().length).toBe(1);
});

test('a pop-up opens no window unless allowed, and tells when it cannot load', async ({ app, probe, sandbox }) => {
  await probe.openPopup(SITE);
  await (await app.window(SITE)).evaluate((url) => void open(url), DOWNLOADS_URL);
  await expect.poll(() => app.desktop.opened()).toEqual([`${DOWNLOADS_URL}/`]);
  await expect.poll(() => app.windows().length).toBe(2);

  sandbox.setOffline(true);
  await expect(probe.openPopup(`${SITE}/down`)).rejects.toThrow('The page could not be loaded');
});

test('the menu works from its button and by its shortcuts', async ({ app }) => {
  const choose = async (name: string) => {
    await app.page.getByRole('button', { name: 'Application menu' }).click();
    await app.page.getByRole('menuitem', { name }).click();
  };
  await choose('Tolvik Downloads');
  await expect.poll(() => app.desktop.opened()).toEqual([`${DOWNLOADS_URL}/`]);

  const field = app.page.locator('#field');
  await field.fill('Berth fees');
  await choose('Select All');
  // Filling leaves the caret behind the text, at 10 for these ten characters, so a start of 0
  // shows that Select All has taken effect before Cut is chosen.
  await expect.poll(() => field.evaluate((input: HTMLInputElement) => input.selectionStart)).toBe(0);
  await choose('Cut');
  await expect(field).toHaveValue('');

  await app.page.keyboard.down('ControlOrMeta');
  // The app may quit while this key press is still being answered, which rejects the call. The
  // exit code below is the real check.
  await app.page.keyboard.down('q').catch(() => {});
  expect(await app.exited).toBe(0);
});

test('a page with something unsaved is loaded anew only if the person agrees', async ({ app, probe }) => {
  await probe.openSecondPage();
  const page = await app.window('second');
  await page.evaluate(() => addEventListener('beforeunload', (event) => event.preventDefault()));
  const field = page.locator('#field');
  await field.fill('Half a sentence');
  // Refusing has to come first: it leaves the text in place, so the second round still has
  // something to lose.
  for (const agrees of [false, true]) {
    // The wait for the question begins before the reload that raises it, and the reload is awaited
    // only after the answer, since it cannot finish without one.
    const answered = page.waitForEvent('dialog').then((question) => (agrees ? question.accept() : question.dismiss()));
    const reloaded = probe.reloadLastPage();
    await answered;
    expect(await reloaded).toBe(agrees);
    await expect(field).toHaveValue(agrees ? '' : 'Half a sentence');
  }
});
