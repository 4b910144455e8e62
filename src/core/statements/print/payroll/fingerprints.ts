/** The keys and their forms are fixed: the same document must give the same digest years later. */
import { sha256Hex } from '#core/base/hash';
import { text } from '#shared/values';
import type { StatementRequest } from '../../records';
import { fingerprintOf, sealedAmount } from '../../vocabulary';

export function payslipHash({ payslip, accountHolder }: StatementRequest): string {
  if (!payslip) return sha256Hex('payslip:none');
  return fingerprintOf({
    doc: 'payslip',
    holder: text(accountHolder?.name),
    employer: text(payslip.employerName),
    emp: payslip.employeeName,
    per: payslip.period,
    pack: payslip.rulePack,
    ver: payslip.ruleVersion,
    days: [payslip.daysWorked, payslip.daysInPeriod],
    ccy: payslip.currency,
    gross: sealedAmount(payslip.gross),
    net: sealedAmount(payslip.net),
    cost: sealedAmount(payslip.employerCost),
    lines: payslip.lines.map(({ code, side, base, ratePct, amount }) => ({
      c: code,
      s: side,
      b: base,
      r: ratePct,
      a: sealedAmount(amount),
    })),
    ...(payslip.employeeIban && { iban: payslip.employeeIban }),
    ...(payslip.verifiedBy && { vby: payslip.verifiedBy, vat: text(payslip.verifiedAt) }),
  });
}

export function settlementHash({ settlement, accountHolder }: StatementRequest): string {
  if (!settlement) return sha256Hex('settlement:none');
  return fingerprintOf({
    doc: 'settle',
    holder: text(accountHolder?.name),
    prov: settlement.providerName,
    ...(settlement.provider.iban && { iban: settlement.provider.iban }),
    per: settlement.period,
    ccy: settlement.currency,
    n: settlement.employees,
    pr: sealedAmount(settlement.payroll),
    fee: sealedAmount(settlement.fees),
    total: sealedAmount(settlement.total),
    lines: settlement.lines.map(({ label, amount, kind }) => ({ l: label, a: sealedAmount(amount), k: kind })),
    slips: settlement.payslips.map(({ id, ref, gross, net, employerCost }) => ({
      id,
      ref: text(ref),
      g: sealedAmount(gross),
      n: sealedAmount(net),
      c: sealedAmount(employerCost),
    })),
  });
}
