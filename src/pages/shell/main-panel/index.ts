/** Turns each route into a mounted screen, or says why it cannot. */
import './main-panel.css';
import { Lock } from 'lucide';
import { onIdentity, reloadIdentity } from '#pages/account/identity';
import { removeManagedClientFlow } from '#pages/bank/connections/remove';
import { showForClient } from '#pages/bank/frame/show';
import { companyLabelOf, companyModules, companyRows, labelOf, onCompanies } from '#pages/companies/roster';
import { moduleFor } from '#pages/companies/tabs';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { runApart } from '#pages/kit/listeners';
import { onPageEvent } from '#pages/kit/page-events';
import { emptyState } from '#pages/kit/states';
import { type WindowSurface, windowSurface } from '#pages/kit/surfaces';
import { uiLog } from '#pages/kit/ui-log';
import { region } from '#pages/navigation/frame';
import { ledgerFilterOf, openBanking } from '#pages/navigation/ledger-link';
import { type Dispose, emptyLine, loadWhenIdle, type ModuleDefinition } from '#pages/navigation/modules';
import { getRoute, isTopLevel, navigate, type Origin, onRoute, type Route } from '#pages/navigation/routes';
import { setSelectedManagedClient } from '#pages/navigation/selection';
import { NOT_LISTED } from '#shared/abilities';
import { after } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { ensureEyebrows, groupHeadTools, initHeadFit, setHeaderMeta, setTitle } from '../frame/head';
import { setHeaderKind } from '../frame/kind-eyebrow';
import { initHeadRefresh, redrawUnlessWriting, setHeadRefresh } from '../header-refresh';
import { onSeats } from '../seats';
import { followArrival, heldBackState, isHeldBack, untilHere } from './arrival';
import { bankingParts, paintBankingTabs } from './banking';
import { applyMarks, panelMarks } from './marks';
import { type Plan, planOf } from './plan';
import { placeBanner, stateBanner } from './state-banner';

/** Where a person sees what is to be paid, and what was. Somebody may have paid it in the bank's own app. */
const PAYMENT_SCREENS = ['dashboard', 'bank', 'payments', 'topay', 'payroll'];

/** By then the screen that the person opened has mostly been drawn. */
const LOAD_OTHERS_AFTER_MS = SECOND_MS;

/**
 * One opening of a route: its plan, together with the route and what caused it. The origin decides
 * whether a bank may be asked.
 */
interface Visit extends Plan {
  route: Route;
  origin: Origin;
}

/**
 * What unmount needs to take a screen down. The dispose is missing while the module is still
 * mounting, and stays missing if it returns none.
 */
interface Screen {
  surface: WindowSurface;
  abort: AbortController;
  dispose?: Dispose;
}

/**
 * The one screen that holds a surface. It is null while the bank accounts are shown, since
 * showForClient draws those without one.
 */
let active: Screen | null = null;
/**
 * The rights the present screen was drawn with, against which followRights compares. Null until
 * the first route is mounted.
 */
let shownRights: { panel: Plan['panel']; marks: string } | null = null;
/** The company whose bank its panel holds, also while another screen is shown. */
let bankOf: number | null = null;

/**
 * Sets up the head and the bank panel's extra parts before it listens for routes, as mount writes
 * into both.
 */
export function initHost(): void {
  groupHeadTools();
  initHeadRefresh();
  ensureEyebrows();
  initHeadFit();
  bankingParts();
  onRoute((route, _previous, origin) => void mount(route, origin));
  for (const subscribe of [onIdentity, onSeats, onCompanies]) subscribe(followRights);
  onPageEvent('quendrill:open-bank', ({ managedClientId, day }) =>
    openBanking(managedClientId, { bank: managedClientId, filter: { dateFrom: day, dateTo: day } }),
  );
  // Carries the bank chosen inside the panel over into the route. The origin is 'event', so the
  // mount that follows asks no bank for fresh data. A filter reported for another company or
  // module than the one on screen is dropped.
  onPageEvent('quendrill:bank-filtered', ({ company, bank }) => {
    const { mcId, module } = getRoute();
    if (mcId === company && module === 'bank') navigate({ mcId, module, params: { bank: bank?.toString() } }, 'event');
  });
}

/**
 * The marks become one string so that they compare by value; two arrays with the same content
 * would never be equal. The sub-tabs count only on the bank panel, where they are drawn.
 */
function rightsOf({ panel, grant, parts, subs }: Plan) {
  return { panel, marks: JSON.stringify([panelMarks(grant), parts, panel === 'bank' && subs]) };
}

/**
 * A screen must not go on offering what the person has just lost, nor refusing what they have gained. Where it stays open to
 * them, a form that is being filled in is left alone: what they may no longer do is refused when they save it.
 */
function followRights(): void {
  // Nothing has been drawn yet, and the first mount will read the rights itself.
  if (shownRights === null) return;
  const { panel, marks } = rightsOf(planOf(getRoute()));
  // Banking navigates by itself, because redrawUnlessWriting does nothing while the module panel
  // is hidden. Another panel that stays the same but has new marks goes through it and may be
  // passed over for a form; shownRights then keeps its old value, so the next notice tries again.
  if (panel !== shownRights.panel || panel === 'bank') {
    if (panel !== shownRights.panel || marks !== shownRights.marks) navigate(getRoute(), 'event');
  } else if (marks !== shownRights.marks) redrawUnlessWriting();
}

/**
 * Takes the old screen down, dresses the panels, then picks what fills them. Whatever follows a
 * wait must first check that the route is still the one on screen, since a later mount may have
 * taken over.
 */
async function mount(route: Route, origin: Origin): Promise<void> {
  unmount();
  const visit = { ...planOf(route), route, origin };
  const { mcId, module } = route;
  // Leaves before anything is dressed; the new route brings its own mount. Cash that gives way to
  // the bank counts as an 'event', so this detour does not ask the bank as a person's own step
  // would.
  if (visit.instead) return navigate({ mcId, module: visit.instead }, module === 'cash' ? 'event' : origin);
  shownRights = rightsOf(visit);
  dressPanels(visit);
  // A screen for all companies leaves the last chosen company selected.
  if (mcId !== null) setSelectedManagedClient(mcId);
  // Only what is synced first and read ahead depends on it.
  bridge.syncLogPrefer(mcId).catch(() => null);
  // Redraws and other events do not ask the banks again; only a person's own step onto one of
  // these screens does.
  if (mcId !== null && origin === 'user' && PAYMENT_SCREENS.includes(module)) {
    bridge.paymentReadBanks(mcId).catch(() => null);
  }
  if (mcId !== null) after(LOAD_OTHERS_AFTER_MS, () => void loadWhenIdle(companyModules(mcId)));

  // These two come before the question of arrival: neither shows the company's data, so neither
  // has to wait for it.
  if (visit.panel === 'colleagues') return showColleagues(visit);
  if (visit.panel === 'refused') return showRefusal(visit);
  const isEarly = mcId !== null && (await isHeldBack(route));
  // The person may have moved on while the answer was awaited, and the panels then belong to a
  // later mount.
  if (getRoute() !== route) return;
  if (isEarly) await showHeldBack(mcId, visit);
  else if (visit.panel === 'bank' && mcId !== null) await showBanking(mcId, visit);
  else await showModule(visit);
}

/**
 * Safe to call with nothing active. The bank's own body is not emptied here, which is why bankOf
 * may go on naming its company.
 */
function unmount(): void {
  if (!active) return;
  const { abort, dispose, surface } = active;
  // Cleared before the rest, so that a module still mounting finds itself replaced and disposes of
  // its own result in mountEntry.
  active = null;
  // Aborted before the surface goes, so that late answers can no longer write into the shared
  // head.
  abort.abort();
  if (dispose) runApart(dispose);
  surface.dispose();
  for (const slot of [region('tc-body'), region('tc-actions'), bankingParts().body, bankingParts().actions]) fill(slot);
}

/**
 * Prepares everything around the screen: which panel is seen, the refresh control, the marks and
 * the banner. It runs before the content is known, and again with altered values when a screen is
 * held back.
 */
function dressPanels(visit: Visit): void {
  const { route, grant, panel, hidesRefresh } = visit;
  const { mcId } = route;
  const bankOn = panel === 'bank';
  const [modulePanel, bankPanel] = [region('tc-panel'), region('panel-portal')];
  const marks = panelMarks(grant);
  const banner = stateBanner(mcId, grant);
  modulePanel.hidden = bankOn;
  // Seen at once only if it already holds this company's bank. Going from company 4 to company 7,
  // bankOf is still 4, so the panel stays hidden until showBanking has changed it.
  bankPanel.hidden = !bankOn || bankOf !== mcId;
  setHeadRefresh(mcId, { hidden: hidesRefresh });
  setHeaderKind(mcId, { bank: bankOn });
  applyMarks(modulePanel, marks.module);
  applyMarks(bankPanel, marks.bank);
  showBanner(visit, banner);
  // The notice of arrival uses the same place, so it is followed only when the company's state has
  // no banner of its own.
  if (!banner) void followArrival(route, (notice) => showBanner(visit, notice));
}

/**
 * Each call settles both panels, with null for the one not in use.
 */
function showBanner({ panel }: Visit, banner: HTMLElement | null): void {
  const bankOn = panel === 'bank';
  placeBanner(region('tc-panel'), region('tc-body'), bankOn ? null : banner);
  placeBanner(region('panel-portal'), region('bank-body'), bankOn ? banner : null);
}

/**
 * Makes the new screen the active one without taking down the old, so unmount must have run
 * before.
 */
function activate(options: Parameters<typeof windowSurface>[0]): Screen {
  const abort = new AbortController();
  // The head is shared: a screen that answers after the person has left must not write into it.
  const whileShown =
    <Args extends unknown[]>(paint?: (...args: Args) => void) =>
    (...args: Args) => {
      if (!abort.signal.aborted) paint?.(...args);
    };
  // Spread after the options below, so that the guarded versions replace the plain ones.
  const head = { setTitle: whileShown(options.setTitle), setHeader: whileShown(options.setHeader) };
  active = { surface: windowSurface({ ...options, ...head }), abort };
  return active;
}

/**
 * The crumb is given as a function because it can depend on the title, which the module may set
 * later.
 */
function activateModulePanel({ mcId }: Route, crumbFor: (title: string) => string): Screen {
  return activate({
    host: region('tc-body'),
    actions: region('tc-actions'),
    setTitle: (title, chip, subtitle) => setTitle(crumbFor(title), title, chip, subtitle),
    setHeader: setHeaderMeta,
    close: () => navigate({ mcId, module: mcId === null ? 'home' : 'dashboard' }),
  });
}

/**
 * The sentence for a frozen copy does not send the person to a manager, as the one about the role
 * does.
 */
function showRefusal({ route, kind, grant }: Visit): void {
  const label = labelOf(route.mcId);
  const title = moduleFor(route.module, kind)?.title ?? (route.module === 'bank' ? 'Banking' : 'this module');
  const { surface } = activateModulePanel(route, () => label);
  const sentence =
    grant?.state === 'frozen'
      ? `${title} is off in a read-only copy.`
      : `Your role in ${label || 'this company'} doesn’t include ${title} — ask a manager to change your role.`;
  surface.setTitle(title);
  fill(surface.root, emptyLine(sentence));
}

/** Whoever has just been given a part in the company sees it as soon as the service says so. */
function showColleagues({ route }: Visit): void {
  const { surface } = activateModulePanel(route, () => '');
  surface.setTitle(companyLabelOf(route.mcId));
  // A company that is not among the rows gives no remove action, and so no button.
  const company = companyRows().find(({ id }) => id === route.mcId);
  const remove = company && (() => removeManagedClientFlow(company.primary, company.banks));
  const actions = remove && button('Remove it from this Mac…', { onClick: remove });
  const text = 'It came to this Mac when somebody else signed in.';
  fill(surface.root, emptyState({ icon: Lock, title: NOT_LISTED, text, actions }));
  // If the reloaded identity changes the plan, followRights opens the route anew. If the request
  // fails, this notice simply stays.
  bridge.companiesRefresh().then(reloadIdentity, () => null);
}

/**
 * Stands in for the screen until the company is here or the person asks to see it early.
 */
async function showHeldBack(company: number, visit: Visit): Promise<void> {
  const { route, origin, kind } = visit;
  // Dressed as a module even when the bank was asked for, because the notice is drawn in the
  // module panel, which the bank's plan would hide.
  dressPanels({ ...visit, panel: 'module', hidesRefresh: true });
  const { surface } = activateModulePanel(route, () => companyLabelOf(company));
  surface.setTitle(moduleFor(route.module, kind)?.title ?? 'Banking');
  fill(
    surface.root,
    heldBackState(company, () => navigate(route, origin)),
  );
  await untilHere(route);
  // Mounts with the first origin, so a bank opened by the person still counts as their own step
  // after the wait.
  if (getRoute() === route) await mount(route, origin);
}

/**
 * Serves both sub-tabs: the bank is prepared in either case, and the cash book is then mounted
 * beside it in a body of its own.
 */
async function showBanking(company: number, visit: Visit): Promise<void> {
  const isCash = visit.route.module === 'cash';
  paintBankingTabs(company, visit.subs, isCash ? 'cash' : 'bank');
  region('panel-portal').querySelector('.tc-bank-back')?.remove();
  setTitle(companyLabelOf(company), 'Banking');
  // Set before the wait, so that opening the same company again meanwhile keeps the panel in view.
  bankOf = company;
  region('panel-portal').hidden = false;
  const { params = {} } = visit.route;
  const link = { account: params.account, card: params.card, filter: ledgerFilterOf(params) };
  // A missing bank must stay undefined, since Number would turn it into NaN.
  const bank = params.bank ? Number(params.bank) : undefined;
  // Only the person's own step may ask a bank.
  await showForClient(company, isCash ? { live: false } : { ...link, bank, live: visit.origin === 'user' });

  // Read again after the wait: activating for a route already left would displace the newer
  // screen. The bank tab ends here, with no active screen.
  const cashBook = isCash && getRoute() === visit.route ? moduleFor('cash', visit.kind) : undefined;
  if (!cashBook) return;
  const { body, actions, note } = bankingParts();
  const screen = activate({
    host: body,
    actions,
    // The head keeps the title 'Banking' set above, whatever the cash book calls itself.
    setTitle() {},
    // Of the cash book's header only the presence of chips is used: it brings out the note beside
    // the tabs.
    setHeader({ chips }) {
      note.hidden = !chips?.length;
    },
    close: () => navigate({ mcId: company, module: 'bank' }),
  });
  await mountEntry(cashBook, screen, visit);
}

/**
 * The screen is activated even when the module does not exist, so that the next unmount clears the
 * line shown in its place.
 */
async function showModule(visit: Visit): Promise<void> {
  const { route, kind } = visit;
  const entry = moduleFor(route.module, kind);
  const screen = activateModulePanel(route, (title) => crumbOf(route, title));
  if (!entry) {
    setTitle(companyLabelOf(route.mcId), 'Not available yet');
    return fill(screen.surface.root, emptyLine('This module is not in this build yet.'));
  }
  screen.surface.setTitle(entry.title, entry.beta ? 'Beta' : null);
  await mountEntry(entry, screen, visit);
}

/**
 * With no company, a top-level screen stands under 'All companies', except the one with that very
 * title. Within a company the dashboard has no crumb, and other modules carry the company's name,
 * or their own title if it has none.
 */
function crumbOf({ mcId, module }: Route, title: string): string {
  if (mcId === null) return isTopLevel(module) && title !== 'All companies' ? 'All companies' : '';
  return module === 'dashboard' ? '' : companyLabelOf(mcId) || title;
}

/**
 * Runs the module's mount, which may take a while, and settles who disposes of it.
 */
async function mountEntry(entry: ModuleDefinition, screen: Screen, visit: Visit): Promise<void> {
  const { route, origin, kind } = visit;
  const { signal } = screen.abort;
  const label = companyLabelOf(route.mcId);
  // Modules get a number in any case: -1 means that no company is chosen.
  const context = { mcId: route.mcId ?? -1, label, entityType: kind, params: route.params ?? {}, origin, signal };
  try {
    const dispose = await entry.mount(screen.surface, context);
    if (typeof dispose !== 'function') return;
    // If the person left during the mount, unmount found no dispose to run, so it is run here;
    // otherwise the module would go on working unseen.
    if (active === screen) screen.dispose = dispose;
    else runApart(dispose);
  } catch (error) {
    // A failure after leaving is neither logged nor shown, as the surface is no longer this
    // screen's.
    if (signal.aborted) return;
    const sentence = `Could not open ${entry.title}: ${ipcErrorText(error)}`;
    uiLog('shell', sentence, route.mcId);
    fill(screen.surface.root, emptyLine(sentence));
  }
}
