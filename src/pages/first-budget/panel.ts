/** The first budget: a year's figure for each category of the ledger, against what was spent. */
import '../budget/frame/frame.css';
import '../budget/parts/parts.css';
import './first.css';
import { can } from '#pages/companies/access';
import { followMoney } from '#pages/companies/money-news';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { copyAndSay } from '#pages/kit/copy-button';
import { el, fill } from '#pages/kit/el';
import { select } from '#pages/kit/field';
import { spacer, toolbar } from '#pages/kit/layout';
import { coalesced, until } from '#pages/kit/lifetime';
import { type MenuEntry, menuButton } from '#pages/kit/menu';
import { redraw } from '#pages/kit/redraw/redraw';
import { whenLanded } from '#pages/kit/redraw/timing';
import { failedState, loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { segmented } from '#pages/kit/tabs';
import { muted } from '#pages/kit/text';
import { toastError } from '#pages/kit/toast';
import { openBanking } from '#pages/navigation/ledger-link';
import { range } from '#shared/collections';
import { dayParts, utcDay } from '#shared/days';
import { chartView } from './chart-view';
import type { Panel } from './context';
import { addLine } from './editors';
import { asOfWords, budgetCsv, categoriesToAdd, type Report } from './model';
import { budgetSession, type Session } from './session';
import { tableView } from './table-view';

/**
 * Draws one company's budget year on a surface and keeps it current. A session holds the year and
 * does the reads and saves; its callbacks come back here to show loading, failure or figures, and
 * each drawing takes its state from `session.year()` at that moment. A sheet gets the table view,
 * other surfaces the chart. New reads follow from the toolbar's choices, from news of the plan or
 * the spending, and from saves. The year last shown stays in a module variable, so that a redraw
 * can return to it.
 */
const PERIODS = [
  { value: 'month', label: 'Monthly' },
  { value: 'quarter', label: 'Quarterly' },
  { value: 'year', label: 'Yearly' },
] as const;

/** The year on screen when it was last closed, for one that is drawn anew. */
let left: { mcId: number; fy: number } | null = null;

interface Opening {
  /** The fiscal year that runs. One that began in April is still last year's in February. */
  runningYear?: number;
  /** Drawn anew, as by the head's Refresh, it stays on the year that was chosen. */
  isRedrawn?: boolean;
}

/** Answers once the first report is drawn. */
export async function renderFirstBudget(surface: Surface, mcId: number, opening: Opening = {}): Promise<void> {
  const { signal, kind } = surface;
  const thisYear = dayParts(utcDay()).year;
  // The calendar year, by UTC, stands in when the caller passes no running year.
  const { runningYear = thisYear, isRedrawn } = opening;
  const isSheet = kind === 'sheet';
  const mayEdit = can(mcId, 'budget.edit');
  const [body, asOf] = [el('div', { class: 'fb-body' }), muted()];
  const status = el('span', { class: 'k-muted', role: 'status' });

  // The remembered year counts only for a redraw of the same company. If company 3 was closed on
  // 2023 and company 5 is drawn next, 5 opens on its running year.
  const firstYear = isRedrawn && left?.mcId === mcId ? left.fy : runningYear;
  // These callbacks reach buttons that are declared further down as constants, so no read may
  // start before `planButtons` has run. That is why the first read is the last step of the
  // function.
  const session = budgetSession(mcId, firstYear, {
    signal,
    reading() {
      body.ariaBusy = 'true';
      // A year that already has a report keeps its old figures on screen while the new ones are
      // read. Only a year without one falls through to the loading state.
      if (session.year().report) return;
      offerChanges();
      fill(asOf);
      whenLanded(body, () => fill(body, loadingState('Reading the categorised ledger…')));
    },
    landed() {
      settle();
      paint();
    },
    failed(error) {
      settle();
      // A failed read has set the report to null, so a retry passes through `reading` again and
      // shows the loading state.
      const failed = failedState(error, { title: 'Could not build the budget view', onRetry: session.read });
      whenLanded(body, () => fill(body, failed));
    },
    say: (...words) => fill(status, words),
  });
  const { suggestButton, addButton, copyButton } = planButtons(session);

  function offerChanges(): void {
    // Copying needs only a report, while the other two also need the right to edit. A reader
    // without it, with a report on screen, gets the copy button alone.
    copyButton.disabled = !session.year().report;
    for (const control of [suggestButton, addButton]) control.disabled = copyButton.disabled || !mayEdit;
  }

  function settle(): void {
    body.ariaBusy = null;
    offerChanges();
  }

  function paint(focus?: string): void {
    const { report, typed, open } = session.year();
    // A repaint can be asked for before a report is there, by Escape for one, or after the surface
    // has gone. Neither has anything to draw.
    if (!report || signal.aborted) return;
    fill(asOf, asOfWords(report));
    const { save, remove } = session;
    // `typed` and `open` are the year's own objects, not copies, so what an editor changes in them
    // is still there at the next paint.
    const panel: Panel = {
      ...{ mcId, mayEdit, typed, open, paint, save, remove, openLedger },
      // A field that outlives this drawing reads the report after it.
      get report() {
        // The fallback is the report of this drawing. It is needed when a later read has failed or
        // another year was chosen, as the session's report is null then.
        return session.year().report ?? report;
      },
    };
    whenLanded(body, () => {
      redraw(body, () => (isSheet ? tableView(panel) : chartView(panel)));
      // The field is looked up after the redraw, because it may exist only in the new drawing.
      // Without a match the focus stays as it is.
      if (focus) body.querySelector<HTMLElement>(`[data-field="${focus}"]`)?.focus();
    });
  }

  function openLedger(filter: Parameters<Panel['openLedger']>[0]): void {
    if (isSheet) surface.close();
    // `direction` comes after the spread, so the ledger shows outgoing lines whatever the given
    // filter says.
    openBanking(mcId, { filter: { ...filter, direction: 'out' } });
  }

  const actions = [suggestButton, addButton];
  const bar = toolbar(yearChoice(session, thisYear), periodChoice(session), asOf, isSheet && [spacer(), ...actions]);
  fill(surface.root, el('div', { class: 'k-view b2 fb' }, bar, body));
  if (!isSheet) surface.actions.append(...actions);
  fill(surface.footer, status, copyButton, isSheet && button('Close', { onClick: surface.close }));

  surface.onClose(() => {
    // Read at closing, so it is the year the person ended on and not the one first opened.
    left = { mcId, fy: session.year().fy };
  });
  surface.onEscape(() => {
    const { open } = session.year();
    // Escape closes an open note first and the sheet only at the next press. Off a sheet, with no
    // note open, it does nothing here.
    if (open.note) {
      open.note = null;
      paint();
    } else if (isSheet) {
      surface.close();
    }
  });
  const follow = coalesced(session.follow);
  until(
    signal,
    bridge.onBudgetChanged((company) => company === mcId && void follow().catch(toastError)),
  );
  followMoney(mcId, signal, coalesced(session.followSpending));
  // The wiring above has to be in place by now. A refused read does not reject here: the session
  // catches it and hands it to `failed`.
  await session.read();
}

function yearChoice(session: Session, thisYear: number): HTMLElement {
  // Indexes 0 to 3 turn 2025 into 2023, 2024, 2025 and 2026: two years back and one ahead.
  const years = range(4).map((index) => String(thisYear - 2 + index));
  const choice = select(
    years.map((value) => ({ value, label: value })),
    { value: String(session.year().fy), onChange: (value) => void session.showYear(Number(value)) },
  );
  return el('label', { class: 'k-row fb-year' }, muted('Fiscal year'), choice);
}

function periodChoice(session: Session): HTMLElement {
  // The starting value has to agree with the granularity that the session starts with, or the
  // control would name other periods than the first report holds.
  return segmented<Report['granularity']>(PERIODS, {
    label: 'Periods',
    value: 'month',
    onChange: (value) => void session.showPeriods(value),
  });
}

/** They are off until there is a plan to change. */
function planButtons(session: Session) {
  // Handed over as a function, so the categories come from the plan as it is when the menu asks,
  // after any lines added or removed since.
  function addEntries(): MenuEntry[] {
    const categories = categoriesToAdd(session.year().book.plan?.lines ?? []);
    if (categories.length === 0) return [{ heading: 'Every spend category already has a line' }];
    const entries = categories.map((label) => ({ label, onSelect: () => void addLine(session, label) }));
    return [{ heading: 'Add a budget line' }, ...entries];
  }
  function copy(): Promise<void> | undefined {
    const { report } = session.year();
    return report ? copyAndSay(budgetCsv(report), 'Budget table copied as CSV') : undefined;
  }
  return {
    suggestButton: button('Suggest from history', {
      title: 'Fill empty budget lines from the previous 12 months of categorised spend',
      disabled: true,
      onClick: session.suggest,
    }),
    addButton: menuButton('+ Add category', addEntries, { disabled: true }),
    copyButton: button('Copy CSV', { title: 'Copy the table as CSV', disabled: true, onClick: copy }),
  };
}
