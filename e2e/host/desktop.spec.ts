/*
 * Follows the host's requests out to the desktop and the answers back. Most tests use a desktop
 * played by the test kit: answers are queued before the request, and the arguments and
 * notifications it received are read afterwards. One test launches the app with dialogs drawn in
 * small windows instead, so there the request is started first and then answered by hand. The last
 * one ends the app itself by signals.
 */
import { expect } from '@playwright/test';
import { imageDimensionsFromData } from 'image-dimensions';
import { readTextFile } from '#core/base/files';
import { test } from './probe';
import type { Probe } from './probe-core';

const RESTART = { message: 'Update 1.0 is ready', buttons: ['Restart now', 'Later'] };

test('dialogs, notifications and downloads reach the desktop', async ({ app, probe }) => {
  const { desktop } = app;
  // The second name has a space and a semicolon in it and must still come back as one path.
  desktop.answerDialog('/a/one.pdf', '/a/two; rm.pdf');
  const filters = [{ name: 'Bills', extensions: ['pdf'] }];
  expect(await probe.openFiles({ title: 'Add a bill', filters, multiple: true })).toEqual([
    '/a/one.pdf',
    '/a/two; rm.pdf',
  ]);
  expect(desktop.dialogs()[0]).toContain('--title=Add a bill --file-filter=Bills | *.pdf *.PDF');
  expect(await probe.saveFile({})).toBeNull();
  desktop.answerDialog('Restart now');
  // The answer is the index of the button. Only one reply is queued, for the first question; the
  // second gets none and counts as Later, index 1.
  expect([await probe.message(RESTART), await probe.message(RESTART)]).toEqual([0, 1]);

  await probe.notify('--help', 'Fuel <b>due');
  // A title that looks like an option must arrive as a title, and the tag in the body must arrive
  // as text, with its opening bracket escaped.
  await expect.poll(() => desktop.notifications()).toEqual([{ title: '--help', body: 'Fuel &lt;b>due' }]);

  const saved = app.file('saved.csv');
  desktop.answerDialog(saved);
  await app.page.evaluate(() => {
    // Object.assign returns the link itself, so it can be clicked without ever being put into the
    // page.
    Object.assign(document.createElement('a'), {
      href: URL.createObjectURL(new Blob(['a;b'])),
      download: 'rows.csv',
    }).click();
  });
  await expect.poll(() => readTextFile(saved)).toBe('a;b');
  expect(desktop.dialogs().at(-1)).toContain('rows.csv');
});

test('a printed page runs no script, and shows in the inline viewer', async ({ app, probe }) => {
  const pdf = await probe.print('<title>Statement</title><h1>May</h1><script>document.title = "Changed"</script>');
  // Latin-1 turns each byte into one character, so a pattern can search the binary file. Had the
  // script run, the title would be Changed.
  expect(Buffer.from(pdf).toString('latin1')).toMatch(/^%PDF-.*\/Title \(Statement\)/s);

  await app.page.evaluate((bytes) => {
    const frame = document.body.appendChild(document.createElement('iframe'));
    frame.src = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: 'application/pdf' }));
  }, pdf);
  // The viewer is an extension with a target of its own, so it is looked for among the targets of
  // the whole browser.
  const browser = await app.browser.newBrowserCDPSession();
  const addresses = async () => (await browser.send('Target.getTargets')).targetInfos.map(({ url }) => url);
  await expect.poll(addresses).toContainEqual(expect.stringMatching(/^chrome-extension:.*index\.html/));
});

test('a picture is drawn smaller', async ({ app, probe }) => {
  const picture = app.file('picture.png', await app.page.screenshot());
  // With no readable picture the fallback leaves all three undefined, and the comparison below
  // fails instead of the destructuring.
  const { type, width, height } = imageDimensionsFromData(await probe.shrinkPicture(picture, 100)) ?? {};
  expect([type, Math.max(width ?? 0, height ?? 0)]).toEqual(['jpeg', 100]);
});

test('a small window stands in for the dialogs of the system', async ({ launch }) => {
  const app = await launch({ env: { THISTLECOMB_DIALOGS: 'window' } });
  const probe = app.operations<Probe>();
  const closed = () => expect.poll(() => app.windows().length).toBe(1);

  // The promise must not be awaited yet: it settles only after the button in the window is
  // pressed.
  const pressed = probe.message(RESTART);
  await (await app.window('data:')).getByRole('button', { name: 'Restart now' }).click();
  expect(await pressed).toBe(0);
  await closed();

  const file = app.file('bill.pdf', 'A bill');
  const picked = probe.openFiles({ title: 'Add a bill' });
  const dialog = await app.window('data:');
  await dialog.getByLabel('Add a bill').setInputFiles(file);
  await dialog.getByRole('button', { name: 'Open' }).click();
  expect(await picked).toEqual([file]);
  await closed();

  const saved = probe.saveFile({ defaultPath: app.file('new.pdf') });
  await (await app.window('data:')).getByRole('button', { name: 'Cancel' }).click();
  expect(await saved).toBeNull();
});

test('a quit can be held back', async ({ app, probe }) => {
  await probe.holdBackOneQuit();
  app.core.kill('SIGTERM');
  await expect.poll(() => app.output()).toContain('quit held back');
  // The first signal must leave the app running with its window. The hold is used up by then, so
  // the second signal ends it with code 0.
  expect(await probe.countWindows()).toBe(1);
  app.core.kill('SIGTERM');
  expect(await app.exited).toBe(0);
});
