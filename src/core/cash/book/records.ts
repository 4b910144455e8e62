/** The cash book's records as the service sends them. What cannot be read takes its default, and nothing throws. */
import { isMoveKind, kindWords } from '#shared/cash/move-kinds';
import { isPresent, isRecord, list, oneOf, record, recordOrNull } from '#shared/values';

const MAX_MINOR = 1e13;
const APPROVE_OVER_MINOR = 2000;
const DENOMINATION = /^\d{1,6}(\.\d{1,3})?$/;

export type CashBook = NonNullable<ReturnType<typeof parseBook>>;
export type CashBox = NonNullable<ReturnType<typeof parseBox>>;
export type CashMove = NonNullable<ReturnType<typeof parseMove>>;
export type CashCount = NonNullable<ReturnType<typeof parseCount>>;

interface CashMovesPage {
  box: CashBox | null;
  items: CashMove[];
  nextCursor: string | null;
}

/** A text that is not blank, as it was sent; a number in digits. */
function textOf(value: unknown): string | null {
  if (typeof value === 'string') return value.trim() ? value : null;
  return Number.isFinite(value) ? String(value) : null;
}

function minorOf(value: unknown): number | null {
  const amount = typeof value === 'string' && /^-?\d{1,14}$/.test(value.trim()) ? Number(value) : value;
  return typeof amount === 'number' && Number.isInteger(amount) && Math.abs(amount) <= MAX_MINOR ? amount : null;
}

function ccyOf(value: unknown): string {
  const code = typeof value === 'string' ? value.trim().toUpperCase() : '';
  return /^[A-Z]{3}$/.test(code) ? code : 'EUR';
}

function yes(value: unknown): boolean {
  return value === true || value === 1 || value === '1';
}

/** An id as it stands in a path or a settings key. */
export function cashPathId(id: string): string {
  return id.trim().replace(/^qz:cash:/i, '');
}

export function parseBook(data: unknown) {
  if (!isRecord(data) || !Array.isArray(data.boxes)) return null;
  const book = record(data.book);
  const rule = record(data.approve_over);
  const can = record(data.can);
  return {
    name: textOf(book.name) ?? 'Cash',
    companyKind: textOf(book.company_kind),
    boxes: data.boxes.map(parseBox).filter(isPresent),
    /** An owner or a manager must approve a count difference that is larger. */
    approveOver: { amountMinor: minorOf(rule.amount_minor) ?? APPROVE_OVER_MINOR, currency: ccyOf(rule.currency) },
    can: { keep: yes(can.keep), create: yes(can.create), approve: yes(can.approve), admin: yes(can.admin) },
    serverTime: textOf(data.server_time),
  };
}

function lastCountOf(value: unknown) {
  const count = record(value);
  const id = textOf(count.id);
  return id === null ? null : { id, at: textOf(count.at), differenceMinor: minorOf(count.difference_minor) ?? 0 };
}

export function parseBox(value: unknown) {
  const box = record(value);
  const id = textOf(box.id);
  if (id === null) return null;
  return {
    id,
    name: textOf(box.name) ?? 'Cash',
    currency: ccyOf(box.currency),
    kind: oneOf(box.kind, ['office', 'charter_apa', 'float']) ?? ('onboard' as const),
    keeper: textOf(box.keeper),
    status: oneOf(box.status, ['closed']) ?? ('open' as const),
    openedAt: textOf(box.opened_at),
    openingMinor: minorOf(box.opening_minor) ?? 0,
    balanceMinor: minorOf(box.balance_minor) ?? 0,
    warning: textOf(box.warning),
    charterId: typeof box.charter_id === 'number' ? box.charter_id : minorOf(box.charter_id),
    closedAt: textOf(box.closed_at),
    pendingApprovals: minorOf(box.pending_approvals) ?? 0,
    lastCount: lastCountOf(box.last_count),
    /** Whether the signed-in person may write in it. */
    canKeep: yes(box.can_keep),
  };
}

/** Null without an id, a known kind and an amount. A positive amount adds to the box, a negative one takes from it. */
export function parseMove(value: unknown) {
  if (!isRecord(value)) return null;
  const { kind } = value;
  const id = textOf(value.id);
  const amountMinor = minorOf(value.amount_minor);
  if (id === null || amountMinor === null || !isMoveKind(kind)) return null;
  const voided = recordOrNull(value.void);
  const approved = record(value.approved);
  const approver = textOf(approved.by);
  return {
    id,
    box: textOf(value.box) ?? '',
    kind,
    amountMinor,
    date: textOf(value.date) ?? '',
    what: textOf(value.what) ?? kindWords(kind),
    by: textOf(value.by),
    state: oneOf(value.state, ['pending', 'void']) ?? ('posted' as const),
    currency: ccyOf(value.currency),
    category: textOf(value.category),
    doc: textOf(value.doc),
    /** The bill that the move settles. */
    bill: textOf(value.bill),
    /** The bank line that the move mirrors. */
    txn: textOf(value.txn),
    /** The other side of an exchange. */
    pair: textOf(value.pair),
    /** The crew member to whom an advance went. */
    person: textOf(value.person),
    rate: textOf(value.rate),
    count: textOf(value.count),
    approval: textOf(value.approval),
    approves: textOf(value.approves),
    expenseId: minorOf(value.expense_id),
    void: voided && { reason: textOf(voided.reason) ?? '', by: textOf(voided.by), at: textOf(voided.at) },
    approved: approver === null ? null : { by: approver, at: textOf(approved.at) },
    createdAt: textOf(value.created_at),
    balanceAfterMinor: minorOf(value.balance_after_minor),
  };
}

export function parseMovesPage(data: unknown): CashMovesPage | null {
  if (!isRecord(data) || !Array.isArray(data.items)) return null;
  const items = data.items.map(parseMove).filter(isPresent);
  return { box: parseBox(data.box), items, nextCursor: textOf(data.next_cursor) };
}

/** How many pieces of each note and coin were counted. */
function notesOf(value: unknown): Record<string, string> | null {
  const kept = Object.entries(record(value)).flatMap(([denomination, sent]) => {
    const pieces = minorOf(sent);
    return pieces !== null && DENOMINATION.test(denomination) ? [[denomination, String(pieces)]] : [];
  });
  return kept.length > 0 ? Object.fromEntries(kept) : null;
}

export function parseCount(value: unknown) {
  const count = record(value);
  const id = textOf(count.id);
  const countedMinor = minorOf(count.counted_minor);
  if (id === null || countedMinor === null) return null;
  const expectedMinor = minorOf(count.expected_minor) ?? countedMinor;
  return {
    id,
    box: textOf(count.box) ?? '',
    countedMinor,
    expectedMinor,
    differenceMinor: minorOf(count.difference_minor) ?? countedMinor - expectedMinor,
    at: textOf(count.at),
    by: textOf(count.by),
    notes: notesOf(count.notes),
    witness: textOf(count.witness),
    /** The move that books the difference. */
    adjust: textOf(count.adjust),
    adjustState: textOf(count.adjust_state),
  };
}

export function parseCounts(data: unknown): CashCount[] {
  return list(record(data).items).map(parseCount).filter(isPresent);
}
