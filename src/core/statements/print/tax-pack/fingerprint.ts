import { sha256Hex } from '#core/base/hash';
import { text } from '#shared/values';
import type { StatementRequest } from '../../records';
import type { TaxPackVatSide } from '../../tax-pack/records';
import { fingerprintOf, sealedAmount } from '../../vocabulary';

function attestedSide({ taxable, tax, count }: TaxPackVatSide) {
  return { tx: sealedAmount(taxable), v: sealedAmount(tax), n: count };
}

/** The keys and their forms are fixed: the same pack must give the same digest years later. */
export function taxPackHash({ taxPack, accountHolder, from, to }: StatementRequest): string {
  if (!taxPack) return sha256Hex('taxpack:none');
  const { vat, register, missing, payroll, otherTaxes } = taxPack;
  return fingerprintOf({
    doc: 'taxpack',
    holder: text(accountHolder?.name),
    ctry: taxPack.country,
    from,
    to,
    out: attestedSide(vat.output),
    inp: attestedSide(vat.input),
    cl: sealedAmount(vat.claimable),
    clp: sealedAmount(vat.claimablePending),
    reg: register.map((entry) => ({
      id: entry.invoiceId,
      n: text(entry.invoiceNumber),
      v: sealedAmount(entry.vatAmount),
      t: sealedAmount(entry.total),
      f: entry.fiscal,
      i: entry.issues.length,
    })),
    miss: missing.map((row) => ({ id: row.transferId, a: sealedAmount(row.amount), c: text(row.compliance) })),
    pr: { n: payroll.payslips, g: sealedAmount(payroll.gross), c: sealedAmount(payroll.employerCost) },
    oth: otherTaxes.map((row) => ({ id: row.transferId, a: sealedAmount(row.amount) })),
    kb: taxPack.kbVersion,
  });
}
