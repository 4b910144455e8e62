/*
 * Tries the bridge between a page and the core in a real window, using the probe's operations and
 * its small page. Calls go out through the probe and come back as values, errors or events, and
 * the page writes what it hears or is handed into its output element, where the tests read it.
 * Several tests open a second page, since an event has to reach both windows.
 */
import { expect } from '@playwright/test';
import { SITE, test } from './probe';

/**
 * This runs inside the page or frame under test. The second name must be hidden even from the
 * app's own page, where only the first is expected.
 */
const hasBridge = () => ['quendrill', '__hostPost'].filter((name) => name in globalThis);

test('a page calls operations and hears events', async ({ app, probe }) => {
  const bytes = new Uint8Array([0, 127, 255]);
  expect(await probe.echo('a', bytes, null)).toEqual(['a', bytes, null]);
  expect(await probe.echo(1, undefined)).toEqual([1, undefined]);
  expect(await probe.echo()).toEqual([]);
  await expect(probe.refuse()).rejects.toThrow('The bank said no.');
  // Each goes to the page in parts, beside the others.
  const long = ['', 'a'].map((start) => start + '🛥'.repeat(600_000));
  const answers = await Promise.all([...long, 'short'].map((text) => probe.echo(text)));
  // Comparing to true keeps a failure from printing strings of this size.
  expect(answers.map(([text], index) => text === [...long, 'short'][index])).toEqual([true, true, true]);

  await probe.openSecondPage();
  const second = await app.window('/second/index.html?mc=7');
  // The reload comes before the listeners are added, so the event must also reach a page that has
  // taken the place of an earlier one.
  await app.page.reload();
  for (const page of [app.page, second]) {
    await page.evaluate(() => {
      quendrill.onFeaturesChanged((switches) => document.querySelector('output')?.append(JSON.stringify(switches)));
    });
  }
  await probe.announce();
  for (const page of [app.page, second]) await expect(page.locator('output')).toHaveText('{"to_pay":true}');
});

test('a pop-up and a frame have no bridge', async ({ app, probe }) => {
  expect(await app.page.evaluate(hasBridge)).toEqual(['quendrill']);

  await probe.openPopup(SITE);
  expect(await (await app.window(SITE)).evaluate(hasBridge)).toEqual([]);

  await app.page.evaluate(async () => {
    const frame = document.body.appendChild(document.createElement('iframe'));
    frame.src = URL.createObjectURL(new Blob(['<p>A preview'], { type: 'text/html' }));
    await new Promise((resolve) => frame.addEventListener('load', resolve));
  });
  // Frame 0 is the page itself, and frame 1 is the one just added.
  expect(await app.page.frames()[1]?.evaluate(hasBridge)).toEqual([]);
});

test('dropped and picked files give their paths', async ({ app }) => {
  const files = [app.file('fuel é.pdf', 'one'), app.file('berth.pdf', 'two')];
  await app.drop(app.page.locator('#zone'), ...files);
  await expect(app.page.locator('output')).toHaveText(files.join(' '));

  const picked = app.file('picked.pdf', 'three');
  await app.page.locator('#picker').setInputFiles(picked);
  await expect(app.page.locator('output')).toHaveText(picked);

  // A file made by a script has no path on disk. Its name looks like one, but must not be given
  // back as one.
  expect(await app.page.evaluate(() => quendrill.getPathForFile(new File([], '/etc/passwd')))).toBe('');
});

test('a press and a drop arrive though what they are made on is drawn anew meanwhile', async ({ app, probe }) => {
  const { page } = app;
  const zone = page.locator('#zone');
  await probe.openSecondPage();
  const second = await app.window('/second/index.html?mc=7');
  for (const each of [page, second]) {
    await each.locator('#zone').evaluate((host) => {
      const draw = (words: string) => {
        const row = document.createElement('button');
        row.textContent = words;
        row.addEventListener('click', () => document.querySelector('output')?.append(words));
        host.replaceChildren(row);
      };
      // The button is replaced at every event and counts up from 1. Its click appends the words it
      // was drawn with, so the output tells which button took the press.
      draw('1');
      quendrill.onFeaturesChanged(() => draw(`${Number(host.textContent) + 1}`));
    });
  }
  // However busy this computer is, the press is a short one.
  await page.clock.install();
  for (const [by, pressed, next] of [
    ['mouse', '1', '2'],
    ['keyboard', '12', '3'],
  ] as const) {
    // The time has to move forward with each pause: two minutes ahead for the mouse, three for the
    // keyboard.
    await page.clock.pauseAt(Date.now() + 60_000 * Number(next));
    await zone.getByRole('button').hover();
    await zone.getByRole('button').focus();
    await (by === 'mouse' ? page.mouse.down() : page.keyboard.down('Space'));
    const announced = probe.announce();
    // The second page is not being pressed and draws at once. Its new number shows that the event
    // is out while the press on the first page is still held.
    await expect(second.locator('#zone')).toHaveText(next);
    await (by === 'mouse' ? page.mouse.up() : page.keyboard.up('Space'));
    await page.clock.resume();
    await announced;
    // The old button must get the click: the mouse adds 1 and the keyboard adds 2, which makes 12.
    // Only then does the first page show the new button.
    await expect(page.locator('output')).toHaveText(pressed);
    await expect(zone).toHaveText(next);
  }

  // From here the zone's content is replaced without pause, so what lies under a drop is gone
  // almost at once.
  await zone.evaluate((host) => setInterval(() => host.replaceChildren(document.createElement('p')), 0));
  const file = app.file('fuel.pdf', 'one');
  await app.drop(zone, file);
  await expect(page.locator('output')).toHaveText(file);
});
