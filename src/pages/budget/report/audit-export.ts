/** What the auditors get of a period, and the lock that keeps the period as they got it. */
import { bridge } from '#pages/kit/bridge';
import type { ActDecl, ChipDecl, DrawContext, ScreenBlock, ScreenRecord } from '#pages/kit/screens/blocks';
import { drawPage, openBlockSheet } from '#pages/kit/screens/hosts';
import { loadingState } from '#pages/kit/states';
import { toast } from '#pages/kit/toast';
import type { ExportAnswer, KnownLock } from '#shared/budget/service-reports/period-lock';
import { addDays, startOfMonth } from '#shared/days';
import { joinPresent } from '#shared/text';
import { dayAndMonth, dayLong, shortDayText } from '#shared/written-days';
import type { YearContext } from '../frame/context';
import { backButton, setAside } from '../frame/set-aside';
import { yearWindow } from '../frame/windows';
import { statusWords } from '../words/sentences';
import { header, type Viewer, viewerOf } from './frame';
import { isLocked, lockedCard, lockSheet, type PeriodLocked, personWords, unlockedCard } from './period-lock';
import { note, readWords, today } from './words';

/**
 * Rows for the card to list, nothing more: runExport sends only the two days and the receipts
 * choice, so editing this list does not change what is exported.
 */
const EXPORT_SHEETS = [
  'Transactions with their allocations, FX and VAT',
  'Budget against actual by line and month',
  'Versions and moves with their approvers',
  'The approvals log',
  'Bank, cash-box and APA reconciliations',
  'VAT summary',
  'Chart-of-accounts mapping with Xero, Sage or QuickBooks codes from the rules',
];

/** The days are empty until they are chosen. */
export interface ExportState {
  /**
   * The last day a new lock would cover. It is chosen apart from the export's own two days.
   */
  through: string;
  from: string;
  to: string;
  receipts: boolean;
  /**
   * The last export that succeeded. It stays listed when the days change or a later export is
   * refused.
   */
  done: ExportAnswer | null;
}

interface Shown {
  yacht: string;
  fy: number;
  /** The approved plan in words. */
  plan: string | null;
}

/**
 * On 2026-05-14 the last full month ends on 2026-04-30. For the year 2026 the export then runs
 * from 2026-01-01 to 2026-04-30; for 2025, already over, it runs to 2025-12-31. In January 2026
 * the last month lies before the year 2026, so that year also keeps its own end.
 */
export function startingState(plan: Parameters<typeof yearWindow>[0], docs: boolean): ExportState {
  const lastMonth = addDays(startOfMonth(today()), -1);
  const { from, to } = yearWindow(plan);
  const isRunning = from <= lastMonth && lastMonth <= to;
  return { through: lastMonth, from, to: isRunning ? lastMonth : to, receipts: docs, done: null };
}

/**
 * A single day is allowed, since only a first day after the last disables the button. Missing days
 * are checked first, so the hint names the right reason.
 */
function exportAct({ from, to }: ExportState): ActDecl {
  const isMissing = !from || !to;
  const hint = isMissing ? 'Pick the period first' : 'The first day comes before the last';
  return { id: 'export', label: 'Export', primary: true, disabled: isMissing || from > to, hint };
}

/**
 * Without the documents ability there is no checkbox at all, and startingState has already left
 * receipts off. The value '1' or an empty string is what `changed` turns back into a boolean.
 */
function receiptsBlocks({ docs }: Viewer, { receipts }: ExportState, lock: PeriodLocked | null): ScreenBlock[] {
  if (!docs) return [note('The receipts ZIP needs the documents ability (docs.read); the workbook goes without it.')];
  const sub = 'A ZIP of the receipts, each named by its transaction id';
  const value = receipts ? '1' : '';
  return [
    { k: 'fields', fields: [{ id: 'receipts', label: 'Receipts', kind: 'check', value, sub }] },
    ...(lock ? [] : [note('The ZIP needs the documents ability too; you have it.')]),
  ];
}

function exportCard({ yacht }: Shown, viewer: Viewer, lock: PeriodLocked | null, state: ExportState): ScreenBlock {
  const { from, to, receipts, done } = state;
  const files = viewer.docs && receipts ? 'Workbook and ZIP' : 'Workbook';
  // Only the end is compared: with a lock through 2026-04-30, an export to that day is within it
  // and one to 2026-05-31 is not. An empty end would pass as well, but the note that uses this
  // needs both days.
  const isAllLocked = lock !== null && to <= lock.through;
  const made = (done?.files ?? []).map(({ name, stored, kind }) => ({
    title: name,
    sub: stored ? 'in Records' : 'made; Records will list it once stored',
    chip: { text: kind === 'zip' ? 'ZIP' : 'Excel', tone: 'good' },
  }));
  return {
    k: 'card',
    title: 'Export · workbook and receipts',
    body: [
      {
        k: 'fields',
        fields: [
          { id: 'from', label: 'From', kind: 'date', value: from, half: true },
          { id: 'to', label: 'To', kind: 'date', value: to, half: true },
          { id: 'entity', label: 'Entity', kind: 'select', value: 'self', options: [{ value: 'self', label: yacht }] },
        ],
      },
      { k: 'sub', text: `The workbook · one Excel file for ${yacht} and the period` },
      { k: 'rows', rows: EXPORT_SHEETS.map((title) => ({ title })) },
      ...receiptsBlocks(viewer, state, lock),
      ...(lock
        ? []
        : [
            note(
              'Large exports run in the background and land in Records. One file covers at most 13 months: a longer period is refused (2914).',
            ),
          ]),
      { k: 'acts', acts: [exportAct(state)] },
      ...(from && to
        ? [note(`${files} for ${dayAndMonth(from)} – ${shortDayText(to)}${isAllLocked ? ' · the locked months' : ''}`)]
        : []),
      ...(made.length > 0 ? [{ k: 'rows', rows: made } as const] : []),
    ],
  };
}

export function exportScreen(
  shown: Shown,
  viewer: Viewer,
  lock: PeriodLocked | null,
  state: ExportState,
): ScreenRecord {
  const { fy, plan } = shown;
  const lockCard = lock ? lockedCard(lock, viewer) : unlockedCard(state.through, viewer);
  const purpose = `For the auditors and the accountant: everything behind the ${fy} figures, as one workbook per entity and period, and the receipts. ${personWords(viewer)}.`;
  const chips: ChipDecl[] = plan ? [{ text: plan, tone: 'good' }] : [];
  if (lock) {
    // Drops a closing year, so “30 April 2026” becomes “30 April”; words without one stay as they
    // are.
    const day = (lock.through_words ?? dayLong(lock.through)).replace(/ \d{4}$/, '');
    chips.push({ text: `Locked through ${day}`, tone: 'wine' });
  }
  return {
    title: 'Export for audit',
    crumbs: ['Budget', 'Export', ...(lock ? ['Period locked'] : [])],
    chips,
    blocks: [
      ...(lock ? [] : [note(purpose)]),
      { k: 'cols', cols: [[lockCard], [exportCard(shown, viewer, lock, state)]] },
    ],
  };
}

/**
 * The loading state stands until both the viewer and the lock are read, because the starting state
 * depends on the viewer's abilities. From then on the handlers change the shared variables and
 * call paint, which builds the whole page from them again.
 */
export async function openExport(ctx: YearContext): Promise<void> {
  const { mcId, fy, label: yacht, s } = ctx;
  const { plan } = ctx.report;
  const shown: Shown = { yacht, fy, plan: plan.status === 'approved' ? statusWords(plan) : null };
  const host = setAside(ctx, openExport);
  const vals: DrawContext['vals'] = {};
  /** Of the lock's sheet. After a refusal they are there again. */
  let typed: DrawContext['vals'] = {};
  // Has to be declared before readLock is first called, since that call assigns it.
  let known: KnownLock = { lock: null, at: null };
  let refusal: string | null = null;
  host.append(loadingState('Reading the period lock…'));

  const [viewer] = await Promise.all([viewerOf(mcId), readLock()]);
  const state = startingState(plan, viewer.docs);

  async function readLock(): Promise<void> {
    // A failed read replaces what was held with no lock, so the page is still drawn, with the card
    // for an unlocked period.
    known = await bridge.p3LockKnown(mcId, fy).catch((): KnownLock => ({ lock: null, at: null }));
  }

  function paint(): void {
    // The reads and acts are awaited, and the host may have left the page by then; painting would
    // also overwrite the head of whatever stands there now.
    if (!host.isConnected) return;
    const lock = isLocked(known.lock) ? known.lock : null;
    const screen = exportScreen(shown, viewer, lock, state);
    const read = readWords(known.at, known.offline === true) || 'The period lock could not be read';
    const refused: ScreenBlock[] = refusal ? [{ k: 'banner', tone: 'bad', title: refusal }] : [];
    header(s, screen, read, refresh, [backButton(ctx)]);
    drawPage(host, { blocks: [...refused, ...screen.blocks] }, { vals, on, changed }, `From this Mac’s log · ${read}`);
  }

  /** A refusal stands at the top of the page, and the button that led to it may be far below. */
  function showOutcome(refused: string | null): void {
    // Passing null clears an earlier refusal. A refresh or a changed field does not come through
    // here, so the banner outlasts those.
    refusal = refused;
    paint();
    if (refused) host.scrollIntoView();
  }

  async function refresh(): Promise<void> {
    await readLock();
    paint();
  }

  // Other ids, such as the entity with its single option, change no state but still repaint.
  function changed(id: string, value: string): void {
    if (id === 'receipts') state.receipts = value === '1';
    else if (id === 'through' || id === 'from' || id === 'to') state[id] = value;
    paint();
  }

  function on(act: string): unknown {
    if (act === 'export') return runExport();
    const isUnlock = act === 'unlock';
    // Unlocking names the day of the lock that is held, locking the day picked on the page. Any
    // act other than export and unlock ends up as locking.
    const through = (isUnlock && known.lock?.through) || state.through;
    const sheet = openBlockSheet(() => lockSheet(yacht, through, viewer, isUnlock), {
      vals: typed,
      async on() {
        // Null stands for unlocking, and a blank note becomes null too. The sheet closes even
        // after a refusal, which is then told on the page.
        await changeLock(isUnlock ? null : through, typed.note?.trim() || null);
        sheet.close();
      },
    });
    // Closes the sheet when the surface goes away; the sheet's own signal takes the listener off
    // again.
    s.signal.addEventListener('abort', sheet.close, { signal: sheet.signal });
  }

  async function changeLock(through: string | null, why: string | null): Promise<void> {
    // The reason is sent only when unlocking.
    const answer = await bridge.p3Lock(mcId, through, through ? null : why);
    if (answer.ok) {
      // Emptied only on success, so a refused note is still there when the sheet is reopened. The
      // lock is read again before showOutcome paints, or the page would show the old one.
      typed = {};
      await readLock();
      toast(through ? `Locked through ${answer.data.lock?.through_words ?? through}` : 'Period unlocked — logged');
    }
    showOutcome(answer.ok ? null : answer.error);
  }

  async function runExport(): Promise<void> {
    const { from, to, receipts } = state;
    const answer = await bridge.p3Export(mcId, fy, { from, to, receipts });
    if (answer.ok) {
      state.done = answer.data;
      // Read again so that the repaint shows the new files beside the lock as it now stands.
      await readLock();
      toast(joinPresent(['Export ready', answer.data.label]));
    }
    showOutcome(answer.ok ? null : answer.error);
  }

  paint();
}
