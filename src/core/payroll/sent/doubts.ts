/**
 * What an issued payslip or settlement would pay although nobody owes it. Contracts may overlap, or be ended once the payslip is
 * there, and one device may have put somebody into a payroll company's settlement while another paid them directly.
 */
import { primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { round2 } from '#shared/money';
import type { PaymentDraft } from '#shared/payment-draft';
import { payForSameDays } from '#shared/payroll/people';
import { periodBounds, periodLabel } from '#shared/payroll/periods';
import type { Payslip, Settlement } from '#shared/payroll/records';
import { isOnePerson } from '#shared/person-names';
import { joinWords } from '#shared/text';
import { shortDayText } from '#shared/written-days';
import { money2FromUnits } from '#shared/written-money';
import { coveredDays } from '../computation/days';
import { notYetSent, paymentsFor } from '../left-to-pay';
import { slipsForRun } from '../payslips/store';
import { settlementsForRun } from '../settlements/store';
import { wagesInCash } from './in-cash';

type Paid = Pick<PaymentDraft, 'amount' | 'currency' | 'payslipId' | 'settlementId' | 'sourceInvoiceId'>;
type Paper = Payslip | Settlement;

const isPayslip = (paper: Paper): paper is Payslip => 'net' in paper;

/** Somebody whom a paper pays, with their payslip. A settlement may name some whose payslip it doesn't carry. */
interface Person {
  name: string;
  payslip?: Payslip;
}

function peopleOf(paper: Paper, payslips: readonly Payslip[]): Person[] {
  if (isPayslip(paper)) return [{ name: paper.employeeName, payslip: paper }];
  const carried = payslips.filter(({ settlementId }) => settlementId === paper.id);
  const named = paper.lines.filter(({ kind }) => kind === 'employee').map(({ label }) => label.split(' — ')[1] ?? '');
  return named.map((name) => ({ name, payslip: carried.find(({ employeeName }) => isOnePerson(employeeName, name)) }));
}

/**
 * Whether two papers pay one person for the same days. Where a settlement doesn't carry their payslip, nobody knows its days, and
 * the name has to do.
 */
function isPaidTwice({ name, payslip }: Person, other: Person): boolean {
  if (payslip && other.payslip) return payForSameDays(payslip, other.payslip);
  return isOnePerson(name, other.name);
}

function isPaidOrUnderWay({ status, transferId, documentId }: Paper): boolean {
  return (status === 'paid' && transferId !== null) || paymentsFor(documentId).length > 0;
}

function paidWithAnother(paper: Paper, papers: readonly Paper[], payslips: readonly Payslip[]): string[] {
  return papers
    .filter((other) => other !== paper && isPaidOrUnderWay(other))
    .flatMap((other) => {
      const theirs = peopleOf(other, payslips);
      const twice = peopleOf(paper, payslips).filter((one) => theirs.some((each) => isPaidTwice(one, each)));
      const names = joinWords(twice.map(({ name }) => name));
      const have = twice.length > 1 ? 'have' : 'has';
      const month = periodLabel(paper.period);
      return names ? `For the same days of ${month}, ${names} ${have} been paid, or will be, with ${other.ref}` : [];
    });
}

/** More than the paper asks for, as when somebody pays from a scan of the payslip, of which the gross was read. */
function paidBeyond(paper: Paper, { amount, currency }: Paid): string[] {
  const asked = isPayslip(paper) ? paper.net : paper.toPay;
  if (currency !== paper.currency || round2(amount) <= round2(asked)) return [];
  return [`${paper.ref} asks for only ${money2FromUnits(asked, currency)}`];
}

/** More than is due up to a last day that was entered only after the payslip was issued. A settlement is always paid as a whole. */
function paidPastTheirEnd(payslip: Payslip, amount: number): string[] {
  const { daysWorked, net, employeeName, endDate, period, documentId } = payslip;
  if (!endDate || endDate >= periodBounds(period).end) return [];
  const days = coveredDays(payslip, period, 'calendar-days').daysWorked;
  const paid = net - (notYetSent(documentId) ?? net);
  if (days >= daysWorked || round2(paid + amount) <= round2((net * days) / daysWorked)) return [];
  const until = shortDayText(endDate);
  return [
    `${employeeName}’s contract is until ${until}, but this payslip is for ${daysWorked} days of ${periodLabel(period)}`,
  ];
}

function runOf(mcId: number, { payslipId, settlementId, sourceInvoiceId }: Paid): number | undefined {
  const isIt = (id: string) => `managed_client_id = @mcId AND (document_id = @documentId OR id = ${id})`;
  const run = sql<number>(`SELECT run_id FROM payroll_payslips WHERE ${isIt('@payslipId')}
    UNION SELECT run_id FROM payroll_settlements WHERE ${isIt('@settlementId')}`).pluck();
  const ids = { payslipId: payslipId ?? null, settlementId: settlementId ?? null };
  return run.get({ mcId, documentId: sourceInvoiceId ?? null, ...ids });
}

/** What to tell whoever is about to pay a payslip or settlement. */
export function doubtsOfPay(payerId: number, paid: Paid): string[] {
  const mcId = primaryOf(payerId);
  const runId = runOf(mcId, paid);
  if (!runId) return [];
  const payslips = slipsForRun(mcId, runId);
  const papers = [...payslips.filter(({ settlementId }) => settlementId === null), ...settlementsForRun(mcId, runId)];
  const isIt = (each: Paper) =>
    each.id === (isPayslip(each) ? paid.payslipId : paid.settlementId) ||
    (each.documentId !== null && each.documentId === paid.sourceInvoiceId);
  const paper = papers.find(isIt);
  if (!paper) return [];
  const theirs = peopleOf(paper, payslips).flatMap(({ payslip }) => payslip ?? []);
  return [
    ...paidBeyond(paper, paid),
    ...paidWithAnother(paper, papers, payslips),
    ...theirs.flatMap((payslip) => paidPastTheirEnd(payslip, payslip === paper ? paid.amount : payslip.net)),
    ...theirs.flatMap((payslip) => wagesInCash(mcId, payslip)),
  ];
}
