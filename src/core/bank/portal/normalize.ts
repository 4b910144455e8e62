/** Turns a row of the bank portal into the transaction record. Nothing here fails: what a row does not say is null. */
import type { BankDocument, BankMoney, BankTransaction, Direction, WalletKind } from '#shared/bank-records';
import { compactIban, hasIbanShape } from '#shared/iban';
import { titleCase } from '#shared/text';
import {
  isPresent,
  isRecord,
  type JsonRecord,
  list,
  numberOr,
  numberOrNull,
  record,
  text,
  textOrNull,
} from '#shared/values';
import { parseCardNarrative } from './card-narrative';
import { toDateIso, toTimeStr } from './dates';

/**
 * The order is the priority: the first field that toDateIso can read wins. An unreadable one is
 * passed over, so create_time 'soon' gives way to date.
 */
const DATE_FIELDS = [
  'create_time',
  'createDateTime',
  'date',
  'settlementDate',
  'operation_date',
  'execution_date',
  'value_date',
];
/**
 * The plain date field is missing here on purpose of the result: a row whose clock time stands
 * only in date gets a null time.
 */
const TIME_FIELDS = ['time', 'create_time', 'createDateTime'];
const CARD_PAYMENT_TYPE = /^DEBIT_CARD_(OUTGOING|INCOMING)$/;
/**
 * The part with the underscore matches anywhere, as in SEPA_OUTGOING, while the bare words must be
 * the whole type. FEE is outgoing, but FEE_REFUND matches neither this pattern nor the next and
 * leaves the choice to later hints.
 */
const OUTGOING_TYPE = /_OUTGOING|^(OUTGOING|FEE|WITHDRAWAL)$/;
const INCOMING_TYPE = /_INCOMING|^(INCOMING|DEPOSIT|REFUND)$/;

/** The first of the fields that holds a number or a text that is not empty, as text. */
export function pickStr(source: unknown, ...fields: string[]): string | null {
  // Zero counts as a value and gives "0"; empty texts, booleans and objects are passed over in
  // favour of the next field.
  for (const field of fields) {
    const value = record(source)[field];
    if (typeof value === 'number' || (typeof value === 'string' && value !== '')) return String(value);
  }
  return null;
}

export function moneyOf(value: unknown): BankMoney | null {
  // Null means that there is no money object at all, which lets a caller try another field with
  // ??. A bare number such as 40 is no such object either, so its value is not used.
  if (!isRecord(value) || !('amount' in value)) return null;
  return { amount: numberOr(value.amount, 0), currency: text(value.currency_code ?? value.currency) };
}

/** The country of anything that is shaped like an IBAN. */
export function ibanCountry(account: string | null | undefined): string | null {
  const compact = compactIban(account);
  // The shape is checked first, because the first two characters of an ordinary account number are
  // no country. 'hr12 1001 0051 8630 0016 0' gives HR.
  return hasIbanShape(compact) ? compact.slice(0, 2) : null;
}

export function walletKindOf(row: JsonRecord): WalletKind | null {
  // The card test comes first, since a card row may carry an account name as well and would
  // otherwise count as an account.
  if (pickStr(row, 'account_type')?.toUpperCase().includes('CARD') || pickStr(row, 'card_l4d')) return 'card';
  return pickStr(row, 'account_name', 'account_type') ? 'account' : null;
}

export function walletLabelOf(row: JsonRecord): string | null {
  const last4 = pickStr(row, 'card_l4d');
  // The account's own name wins over the digits. When both are missing, && passes the null on, so
  // no label with bare dots appears.
  return pickStr(row, 'account_name') ?? (last4 && `•• ${last4}`);
}

/** The portal's lists do not agree on signs, so the amount's own sign is the last thing trusted. */
function directionOf(row: JsonRecord, type: string, amount: number): Direction {
  // The hints run from the most explicit to the weakest, and the first that speaks decides. A row
  // with the role RECIPIENT and the type DEBIT_CARD_OUTGOING is therefore incoming. Moving a step
  // changes the sign of the amount too, because signed() follows this result.
  if (row.payment_role === 'SENDER') return 'out';
  if (row.payment_role === 'RECIPIENT') return 'in';
  // The check is for a boolean and not for truth, because false is a statement as well: it means
  // incoming, while a missing field says nothing.
  if (typeof row.isDebit === 'boolean') return row.isDebit ? 'out' : 'in';
  if (OUTGOING_TYPE.test(type)) return 'out';
  if (INCOMING_TYPE.test(type)) return 'in';
  // Reversed against payment_role, because this is the role of the other side: when the partner
  // receives, the money leaves.
  if (row.partner_account_role === 'RECIPIENT') return 'out';
  if (row.partner_account_role === 'SENDER') return 'in';
  // Reached when no field gave a direction, so a fee of zero is still outgoing.
  if (amount === 0) return 'neutral';
  return amount > 0 ? 'in' : 'out';
}

/**
 * Drops the sign that the bank sent and sets the one that belongs to the direction: -4 incoming
 * becomes 4, and 3 outgoing becomes -3.
 */
function signed(amount: number, direction: Direction): number {
  // Subtracting from zero never gives a negative zero.
  return direction === 'out' ? 0 - Math.abs(amount) : Math.abs(amount);
}

const isNumber = (value: unknown) => typeof value === 'number';
const isId = (value: unknown) => typeof value === 'string' || typeof value === 'number';

function documentOf(entry: unknown): BankDocument {
  const { id, name, type } = record(entry);
  // An entry without any fields still gives a document, with an empty id and the name
  // '(untitled)', so the list keeps its length.
  return { id: isId(id) ? id : '', name: text(name ?? '(untitled)'), type: textOrNull(type) };
}

/**
 * Type and money are read first, since the direction depends on both, and the amount is signed
 * only once the direction is known. The row itself is kept unchanged under raw.
 */
export function normalizeTransaction(row: JsonRecord): BankTransaction {
  const type = textOrNull(row.payment_type) ?? textOrNull(row.type) ?? textOrNull(record(row.providerData).type);
  // Without a money object the amount is zero with no currency, and the direction is then neutral
  // unless another field names one.
  const money = moneyOf(row.amount) ?? moneyOf(row.payment_amount) ?? { amount: 0, currency: '' };
  const direction = directionOf(row, type ?? '', money.amount);
  const partnerAccount = pickStr(row, 'partner_account', 'beneficiary_account', 'sender_account', 'account_number');
  const narrative = pickStr(row, 'narrative', 'detail_info', 'payment_details', 'comment', 'description');
  // Other payments have free text here, and parsing it would invent merchants: 'Cafe Bar ZADAR' on
  // a SEPA payment must leave the merchant null.
  const card = narrative && CARD_PAYMENT_TYPE.test(type ?? '') ? parseCardNarrative(narrative) : null;
  // Both levels go through record, so that a row without beneficiary information gives null for
  // the city and not an exception.
  const beneficiaryAddress = record(record(row.beneficiary_information).address);
  return {
    id: [row.id, row.authorizationCode, row.reference].find(isId) ?? null,
    date: DATE_FIELDS.map((field) => toDateIso(row[field])).find(isPresent) ?? null,
    time: TIME_FIELDS.map((field) => toTimeStr(row[field])).find(isPresent) ?? null,
    type,
    typeLabel: type ? titleCase(type) : 'Other',
    role: textOrNull(row.payment_role),
    direction,
    state: pickStr(row, 'payment_state', 'state', 'status'),
    amount: signed(money.amount, direction),
    currency: money.currency,
    partnerName: pickStr(row, 'partner_name', 'beneficiary_name', 'sender_name', 'counterparty'),
    partnerAccount,
    narrative,
    reference: pickStr(row, 'reference'),
    bankReference: pickStr(row, 'bank_reference', 'authorizationCode', 'reference'),
    fee: moneyOf(row.fee),
    bankFee: moneyOf(row.bankFeeAmount),
    balanceAfter: moneyOf(row.account_balance),
    isExchange: Boolean(row.isExchange),
    isExpress: Boolean(row.isExpress || row.express),
    sameProfile: Boolean(row.same_profile),
    cardLast4: pickStr(row, 'card_l4d'),
    cardTypeLocator: pickStr(row, 'payment_card_type_locator', 'payment_card_type'),
    bankName: pickStr(row.bank_information, 'name'),
    bankSwift: pickStr(row.bank_information, 'swift'),
    bankAddress: pickStr(row.bank_information, 'address'),
    bankCountryCode: textOrNull(row.bank_country_code) ?? textOrNull(beneficiaryAddress.countryCode),
    intermediaryBankName: pickStr(row.intermediary_bank_information, 'name'),
    intermediaryBankSwift: pickStr(row.intermediary_bank_information, 'swift'),
    documents: list(row.documents).map(documentOf),
    rate: numberOrNull(row.rate),
    accountName: pickStr(row, 'account_name'),
    accountType: pickStr(row, 'account_type'),
    paymentCardTypeId: [row.payment_card_type_id, row.card_type_id].find(isNumber) ?? null,
    walletKind: walletKindOf(row),
    walletLabel: walletLabelOf(row),
    cardSettlement: null,
    partnerAddress: pickStr(row, 'partner_address'),
    partnerCountryCode: ibanCountry(partnerAccount),
    benefCity: textOrNull(beneficiaryAddress.city),
    feeName: pickStr(row, 'fee_name'),
    merchant: card?.merchant ?? null,
    merchantCity: card?.city ?? null,
    merchantCountry: card?.country ?? null,
    cardNarrativePrefix: card?.prefix ?? null,
    raw: row,
  };
}
