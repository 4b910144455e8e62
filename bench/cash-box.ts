/** Opening a cash box in the window, from the click on its tab to its ledger. The service is asked each time. */
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { cashId } from '#sandbox/network/cash-book/books';
import { range } from '#shared/collections';
import type { AppWindow } from '#testing/window/app';
import { openTab, shellBooted } from '#testing/window/demo';
import { bundleForThisRun } from '../scripts/lib/bundle';
import { type Benchmark, timeOnce } from './frame/measure';
import { withApp } from './window/with-app';

function fillBox({ sandbox }: AppWindow, name: string, currency: string, size: number): void {
  const books = sandbox.network.cashBook;
  const box = books.open(DEMO_COMPANIES.aurelia.uid, { name, currency });
  const sale = books.book(box, { kind: 'sale', amount_minor: 100, by: null });
  box.moves.push(...range(size - 1).map(() => ({ ...sale, id: cashId() })));
}

function timeOpening({ page }: AppWindow, name: string): Promise<number> {
  return timeOnce(async () => {
    await page.getByRole('tab', { name }).click();
    await page.locator(`table[aria-label="Entries of ${name}"]`).waitFor();
  });
}

export const run: Benchmark = async () =>
  withApp(await bundleForThisRun(), async (app) => {
    fillBox(app, 'Small', 'GBP', 50);
    fillBox(app, 'Large', 'CHF', 5000);
    await app.start();
    await shellBooted(app);
    await openTab(app, { tab: 'cash' });
    await app.page.locator('.cb-ledger').waitFor();
    const floor = { name: '50 moves', value: await timeOpening(app, 'Small') };
    return [
      { name: 'opening a box of 5,000 moves', value: await timeOpening(app, 'Large'), floor, target: { atMost: 1000 } },
    ];
  });
