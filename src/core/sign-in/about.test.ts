/*
 * Reads the problem report back out of its mail link for a signed-in demo person, then has the
 * inbox folder opened and expects it to exist by then. A second test gives the link builder half a
 * character directly.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { mailtoLink } from '#shared/mailto';
import { startSignedIn } from '#testing/sign-in';

test('the report names the companies and only the ends of the person’s uid', async () => {
  const { bridge, host, mcId, userData } = await startSignedIn({ companies: ['aurelia'] });
  const report = decodeURIComponent((await bridge.aboutReport()).mailto);
  expect(report).toContain('Signed in · session active · Tolvik ID 2222…00AA\nCompanies on this Mac: 1\n· Aurelia');
  // The report writes the uid in capitals, so both sides have to be in small letters for a full
  // uid to be found.
  expect(report.toLowerCase()).not.toContain(DEMO_PEOPLE.manager.uid);
  expect(await bridge.aboutInfo()).toMatchObject({ app: 'Tolvik Thistlecomb', lastCheckAt: null });

  await bridge.inboxReveal(mcId);
  const path = join(userData, 'managed-clients', String(mcId), 'inbox');
  expect([existsSync(path), host.shown.paths]).toEqual([true, [{ how: 'open', path }]]);
});

test('a mail that was cut inside a character still makes a link', () => {
  // `encodeURIComponent` throws on half a surrogate pair; U+FFFD is expected in its place, in
  // UTF-8 EF BF BD.
  expect(mailtoLink('a@b.example', 'Hi', '🚢'.slice(0, 1))).toBe('mailto:a@b.example?subject=Hi&body=%EF%BF%BD');
});
