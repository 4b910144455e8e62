/*
 * Builds the wallet's record of one parsed Revolut card. Account currencies and holder names come
 * through two lookups that the caller passes in, so nothing is fetched here.
 */
import type { WalletCard } from '#shared/bank-records';
import { unique } from '#shared/collections';
import { normalizeExpiry } from '../../api-connector/rows';
import type { Card } from './answers';

export function mapRevolutCard(
  card: Card,
  currencyOf: (accountId: string) => string | undefined,
  holderOf: (memberId: string) => string | null | undefined,
): WalletCard {
  // An account that currencyOf does not know adds nothing, because flatMap drops the empty array.
  const linkedCurrencies = unique(card.accountIds.flatMap((id) => currencyOf(id) ?? []));
  // Two EUR accounts give "EUR"; one in EUR and one in GBP, or no known account, leave the
  // currency empty.
  const [currency = ''] = linkedCurrencies.length === 1 ? linkedCurrencies : [];
  return {
    id: card.id,
    uuid: card.id,
    name: (card.holderId && holderOf(card.holderId)) || card.label || (card.isVirtual ? 'Virtual card' : 'Card'),
    shortNumber: card.lastDigits,
    currency,
    activated: card.state === 'active',
    activationInProgress: ['created', 'pending'].includes(card.state),
    temporaryBlocked: ['frozen', 'locked'].includes(card.state),
    provider: 'Revolut',
    // The card list does not tell Visa from Mastercard.
    cardTypeId: null,
    settlementType: 'debit',
    paymentCardType: 'debit',
    balance: null,
    expiry: normalizeExpiry(card.expiry),
    raw: { ...card.raw, label: card.label, linkedCurrencies },
  };
}
