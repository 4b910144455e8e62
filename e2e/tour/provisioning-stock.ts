/*
 * Lists the tour's stops for the stock, counts, suppliers, places and sheets views, and for the
 * import of a catalogue. A stop is a name, the person it runs as and a `go` that brings the app to
 * what is to be seen. `view` makes most of them: it opens the window at one view, then runs a step
 * that clicks further in, where the stop has one. Each such step ends by waiting for something
 * that its click brings up.
 */
import type { AppWindow } from '#testing/window/app';
import { openProvisioning } from '#testing/window/provisioning';
import { checkCatalogue } from '#testing/window/provisioning-import';
import type { Stop } from '#testing/window/tour';

/** Opens a view, and then a row or a sheet by its buttons. */
function view(name: string, as: Stop['as'], shown: string, open?: (app: AppWindow) => Promise<unknown>): Stop {
  return {
    name,
    as,
    async go(app) {
      await openProvisioning(app, { params: { view: shown } });
      await open?.(app);
    },
  };
}

async function row({ page }: AppWindow, name: RegExp): Promise<void> {
  // The pattern may match several rows, and Playwright refuses to click a locator that matches
  // more than one element.
  await page.getByRole('row', { name }).first().click();
}

async function sheet(app: AppWindow, name: string): Promise<void> {
  await app.page.getByRole('button', { name }).click();
  await app.page.getByRole('dialog').waitFor();
}

async function approve({ page }: AppWindow): Promise<void> {
  await page.getByRole('button', { name: 'Approve' }).click();
  await page.getByText('What happened').waitFor();
}

export const stops: Stop[] = [
  view('stock', 'captain', 'stock'),
  view('item', 'captain', 'stock', async (app) => {
    await row(app, /^Impeller/);
    await app.page.getByRole('dialog').waitFor();
  }),
  view('counts', 'crew', 'counts'),
  view('count-approved', 'manager', 'counts', approve),
  view('suppliers', 'captain', 'suppliers'),
  view('supplier', 'captain', 'suppliers', async (app) => {
    await row(app, /Marché du Vieux Port/);
    await app.page.getByRole('heading', { name: 'Deliveries' }).waitFor();
  }),
  view('new-supplier', 'chef', 'suppliers', (app) => sheet(app, 'Add a supplier')),
  view('places', 'captain', 'places'),
  view('new-place', 'captain', 'places', (app) => sheet(app, 'Add a place')),
  view('sheets', 'chef', 'prefs'),
  view('sheets-crew', 'engineer', 'prefs'),
  view('sheet', 'chef', 'prefs', async (app) => {
    await row(app, /^Mrs Lindqvist/);
    await app.page.getByRole('dialog').waitFor();
  }),
  { name: 'import-check', as: 'captain', fullPage: true, go: checkCatalogue },
  {
    name: 'import-categories',
    as: 'captain',
    async go(app) {
      // `checkCatalogue` hands back the page it worked on, and the choice goes on there from the
      // finished check.
      const page = await checkCatalogue(app);
      await page.getByRole('radio', { name: 'Choose a category for each' }).click();
      await page.getByRole('dialog').waitFor();
    },
  },
];
