/*
 * Computes a payslip from a contract form without storing anything. The draft is cleaned by the
 * same field functions as a saved contract, computed for the month by computeFor, and turned from
 * cents into the amounts of a payslip. An error on the way is caught at the end and returned as
 * its sentence, so the form can show it beside the fields.
 */
import { errorText } from '#shared/errors';
import type { ContractInput, Payslip, PayslipPreview } from '#shared/payroll/records';
import { idOf, numberOr } from '#shared/values';
import { computeFor } from '../computation';
import { fromCents } from '../computation/cents';
import { toLines } from '../computation/records';
import { allowancesOf, namedAmountsOf, numbersOf, textOf, upperOf } from '../fields';
import { isFinalPeriod } from '.';

function payslipOf(mcId: number, draft: ContractInput, period: string): Payslip {
  const contract = {
    basis: draft.basis === 'net' ? ('net' as const) : ('gross' as const),
    monthlyAmount: numberOr(draft.monthlyAmount, 0),
    currency: upperOf(draft.currency) ?? 'EUR',
    startDate: textOf(draft.startDate) ?? `${period}-01`,
    endDate: textOf(draft.endDate),
    allowances: allowancesOf(draft.allowances),
    deductions: namedAmountsOf(draft.deductions),
    rulePack: textOf(draft.rulePack),
    ruleParams: numbersOf(draft.ruleParams),
  };
  // Comes before the computation, so an empty form is told what to enter first.
  if (contract.monthlyAmount <= 0) throw new Error('Enter the monthly amount');
  const computation = computeFor(mcId, contract, period);
  // Ids of 0 and null references mark a payslip that exists nowhere but in this answer.
  return {
    id: 0,
    runId: 0,
    contractId: idOf(draft.id),
    employeeId: idOf(draft.employeeId) || null,
    employeeName: textOf(draft.employeeName) ?? 'Employee',
    startDate: contract.startDate,
    endDate: contract.endDate,
    period,
    currency: computation.currency,
    gross: fromCents(computation.grossCents),
    net: fromCents(computation.netCents),
    employerCost: fromCents(computation.employerCostCents),
    rulePack: computation.packId,
    ruleVersion: computation.packVersion,
    daysWorked: computation.daysWorked,
    daysInPeriod: computation.daysInPeriod,
    lines: toLines(computation),
    notes: computation.notes,
    ref: null,
    pdfPath: null,
    documentId: null,
    paymentId: null,
    transferId: null,
    status: 'computed',
    isFinal: isFinalPeriod(contract, period),
    providerId: idOf(draft.providerId) || null,
    settlementId: null,
    items: [],
  };
}

/** What a contract that is still being typed would pay in the month. It never fails. */
export function previewContract(mcId: number, draft: ContractInput, period: string): PayslipPreview {
  // Covers the cleaning as well as the computing. A pack that has not been verified, for example,
  // comes back here as ok: false.
  try {
    return { ok: true, payslip: payslipOf(mcId, draft, period) };
  } catch (error) {
    return { ok: false, error: errorText(error) };
  }
}
