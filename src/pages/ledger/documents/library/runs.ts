/** The library's long work: matching, the double-check, and reading dropped files. */
import type { ListedBrief } from '#core/documents/lists';
import { bridge } from '#pages/kit/bridge';
import { acceptDrops } from '#pages/kit/drop-zone';
import { fill } from '#pages/kit/el';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { showProgressOverlay } from '#pages/kit/surfaces';
import { toast, toastError } from '#pages/kit/toast';
import { ACTIVITY_KEY, endActivity, setActivity } from '#pages/sync/activity';
import { MINUTE_MS } from '#shared/days';
import { plural } from '#shared/text';
import { readingIsSetUp } from '../parse-and-link';
import { matchAll, matchQuestion, NOT_SET_UP } from './model';

type Reload = () => Promise<void>;

const READABLE_FILE = /\.(pdf|png|jpe?g|webp|gif|heic)$/i;
const CHECK_WATCHDOG_MS = 3 * MINUTE_MS;

async function agreesToMatch(mcId: number): Promise<boolean> {
  const { pending } = await bridge.reconcileStrictStatus(mcId);
  if (pending > 0) {
    return confirmSheet({ title: 'Match to payments', message: matchQuestion(pending), confirmLabel: 'Match' });
  }
  const again = await confirmSheet({
    title: 'Match everything again?',
    message: 'Every document is already matched or checked. Look at all of them again, from the start?',
    confirmLabel: 'Match again',
  });
  if (again) await bridge.reconcileStrictReset(mcId);
  return again;
}

export async function matchToPayments(mcId: number, reload: Reload): Promise<void> {
  if (!(await readingIsSetUp(mcId)) || !(await agreesToMatch(mcId))) return;
  const overlay = showProgressOverlay('Matching documents to payments…');
  const stop = bridge.onReconcileStrictProgress(({ managedClientId, message }) => {
    const words = overlay.querySelector('.progress-text');
    if (words && managedClientId === mcId) fill(words, message);
  });
  try {
    const { ok, words } = await matchAll(() => bridge.reconcileStrictRun(mcId));
    if (ok) toast(words);
    else toastError(words);
  } finally {
    stop();
    overlay.remove();
    await reload();
  }
}

export function awaitsDoubleCheck({ source, downloadStatus, aiCheckStatus }: ListedBrief): boolean {
  return source === 'dext_csv' && downloadStatus === 'ok' && !aiCheckStatus;
}

export async function runAiCheck(mcId: number, waiting: number, reload: Reload): Promise<void> {
  if (waiting === 0) return toast('Nothing left to double-check.');
  const documents = plural(waiting, 'document');
  const message = `Read ${documents} from Dext again from their files, and compare the name, total and date with the import?`;
  if (!(await confirmSheet({ title: 'Double-check with AI', message, confirmLabel: 'Double-check' }))) return;
  setActivity(ACTIVITY_KEY.docs, { label: `Double-checking ${documents}…` }, CHECK_WATCHDOG_MS);
  const { ok, checked, error } = await bridge.docCheckRun(mcId).finally(() => endActivity(ACTIVITY_KEY.docs));
  if (!ok) return toastError(error === 'no-api-key' ? NOT_SET_UP : `Double-check stopped: ${error}`);
  toast(`Double-checked ${plural(checked, 'document')}`);
  await reload();
}

/** Whether the file was read and stored. */
async function readFile(mcId: number, file: File): Promise<boolean> {
  const path = bridge.getPathForFile(file);
  // Given no path, the core would ask for a file.
  if (!path) return false;
  return bridge.invoiceParse(mcId, path).then(
    () => true,
    () => false,
  );
}

async function readDropped(mcId: number, dropped: readonly File[], reload: Reload): Promise<void> {
  const files = dropped.filter(({ name }) => READABLE_FILE.test(name));
  if (files.length === 0) return toast('PDFs and photos (JPG, PNG, WebP, GIF) can be added');
  if (!(await readingIsSetUp(mcId))) return;
  const total = files.length;
  let added = 0;
  try {
    for (const [current, file] of files.entries()) {
      const label = total === 1 ? `Reading ${file.name}…` : `Reading ${current + 1} of ${total} documents…`;
      setActivity(ACTIVITY_KEY.docs, { label, current, total });
      if (await readFile(mcId, file)) added += 1;
    }
  } finally {
    endActivity(ACTIVITY_KEY.docs);
  }
  if (added < total) toastError(`${added} added · ${total - added} could not be read`);
  else toast(`${plural(added, 'document')} added`);
  await reload();
}

/** Files dropped while others are being read wait their turn. */
export function wireDocumentDrop(host: HTMLElement, mcId: number, reload: Reload): void {
  let reading = Promise.resolve();
  acceptDrops(host, (files) => {
    reading = reading.then(() => readDropped(mcId, files, reload)).catch(toastError);
  });
}
