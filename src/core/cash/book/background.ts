/** Keeps the copies of the cash books fresh without a page asking. */
import { background, backgroundAfter } from '#core/base/background';
import { onStop, perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { hasFeature, onFeaturesChanged } from '#core/identity/features';
import { sessionActive } from '#core/identity/session-store';
import { listEntities } from '#core/store/companies';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { bookUidOf, broadcastCashChanged, switchOf } from './client/kept';
import { book, moves } from './client/reads';
import type { CashBox } from './records';

const PROBE_AFTER_MS = 6 * SECOND_MS;
const ENTRY_WINDOW_MS = 800;

const state = perRun(() => ({
  hasProbed: false,
  /** The companies whose log told of cash, by uid, and whether of a move. */
  pending: new Map<string, boolean>(),
}));

/** By primary managed client. A company that was never read is absent. */
export function cashSwitches(): Partial<Record<number, boolean>> {
  if (!hasFeature('cash_book')) return {};
  const known = listEntities().flatMap(({ id }) => {
    const uid = bookUidOf(id);
    const isOn = uid ? switchOf(uid) : null;
    return isOn === null ? [] : [[id, isOn]];
  });
  return Object.fromEntries(known);
}

/** The windows are told last, since the chips of the bank rows come from the kept moves. */
async function refresh(mcId: number, wantsMoves: (box: CashBox) => boolean): Promise<void> {
  try {
    const read = await book(mcId, { fresh: true });
    const boxes = read.ok && !read.stale ? read.book.boxes.filter(wantsMoves) : [];
    for (const box of boxes) await moves(mcId, box.id);
    broadcastCashChanged(mcId);
  } catch (error) {
    log.warn(`[cash] mc=${mcId}: the book was not read — ${errorText(error, 120)}`);
  }
}

/** Reads every company's book and open boxes, once in a launch unless forced. */
export async function probeCashBooks({ force = false } = {}): Promise<void> {
  if (!hasFeature('cash_book') || !sessionActive() || (state().hasProbed && !force)) return;
  const companies = listEntities().filter(({ id }) => bookUidOf(id));
  state().hasProbed ||= companies.length > 0;
  for (const { id } of companies) await refresh(id, ({ status }) => status === 'open');
}

async function readPending(): Promise<void> {
  const pending = new Map(state().pending);
  state().pending.clear();
  if (!hasFeature('cash_book')) return;
  for (const { id } of listEntities()) {
    const hasMoved = pending.get(bookUidOf(id) ?? '');
    if (hasMoved !== undefined) await refresh(id, () => hasMoved);
  }
}

/** Entries come in bursts, and a burst costs each company one read. */
export function cashEntryArrived(companyUid: string, type: string): void {
  const { pending } = state();
  if (pending.size === 0) backgroundAfter(ENTRY_WINDOW_MS, '[cash] entries', readPending);
  const uid = companyUid.toLowerCase();
  pending.set(uid, pending.get(uid) || type === 'cash.move');
}

function switchTurned(isOn: boolean): void {
  if (isOn) {
    background('[cash] probe', () => probeCashBooks({ force: true }));
    // At a first sign-in the switch is heard before there is any company to read.
    backgroundAfter(PROBE_AFTER_MS, '[cash] probe', probeCashBooks);
  }
  for (const { id } of listEntities()) broadcastCashChanged(id);
}

export function startCashBook(): void {
  backgroundAfter(PROBE_AFTER_MS, '[cash] probe', probeCashBooks);
  onStop(
    onFeaturesChanged((flags, previous) => {
      const isOn = flags.cash_book === true;
      if (isOn !== (previous.cash_book === true)) switchTurned(isOn);
    }),
  );
}
