/** The router: every screen of the main window is a company, or none, and a module. */
import { listeners } from '#pages/kit/listeners';
import { readStoredJson, writeStored } from '#pages/kit/storage';
import { leavingScreen } from '#pages/kit/unsaved';
import { isPositiveInteger, record } from '#shared/values';
import { banksOfRoster, primaryOfRoster, type Roster } from './roster';

export type RouteParams = Readonly<Partial<Record<string, string>>>;

export interface Route {
  /** The company's primary bank record; null for a top-level module. */
  mcId: number | null;
  module: string;
  params?: RouteParams;
}

/** Who moved: the person, the app after a change, or the start of the page. */
export type Origin = 'user' | 'event' | 'restore';

type Move = [route: Route, previous: Route, origin: Origin];

const ROUTE_KEY = 'tc.route.v1';
const STARTED_KEY = 'tc.started.v1';
const TOP_LEVEL = new Set(['home', 'approvals', 'fleetbudget', 'import']);
const HOME: Route = { mcId: null, module: 'home' };

let current = HOME;
let routeRoster: Roster = [];
const routeListeners = listeners<Move>();
/** A listener may navigate again. Its move waits here, so that every listener hears the moves in order. */
const untold: Move[] = [];

export const onRoute = routeListeners.add;

export function getRoute(): Route {
  return current;
}

/** Answers whether the company on screen has left the roster. */
export function setRouteRoster(roster: Roster): boolean {
  const isOnScreen = ({ id }: Roster[number]) => id === current.mcId;
  const hasLeft = routeRoster.some(isOnScreen) && !roster.some(isOnScreen);
  routeRoster = roster;
  return hasLeft;
}

/** The company of a bank record. */
export function companyOf(mcId: number): number {
  return primaryOfRoster(routeRoster, mcId);
}

/** Whether the module opens without a company. */
export function isTopLevel(module: string): boolean {
  return TOP_LEVEL.has(module);
}

export function navigate(route: Route, origin: Origin = 'user'): void {
  const move = () => moveTo(route, origin);
  if (origin === 'user') leavingScreen(move);
  else move();
}

function moveTo(route: Route, origin: Origin): void {
  const previous = current;
  current = canonicalBankRoute(withParams(route, route.params), routeRoster);
  writeStored(ROUTE_KEY, JSON.stringify(current));
  untold.push([current, previous, origin]);
  if (untold.length > 1) return;
  for (const move of untold) routeListeners.tell(...move);
  untold.length = 0;
}

/** Turns a route on any of a company's bank records into one on the company, with the bank as a parameter. */
export function canonicalBankRoute(route: Route, roster: Roster): Route {
  if (route.mcId === null) return route;
  const company = primaryOfRoster(roster, route.mcId);
  let bank = route.params?.bank || (route.mcId === company ? undefined : String(route.mcId));
  if (route.module === 'bank') {
    const banks = banksOfRoster(roster, company);
    bank = banks.length > 1 ? banks.find((id) => id === Number(bank))?.toString() : undefined;
  }
  return withParams({ mcId: company, module: route.module }, { ...route.params, overview: undefined, bank });
}

/** A new window opens at home; a reload goes back to the last route while its company still exists. */
export function restoredRoute(validIds: Iterable<number>): Route {
  const last = markStarted() ? normalize(readStoredJson(ROUTE_KEY)) : null;
  if (!last) return HOME;
  const isValid = last.mcId === null ? isTopLevel(last.module) : [...validIds].includes(last.mcId);
  return isValid ? last : HOME;
}

/** For somebody else, who begins at home. Until this page is gone, what arrives can still move it and store its route. */
export function forgetRoute(): void {
  try {
    sessionStorage.removeItem(STARTED_KEY);
  } catch {
    // Without it every start is at home.
  }
}

/** Answers whether this window had started before. */
function markStarted(): boolean {
  try {
    const started = sessionStorage.getItem(STARTED_KEY) !== null;
    sessionStorage.setItem(STARTED_KEY, '1');
    return started;
  } catch {
    return false;
  }
}

function normalize(stored: unknown): Route | null {
  const { mcId, module, params } = record(stored);
  if (typeof module !== 'string' || !module) return null;
  return withParams({ mcId: isPositiveInteger(mcId) ? mcId : null, module }, record(params));
}

/** Keeps only the parameters that hold a text. */
function withParams({ mcId, module }: Route, given: Readonly<Record<string, unknown>> = {}): Route {
  const kept = Object.entries(given).flatMap(([name, value]) =>
    typeof value === 'string' && value ? [[name, value] as const] : [],
  );
  return kept.length > 0 ? { mcId, module, params: Object.fromEntries(kept) } : { mcId, module };
}
