/*
 * Walks through an import, from the module's page to the finished sync. Most stops work in the
 * page that `openImport` gives and return that page from `go`; those that end in the app's main
 * window return nothing. `firstLine` is the shared start for the stops that need an import under
 * way with its first line shown.
 */
import { todaysExports, todaysScans } from '#sandbox/demo/exports';
import { press } from '#testing/window/controls';
import { openTab } from '#testing/window/demo';
import { openImport, readExport, startImport } from '#testing/window/import';
import type { Stop } from '#testing/window/tour';

/**
 * Taken from `Stop` itself, so the helpers accept just what a stop's `go` is handed.
 */
type App = Parameters<Stop['go']>[0];

async function firstLine(app: App) {
  const page = await openImport(app);
  await startImport(app, page, 'dext');
  return page;
}

export const stops: Stop[] = [
  {
    name: 'module',
    async go(app) {
      await openTab(app, { company: null, tab: 'import' });
      await app.page.getByText('Invoices and receipts').waitFor();
    },
  },
  { name: 'source', go: (app) => openImport(app) },
  {
    name: 'columns',
    async go(app) {
      const page = await openImport(app);
      await readExport(app, page, 'cash');
      return page;
    },
  },
  {
    name: 'line',
    async go(app) {
      const page = await firstLine(app);
      await page.getByAltText('The receipt or invoice').waitFor();
      return page;
    },
  },
  {
    name: 'held',
    async go(app) {
      const page = await firstLine(app);
      for (const place of ['2 of 7', '3 of 7', '4 of 7']) {
        await page.keyboard.press('ArrowRight');
        await page.getByText(place).waitFor();
      }
      return page;
    },
  },
  {
    name: 'files',
    async go(app) {
      const page = await firstLine(app);
      // Writes the scans out as files and keeps their paths, since the app is to be pointed at a
      // folder that really holds them.
      const folder = (await todaysScans()).map(({ name, bytes }) => app.file(name, bytes));
      // Cuts the last slash and the file name off the first path: '/tmp/scans/a.pdf' gives
      // '/tmp/scans'. The answer is laid ready before the press that opens the dialog.
      app.desktop.answerDialog((folder[0] ?? '').replace(/\/[^/]*$/, ''));
      await page.getByRole('button', { name: 'Files' }).click();
      await press(page, 'Point at a folder…');
      await page.getByText('Not matched yet').waitFor();
      return page;
    },
  },
  {
    name: 'ready',
    async go(app) {
      const page = await firstLine(app);
      // The count of accepted matches is awaited before moving to the sync step, so that the step
      // opens with them accepted.
      await page.getByLabel('Accept clear matches').check();
      await page
        .getByText(/clear match.* accepted/)
        .first()
        .waitFor();
      await page.getByRole('button', { name: '4 Sync' }).click();
      await page.getByText('Ready to Sync').waitFor();
      return page;
    },
  },
  {
    name: 'dext',
    async go(app) {
      const { dext } = await todaysExports();
      await openTab(app, { tab: 'documents' });
      // The sheet serves a core that has no import window.
      await app.page.evaluate(() => Reflect.deleteProperty(Reflect.get(globalThis, 'quendrill'), 'importOpenWindow'));
      // The dialog's answer has to be in place before the next press asks for a file.
      app.desktop.answerDialog(app.file(dext.name, dext.bytes));
      await press(app.page, 'Import invoices and receipts — from Dext or another platform');
      await press(app.page, 'Scan the ledger');
      await app.page.locator('.dw-row').first().waitFor();
    },
  },
  {
    name: 'synced',
    async go(app) {
      // The tab of documents is that of a company without To Pay.
      await openTab(app, { tab: 'records' });
      const page = await firstLine(app);
      // One key for each of the seven lines. The place is checked before the key: 'd' has index 2,
      // so it waits for '3 of 7'. Without that wait a quick key could fall on the line before it.
      for (const [index, key] of ['Enter', 'Enter', 'd', 'e', 'b', 'c', 'n'].entries()) {
        await page.getByText(`${index + 1} of 7`).waitFor();
        await page.keyboard.press(key);
      }
      await press(page, 'Yes, put them in To Pay');
      await press(page, 'Sync');
      await page.getByRole('heading', { name: 'Synced' }).waitFor();
      return page;
    },
  },
];
