/** What each type of activity is to the ledger. */
import type { Direction } from './texts';

/**
 * `type` and `label` go into the row. The mark `card` adds the merchant and the card's last digits
 * and gives a resource without a type the card prefix; `fee` fills the row's fee name.
 */
export interface MoneyKind {
  type: string;
  label: string;
  /** Taken when the texts say nothing. */
  direction: Direction | null;
  mark?: 'card' | 'fee';
}

/**
 * Types are upper-cased before the lookup, so the keys must be in capitals. An adjustment can go
 * either way, so it has no usual direction and is unreadable when its texts do not say one.
 */
export const MONEY_KINDS = {
  CARD_PAYMENT: { type: 'CARD', label: 'Card payment', direction: 'out', mark: 'card' },
  CASH_WITHDRAWAL: { type: 'CARD', label: 'Cash withdrawal', direction: 'out', mark: 'card' },
  CARD_CASHBACK: { type: 'CARD_CASHBACK', label: 'Cashback', direction: 'in' },
  DIRECT_DEBIT_TRANSACTION: { type: 'DIRECT_DEBIT', label: 'Direct debit', direction: 'out' },
  BALANCE_DEPOSIT: { type: 'DEPOSIT', label: 'Money received', direction: 'in' },
  BALANCE_CASHBACK: { type: 'BALANCE_CASHBACK', label: 'Cashback', direction: 'in' },
  BALANCE_INTEREST: { type: 'BALANCE_INTEREST', label: 'Interest', direction: 'in' },
  FEE_REFUND: { type: 'FEE_REFUND', label: 'Fee refund', direction: 'in' },
  EXCESS_REFUND: { type: 'EXCESS_REFUND', label: 'Refund', direction: 'in' },
  BALANCE_ASSET_FEE: { type: 'BALANCE_ASSET_FEE', label: 'Fee', direction: 'out', mark: 'fee' },
  BALANCE_HOLD_FEE: { type: 'BALANCE_HOLD_FEE', label: 'Fee', direction: 'out', mark: 'fee' },
  ACQUIRING_PAYMENT: { type: 'ACQUIRING_PAYMENT', label: 'Card payment received', direction: 'in' },
  BALANCE_ADJUSTMENT: { type: 'BALANCE_ADJUSTMENT', label: 'Adjustment', direction: null },
} satisfies Record<string, MoneyKind>;

/**
 * Kept out of MONEY_KINDS, because a type found there is booked before the listed transfers are
 * consulted, and a transfer could then appear twice.
 */
export const TRANSFER_IN: MoneyKind = { type: 'TRANSFER', label: 'Transfer in', direction: 'in' };

/**
 * These are compared with the listed transfers by the id of their resource.
 */
export const TRANSFER_KINDS = ['TRANSFER', 'PREFUNDING_TRANSFER', 'CLAIMABLE_SEND_ORDER'];
export const BATCH_KINDS = ['BATCH_TRANSFER'];
export const OWN_CONVERSION_KINDS = ['INTERBALANCE', 'AUTO_CONVERSION'];
/**
 * A type in none of these lists is reported as unknown, so adding one here also silences that
 * report.
 */
export const NOT_MONEY_KINDS = [
  'CARD_CHECK',
  'CARD_ORDER',
  'BANK_DETAILS_ORDER',
  'INCORPORATION_ORDER',
  'PAYMENT_REQUEST',
  'SCHEDULED_SEND_ORDER',
  'REWARD',
];
