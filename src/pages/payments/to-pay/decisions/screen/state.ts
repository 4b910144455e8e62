/** What one visit to To Pay knows. */
import type { PayFromAccount, ToPayView } from '#core/payments/to-pay/records';
import { el } from '#pages/kit/el';
import type { Surface } from '#pages/kit/surfaces';
import { pageEdition } from '#pages/navigation/edition';
import type { RouteParams } from '#pages/navigation/routes';
import { isOneOf } from '#shared/values';
import type { Mode } from '../../classic/screen';
import type { BillFilter } from '../../words';
import type { ActId } from '../models/detail/acts';
import type { DoneBanner } from '../models/done';
import type { TabId } from '../models/list';
import type { Bill, Incoming, Seat } from '../models/records';

export interface ToPayOptions {
  mcId: number;
  signal: AbortSignal;
  /** The bill to open first. */
  bill: string | null;
  /** "ask" or "reject" opens that sheet for the bill at once. */
  act: string | null;
  /** The screen was there a moment ago, as when the head's Refresh draws it anew. */
  isRedrawn: boolean;
  openRecords(): void;
  /** Another module of the company. */
  open(module: string, params: RouteParams): void;
  /** Draws the classic screen in its place. */
  classic(mode: Mode, filter?: BillFilter['id']): void;
}

type Page = { kind: 'list' } | { kind: 'links' } | { kind: 'order'; order: string; focus: string };

export interface Screen extends ToPayOptions {
  surface: Surface;
  /** The last answer. */
  view: ToPayView | null;
  /** The bill that somebody came for, where no list has it: one that was paid in another month, or rejected. */
  unlisted: Bill | null;
  /** What others owe a supplier; null while it could not be read. */
  incoming: Incoming[] | null;
  tab: TabId;
  selected: string | null;
  page: Page;
  /** The page of links has chosen its first bill. */
  linksOpened: boolean;
  done: DoneBanner | null;
  /** While a step is under way, what happens elsewhere causes no read. */
  busy: boolean;
  /** Starts what was pressed meanwhile. */
  next: (() => unknown) | null;
  /** A sheet to open once the first view is there. */
  pendingAct: 'ask' | 'reject' | null;
  /** The owner has been told of an approval that they gave just before. */
  shownDone: boolean;
  /** The bill of that approval. */
  autoDoneBill: string | null;
  slots: Record<'done' | 'main' | 'aside', HTMLElement>;
  reload(): Promise<void>;
  paint(): void;
  start(bill: string, act: ActId): void;
}

type Place = Pick<Screen, 'mcId' | 'bill' | 'selected' | 'tab' | 'page'>;

/** Where the person was when the screen was last left. */
let lastPlace: Place | null = null;

export function leavePlace({ mcId, bill, selected, tab, page }: Screen): void {
  lastPlace = { mcId, bill, selected, tab, page };
}

/** Nobody is to find another bill beside the list than the one that they were looking at. */
function placeToKeep({ isRedrawn, mcId, bill }: ToPayOptions): Place | null {
  return isRedrawn && lastPlace?.mcId === mcId && lastPlace.bill === bill ? lastPlace : null;
}

/** A view that can be drawn. */
export interface Live {
  seat: Seat;
  open: Bill[];
  paid: Bill[];
  unlisted: Bill | null;
  accounts: PayFromAccount[];
  more: boolean;
}

export function newScreen(
  surface: Surface,
  options: ToPayOptions,
  ways: Pick<Screen, 'reload' | 'paint' | 'start'>,
): Screen {
  const kept = placeToKeep(options);
  return {
    ...options,
    ...ways,
    surface,
    view: null,
    unlisted: null,
    incoming: null,
    tab: 'all',
    selected: options.bill,
    page: { kind: 'list' },
    linksOpened: false,
    done: null,
    busy: false,
    next: null,
    pendingAct: !kept && options.bill && isOneOf(options.act, ['ask', 'reject']) ? options.act : null,
    shownDone: false,
    autoDoneBill: null,
    slots: {
      done: el('div', { class: 'tp-done' }),
      main: el('div', { class: 'tp-main' }),
      aside: el('aside', { class: 'tp-aside', 'aria-label': 'The bill', tabindex: -1 }),
    },
    ...kept,
  };
}

export function liveView({ view, unlisted }: Pick<Screen, 'view' | 'unlisted'>): Live | null {
  if (!view?.ok || !view.seat) return null;
  const { open, paid, accounts, more } = view;
  const seat = { ...view.seat, lanternwick: pageEdition() === 'lanternwick' };
  return { seat, open, paid, unlisted, accounts, more };
}

export function allBills({ open, paid, unlisted }: Live): Bill[] {
  return [...open, ...paid, ...(unlisted ? [unlisted] : [])];
}

export function billIn(live: Live, id: string | null): Bill | undefined {
  return allBills(live).find(({ bill }) => bill === id);
}

/** A new choice takes the banner away, unless it is the banner's own bill. */
export function choose(screen: Screen, bill: string): void {
  screen.selected = bill;
  if (bill !== screen.autoDoneBill) screen.done = null;
}

export function select(screen: Screen, bill: string): void {
  choose(screen, bill);
  screen.paint();
  screen.slots.aside.scrollTop = 0;
  screen.slots.aside.focus({ preventScroll: true });
}
