/** Every step that a person takes on an order. Each answers the order as it then stands. */
import { supplierEdit } from '#shared/budget/rules/approvals';
import { approvedMinor, sentBack } from '#shared/provisioning/order/approval';
import { lineEditsOf, withEdits } from '#shared/provisioning/order/line-edits';
import { validateOrder } from '#shared/provisioning/order/rules';
import { assertStep, OrderError, UNDELIVERED } from '#shared/provisioning/order/states';
import type { OrderBody, OrderRow } from '#shared/provisioning/records';
import { MARK_SENT_HOWS } from '#shared/provisioning/vocabulary';
import { isOneOf, type JsonRecord, texts, trimmedOrNull } from '#shared/values';
import type { Books } from '../books';
import { approve, assertAuthor, assertRefuser, submit } from './approval';

/**
 * Takes the order as it stands and gives its next body. The steps written below store nothing
 * themselves; takeStep does that.
 */
type Step = (books: Books, order: OrderRow, sent: JsonRecord) => OrderBody;

/**
 * Blank words count as none, since they are trimmed first.
 */
function requiredWords(value: unknown): string {
  const words = trimmedOrNull(value);
  if (!words) throw new OrderError(2873, 'Write a reason first.');
  return words;
}

/**
 * The state is checked first, then the person, then the comment. The returned mark is handed to
 * sentBack, which makes the new body.
 */
const sendBack: Step = (books, { qzid, body }, { comment }) => {
  assertStep(body, 'send_back');
  assertRefuser(books, qzid, body);
  return sentBack(body, { state: 'returned', ...books.stamp(), comment: requiredWords(comment) });
};

const reject: Step = (books, { qzid, body }, { reason }) => {
  assertStep(body, 'reject');
  assertRefuser(books, qzid, body);
  return { ...body, state: 'rejected', rejected: { ...books.stamp(), reason: requiredWords(reason) } };
};

const send: Step = (books, { body }, sent) => {
  assertStep(body, 'send');
  const via = texts(sent.via);
  // The empty list needs its own test, because `every` is true for it.
  if (via.length === 0 || !via.every((way) => isOneOf(way, [...MARK_SENT_HOWS, 'pdf']))) {
    throw new OrderError(2901, 'Say how it was sent.');
  }
  const moment = Date.parse(trimmedOrNull(sent.at) ?? '');
  // A time that is missing or unreadable parses to NaN, and the present moment is taken. Otherwise
  // it is put into UTC and cut to whole seconds: 10:15:30.250+02:00 becomes 08:15:30Z.
  const at = Number.isNaN(moment) ? books.now() : `${new Date(moment).toISOString().slice(0, 19)}Z`;
  const mark = { ...books.stamp(), at, via, marked: sent.marked === true, note: trimmedOrNull(sent.note) };
  return { ...body, state: 'sent', send: mark };
};

/**
 * Applies the supplier's changes to the lines, and validates the result before anything is judged
 * by amount.
 */
const supplierReply: Step = (books, { qzid, body }, { lines, note }) => {
  assertStep(body, 'supplier_reply');
  const edited = withEdits(body, lineEditsOf(lines), books.quotesOf(qzid));
  if (edited.lines.length === 0) throw new OrderError(2901, 'An order keeps at least one line.');
  validateOrder(edited);
  const amounts = { before_minor: body.est_minor, after_minor: edited.est_minor, at: books.now() };
  // The new estimate is held against the approved amount, not against the last estimate. Several
  // small changes therefore cannot creep past the limit one by one.
  const { reapprove } = supplierEdit(
    approvedMinor(body),
    edited.est_minor,
    books.office.budget.rulesOf(books.company.uid),
  );
  // Earlier changes are kept and this one is added at the end. The review is cleared, and
  // `reapproval` is set anew by each reply, to null when none is needed.
  return {
    ...edited,
    supplier_changes: [...(body.supplier_changes ?? []), { ...amounts, note: trimmedOrNull(note) }],
    review: null,
    reapproval: reapprove ? { state: 'asked', ...amounts } : null,
  };
};

const confirm: Step = (_books, { body }) => {
  assertStep(body, 'confirm');
  return { ...body, state: 'confirmed' };
};

/**
 * While the order is undelivered a reason is required. In other states that allow cancelling it
 * may be missing and is stored as null.
 */
const cancel: Step = (books, { body }, sent) => {
  assertStep(body, 'cancel');
  assertAuthor(books, body);
  const reason = isOneOf(body.state, UNDELIVERED) ? requiredWords(sent.reason) : trimmedOrNull(sent.reason);
  return { ...body, state: 'cancelled', cancelled: { ...books.stamp(), reason } };
};

/**
 * The keys are the step names that takeStep accepts, so a step added here is open to its callers
 * at once.
 */
export const STEPS = {
  submit,
  approve,
  'send-back': sendBack,
  reject,
  send,
  'supplier-reply': supplierReply,
  confirm,
  cancel,
};

/**
 * The step runs before the write. If it throws, the order is not stored.
 */
export function takeStep(books: Books, qzid: string, step: keyof typeof STEPS, sent: JsonRecord = {}): OrderRow {
  return books.put('prov.order', qzid, STEPS[step](books, books.order(qzid), sent));
}
