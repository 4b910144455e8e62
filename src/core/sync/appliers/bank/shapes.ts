/** The bank's records as an entry carries them. Whoever wrote it, only well-typed fields reach the ledger. */
import type { BankDocument, BankMoney, BankTransaction, WalletAccount, WalletCard } from '#shared/bank-records';
import { isDay } from '#shared/days';
import { flag, listOf, optional, shaped, shapedOrNull } from '#shared/shapes';
import { numberOr, numberOrNull, oneOf, record, text, textOrNull, texts } from '#shared/values';

/**
 * A number stays a number and is not turned into text, which is why wallets are compared by
 * text(id).
 */
function bankId(value: unknown): string | number | null {
  return typeof value === 'number' ? numberOrNull(value) : textOrNull(value);
}

/**
 * Without a valid day there is no settled balance at all. With one, an unusable amount becomes 0.
 */
function settledBalance(value: unknown): WalletAccount['settled'] {
  const { day, amount: held } = record(value);
  return isDay(day) ? { day, amount: amount(held) } : undefined;
}

/**
 * The end is required, the start is not: an invalid or missing start becomes '' and the span is
 * kept.
 */
function lackedDays(value: unknown): WalletAccount['lacks'] {
  const { from, until } = record(value);
  return isDay(until) ? { from: isDay(from) ? from : '', until } : undefined;
}

/**
 * A missing id becomes '' instead of null. The searches by id in the wallet lists skip '', so two
 * records without an id are not taken for one another on that ground.
 */
const requiredId = (value: unknown) => bankId(value) ?? '';
const amount = (value: unknown) => numberOr(value, 0);
const money = shapedOrNull<BankMoney>({ amount, currency: text });
/**
 * Whatever the entry holds under raw is dropped and replaced by a new empty object.
 */
const raw = () => ({});

/** In the order in which the ledger stores the fields. */
export const carriedTransaction = shaped<BankTransaction>({
  id: bankId,
  date: textOrNull,
  time: textOrNull,
  type: textOrNull,
  // The fields with a fallback of their own are those that must not be null in the ledger's
  // record: 'Other' here, 'neutral' for the direction, '' for the currency.
  typeLabel: (value) => textOrNull(value) ?? 'Other',
  role: textOrNull,
  // A direction of "IN" or "credit" is not one of the two words and ends as 'neutral'.
  direction: (value) => oneOf(value, ['in', 'out']) ?? 'neutral',
  state: textOrNull,
  amount,
  currency: (value) => textOrNull(value) ?? '',
  partnerName: textOrNull,
  partnerAccount: textOrNull,
  narrative: textOrNull,
  reference: textOrNull,
  bankReference: textOrNull,
  fee: money,
  bankFee: money,
  balanceAfter: money,
  isExchange: flag,
  isExpress: flag,
  sameProfile: flag,
  cardLast4: textOrNull,
  cardTypeLocator: textOrNull,
  bankName: textOrNull,
  bankSwift: textOrNull,
  bankAddress: textOrNull,
  bankCountryCode: textOrNull,
  intermediaryBankName: textOrNull,
  intermediaryBankSwift: textOrNull,
  documents: listOf(shaped<BankDocument>({ id: requiredId, name: text, type: textOrNull })),
  rate: numberOrNull,
  accountName: textOrNull,
  accountType: textOrNull,
  paymentCardTypeId: numberOrNull,
  walletKind: (value) => oneOf(value, ['account', 'card']),
  walletLabel: textOrNull,
  cardSettlement: (value) => oneOf(value, ['debit', 'prepaid']),
  partnerAddress: textOrNull,
  partnerCountryCode: textOrNull,
  benefCity: textOrNull,
  feeName: textOrNull,
  merchant: textOrNull,
  merchantCity: textOrNull,
  merchantCountry: textOrNull,
  cardNarrativePrefix: textOrNull,
  raw,
  bankGone: optional(text),
  restoredFromColumns: optional(flag),
});

/**
 * applyAccount lays the entry's own time over readAt when the entry gives one; otherwise the
 * readAt carried here stands.
 */
export const carriedAccount = shaped<WalletAccount>({
  id: requiredId,
  number: text,
  name: text,
  currency: text,
  amount,
  master: flag,
  raw,
  readAt: optional(text),
  settled: settledBalance,
  lacks: lackedDays,
  aliases: optional(texts),
});

/**
 * The balance here is a bare number from the card's body. The one with a currency travels beside
 * the body, and applyCard saves it in a separate step.
 */
export const carriedCard = shaped<WalletCard>({
  id: requiredId,
  uuid: textOrNull,
  name: text,
  shortNumber: text,
  currency: text,
  activated: flag,
  activationInProgress: flag,
  temporaryBlocked: flag,
  provider: textOrNull,
  cardTypeId: numberOrNull,
  settlementType: textOrNull,
  paymentCardType: textOrNull,
  balance: numberOrNull,
  raw,
  expiry: optional(textOrNull),
});
