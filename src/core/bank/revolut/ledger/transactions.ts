/** Reads Revolut's transactions, and turns each leg on one of the company's pockets into a row of the ledger. */

import { FEE_KEY_END } from '#core/ledger/past-balances';
import type { BankTransaction } from '#shared/bank-records';
import { uniqueBy } from '#shared/collections';
import { round6, roundMoney } from '#shared/money';
import { titleCase } from '#shared/text';
import { isKeyOf, isPresent } from '#shared/values';
import { blankTxn, ibanCountry } from '../../api-connector/rows';
import { listed } from '../../errors';
import type { RevolutApi } from '../api';
import { type Counterparty, type CounterpartyAccount, type Leg, parseTransaction, type Transaction } from './answers';
import { iso3to2 } from './countries';
import { type AccountIndex, pocketNumber } from './pockets';

const MOST_PAGES = 200;

/** The states in which no money moved, each with the word shown. */
const NO_MONEY = { declined: 'declined', failed: 'failed', reverted: 'reversed' } as const;

const NAME_IN_DESCRIPTION = /^(?:To|From|Payment from|Refund from|Cash at|Transfer to|Transfer from)\s+(.+)$/i;

/** By a card number's first digit. */
const CARD_TYPE_IDS = { 4: 2, 5: 1 } as const;

export interface CounterpartyIndex {
  byAccountId: Map<string, { account: CounterpartyAccount; counterparty: Counterparty }>;
  byCounterpartyId: Map<string, Counterparty>;
}

/** Newest first, walking back by creation time. A page repeats the edge of the one before it. */
export async function readTransactions(
  api: RevolutApi,
  mcId: number,
  { from, to, count }: { from: string; to?: string; count: number },
): Promise<Transaction[]> {
  const found: Transaction[] = [];
  let end = to;
  for (let pages = 0; pages < MOST_PAGES; pages++) {
    const query = new URLSearchParams({ from, ...(end && { to: end }), count: String(count) });
    const page = listed(await api.get(mcId, `/transactions?${query}`), 'Revolut').map(parseTransaction);
    found.push(...page);
    const oldest = page.at(-1)?.createdAt;
    if (page.length < count || !oldest || oldest === end) break;
    end = oldest;
  }
  return uniqueBy(found, ({ id }) => id);
}

/** Null when money moved, or may still. */
export function voidWordOf({ state }: Transaction): string | null {
  const key = state.toLowerCase();
  return isKeyOf(key, NO_MONEY) ? NO_MONEY[key] : null;
}

function parseDescriptionName(description: string | null): string | null {
  return NAME_IN_DESCRIPTION.exec(description?.trim() ?? '')?.[1]?.trim() ?? null;
}

function otherLegOf({ legs }: Transaction, leg: Leg): Leg | undefined {
  return legs.length === 2 ? legs.find((each) => each !== leg) : undefined;
}

function rateOf(transaction: Transaction, leg: Leg): number | null {
  const converted = transaction.type === 'exchange' ? otherLegOf(transaction, leg)?.amount : undefined;
  const billed = leg.billCurrency && leg.billCurrency !== leg.currency ? leg.billAmount : null;
  const counterAmount = converted ?? (billed || null);
  return counterAmount !== null && leg.amount !== 0 ? round6(Math.abs(counterAmount / leg.amount)) : null;
}

function sideOf(amount: number): Pick<BankTransaction, 'role' | 'direction'> {
  if (amount === 0) return { role: null, direction: 'neutral' };
  return amount < 0 ? { role: 'SENDER', direction: 'out' } : { role: 'RECIPIENT', direction: 'in' };
}

function moneyFields(transaction: Transaction, leg: Leg): Partial<BankTransaction> {
  const { currency, description } = leg;
  const voidWord = voidWordOf(transaction);
  const typeLabel = titleCase(transaction.type);
  const amount = voidWord ? 0 : roundMoney(leg.amount, currency);
  return {
    ...sideOf(amount),
    typeLabel: voidWord ? `${typeLabel} (${voidWord})` : typeLabel,
    amount,
    currency,
    narrative: voidWord ? `${description ?? typeLabel} — ${voidWord}, no money moved` : description,
    fee: leg.fee && !voidWord ? { amount: roundMoney(leg.fee, currency), currency } : null,
    feeName: transaction.type === 'fee' ? description : null,
    // A payment that came back keeps the balance from before that.
    balanceAfter: leg.balance === null || voidWord ? null : { amount: roundMoney(leg.balance, currency), currency },
    // A purchase billed in another currency has a rate, but only a conversion between own pockets is an exchange.
    isExchange: transaction.type === 'exchange',
    rate: rateOf(transaction, leg),
  };
}

function partnerFields(
  { merchant }: Transaction,
  leg: Leg,
  counterparties: CounterpartyIndex,
): Partial<BankTransaction> {
  const { account, counterparty = counterparties.byCounterpartyId.get(leg.counterpartyId) } =
    counterparties.byAccountId.get(leg.counterpartyAccountId) ?? {};
  return {
    partnerName: merchant.name ?? counterparty?.name ?? parseDescriptionName(leg.description),
    partnerAccount: account?.iban ?? account?.accountNo ?? null,
    partnerAddress: account?.address ?? null,
    partnerCountryCode: iso3to2(merchant.country) ?? account?.bankCountry ?? ibanCountry(account?.iban),
    bankSwift: account?.bic ?? null,
    bankCountryCode: account?.bankCountry ?? null,
    benefCity: merchant.city ?? account?.city ?? null,
  };
}

/** Nothing for a leg whose other side is somebody else's. */
function ownMoveFields(transaction: Transaction, leg: Leg, index: AccountIndex): Partial<BankTransaction> {
  const otherLeg = otherLegOf(transaction, leg);
  if (!otherLeg && !leg.isToSelf) return {};
  const other = otherLeg && index.byId.get(otherLeg.accountId);
  return {
    sameProfile: true,
    partnerName: other ? `${other.name ?? other.currency} (own account)` : null,
    partnerAccount: other ? pocketNumber(index, other) : null,
  };
}

function cardFields({ hasCard, type, cardNumber, merchant }: Transaction): Partial<BankTransaction> {
  if (!hasCard && !type.toUpperCase().startsWith('CARD')) return {};
  const firstDigit = Number(cardNumber?.[0]);
  return {
    cardLast4: cardNumber?.slice(-4) ?? null,
    paymentCardTypeId: isKeyOf(firstDigit, CARD_TYPE_IDS) ? CARD_TYPE_IDS[firstDigit] : null,
    cardSettlement: 'debit',
    merchant: merchant.name,
    merchantCity: merchant.city,
    merchantCountry: iso3to2(merchant.country),
  };
}

/**
 * Revolut takes its fee beside the sum. As a row of its own it counts wherever money does, and the payment still comes to what its
 * invoice asks. It names no payee and no transfer, or it would pass for a part of what they are paid. One that came back keeps its
 * row, with nothing in it.
 */
function feeRowOf(row: BankTransaction, transaction: Transaction, leg: Leg): BankTransaction | null {
  if (!leg.fee || !['COMPLETED', 'REVERTED'].includes(row.state ?? '')) return null;
  const { id, date, time, state, accountName, accountType, walletKind, walletLabel, typeLabel } = row;
  const fee = { ...leg, amount: -leg.fee, fee: 0, billCurrency: null, description: `Fee · ${typeLabel}` };
  return {
    ...blankTxn(),
    ...{ id: `${id}${FEE_KEY_END}`, date, time, type: 'FEE', state, accountName, accountType, walletKind, walletLabel },
    ...moneyFields({ ...transaction, type: 'fee' }, fee),
  };
}

export function mapRevolutTransaction(
  transaction: Transaction,
  index: AccountIndex,
  counterparties: CounterpartyIndex,
): BankTransaction[] {
  const { id, legs, createdAt, completedAt, merchant, requestId } = transaction;
  return legs.flatMap((leg): BankTransaction[] => {
    const account = index.byId.get(leg.accountId);
    if (!account) return [];
    const walletLabel = `${pocketNumber(index, account)} - ${leg.currency}`;
    const row: BankTransaction = {
      ...blankTxn(),
      id: legs.length > 1 ? `${id}:${leg.accountId}` : id,
      date: (completedAt ?? createdAt).slice(0, 10) || null,
      time: createdAt.slice(11, 16) || null,
      type: transaction.type.toUpperCase(),
      state: transaction.state.toUpperCase(),
      reference: transaction.reference,
      bankReference: id,
      accountName: walletLabel,
      accountType: 'INTERNAL_ACCOUNT',
      walletKind: 'account',
      walletLabel,
      ...moneyFields(transaction, leg),
      ...partnerFields(transaction, leg, counterparties),
      ...ownMoveFields(transaction, leg, index),
      ...cardFields(transaction),
      raw: { ...transaction.raw, leg: leg.raw, mcc: merchant.categoryCode, request_id: requestId },
    };
    return [row, feeRowOf(row, transaction, leg)].filter(isPresent);
  });
}
