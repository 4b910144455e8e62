/** The library's long work: matching, the double-check, and reading dropped files. */
import { bridge } from '#pages/kit/bridge';
import { acceptDrops } from '#pages/kit/drop-zone';
import { fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { showProgressOverlay } from '#pages/kit/surfaces';
import { toast, toastError } from '#pages/kit/toast';
import { ACTIVITY_KEY, endActivity, setActivity } from '#pages/sync/activity';
import { MINUTE_MS } from '#shared/days';
import { READING_NOT_SET_UP } from '#shared/errors';
import { isDocumentFile } from '#shared/mime';
import { joinPresent, plural } from '#shared/text';
import { readingIsSetUp } from '../parse-and-link';
import { matchAll, matchQuestion } from './model';
import { type FileOutcome, openOutcomes, outcomeWords } from './outcomes';

type Reload = () => Promise<void>;

const CHECK_WATCHDOG_MS = 3 * MINUTE_MS;

/**
 * Resolves to true when a run may start. With documents pending it just asks; with none it offers
 * a fresh start, which needs the reset below before the run.
 */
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
  // The reset waits for a yes, so declining leaves the earlier matches and checks as they are.
  if (again) await bridge.reconcileStrictReset(mcId);
  return again;
}

export async function matchToPayments(mcId: number, reload: Reload): Promise<void> {
  // The set-up is checked first, so nobody is asked to confirm, or has results reset, for a run
  // that cannot start.
  if (!(await readingIsSetUp(mcId)) || !(await agreesToMatch(mcId))) return;
  const overlay = showProgressOverlay('Matching documents to payments…');
  // Progress names the company it belongs to, and a message about another one must not appear in
  // this overlay.
  const stop = bridge.onReconcileStrictProgress(({ managedClientId, message }) => {
    const words = overlay.querySelector('.progress-text');
    if (words && managedClientId === mcId) fill(words, message);
  });
  try {
    const { ok, words } = await matchAll(() => bridge.reconcileStrictRun(mcId));
    if (ok) toast(words);
    else toastError(words);
  } finally {
    // Runs after success, a reported failure and a thrown error alike: the listener and the
    // overlay go first, then the list is drawn afresh. A thrown error still reaches the caller
    // once the reload is done.
    stop();
    overlay.remove();
    await reload();
  }
}

/**
 * `waiting` is the caller's count and serves the question and the label; the closing toast uses
 * the count that the check itself answers.
 */
export async function runAiCheck(mcId: number, waiting: number, reload: Reload): Promise<void> {
  if (waiting === 0) return toast('Nothing left to double-check.');
  const documents = plural(waiting, 'document');
  const message = `Read ${documents} from Dext again from their files, and compare the name, total and date with the import?`;
  if (!(await confirmSheet({ title: 'Double-check with AI', message, confirmLabel: 'Double-check' }))) return;
  setActivity(ACTIVITY_KEY.docs, { label: `Double-checking ${documents}…` }, CHECK_WATCHDOG_MS);
  // The activity ends even if the call rejects; the rejection then goes on to the caller.
  const { ok, checked, error } = await bridge.docCheckRun(mcId).finally(() => endActivity(ACTIVITY_KEY.docs));
  if (!ok) return toastError(error === 'no-api-key' ? READING_NOT_SET_UP : `Double-check stopped: ${error}`);
  toast(`Double-checked ${plural(checked, 'document')}`);
  await reload();
}

/**
 * Turns a refused or failed reading into an outcome with a reason, so that one bad file does not
 * stop the others in the batch. A null `why` means that the document was added and waits for
 * nothing.
 */
async function readFile(mcId: number, file: File): Promise<FileOutcome> {
  const { name } = file;
  const path = bridge.getPathForFile(file);
  // Given no path, the core would ask for a file.
  if (!path) return { name, path, why: 'it is not a file on this computer: save it first, and add that' };
  return bridge.invoiceAdd(mcId, path).then(
    ({ waitsFor }) => ({ name, path, why: waitsFor, waits: waitsFor !== null }),
    (error) => ({ name, path, why: ipcErrorText(error, 'it could not be read — try again') }),
  );
}

async function readFiles(mcId: number, files: readonly File[]): Promise<FileOutcome[]> {
  const total = files.length;
  const outcomes: FileOutcome[] = [];
  // The core has them all at once, and so reads on when this window or the app ends meanwhile.
  const readings = files.map((file) => readFile(mcId, file));
  try {
    // Outcomes are collected in the order of the files, not of finishing. If the third of three is
    // done first, the label still says "Reading 1 of 3 documents…" until the first is. `current`
    // counts from 0, so it is the number already finished.
    for (const [current, reading] of readings.entries()) {
      const label = total === 1 ? `Reading ${files[0]?.name}…` : `Reading ${current + 1} of ${total} documents…`;
      setActivity(ACTIVITY_KEY.docs, { label, current, total });
      outcomes.push(await reading);
    }
  } finally {
    endActivity(ACTIVITY_KEY.docs);
  }
  return outcomes;
}

async function readDropped(mcId: number, dropped: readonly File[], reload: Reload): Promise<void> {
  // Files are sorted by name alone here. A mixed drop goes on with the readable ones, and the rest
  // are counted in the title: of 5 dropped with 3 readable, 2 are reported as unsupported.
  const readable = dropped.filter(({ name }) => isDocumentFile(name));
  if (readable.length === 0) return toast('PDFs and photos (JPG, PNG, WebP, GIF) can be added');
  if (!(await readingIsSetUp(mcId))) return;
  const files = await readFiles(mcId, readable);
  const others = dropped.length - readable.length;
  const title = joinPresent([outcomeWords(files), others > 0 && `${plural(others, 'file')} unsupported`]);
  // Comes before the outcomes are shown, so the list behind them already holds the new documents.
  await reload();
  // A single file with a reason is enough to open the outcomes, which then list the successful
  // files too.
  if (files.every(({ why }) => why === null)) toast(title);
  else openOutcomes({ title, mcId, files, onAdded: reload });
}

export function wireDocumentDrop(host: HTMLElement, mcId: number, reload: Reload): void {
  // Nothing awaits a drop, so its errors have to be caught here to be seen.
  acceptDrops(host, (files) => void readDropped(mcId, files, reload).catch(toastError));
}
