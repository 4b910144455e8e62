/** What there is to pay, to send and to ask the owner about, as the rows of the operator's day. */

import type { FirstTime, TodayCompanyFacts } from '#core/homes/records';
import type { ApprovalItem } from '#core/payments/approval';
import type { ListedPayment } from '#core/payments/records';
import { firstNameOf } from '#pages/kit/format';
import { payeeWords } from '#pages/payments/approval-cards/words';
import type { PaymentSheetOptions } from '#pages/payments/sheet/form/opening';
import { compareText, joinPresent } from '#shared/text';
import { dayAndMonth } from '#shared/written-days';
import type { HomeTone } from '../blocks/pieces';
import type { InScope } from '../frame/reading';
import { daysLate, dueNote, dueWords } from '../rules/due';
import { dayOf } from '../rules/words';

export const SUPPLIER_NOT_READ = 'Supplier not read';

export type TodayCompany = InScope<TodayCompanyFacts>;

/** The owner approved it, and nobody has sent it yet. */
export interface ApprovedPayment {
  item: ApprovalItem;
  pay: ListedPayment;
  company: Pick<TodayCompany, 'mcId' | 'label'>;
}

export interface PayRow {
  /** The company's primary managed client. */
  mcId: number;
  company: string;
  name: string;
  sub: string;
  note: string;
  noteTone: HomeTone;
  amount: number;
  currency: string;
  dueDate: string | null;
  action: 'pay' | 'ask' | 'send';
  askKind: FirstTime;
  /** What its button opens. */
  sheet: PaymentSheetOptions;
  /** The managed client under which the sheet opens. */
  sheetMc: number;
}

/**
 * Invoices to pay by their due day, then what is to be sent, then what the owner is to be asked about. Whoever may not pay
 * in a company asks about every invoice, so there none stands apart.
 */
export function payRows(
  companies: readonly TodayCompany[],
  approved: readonly ApprovedPayment[],
  now: number,
  mayPay: (mcId: number) => boolean = () => true,
): PayRow[] {
  const isSeveral = companies.length > 1;
  const invoices = companies.flatMap((company) => {
    const asksFirst = !company.hasNoDecider && mayPay(company.mcId);
    return company.toPay.map((invoice) => invoiceRow(company, invoice, { isSeveral, asksFirst, now }));
  });
  const byDue = invoices.sort((one, other) => compareText(one.dueDate ?? '9999', other.dueDate ?? '9999'));
  const bySent = approved.toSorted((one, other) => compareText(one.pay.createdAt, other.pay.createdAt));
  return [
    ...byDue.filter(({ action }) => action === 'pay'),
    ...bySent.map((payment) => sendRow(payment, isSeveral)),
    ...byDue.filter(({ action }) => action === 'ask'),
  ];
}

/** The earliest due day of the invoices. */
export function firstDue(rows: readonly Pick<PayRow, 'dueDate'>[]): string | null {
  return rows.flatMap(({ dueDate }) => dueDate ?? []).sort()[0] ?? null;
}

/** The payment that the day's list speaks of: what is late, then what the owner approved, then what is due first. */
export function pressingRow(rows: readonly PayRow[], now: number): PayRow | undefined {
  const due = firstDue(rows);
  const first = rows.find(({ dueDate }) => due !== null && dueDate === due) ?? rows[0];
  return daysLate(due, now) > 0 ? first : (rows.find(({ action }) => action === 'send') ?? first);
}

function invoiceRow(
  { mcId, label }: TodayCompany,
  invoice: TodayCompany['toPay'][number],
  { isSeveral, asksFirst, now }: { isSeveral: boolean; asksFirst: boolean; now: number },
): PayRow {
  const { invoiceId, supplier, number, dueDate, amount, currency, firstTime } = invoice;
  const company = isSeveral && label;
  const due = dueNote(dueDate, now);
  const row = {
    mcId,
    company: label,
    name: supplier || SUPPLIER_NOT_READ,
    amount,
    currency,
    dueDate,
    askKind: asksFirst ? firstTime : null,
    sheet: { invoiceId },
    sheetMc: mcId,
  };
  if (firstTime === null) {
    const sub = joinPresent([number, company]) || 'Read and not paid yet';
    return { ...row, sub, note: due.text, noteTone: due.tone || 'none', action: 'pay' };
  }
  const note = firstTime === 'payee' ? 'First payment to this supplier' : 'First time this amount';
  return {
    ...row,
    sub: joinPresent([company, dueWords(number, dueDate, now)]),
    note,
    noteTone: 'rose',
    action: asksFirst ? 'ask' : 'pay',
  };
}

function sendRow({ item, pay, company }: ApprovedPayment, isSeveral: boolean): PayRow {
  const { reference, amount, currency, managedClientId, idempotencyKey } = pay;
  return {
    mcId: company.mcId,
    company: company.label,
    name: payeeWords(pay),
    sub: joinPresent([isSeveral && company.label, reference]) || 'Ready to send',
    note: approverWords(item),
    noteTone: 'rose',
    amount,
    currency,
    dueDate: null,
    action: 'send',
    askKind: null,
    // What the owner approved is sent as it stands.
    sheet: {
      draft: pay,
      bankMc: managedClientId,
      resumeKey: idempotencyKey,
      heading: 'Send the approved payment',
      locked: true,
    },
    sheetMc: managedClientId,
  };
}

function approverWords({ decisions }: ApprovalItem): string {
  const last = decisions.findLast(({ decision }) => decision === 'approved');
  // Whoever enters the owner's approval with its proof has not approved it.
  const name = last?.via === 'recorded' ? null : firstNameOf(last?.by);
  const day = dayOf(last?.at);
  return name ? joinPresent([`${name} approved it`, day && dayAndMonth(day)]) : 'The owner approved it';
}
