/** What the log tells of bills. */
import type { DocumentRow } from '#core/documents/rows';
import { keptStates, priorState } from '#core/sharing/objects';
import { companyUidOf } from '#core/store/managed-clients';
import { untilWritten } from '#core/store/until-written';
import { type BillMoney, type BillVat, moneyOf, payeeOf, vatOf } from '#shared/bills/blocks';
import { majorOf, printedTotal } from '#shared/bills/conversions';
import { DROPPED_BILLS } from '#shared/bills/vocabulary';
import { utcDay } from '#shared/days';
import { compactIban } from '#shared/iban';
import type { InvoiceFacts } from '#shared/papers/kinship';
import { bareBill, billQzid } from '#shared/provisioning/ids';
import { isoUtc } from '#shared/stamps';
import { isKeyOf, isOneOf, type JsonRecord, numberOr, record, records, text, textOrNull } from '#shared/values';
import type { BillSum } from '../earlier/rest';
import { latestRevision } from './client/revisions';

export const isPaid = (state: unknown) => isOneOf(state, ['paid', 'filed']);

export const keptBills = (primary: number) => keptStates(companyUidOf(primary), 'bill');

/** To whom a bill asks for how much; nothing before that is read, and for a credit note. */
function askedOf({ kind, payee, money }: JsonRecord) {
  const { name, iban } = payeeOf(record(payee));
  const { amount, currency, invoiceNumber, issueDate, due } = moneyOf(record(money));
  if (!amount || !currency || kind === 'credit_note') return [];
  const asked = { amount: majorOf(amount) ?? 0, currency, invoiceNumber, issueDate, due };
  return [{ beneficiaryName: name, beneficiaryIban: iban, ...asked }];
}

/** The bills that were paid outside the app, as somebody has told To Pay: they have no payment here, and often no document yet. */
export const billsPaidOutside = untilWritten((primary: number) =>
  keptBills(primary).flatMap(({ object, state }) => {
    const { method, paid_at: paidAt, txn } = record(state.payment);
    if (!isPaid(state.state) || !isOneOf(method, ['card', 'outside'])) return [];
    const markedOn = text(paidAt).slice(0, 10) || utcDay();
    // The service ties a payment of the bill's very sum to it.
    const own = { bill: bareBill(object), isProforma: state.kind === 'proforma', markedOn, tiedTo: textOrNull(txn) };
    return askedOf(state).map((asked) => ({ ...own, ...asked }));
  }),
);

/** What is asked by all bills but those that were dropped. */
export function askedByBills(primary: number) {
  return keptBills(primary).flatMap(({ object, state }) => {
    const own = { bill: bareBill(object), isOpen: !isPaid(state.state) };
    return isOneOf(state.state, DROPPED_BILLS) ? [] : askedOf(state).map((asked) => ({ ...own, ...asked }));
  });
}

function toldOf(primary: number, bill: string): JsonRecord {
  const uid = companyUidOf(primary);
  return record(uid && priorState(uid, billQzid(bill)));
}

/** As the log told it last; null until it has. */
export function billState(primary: number, bill: string): string | null {
  return textOrNull(toldOf(primary, bill).state);
}

/** Whether the service calls the bill paid, by whatever means. */
export function isBillPaid(primary: number, bill: string): boolean {
  return isPaid(toldOf(primary, bill).state);
}

/** What a bill says of its sum, be it in the service's answer or in the log. */
interface BillTerms {
  money: Pick<BillMoney, 'amount' | 'currency' | 'issueDate'>;
  vat: BillVat | null;
  approvals: readonly { at?: unknown; covers?: unknown }[];
}

/** As the log tells them. */
export function termsOf(told: JsonRecord) {
  return { money: moneyOf(record(told.money)), vat: vatOf(record(told.vat)), approvals: records(told.approvals) };
}

/**
 * A document that was made of the bill once that was corrected has the corrected sum, so there the VAT tells what was printed. That may
 * come to more on an uncorrected bill, too: one that asks for what a deposit has left.
 */
export function sumOfBill(
  { money, vat, approvals }: BillTerms,
  document: Pick<DocumentRow, 'total' | 'currency'> | null | undefined,
): BillSum {
  const [amount, currency] = [majorOf(money.amount) ?? 0, money.currency ?? 'EUR'];
  const taxed = !document || document.total === amount ? printedTotal(vat) : null;
  const read = document?.currency === currency ? document.total : null;
  const approval = approvals.find(({ covers }) => covers);
  return {
    amount,
    currency,
    printed: taxed ?? read,
    approvedAt: isoUtc(textOrNull(approval?.at)),
    askedSince: taxed === null ? null : money.issueDate,
  };
}

/** As the log told it last. */
export function billSum(primary: number, bill: string, document: Parameters<typeof sumOfBill>[1]): BillSum | null {
  const terms = termsOf(toldOf(primary, bill));
  return terms.money.amount && terms.money.currency ? sumOfBill(terms, document) : null;
}

/** Whose invoice of which day it is. Null until the log has told of the bill. */
export function billInvoice(primary: number, bill: string): Pick<InvoiceFacts, 'vendor_name' | 'issue_date'> | null {
  const { money, payee } = toldOf(primary, bill);
  return money ? { vendor_name: payeeOf(record(payee)).name, issue_date: moneyOf(record(money)).issueDate } : null;
}

/** When the service heard that, in ISO form; null for a bill that it doesn't call paid. */
export function billPaidAt(primary: number, bill: string): string | null {
  const { state, payment } = toldOf(primary, bill);
  return isPaid(state) ? isoUtc(textOrNull(record(payment).paid_at)) : null;
}

const NOT_TO_PAY = {
  denied: 'was rejected',
  withdrawn: 'was withdrawn',
  duplicate: 'was marked as a copy',
  to_review: 'was changed',
  needs_info: 'was questioned',
};

/** What people have done to a bill, so that it is not simply paid to that account. Null also until the log has told the latest of it. */
export function whyNotToPay(primary: number, bill: string, iban: string | null | undefined): string | null {
  const { state, payment, rev, payee } = toldOf(primary, bill);
  if (numberOr(rev, Infinity) < latestRevision(bill)) return null;
  if (isPaid(state)) return record(payment).pay ? null : 'was marked as paid';
  if (isKeyOf(state, NOT_TO_PAY)) return NOT_TO_PAY[state];
  const accounts = [payeeOf(record(payee)).iban, iban].map(compactIban).filter(Boolean);
  return new Set(accounts).size > 1 ? 'names another account' : null;
}
