/** What changed a bank's accounts, as its stored transactions tell it. */
import { sql } from '#core/store/db';
import { hasLeftSql } from '#core/store/has-left';
import type { Direction, TransactionFilter } from '#shared/bank-records';
import { onlyOne } from '#shared/collections';
import { CARD_SETTLEMENT } from '#shared/spending';
import { text } from '#shared/values';
import { buildFilter } from './transaction-filter';
import type { TransactionRow } from './transactions';
import { loadWalletAccounts } from './wallets';

export interface Movement extends Pick<TransactionRow, 'currency' | 'category'> {
  day: string;
  direction: Direction;
  /** Never negative. */
  size: number;
}

export const DEFAULT_CURRENCY = 'EUR';
/** A bank tells how its active cards are settled. Payments of others may not say, and most cards are debit cards. */
const BY_DEBIT_CARD = `${CARD_SETTLEMENT} IS NOT 'prepaid'`;

export const currencyCode = (written: unknown) => text(written).trim().toUpperCase();

/** `condition` is our own SQL over the rows that the filter leaves. */
export function movementsOf(mcId: number, filter: TransactionFilter, condition = 'TRUE'): Movement[] {
  const { where, params } = buildFilter(mcId, filter);
  return sql<Movement>(`
    SELECT substr(date, 1, 10) AS day, abs(amount) AS size, currency, category,
      coalesce(nullif(direction, ''), iif(amount > 0, 'in', iif(amount < 0, 'out', 'neutral'))) AS direction
    FROM bank_transactions WHERE ${where} AND amount IS NOT NULL AND ${condition}${hasLeftSql([mcId])}
  `).all(params);
}

export function historyFrom(mcId: number, scope: string): string | null {
  const { where, params } = buildFilter(mcId, { accountNumber: scope });
  const query = `SELECT substr(date, 1, 10) FROM bank_transactions WHERE ${where} AND date > '' ORDER BY date LIMIT 1`;
  return sql<string>(query).pluck().get(params) ?? null;
}

/** A debit card has no money of its own: its payments leave the main account of their currency, or the only one. */
function bearsDebitCards(mcId: number, scope: string): string | null {
  const accounts = loadWalletAccounts(mcId) ?? [];
  const account = accounts.find(({ number, currency }) => scope === number || scope === `${number} - ${currency}`);
  const alike = accounts.filter(({ currency }) => currency === account?.currency);
  const bearer = alike.find(({ master }) => master) ?? onlyOne(alike);
  return account && bearer === account ? account.currency : null;
}

/** All that changed an account's balance: its own rows, and what was paid with the debit cards that draw on it. */
export function accountMovements(
  mcId: number,
  scope: string,
  days: Pick<TransactionFilter, 'dateFrom' | 'dateTo'>,
): Movement[] {
  const own = movementsOf(mcId, { accountNumber: scope, ...days });
  const bears = bearsDebitCards(mcId, scope);
  if (!bears) return own;
  const byCard = movementsOf(mcId, { walletKind: 'card', ...days }, BY_DEBIT_CARD);
  return [...own, ...byCard.filter(({ currency }) => currencyCode(currency) === currencyCode(bears))];
}

export const signedSize = ({ direction, size }: Movement) => (direction === 'in' ? size : -size);
