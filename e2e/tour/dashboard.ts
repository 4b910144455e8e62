/*
 * Builds named stops whose `go` brings the demo app's window to one state of the dashboard.
 * `overview` turns a company, a person, a size and a list of widgets into a stop. Where widgets
 * are given, it saves them as the company's layout through the bridge first, and then opens the
 * tab through `openOverview`. Two stops are written out by hand: one ends in widget editing, the
 * other on the company tab.
 */
import type { DemoCompanyName, DemoPersonName } from '#sandbox/demo/people';
import { unique } from '#shared/collections';
import type { AppWindow } from '#testing/window/app';
import { press } from '#testing/window/controls';
import { companyId, openTab } from '#testing/window/demo';
import type { Stop } from '#testing/window/tour';

/** The widgets of a yacht that are drawn at each size. */
const SMALL = ['cash', 'tax', 'docs', 'payroll', 'payments', 'coming', 'auto', 'documentation', 'month', 'assets'];
/**
 * 'cash' stands here and in SMALL, so a stop that joins the two lists has to pass them through
 * `unique`: 10 and 8 ids become 17.
 */
const LARGE = ['cash', 'needs', 'flow', 'budget', 'spend', 'network', 'expiring', 'where'];
/** Those that only one kind of company has. */
const SHORE = ['fleet', 'subsidiaries'];
const HOLDING = ['consolidated', 'owned', 'budgets'];
const PERSONAL = ['owed'];
/**
 * Sent as `known` with each layout that `overview` saves, whichever ids that layout shows.
 */
const ALL = [...SMALL, ...LARGE, ...SHORE, ...HOLDING, ...PERSONAL];

interface View {
  company: DemoCompanyName;
  as?: DemoPersonName;
  /**
   * Takes effect only together with `ids`: without them no layout is saved and the size goes
   * unused.
   */
  size?: 's' | 'm' | 'l';
  /** The widgets; the company's usual ones unless given. */
  ids?: string[];
}

function overview(name: string, { company, as, size, ids }: View): Stop {
  return {
    name,
    as,
    fullPage: true,
    async go(app) {
      if (ids) {
        // Every widget gets the same size: PERSONAL at 'l' becomes `[{ id: 'owed', size: 'l' }]`.
        const body = { widgets: ids.map((id) => ({ id, size })), known: ALL };
        // The save is awaited before the tab opens, so the layout is already stored when the
        // dashboard loads.
        await app.bridge.recordsSave(await companyId(app, company), 'dashboard_layout', { body });
      }
      await openOverview(app, company);
    },
  };
}

async function openOverview(app: AppWindow, company: DemoCompanyName): Promise<void> {
  await openTab(app, { company });
  // Callers go on to press controls or end here, so the grid has to be on the page first.
  await app.page.locator('.db-grid').waitFor();
}

export const stops: Stop[] = [
  overview('vessel', { company: 'aurelia' }),
  overview('shore', { company: 'management' }),
  overview('holding', { company: 'holding' }),
  overview('personal', { company: 'personal', as: 'owner' }),
  {
    name: 'editing',
    async go(app) {
      await openOverview(app, 'aurelia');
      await press(app.page, 'Edit widgets');
    },
  },
  {
    name: 'company',
    fullPage: true,
    async go(app) {
      await openTab(app, { company: 'holding', tab: 'company' });
      await app.page.getByText('40% held by others').waitFor();
    },
  },
  overview('vessel-small', { company: 'aurelia', size: 's', ids: SMALL }),
  overview('vessel-medium', { company: 'aurelia', size: 'm', ids: unique([...SMALL, ...LARGE]) }),
  overview('vessel-large', { company: 'aurelia', size: 'l', ids: LARGE }),
  overview('shore-medium', { company: 'management', size: 'm', ids: SHORE }),
  overview('shore-large', { company: 'management', size: 'l', ids: SHORE }),
  overview('holding-medium', { company: 'holding', size: 'm', ids: HOLDING }),
  overview('holding-large', { company: 'holding', size: 'l', ids: HOLDING }),
  overview('personal-small', { company: 'personal', as: 'owner', size: 's', ids: PERSONAL }),
  overview('personal-large', { company: 'personal', as: 'owner', size: 'l', ids: PERSONAL }),
];
