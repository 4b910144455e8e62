/*
 * Sets up a crew's payroll and takes it through two months. The rule packs of both months are
 * verified first, then the provider, the employees and their contracts are saved, since the runs
 * are computed from what is stored by then. Last month's run goes all the way through approval,
 * issue and payment, while this month's is only computed. The start dates and periods are derived
 * from today, so the data moves along with the day it is made on.
 */
import { ACCOUNTS } from '#sandbox/demo/books/accounts';
import { TRADERS } from '#sandbox/demo/books/traders';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { bankOf } from '#sandbox/model/samples/banks';
import { addMonths, endOfMonth, localDay, monthOf, startOfMonth } from '#shared/days';
import type { ContractInput, PayrollDraft } from '#shared/payroll/records';
import { pay } from '../fixtures/payments';
import type { Visit } from './visit';

/**
 * What one crew member brings to the payroll; `hireCrew` splits it between an employee record and
 * a contract.
 */
interface Hand {
  name: string;
  email: string;
  role: string;
  from: [nationality: string, country: string, address: string];
  iban: string;
  /**
   * Counted back from the first of the current month: 5 on 14 June gives a start on 1 January. A
   * value of 0 would leave that person out of last month, which is the month that gets paid.
   */
  monthsAboard: number;
  /** Without a rule pack of its own, the contract runs through the provider. */
  terms: ContractInput;
}

function crew(today: string): Hand[] {
  const { captain, crew: stewardess, deckhand, chef, engineer } = DEMO_PEOPLE;
  return [
    {
      ...captain,
      role: 'Captain',
      from: ['British', 'GB', '4 Harbour Terrace\nFalmouth TR11 2AN\nUnited Kingdom'],
      iban: 'GB76NRTH60161331926819',
      monthsAboard: 30,
      terms: {
        monthlyAmount: 9500,
        rulePack: 'seafarer-gross',
        allowances: [{ label: 'Telephone', amount: 80, taxable: false }],
      },
    },
    {
      ...stewardess,
      role: 'Chief stewardess',
      from: ['Spanish', 'MT', '27 Triq il-Kbira\nSliema SLM 1541\nMalta'],
      iban: 'MT69HRBR22013000000040071180255',
      monthsAboard: 20,
      terms: { monthlyAmount: 3800, basis: 'net', rulePack: 'mt-2026' },
    },
    {
      ...deckhand,
      role: 'Deckhand',
      from: ['Croatian', 'HR', 'Put Firula 9\n21000 Split\nCroatia'],
      iban: 'HR4624840081135271904',
      monthsAboard: 8,
      terms: { monthlyAmount: 3000, rulePack: 'hr-2026' },
    },
    {
      ...chef,
      role: 'Chef',
      from: ['French', 'FR', '18 rue Sade\n06600 Antibes\nFrance'],
      iban: 'FR3930066104120002047190183',
      monthsAboard: 14,
      terms: { monthlyAmount: 6200 },
    },
    {
      ...engineer,
      role: 'Chief engineer',
      from: ['Polish', 'PL', 'ul. Morska 41\n81-323 Gdynia\nPoland'],
      iban: 'PL61109010140000071219812874',
      monthsAboard: 24,
      terms: { monthlyAmount: 7400 },
    },
    {
      name: 'Nina Calleja',
      email: 'nina.calleja@aurelia.example',
      role: 'Stewardess',
      from: ['Maltese', 'MT', '6 Triq San Pawl\nRabat RBT 1240\nMalta'],
      iban: 'MT39HRBR22013000000040088213607',
      monthsAboard: 5,
      terms: { monthlyAmount: 2900, endDate: endOfMonth(today) },
    },
  ];
}

/**
 * The provider is saved first because its id goes into the contracts whose terms name no rule
 * pack: the chef, the engineer and the second stewardess. The others get null there. The terms are
 * spread last, so a field set in them wins over the shared values above.
 */
async function hireCrew({ bridge }: Visit, mcId: number, today: string): Promise<void> {
  const provider = await bridge.payrollProviderSave(mcId, {
    ...TRADERS.crew,
    country: TRADERS.crew.countryCode,
    vatNumber: TRADERS.crew.vatId,
    feePerEmployee: 150,
    managementFee: 500,
    otherFees: [{ label: 'Accountant’s fee', amount: 200 }],
    rulePack: 'provider-fixed-2026',
  });
  for (const { name, email, role, from, iban, monthsAboard, terms } of crew(today)) {
    const [nationality, residenceCountry, address] = from;
    await bridge.payrollEmployeeSave(mcId, { fullName: name, email });
    await bridge.payrollContractSave(mcId, {
      employeeName: name,
      role,
      nationality,
      residenceCountry,
      employeeAddress: address,
      employeeIban: iban,
      employeeBic: bankOf(iban).bic,
      providerId: terms.rulePack ? null : provider?.id,
      currency: 'EUR',
      payDay: 28,
      startDate: addMonths(startOfMonth(today), -monthsAboard),
      leaveDaysPerYear: 30,
      status: 'active',
      ...terms,
    });
  }
}

async function payRun(visit: Visit, mcId: number, period: string): Promise<void> {
  // The visit's own bridge would take each print for a sleep, and run the clock minutes ahead.
  const bridge = visit.unhurried;
  const run = await bridge.payrollRunCompute(mcId, period);
  await visit.clock.run(bridge.payrollRunApprove(mcId, run.id));
  const drafts: PayrollDraft[] = [];
  // Payslips that carry a provider are not paid one by one. The loop below issues and drafts the
  // run's settlements instead, and both kinds of draft end up in one list.
  for (const { id } of run.payslips.filter((payslip) => !payslip.providerId)) {
    await bridge.payrollPayslipIssue(mcId, id);
    drafts.push(await bridge.payrollPayslipPayDraft(mcId, id));
  }
  for (const { id } of run.settlements) {
    await bridge.payrollSettlementIssue(mcId, id);
    drafts.push(await bridge.payrollSettlementPayDraft(mcId, id));
  }
  // Payments go out one at a time, each from the main account whatever the draft says. The first
  // that is not executed throws, and the drafts after it stay unpaid.
  for (const { draft } of drafts) {
    const outcome = await pay(visit, visit, mcId, { ...draft, fromAccount: ACCOUNTS.aurelia.main.number });
    if (outcome.status !== 'executed') throw new Error(`${draft.reference} was not paid: ${JSON.stringify(outcome)}`);
  }
  await visit.bridge.bankSyncHistory(mcId);
  // The balances were last read before the last of these payments.
  await visit.bridge.bankAccounts(mcId);
}

/** Aurelia's crew of six, with last month paid and this month's run a draft. */
export async function runPayroll(visit: Visit): Promise<void> {
  const { bridge } = visit;
  const mcId = visit.mcIdOf('aurelia');
  const today = localDay();
  const verifier = `${DEMO_PEOPLE.accountant.name}, ${TRADERS.auditor.name}`;
  // On 14 January these are December and January. The order counts, as the first is paid below and
  // the second stays a draft.
  const months = [monthOf(addMonths(today, -1)), monthOf(today)] as const;
  // In January they have figures of different years.
  for (const month of months) {
    // The packs are asked for anew in each month, so one that the first pass verified is skipped
    // if the second lists it as verified.
    for (const { id, version, requiresVerification, verified } of await bridge.payrollRulePacks(mcId, month)) {
      if (requiresVerification && !verified) await bridge.payrollVerifyPack(mcId, id, version, verifier);
    }
  }
  await hireCrew(visit, mcId, today);
  const [last, current] = months;
  await payRun(visit, mcId, last);
  await bridge.payrollRunCompute(mcId, current);
}
