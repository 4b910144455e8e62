/** What the To Pay board asks of the core. A call that is not sound never reaches the network. */
import type { Operations, Sender } from '#bridge/operations';
import { memberCompany, NOT_MEMBER } from '#core/company/rules/source';
import { isBillId } from '#shared/bills/vocabulary';
import {
  clippedOrNull,
  isOneOf,
  isPositiveInteger,
  type JsonRecord,
  oneOf,
  record,
  text,
  textOrNull,
  texts,
} from '#shared/values';
import { failed } from '../bills/client/transport';
import { type AskTarget, ask } from './acts/ask';
import { type Decision, decide, pay, type ToPayPayment } from './acts/decide';
import { incoming } from './acts/incoming';
import { link, ordersFor } from './acts/order-links';
import type { ToPayOrder, ToPayView } from './records';
import { lastShown, nothingToShow, bill as readBill, view } from './view';

const LONGEST_WORDS = 160;
/**
 * Anchored at both ends, so the whole id has to fit: `qz:po:12-ab` passes, while `qz:po:` and
 * `po:12` do not. Capitals pass too, and the id goes on as it was written.
 */
const ORDER_ID = /^qz:[a-z]+:[0-9a-z-]+$/i;
/**
 * Asks only for one @ with something on either side and no spaces, so `a@b` passes.
 */
const MAIL_ADDRESS = /^[^\s@]+@[^\s@]+$/;
const PERSON = /^[0-9a-f-]{36}$/i;

/**
 * Also the answer to an unsound decision, target or order id, so the board cannot tell those from
 * a bill id that is malformed.
 */
const NO_SUCH_BILL = failed('No such bill');

/** The company's primary managed client, or the refusal of the call. */
function companyFor(id: unknown, billId: unknown) {
  const company = memberCompany(id);
  if (company === null) return { refused: NOT_MEMBER };
  // What this Mac keeps of a bill is stored under its id, so two spellings of one id would have
  // separate records. Lower case makes them one.
  return isBillId(billId) ? { company, bill: billId.toLowerCase() } : { refused: NO_SUCH_BILL };
}

function wordsFor(what: unknown, usual: string): string {
  return clippedOrNull(what, LONGEST_WORDS) ?? usual;
}

/**
 * Builds the target anew from the fields that its `via` needs, so anything else that was sent is
 * dropped. Null when `via` is unknown, or when its address or person does not have the right form.
 */
function targetOf(to: JsonRecord): AskTarget | null {
  const { via } = to;
  const [title, email, person] = [textOrNull(to.title), text(to.email), text(to.person)];
  if (via === 'ask') return { via, title };
  if (via === 'supplier_email' && MAIL_ADDRESS.test(email)) return { via, title, email };
  return via === 'person' && PERSON.test(person) ? { via, title, person } : null;
}

/**
 * Nothing is refused here: what is missing or unsound gets a fallback. A method other than the
 * three listed becomes `bank`, and a `bankMc` that is no positive integer becomes the company
 * itself.
 */
function paymentOf(primary: number, sent: JsonRecord): ToPayPayment {
  const { method, fromAccount, bankMc, proofPath, what, seen, told } = sent;
  return {
    method: oneOf(method, ['cash', 'card', 'outside']) ?? 'bank',
    fromAccount: text(fromAccount),
    bankMc: isPositiveInteger(bankMc) ? bankMc : primary,
    proofPath: textOrNull(proofPath),
    told: texts(told),
    what: wordsFor(what, 'pay this bill'),
    seen: textOrNull(seen),
  };
}

export const toPayOperations = {
  toPayView: async (_sender: Sender, id: number, _force?: boolean): Promise<ToPayView> => {
    const company = memberCompany(id);
    return company === null ? nothingToShow(NOT_MEMBER.error, null) : view(company);
  },
  toPayLastView: async (_sender: Sender, id: number): Promise<ToPayView | null> => {
    const company = memberCompany(id);
    return company === null ? null : lastShown(company);
  },
  toPayBill: async (_sender: Sender, id: number, bill: string) => {
    const call = companyFor(id, bill);
    // `refused` is absent from a sound call, so `??` goes on to the reading only then.
    return call.refused ?? readBill(call.company, call.bill);
  },
  /** `seen` is the fingerprint of the bill that the person was shown. */
  toPayDecide: async (
    _sender: Sender,
    id: number,
    bill: string,
    decision: Decision['decision'],
    reason: string | null,
    what: string | null,
    seen: string | null,
    told?: string[],
  ) => {
    const call = companyFor(id, bill);
    if (call.refused) return call.refused;
    // Has to come before the words are chosen, since there whatever is not `approve` would be
    // worded as a rejection.
    if (!isOneOf(decision, ['approve', 'deny'])) return NO_SUCH_BILL;
    const words = wordsFor(what, decision === 'approve' ? 'approve this bill' : 'reject this bill');
    const sent = { decision, reason: textOrNull(reason), what: words, seen: text(seen), told: texts(told) };
    return decide(call.company, call.bill, sent);
  },
  toPayPay: async (_sender: Sender, id: number, bill: string, input: Partial<ToPayPayment>) => {
    const call = companyFor(id, bill);
    return call.refused ?? pay(call.company, call.bill, paymentOf(call.company, record(input)));
  },
  toPayAsk: async (_sender: Sender, id: number, bill: string, to: AskTarget, question: string) => {
    const call = companyFor(id, bill);
    if (call.refused) return call.refused;
    const target = targetOf(record(to));
    return target ? ask(call.company, call.bill, target, text(question)) : NO_SUCH_BILL;
  },
  toPayLink: async (_sender: Sender, id: number, bill: string, order: string | null) => {
    const call = companyFor(id, bill);
    if (call.refused) return call.refused;
    // Null is sound as well and is handed on as it is. The type is checked first because `test`
    // turns its argument into a string, so a list holding one valid id would pass.
    const isSound = order === null || (typeof order === 'string' && ORDER_ID.test(order));
    return isSound ? link(call.company, call.bill, order) : NO_SUCH_BILL;
  },
  toPayOrders: async (_sender: Sender, id: number, bill: string): Promise<ToPayOrder[]> => {
    const call = companyFor(id, bill);
    // A refusal looks the same here as a bill with no orders to choose from.
    return call.refused ? [] : ordersFor(call.company, call.bill);
  },
  toPayIncoming: async (_sender: Sender, id: number) => {
    const company = memberCompany(id);
    return company === null ? NOT_MEMBER : incoming(company);
  },
} satisfies Operations;
