/** The figures of the VAT report. Currencies are never added to one another. */
import type { VatPosition } from '#core/vat/runs/filings';
import type { PeriodVatReport } from '#core/vat/summary';
import type { Directions, VatBucket, VatSummary } from '#core/vat/summary/compute';
import type { Tone } from '#pages/kit/tone';
import { sumBy, unique } from '#shared/collections';
import { round2 } from '#shared/money';
import { txnKey } from '#shared/txn-key';
import { FILED } from '#shared/vat-words';
import { countryName, money } from '../../words';

/** Of the company's own returns, but for what suppliers charged in all. */
export interface CurrencyTotals
  extends Pick<VatPosition, 'currency' | 'output' | 'selfAssessed' | 'netDue' | 'returns'> {
  input: number;
  deductible: number;
  /** What the run that was kept comes to, where it has another figure. */
  keptNetDue: number | null;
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

export function computeTotalsByCurrency({
  summary,
  positions,
  kept,
}: Pick<PeriodVatReport, 'summary' | 'positions' | 'kept'>): CurrencyTotals[] {
  const { output, input, claimableByCurrency } = summary;
  const met = [...output.buckets, ...input.buckets, ...positions].map(({ currency }) => currency);
  const currencies = unique([...met, ...Object.keys(claimableByCurrency)]);
  return (currencies.length > 0 ? currencies : ['EUR']).map((currency) => {
    const position = positions.find((own) => own.currency === currency);
    const netDue = position?.netDue ?? 0;
    const keptNetDue = kept && round2(sumBy(kept, (own) => (own.currency === currency ? own.netDue : 0)));
    return {
      currency,
      output: position?.output ?? 0,
      selfAssessed: position?.selfAssessed ?? 0,
      input: round2(sumBy(input.buckets, (bucket) => (bucket.currency === currency ? bucket.tax : 0))),
      deductible: position?.purchases.vat ?? 0,
      netDue,
      keptNetDue: keptNetDue === netDue ? null : keptNetDue,
      returns: position?.returns ?? [],
    };
  });
}

/** Only what the company's own return deducts offsets its output VAT: another state's VAT comes back by refund. */
export function netVat({ netDue }: Pick<CurrencyTotals, 'netDue'>): { label: string; amount: number; toPay: boolean } {
  const toPay = netDue >= 0;
  return { label: toPay ? 'Net VAT to pay' : 'Net VAT to reclaim', amount: Math.abs(netDue), toPay };
}

/** The net of several states' returns is no sum that anybody pays, nor is that of a return for other days. */
export function returnsNote({ currency, returns }: CurrencyTotals): string | null {
  if (returns.length < 2 && !returns[0]?.otherFiling) return null;
  const each = returns.map((own) => {
    const { amount, toPay } = netVat(own);
    const filed = own.otherFiling ? ` (${FILED[own.otherFiling]})` : '';
    return `${countryName(own.country)} ${money(amount, currency)} ${toPay ? 'to pay' : 'to reclaim'}${filed}`;
  });
  return `Each return by itself: ${each.join(', ')}`;
}

export function keptNote({ currency, keptNetDue }: CurrencyTotals): string | null {
  if (keptNetDue === null) return null;
  const { amount, toPay } = netVat({ netDue: keptNetDue });
  return `${money(amount, currency)} ${toPay ? 'to pay' : 'to reclaim'} in the run that was kept: documents came or changed since`;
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
