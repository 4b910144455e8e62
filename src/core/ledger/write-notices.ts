/**
 * Every write of bank data is told to one listener, inside the writing transaction, so that the sync log's entry
 * commits or rolls back with the change.
 */
import { perRun } from '#core/base/lifecycle';
import type { BankMoney, BankTransaction, WalletAccount, WalletCard } from '#shared/bank-records';

export type WriteNotice =
  | { kind: 'txn'; rows: { key: string; row: BankTransaction }[] }
  | { kind: 'category'; keys: string[] }
  | { kind: 'accounts'; accounts: WalletAccount[]; previous: WalletAccount[] }
  | {
      kind: 'cards';
      cards: WalletCard[];
      previous: WalletCard[];
      balanceOf: (cardId: string | number) => BankMoney | null;
    }
  | { kind: 'cardBalance'; cardId: string; balance: BankMoney; cards: WalletCard[] };

type WriteListener = (mcId: number, notice: WriteNotice) => void;

const state = perRun((): { listener: WriteListener | null; held: Map<number, WriteNotice[]> } => ({
  listener: null,
  held: new Map(),
}));

/** Replaces the listener. */
export function onBankWrite(listener: WriteListener): void {
  state().listener = listener;
}

/** Whether a notice would reach anyone, now or after a hold. If not, a writer can spare itself the comparing. */
export function wantsNotices(mcId: number): boolean {
  return state().listener !== null || state().held.has(mcId);
}

export function giveNotice(mcId: number, notice: WriteNotice): void {
  const held = state().held.get(mcId);
  if (held) held.push(notice);
  else state().listener?.(mcId, notice);
}

/** Keeps the managed client's notices back, as while it is not yet known whose bank was logged in to. */
export function holdBankWrites(mcId: number): void {
  if (!state().held.has(mcId)) state().held.set(mcId, []);
}

/** Passes the held notices on in order, or drops them. Answers how many there were. */
export function releaseBankWrites(mcId: number, accepted: boolean): number {
  const held = state().held.get(mcId) ?? [];
  state().held.delete(mcId);
  if (accepted) for (const notice of held) giveNotice(mcId, notice);
  return held.length;
}
