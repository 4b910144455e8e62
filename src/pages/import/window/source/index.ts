/** The first step: whose papers they are, the export that lists them, and how it is read. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { dropZone } from '#pages/kit/drop-zone';
import { type Child, el, fill } from '#pages/kit/el';
import { field, select } from '#pages/kit/field';
import { row, spacer, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { writeStored } from '#pages/kit/storage';
import { muted, strong } from '#pages/kit/text';
import { SERVICE_NAME } from '#shared/addresses';
import type { ImportSummary } from '#shared/import/sessions';
import { formatCount } from '#shared/written-money';
import type { ImportPage } from '../context';
import { discardImport } from '../discard';
import { intro } from '../intro';
import { openLine } from '../lines/open';
import { readPanel } from './read-panel';
import { afterReading, readExport } from './reading';
import { leftOverWords, mayStart, sessionWords } from './words';

/** Where the page keeps the company last chosen in the list. */
export const LAST_COMPANY = 'quendrill.import.lastCompany';

const WHAT_HAPPENS = [
  'The file is read and its platform recognised — or you say which column is what (remembered for the next file like it).',
  'Line by line: already held? a To Pay bill? which payment? paid in cash?',
  'Each line’s receipt or invoice: the picture the export links to, a file you drop, or a folder.',
  `Sync: the documents land in Records and on ${SERVICE_NAME}; you can undo before that.`,
];

/**
 * Both ways in end at `readExport`, which does nothing without a path, so a chooser that gives
 * none leaves the present reading alone.
 */
function exportZone(page: ImportPage): HTMLElement {
  const zone = dropZone({
    title: 'Drop the export here',
    hint: [
      el('span', {}, 'or ', el('span', { class: 'k-link' }, 'Choose a file…')),
      el('br'),
      'Dext · Hubdoc · AutoEntry · Xero bills · QuickBooks expenses · any CSV, TSV or Excel file',
    ],
    // Takes the first file of a drop and ignores the rest; a drop without files does nothing.
    onFiles: ([file]) => file && readExport(page, bridge.getPathForFile(file)),
    onChoose: async () => readExport(page, await bridge.importChooseFile()),
  });
  zone.setAttribute('aria-label', 'Drop the export here, or choose it');
  return zone;
}

/**
 * The list works with strings while the state holds a number, so the id is turned to text for the
 * choices and back again in `onChange`.
 */
function companyCard(page: ImportPage): HTMLElement {
  const { companies, mcId } = page.state;
  const choices = companies.map(({ id, label }) => ({ value: String(id), label }));
  const chooser = select(choices, {
    value: String(mcId),
    disabled: companies.length === 0,
    attributes: { 'data-field': 'company' },
    onChange(id) {
      page.state.mcId = Number(id);
      writeStored(LAST_COMPANY, id);
      // The footer's Start button depends on `mcId`, so it has to be painted again once a company
      // is chosen.
      page.paint();
    },
  });
  const none =
    'No company on this Mac yet — add or sign in to one in the app first; its documents are imported into it.';
  return card(
    { title: 'Which company these belong to' },
    field('Company', chooser, { hint: companies.length === 0 && none }),
    exportZone(page),
  );
}

/**
 * Takes up an open import at the line its `cursor` names. The step changes even when that line
 * cannot be read; `view` is then null.
 */
async function continueImport(page: ImportPage, session: ImportSummary): Promise<void> {
  // Must come before `openLine`, which takes the session from the state. Clearing `read` also
  // makes a change still queued in `afterReading` drop out, as its path no longer matches, and
  // clearing `view` keeps a line of another import from staying behind.
  Object.assign(page.state, { session, mcId: session.mcId, read: null, view: null });
  await openLine(page, session.cursor);
  page.go('lines');
}

function sessionRow({ fileName, platformLabel }: ImportSummary, subtitle: string, end: HTMLElement[]): HTMLElement {
  const title = el('span', { class: 'k-truncate', title: fileName }, fileName, muted(` · ${platformLabel}`));
  return listRow({ title, subtitle, end });
}

function waitingRow(page: ImportPage, session: ImportSummary): HTMLElement {
  return sessionRow(session, sessionWords(session), [
    button('Discard', { kind: 'caution', size: 'small', onClick: () => discardImport(page, session) }),
    button('Continue', { kind: 'primary', size: 'small', onClick: () => continueImport(page, session) }),
  ]);
}

function leftOverRow(page: ImportPage, session: ImportSummary): HTMLElement {
  const show = button('Show', { size: 'small', onClick: () => showOutcome(page, session) });
  return sessionRow(session, leftOverWords(session), [show]);
}

/**
 * Sets the state just as `continueImport` does, but leads to the sync step, where the outcome of a
 * written import is seen.
 */
async function showOutcome(page: ImportPage, session: ImportSummary): Promise<void> {
  Object.assign(page.state, { session, mcId: session.mcId, read: null, view: null });
  await openLine(page, session.cursor);
  page.go('sync');
}

/** The imports that wait are asked for at each painting, and fill their place when they are known. */
async function fillWaiting(page: ImportPage, host: HTMLElement): Promise<void> {
  // A failed request counts as an empty list, so the rest of the step stays usable without the
  // waiting imports.
  const sessions = await bridge.importSessions(null).catch(() => []);
  // Another painting may have replaced this host during the wait; that painting made its own
  // request and fills its own place.
  if (!host.isConnected) return;
  const rowsOf = (isOpen: boolean, title: string, rowOf: typeof waitingRow): HTMLElement | false => {
    // Whatever is not `open` goes to the second card. With one open session and two others, the
    // first call lists one and the second lists two; a group with none gives false and no card.
    const listed = sessions.filter(({ status }) => (status === 'open') === isOpen);
    return listed.length > 0 && card({ title, flush: true }, list(listed.map((session) => rowOf(page, session))));
  };
  const open = rowsOf(true, 'Continue where you left off', waitingRow);
  const written = rowsOf(false, 'Synced, with something to look at', leftOverRow);
  fill(host, (open || written) && stack({ gap: 4 }, open, written));
}

/**
 * Runs behind the queued readings, so it takes `read` and `mcId` from the state now, not from the
 * moment of the click.
 */
async function start(page: ImportPage): Promise<void> {
  const { read, mcId } = page.state;
  // The button was enabled by an earlier painting, and a reading since then may have lost a needed
  // column or the file may have no lines. A second press queued behind a successful start finds
  // `read` null and stops here as well.
  if (!read || !mcId || !mayStart(read)) return;
  const { path, platform, mapping, options } = read;
  const session = await page.run(() => bridge.importStart(path, mcId, platform, mapping, options), 'Starting…');
  if (!session) return;
  Object.assign(page.state, { session, read: null, view: null });
  await openLine(page, 0);
  page.go('lines');
}

function footer(page: ImportPage): Child[] {
  const { read, mcId } = page.state;
  if (!read) return [];
  const lines = formatCount(read.lines);
  return [
    el('span', { class: 'k-truncate' }, strong(lines), ` documents in ${read.fileName}`),
    spacer(),
    button(`Start line by line (${lines})`, {
      kind: 'primary',
      disabled: !mcId || !mayStart(read),
      // Queued, so that a change of column or option made just before the press is read first and
      // the import starts from its result.
      onClick: () => afterReading(() => start(page)),
    }),
  ];
}

function whatHappens(): HTMLElement {
  return card(
    { title: 'What happens' },
    el(
      'ol',
      { class: 'iw-numbered' },
      WHAT_HAPPENS.map((text) => el('li', {}, text)),
    ),
  );
}

export function paintSource(page: ImportPage): void {
  const { read } = page.state;
  const waiting = el('div', { class: 'iw-waiting' });
  fill(
    page.body,
    intro(
      'Bring in invoices and receipts from another platform',
      'Choose the company, then the export. Each line is matched to its payment and its file one at a time — nothing is written, and nothing leaves this Mac, until you press Sync at the end.',
    ),
    row(
      { class: 'iw-halves', align: 'start' },
      stack({ gap: 4 }, companyCard(page), waiting),
      stack({ gap: 4 }, read ? readPanel(page, read) : whatHappens()),
    ),
  );
  fill(page.foot, footer(page));
  // Not awaited: the page stands at once, and the left column gains its cards when the sessions
  // are known.
  void fillWaiting(page, waiting);
}
