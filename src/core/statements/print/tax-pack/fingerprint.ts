/*
 * Reduces a tax pack to one digest: both VAT sides, the claims, the invoice register, the gaps,
 * payroll and other taxes become sealed amounts, counts and ids under short keys, which
 * `fingerprintOf` turns into the result.
 */
import { sha256Hex } from '#core/base/hash';
import { currenciesOf } from '#core/vat/summary/compute';
import { text } from '#shared/values';
import type { StatementRequest } from '../../records';
import type { TaxPackVatSide } from '../../tax-pack/records';
import { currencyOf, fingerprintOf, sealedAmount, sealedSum } from '../../vocabulary';

/**
 * `byRate` only supplies the currencies that the two sums are sealed with.
 */
function attestedSide({ taxable, tax, count, byRate }: TaxPackVatSide) {
  const currencies = currenciesOf(byRate);
  return { tx: sealedSum(taxable, currencies), v: sealedSum(tax, currencies), n: count };
}

/** The keys and their forms are fixed: the same pack must give the same digest years later. */
export function taxPackHash({ taxPack, accountHolder, from, to }: StatementRequest): string {
  // A request without a pack still gets a digest, the same one each time, whereas the page builder
  // throws.
  if (!taxPack) return sha256Hex('taxpack:none');
  const { vat, register, missing, payroll, otherTaxes } = taxPack;
  // Claims are held per position, so their currencies come from there and not from the rate
  // buckets.
  const claimed = vat.positions.map(currencyOf);
  // Issues are sealed by number, so an entry with two of them gives `i: 2`.
  return fingerprintOf({
    doc: 'taxpack',
    holder: text(accountHolder?.name),
    ctry: taxPack.country,
    from,
    to,
    out: attestedSide(vat.output),
    inp: attestedSide(vat.input),
    cl: sealedSum(vat.claimable, claimed),
    clp: sealedSum(vat.claimablePending, claimed),
    reg: register.map((entry) => ({
      id: entry.invoiceId,
      n: text(entry.invoiceNumber),
      v: sealedAmount(entry.vatAmount, entry.currency),
      t: sealedAmount(entry.total, entry.currency),
      f: entry.fiscal,
      i: entry.issues.length,
    })),
    miss: missing.map((row) => ({
      id: row.transferId,
      a: sealedAmount(row.amount, row.currency),
      c: text(row.compliance),
    })),
    pr: { n: payroll.payslips, g: sealedAmount(payroll.gross), c: sealedAmount(payroll.employerCost) },
    oth: otherTaxes.map((row) => ({ id: row.transferId, a: sealedAmount(row.amount, row.currency) })),
    kb: taxPack.kbVersion,
  });
}
