/** Who draws what: the budget's pages in the order in which they are asked, the side panel's flows, and the slots. */
import { nextTopUpCard } from '#pages/cash/forecast/next-top-up';
import { cashBody, cashHead } from '#pages/cash/forecast/screen';
import type { Content } from '#pages/kit/el';
import { changesFlow, proposeFlow, reviseFlow } from './approval/flows';
import { approvalHead, approvalNote, approvalView } from './approval/page';
import { notStartedPeriod, periodHead, periodMonthsView } from './calendar/period-months';
import { isRevisingPage, revisingView } from './calendar/revising/page';
import { calendarView } from './calendar/screen';
import { chartersHead, chartersView } from './charter/weeks/page';
import { draftHead, draftNote, draftView } from './draft/editor/page';
import { proposeSheet } from './draft/propose-sheet';
import { seedFlow } from './draft/start-year';
import { previewView } from './draft/start-year/preview';
import { isDraftEditor } from './draft/state';
import {
  type BudgetContext,
  type BudgetView,
  type Head,
  hasReport,
  isRunningYear,
  type Slots,
  type YearContext,
} from './frame/context';
import type { Flows } from './frame/side-panel';
import { isZoomed } from './frame/windows';
import { revisingHead } from './header';
import { notStartedYear, yearLinesHead, yearLinesView } from './lines/coming-year';
import { deptHead, deptView } from './lines/department';
import { groupHead, groupView } from './lines/group';
import { operationalView, plannedView } from './lines/running-year/page';
import { linesHead, linesView, runningHead } from './lines/table';
import { gridHead, gridView } from './overview/grid/page';
import { legacyOverview } from './overview/summary';
import { yearView } from './overview/year';
import { zoomView } from './overview/zoom/page';
import { isLwYearPage, lwYearView } from './owner/year-view';
import { isProposedPage, proposedHead, proposedView } from './proposal/proposed';
import { isYearAgainPage, yearAgainHead, yearAgainNote, yearAgainView } from './proposal/year-again';
import { exportButton, maintenanceHead, maintenanceView, ownerReportButton } from './report/in-budget';
import { notStarted, yearVersionsHead, yearVersionsView } from './versions/coming-year';
import { moveFlow } from './versions/move-sheet';
import { hasRunningVersions, runningVersionsHead, runningVersionsView } from './versions/running-year';
import { versionsView } from './versions/summary';

/**
 * Chooses which page draws a budget view. pageFor walks PAGES from the top and takes the first
 * entry that lists the view and whose condition holds, so narrow cases must stand above general
 * ones. Entries that need the year's report go through ofYear, which adds that test to the page's
 * condition and to each of its callbacks. noteOf then takes the chosen page and finds its footer
 * words. The flows and slots are plain tables that connect names to functions from other modules.
 */
export interface Page<Context = BudgetContext> {
  views: readonly BudgetView[];
  /**
   * An entry without this condition accepts its views in any state, so an entry for the same view
   * placed below it would never be reached.
   */
  when?: (ctx: Context) => boolean;
  draw: (ctx: Context) => Content;
  head?: (ctx: Context) => Head | null;
  /** Words for the footer. */
  note?: (ctx: Context) => string | null;
}

/** A page that needs the year's report. In a year without one, the first-day page stands in its place. */
function ofYear({ views, when, draw, head, note }: Page<YearContext>): Page {
  return {
    views,
    // The report is tested first, so the page's own condition only ever receives a context that
    // has one. Without a report the entry is skipped and the search goes on: "versions" then ends
    // at versionsView, whose entry is not wrapped.
    when: (ctx) => hasReport(ctx) && (when?.(ctx) ?? true),
    // The report is tested again because the outer context type does not promise one. A direct
    // call without a report draws nothing and returns false.
    draw: (ctx) => hasReport(ctx) && draw(ctx),
    // Turns false and undefined into the null that the Page type allows, whether the report or the
    // head function is absent.
    head: (ctx) => (hasReport(ctx) && head?.(ctx)) || null,
    // An empty note also becomes null here, which lets noteOf move on to its fallback.
    note: (ctx) => (hasReport(ctx) && note?.(ctx)) || null,
  };
}

/** The first page that lists the view and whose `when` holds is drawn. */
const PAGES: readonly Page[] = [
  { views: ['planned', 'operational', 'lines'], when: (ctx) => ctx.preview !== null, draw: previewView },

  ofYear({ views: ['overview'], when: notStartedPeriod, draw: periodMonthsView, head: periodHead }),
  ofYear({ views: ['overview'], when: isLwYearPage, draw: lwYearView }),
  ofYear({ views: ['overview'], when: isYearAgainPage, draw: yearAgainView, head: yearAgainHead }),
  ofYear({ views: ['overview'], when: isProposedPage, draw: proposedView, head: proposedHead }),
  ofYear({ views: ['overview'], when: (ctx) => isRunningYear(ctx) && isZoomed(ctx), draw: zoomView }),
  ofYear({ views: ['overview'], when: isRevisingPage, draw: revisingView, head: revisingHead }),
  ofYear({ views: ['overview'], when: isRunningYear, draw: yearView }),
  ofYear({ views: ['overview'], draw: legacyOverview }),

  ofYear({ views: ['planned', 'operational'], when: isDraftEditor, draw: draftView, head: draftHead, note: draftNote }),
  ofYear({ views: ['planned', 'operational'], when: notStartedYear, draw: yearLinesView, head: yearLinesHead }),
  ofYear({ views: ['planned'], when: isRunningYear, draw: plannedView, head: runningHead }),
  ofYear({ views: ['operational'], when: isRunningYear, draw: operationalView, head: runningHead }),
  ofYear({ views: ['planned', 'operational', 'lines'], draw: linesView, head: linesHead }),

  ofYear({ views: ['grid'], draw: gridView, head: gridHead }),
  { views: ['calendar'], draw: calendarView },

  ofYear({ views: ['versions'], when: notStarted, draw: yearVersionsView, head: yearVersionsHead }),
  ofYear({ views: ['versions'], when: hasRunningVersions, draw: runningVersionsView, head: runningVersionsHead }),
  { views: ['versions'], draw: versionsView },

  ofYear({ views: ['group'], draw: groupView, head: groupHead }),
  { views: ['dept'], draw: deptView, head: deptHead },

  { views: ['approval'], draw: approvalView, head: approvalHead, note: approvalNote },

  ofYear({ views: ['charters'], draw: chartersView, head: chartersHead }),
  ofYear({ views: ['maintenance'], draw: maintenanceView, head: maintenanceHead }),

  { views: ['cash'], draw: cashBody, head: cashHead },
];

export const FLOWS: Flows = {
  seed: seedFlow,
  // The sheet is asked first. If it returns nothing usable, the general proposal flow takes the
  // same context and panel.
  propose: (ctx, panel) => proposeSheet(ctx, panel) || proposeFlow(ctx, panel),
  revise: reviseFlow,
  changes: changesFlow,
  move: moveFlow,
};

export const SLOTS: Slots = {
  ownerReport: ownerReportButton,
  export: exportButton,
  nextTopUp: nextTopUpCard,
};

/**
 * Order decides between entries that both fit. A running year that is zoomed in and meets none of
 * the earlier overview conditions gets zoomView, even if it is also being revised, because that
 * entry stands above revisingView and yearView. The result is undefined when no entry fits.
 */
export function pageFor(ctx: BudgetContext): Page | undefined {
  return PAGES.find(({ views, when }) => views.includes(ctx.view) && (when?.(ctx) ?? true));
}

/** Words for the footer. */
export function noteOf(ctx: BudgetContext, page: Page | undefined): string | null {
  // The fallback is asked whenever the page gives null, has no note function, or was not found at
  // all. yearAgainNote therefore has to cope with contexts from other views, and with a year that
  // has no report.
  return page?.note?.(ctx) ?? yearAgainNote(ctx);
}

/**
 * Looks only at the listed views and ignores the conditions, so true does not promise that pageFor
 * will find a page. The "grid" view, for example, is listed only through ofYear: without a report
 * this still returns true while pageFor returns undefined.
 */
export function hasPage(view: BudgetView): boolean {
  return PAGES.some(({ views }) => views.includes(view));
}
