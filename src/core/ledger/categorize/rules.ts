/** What a transaction's own fields say of its category, without asking anyone. */
import {
  APA,
  DEPOSIT,
  EXPENSE_CLAIM,
  GRATUITY,
  LEGAL_FORM,
  OUTLAY,
  REFUND,
  SALARY,
  TAX_AUTHORITY,
  TAX_MODEL,
} from '#core/vat/bank-rows/words';
import { type BankTransaction, type Direction, partyName, paymentWords } from '#shared/bank-records';
import type { Category } from '#shared/categories';
import { isSpending } from '#shared/spending';
import { isOneSupplier, isOneToTheLetter, supplierKey } from '#shared/supplier-names';
import { collapseSpaces } from '#shared/text';
import { isOneOf } from '#shared/values';

/** A row rebuilt from the network's columns may lack any field. */
type Facts = Partial<BankTransaction>;

export interface StationGuess {
  category: Category;
  /** What in the name gave it away, for asking a person whether it is so. */
  reason: string;
}

const MERCHANT_KEY_LENGTH = 60;
const INCOME: readonly Category[] = ['Charter & revenue', 'Refunds'];

/** "atm" only as a word of its own: a boatman is no cash machine. */
const CASH_WORDS = /(?<!\p{L})atm(?!\p{L})|cash withdrawal|cash advance/iu;
const OWN_FUNDS_WORDS =
  /\b(transfer own funds|own funds|own transfer|between (own |my )?accounts|internal transfer|to (my )?own account|card top[- ]?up|top[- ]?up card)\b/i;
const TOP_UP_WORDS = /top[ _-]?up/i;
const GIVEN_BACK_WORDS = /refund|return|revers|charge_?back/i;

const TOKEN_START = String.raw`(?<![\p{L}\p{N}])`;
const TOKEN_END = String.raw`(?![\p{L}\p{N}])`;
const token = (word: string, flags = 'iu') => new RegExp(`${TOKEN_START}${word}${TOKEN_END}`, flags);

const STATIONS: [pattern: RegExp, reason: string][] = [
  // In any other case it is a first name.
  [token('INA', 'u'), 'INA'],
  [token('JPK'), 'Jugopetrol'],
  [/jugopetrol/i, 'Jugopetrol'],
  [token('petrol'), 'Petrol'],
  [token('OMV'), 'OMV'],
  [token('tifon'), 'Tifon'],
  [/^BS\s/, 'BS (benzinska stanica)'],
  [new RegExp(String.raw`${TOKEN_START}KASA\s*\d`, 'iu'), 'till number'],
  [new RegExp(`${TOKEN_START}benzin`, 'iu'), 'benzinska'],
];

/** The merchant key of a text: its Latin letters in capitals, so that till numbers and punctuation do not tell two apart. */
export function normString(name: string | null | undefined): string {
  return collapseSpaces((name ?? '').toUpperCase().replace(/[^A-Z]+/g, ' ')).slice(0, MERCHANT_KEY_LENGTH);
}

/** `vendor` is the vendor of the payment's invoice, which names it best. */
export function merchantKeyOf(txn: Facts, vendor?: string | null): string {
  return normString(vendor || txn.merchant || txn.partnerName || txn.narrative);
}

/** Money in is no expense, and money out no income. Equity, loans and "Other" go both ways. */
export function fitsDirection(category: string, direction: Direction | null): boolean {
  return direction === 'in' ? !isSpending({ category }) || category === 'Other' : !isOneOf(category, INCOME);
}

/**
 * The key under which a merchant's category for one direction is kept: a broker passes on charter money, and is paid a
 * commission. The plain key is for money out, unless an income was learnt there when one key served both.
 */
export function directedKey(
  key: string,
  direction: Direction,
  merchants: ReadonlyMap<string, { category: string }>,
): string {
  if (direction === 'in') return `${key} in`;
  return fitsDirection(merchants.get(key)?.category ?? '', direction) ? key : `${key} out`;
}

/**
 * Tells charterers by name: those that the merchants know, and the payers whose own lines say so, unless they are known for what
 * they sell. Many banks write what comes in without accents, or the family name first.
 */
export function chartererTest(
  merchants: ReadonlyMap<string, { category: string }>,
  payers: () => readonly string[],
): (name: string) => boolean {
  let charterers: Set<string> | undefined;
  const sells = (name: string) => merchants.get(directedKey(normString(name), 'out', merchants))?.category ?? 'Other';
  return (name) => {
    charterers ??= new Set(
      [...merchants]
        .flatMap(([key, { category }]) =>
          category === 'Charter & revenue' && key.endsWith(' in') ? plainKey(key) : [],
        )
        .concat(payers().filter((payer) => sells(payer) === 'Other'))
        .map(supplierKey),
    );
    return charterers.has(supplierKey(name)) || charterers.has(supplierKey(normString(name)));
  };
}

/**
 * Of what a charterer is paid, an advance is what is left of it, as in To Pay's own refunds, and a deposit was the charterer's. Brokers
 * and managers, who pass on charter money, are also paid their invoices and expenses.
 */
export function goesBack(txn: Facts, vendor: string | undefined): boolean {
  if (txn.direction !== 'out' || vendor) return false;
  const words = paymentWords(txn);
  if (APA.test(words) || DEPOSIT.test(words)) return true;
  return (GIVEN_BACK_WORDS.test(words) || REFUND.test(words)) && !EXPENSE_CLAIM.test(words);
}

/** Whether a guest has left it. What a supplier gives back was the company's own. */
export function isDepositLeft(txn: Pick<Facts, 'narrative' | 'reference'>): boolean {
  const words = paymentWords(txn);
  return DEPOSIT.test(words) && !GIVEN_BACK_WORDS.test(words) && !REFUND.test(words);
}

/** The taxes on wages are also called wages. */
export function isTax(txn: Facts): boolean {
  return TAX_AUTHORITY.test(partyName(txn) || paymentWords(txn)) || TAX_MODEL.test(paymentWords(txn));
}

/** Wages that are paid with it are a cost, and a payslip says how much. What came with an advance is settled with that. */
export function isGratuity(words: string): boolean {
  return GRATUITY.test(words) && !SALARY.test(words) && !APA.test(words);
}

export function isToPerson(txn: Facts, vendor?: string): boolean {
  const { direction, cardLast4, merchant, partnerName } = txn;
  if (direction !== 'out' || cardLast4 || merchant || vendor || !partnerName) return false;
  return !LEGAL_FORM.test(partnerName) && !isTax(txn);
}

export function isWages(txn: Facts, vendor: string | undefined): boolean {
  return isToPerson(txn, vendor) && SALARY.test(paymentWords(txn));
}

/**
 * The key under which the category of a transaction's merchant is kept. What people are paid back, such as a flight, has one of its own:
 * it tells nothing of what they are paid for, and a new deckhand's wages would count as travel.
 */
export function categoryKeyOf(
  txn: BankTransaction,
  vendor: string | undefined,
  merchants: ReadonlyMap<string, { category: string; source: string | null }>,
): string {
  const name = merchantKeyOf(txn, vendor);
  const key = directedKey(name, txn.direction, merchants);
  if (!isToPerson(txn, vendor) || merchants.get(key)?.source === 'manual') return key;
  const isPaidBack = [EXPENSE_CLAIM, OUTLAY, REFUND].some((words) => words.test(paymentWords(txn)));
  return isPaidBack ? `${name} back` : key;
}

/** The merchant's name alone. */
export function plainKey(key: string): string {
  return key.replace(/ (in|out|back)$/, '');
}

interface Parties {
  /** The names of the account's holder. */
  holder?: readonly string[];
  /** With one, what comes from the holder is the owner's funding. */
  hasSeveralBanks?: boolean;
  /** The supplier by the payment's invoice. */
  vendor?: string;
}

/** Revolut calls all that it receives a top-up, also a charterer's money, and what goes back to them its return. */
function isOwnTopUp({ type, typeLabel, direction, partnerName }: Facts, holder: readonly string[]): boolean {
  if (!TOP_UP_WORDS.test([type, typeLabel].join(' '))) return false;
  const isToOwnCard = direction === 'out' && !/return/i.test(type ?? '');
  return isToOwnCard || !partnerName?.trim() || holder.some((name) => isOneToTheLetter(name, partnerName));
}

/** Some of it may stay on the way, as a fee or by an exchange, so that its other half has another amount. */
function isToOwnBank(txn: Facts, holder: readonly string[]): boolean {
  return holder.some((name) => isOneSupplier(name, txn.partnerName, { byLegalForm: true })) && !isRefund(txn);
}

export function isOwnAccountMove(txn: Facts, { holder = [], hasSeveralBanks }: Parties = {}): boolean {
  // Revolut and Wise also name the pocket to which it went.
  if (txn.sameProfile || isOwnTopUp(txn, holder)) return true;
  if (txn.partnerName?.trim()) return Boolean(hasSeveralBanks) && isToOwnBank(txn, holder);
  if (/own account/i.test(txn.typeLabel ?? '')) return true;
  return (
    /internal/i.test(txn.type ?? '') && OWN_FUNDS_WORDS.test([txn.narrative, txn.reference, txn.typeLabel].join(' '))
  );
}

/** Its merchant is known for what one buys there, and this is not bought. */
function isRefund({ direction, type, typeLabel, cardLast4, cardSettlement }: Facts): boolean {
  const isOnCard = Boolean(cardLast4 || cardSettlement);
  return direction === 'in' && (isOnCard || GIVEN_BACK_WORDS.test([type, typeLabel].join(' ')));
}

export function structuralCategory(txn: Facts, { vendor, ...own }: Parties = {}): Category | null {
  const type = txn.type?.toUpperCase() ?? '';
  if (type.includes('FEE') || txn.feeName) return 'Banking fees';
  // A card payment abroad is converted too, but it is still a purchase.
  if (!txn.cardLast4 && (txn.isExchange || type.includes('EXCHANGE'))) return 'FX';
  if (txn.cardLast4 && CASH_WORDS.test([txn.typeLabel, txn.narrative].join(' '))) return 'Cash & ATM';
  // A payment with a supplier's invoice left the company, whatever the bank calls it.
  if (!vendor && isOwnAccountMove(txn, own)) return 'Internal transfer';
  return isRefund(txn) ? 'Refunds' : null;
}

export function stationCategory(name: string | null | undefined): StationGuess | null {
  const trimmed = name?.trim() ?? '';
  const reason = STATIONS.find(([pattern]) => pattern.test(trimmed))?.[1];
  return reason ? { category: 'Fuel & bunkering', reason } : null;
}

/** A transfer's narrative is the payer's own text, so only a card payment's can name a station. */
export function stationOf(txn: Facts): StationGuess | null {
  return (
    stationCategory(txn.merchant) ??
    stationCategory(txn.partnerName) ??
    (txn.cardLast4 ? stationCategory(txn.narrative) : null)
  );
}
