/** Every company's cash boxes, in the form in which they are sent. Each change is written to the company's log. */
import { randomUUID } from 'node:crypto';
import { type CashMoveKind, changeOfBox, kindWords } from '#shared/cash/move-kinds';
import { getOrCreate, sumBy } from '#shared/collections';
import { addDays, isoWeekday, localDay } from '#shared/days';
import { currencyDecimals, fromMinor } from '#shared/money';
import { compareText } from '#shared/text';
import type { JsonRecord } from '#shared/values';
import { rateTableOf } from '../budget/pilot';
import type { Network } from '../network';

/**
 * A count's difference worth more than this waits for approval, while one of exactly 2000 is
 * posted at once. The routes also send it to the client with the list of boxes.
 */
export const APPROVE_OVER = { amount_minor: 2000, currency: 'EUR' };

type Links = Partial<
  Record<'category' | 'doc' | 'bill' | 'order' | 'txn' | 'pair' | 'person' | 'rate' | 'count', string>
>;

interface Stamp {
  by: string | null;
  at: string;
}

/**
 * Moves are never taken out of a box. Voiding or approving one rewrites its state in place, so the
 * list stays a full record.
 */
export interface Move extends Links {
  id: string;
  box: string;
  kind: CashMoveKind;
  /**
   * Signed, as the change to the box. Only a posted move counts towards the balance, whatever
   * amount a pending or void one carries.
   */
  amount_minor: number;
  currency: string;
  date: string;
  what: string;
  by: string | null;
  state: 'posted' | 'pending' | 'void';
  created_at: string;
  void?: Stamp & { reason: string };
  approved?: Stamp;
}

/** The amount has no sign, but for a count's difference. */
export type NewMove = Pick<Move, 'kind' | 'amount_minor' | 'by'> &
  Partial<Pick<Move, 'id' | 'date' | 'what' | 'state'>> &
  Links;

interface Count extends Stamp {
  id: string;
  box: string;
  counted_minor: number;
  expected_minor: number;
  difference_minor: number;
  notes?: JsonRecord;
  witness?: string;
  /**
   * Id of the move that books the difference, absent when the count matched.
   */
  adjust?: string;
}

export interface BoxHead {
  id: string;
  name: string;
  currency: string;
  kind: 'onboard' | 'office';
  keeper: string | null;
  status: 'open' | 'closed';
  opened_at: string;
  opening_minor: number;
  closed_at?: string;
}

export interface Box {
  companyUid: string;
  head: BoxHead;
  /** In the order in which they were booked. */
  moves: Move[];
  counts: Count[];
}

/**
 * The same UUID gives the same id each time. The routes rely on this to find a box or move from
 * the bare UUID in a path, and to recognise a request that is sent again.
 */
export function cashId(uuid: string = randomUUID()): string {
  return `qz:cash:${uuid}`;
}

/**
 * With an opening of 10000, a posted move of -2500 and a pending one of -3000, the balance is
 * 7500.
 */
export function balanceOf({ head, moves }: Box): number {
  return head.opening_minor + sumBy(moves, ({ state, amount_minor }) => (state === 'posted' ? amount_minor : 0));
}

/**
 * The sort works on a copy, so the box keeps its booking order, and it is stable, so moves of one
 * day stay in the order in which they were booked.
 */
export function byDay({ moves }: Box): Move[] {
  return moves.toSorted((one, other) => compareText(one.date, other.date));
}

/**
 * The sign is dropped, because the kind of a move decides its direction. 12.5 units of a currency
 * with two decimals become 1250.
 */
export function minorFrom(units: number, currency: string): number {
  return Math.round(Math.abs(units) * 10 ** currencyDecimals(currency));
}

/** It holds nothing of its own, so any family may make one. */
export class CashBooks {
  readonly #network: Network;
  readonly #boxes: Map<string, Box[]>;

  constructor(network: Network) {
    this.#network = network;
    this.#boxes = network.keep('network.cash-boxes', () => new Map());
  }

  nameOf(companyUid: string): string {
    return this.#isAboard(companyUid) ? 'Cash onboard' : 'Cash book';
  }

  /**
   * This is the live list, not a copy: `open` adds a box by pushing to it.
   */
  boxesOf(companyUid: string): Box[] {
    return getOrCreate(this.#boxes, companyUid, () => []);
  }

  findOpen(companyUid: string, currency: string): Box | undefined {
    return this.boxesOf(companyUid).find(({ head }) => head.status === 'open' && head.currency === currency);
  }

  /** The open box of a currency, which is opened when there is none. */
  boxFor(companyUid: string, currency: string, keeper: string | null = null): Box {
    // The keeper matters only when a box has to be opened. One that is open already keeps its own.
    return this.findOpen(companyUid, currency) ?? this.open(companyUid, { currency, keeper });
  }

  /**
   * No check is made for another open box in the same currency, so a caller who wants only one
   * must ask `findOpen` first.
   */
  open(companyUid: string, given: Pick<BoxHead, 'currency'> & Partial<BoxHead>): Box {
    const head: BoxHead = {
      id: cashId(),
      kind: this.#isAboard(companyUid) ? 'onboard' : 'office',
      keeper: null,
      status: 'open',
      opened_at: this.#network.nowIso(),
      opening_minor: 0,
      ...given,
      name: given.name ?? this.nameOf(companyUid),
    };
    const box = { companyUid, head, moves: [], counts: [] };
    this.boxesOf(companyUid).push(box);
    this.#tell(box, 'cash.box', head, null);
    return box;
  }

  change(box: Box, changes: Partial<BoxHead>, by: string): void {
    // `Object.assign` returns the head itself, so the log gets the whole head after the change and
    // not only the changed fields.
    this.#tell(box, 'cash.box', Object.assign(box.head, changes), by);
  }

  book(box: Box, given: NewMove): Move {
    // These defaults also apply to fields passed as undefined. The values are set again after the
    // spread below, so that an undefined in `given` can't overwrite them.
    const { kind, amount_minor: size, id = cashId(), date = localDay(this.#network.now()), state = 'posted' } = given;
    const move: Move = {
      ...given,
      id,
      box: box.head.id,
      amount_minor: changeOfBox(kind, size),
      currency: box.head.currency,
      date,
      what: given.what ?? kindWords(kind),
      state,
      created_at: this.#network.nowIso(),
    };
    box.moves.push(move);
    this.#tell(box, 'cash.move', move, move.by);
    return move;
  }

  exchange(from: Box, to: Box, paid: Omit<NewMove, 'kind'>, receivedMinor: number): { out: Move; in: Move } {
    // Both ids are made before either half is booked, so that each can name the other. An id given
    // by the caller goes to the outgoing half, which is where a repeated request looks for it.
    const [outId, inId] = [paid.id ?? cashId(), cashId()];
    return {
      out: this.book(from, { ...paid, kind: 'exchange_out', id: outId, pair: inId }),
      in: this.book(to, { ...paid, kind: 'exchange_in', id: inId, pair: outId, amount_minor: receivedMinor }),
    };
  }

  /** The other half of an exchange. */
  pairOf({ companyUid }: Box, { pair }: Move): { box: Box; move: Move } | undefined {
    // The halves lie in different boxes, so all boxes of the company are searched. A move without
    // a pair matches nothing.
    const halves = this.boxesOf(companyUid).flatMap((box) =>
      box.moves.filter(({ id }) => id === pair).map((move) => ({ box, move })),
    );
    return halves[0];
  }

  voidMove(box: Box, move: Move, reason: string, by: string): void {
    // Both halves of an exchange are voided together. Otherwise one box would keep its side of an
    // exchange that no longer stands in the other.
    const other = this.pairOf(box, move);
    for (const half of other ? [{ box, move }, other] : [{ box, move }]) {
      Object.assign(half.move, { state: 'void', void: { reason, by, at: this.#network.nowIso() } });
      this.#tell(half.box, 'cash.move', half.move, by);
    }
  }

  approve(box: Box, move: Move, by: string): void {
    // From here on the amount counts in the balance. The move keeps the date it was booked with.
    Object.assign(move, { state: 'posted', approved: { by, at: this.#network.nowIso() } });
    this.#tell(box, 'cash.move', move, by);
  }

  count(box: Box, given: Pick<Count, 'counted_minor' | 'by'> & Partial<Count>): Count {
    const { counted_minor, by, id = cashId(), at = this.#network.nowIso() } = given;
    // Taken before the adjusting move is booked. With a balance of 10000 and 9500 counted, the
    // difference is -500, and once that is posted the balance equals the money counted.
    const expected_minor = balanceOf(box);
    const difference_minor = counted_minor - expected_minor;
    const count: Count = { ...given, id, at, box: box.head.id, expected_minor, difference_minor };
    if (difference_minor !== 0) {
      const state = this.#needsApproval(difference_minor, box.head.currency) ? 'pending' : 'posted';
      const date = localDay(Date.parse(at));
      count.adjust = this.book(box, { kind: 'adjust', amount_minor: difference_minor, by, date, state, count: id }).id;
    }
    box.counts.push(count);
    this.#tell(box, 'cash.count', count, by);
    return count;
  }

  /** At the latest weekday's rate. A currency without a rate always needs one. */
  #needsApproval(differenceMinor: number, currency: string): boolean {
    const today = localDay(this.#network.now());
    // Saturday is weekday 6 and goes back one day, Sunday is 7 and goes back two, so both use
    // Friday's table. From Monday to Friday the shift is 0.
    const rates = rateTableOf(addDays(today, Math.min(0, 5 - isoWeekday(today))));
    // Units of the currency per euro. A missing rate becomes NaN, which the next line treats as a
    // need for approval.
    const perEuro = currency === APPROVE_OVER.currency ? 1 : Number(rates?.[currency]);
    // A shortage and a surplus weigh the same, as `minorFrom` drops the sign. At 1.2 per euro, a
    // difference of -3000 in a two-decimal currency is 25 euros, or 2500, and waits.
    return !perEuro || minorFrom(fromMinor(differenceMinor, currency) / perEuro, 'EUR') > APPROVE_OVER.amount_minor;
  }

  #isAboard(companyUid: string): boolean {
    return this.#network.directory.company(companyUid).type === 'yacht_spv';
  }

  #tell({ companyUid }: Box, type: string, { id, ...fields }: { id: string }, by: string | null): void {
    // Fields that are undefined are left out of the entry, while null is kept, so a box without a
    // keeper says so.
    const state = Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
    this.#network.log.write(companyUid, { type, object: id, state, personUid: by ?? undefined });
  }
}
