/** What the company has from the start beside its banks: a budget, a store, a cash box, and what it owes. */
import type { Bridge } from '#bridge/page-bridge';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { type Bill, fingerprintOf } from '#sandbox/network/bills/bills';
import type { Sandbox } from '#sandbox/sandbox';
import { range } from '#shared/collections';
import { logPlan } from '#testing/fixtures/budget';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { MATE } from '#testing/fixtures/payroll';
import { logGalley } from '#testing/fixtures/provisioning';
import { AURELIA } from '#testing/sync-log';

/** Orders are checked against the running year. The next one is still a draft, so that its money can change. */
export const [THIS_YEAR, NEXT_YEAR] = [2026, 2027];

/** What each line of next year's budget begins with. */
export const PLANNED_MINOR = 1_200_000;
const BILLS = 3;
const CREW = ['Ana Horvat', 'Bo Lund'];

export interface Belongings {
  /** The lines of next year's budget. */
  lines: string[];
  galley: ReturnType<typeof logGalley>;
  /** The id of the box. */
  cashBox: string;
  /** Approved, and to be paid. */
  bills: Bill[];
}

function addBill({ network }: Sandbox, number: number): Bill {
  const { beneficiaryName: name, beneficiaryIban: iban } = FUEL_PAYMENT;
  const money = { amount: `${2000 + number}00`, currency: 'EUR', invoice_number: `TP-${2000 + number}` };
  const bill = network.bills.create(AURELIA, { source: { channel: 'api' }, payee: { name, iban }, money }, null);
  const { owner } = DEMO_PEOPLE;
  bill.approvals.push({ by: owner, at: network.nowIso(), fingerprint: fingerprintOf(bill) });
  network.bills.move(bill, 'decide', 'approved', owner);
  return bill;
}

export function addBelongings(sandbox: Sandbox): Belongings {
  const { network } = sandbox;
  network.provisioning.turnOn(AURELIA);
  const approved = { fiscal_year: THIS_YEAR, status: 'approved', version: 1, approved_version: 1 } as const;
  logPlan(sandbox, { O03: { annual_minor: 2_000_000 } }, approved);
  const months = { method: 'monthly_fixed', annual_minor: PLANNED_MINOR } as const;
  const lines = logPlan(sandbox, { P02: months, P09: months }, { fiscal_year: NEXT_YEAR });
  return {
    lines: Object.values(lines),
    galley: logGalley(sandbox),
    cashBox: network.cashBook.open(AURELIA, { currency: 'EUR', opening_minor: 10_000_000 }).head.id,
    bills: range(BILLS).map((index) => addBill(sandbox, index + 1)),
  };
}

/** Each of the crew has a payslip to be paid. Three months are still open, in a year of which no report is compared. */
export async function issuePayslips(bridge: Bridge, mcId: number): Promise<void> {
  for (const employeeName of CREW) await bridge.payrollContractSave(mcId, { ...MATE, employeeName });
  const { payslips } = await bridge.payrollRunCompute(mcId, `${THIS_YEAR}-05`);
  for (const { id } of payslips) await bridge.payrollPayslipIssue(mcId, id);
  for (const month of ['01', '02', '03']) await bridge.payrollRunCompute(mcId, `${NEXT_YEAR}-${month}`);
}
