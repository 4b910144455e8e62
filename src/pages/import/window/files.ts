/** The third step: a folder of papers for the lines whose export brings none. */
import { FolderOpen, ScanText } from 'lucide';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { el, fill } from '#pages/kit/el';
import { row, spacer } from '#pages/kit/layout';
import { progressBar } from '#pages/kit/progress';
import { toast } from '#pages/kit/toast';
import { type FolderAnswer, MOST_FOLDER_FILES } from '#shared/import/sessions';
import { joinPresent } from '#shared/text';
import { formatCount } from '#shared/written-money';
import type { ImportPage } from './context';
import { intro } from './intro';

const LEAD =
  'Each line keeps its receipt or invoice. The pictures the export links to come by themselves; for the rest, point at a folder — its files are matched by their names (the file name, the number, the amount). “Read the files” lets Tolvik’s reader open the files no name matched — only when you press it.';
/**
 * Keeps the sentence about unmatched files short in a folder that has hundreds of them.
 */
const MOST_NAMED = 12;

export function folderWords({
  matched,
  files,
  unmatched,
}: Pick<FolderAnswer, 'matched' | 'files' | 'unmatched'>): string {
  // Is `false` when every file found its line, and the sentence then goes without this part.
  const left = unmatched.length > 0 && `${unmatched.length} left`;
  // A count that reaches the limit is taken as a sign that the folder was cut off there.
  const isCut = files >= MOST_FOLDER_FILES && 'the folder has more: choose its subfolders too, one by one';
  return joinPresent([`${matched.length} of ${files} files matched by their names`, left, isCut]);
}

export function leftWords(names: readonly string[]): string {
  // Zero or less when all the names fit, and then no rest is told. With 15 names, 12 are written
  // out and “and 3 more” follows.
  const more = names.length - MOST_NAMED;
  return `Not matched yet: ${names.slice(0, MOST_NAMED).join(', ')}${more > 0 ? ` and ${more} more` : ''}`;
}

/**
 * Brings the state up to date after files were matched, then paints. A refresh that fails is
 * passed over and the older values stay, since the matching itself is already done and told.
 */
async function afterFiles(page: ImportPage, sessionId: string): Promise<void> {
  const summary = await bridge.importSummary(sessionId).catch(() => null);
  // The person may have opened another import during the wait, and its summary must not be
  // replaced by this one.
  if (summary && page.state.session?.id === sessionId) Object.assign(page.state, { session: summary });
  await refreshLine(page, sessionId);
  page.paint();
}

/** The line that the person comes back to may have got its file here. */
async function refreshLine({ state }: ImportPage, sessionId: string): Promise<void> {
  // Held from before the request, so that the answer is taken only if the same view is still open.
  // If the person has gone to another line meanwhile, that line stays.
  const { view } = state;
  if (!view) return;
  const fresh = await bridge.importLine(sessionId, view.index).catch(() => null);
  if (fresh && state.view === view) state.view = fresh;
}

async function pointAtFolder(page: ImportPage, sessionId: string): Promise<void> {
  // Chosen outside `page.run`, so an open dialog does not count as the one running call. Without a
  // folder nothing happens.
  const folder = await bridge.importChooseFolder();
  if (!folder) return;
  const answer = await page.run(() => bridge.importFolder(sessionId, folder), 'Matching the folder’s files…');
  if (!answer) return;
  toast(folderWords(answer));
  await afterFiles(page, sessionId);
}

/**
 * Works as `pointAtFolder` does, but on the files left over from folders already matched by name.
 * The toast names failures only when there were some.
 */
async function readFiles(page: ImportPage, sessionId: string): Promise<void> {
  const answer = await page.run(() => bridge.importReadFiles(sessionId), 'Reading the files…');
  if (!answer) return;
  const { read, matched, failed } = answer;
  toast(joinPresent([`${read} read`, `${matched.length} matched`, failed > 0 && `${failed} could not be read`]));
  await afterFiles(page, sessionId);
}

/**
 * Paints twice: at once from the session in the state, then again when the names of the unmatched
 * files have arrived. The step is therefore usable before that answer comes.
 */
export async function paintFiles(page: ImportPage): Promise<void> {
  const { body, foot, state } = page;
  const { session } = state;
  if (!session) return;
  const { id, lines, counts } = session;
  const folderCard = el('div');

  // Fills the same `folderCard` anew on each call, so the lead text and the foot stay untouched.
  // The share of lines is divided by at least 1, which keeps an import without lines at 0 and not
  // at 0/0.
  function paintCard(left: readonly { name: string }[]): void {
    const point = { icon: FolderOpen, kind: 'primary', onClick: () => pointAtFolder(page, id) } as const;
    const read = {
      icon: ScanText,
      title: 'Tolvik’s reader opens each file no name matched (counts against the company’s reading)',
      disabled: left.length === 0,
      onClick: () => readFiles(page, id),
    };
    fill(
      folderCard,
      card(
        { title: `${formatCount(counts.withFile)} of ${formatCount(lines)} lines have a file` },
        progressBar({ label: 'Lines with a file', value: counts.withFile / Math.max(1, lines) }),
        row({ wrap: true }, button('Point at a folder…', point), button(`Read the files (${left.length})`, read)),
        left.length > 0 && el('p', { class: 'k-muted' }, leftWords(left.map(({ name }) => name))),
      ),
    );
  }

  // The unmatched files are not known yet, so for now the button shows 0 and is disabled.
  paintCard([]);
  fill(body, el('div', { class: 'iw-narrow' }, intro('The files', LEAD), folderCard));
  fill(
    foot,
    button('Back to the lines', { onClick: () => page.go('lines') }),
    spacer(),
    button('Sync…', { kind: 'primary', onClick: () => page.go('sync') }),
  );
  // If the list cannot be had it counts as empty, and reading the files stays disabled.
  const left = await bridge.importFolderLeft(id).catch(() => []);
  // Leaving the step or painting it again takes this card out of the page. The late answer is then
  // dropped, as a newer call of `paintFiles` fills a card of its own.
  if (folderCard.isConnected) paintCard(left);
}
