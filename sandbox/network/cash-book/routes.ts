/** The cash book: boxes, their moves and their counts. */
import { BANK_LINE_KINDS } from '#shared/cash/move-kinds';
import { isDay, localDay } from '#shared/days';
import {
  clamp,
  integerOrNull,
  isOneOf,
  isUuid,
  type JsonRecord,
  numberOr,
  record,
  recordOrNull,
  text,
  trimmedOrNull,
} from '#shared/values';
import { requireOpenPeriod } from '../budget/locks';
import type { CompanyCall, Network } from '../network';
import { pageOf } from '../paging';
import { refuse } from '../refusals';
import { APPROVE_OVER, type Box, balanceOf, byDay, CashBooks, cashId, type Move, minorFrom } from './books';

/**
 * The HTTP status comes first, then the code that goes with the refusal.
 */
const REFUSALS = {
  off: [404, 2650],
  closed: [409, 2651],
  notKeeper: [403, 2652],
  differenceWaits: [409, 2653],
  oneSided: [422, 2654],
  wrongCurrency: [422, 2655],
  alreadyVoid: [409, 2656],
  invalid: [422, 2657],
  gone: [404, 2658],
  wrongLine: [409, 2659],
  ownCount: [403, 2660],
} as const;

/**
 * The kinds that `addMove` takes. Exchanges, bank lines and count differences are booked by other
 * handlers, with checks of their own.
 */
const TYPED_KINDS = ['expense', 'refund_in', 'advance', 'advance_back', 'sale'] as const;
/**
 * Far below the largest integer a number holds exactly, about 9e15, so that balances summed from
 * such amounts stay exact.
 */
const MAX_MINOR = 1e13;
const MAX_PAGE = 200;
const BELOW_ZERO = 'The box is below zero — count it';
const BOOKED_BEFORE = 'This entry was saved on the first try, with the amount typed then';

interface Desk {
  network: Network;
  books: CashBooks;
  box: Box;
  call: CompanyCall;
}

/**
 * The return type `never` lets callers write `value ?? deny(...)` and go on with a value that
 * can't be null.
 */
function deny(why: keyof typeof REFUSALS): never {
  const [status, code] = REFUSALS[why];
  return refuse(status, code, '');
}

/**
 * Gives undefined and not null, so that defaults further on apply and the log leaves the field
 * out.
 */
const optional = (value: unknown) => trimmedOrNull(value) ?? undefined;
const approves = ({ membership }: CompanyCall) => isOneOf(membership?.role, ['owner', 'manager']);
const waiting = ({ moves }: Box) => moves.filter(({ state }) => state === 'pending');

/**
 * The keeper may always write. Someone else needs the `cash.keep` right, and then either the box
 * has no keeper or they are an owner or manager.
 */
function keeps({ head: { keeper } }: Box, call: CompanyCall): boolean {
  return keeper === call.person.uid || (call.can('cash.keep') && (keeper === null || approves(call)));
}

function requireKeeper(box: Box, call: CompanyCall): void {
  // Checked first, so a closed box takes no writes even from its own keeper.
  if (box.head.status === 'closed') deny('closed');
  if (!keeps(box, call)) deny('notKeeper');
}

function minorIn(value: unknown): number | null {
  const minor = integerOrNull(value);
  // Zero is let through because an empty box can be counted. Callers that need a real amount
  // refuse it themselves with a falsy test.
  return minor !== null && minor >= 0 && minor <= MAX_MINOR ? minor : null;
}

function currencyIn(value: unknown): string {
  // Only the form is checked, not whether such a currency exists.
  return /^[A-Z]{3}$/.test(text(value)) ? text(value) : deny('invalid');
}

function memberIn({ directory }: Network, { company }: CompanyCall, uid: unknown): string {
  return directory.findMembership(text(uid), company)?.personUid ?? deny('invalid');
}

/**
 * The client may choose the UUID of what it creates, so that a repeated request can be recognised.
 * Without one, the id is made when the entry is booked.
 */
function chosenId({ id }: JsonRecord): string | undefined {
  if (id === undefined) return undefined;
  return isUuid(id) ? cashId(id) : deny('invalid');
}

function entryIn({ network, box, call: { body, person } }: Desk) {
  const { date = localDay(network.now()) } = body;
  if (!isDay(date)) deny('invalid');
  // The day comes from the client and may lie in the past, so its period must still be open before
  // anything is booked on it.
  requireOpenPeriod(network, box.companyUid, date);
  return { id: chosenId(body), date, what: optional(body.what), by: person.uid };
}

function warningOf(box: Box): string | null {
  // Only a warning: a move that takes the box below zero is booked all the same.
  return box.head.status === 'open' && balanceOf(box) < 0 ? BELOW_ZERO : null;
}

function boxView(box: Box, call: CompanyCall): JsonRecord {
  return {
    ...box.head,
    balance_minor: balanceOf(box),
    warning: warningOf(box),
    pending_approvals: waiting(box).length,
    last_count: box.counts.at(-1) ?? null,
    can_keep: keeps(box, call),
  };
}

/** The move that is about to be changed. */
function moveAt({ network, box, call }: Desk): Move {
  const move = box.moves.find(({ id }) => id === cashId(call.param('move'))) ?? deny('gone');
  // Voiding or deciding a move changes the figures of the day it is dated, so that day's period
  // must be open. Both halves of an exchange are booked here with the same date, so one check
  // covers them.
  requireOpenPeriod(network, box.companyUid, move.date);
  return move;
}

/** What an earlier try of this request booked. */
function bookedBefore({ box, call }: Desk, amountMinor: number) {
  // Without an id in the request this compares with undefined and finds nothing, so the entry
  // counts as new.
  const move = box.moves.find(({ id }) => id === chosenId(call.body));
  // The stored amount is signed and the typed one is not, hence `Math.abs`. If they differ, the
  // first amount stands and the caller is told so.
  return move && { move, warning: Math.abs(move.amount_minor) === amountMinor ? null : BOOKED_BEFORE };
}

function addMove(desk: Desk): JsonRecord {
  const { network, books, box, call } = desk;
  const { kind, category, doc, order } = call.body;
  const amount_minor = minorIn(call.body.amount_minor);
  if (!amount_minor || !isOneOf(kind, TYPED_KINDS)) deny('invalid');
  // Answered before the period is checked, so a repeat still gets its move if the period was
  // closed in the meantime.
  const earlier = bookedBefore(desk, amount_minor);
  if (earlier) return earlier;
  // `advance` and `advance_back` must name a member of the company. For other kinds a person in
  // the request is ignored.
  const person = kind.startsWith('advance') ? memberIn(network, call, call.body.person) : undefined;
  const links = { category: optional(category), doc: optional(doc), order: optional(order), person };
  // The move is booked before `warningOf` runs, so the warning reflects the new balance.
  return { move: books.book(box, { ...entryIn(desk), ...links, kind, amount_minor }), warning: warningOf(box) };
}

function receivingBox({ books, box, call }: Desk): Box {
  const { to_box, to_currency } = call.body;
  if (!to_box && !to_currency) deny('oneSided');
  // `to_box` is compared with the full id, unlike the bare UUID in a path. A box opened here for a
  // currency takes the paying box's keeper, so a caller allowed to write to that box passes the
  // keeper check below as well.
  const to = to_box
    ? (books.boxesOf(box.companyUid).find(({ head }) => head.id === to_box) ?? deny('gone'))
    : books.boxFor(box.companyUid, currencyIn(to_currency), box.head.keeper);
  if (to.head.currency === box.head.currency) deny('wrongCurrency');
  requireKeeper(to, call);
  return to;
}

function exchange(desk: Desk): JsonRecord {
  const { books, box, call } = desk;
  const [paid, received] = [minorIn(call.body.out_minor), minorIn(call.body.in_minor)];
  if (!paid || !received) deny('oneSided');
  // The outgoing half carries the client's id, so only the amount paid is compared with the first
  // try, not the amount received.
  const earlier = bookedBefore(desk, paid);
  if (earlier) return { out: earlier.move, in: books.pairOf(box, earlier.move)?.move, warning: earlier.warning };
  // Built before `receivingBox` is called, so that a bad date, a bad id or a closed period is
  // refused before a new box can be opened.
  const entry = { ...entryIn(desk), amount_minor: paid, rate: optional(call.body.rate) };
  return { ...books.exchange(box, receivingBox(desk), entry, received), warning: warningOf(box) };
}

function voidMove(desk: Desk): JsonRecord {
  const { books, box, call } = desk;
  const move = moveAt(desk);
  if (move.state === 'void') deny('alreadyVoid');
  // A waiting difference is settled through `decide`, which asks for an approver and not for a
  // keeper.
  if (move.state === 'pending') deny('differenceWaits');
  // The caller's box was found open before this handler ran, but the other half may lie in a box
  // closed since, and voiding would change that box's balance too.
  if (books.pairOf(box, move)?.box.head.status === 'closed') deny('closed');
  // The reason is worked out before the call is made, so a missing one is refused with nothing
  // changed.
  books.voidMove(box, move, optional(call.body.reason) ?? deny('invalid'), call.person.uid);
  return { move };
}

function decide(desk: Desk): JsonRecord {
  const { books, box, call } = desk;
  const move = moveAt(desk);
  if (move.state !== 'pending') deny(move.state === 'void' ? 'alreadyVoid' : 'invalid');
  // Whoever made the count can't decide on its difference, even as owner or manager.
  if (move.by === call.person.uid || !approves(call)) deny('ownCount');
  if (call.body.decision === 'approve') books.approve(box, move, call.person.uid);
  else books.voidMove(box, move, optional(call.body.reason) ?? deny('invalid'), call.person.uid);
  return { move };
}

/** The amount and the day are those of the line as the company's log has it. */
function bookBankLine({ network, books, box, call }: Desk): JsonRecord {
  const { kind } = call.body;
  const txn = text(call.body.txn);
  if (!isOneOf(kind, BANK_LINE_KINDS)) deny('invalid');
  const line = record(network.log.states(box.companyUid, 'txn').get(txn)?.data);
  // All boxes of the company are searched, closed ones too, so that one bank line can't be booked
  // into two of them. A voided move frees its line to be booked again.
  const held = books.boxesOf(box.companyUid).flatMap(({ moves }) => moves);
  const isBooked = held.some((move) => move.txn === txn && move.state !== 'void');
  // Topping up the box takes money out of the bank, so the line must go out. The other bank kinds
  // need a line that comes in.
  if (isBooked || !isDay(line.date) || line.direction !== (kind === 'top_up' ? 'out' : 'in')) deny('wrongLine');
  if (line.currency !== box.head.currency) deny('wrongCurrency');
  requireOpenPeriod(network, box.companyUid, line.date);
  const amount_minor = minorFrom(numberOr(line.amount, 0), box.head.currency);
  const move = books.book(box, { kind, amount_minor, txn, date: line.date, by: call.person.uid });
  return { move, warning: warningOf(box) };
}

function countView(box: Box, count: Box['counts'][number]) {
  // The state is looked up on each read, because the difference may be approved or voided long
  // after the count was stored.
  const adjust = box.moves.find(({ id }) => id === count.adjust) ?? null;
  return { count: { ...count, adjust_state: adjust?.state ?? null }, adjust };
}

/** A second count beside a difference that waits would find that difference again. */
function addCount({ network, books, box, call }: Desk): JsonRecord {
  const { body, person } = call;
  const id = chosenId(body);
  const earlier = box.counts.find((count) => count.id === id);
  // Must come before the check for waiting differences. A repeat of the very count that left one
  // waiting would otherwise be refused.
  if (earlier) return countView(box, earlier);
  const counted_minor = minorIn(body.counted_minor) ?? deny('invalid');
  if (waiting(box).length > 0) deny('differenceWaits');
  const witness = body.witness === undefined ? undefined : memberIn(network, call, body.witness);
  const notes = recordOrNull(body.notes) ?? undefined;
  return countView(box, books.count(box, { id, counted_minor, by: person.uid, notes, witness }));
}

function changeBox({ books, box, call }: Desk, changes: Partial<Box['head']>): JsonRecord {
  books.change(box, changes, call.person.uid);
  return { box: boxView(box, call) };
}

/**
 * The keys are the path steps under a box. Each handler runs only after `requireKeeper`, so none
 * of them repeats that check for the box in the path.
 */
const KEEPERS_WRITES: Record<string, (desk: Desk) => JsonRecord> = {
  moves: (desk) => (desk.call.body.kind === 'exchange' ? exchange(desk) : addMove(desk)),
  'moves/:move/void': voidMove,
  'bank-line': bookBankLine,
  counts: addCount,
  rename: (desk) => changeBox(desk, { name: optional(desk.call.body.name) ?? deny('invalid') }),
  keeper: (desk) => changeBox(desk, { keeper: memberIn(desk.network, desk.call, desk.call.body.keeper) }),
  close(desk) {
    // A closed box is refused by `requireKeeper`, so after closing it can't be counted, renamed or
    // changed by any of these writes. The balance doesn't have to be zero.
    if (waiting(desk.box).length > 0) deny('differenceWaits');
    return changeBox(desk, { status: 'closed', closed_at: desk.network.nowIso() });
  },
};

export function cashBookRoutes(network: Network): CashBooks {
  const books = new CashBooks(network);
  network.features.add('cash_book');

  function route(method: 'GET' | 'POST', path: string, handler: (call: CompanyCall) => unknown): void {
    // The feature is looked up on each request, so switching it on or off takes effect without
    // registering the routes again.
    network.companyRoute(method, `cash${path}`, 'member', (call) =>
      network.features.has('cash_book') && call.company.type !== 'personal' ? handler(call) : deny('off'),
    );
  }

  function visibleBoxes(call: CompanyCall): Box[] {
    // People without either right see only the boxes they keep. Other boxes are answered as
    // `gone`, as if they did not exist.
    const readsAll = call.can('txn.read') || call.can('cash.keep');
    return books.boxesOf(call.company.uid).filter((box) => readsAll || keeps(box, call));
  }

  function boxRoute(method: 'GET' | 'POST', step: string, handler: (desk: Desk) => unknown): void {
    route(method, `/:box/${step}`, (call) => {
      const box = visibleBoxes(call).find(({ head }) => head.id === cashId(call.param('box'))) ?? deny('gone');
      return handler({ network, books, box, call });
    });
  }

  route('GET', '', (call) => {
    const keep = call.can('cash.keep');
    return {
      book: { name: books.nameOf(call.company.uid), company_kind: call.company.type },
      boxes: visibleBoxes(call).map((box) => boxView(box, call)),
      approve_over: APPROVE_OVER,
      can: { keep, create: keep, approve: approves(call), admin: call.can('people.admin') },
      server_time: network.nowIso(),
    };
  });

  route('POST', '', (call) => {
    const { company, person, body } = call;
    if (!call.can('cash.keep')) deny('notKeeper');
    const currency = currencyIn(body.currency);
    // `findOpen` takes the first open box of a currency, so a second one would never be picked by
    // code that books by currency.
    if (books.findOpen(company.uid, currency)) refuse(409, null, `A box in ${currency} is open already`);
    const keeper = body.keeper === undefined ? person.uid : memberIn(network, call, body.keeper);
    return { box: boxView(books.open(company.uid, { currency, keeper, name: optional(body.name) }), call) };
  });

  boxRoute('GET', 'moves', ({ box, call }) => {
    // A limit outside 1 to 200 is moved to the nearer bound: 0 gives 1 and 500 gives 200.
    const size = clamp(numberOr(call.query.limit, MAX_PAGE), 1, MAX_PAGE);
    const { items, cursor } = pageOf(byDay(box), call.query.cursor, size);
    return { box: boxView(box, call), items, next_cursor: cursor };
  });
  boxRoute('GET', 'counts', ({ box }) => ({ items: box.counts.map((count) => countView(box, count).count) }));
  // Registered apart from the keepers' writes, since an approver need not keep the box.
  boxRoute('POST', 'moves/:move/decide', decide);
  for (const [step, write] of Object.entries(KEEPERS_WRITES)) {
    boxRoute('POST', step, (desk) => {
      requireKeeper(desk.box, desk.call);
      return write(desk);
    });
  }
  return books;
}
