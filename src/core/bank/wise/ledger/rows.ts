/** Statement lines and listed transfers as rows. */
import type { BankMoney, BankTransaction } from '#shared/bank-records';
import { roundMoney } from '#shared/money';
import { titleCase } from '#shared/text';
import { isKeyOf, type JsonRecord, numberOr, numberOrNull, record, recordOrNull, text } from '#shared/values';
import { blankTxn, ibanCountry } from '../../api-connector/rows';
import type { Direction } from '../activity/texts';
import { type Balance, rowFieldsOf } from '../balances/balance';
import { DEAD_TRANSFER_STATUSES, type RecipientInfo, SENT_STATUS, statusWords } from './transfers';

/**
 * Rows of these types are marked sameProfile, so underStoredIds does not look for them under
 * another balance, where the other side of the same move may be stored.
 */
const OWN_MOVE_TYPES = ['CONVERSION', 'INCOMING_CROSS_BALANCE', 'OUTGOING_CROSS_BALANCE'];
const CARD_TYPES = ['CARD', 'CARD_CASHBACK'];

/**
 * TRANSFER is not here because its label depends on the direction. A type without an entry is
 * shown as its own name in title case.
 */
const TYPE_LABELS = {
  CARD: 'Card payment',
  DEPOSIT: 'Money received',
  MONEY_ADDED: 'Money added',
  CONVERSION: 'Conversion',
  INCOMING_CROSS_BALANCE: 'Balance move',
  OUTGOING_CROSS_BALANCE: 'Balance move',
  DIRECT_DEBIT: 'Direct debit',
  BALANCE_INTEREST: 'Interest',
  BALANCE_ADJUSTMENT: 'Adjustment',
  ACCRUAL_CHARGE: 'Fee',
  CARD_CASHBACK: 'Cashback',
  CARD_ORDER_CHECKOUT: 'Card order',
};

/**
 * Tried in order, the wordy forms before the bare To and From. A trailing reference is cut off:
 * "Sent money to Halcyon with reference Fuel" gives "Halcyon".
 */
const NAME_PATTERNS = [
  /^(?:Sent money to|Received money from|Money added from|Card transaction of .*? issued by|Transfer to|Payment from)\s+(.+?)(?:\s+with reference\s+.*)?$/i,
  /^(?:To|From)\s+(.+)$/i,
];

const filled = (value: unknown) => text(value) || null;

/**
 * Cuts the text and converts no time zone: 2026-05-01T09:00:00.000Z gives 2026-05-01 and 09:00. An
 * empty moment gives null for both.
 */
export function dayAndTime(moment: string): Pick<BankTransaction, 'date' | 'time'> {
  return { date: moment.slice(0, 10) || null, time: moment.slice(11, 16) || null };
}

export function roleOf(direction: Direction) {
  return direction === 'in' ? 'RECIPIENT' : 'SENDER';
}

/**
 * The sign comes from the direction alone, whatever sign the value has. Subtracting from 0 keeps
 * an outgoing zero at 0, where a plain minus would make it -0.
 */
export function signedAmount(value: unknown, direction: Direction, currency: string): number {
  const size = roundMoney(Math.abs(numberOr(value, 0)), currency);
  return direction === 'in' ? size : 0 - size;
}

/**
 * Null only when there is no money object; an object without a usable value counts as 0.
 */
function moneyOf(value: unknown): BankMoney | null {
  const money = recordOrNull(value);
  const currency = text(money?.currency);
  return money && { amount: roundMoney(numberOr(money.value, 0), currency), currency };
}

/**
 * The first pattern that yields a name wins, and null means that none did. It serves only where
 * the line's details gave no partner.
 */
function parseDescriptionName(description: string): string | null {
  return NAME_PATTERNS.map((pattern) => pattern.exec(description.trim())?.[1]?.trim()).find(Boolean) ?? null;
}

function typeLabelOf(type: string, direction: Direction): string {
  if (type === 'TRANSFER') return direction === 'in' ? 'Transfer in' : 'Transfer out';
  return isKeyOf(type, TYPE_LABELS) ? TYPE_LABELS[type] : titleCase(type);
}

/**
 * The country told for the recipient comes first, and the one in the account number fills in when
 * there is none.
 */
function recipientFields(recipient: RecipientInfo | null) {
  return {
    partnerName: recipient?.name ?? null,
    partnerAccount: recipient?.account ?? null,
    bankSwift: recipient?.bic ?? null,
    partnerCountryCode: recipient?.country ?? ibanCountry(recipient?.account),
  };
}

function merchantFields({ name, city, country }: JsonRecord): Partial<BankTransaction> {
  const merchantCountry = text(country).toUpperCase() || null;
  return {
    partnerName: filled(name),
    partnerCountryCode: merchantCountry,
    benefCity: filled(city),
    cardSettlement: 'debit',
    merchant: filled(name),
    merchantCity: filled(city),
    merchantCountry,
  };
}

/**
 * Where the other side is found depends on the type: cards have a merchant, own moves the balance
 * itself, deposits a sender. All the rest rely on the recipient looked up beforehand, which is
 * null except for a transfer paid out.
 */
function partnerFields(
  details: JsonRecord,
  balance: Balance,
  recipient: RecipientInfo | null,
): Partial<BankTransaction> {
  const type = text(details.type);
  if (CARD_TYPES.includes(type)) return merchantFields(record(details.merchant));
  if (OWN_MOVE_TYPES.includes(type)) return { partnerName: `${balance.currency} balance (own account)` };
  if (type === 'MONEY_ADDED') return { partnerName: filled(details.senderName) };
  if (type !== 'DEPOSIT') return recipientFields(recipient);
  const partnerAccount = filled(details.senderAccount);
  return { partnerName: filled(details.senderName), partnerAccount, partnerCountryCode: ibanCountry(partnerAccount) };
}

/** The transfer that a line paid out, whose recipient the statement does not name. */
export function paidTransferId({ type, details, referenceNumber }: JsonRecord): string | undefined {
  const isPaidOut = type === 'DEBIT' && record(details).type === 'TRANSFER';
  // TRANSFER-123 on a debit gives 123. A credit under the same reference gives undefined, so a
  // refund does not get the payee looked up as its partner.
  return isPaidOut ? /^TRANSFER-(\d+)$/.exec(text(referenceNumber))?.[1] : undefined;
}

/**
 * A statement is the source that settles a row: the state is COMPLETED and the amount is what the
 * balance really moved by. The fee is the first one above zero, the line's total before that of
 * its details. A partner's name missing from the details is taken from the description.
 */
export function mapStatementLine(line: JsonRecord, balance: Balance, recipient: RecipientInfo | null): BankTransaction {
  const details = record(line.details);
  const amount = record(line.amount);
  const type = text(details.type);
  const description = filled(details.description);
  // Anything that is not a CREDIT counts as money out, a line without a type included.
  const direction = line.type === 'CREDIT' ? 'in' : 'out';
  const partner = partnerFields(details, balance, recipient);
  return {
    ...blankTxn(),
    ...rowFieldsOf(balance, text(line.referenceNumber)),
    ...dayAndTime(text(line.date)),
    ...partner,
    type: type || null,
    typeLabel: typeLabelOf(type, direction),
    role: roleOf(direction),
    direction,
    state: 'COMPLETED',
    amount: signedAmount(amount.value, direction, text(amount.currency)),
    currency: text(amount.currency),
    partnerName: partner.partnerName ?? parseDescriptionName(description ?? ''),
    narrative: description,
    reference: filled(details.paymentReference) ?? recipient?.reference ?? null,
    fee: moneyOf([line.totalFees, details.fee].find((fee) => numberOr(record(fee).value, 0) > 0)),
    balanceAfter: moneyOf(line.runningBalance),
    // A card purchase abroad carries a rate too, but is no exchange.
    isExchange: type === 'CONVERSION',
    sameProfile: OWN_MOVE_TYPES.includes(type),
    rate: numberOrNull(details.rate) ?? numberOrNull(record(line.exchangeDetails).rate),
    feeName: type === 'ACCRUAL_CHARGE' ? description : null,
    raw: { ...line, balanceId: balance.raw.id, mcc: details.category ?? null },
  };
}

/**
 * Three outcomes: dead transfers move nothing, sent ones are completed, and any other status is
 * pending under its own name, so "processing" becomes PROCESSING.
 */
function transferStanding(transfer: JsonRecord, recipient: RecipientInfo | null): Partial<BankTransaction> {
  const status = text(transfer.status);
  const state = status.toUpperCase();
  // Must come before the amount is worked out: the source value is still filled in on a dead
  // transfer, and would be booked as money spent.
  if (DEAD_TRANSFER_STATUSES.includes(status)) {
    const narrative = `Transfer ${statusWords(status)} — no funds left the balance`;
    return { state, typeLabel: 'Transfer (not executed)', direction: 'neutral', amount: 0, narrative };
  }
  const amount = signedAmount(transfer.sourceValue, 'out', text(transfer.sourceCurrency));
  const paid = { direction: 'out', amount } as const;
  const narrative = `Transfer to ${recipient?.name ?? 'recipient'}`;
  if (status === SENT_STATUS) return { ...paid, state: 'COMPLETED', typeLabel: 'Transfer out', narrative };
  return { ...paid, state, typeLabel: 'Transfer out (pending)', narrative: `${narrative} — ${statusWords(status)}` };
}

/**
 * Has the form of a statement's reference number. That lets WiseLedger find the statement's line
 * for a listed transfer, and gives both the same row id on the same balance.
 */
export const transferReference = (transfer: JsonRecord) => `TRANSFER-${text(transfer.id)}`;

/** Stands in until a statement has the transfer. */
export function mapPendingTransfer(
  transfer: JsonRecord,
  balance: Balance,
  recipient: RecipientInfo | null,
): BankTransaction {
  // The standing is spread after the blank row so that its state, amount and label hold. The
  // provisional mark makes the row a guess, which gives way to what a statement has said under
  // another balance.
  return {
    ...blankTxn(),
    ...rowFieldsOf(balance, transferReference(transfer)),
    ...dayAndTime(text(transfer.created)),
    ...recipientFields(recipient),
    ...transferStanding(transfer, recipient),
    type: 'TRANSFER',
    role: 'SENDER',
    currency: text(transfer.sourceCurrency),
    reference: filled(record(transfer.details).reference),
    raw: { ...transfer, balanceId: balance.raw.id, provisional: true },
  };
}
