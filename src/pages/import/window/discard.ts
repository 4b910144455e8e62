/*
 * Asks the person to confirm, deletes one import session through the bridge, and clears it from
 * the page's state if it is the one open there.
 */
import { bridge } from '#pages/kit/bridge';
import { confirmSheet } from '#pages/kit/sheets/ask';
import type { ImportSummary } from '#shared/import/sessions';
import type { ImportPage } from './context';

/** Asks, then deletes an import of which nothing was written. */
export async function discardImport(page: ImportPage, { id, fileName }: ImportSummary): Promise<void> {
  const message = `${fileName}: nothing of it was written; its decisions and files go.`;
  const title = 'Discard this import?';
  if (!(await confirmSheet({ title, message, confirmLabel: 'Discard', danger: true }))) return;
  // Turned into `true` so that success can be told from the null that `run` gives for a dropped or
  // failed call.
  const isGone = await page.run(() => bridge.importDiscard(id).then(() => true));
  // The deleted import need not be the open one, so the ids are compared before the session and
  // its line are let go.
  if (isGone && page.state.session?.id === id) Object.assign(page.state, { session: null, view: null });
  page.paint();
}
