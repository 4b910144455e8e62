/** What devices did while the service was out of reach arrives in the log. It meets the same rules, and has the same sequel. */
import { HTTPException } from 'hono/http-exception';
import { readOrder, readReceipt } from '#shared/provisioning/bodies';
import { bareUid } from '#shared/provisioning/ids';
import { isAuthor } from '#shared/provisioning/order/access';
import { approversOf, lacksSecond } from '#shared/provisioning/order/approval';
import { validateOrder } from '#shared/provisioning/order/rules';
import { assertStep, awaitsApproval, OrderError, RECEIVED, UNSUBMITTED } from '#shared/provisioning/order/states';
import { makeReceipt } from '#shared/provisioning/receiving';
import type { OrderBody } from '#shared/provisioning/records';
import { isOneOf } from '#shared/values';
import type { ChainedEntry, SignedEntry } from '../../log/format';
import type { Sent } from '../../log/logs';
import { Books, type Office } from '../books';
import { afterApproval, afterSubmission, assertAuthor, judgeApproval, NotYoursToDecide, numbered } from './approval';
import { bookReceipt } from './delivery';
import { fingerprintOf } from './judging';

function assertOwnAct(books: Books, by: string | null | undefined): void {
  if (bareUid(by) !== books.viewer.uid) throw new OrderError(2875, 'Nobody acts in another’s name.');
}

function checkApproval(books: Books, qzid: string, order: OrderBody): void {
  const approval = order.approvals?.at(-1) ?? {};
  assertOwnAct(books, approval.by);
  if (approval.fingerprint !== fingerprintOf(order)) throw new OrderError(2892, 'The order has changed.');
  const asked = { ...order, state: 'submitted', approvals: order.approvals?.slice(0, -1) };
  const { approver } = judgeApproval(books, qzid, asked, approval);
  if (lacksSecond(approver, approversOf(order, fingerprintOf(order)))) throw new NotYoursToDecide(approver);
}

function checkOrder(books: Books, { entry, state }: Sent<SignedEntry>): void {
  const held = books.find('prov.order', entry.object);
  // The log answers an entry that is behind with the order as it stands.
  if (held && entry.rev <= held.rev) return;
  if (held) assertAuthor(books, held.body);
  const before = held?.body ?? { state: 'draft' };
  const order = entry.op === 'delete' ? null : readOrder(state);
  if (order) validateOrder(order);
  const isSentBack = order?.state === 'submitted' && !awaitsApproval(order);
  if (isSentBack && !(held && isAuthor(held.body, books.viewer))) {
    throw new OrderError(2900, 'An order that was sent back is its author’s own.');
  }
  if (!order || isSentBack || isOneOf(order.state, UNSUBMITTED)) {
    assertStep(before, 'edit');
    return;
  }
  if (!isOneOf(order.state, ['submitted', 'approved'])) throw new OrderError(2891, 'Only the service takes that step.');
  if (order.state === 'submitted' || before.state !== 'submitted') {
    assertStep(before, 'submit');
    assertOwnAct(books, order.submitted?.by);
  }
  if (order.state === 'approved') checkApproval(books, entry.object, order);
}

/**
 * What somebody saw of a delivery is taken also when a colleague has received it meanwhile. A receipt whose answer was lost
 * comes again. It is kept, and counts once.
 */
function checkReceipt(books: Books, { state }: Sent<SignedEntry>): void {
  const receipt = readReceipt(state);
  const order = books.find('prov.order', receipt.order);
  if (!order) throw new OrderError(2900, 'No such order.');
  assertOwnAct(books, receipt.by);
  if (!isOneOf(order.body.state, RECEIVED)) assertStep(order.body, 'receive');
  makeReceipt(order, receipt.lines, books.stamp());
}

/** An approval stands even when its move is no longer possible: the line then shows as over. */
function approvedOffline(books: Books, order: OrderBody): OrderBody {
  try {
    return afterApproval(books, order);
  } catch (error) {
    if (!(error instanceof HTTPException)) throw error;
    const approvals = order.approvals?.map((approval) => ({ ...approval, move: null }));
    return afterApproval(books, { ...order, approvals });
  }
}

function followOrder(books: Books, { entry }: Sent<ChainedEntry>): void {
  const held = books.find('prov.order', entry.object);
  if (held?.rev !== entry.rev) return;
  const { qzid, body } = held;
  if (awaitsApproval(body)) books.put('prov.order', qzid, afterSubmission(books, qzid, body));
  if (body.state === 'approved') books.put('prov.order', qzid, approvedOffline(books, numbered(books, body)));
}

export function followDevices(office: Office, isOn: (companyUid: string) => boolean): void {
  const { log } = office.network;
  const arrivedOrders: Sent<ChainedEntry>[] = [];
  const booksOf = ({ call }: Sent<SignedEntry>) => new Books(office, call.company.uid, call.person.uid);

  log.guards.push((sent) => {
    if (!isOn(sent.call.company.uid)) return null;
    try {
      if (sent.entry.type === 'prov.order') checkOrder(booksOf(sent), sent);
      if (sent.entry.type === 'prov.receipt') checkReceipt(booksOf(sent), sent);
      return null;
    } catch (error) {
      if (error instanceof OrderError) return { code: error.code, message: error.message };
      throw error;
    }
  });

  log.listeners.push((sent) => {
    const { entry, state, call } = sent;
    if (!isOn(call.company.uid)) return;
    if (entry.type === 'prov.order') arrivedOrders.push(sent);
    if (entry.type === 'prov.receipt') bookReceipt(booksOf(sent), entry.object, readReceipt(state));
  });

  // Not before: a revision of the service's own would overtake the device's next entry for the same order.
  log.afterCall.push(() => {
    for (const sent of arrivedOrders.splice(0)) followOrder(booksOf(sent), sent);
  });
}
