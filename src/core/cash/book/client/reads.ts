import { perRun } from '#core/base/lifecycle';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { withBalances } from '../balances';
import { type CashBook, type CashCount, type CashMove, parseBook, parseCounts, parseMovesPage } from '../records';
import { bookUidOf, cachedBook, cachedMoves, keepBook, keepMoves, rememberSwitch, seesWholeBook } from './kept';
import { type CashResult, failure, request, segment } from './request';

const PAGE_SIZE = 200;
/** Far more than any box holds. It ends a list that never would. */
const MAX_PAGES = 500;
const UNREADABLE_MOVES = `${SERVICE_NAME} sent moves this app cannot read`;

/** `stale` says that this is the copy kept on this Mac. */
type BookResult = CashResult<{ book: CashBook; fetchedAt: string; stale: boolean }>;
type MovesResult = CashResult<{ items: CashMove[]; nextCursor: string | null; stale: boolean }>;

const state = perRun(() => ({
  bookReads: new Map<number, Promise<BookResult>>(),
  readsBegun: 0,
  keptFromRead: new Map<string, number>(),
}));

/** Answers how this read keeps its copy: not at all, once a read that began later has kept one. */
function beginRead(what: string): (keep: () => void) => void {
  const run = state();
  const turn = ++run.readsBegun;
  return (keep) => {
    if (turn < (run.keptFromRead.get(what) ?? 0)) return;
    run.keptFromRead.set(what, turn);
    keep();
  };
}

async function readBook(mcId: number): Promise<BookResult> {
  const unlessOvertaken = beginRead(`${mcId}`);
  const reply = await request(mcId, '');
  if (!reply.ok) {
    const isUnreachable = reply.status === 0 || ((reply.status ?? 0) >= 500 && !reply.failure.off);
    const uid = bookUidOf(mcId);
    const kept = isUnreachable && uid ? cachedBook(uid) : null;
    return kept ? { ok: true, ...kept, stale: true } : reply.failure;
  }
  const parsed = parseBook(reply.data);
  if (!parsed) return failure(`${SERVICE_NAME} sent a book this app cannot read`);
  const read = { book: parsed, fetchedAt: nowIso() };
  // A colleague's copy of the whole book must not lose its boxes.
  if (seesWholeBook(mcId)) unlessOvertaken(() => keepBook(reply.uid, read));
  rememberSwitch(mcId, reply.uid, true);
  return { ok: true, ...read, stale: false };
}

/** Callers share the read under way. A fresh read takes its place, since it may have begun before a write. */
export function book(mcId: number, { fresh = false } = {}): Promise<BookResult> {
  const { bookReads } = state();
  const running = bookReads.get(mcId);
  if (running && !fresh) return running;
  const read = readBook(mcId).finally(() => {
    if (bookReads.get(mcId) === read) bookReads.delete(mcId);
  });
  bookReads.set(mcId, read);
  return read;
}

function requestPage(mcId: number, box: string, cursor: string) {
  return request(mcId, `/${segment(box)}/moves?cursor=${encodeURIComponent(cursor)}&limit=${PAGE_SIZE}`);
}

export async function movesPage(mcId: number, box: string, cursor: string): Promise<MovesResult> {
  const reply = await requestPage(mcId, box, cursor);
  if (!reply.ok) return reply.failure;
  const page = parseMovesPage(reply.data);
  return page ? { ok: true, items: page.items, nextCursor: page.nextCursor, stale: false } : failure(UNREADABLE_MOVES);
}

/** Every move of a box with its running balance, oldest first, or a failure: a part would show a wrong balance. */
export async function moves(mcId: number, box: string): Promise<MovesResult> {
  const unlessOvertaken = beginRead(`${mcId}:${segment(box)}`);
  const read: CashMove[] = [];
  let cursor = '0';
  for (let pages = 0; pages < MAX_PAGES; pages++) {
    const reply = await requestPage(mcId, box, cursor);
    if (!reply.ok) {
      const uid = bookUidOf(mcId);
      const kept = reply.status === 0 && pages === 0 && uid ? cachedMoves(uid, box) : [];
      return kept.length > 0 ? { ok: true, items: kept, nextCursor: null, stale: true } : reply.failure;
    }
    const page = parseMovesPage(reply.data);
    if (!page || page.nextCursor === cursor) break;
    read.push(...page.items);
    if (page.nextCursor === null) {
      const items = withBalances(page.box?.openingMinor ?? 0, read);
      unlessOvertaken(() => keepMoves(reply.uid, box, items));
      return { ok: true, items, nextCursor: null, stale: false };
    }
    cursor = page.nextCursor;
  }
  return failure(UNREADABLE_MOVES);
}

export async function counts(mcId: number, box: string): Promise<CashResult<{ items: CashCount[] }>> {
  const reply = await request(mcId, `/${segment(box)}/counts`);
  return reply.ok ? { ok: true, items: parseCounts(reply.data) } : reply.failure;
}
