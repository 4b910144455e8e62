/** The service judges every write. Nothing is checked here, only put into its words. */
import { background } from '#core/base/background';
import { SERVICE_NAME } from '#shared/addresses';
import type { BankLineKind, CashMoveKind } from '#shared/cash/move-kinds';
import { type JsonRecord, numberOr, record, text, textOrNull } from '#shared/values';
import { parseCount, parseMove } from '../records';
import { broadcastCashChanged, rememberSwitch } from './kept';
import { book, moves } from './reads';
import { type CashResult, failure, request, segment } from './request';

interface Entry {
  /** Chosen by the sender, so that a second try books nothing twice. */
  id?: string;
  date?: string;
  what?: string;
}

export interface MoveInput extends Entry {
  kind: CashMoveKind;
  /** The service gives it the sign of its kind. */
  amountMinor: number;
  category?: string;
  person?: string;
  doc?: string;
  /** The provisioning order that the cash pays. */
  order?: string;
}

export interface ExchangeInput extends Entry {
  outMinor: number;
  inMinor: number;
  toBox?: string;
  toCurrency?: string;
  rate?: string;
}

export interface CountInput extends Pick<Entry, 'id'> {
  countedMinor: number;
  /** Pieces by denomination. */
  notes?: Record<string, string | number>;
  witness?: string;
}

export interface BoxInput {
  currency: string;
  name?: string;
  keeper?: string;
}

/**
 * One write as `write` needs it. `read` picks the result out of the answer, and its null means
 * that the answer could not be understood, which `write` turns into a failure.
 */
interface Write<Result> {
  path: string;
  body: JsonRecord;
  read(data: JsonRecord): Result | null;
  /** The box in which it may tie or free a bank line. The bank rows' chips come from the kept moves. */
  linesOf?: string;
}

/**
 * Sends the body, reads the answer through `read`, then starts fresh reads without waiting for
 * them. The caller has its result at once, and the screens learn of the rest through the
 * broadcast. A refusal returns before any of this.
 */
async function write<Result>(
  mcId: number,
  { path, body, read, linesOf }: Write<Result>,
): Promise<CashResult<{ result: Result; warning: string | null }>> {
  const reply = await request(mcId, path, body);
  if (!reply.ok) return reply.failure;
  const data = record(reply.data);
  const result = read(data);
  if (result === null) return failure(`${SERVICE_NAME} answered something this app cannot read`);
  rememberSwitch(mcId, reply.uid, true);
  // A read already under way may have begun before the write, hence `fresh`. `allSettled` lets the
  // broadcast follow even if a read fails, and it takes the undefined `linesOf` of most writes as
  // it is.
  const reads = Promise.allSettled([book(mcId, { fresh: true }), linesOf && moves(mcId, linesOf)]);
  // The broadcast waits for both reads, because listeners that look at the kept copies, as
  // `cashLinkedLines` does, would otherwise find the old ones.
  background('[cash] reading after a write', () => reads.then(() => broadcastCashChanged(mcId)));
  return { ok: true, result, warning: textOrNull(data.warning) || null };
}

/**
 * Drops whatever is falsy, so a field left blank is absent from the body: { date: '', what: 'Fuel'
 * } becomes { what: 'Fuel' }. A number 0 would go too, so amounts are set outside it, as strings.
 */
function given(fields: JsonRecord): JsonRecord {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value));
}

/** What is no number stays one that the service refuses: as 0 it would be a count of an empty box. */
function whole(minor: unknown): number {
  // Cuts toward zero: 1250.9 becomes 1250 and -3.7 becomes -3. NaN passes through and is sent as
  // the string "NaN".
  return Math.trunc(numberOr(minor, Number.NaN));
}

const moveOf = (data: JsonRecord) => parseMove(data.move);
const holdsBox = (data: JsonRecord) => (data.box ? true : null);

export function moveAdd(mcId: number, box: string, input: Partial<MoveInput>) {
  const { kind, amountMinor, date, what, category, person, doc, order, id } = input;
  // The sign is dropped here, as the kind decides it: -1250.9 is sent as "1250".
  const amount_minor = String(Math.abs(whole(amountMinor)));
  const body = { kind, amount_minor, ...given({ date, what, category, person, doc, order, id }) };
  return write(mcId, { path: `/${segment(box)}/moves`, body, read: moveOf });
}

export function exchange(mcId: number, box: string, input: Partial<ExchangeInput>) {
  const { outMinor, inMinor, toBox, toCurrency, rate, date, what, id } = input;
  // Unlike in `moveAdd`, a sign that was entered is kept and left to the service.
  const amounts = { out_minor: String(whole(outMinor)), in_minor: String(whole(inMinor)) };
  return write(mcId, {
    path: `/${segment(box)}/moves`,
    body: { kind: 'exchange', ...amounts, ...given({ to_box: toBox, to_currency: toCurrency, rate, date, what, id }) },
    read(data) {
      const out = parseMove(data.out);
      // Only the outgoing move must be readable. Without a readable `in` the exchange still counts
      // as done, with null in its place.
      return out && { out, in: parseMove(data.in) };
    },
  });
}

export function moveVoid(mcId: number, box: string, move: string, reason: string) {
  const path = `/${segment(box)}/moves/${segment(move)}/void`;
  // Voiding can free a bank line. Void moves are skipped when lines are matched, so the kept moves
  // of this box must be read again.
  return write(mcId, { path, body: { reason }, read: moveOf, linesOf: box });
}

export function moveDecide(mcId: number, box: string, move: string, decision: 'approve' | 'decline', reason: string) {
  const path = `/${segment(box)}/moves/${segment(move)}/decide`;
  return write(mcId, { path, body: { decision, ...given({ reason }) }, read: moveOf });
}

/** `txn` is the bank line's program id. */
export function bankLine(mcId: number, box: string, txn: string, kind: BankLineKind) {
  return write(mcId, { path: `/${segment(box)}/bank-line`, body: { txn, kind }, read: moveOf, linesOf: box });
}

export function countAdd(mcId: number, box: string, input: Partial<CountInput>) {
  const { countedMinor, witness, id } = input;
  const pieces = Object.entries(record(input.notes)).map(([denomination, count]) => [denomination, text(count)]);
  // No pieces gives false, which `given` drops. An empty object is truthy and would be sent.
  const notes = pieces.length > 0 && Object.fromEntries(pieces);
  return write(mcId, {
    path: `/${segment(box)}/counts`,
    body: { counted_minor: String(whole(countedMinor)), ...given({ notes, witness, id }) },
    read(data) {
      const count = parseCount(data.count);
      // `adjust` may be null: a count without a readable adjusting move is still a success.
      return count && { count, adjust: parseMove(data.adjust) };
    },
  });
}

export function boxCreate(mcId: number, { currency, name, keeper }: Partial<BoxInput>) {
  return write(mcId, {
    path: '',
    body: { currency: text(currency).toUpperCase(), ...given({ name, keeper }) },
    // A new box has no id until the service answers, so the id is the result here.
    read: ({ box }) => (box ? { id: text(record(box).id) } : null),
  });
}

/** The service takes any name. So whoever was shown an older one, as `opened` tells, first hears of the present one. */
export async function boxRename(mcId: number, box: string, name: string, opened: string | null) {
  // With `opened` null there is nothing to compare, and the name is sent straight away. Otherwise,
  // opened as “Till”, now “Office” and to be “Desk”, it fails; called again with “Office” as
  // `opened`, it goes through. A failed read does not hold the write back.
  const read = opened === null ? null : await book(mcId, { fresh: true });
  const now = read?.ok ? read.book.boxes.find(({ id }) => id === box)?.name : null;
  if (now && now !== opened && now !== name) {
    return failure(`A colleague has renamed it “${now}” meanwhile. Save again to set yours`);
  }
  return write(mcId, { path: `/${segment(box)}/rename`, body: { name }, read: holdsBox });
}

export function boxClose(mcId: number, box: string) {
  // The empty body matters: `request` sends a GET when it gets none.
  return write(mcId, { path: `/${segment(box)}/close`, body: {}, read: holdsBox });
}

export function boxKeeper(mcId: number, box: string, keeper: string) {
  return write(mcId, { path: `/${segment(box)}/keeper`, body: { keeper }, read: holdsBox });
}
