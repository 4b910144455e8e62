/** The order of the tiles. */
import type { WalletAccount, WalletCard } from '#shared/bank-records';
import { unique } from '#shared/collections';
import type { WalletLayout, WalletSort } from '#shared/settings';
import { acctScope, type BankAccount, type BankCard, layoutOf, walletOf } from '../../state';

export const SORT_LABEL: Record<WalletSort, string> = {
  amount_desc: 'Amount, high → low',
  amount_asc: 'Amount, low → high',
  name_asc: 'Name, A → Z',
  manual: 'Manual (drag to reorder)',
};

/**
 * What the comparers need from an account or a card. The key has the same form as the entries in
 * the saved manual order.
 */
interface Sortable {
  key: string;
  name: string;
  amount: number;
}

function comparer(sort: WalletSort, manual: readonly string[]): (left: Sortable, right: Sortable) => number {
  if (sort === 'amount_desc') return (left, right) => right.amount - left.amount;
  if (sort === 'amount_asc') return (left, right) => left.amount - right.amount;
  if (sort === 'name_asc') return (left, right) => left.name.localeCompare(right.name);
  // Keys missing from the saved order share the place after its end, and the stable sort keeps
  // them as they came. With b, a saved, the tiles a, b, c get places 1, 0, 2 and show as b, a, c.
  const place = ({ key }: Sortable) => (manual.includes(key) ? manual.indexOf(key) : manual.length);
  return (left, right) => place(left) - place(right);
}

export function sortAccountsIn<Account extends WalletAccount>(layout: WalletLayout, accounts: Account[]): Account[] {
  const compare = comparer(layout.sort, layout.manual_order_accounts);
  const factsOf = (account: Account) => ({ key: acctScope(account), name: account.name, amount: account.amount });
  // toSorted answers a new array, so the list passed in keeps its order.
  return accounts.toSorted((left, right) => compare(factsOf(left), factsOf(right)));
}

/**
 * A card without a name is compared by an empty one, and a missing balance counts as 0, which puts
 * it between positive and negative balances.
 */
export function sortCardsIn<Card extends WalletCard>(layout: WalletLayout, cards: Card[]): Card[] {
  const compare = comparer(layout.sort, layout.manual_order_cards);
  const factsOf = ({ id, name, balance }: Card) => ({ key: String(id), name: name || '', amount: balance ?? 0 });
  return cards.toSorted((left, right) => compare(factsOf(left), factsOf(right)));
}

/** Bank after bank, each in the order of its own layout. */
export function orderedWallet(banks: readonly number[]): { accounts: BankAccount[]; cards: BankCard[] } {
  return {
    accounts: banks.flatMap((bank) => sortAccountsIn(layoutOf(bank), walletOf([bank]).accounts)),
    cards: banks.flatMap((bank) => sortCardsIn(layoutOf(bank), walletOf([bank]).cards)),
  };
}

/** The saved order, followed by the keys that it lacks, with one key moved beside another. */
export function reordered(
  saved: readonly string[],
  keys: readonly string[],
  move: { from: string; to: string; before: boolean },
): string[] {
  // Saved keys come first, so a key in both lists keeps its saved place. The moved key is taken
  // out before the target is looked up, so the index already fits the shortened list.
  const others = unique([...saved, ...keys]).filter((key) => key !== move.from);
  const target = others.indexOf(move.to);
  // With a, b saved and c new, moving a after c leaves b, c; the target is 1, a goes in at 2, and
  // the result is b, c, a. Moving it before c gives b, a, c. An unknown target puts the key at the
  // end.
  return others.toSpliced(target < 0 ? others.length : target + Number(!move.before), 0, move.from);
}
