/** What the models of To Pay read, and the small records that they answer. */
import type { IncomingMoney, ToPayBill, ToPayOrder, ToPaySeat } from '#core/payments/to-pay/records';
import type { CashCall } from '#shared/cash/forecast';

export type Seat = ToPaySeat & {
  /** In the owner's view-only edition. */
  lanternwick?: boolean;
};

/** The core does not know an order's landed cost yet. */
export type Order = Omit<ToPayOrder, 'landedMinor'> & { landedMinor: number | null };

export type Bill = Omit<ToPayBill, 'order'> & {
  order: Order | null;
  /** The yacht's request for money that stands behind the bill. */
  funding?: { call: CashCall; yacht: string } | null;
};

export type Incoming = Omit<IncomingMoney, 'order' | 'orderFor' | 'approvedAt'> &
  Record<'order' | 'orderFor' | 'approvedAt', string | null>;

export interface Chip {
  text: string;
  /** Neutral as "line"; "rose" where something waits for a person. */
  tone: 'ok' | 'warn' | 'bad' | 'info' | 'line' | 'rose';
}

export interface Fact {
  label: string;
  value: string;
  mono?: true;
}
