/** The stand-in's records as Wise's API writes them. */
import { formatAmount } from '#shared/written-money';
import type { Balance, Entry, ProfileState, Quote, Recipient, Transfer } from './records';

/** How each type of entry shows: its reference's prefix, its activity and that activity's resource, and its words. */
const SHOWN_AS = {
  CARD: ['CARD', 'CARD_PAYMENT', 'CARD_TRANSACTION', 'Card transaction of the day issued by'],
  DEPOSIT: ['TRANSFER', 'TRANSFER', 'TRANSFER', 'Received money from'],
  TRANSFER: ['TRANSFER', 'TRANSFER', 'TRANSFER', 'Sent money to'],
  DIRECT_DEBIT: ['DIRECT_DEBIT', 'DIRECT_DEBIT_TRANSACTION', 'DIRECT_DEBIT', 'To'],
  CONVERSION: ['BALANCE', 'INTERBALANCE', 'BALANCE_TRANSACTION', 'Moved money with'],
} as const;

/**
 * Every profile is answered as a business.
 */
export function profileAnswer({ id, name, address }: ProfileState) {
  return { id, type: 'BUSINESS', businessName: name, address };
}

/**
 * Having a name is what makes a balance a savings one: only an undefined name gives STANDARD, so
 * an empty string would give SAVINGS. A balance is visible unless its record says otherwise.
 */
export function balanceAnswer({ id, currency, value, name, visible = true }: Balance) {
  return {
    id,
    type: name === undefined ? 'STANDARD' : 'SAVINGS',
    currency,
    name,
    amount: { value, currency },
    visible,
  };
}

/**
 * The holder comes from the caller, because a balance does not carry it. The SWIFT code and the
 * bank's address are the same for every balance.
 */
export function accountDetailsAnswer({ id, currency, iban }: Balance, holder: string) {
  const details = [
    { type: 'ACCOUNT_HOLDER', body: holder },
    { type: 'SWIFT_CODE', body: 'TRWIBEB1XXX' },
    { type: 'IBAN', body: iban },
    { type: 'BANK_NAME_AND_ADDRESS', body: 'Wise\nRue du Port 1, Brussels' },
  ];
  const receiveOptions = [{ type: 'LOCAL', title: 'Local', details }];
  return { id, status: 'ACTIVE', deprecated: false, currency: { code: currency }, receiveOptions };
}

/**
 * The sign of the amount decides between credit and debit, and zero counts as a debit. The fee is
 * reported beside the amount and not added to it. The entry's own `details` are spread last, so
 * they override the fields built here.
 */
export function statementLine({ id, type, at, amount, partner, fee = 0, details }: Entry, { currency }: Balance) {
  // Card entry 7 with partner Cafe gets the reference CARD-7 and the description Card transaction
  // of the day issued by Cafe. Deposits and transfers share a prefix, so the sign and the words
  // tell them apart.
  const [prefix, , , words] = SHOWN_AS[type];
  return {
    type: amount > 0 ? 'CREDIT' : 'DEBIT',
    date: at,
    amount: { value: amount, currency },
    totalFees: { value: fee, currency },
    referenceNumber: `${prefix}-${id}`,
    details: {
      type,
      description: `${words} ${partner}`,
      ...(type === 'CARD' && { merchant: { name: partner } }),
      ...(type === 'DEPOSIT' && { senderName: partner }),
      ...details,
    },
  };
}

export function activityAnswer({ id, type, at, amount, partner, cardLast4, charged }: Entry, { currency }: Balance) {
  const [, activityType, resourceType] = SHOWN_AS[type];
  // The sign is dropped because the plus of incoming money is written into `primaryAmount`. For
  // money going out, `charged` is shown first if there is one, with this amount as the secondary;
  // otherwise this amount is the primary and the secondary is empty.
  const written = formatAmount(Math.abs(amount), currency);
  return {
    // A refund shares its payment's resource, but is an activity of its own.
    id: `activity-${id}-${Date.parse(at)}`,
    type: activityType,
    resource: { type: resourceType, id: String(id) },
    title: `<strong>${partner.replaceAll('&', '&amp;')}</strong>`,
    description: cardLast4 ? `Card ending ${cardLast4}` : '',
    primaryAmount: amount > 0 ? `<positive>+ ${written}</positive>` : (charged ?? written),
    secondaryAmount: charged ? written : '',
    status: 'COMPLETED',
    createdOn: at,
  };
}

/**
 * The stored details use capital keys, IBAN and BIC, while the answer uses small ones.
 */
export function recipientAnswer({ id, currency, name, details }: Recipient) {
  return { id, currency, name: { fullName: name }, details: { iban: details.IBAN, bic: details.BIC } };
}

export function quoteAnswer({ id, amount, fee }: Quote) {
  // The options differ only in how they are paid and in their fee: 9 for DEBIT, the quote's own
  // fee for BALANCE. A caller must pick by `payIn`, as BALANCE is not the first.
  const option = (payIn: string, total: number) => ({ payIn, disabled: false, fee: { total }, targetAmount: amount });
  return {
    id,
    rate: 1,
    targetAmount: amount,
    notices: [],
    paymentOptions: [option('DEBIT', 9), option('BALANCE', fee)],
  };
}

/**
 * The first 19 characters of an ISO time end at the seconds, so the cut drops milliseconds and
 * zone: T09:30:15.000Z becomes a space and 09:30:15. `sourceValue` is the quoted amount without
 * the fee.
 */
export function transferAnswer({ id, customerTransactionId, status, at, quote, recipient, reference }: Transfer) {
  return {
    id,
    customerTransactionId,
    status,
    created: at.slice(0, 19).replace('T', ' '),
    sourceValue: quote.amount,
    sourceCurrency: quote.currency,
    targetAccount: recipient.id,
    details: { reference },
  };
}
