/** The accountant's home: how far each company is from closing the month that has ended. */
import './close.css';
import type { CloseHomeFacts, CloseMonth } from '#core/homes/records';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { el } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { coalesced } from '#pages/kit/lifetime';
import { repaint } from '#pages/kit/redraw/repaint';
import type { Surface } from '#pages/kit/surfaces';
import { type Column, table } from '#pages/kit/table';
import { toned, truncated } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { navigate } from '#pages/navigation/routes';
import { storedHolder } from '#pages/navigation/stored';
import { now } from '#shared/clock';
import { dayParts } from '#shared/days';
import { plural, pluralWord } from '#shared/text';
import { arrivalsNotice, followArrivals } from '../frame/arrivals';
import { homeButton, homeHeader, overviewLink, unreadable } from '../frame/header';
import { postCompanyNote } from '../frame/people';
import type { HomeContext } from '../registry';
import { askOperatorsText, type CloseCell, type CloseRow, closeLead, closeRow } from './rows';
import { threadCard } from './thread';

/**
 * Everything on the page comes from one read of the facts, and each later change goes through the
 * same reload, which reads again and repaints the root. The promise settles after the first such
 * run.
 */
export async function drawCloseHome({ root }: Surface, context: HomeContext): Promise<void> {
  const { mcIds, signal, showOverview } = context;
  const reload: () => Promise<void> = coalesced(async () => {
    // A failed read becomes null, which is painted as the unreadable page instead of rejecting.
    const facts = await bridge.roleHomeFacts('close', { mcIds }).catch(() => null);
    // The view may have been left during the read; painting then would write over whatever took
    // its place.
    if (signal.aborted) return;
    if (mustWait()) return;
    repaint(root, facts ? closePage(facts, reload, showOverview) : unreadable());
  });
  // This and reload need each other. Reload reads mustWait after its await, by which time the
  // constant is set; reading it earlier in that function could fail on the first run.
  const mustWait = followArrivals(root, signal, reload);
  await reload();
}

function closePage(facts: CloseHomeFacts, reload: () => Promise<void>, showOverview: () => void): HTMLElement {
  const { month, companies, threads } = facts;
  const rows = companies.map((company) => closeRow(company, month, now()));
  // A row that still arrives is in neither list: it can't be downloaded, and its operators aren't
  // asked.
  const complete = rows.filter((row) => row.complete);
  const waiting = rows.filter((row) => !row.complete && !row.isArriving);
  // The first thread gets a card to answer in; the rest are merely counted. With no threads, both
  // parts are left out.
  const [thread, ...others] = threads;
  const ask = homeButton('Ask the operators', {
    // The notes are sent before the facts are read again, so that the page can show what the
    // asking changed.
    onClick: async () => {
      await askOperators(waiting, month);
      await reload();
    },
  });
  const download = homeButton(`Download the ${complete.length} complete`, {
    kind: 'pri',
    onClick: () => downloadAll(complete, month),
  });
  // A company that is still to come can show that a payment went to it, which then needs no document.
  ask.disabled = waiting.length === 0 || rows.some(({ isArriving }) => isArriving);
  download.disabled = complete.length === 0;
  return el(
    'div',
    { class: 'rh-page' },
    homeHeader({
      eyebrow: `Tolvik · Accountant · ${plural(rows.length, 'company', 'companies')}`,
      title: `Close ${month.name}`,
      lead: closeLead(rows),
      side: [ask, download],
    }),
    arrivalsNotice(companies),
    card({ flush: true, class: 'ch-table' }, closeTable(rows, month)),
    thread && threadCard(thread, reload),
    others.length > 0 && el('p', { class: 'k-muted' }, othersWords(others.length)),
    overviewLink(showOverview),
  );
}

function othersWords(count: number): string {
  return `${count} more ${pluralWord(count, 'question')} this month — each is on its transaction in the Banking tab.`;
}

function closeTable(rows: readonly CloseRow[], month: CloseMonth): HTMLElement {
  // Turns a choice of cell into a column, so that the four state columns share one treatment of
  // tones.
  const cell = (title: string, cellOf: (row: CloseRow) => CloseCell): Column<CloseRow> => ({
    title,
    cell: (row) => toneCell(cellOf(row)),
  });
  return table({
    label: `The companies to close ${month.name} for`,
    rows,
    empty: 'No company to close yet — companies where you are the accountant appear here.',
    columns: [
      {
        title: 'COMPANY',
        width: 260,
        cell: ({ company, mcId }) => linkButton(truncated(company), () => navigate({ mcId, module: 'tax' })),
      },
      cell('BANK', ({ bank }) => bank),
      cell('DOCUMENTS', ({ documents }) => documents),
      cell('VAT', ({ vat }) => vat),
      { ...cell('OPEN QUESTIONS', ({ questions }) => questions), grow: true, wrap: true },
      {
        title: 'BUNDLE',
        // Goes by the same flag as the button for all complete companies, so both offer the same
        // bundles.
        cell: (row) =>
          row.complete
            ? linkButton('Download', () => downloadOne(row, month))
            : el('span', { class: 'k-muted' }, 'waiting'),
      },
    ],
  });
}

function toneCell({ text, tone }: CloseCell): HTMLElement {
  // Of the remaining tones, "muted" gets a class and "none" stays plain text.
  if (tone === 'ok' || tone === 'warn') return toned(tone, text);
  return el('span', { class: tone === 'muted' ? 'k-muted' : undefined }, text);
}

/**
 * Sends one note after another. A company whose note isn't posted is left out of the count, and
 * the loop goes on to the next.
 */
async function askOperators(waiting: readonly CloseRow[], month: CloseMonth): Promise<void> {
  let asked = 0;
  for (const row of waiting) {
    const text = askOperatorsText(row, month.name);
    if (await postCompanyNote(row.mcId, text, `Asked ${row.company}`)) asked++;
  }
  toast(asked > 0 ? `Asked the operators of ${plural(asked, 'company', 'companies')}` : 'Nothing was sent');
}

/**
 * A single bundle is revealed at once. Success is announced here; an error has its toast from
 * prepareBundle.
 */
async function downloadOne(row: CloseRow, month: CloseMonth): Promise<void> {
  if (await prepareBundle(row, month, true)) toast(`${row.company} — ${month.name} bundle prepared`);
}

/**
 * Prepares the bundles in turn and asks for just the last to be revealed, so that ten companies
 * don't open ten folders. The closing toast counts those that succeeded.
 */
async function downloadAll(complete: readonly CloseRow[], month: CloseMonth): Promise<void> {
  let prepared = 0;
  let isOpen = false;
  for (const row of complete) {
    // Compares the row objects themselves, so two companies of the same name can't be confused.
    const isLast = row === complete.at(-1);
    if (!(await prepareBundle(row, month, isLast))) continue;
    prepared++;
    // Set on success alone. If the third of three fails, this stays false from the second, and the
    // toast tells of two bundles without claiming an open folder.
    isOpen = isLast;
  }
  const done = `${plural(prepared, 'bundle')} prepared`;
  if (prepared > 0) toast(isOpen ? `${done} — the last folder is open` : done);
  else toast('No bundle was prepared', { tone: 'error' });
}

/** Answers whether there is a bundle. Why there is none has been told. */
async function prepareBundle({ mcId, company }: CloseRow, month: CloseMonth, reveal: boolean): Promise<boolean> {
  // The label takes its year from the month's last day, not from today: a December closed in
  // January keeps its own year.
  const { from, to, name } = month;
  try {
    const { files } = await bridge.taxesPrepareBundle(mcId, {
      from,
      to,
      rangeLabel: `${name} ${dayParts(to).year}`,
      countries: [],
      clientLabel: company,
      accountHolder: await storedHolder(mcId),
      transactions: [],
      accounts: [],
      reveal,
    });
    return files.length > 0;
  } catch (error) {
    // The error ends here, so that one company's failure doesn't stop the bundles after it.
    toast(`${company}: ${ipcErrorText(error)}`, { tone: 'error' });
    return false;
  }
}
