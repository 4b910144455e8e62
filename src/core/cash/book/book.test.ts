/*
 * Drives the cash book through the bridge against the sandbox's service, while `books` lets a test
 * act at the service directly. withBox() gives a box of 100,000 in minor units, from which the
 * expected balances follow. Going offline brings out what the Mac has kept, so tests read the book
 * or wait for background work before they do so. done() unwraps answers that must succeed;
 * refusals are told apart by their code or their text.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { installBankHooks } from '#core/sync/bank-entries';
import { DEMO_PEOPLE, type DemoPersonName } from '#sandbox/demo/people';
import { range } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import { connectBank } from '#testing/fixtures/bank';
import { EUR_ACCOUNT } from '#testing/fixtures/portal';
import { readPdf } from '#testing/pdf';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { probeCashBooks, startCashBook } from './background';
import type { CashResult } from './client/request';

const CAPTAIN = DEMO_PEOPLE.captain.uid;

/**
 * Throws the refusal's own text, so that a failing test says why, and narrows the type to the
 * answer that succeeded.
 */
function done<Done>(answer: CashResult<Done>): Done {
  if (!answer.ok) throw new Error(answer.error);
  return answer;
}

/** Aurelia with €1,000 in a box that her captain keeps. */
async function withBox(as: DemoPersonName = 'manager') {
  // The box is opened at the service and not through the bridge. `moves` reads this box unless
  // given another id, and a refused read fails the test.
  const core = await startSignedIn({ as, companies: ['aurelia'] });
  const books = core.sandbox.network.cashBook;
  const held = books.open(AURELIA, { currency: 'EUR', name: 'Safe', keeper: CAPTAIN, opening_minor: 100_000 });
  const box = held.head.id;
  const moves = async (id = box) => done(await core.bridge.cashMoves(core.mcId, id)).items;
  return { ...core, core, books, held, box, moves };
}

describe('reading', () => {
  test('callers share one read, and the kept copy answers only when the service does not', async () => {
    const { bridge, sandbox, mcId, box, books, moves, core } = await withBox();
    books.open(AURELIA, { currency: 'JPY', opening_minor: 5000 });
    // Absent is not the same as false: before the first read the company has no switch at all.
    expect(await bridge.cashSwitches()).toEqual({});
    const [first, second] = await Promise.all([bridge.cashBook(mcId), bridge.cashBook(mcId)]);
    expect(second).toEqual(first);
    expect(sandbox.requests(/\/cash$/)).toHaveLength(1);
    expect(await bridge.cashSwitches()).toEqual({ [mcId]: true });
    expect(core.events('cashChanged')).toHaveLength(1);
    // The fraction is dropped and not rounded up: 100,000 - 1,250 = 98,750.
    await bridge.cashMoveAdd(mcId, box, { kind: 'expense', amountMinor: -1250.7 });
    await moves();
    // Reads begun in the background must end before the connection is cut, or the kept copy might
    // lack the new move.
    await backgroundIdle();

    sandbox.setOffline(true);
    expect(await bridge.cashBook(mcId)).toMatchObject({ stale: true, book: { boxes: [{ balanceMinor: 98_750 }, {}] } });
    expect(await bridge.cashMoves(mcId, box)).toMatchObject({ stale: true, items: [{ balanceAfterMinor: 98_750 }] });
    expect(await bridge.cashCounts(mcId, box)).toMatchObject({
      error: expect.stringContaining('No connection to Tolvik Online'),
    });
    expect(await bridge.cashFleet()).toMatchObject([{ mcId, byCurrency: { EUR: 98_750, JPY: 5000 }, boxes: 2 }]);

    sandbox.setOffline(false);
    // Once the service has answered that the book is off, the switch is false and no longer
    // absent, and the kept totals are not shown.
    sandbox.network.features.delete('cash_book');
    expect(await bridge.cashBook(mcId)).toMatchObject({ ok: false, off: true, code: 2650 });
    expect(await bridge.cashSwitches()).toEqual({ [mcId]: false });
    expect(await bridge.cashFleet()).toEqual([]);
  });

  test('a colleague on the same Mac is shown none of the kept copy, and leaves it whole', async () => {
    const { core, bridge, sandbox, mcId, box, moves } = await withBox();
    await bridge.cashBook(mcId);
    await moves();
    const kept = await bridge.cashFleet();
    expect(kept).toMatchObject([{ byCurrency: { EUR: 100_000 } }]);
    await signIn(core, sandbox, 'crew');
    const asked = [await bridge.cashFleet(), await bridge.cashBook(mcId), await bridge.cashMoves(mcId, box)];
    expect(asked).toMatchObject([[], { ok: false }, { ok: false }]);
    // A probe by someone who may not read the book must not wipe the copy: the manager, back
    // again, finds the same totals.
    await probeCashBooks({ force: true });
    await signIn(core, sandbox, 'manager');
    expect(await bridge.cashFleet()).toEqual(kept);
  });

  test('a box of more than 5,000 moves is read to its end, and a cursor gives one page', async () => {
    const { bridge, mcId, books, held, box, moves } = await withBox();
    const sale = books.book(held, { kind: 'sale', amount_minor: 1, by: CAPTAIN });
    // Written straight into the service's list. With the sale above there are 5,001 moves of 1, so
    // the last balance is 100,000 + 5,001 = 105,001.
    held.moves.push(...range(5000).map((index) => ({ ...sale, id: `qz:cash:${index}` })));
    expect((await moves()).at(-1)?.balanceAfterMinor).toBe(105_001);
    expect(await bridge.cashMoves(mcId, box, '200')).toMatchObject({ items: { length: 200 }, nextCursor: '400' });
  });

  test('the probe reads the book after the start, and a burst of entries reads it once more', async () => {
    const { bridge, sandbox, clock, mcId, books, held } = await withBox();
    startCashBook();
    await clock.advance(6 * SECOND_MS);
    await backgroundIdle();
    expect(await bridge.cashSwitches()).toEqual({ [mcId]: true });
    // Counting 99,000 in a box of 100,000 books an adjustment. The second that passes below is
    // longer than the 800 ms in which entries are gathered, so the count costs one more read, two
    // in all.
    books.count(held, { counted_minor: 99_000, by: CAPTAIN });
    await clock.run(bridge.syncLogNow(null));
    await clock.advance(SECOND_MS);
    await backgroundIdle();
    expect(sandbox.requests(/\/cash$/)).toHaveLength(2);
    sandbox.setOffline(true);
    expect(await bridge.cashMoves(mcId, held.head.id)).toMatchObject({ items: [{ kind: 'adjust' }] });
  });
});

describe('writing', () => {
  test('a second try after a lost answer spends once', async () => {
    const { bridge, sandbox, mcId, box, moves } = await withBox();
    const spend = { id: randomUUID(), kind: 'expense', amountMinor: 8635 } as const;
    // The first answer gets lost. The same id on the second try marks it as the same expense, so
    // 8,635 is booked once.
    sandbox.dropNext(/\/moves$/);
    expect(await bridge.cashMoveAdd(mcId, box, spend)).toMatchObject({ ok: false });
    expect(await bridge.cashMoveAdd(mcId, box, spend)).toMatchObject({ ok: true, warning: null });
    expect(await moves()).toMatchObject([{ amountMinor: -8635, what: 'Cash spent' }]);
  });

  test('a difference of €20.00 posts, and one of €20.01 waits for someone else', async () => {
    const { bridge, mcId, box } = await withBox();
    const count = (countedMinor: number) => bridge.cashCountAdd(mcId, box, { countedMinor });
    // From 100,000 to 98,000 is a difference of 2,000, still within the limit. The next count
    // starts from 98,000, so 95,999 is 2,001 away, one cent over.
    expect(done(await count(98_000)).result.adjust).toMatchObject({ state: 'posted', amountMinor: -2000 });
    const { adjust } = done(await count(95_999)).result;
    expect(adjust?.state).toBe('pending');
    // Whoever counted cannot approve the difference, and while it waits the box cannot be closed.
    expect(await bridge.cashMoveDecide(mcId, box, adjust?.id ?? '', 'approve')).toMatchObject({ code: 2660 });
    expect(await bridge.cashBoxClose(mcId, box)).toMatchObject({ error: 'This difference needs an approval first' });
    expect(done(await bridge.cashCounts(mcId, box)).items.at(-1)).toMatchObject({ adjustState: 'pending' });
  });

  test('an exchange opens the other box, and a void strikes both halves', async () => {
    const { bridge, mcId, box, moves } = await withBox('captain');
    // There is no dollar box yet, so the exchange opens one, and its id is known from the half
    // that came in. Voiding the half that went out strikes that one too.
    const { result } = done(
      await bridge.cashExchange(mcId, box, { outMinor: 92_000, inMinor: 100_000, toCurrency: 'USD' }),
    );
    expect(result).toMatchObject({ out: { amountMinor: -92_000 }, in: { amountMinor: 100_000, currency: 'USD' } });
    done(await bridge.cashMoveVoid(mcId, box, result.out.id, 'Wrong day'));
    expect(await moves(result.in?.box)).toMatchObject([{ state: 'void', void: { reason: 'Wrong day' } }]);
    expect(await bridge.cashMoveVoid(mcId, box, result.out.id, 'Again')).toMatchObject({ code: 2656 });
    // With the box handed to the chef, the captain is no longer its keeper and may not rename it.
    done(await bridge.cashBoxKeeper(mcId, box, DEMO_PEOPLE.chef.uid));
    expect(await bridge.cashBoxRename(mcId, box, 'Mine')).toMatchObject({ code: 2652 });
  });

  test('a name typed over an older one asks first', async () => {
    const { bridge, mcId, box } = await withBox();
    // `opened` is the older name that the new one is meant to replace. 'Cash box' is not what the
    // box is called now, so the change is refused until 'Safe' is given.
    const rename = (name: string, opened?: string) => bridge.cashBoxRename(mcId, box, name, opened);
    done(await rename('Safe'));
    expect(await rename('Bridge', 'Cash box')).toMatchObject({ error: expect.stringContaining('renamed it “Safe”') });
    done(await rename('Bridge', 'Safe'));
  });

  test('a booked bank line is marked by the time the windows hear of it, until its move is void', async () => {
    const { core, bridge, clock, mcId, box } = await withBox();
    const rows = [{ account: EUR_ACCOUNT.number, date: '2026-06-13', amount: -1500, narrative: 'ATM Withdrawal' }];
    installBankHooks();
    await connectBank(core, { rows });
    await clock.run(bridge.syncLogNow(null));
    const id = String((await bridge.bankStoredTransactions(mcId)).transfers[0]?.id);
    const heard = Promise.withResolvers<unknown>();
    // Read before the listener is added, so that the event awaited below comes from the booking.
    await bridge.cashBook(mcId);
    // The links are asked for inside the callback: if the event came before the move was kept, the
    // answer would lack the line and the test would fail.
    bridge.onCashChanged(() => heard.resolve(bridge.cashLinkedLines(mcId)));
    const { result } = done(await bridge.cashBankLine(mcId, box, mcId, id, 'top_up'));
    // The bank's -1,500.00 enters the box as plus 150,000, on the date of the bank line.
    expect(result).toMatchObject({ amountMinor: 150_000, date: '2026-06-13' });
    expect(await heard.promise).toEqual({ [`${mcId}:${id}`]: 'top_up' });
    expect(await bridge.cashBankLine(mcId, box, mcId, id, 'top_up')).toMatchObject({ code: 2659 });
    await bridge.cashMoveVoid(mcId, box, result.id, 'Not ours');
    await backgroundIdle();
    expect(await bridge.cashLinkedLines(mcId)).toEqual({});
  });

  test('a receipt paid in cash lands in the box by itself', async () => {
    const { sandbox, moves } = await withBox();
    const receipt = { supplier_name: 'Konzum', total: 86.35, currency: 'EUR' };
    // The card receipt comes first and must leave no move, so the list holds one.
    for (const method of ['card', 'cash']) {
      sandbox.network.phoneReceipts.sendToLog(AURELIA, DEMO_PEOPLE.crew, { ...receipt, paid: { method } });
    }
    expect(await moves()).toMatchObject([
      { what: 'Konzum', amountMinor: -8635, doc: expect.stringMatching(/^qz:doc:/) },
    ]);
  });
});

test('the month’s PDF lists a void entry uncounted and closes on the balance', async () => {
  const { bridge, clock, host, mcId, books, held, box } = await withBox();
  const spend = (date: string, amount_minor: number, what: string) =>
    books.book(held, { kind: 'expense', date, amount_minor, what, by: CAPTAIN });
  // May's 10,000 is part of the opening, 900.00, and is not listed by name. June takes off 2,550
  // and closes on 874.50; the void 4,000 is printed but not counted, hence one line.
  spend('2026-05-30', 10_000, 'Diver');
  spend('2026-06-02', 2_550, 'Bakery');
  books.voidMove(held, spend('2026-06-03', 4_000, 'Taxi'), 'Entered twice', CAPTAIN);
  expect(await bridge.cashBookPdf(mcId, box, '2026-6')).toMatchObject({ error: 'Pick a month' });
  expect(await bridge.cashBookPdf(mcId, 'other', '2026-06')).toMatchObject({ code: 2658 });

  const path = join(host.app.path('downloads'), 'june.pdf');
  host.dialogs.saveFile = async () => path;
  expect(await clock.run(bridge.cashBookPdf(mcId, box, '2026-06', { name: 'Aurelia' }))).toMatchObject({ lines: 1 });
  const text = (await readPdf(path)).pages.join(' ');
  for (const words of ['QCB-', 'VOID — ENTERED TWICE', '900.00', '874.50']) expect(text).toContain(words);
  expect(text).not.toContain('Diver');
  expect(await bridge.statementsIssued(mcId)).toMatchObject([
    { docType: 'cash_book', label: expect.stringMatching(/^Cash book · .+ · June 2026$/) },
  ]);
});
