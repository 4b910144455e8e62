/** The line's receipt or invoice: shown, added and removed. */
import { FileUp } from 'lucide';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { choicePill } from '#pages/kit/chip';
import { acceptDrops } from '#pages/kit/drop-zone';
import { el, fill } from '#pages/kit/el';
import { row, spacer, stack } from '#pages/kit/layout';
import { emptyState, loadingState } from '#pages/kit/states';
import type { LineView, StagedFile } from '#shared/import/sessions';
import type { ImportPage } from '../context';
import { previewOf } from '../preview';
import { openLine } from './open';

/**
 * Draws the files of one line: a viewer, a pill for each file, and the buttons that add and
 * remove. Attaching and detaching go through page.run to the bridge, then openLine reads the line
 * again and the page is painted from the new view. All draws share one module-wide abort
 * controller, by which a new panel ends the preview of the one before it.
 */
const ORIGIN_WORDS: Record<StagedFile['origin'], string> = {
  link: 'From the export',
  folder: 'From the folder',
  drop: 'Added',
};
const LONGEST_NAME = 28;

/** Ends when another file takes the panel. */
let shown = new AbortController();

async function attach(page: ImportPage, { sessionId, index }: LineView, path: string | null): Promise<void> {
  if (!path) return;
  const added = await page.run(() => bridge.importAttach(sessionId, index, path));
  // A null from run means that it failed or that other work was under way; the panel then stays as
  // it is.
  if (!added || !(await openLine(page, index))) return;
  // Selects the last file of the view read again: three files give place 2, and an empty list
  // gives 0 instead of -1.
  page.state.filePlace = Math.max(0, (page.state.view?.files.length ?? 0) - 1);
  page.paint();
}

async function detach(page: ImportPage, { sessionId, index }: LineView, { sha256 }: StagedFile): Promise<void> {
  const isGone = await page.run(() => bridge.importDetach(sessionId, index, sha256).then(() => true));
  if (isGone && (await openLine(page, index))) page.paint();
}

/**
 * The file's state is asked before the count of wanted files, so a failed fetch shows its error
 * and not a picture still on its way.
 */
function noFile({ fileState, fileError, wantedFiles }: LineView): HTMLElement {
  if (fileState === 'fetching') return loadingState('Fetching the picture from the export…');
  if (fileState === 'failed') return emptyState({ icon: FileUp, text: `${fileError}. Drop the file here instead.` });
  if (wantedFiles > 0) return loadingState('The picture is on its way…');
  return emptyState({ icon: FileUp, text: 'Drop the receipt or invoice here' });
}

async function showFile(host: HTMLElement, { sessionId, index }: LineView, place: number): Promise<void> {
  // Held in a local before the await, since a later draw replaces the shared controller and its
  // fresh signal would let this late preview through.
  const { signal } = shown;
  fill(host, loadingState('Opening…'));
  const preview = await bridge.importFilePreview(sessionId, index, place).catch(() => null);
  if (!signal.aborted) fill(host, previewOf(preview, signal));
}

export function filePanel(page: ImportPage, view: LineView): HTMLElement {
  const { files } = view;
  // The kept place may lie past the end once a file is removed: place 2 with two files left shows
  // the first.
  const place = files[page.state.filePlace] ? page.state.filePlace : 0;
  const file = files[place];
  // Must come before showFile, which picks up the new signal.
  shown.abort();
  shown = new AbortController();

  const viewer = el('div', { class: 'iw-viewer', role: 'region', tabindex: 0, 'aria-label': 'The receipt or invoice' });
  // Of several files dropped at once, only the first is attached.
  acceptDrops(viewer, ([dropped]) => dropped && attach(page, view, bridge.getPathForFile(dropped)));
  if (file) void showFile(viewer, view, place);
  else fill(viewer, noFile(view));

  const choices = files.map(({ origin, name, why, sha256 }, index) =>
    choicePill(`${ORIGIN_WORDS[origin]} · ${name.slice(0, LONGEST_NAME)}`, {
      key: sha256,
      pressed: index === place,
      title: why ?? name,
      onClick() {
        page.state.filePlace = index;
        page.paint();
      },
    }),
  );
  const add = button('Add a file…', {
    size: 'small',
    onClick: async () => attach(page, view, await bridge.importChooseDoc()),
  });
  const remove = file && button('Remove', { size: 'small', kind: 'caution', onClick: () => detach(page, view, file) });
  return stack({ gap: 2, class: 'iw-files' }, viewer, row({ wrap: true }, choices, spacer(), remove, add));
}
