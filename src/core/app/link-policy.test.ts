/*
 * Calls the installed link policy directly, with no real window, and compares what it opened or
 * allowed.
 */
import { expect, test } from 'vitest';
import { startOfflineCore } from '#testing/core';

test('only mail and https links to trusted hosts leave for the system', async () => {
  const { host } = await startOfflineCore();
  const trusted = [
    'mailto:office@aurora.example',
    'https://tolvik.example/',
    'https://help.online.tolvik.example/a',
    'https://console.anthropic.com/',
    'https://wise.com/login',
  ];
  // In turn: no https, no dot before the trusted name, the trusted name only as a prefix, the
  // trusted name as the user part before the @, a file, and text that does not parse.
  const dropped = [
    'http://www.tolvik.example/',
    'https://nottolvik.example/',
    'https://tolvik.example.evil.test/',
    'https://tolvik.example@evil.test/',
    'file:///etc/passwd',
    'not an address',
  ];
  // The dropped ones go first, so one that slipped through would head the list.
  for (const url of [...dropped, ...trusted]) host.windows.linkPolicy?.onNewWindow(url);
  expect(host.shown.links).toEqual(trusted);
});

test('the app’s pages stay on their own origin, and other sites go where they like', async () => {
  const { linkPolicy, pageOrigin } = (await startOfflineCore()).host.windows;
  const own = `${pageOrigin}/shell/index.html`;
  const cases: [from: string, to: string, allowed: boolean][] = [
    [own, `${pageOrigin}/import/index.html`, true],
    [own, 'https://www.tolvik.example/', false],
    [own, 'file:///tmp/downloaded.html', false],
    [own, `${pageOrigin}.evil.test/`, false],
    [own, 'not an address', false],
    ['https://portal.tolvik.example/', 'https://login.example/', true],
  ];
  // Each answer is put back beside its two addresses, so a failure shows which case it was.
  expect(cases.map(([from, to]) => [from, to, linkPolicy?.allowNavigation(from, to)])).toEqual(cases);
});
