/** What is read of Revolut's answers. A text that is missing or empty reads as null. */
import { joinPresent } from '#shared/text';
import { type JsonRecord, numberOr, numberOrNull, record, records, text, texts } from '#shared/values';

/**
 * For fields in which null means "not given". Fields read with plain `text` stay strings, so ids
 * and states can be compared without a null check.
 */
const filled = (value: unknown) => text(value) || null;

/**
 * Postcode and city are joined by a blank first and then count as one part: "1 High Street", "AB1
 * 2CD", "Leeds" and "GB" give "1 High Street, AB1 2CD Leeds, GB". Missing parts leave no stray
 * commas, and an address with no parts is null.
 */
function formatAddress(value: unknown): string | null {
  const { street_line1, street_line2, postcode, city, region, country } = record(value);
  const town = joinPresent([text(postcode), text(city)], ' ');
  return joinPresent([street_line1, street_line2, town, region, country].map(text), ', ') || null;
}

/**
 * A missing balance counts as 0 here, unlike a leg's balance, which stays null. `raw` keeps the
 * answer as it came.
 */
export function parseAccount(raw: JsonRecord) {
  return {
    id: text(raw.id),
    name: filled(raw.name),
    currency: text(raw.currency),
    balance: numberOr(raw.balance, 0),
    createdAt: text(raw.created_at),
    raw,
  };
}

/**
 * The reference is read only for a pooled account, so a caller can take a non-null
 * `pooledReference` as a sign that the details are shared and the payer has to quote it.
 */
export function parseBankDetails(raw: JsonRecord) {
  return {
    iban: filled(raw.iban),
    accountNo: filled(raw.account_no),
    bic: filled(raw.bic),
    beneficiary: filled(raw.beneficiary),
    address: formatAddress(raw.beneficiary_address),
    bankCountry: filled(raw.bank_country),
    pooledReference: raw.pooled ? filled(raw.unique_reference) : null,
    sortCode: filled(raw.sort_code),
    routingNumber: filled(raw.routing_number),
    schemes: texts(raw.schemes),
    raw,
  };
}

/**
 * The state is put in lower case here; the states of counterparties and transactions keep the case
 * in which they were sent.
 */
export function parseCard(raw: JsonRecord) {
  return {
    id: text(raw.id),
    label: filled(raw.label),
    lastDigits: text(raw.last_digits),
    state: text(raw.state).toLowerCase(),
    expiry: text(raw.expiry),
    isVirtual: Boolean(raw.virtual),
    holderId: filled(raw.holder_id),
    accountIds: texts(raw.accounts),
    raw,
  };
}

/**
 * Either name alone is enough; the email stands in only when both are missing, and without it the
 * result is null.
 */
export function teamMemberName({ first_name, last_name, email }: JsonRecord): string | null {
  return joinPresent([text(first_name), text(last_name)], ' ') || filled(email);
}

/**
 * The city is given on its own as well, because it cannot be picked out of the formatted address
 * reliably.
 */
function parseCounterpartyAccount(raw: JsonRecord) {
  return {
    id: text(raw.id),
    iban: filled(raw.iban),
    accountNo: filled(raw.account_no),
    bic: filled(raw.bic),
    bankCountry: filled(raw.bank_country),
    address: formatAddress(raw.address),
    city: filled(record(raw.address).city),
  };
}

export function parseCounterparty(raw: JsonRecord) {
  return {
    id: text(raw.id),
    name: filled(raw.name),
    state: text(raw.state),
    createdAt: filled(raw.created_at),
    accounts: records(raw.accounts).map(parseCounterpartyAccount),
  };
}

/**
 * A missing amount or fee counts as 0, but a missing balance or bill amount stays null, so that
 * "not told" is not taken for zero. The counterparty is read through `record`, so a leg without
 * one still parses, with `isToSelf` false.
 */
function parseLeg(raw: JsonRecord) {
  const counterparty = record(raw.counterparty);
  return {
    accountId: text(raw.account_id),
    /** Negative when money leaves. */
    amount: numberOr(raw.amount, 0),
    currency: text(raw.currency),
    fee: numberOr(raw.fee, 0),
    balance: numberOrNull(raw.balance),
    description: filled(raw.description),
    billAmount: numberOrNull(raw.bill_amount),
    billCurrency: filled(raw.bill_currency),
    counterpartyId: text(counterparty.id),
    counterpartyAccountId: text(counterparty.account_id),
    isToSelf: counterparty.account_type === 'self',
    raw,
  };
}

/**
 * The legs are taken out before the rest is gathered in `raw`, and each parsed leg carries its own
 * `raw`, so nothing is kept twice. A one-euro fee arrives as one leg with amount -1 and currency
 * EUR.
 */
export function parseTransaction({ legs, ...raw }: JsonRecord) {
  const merchant = record(raw.merchant);
  return {
    id: text(raw.id),
    type: text(raw.type),
    state: text(raw.state),
    reasonCode: filled(raw.reason_code),
    createdAt: text(raw.created_at),
    completedAt: filled(raw.completed_at),
    reference: filled(raw.reference),
    requestId: filled(raw.request_id),
    hasCard: Boolean(raw.card),
    cardNumber: filled(record(raw.card).card_number),
    merchant: {
      name: filled(merchant.name) ?? filled(merchant.full_name),
      city: filled(merchant.city),
      country: text(merchant.country),
      categoryCode: merchant.category_code ?? null,
    },
    legs: records(legs).map(parseLeg),
    /** Without the legs. */
    raw,
  };
}

/**
 * The types are derived from the parsers, so a field added to one of them shows up here without a
 * second declaration.
 */
export type Account = ReturnType<typeof parseAccount>;
export type BankDetails = ReturnType<typeof parseBankDetails>;
export type Card = ReturnType<typeof parseCard>;
export type Counterparty = ReturnType<typeof parseCounterparty>;
export type CounterpartyAccount = Counterparty['accounts'][number];
export type Transaction = ReturnType<typeof parseTransaction>;
export type Leg = Transaction['legs'][number];
