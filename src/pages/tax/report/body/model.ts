/** The figures of the VAT report. Currencies are never added to one another. */
import type { Directions, VatBucket, VatSummary } from '#core/vat/summary/compute';
import type { Tone } from '#pages/kit/tone';
import { sumBy, unique } from '#shared/collections';
import { round2 } from '#shared/money';
import { txnKey } from '#shared/txn-key';
import { money } from '../../words';

export interface CurrencyTotals {
  currency: string;
  /** With what is self-assessed. */
  output: number;
  selfAssessed: number;
  input: number;
  deductible: number;
  refund: number;
}

interface DirectedRow {
  id?: string | number | null;
  direction?: string | null;
  bankMc?: number | null;
}

/** By the key under which a document names its payment: a row of another bank of the company carries that bank. */
export function directionMap(transactions: readonly DirectedRow[], companyId: number): Directions {
  return Object.fromEntries(
    transactions
      .filter(({ id }) => (id ?? '') !== '')
      .map(({ id, bankMc, direction }) => [
        bankMc && bankMc !== companyId ? txnKey(bankMc, id) : String(id),
        direction,
      ]),
  );
}

export function byRate(buckets: readonly VatBucket[]): VatBucket[] {
  return buckets.toSorted((first, second) => first.rate - second.rate);
}

export function computeTotalsByCurrency(
  { output, input, claimableByCurrency }: VatSummary,
  owed: Record<string, number> = {},
): CurrencyTotals[] {
  const met = [...output.buckets, ...input.buckets].map(({ currency }) => currency);
  const currencies = unique([...met, ...Object.keys(claimableByCurrency)]);
  return (currencies.length > 0 ? currencies : ['EUR']).map((currency) => {
    const vatOf = (buckets: VatBucket[]) =>
      round2(sumBy(buckets, (bucket) => (bucket.currency === currency ? bucket.tax : 0)));
    const { deductible = 0, refund = 0 } = claimableByCurrency[currency] ?? {};
    const selfAssessed = owed[currency] ?? 0;
    return {
      currency,
      output: round2(vatOf(output.buckets) + selfAssessed),
      selfAssessed,
      input: vatOf(input.buckets),
      deductible,
      refund,
    };
  });
}

/** Only what the company's own return deducts offsets its output VAT: another state's VAT comes back by refund. */
export function netVat({ output, deductible }: CurrencyTotals): { label: string; amount: number; toPay: boolean } {
  const net = round2(output - deductible);
  return { label: net >= 0 ? 'Net VAT to pay' : 'Net VAT to reclaim', amount: Math.abs(net), toPay: net >= 0 };
}

export function reclaimableLines(summary: VatSummary): { line: string; pending: string | null }[] {
  const claims = Object.entries(summary.claimableByCurrency);
  if (claims.length === 0) {
    const currency = (summary.input.buckets[0] ?? summary.output.buckets[0])?.currency ?? 'EUR';
    claims.push([currency, { deductible: summary.claimableTotal, refund: 0, pending: summary.claimablePending }]);
  }
  return claims.map(([currency, { deductible, refund, pending }]) => ({
    line: `${money(deductible, currency)} in the company’s own return${refund ? ` · ${money(refund, currency)} by refund from other states` : ''}`,
    pending:
      pending > 0
        ? `${money(pending, currency)} of VAT on documents still to check or not read yet — not counted`
        : null,
  }));
}

export function reclaimableNote(byCurrency: Record<string, number>): string {
  const amounts = Object.entries(byCurrency).map(([currency, amount]) => money(amount, currency));
  return `Reclaimable: ${amounts.join(' · ')}`;
}

/** Each currency's buckets by rate, closed by their subtotal, which has no rate. */
export function withSubtotals(
  buckets: readonly VatBucket[],
): (Pick<VatBucket, 'currency' | 'taxable' | 'tax'> & { rate: number | null })[] {
  return [...Map.groupBy(buckets, ({ currency }) => currency)].flatMap(([currency, own]) => [
    ...byRate(own),
    { rate: null, currency, taxable: sumBy(own, ({ taxable }) => taxable), tax: sumBy(own, ({ tax }) => tax) },
  ]);
}

export function summaryChips({ unlinked, claimablePending, claimableByCurrency }: VatSummary): [string, Tone][] {
  const chips: [string, Tone][] = [];
  if (unlinked.invoiceCount > 0) chips.push([`${unlinked.invoiceCount} unlinked`, 'warn']);
  if (claimablePending > 0) chips.push(['VAT to check', 'neutral']);
  for (const [currency, { deductible, refund }] of Object.entries(claimableByCurrency)) {
    if (deductible + refund > 0) chips.push([`Reclaimable ${money(deductible + refund, currency)}`, 'ok']);
  }
  return chips;
}
