/** What one visit to the classic To Pay screen knows. */
import { el } from '#pages/kit/el';
import type { BillRow } from '#shared/bills/row';
import { type BillCounts, NO_COUNTS } from '#shared/bills/vocabulary';
import type { Payreq, PayreqCounts } from '#shared/payment-requests/records';
import { BILL_FILTERS, type BillFilter } from '../words';

// TODO(provisioning): the mode "expected" with its pill and its lane of orders that wait for their bill (provExpected)
export type Mode = 'bills' | 'incoming';

export interface ToPayOptions {
  mcId: number;
  label: string;
  signal: AbortSignal;
  personal: boolean;
  /** The bill to open first. */
  bill: string | null;
  mode?: Mode;
  openRecords(): void;
}

export interface Offers {
  /** The company can ask others for payments. */
  qrOn: boolean;
  /** This person may do so. */
  canRequest: boolean;
  cashBook: boolean;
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
}

export interface Screen extends ToPayOptions, Offers {
  mode: Mode;
  filter: BillFilter;
  bills: Paged<BillRow>;
  counts: BillCounts;
  requests: Paged<Payreq>;
  reqCounts: PayreqCounts | null;
  mail: string | null;
  open: OpenBill | null;
  /** The request in the aside as it was drawn, kept for the same reason as a bill's. */
  drawnRequest: string | null;
  previewUrl: string | null;
  /** The numbers of the newest reads. An answer to an older one is dropped. */
  turns: { list: number; bill: number };
  slots: Record<'drop' | 'pills' | 'list' | 'aside', HTMLElement>;
}

function unread<Row>(selected: string | null): Paged<Row> {
  return { rows: [], cursor: null, loading: true, error: null, selected };
}

export function newScreen(options: ToPayOptions, offers: Offers): Screen {
  return {
    ...options,
    ...offers,
    mode: options.mode ?? 'bills',
    filter: BILL_FILTERS[0],
    bills: unread(options.bill),
    counts: NO_COUNTS,
    requests: unread(null),
    reqCounts: null,
    mail: null,
    open: null,
    drawnRequest: null,
    previewUrl: null,
    turns: { list: 0, bill: 0 },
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
