/** A company's cash book: its boxes, and the balance, the waiting differences and the ledger of one of them. */
import { Coins } from 'lucide';
import type { CashBook, CashBox, CashMove } from '#core/cash/book/records';
import { getStatus } from '#pages/account/identity';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Child, type Content, fill } from '#pages/kit/el';
import { page } from '#pages/kit/layout';
import { coalesced, repeat, until } from '#pages/kit/lifetime';
import { repaint } from '#pages/kit/redraw/repaint';
import { emptyState, failedState, loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import type { MountContext } from '#pages/navigation/modules';
import { MINUTE_MS } from '#shared/days';
import { headerActions } from './actions';
import { answerOf } from './answers';
import { boxTabs, ledgerCard, pendingCard, summaryCard } from './cards';
import { namesOf } from './people';
import type { BookDesk, BoxDesk } from './sheets/form';
import { chosenBox, type Names, noBoxWords } from './words';
import './book.css';

/**
 * Also the number that the ledger returns to when another box is shown.
 */
const FIRST_ROWS = 100;

/**
 * What was last read, replaced as a whole by `#read` and drawn by `#paint`. It is null before the
 * first answer and after a failed one.
 */
interface Reading {
  book: CashBook;
  box?: CashBox;
  /** Oldest first. */
  moves: CashMove[];
  /** Why there are none to show. */
  movesError?: string;
  /**
   * True when the book or its moves came from a kept copy; the screen then reads again each minute
   * until a fresh answer replaces it.
   */
  stale: boolean;
}

/**
 * Reading and drawing are kept apart: `#read` fills `#reading`, and `#paint` draws from it. New
 * names or more rows therefore need only a repaint, not another request.
 */
class CashBookScreen {
  /**
   * The timer, the retry buttons, the sheets and changes from outside all read through this one
   * function, so that their calls can be joined.
   */
  readonly load = coalesced(() => this.#read());
  readonly #surface: Surface;
  readonly #context: MountContext;
  readonly #page = page({}, loadingState('Reading the cash book…'));
  /** Draws more of the ledger when its end comes into view. */
  readonly #ledgerEnd = new IntersectionObserver((seen) => {
    if (seen.some(({ isIntersecting }) => isIntersecting)) this.#showEarlier();
  });
  /**
   * The id of the box asked for, which can be ahead of the box in `#reading` while a read is under
   * way.
   */
  #wantedBox: string | undefined;
  #reading: Reading | null = null;
  #names: Names = new Map();
  #rowsDrawn = FIRST_ROWS;

  constructor(surface: Surface, context: MountContext) {
    this.#surface = surface;
    this.#context = context;
    this.#wantedBox = context.params.box;
    fill(surface.root, this.#page);
    until(context.signal, () => this.#ledgerEnd.disconnect());
    // A kept copy stands in only until the service answers.
    repeat(context.signal, MINUTE_MS, () => this.#reading?.stale && void this.load());
  }

  /**
   * Runs beside the first read. If the names come first, `#paint` finds no reading and does
   * nothing, and the read draws with them later; if they come last, this repaint puts them in.
   */
  async readNames(): Promise<void> {
    this.#names = await namesOf(this.#context.mcId);
    this.#paint();
  }

  async #read(): Promise<void> {
    const { mcId, signal } = this.#context;
    const read = await answerOf(bridge.cashBook(mcId), 'The cash book could not be read');
    if (signal.aborted) return;
    // Without the book there is nothing to show, so the whole page gives way. A failure of the
    // moves alone goes into `movesError` and leaves the balance in view.
    if (!read.ok) return this.#paintFailure(read.error);
    const box = chosenBox(read.book, this.#wantedBox);
    // Kept from before the wait for the moves, to notice a choice made during it.
    const wanted = this.#wantedBox;
    const moves = box && (await answerOf(bridge.cashMoves(mcId, box.id)));
    // Another box was chosen meanwhile, and its own read follows.
    if (this.#wantedBox !== wanted) return;
    // Settles on the box shown by default, so later reads stay with it and a click on its tab is
    // no change. Done before the comparison above, it would make the first read discard itself.
    this.#wantedBox ??= box?.id;
    // A reload of the same box keeps the rows already unfolded. The comparison needs the old
    // reading, so it comes before the new one is set.
    if (box?.id !== this.#reading?.box?.id) this.#rowsDrawn = FIRST_ROWS;
    const ledger = moves?.ok ? { moves: moves.items, stale: read.stale || moves.stale } : { movesError: moves?.error };
    // `ledger` is spread last so that its moves and its `stale` win over the defaults; with failed
    // moves the list stays empty and `stale` is that of the book.
    this.#reading = { book: read.book, box, moves: [], stale: read.stale, ...ledger };
    this.#paint();
  }

  /**
   * Only notes the wish and answers whether it is a new one; the caller has to reload for the box
   * to appear.
   */
  #choose(box: string): boolean {
    const isAnother = box !== this.#wantedBox;
    this.#wantedBox = box;
    return isAnother;
  }

  /**
   * Without a box the key is left out entirely, because `#paint` tells the two kinds of desk apart
   * by `'box' in desk`.
   */
  #deskOf({ book, box, moves }: Reading): BookDesk | BoxDesk {
    const desk: BookDesk = { mcId: this.#context.mcId, book, reload: this.load, choose: (id) => this.#choose(id) };
    return box ? { ...desk, box, moves } : desk;
  }

  /**
   * Clearing the reading also keeps a late `readNames` from painting over the failure.
   */
  #paintFailure(sentence: string): void {
    const surface = this.#surface;
    this.#reading = null;
    surface.setTitle('Cash');
    surface.setHeader?.({ chips: [] });
    fill(surface.actions);
    fill(this.#page, card({}, failedState(sentence, { title: 'Cash book', onRetry: this.load })));
  }

  #paint(): void {
    const [surface, reading] = [this.#surface, this.#reading];
    if (!reading || this.#context.signal.aborted) return;
    const { book, stale } = reading;
    const desk = this.#deskOf(reading);
    surface.setTitle(book.name);
    surface.setHeader?.({ label: this.#context.label, chips: stale ? [chip('As last read', 'warn')] : [] });
    // The actions get a function instead of a desk, so a click works with the newest reading and
    // not with the one that was current when the buttons were drawn.
    repaint(
      surface.actions,
      headerActions(() => this.#deskOf(this.#reading ?? reading)),
    );
    const noBox = () =>
      card({ title: book.name }, emptyState({ icon: Coins, title: 'No cash box yet', text: noBoxWords(book) }));
    repaint(this.#page, 'box' in desk ? this.#boxCards(desk, reading) : noBox());
    // The button may be new or gone after a repaint, so it is looked up again. Observing it anew
    // also reports at once whether it is in view, so the ledger keeps growing until the button is
    // pushed out of sight or all rows are drawn.
    this.#ledgerEnd.disconnect();
    const earlier = this.#page.querySelector('[data-key="earlier"]');
    if (earlier) this.#ledgerEnd.observe(earlier);
  }

  /**
   * The moves are oldest first, so the rows are cut from the end and then turned round: of 250
   * moves with 100 drawn, numbers 250 down to 151 appear.
   */
  #boxCards(desk: BoxDesk, { moves, movesError }: Reading): Content {
    const ledger = movesError
      ? card({}, failedState(movesError, { onRetry: this.load }))
      : ledgerCard(desk, moves.slice(-this.#rowsDrawn).reverse(), this.#names, this.#earlierButton(moves));
    const me = getStatus()?.person?.uid ?? null;
    return [boxTabs(desk), summaryCard(desk.box, this.#names), pendingCard(desk, me), ledger];
  }

  #earlierButton(moves: readonly CashMove[]): Child {
    const look = { kind: 'quiet', attributes: { 'data-key': 'earlier' } } as const;
    return moves.length > this.#rowsDrawn && button('Earlier entries', { ...look, onClick: () => this.#showEarlier() });
  }

  /**
   * Doubling goes from 100 to 200 to 400, so even a long ledger is unfolded in few steps.
   */
  #showEarlier(): void {
    this.#rowsDrawn *= 2;
    this.#paint();
  }
}

/**
 * Listens for changes before the first read starts, so one that arrives during it is not missed.
 * The names are not waited for, as the book can be drawn without them.
 */
export async function mountCashBook(surface: Surface, context: MountContext): Promise<void> {
  const screen = new CashBookScreen(surface, context);
  until(
    context.signal,
    bridge.onCashChanged((company) => {
      if (company === context.mcId) void screen.load();
    }),
  );
  void screen.readNames();
  await screen.load();
}
