/** One bill as the board shows it: the service's record, with what this Mac knows around it. */
import { currentPersonUid } from '#core/identity/session-store';
import type { BillCheck } from '#shared/bills/blocks';
import { type BillDetail, canCorrect, canFillIn } from '#shared/bills/detail';
import type { BillRow } from '#shared/bills/row';
import { bareUid } from '#shared/provisioning/ids';
import { joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { minorOf } from '../facts/bill-facts';
import type { BillActs } from '../kept';
import type { BudgetFacts, OrderLink, ToPayApa, ToPayBill, ToPayOrder } from '../records';

const COUNTRIES: Partial<Record<string, string>> = {
  FR: 'France',
  MC: 'Monaco',
  IT: 'Italy',
  ES: 'Spain',
  NL: 'Netherlands',
  DE: 'Germany',
  GB: 'United Kingdom',
  HR: 'Croatia',
  GR: 'Greece',
  MT: 'Malta',
  CH: 'Switzerland',
  BE: 'Belgium',
  PT: 'Portugal',
};

/** The checks whose doubt may mean that the bill would be paid twice, for another company, to a thief or with a misread sum. */
const TOLD_IN_DOUBT = ['addressed', 'duplicate', 'already_paid', 'iban_changed', 'sums'];

export interface FactsOfBill {
  nameOf(person: string): string | null;
  orderOf(order: string, link: OrderLink): ToPayOrder | null;
  proposed: ToPayOrder | null;
  mayBeFromOrder: boolean;
  saidWithoutOrder: boolean;
  budget: BudgetFacts | null;
  apa: ToPayApa | null;
  acts: BillActs;
  /** The accounts to which its payee was paid until now. */
  accountsBefore: readonly string[];
  moneyBack: string | null;
  restMinor: number | null;
}

function countryOf({ country }: BillDetail['payee']): string | null {
  return country && (COUNTRIES[country.toUpperCase()] ?? country);
}

/** A refund of the charterer's advance is always the service's own draft. */
function addedByOf({ kind, sourceBy, createdBy }: BillDetail, { nameOf }: FactsOfBill): ToPayBill['addedBy'] {
  if (!sourceBy || kind === 'apa_refund') return null;
  const isMe = bareUid(sourceBy) === bareUid(currentPersonUid());
  return { uid: sourceBy, name: nameOf(sourceBy) ?? createdBy.label, isMe };
}

function orderOfBill({ budget }: BillDetail, facts: FactsOfBill): ToPayOrder | null {
  if (!budget?.order) return facts.proposed;
  return facts.orderOf(budget.order, budget.link === 'exact' ? 'exact' : 'confirmed');
}

/** An approval of a bill that has changed since says nothing of the bill that is to be decided. */
function approvalsOf({ state, approvals }: BillDetail, { approved }: BillActs): ToPayBill['approvals'] {
  return approvals
    .filter(({ covers }) => covers || state !== 'to_review')
    .map(({ byLabel, isMe, at }) => ({ by: byLabel, isMe, at, via: (isMe && approved?.via) || null }));
}

function payerOf({ history }: BillDetail): string | null {
  const act =
    history.findLast(({ action }) => action === 'pay') ??
    history.findLast(({ to }) => to === 'paying') ??
    history.findLast(({ action, to }) => action === 'paid' || (to === 'paid' && action !== 'confirmed'));
  return act?.byLabel ?? null;
}

/** A payment that ended before the bill was paid is not the one that paid it, nor is one that was marked by mistake. */
function ownPayment({ history }: BillDetail, { paid }: BillActs): BillActs['paid'] {
  const ended = history.findLast(
    ({ from, to }) => isOneOf(from, ['paying', 'paid']) && !isOneOf(to, ['paying', 'paid', 'filed']),
  );
  return paid && ended?.at && Date.parse(ended.at) > Date.parse(paid.at) ? undefined : paid;
}

function paidOf(bill: BillDetail, row: BillRow | null, acts: BillActs): ToPayBill['paid'] {
  if (!isOneOf(bill.state, ['paid', 'filed'])) return null;
  const own = ownPayment(bill, acts);
  const { payment, money, history } = bill;
  const matched = history.findLast(({ action, to, at }) => action === 'confirmed' && to === 'paid' && at);
  return {
    on: row?.paidOn ?? payment?.paidAt?.slice(0, 10) ?? null,
    at: payment?.paidAt ?? own?.at ?? null,
    with: row?.paidWith ?? payment?.method ?? null,
    reference: row?.paidReference ?? money.reference ?? money.invoiceNumber,
    byMe: Boolean(own),
    byName: payerOf(bill),
    via: own?.via ?? null,
    matchedOn: matched?.at ?? null,
  };
}

/**
 * That a paid bill's issuer calls it paid, too, says nothing: it has that from the service, and nobody tells it should the money
 * come back.
 */
export function issuerStatusOf({ state, mirror }: BillDetail, row: BillRow | null = null): string | null {
  const status = mirror?.issuerStatus ?? row?.issuerStatus ?? null;
  return status === 'paid' && isOneOf(state, ['paid', 'filed']) ? null : status;
}

function withdrawnByOf({ state, withdrawn }: BillDetail): ToPayBill['withdrawnBy'] {
  if (state !== 'withdrawn') return null;
  const { by, why } = withdrawn ?? {};
  return !by || by.toLowerCase() === 'tolvik' || why === 'issuer_canceled' ? 'tolvik' : 'person';
}

function vatExemptOf({ vat }: BillDetail): string | null {
  const isFree = vat?.lines.length && vat.lines.every(({ rate }) => isOneOf(rate, ['0', '0.00']));
  return isFree ? vat.scheme : null;
}

export function warningOf({ ai }: BillDetail): string | null {
  const isDoubt = ({ check, verdict }: BillCheck) =>
    verdict === 'stop' || (verdict === 'check' && isOneOf(check, TOLD_IN_DOUBT));
  const doubts = ai?.checks.filter(isDoubt) ?? [];
  if (ai?.verdict !== 'stop' && doubts.length === 0) return null;
  const notes = doubts.map(({ note }) => note);
  return joinPresent(notes, ' ') || ai?.summary || 'look at its file.';
}

/** `row` is the bill's in the list; null when it is read alone. */
export function tpBillOf(bill: BillDetail, row: BillRow | null, facts: FactsOfBill): ToPayBill {
  const { payee, money, payreq, mirror, askTo, infoNeeded, infoTo } = bill;
  const { payableAt, payableTo = payee.iban } = facts.acts;
  return {
    bill: bill.bill,
    state: bill.state,
    rev: bill.rev,
    kind: bill.kind,
    channel: bill.channel,
    fingerprint: bill.fingerprint,
    payee: payee.name,
    country: countryOf(payee),
    onTolvik: Boolean(mirror ?? payreq),
    invoice: money.invoiceNumber,
    poNumber: bill.poNumber ?? row?.poNumber ?? null,
    amountMinor: minorOf(money.amount) ?? 0,
    restMinor: facts.restMinor,
    currency: money.currency ?? 'EUR',
    issueDate: money.issueDate,
    receivedAt: bill.createdAt,
    due: money.due,
    reference: payreq?.qzRef ?? money.reference,
    iban: payee.iban,
    accountsBefore: facts.accountsBefore,
    moneyBack: facts.moneyBack,
    mailFrom: bill.mailFrom,
    mailTrust: bill.mailTrust,
    addedBy: addedByOf(bill, facts),
    line: facts.budget?.line ?? null,
    check: facts.budget?.check ?? null,
    isCharterers: facts.budget?.isCharterers,
    order: orderOfBill(bill, facts),
    landed: bill.budget?.landed ?? null,
    issuerStatus: issuerStatusOf(bill, row),
    forWords: row?.forWords ?? null,
    reinvoiced: row?.reinvoiced ?? null,
    locked: row?.locked ?? null,
    approvals: approvalsOf(bill, facts.acts),
    paid: paidOf(bill, row, facts.acts),
    // What the yacht repays to the advances is her own money.
    from: bill.kind === 'apa_refund' ? 'apa' : 'operating',
    infoNeeded: infoNeeded && { what: infoNeeded.what, to: infoTo?.name ?? null, at: infoNeeded.at },
    denied: bill.denied,
    withdrawnBy: withdrawnByOf(bill),
    vatExempt: vatExemptOf(bill),
    warning: warningOf(bill),
    apa: facts.apa,
    can: bill.can,
    ...(facts.mayBeFromOrder && { mayBeFromOrder: true }),
    ...(facts.saidWithoutOrder && { saidWithoutOrder: true }),
    ...(canFillIn(bill) && { canFillIn: true }),
    ...(payee.accountNumber && !payee.iban && { withoutIban: true }),
    ...(canCorrect(bill) && { canCorrect: true }),
    askTo: askTo && { ...askTo, company: askTo.company?.name ?? null },
    createdAt: bill.createdAt,
    // Once its account is corrected, the payee may be a known one.
    ...(payableAt && payableTo === payee.iban && { payableAt }),
  };
}
