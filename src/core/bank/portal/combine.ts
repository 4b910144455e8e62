/** Turns the portal's plain list into the combined one: each row with its wallet, once, newest first. */
import { returnsAmong } from '#core/ledger/returned';
import { keyOf } from '#core/ledger/transactions';
import { type BankTransaction, isVoidState, type WalletCard } from '#shared/bank-records';
import { indexBy, uniqueBy } from '#shared/collections';
import { capitalize, compareText, joinPresent } from '#shared/text';
import { oneOf, text } from '#shared/values';
import type { BankId } from '../records';

const CARD_SCHEMES = new Map<number | null, string>([
  [1, 'Mastercard'],
  [2, 'Visa'],
]);

/** Behind the id of a transfer between two accounts of the holder, this names the side that received it. */
const RECEIVING_SIDE = ':in';

export function isReceivingSide(transferId: BankId): boolean {
  return String(transferId).endsWith(RECEIVING_SIDE);
}

/** The portal's own id of the transfer of which a row is a side. */
export function bankTransferId(transferId: BankId): string {
  return String(transferId).replace(RECEIVING_SIDE, '');
}

/**
 * Both sides of such a transfer can bear the same id. The ledger would keep one of them, and one of the two accounts would not have
 * moved. `isPaid` tells of the paying sides that were read before.
 */
export function withSidesApart(rows: BankTransaction[], isPaid: (id: BankId) => boolean): BankTransaction[] {
  const paid = new Set(rows.filter(({ direction }) => direction === 'out').map(({ id }) => id));
  return rows.map((row) => {
    const { id, direction, sameProfile, isExchange } = row;
    if (id === null || direction !== 'in' || !(sameProfile || isExchange)) return row;
    return paid.has(id) || isPaid(id) ? { ...row, id: `${id}${RECEIVING_SIDE}` } : row;
  });
}

/** `cards` is null when they could not be read. */
export function combineRows(rows: BankTransaction[], cards: WalletCard[] | null): BankTransaction[] {
  const cardsByDigits = indexBy(cards ?? [], (card) => lastDigits(card.shortNumber));
  function stamp(row: BankTransaction): BankTransaction {
    if (row.walletKind !== 'card') return stampAccountWallet(row);
    if (!cards) return row;
    const digits = cardDigitsOf(row);
    const card = digits ? cardsByDigits.get(digits) : undefined;
    return card ? stampCardWallet(row, card) : stampAccountWallet(row);
  }
  // By the ledger's own key, so that the list shows what the ledger would hold.
  return uniqueBy(withoutVoidMoney(rows).map(stamp), keyOf).sort(newestFirst);
}

/** A payment that was refused or given back cost nothing, unless what came back has a row of its own. */
function withoutVoidMoney(rows: BankTransaction[]): BankTransaction[] {
  const isRefused = ({ direction, state }: BankTransaction) => direction === 'out' && isVoidState(state);
  const returns = new Map([...returnsAmong(rows)].filter(([payment]) => isRefused(payment)));
  const arrivals = new Set(returns.values());
  return rows.map((row) => {
    // So it is taken for a refund, and not for what the payee is usually paid for.
    if (arrivals.has(row)) return { ...row, typeLabel: `${row.typeLabel} (returned)` };
    if (!isRefused(row) || returns.has(row)) return row;
    const why = `${text(row.state).toLowerCase()}, no money moved`;
    const narrative = joinPresent([row.narrative, why], ' — ');
    // The bank's balance was told before the money was back.
    return { ...row, direction: 'neutral', amount: 0, balanceAfter: null, narrative };
  });
}

/** Some rows tell them only in a name. */
export function cardDigitsOf({ cardLast4, walletLabel, accountName }: BankTransaction): string | null {
  return cardLast4 || lastDigits(walletLabel) || lastDigits(accountName);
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
