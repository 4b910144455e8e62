/** What became of each file that a person gave to the company's documents: added, or why not and what to do. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { list, listRow } from '#pages/kit/list';
import { openSheet } from '#pages/kit/sheets';
import { sheetCard } from '#pages/kit/sheets/card';
import { toastError } from '#pages/kit/toast';
import { capitalize, joinPresent, plural } from '#shared/text';
import { CANCELLED, isForHands, typeInstead } from '../figures';

export interface FileOutcome {
  name: string;
  /** Empty when the file did not come from the disk. */
  path: string;
  /** Why it was not added; null when it was. */
  why: string | null;
  /** It will be read once that can be done. */
  waits?: boolean;
}

interface Outcomes {
  title: string;
  mcId: number;
  files: FileOutcome[];
  /** Puts a file aside for good. Without it, nothing is left of a file that was not added. */
  onSettle?: (file: FileOutcome) => Promise<unknown>;
  /** Runs when the sheet closes, if a document was added in it. */
  onAdded?: () => unknown;
}

export function outcomeWords(files: readonly FileOutcome[]): string {
  const added = files.filter(({ why }) => why === null).length;
  const waiting = files.filter(({ waits }) => waits).length;
  const left = files.length - added - waiting;
  if (added === files.length) return `${plural(added, 'document')} added`;
  return joinPresent([
    `${added} added`,
    waiting > 0 && `${waiting} to be read later`,
    left > 0 && `${left} could not be read`,
  ]);
}

/** Nobody needs to try again. */
function waitingWords(why: string): string {
  return capitalize(why).replace(/try again.*/, 'the file is read by itself later');
}

/** Those that were not added come first. */
export function openOutcomes({ title, mcId, files, onSettle, onAdded }: Outcomes): void {
  const rows = list();
  let hasAdded = false;

  async function type(file: FileOutcome): Promise<void> {
    try {
      await typeInstead(mcId, file.path, new Error(file.why ?? ''));
    } catch (failure) {
      if (ipcErrorText(failure) !== CANCELLED) toastError(failure);
      return;
    }
    await onSettle?.(file);
    file.why = null;
    hasAdded = true;
    draw();
  }

  async function settle(file: FileOutcome): Promise<void> {
    await onSettle?.(file);
    files.splice(files.indexOf(file), 1);
    if (files.length === 0) sheet.close();
    else draw();
  }

  function rowOf(file: FileOutcome): HTMLElement {
    const { name, path, why, waits } = file;
    if (why === null) return listRow({ title: name, end: chip('Added', 'ok') });
    if (waits) return listRow({ title: name, subtitle: waitingWords(why), wrap: true, end: chip('Waiting', 'warn') });
    const canType = path !== '' && isForHands(why);
    const end = [
      canType && button('Add its figures…', { size: 'small', onClick: () => type(file) }),
      onSettle && button('Put aside', { kind: 'quiet', size: 'small', onClick: () => settle(file) }),
      !canType && !onSettle && chip('Not added', 'warn'),
    ];
    return listRow({ title: name, subtitle: capitalize(why), wrap: true, end });
  }

  function draw(): void {
    const ordered = files.toSorted((one, other) => Number(one.why === null) - Number(other.why === null));
    fill(rows, ordered.map(rowOf));
  }

  const footer = button('Done', { kind: 'primary', onClick: () => sheet.close() });
  const sheet = openSheet({ card: sheetCard({ title, body: rows, footer, width: 620 }) });
  sheet.signal.addEventListener('abort', () => hasAdded && onAdded?.());
  draw();
}

/** The files of the inbox folder that could not be read. */
export async function openInboxLeft(mcId: number, onAdded: () => unknown, onClose: () => unknown): Promise<void> {
  const files: FileOutcome[] = await bridge.inboxFolderLeft(mcId);
  if (files.length === 0) return void onClose();
  openOutcomes({
    title: 'In the inbox folder',
    mcId,
    files,
    onAdded,
    async onSettle({ path }) {
      await bridge.inboxFolderSettle(mcId, path);
      onClose();
    },
  });
}
