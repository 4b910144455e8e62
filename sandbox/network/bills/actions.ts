/** What a person can do to a bill, short of paying it. */
import type { BillAction, BillCan, BillState } from '#shared/bills/vocabulary';
import { isOneOf, type JsonRecord, record, records, text, textOrNull, texts } from '#shared/values';
import { requireOpenPeriod } from '../budget/locks';
import type { BudgetPilot } from '../budget/pilot';
import { type ExpectedAct, requireConfirmation } from '../confirmations';
import type { CompanyCall, Network } from '../network';
import { refuse, requiredText } from '../refusals';
import type { Vaults } from '../vault/routes';
import { askToOf } from './asking';
import { type Bill, type Bills, dayOf, fingerprintOf, isPayable } from './bills';
import { canOf } from './views';

export interface Desk {
  network: Network;
  bills: Bills;
  pilot: BudgetPilot;
  vaults: Vaults;
  settings: { pageSize: number; confirmsEveryAct: boolean; readsAtOnce: boolean; off: Set<string> };
}

/** Changes the bill, and answers the state that it goes to. */
type Action = (bill: Bill, call: CompanyCall, desk: Desk) => BillState;

/**
 * Tells apart why something is not possible. A filed bill is refused before anything else, a
 * missing permission gives 403, and a bill that does not allow the act gives 409.
 */
export function requireCan(bill: Bill, call: CompanyCall, what: keyof BillCan): void {
  if (bill.state === 'filed') refuse(409, 2607, 'The bill is filed.');
  if (canOf(bill, call)[what]) return;
  // Asks again as if the person had every permission. If the act is possible then, only the
  // permission was lacking; if not, the bill itself stands in the way.
  if (canOf(bill, { person: call.person, can: () => true })[what]) refuse(403, 2095, '');
  refuse(409, 2602, '');
}

/** A company on the budget's pilot list confirms every act. A confirmation that is sent is always checked. */
export function checkConfirmation(desk: Desk, bill: Bill, call: CompanyCall, act: ExpectedAct): void {
  const { network, pilot, settings } = desk;
  const isNeeded = settings.confirmsEveryAct || pilot.isOn(bill.companyUid);
  if (!isNeeded && !call.body.confirm) return;
  // The fingerprint is taken now, so the expected confirmation names the payee's account and the
  // amount as they are at this moment, not as they were when the person opened the bill.
  const about = { company_uid: bill.companyUid, record_id: bill.id, fp_v2: fingerprintOf(bill) };
  requireConfirmation(network, call, { ...act, ...about }, call.body.confirm);
}

/**
 * Fields that were not sent keep their value, and an empty text clears one to null. Held { amount:
 * '1200', currency: 'EUR' } with { amount: '' } sent gives { amount: null, currency: 'EUR' }.
 */
function changedFields(held: object, sent: unknown): JsonRecord {
  return {
    ...held,
    ...Object.fromEntries(Object.entries(record(sent)).map(([name, value]) => [name, text(value) || null])),
  };
}

const edit: Action = (bill, call) => {
  requireCan(bill, call, 'edit');
  // Without a rev the edit applies to whatever is there. With one, it must be the current
  // revision, so that two people do not overwrite each other.
  const { rev = bill.rev, fields } = call.body;
  if (rev !== bill.rev) refuse(409, 2602, 'This bill was changed meanwhile — look at it again');
  const { money, payee, budget } = record(fields);
  const { body } = bill;
  if ((body.lock?.payee && payee) || (body.lock?.amount && record(money).amount)) refuse(409, 2710, '');
  // Has to be taken before the fields are written, since it is later compared with the fingerprint
  // after the change.
  const before = fingerprintOf(bill);
  Object.assign(body, { money: changedFields(body.money, money), payee: changedFields(body.payee, payee) });
  if (budget) body.budget = changedFields(body.budget ?? {}, budget);
  // An edit also settles an open question, so the bill does not go on waiting for an answer.
  body.review.info_needed = undefined;
  // The latest approval survives an edit that leaves the fingerprint alone. A new due date on an
  // approved bill keeps 'approved'; a new amount sends it to 'to_review'. A bill in 'needs_info'
  // whose approval still covers it returns to 'approved'.
  const isApproved = bill.state !== 'to_review' && bill.approvals.at(-1)?.fingerprint === before;
  return isApproved && fingerprintOf(bill) === before ? 'approved' : 'to_review';
};

/** The service sends the question to whom it concerns. An approval stands, and counts again once there is an answer. */
function askQuestion(bill: Bill, call: CompanyCall, { network }: Desk, what: string): BillState {
  const to = askToOf(network, bill, call) ?? refuse(422, null, 'There is nobody to ask.');
  // A person's uid where there is one. The supplier has none, so its kind stands in.
  const from = to.kind === 'submitter' ? 'submitter' : (to.person ?? to.kind);
  bill.body.review.info_needed = { what, from, at: network.nowIso(), to: { kind: to.kind, name: to.name } };
  return 'needs_info';
}

/**
 * Two acts under one name: a question makes the bill wait in 'needs_info', while asking people for
 * their view only adds them to the list and leaves the state alone.
 */
const ask: Action = (bill, call, desk) => {
  requireCan(bill, call, 'ask');
  const { people, guests, note, question } = call.body;
  if (question) return askQuestion(bill, call, desk, requiredText(call.body, 'question'));
  // Colleagues are listed as sent and guests by email, all in one list. A guest without an email
  // is refused before anything is added.
  const asked = [...texts(people), ...records(guests).map((guest) => requiredText(guest, 'email'))];
  if (asked.length === 0) refuse(422, null, 'Name someone to ask.');
  const at = desk.network.nowIso();
  bill.body.review.asked.push(...asked.map((who) => ({ who, at, note: textOrNull(note) })));
  return bill.state;
};

const info: Action = (bill, call, { network }) => {
  requireCan(bill, call, 'info');
  const [what, from] = [requiredText(call.body, 'what'), requiredText(call.body, 'from')];
  // Anything but 'submitter' is looked up as a person's uid. The name stays undefined if nobody is
  // found, or if the bill came without a creator.
  const name = from === 'submitter' ? bill.createdBy?.name : network.directory.people.get(from)?.name;
  const to = from === 'supplier' ? { kind: from, name: bill.body.payee.name ?? undefined } : { kind: 'person', name };
  bill.body.review.info_needed = { what, from, at: network.nowIso(), to };
  return 'needs_info';
};

/**
 * Leaves the same record for a denial by decision and for a discarded bill; only the reason
 * differs in where it comes from.
 */
function deny(bill: Bill, { person, body }: CompanyCall, { network }: Desk, reason: string): BillState {
  bill.body.decision = {
    denied: { by: person.name, reason, category: textOrNull(body.category), at: network.nowIso() },
  };
  return 'denied';
}

const decide: Action = (bill, call, desk) => {
  // A request without a fingerprint gets the current one, so the comparison further down then
  // always passes.
  const { decision, fingerprint = fingerprintOf(bill) } = call.body;
  if (!isOneOf(decision, ['approve', 'deny'])) refuse(422, null, 'Unknown decision.');
  // The decision doubles as the name of the permission, which is why it must be one of the two
  // known words before this line.
  requireCan(bill, call, decision);
  // Both decisions need the period of the bill's day to be open: its issue date, or the day it was
  // created if it has none.
  requireOpenPeriod(desk.network, bill.companyUid, dayOf(bill));
  if (decision === 'deny') {
    const reason = requiredText(call.body, 'reason');
    checkConfirmation(desk, bill, call, { kind: 'bill.decide', decision: 'declined' });
    return deny(bill, call, desk, reason);
  }
  // Catches a bill whose amount, currency, account or reference changed after the person read it.
  // The order matters: what is approved must be what was seen, and complete, before a confirmation
  // is looked at.
  if (fingerprint !== fingerprintOf(bill)) refuse(409, 2604, 'The bill has changed.');
  if (!isPayable(bill)) refuse(409, 2602, 'Fill in the amount, the currency and the payee’s account first');
  checkConfirmation(desk, bill, call, { kind: 'bill.decide', decision: 'approved' });
  const { uid, name } = call.person;
  // The fingerprint is kept with the approval, so that a later edit can tell whether the approval
  // still covers the bill.
  bill.approvals.push({ by: { uid, name }, at: desk.network.nowIso(), fingerprint: fingerprintOf(bill) });
  // All judges are run and the first that has something to say is used. If none has, the budget
  // stays as it was.
  const check = desk.bills.budgetChecks.map((judge) => judge(bill)).find(Boolean);
  if (check) bill.body.budget = { ...bill.body.budget, check };
  return 'approved';
};

export const ACTIONS: Record<BillAction, Action> = {
  edit,
  ask,
  info,
  decide,
  withdraw(bill, call, { network }) {
    requireCan(bill, call, 'withdraw');
    bill.body.withdrawn = { by: call.person.name, why: textOrNull(call.body.note), at: network.nowIso() };
    return 'withdrawn';
  },
  reopen(bill, call) {
    requireCan(bill, call, 'reopen');
    // Clears the traces of the earlier ending, so that a reopened bill does not still carry a
    // denial, a withdrawal or a payment.
    Object.assign(bill.body, { decision: undefined, withdrawn: undefined, payment: undefined });
    // What was approved has been decided otherwise since.
    bill.approvals = [];
    return 'to_review';
  },
  'duplicate-of'(bill, call, { bills }) {
    requireCan(bill, call, 'duplicate');
    // The search stays within the bill's own company, so the id of another company's bill is
    // refused like an unknown one. A bill cannot repeat itself either.
    const original = bills.find(bill.companyUid, requiredText(call.body, 'bill'));
    return original && original !== bill ? 'duplicate' : refuse(422, null, 'Name the bill that this one repeats.');
  },
  accept(bill, call) {
    requireCan(bill, call, 'accept');
    // From now on the sender counts as accepted on this bill, which then goes on to be read.
    if (bill.body.source.mail) bill.body.source.mail.trust = 'accepted';
    return 'reading';
  },
  discard(bill, call, desk) {
    requireCan(bill, call, 'discard');
    return deny(bill, call, desk, 'From an unknown sender');
  },
  advice(bill, call) {
    requireCan(bill, call, 'advice');
    if (!isOneOf(call.body.advice, ['ok', 'concern'])) refuse(422, null, 'Advice is "ok" or "concern".');
    // Whoever has answered is taken off the list by uid, including repeated requests to the same
    // person. Guests are listed by email and stay.
    bill.body.review.asked = bill.body.review.asked.filter(({ who }) => who !== call.person.uid);
    return bill.state;
  },
};
