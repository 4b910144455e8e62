/** The import's own window, as a person comes to it. */
import type { Page } from '@playwright/test';
import { todaysExports } from '#sandbox/demo/exports';
import type { AppWindow } from './app';
import { companyId } from './demo';

type ExportName = keyof Awaited<ReturnType<typeof todaysExports>>;

export function importWindows(app: AppWindow): Page[] {
  return app.windows().filter((open) => open.url().includes('/import/'));
}

/** Opens the window anew for the yacht Aurelia. */
export async function openImport(app: AppWindow): Promise<Page> {
  for (const open of importWindows(app)) await open.close();
  await app.bridge.importOpenWindow(await companyId(app, 'aurelia'));
  const page = await app.window('/import/');
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.setViewportSize({ width: 1280, height: 832 });
  await page.getByText('What happens').waitFor();
  return page;
}

/** Drops a file on the first step. */
export function dropExport(app: AppWindow, page: Page, name: string, content: string | Uint8Array): Promise<void> {
  return app.drop(page.getByRole('button', { name: 'Drop the export here, or choose it' }), app.file(name, content));
}

/** Drops one of the demo's exports, and waits until it has been read. */
export async function readExport(app: AppWindow, page: Page, name: ExportName): Promise<void> {
  const file = (await todaysExports())[name];
  await dropExport(app, page, file.name, file.bytes);
  await page.getByText('The first lines, as read').waitFor();
}

export async function startImport(app: AppWindow, page: Page, name: ExportName): Promise<void> {
  await readExport(app, page, name);
  await page.getByRole('button', { name: /^Start line by line/ }).click();
  await page
    .getByRole('listbox', { name: 'Candidate payments' })
    .or(page.getByText('No payment of this amount'))
    .waitFor();
}
