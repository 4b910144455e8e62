/** What this Mac remembers of each company's cash book, for when the service cannot be reached. */
import { emit } from '#bridge/events';
import { mayStillRead } from '#core/identity/access';
import { uidOf } from '#core/network/company-calls';
import { primaryOf } from '#core/store/companies';
import { bestEffort, jsonSetting, textSetting } from '#core/store/settings';
import { nowIso } from '#shared/clock';
import { bookTotals } from '../balances';
import { type CashBook, type CashMove, cashPathId } from '../records';

interface KeptBook {
  book: CashBook;
  fetchedAt: string;
}

interface CashFleetRow {
  mcId: number;
  label: string;
  name: string;
  byCurrency: Record<string, number>;
  /** How many are open. */
  boxes: number;
  warning: boolean;
  fetchedAt: string;
}

const switchSetting = (uid: string) => bestEffort(textSetting(`cash:on:${uid}`));
const bookSetting = (uid: string) => bestEffort(jsonSetting<KeptBook>(`cash:book:${uid}`));
const movesSetting = (uid: string, box: string) =>
  bestEffort(jsonSetting<{ items: CashMove[]; fetchedAt: string }>(`cash:moves:${uid}:${cashPathId(box)}`));

/** The uid under which the book of a managed client's company is asked for and kept. */
export function bookUidOf(mcId: number): string | null {
  return uidOf(primaryOf(mcId))?.toLowerCase() ?? null;
}

/** Colleagues can share a Mac. To the others the service shows only the boxes that they keep themselves. */
export function seesWholeBook(mcId: number): boolean {
  return mayStillRead(mcId, 'txn.read') || mayStillRead(mcId, 'cash.keep');
}

export function broadcastCashChanged(mcId: number): void {
  emit('cashChanged', primaryOf(mcId));
}

/** Whether the service keeps a cash book for the company; null until it has said. */
export function switchOf(uid: string): boolean | null {
  const word = switchSetting(uid).get();
  return word === 'on' || word === 'off' ? word === 'on' : null;
}

export function rememberSwitch(mcId: number, uid: string, isOn: boolean): void {
  if (switchOf(uid) === isOn) return;
  switchSetting(uid).set(isOn ? 'on' : 'off');
  broadcastCashChanged(mcId);
}

export function cachedBook(uid: string): KeptBook | null {
  return bookSetting(uid).get();
}

export function keepBook(uid: string, kept: KeptBook): void {
  bookSetting(uid).set(kept);
}

export function cachedMoves(uid: string, box: string): CashMove[] {
  return movesSetting(uid, box).get()?.items ?? [];
}

export function keepMoves(uid: string, box: string, items: CashMove[]): void {
  movesSetting(uid, box).set({ items, fetchedAt: nowIso() });
}

export function fleet(companies: readonly { mcId: number; label: string }[]): CashFleetRow[] {
  return companies.flatMap(({ mcId, label }) => {
    const uid = bookUidOf(mcId);
    const kept = uid && switchOf(uid) && seesWholeBook(mcId) ? cachedBook(uid) : null;
    if (!kept) return [];
    const { book, fetchedAt } = kept;
    const open = book.boxes.filter(({ status }) => status === 'open');
    const warning = open.some((box) => box.warning !== null);
    return { mcId, label, name: book.name, byCurrency: bookTotals(book), boxes: open.length, warning, fetchedAt };
  });
}
