/** A computed payslip is issued once, and then paid by a transfer of its own unless a provider's settlement carries it. */
import { transferType } from '#core/payments/drafts';
import { payDate, periodLabel } from '#shared/payroll/periods';
import type { PayrollDraft, Payslip } from '#shared/payroll/records';
import { joinPresent } from '#shared/text';
import { requireContract } from '../contracts';
import { isTemplateNote } from '../rules/packs';
import { verificationFor } from '../rules/verification';
import { companyName, draftFor, issueDocument, openDocument } from './documents';
import { assertPayable, getPayslip, PAID_BY_PROVIDER, requirePayslip } from './store';

/**
 * Issuing twice is harmless: a payslip that is no longer computed comes back as it is, without a
 * second print or document.
 */
export async function issuePayslip(mcId: number, id: number): Promise<Payslip> {
  const payslip = requirePayslip(mcId, id);
  if (payslip.status !== 'computed') return payslip;
  assertPayable(payslip);
  const { period, gross, net, employerCost, rulePack, ruleVersion } = payslip;
  const contract = requireContract(mcId, payslip.contractId);
  const { employeeAddress, employeeIban, role } = contract;
  const employerName = contract.employerName ?? companyName(mcId) ?? 'Employer';
  const { by: verifiedBy = null, at: verifiedAt = null } = verificationFor(mcId, rulePack, ruleVersion) ?? {};
  // Template notes are left off the print only once somebody has verified this version of the rule
  // pack; until then they all stay.
  const notes = payslip.notes.filter((note) => !verifiedBy || !isTemplateNote(note));

  // The net printed here is compared in cents with the stored row after the print. If it differs,
  // this throws and the row stays computed.
  await issueDocument(mcId, {
    kind: 'payslip',
    of: payslip,
    printed: {
      payslip: { ...payslip, notes, employerName, employeeAddress, employeeIban, role, verifiedBy, verifiedAt },
    },
    employerName,
    vendor: {
      name: contract.employeeName,
      address: employeeAddress,
      countryCode: contract.residenceCountry,
      vatId: null,
      iban: employeeIban,
      bic: contract.employeeBic,
    },
    issueDate: payDate(period, contract.payDay ?? 31),
    total: net,
    payroll: { payslipId: id, period, gross, employerCost, rulePack, ruleVersion },
  });
  // Read again, because issuing wrote the number, PDF path, document and status to the row, while
  // `payslip` still holds the computed one.
  return requirePayslip(mcId, id);
}

export function payslipPayDraft(mcId: number, id: number): PayrollDraft {
  const payslip = requirePayslip(mcId, id);
  if (payslip.status === 'computed') throw new Error('Issue the payslip before paying it');
  // A settlement that carries the payslip pays it, whomever the contract names by now.
  if (payslip.providerId || payslip.settlementId) {
    throw new Error(PAID_BY_PROVIDER);
  }
  // Bank details come from the contract as it stands now, which may differ from those printed at
  // issue.
  const { employeeName, employeeIban, employeeBic, employeeAddress } = requireContract(mcId, payslip.contractId);
  // The payslip's number stands last, so it is cut first: of 150 characters, `draftFor` keeps 140.
  const reference = joinPresent([`Salary ${periodLabel(payslip.period)}`, employeeName, payslip.ref], ' — ');
  // The amount given is the full net; `draftFor` replaces it with what is still open, and refuses
  // a payslip already paid.
  return draftFor(mcId, 'payslip', payslip, reference, {
    type: transferType(payslip.currency, { iban: employeeIban, bic: employeeBic }),
    amount: payslip.net,
    beneficiaryName: employeeName,
    beneficiaryIban: employeeIban,
    beneficiaryBic: employeeBic,
    beneficiaryAddress: employeeAddress,
    payslipId: id,
  });
}

/**
 * An unknown payslip and one still computed get the same refusal.
 */
export function openPayslip(mcId: number, id: number): Promise<void> {
  return openDocument(getPayslip(mcId, id), 'Issue the payslip first');
}
