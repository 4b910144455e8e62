/*
 * Puts odd entries into the demo company's sandbox before its window opens, fetches the log, then
 * reads the tabs. Finding the markup in what was read shows that the entries reached the screen
 * and were not just dropped.
 */
import { expect } from '@playwright/test';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { MARKUP } from '#testing/junk/calls';
import { writeOddEntries } from '#testing/junk/entries';
import { test } from '#testing/window';
import { readEveryTab } from '#testing/window/every-tab';

test('odd entries of every type from a colleague’s device leave every tab of the company standing', async ({
  openDemo,
}) => {
  test.slow();
  const { app, mcId } = await openDemo({
    prepare: (sandbox) => writeOddEntries(sandbox, DEMO_COMPANIES.aurelia.uid),
  });
  await app.bridge.syncLogNow(null);
  expect(await readEveryTab(app, mcId)).toContain(MARKUP);
});
