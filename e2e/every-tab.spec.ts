import { DEMO_COMPANIES, type DemoCompanyName } from '#sandbox/demo/people';
import type { AppFlavor } from '#shared/edition';
import { test } from '#testing/window';
import { loadNextAs, openTab } from '#testing/window/demo';
import { readEveryTab } from '#testing/window/every-tab';

/** What the other journeys do not open: a personal account, the other editions, and the tabs that To Pay replaces. */
const SEATS: [AppFlavor, DemoCompanyName][] = [
  ['thistlecomb', 'personal'],
  ['quendrill', 'holding'],
  ['lanternwick', 'personal'],
  ['lanternwick', 'aurelia'],
];

for (const [edition, company] of SEATS) {
  test(`every tab of "${company}" draws in ${edition}`, async ({ openDemo }) => {
    const { app, mcIdOf } = await openDemo({
      as: 'owner',
      company,
      prepare: ({ network }) => network.bills.settings.off.add(DEMO_COMPANIES[company].uid),
    });
    await loadNextAs(app, edition);
    await openTab(app, { company });
    await readEveryTab(app, mcIdOf(company));
  });
}
