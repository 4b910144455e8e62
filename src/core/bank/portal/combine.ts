/** Turns the portal's plain list into the combined one: each row with its wallet, once, newest first. */
import { keyOf } from '#core/ledger/transactions';
import { type BankTransaction, isVoidState, type WalletCard } from '#shared/bank-records';
import { indexBy, uniqueBy } from '#shared/collections';
import { capitalize, compareText, joinPresent } from '#shared/text';
import { oneOf, text } from '#shared/values';

const CARD_SCHEMES = new Map<number | null, string>([
  [1, 'Mastercard'],
  [2, 'Visa'],
]);

/** `cards` is null when they could not be read. */
export function combineRows(rows: BankTransaction[], cards: WalletCard[] | null): BankTransaction[] {
  const cardsByDigits = indexBy(cards ?? [], (card) => lastDigits(card.shortNumber));
  function stamp(row: BankTransaction): BankTransaction {
    if (row.walletKind !== 'card') return stampAccountWallet(row);
    if (!cards) return row;
    const digits = row.cardLast4 || lastDigits(row.walletLabel) || lastDigits(row.accountName);
    const card = digits ? cardsByDigits.get(digits) : undefined;
    return card ? stampCardWallet(row, card) : stampAccountWallet(row);
  }
  // By the ledger's own key, so that the list shows what the ledger would hold.
  return uniqueBy(withoutVoidMoney(rows).map(stamp), keyOf).sort(newestFirst);
}

const referenceOf = ({ bankReference, id }: BankTransaction) => text(bankReference ?? id);
const sumOf = ({ currency, amount, partnerName }: BankTransaction) =>
  [currency, Math.abs(amount ?? 0), text(partnerName).toLowerCase()].join('|');

/**
 * The rows by which payments came back: with their reference or, where the bank gave it one of its own, the next with their
 * sum and payee. Each is of one payment, the last before it.
 */
function returnsOf(refused: readonly BankTransaction[], rows: readonly BankTransaction[]) {
  const incoming = rows.filter(({ direction }) => direction === 'in').sort((one, other) => newestFirst(other, one));
  const references = indexBy(incoming, referenceOf);
  const sums = Map.groupBy(incoming, sumOf);
  const returns = new Map(refused.map((payment) => [payment, references.get(referenceOf(payment))]));
  const taken = new Set(returns.values());
  for (const payment of refused.filter((each) => !returns.get(each)).sort(newestFirst)) {
    const isNext = (row: BankTransaction) => !taken.has(row) && text(row.date) >= text(payment.date);
    const next = sums.get(sumOf(payment))?.find(isNext);
    returns.set(payment, next);
    taken.add(next);
  }
  return returns;
}

/** A payment that was refused or given back cost nothing, unless what came back has a row of its own. */
function withoutVoidMoney(rows: BankTransaction[]): BankTransaction[] {
  const refused = rows.filter(({ direction, state }) => direction === 'out' && isVoidState(state));
  const returns = returnsOf(refused, rows);
  const arrivals = new Set(returns.values());
  return rows.map((row) => {
    // So it is taken for a refund, and not for what the payee is usually paid for.
    if (arrivals.has(row)) return { ...row, typeLabel: `${row.typeLabel} (returned)` };
    if (!returns.has(row) || returns.get(row)) return row;
    const why = `${text(row.state).toLowerCase()}, no money moved`;
    const narrative = joinPresent([row.narrative, why], ' — ');
    // The bank's balance was told before the money was back.
    return { ...row, direction: 'neutral', amount: 0, balanceAfter: null, narrative };
  });
}

function lastDigits(label: string | null): string | null {
  return /(\d{3,4})\s*$/.exec(label ?? '')?.[1] ?? null;
}

/** Rows of the same minute keep the portal's order. */
function newestFirst(one: BankTransaction, other: BankTransaction): number {
  return compareText(other.date ?? '', one.date ?? '') || compareText(other.time ?? '', one.time ?? '');
}

export function stampCardWallet(row: BankTransaction, card: WalletCard): BankTransaction {
  const scheme = CARD_SCHEMES.get(card.cardTypeId) ?? null;
  const settlement = oneOf(card.settlementType, ['debit', 'prepaid']);
  const head = [settlement && capitalize(settlement), scheme].filter(Boolean).join(' ');
  const tail = card.shortNumber || card.name;
  return {
    ...row,
    walletKind: 'card',
    walletLabel: head ? `${head} · ${tail}` : tail,
    cardSettlement: settlement,
    cardLast4: row.cardLast4 || lastDigits(card.shortNumber),
    paymentCardTypeId: row.paymentCardTypeId ?? card.cardTypeId,
    cardTypeLocator: row.cardTypeLocator || scheme,
    accountType: row.accountType || 'CARD',
  };
}

export function stampAccountWallet(row: BankTransaction): BankTransaction {
  if (row.walletLabel) return { ...row };
  const byType = row.accountType ? `Account · ${row.accountType}` : 'Account';
  return { ...row, walletKind: row.walletKind ?? 'account', walletLabel: row.accountName || byType };
}
