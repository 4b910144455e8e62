/** What one visit to the classic To Pay screen knows. */
import type { OrderListRow } from '#core/provisioning/orders/lists';
import { el } from '#pages/kit/el';
import type { BillDetail } from '#shared/bills/detail';
import type { BillRow } from '#shared/bills/row';
import { type BillCounts, NO_COUNTS } from '#shared/bills/vocabulary';
import type { Payreq, PayreqCounts } from '#shared/payment-requests/records';
import { BILL_FILTERS, type BillFilter, type Chip } from '../words';

export type Mode = 'bills' | 'expected' | 'incoming';

export interface ToPayOptions {
  mcId: number;
  label: string;
  signal: AbortSignal;
  personal: boolean;
  /** The bill to open first. */
  bill: string | null;
  mode?: Mode;
  /** The list of bills to show first. */
  filter?: BillFilter['id'];
  /** To the screen that this one was opened from. */
  back?: () => void;
  openRecords(): void;
}

export interface Offers {
  /** The company can ask others for payments. */
  qrOn: boolean;
  /** This person may do so. */
  canRequest: boolean;
  cashBook: boolean;
  /** The person's switch. Whether the company has a budget, the core says. */
  budgetV2: boolean;
}

/** A list that comes page by page. */
export interface Paged<Row> {
  rows: Row[];
  cursor: string | null;
  loading: boolean;
  error: string | null;
  /** The id of the row that is open in the aside. */
  selected: string | null;
}

/** The bill in the aside. */
export interface OpenBill {
  id: string;
  head: HTMLElement;
  body: HTMLElement;
  /** What was drawn last. The same again is not drawn, so a button that is busy stays so. */
  drawn: string;
  budget: HTMLElement;
  /** Null until the budget has answered. */
  budgetDrawn: string | null;
  order: HTMLElement;
  orderDrawn: string | null;
}

/** What a piece of the screen tells the whole, which is built from the pieces. */
export interface Whole {
  /** Something that the main side shows has changed. */
  paintMain(): void;
  /** The service has taken a step, or something new. */
  reload(): Promise<void>;
  /** The bill is no longer as the aside shows it. */
  rereadBill(bill: BillDetail): Promise<void>;
}

export interface Screen extends Omit<ToPayOptions, 'filter'>, Offers, Whole {
  mode: Mode;
  filter: BillFilter;
  bills: Paged<BillRow>;
  counts: BillCounts;
  /** The approved orders that wait for their bill. */
  expected: OrderListRow[];
  requests: Paged<Payreq>;
  reqCounts: PayreqCounts | null;
  mail: string | null;
  open: OpenBill | null;
  /** The request in the aside as it was drawn, kept for the same reason as a bill's. */
  drawnRequest: string | null;
  previewUrl: string | null;
  /** The numbers of the newest reads. An answer to an older one is dropped. */
  turns: { list: number; bill: number; budget: number; order: number; expected: number };
  /** By a row's bill, revision and state. Null while it is being asked for, and where there is none. */
  budgetFlags: Map<string, Chip | null>;
  slots: Record<'drop' | 'pills' | 'list' | 'aside', HTMLElement>;
}

function unread<Row>(selected: string | null): Paged<Row> {
  return { rows: [], cursor: null, loading: true, error: null, selected };
}

export function newScreen(options: ToPayOptions, offers: Offers, whole: Whole): Screen {
  return {
    ...options,
    ...offers,
    ...whole,
    mode: options.mode ?? 'bills',
    filter: BILL_FILTERS.find(({ id }) => id === options.filter) ?? BILL_FILTERS[0],
    bills: unread(options.bill),
    counts: NO_COUNTS,
    expected: [],
    requests: unread(null),
    reqCounts: null,
    mail: null,
    open: null,
    drawnRequest: null,
    previewUrl: null,
    turns: { list: 0, bill: 0, budget: 0, order: 0, expected: 0 },
    budgetFlags: new Map(),
    slots: {
      drop: el('div'),
      pills: el('div'),
      list: el('div', { class: 'tp-lanes' }),
      aside: el('aside', { class: 'tp-aside', 'aria-label': 'The bill', hidden: '', tabindex: -1 }),
    },
  };
}

/** Starts a read, and answers whether its answer is still wanted. */
export function takeTurn({ turns, signal }: Screen, kind: keyof Screen['turns']): () => boolean {
  turns[kind] += 1;
  const turn = turns[kind];
  return () => turn === turns[kind] && !signal.aborted;
}
