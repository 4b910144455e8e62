/** The sections of the VAT statement. Its tables by month also appear on bank and cash book statements. */

import { lookupVatCountry, VAT_KB_AS_OF } from '#core/vat/law/countries';
import type { VatPosition } from '#core/vat/runs/filings';
import {
  type CountryVatGroup,
  signedLines,
  supplierVatCountry,
  UNKNOWN_COUNTRY,
  type VatBucket,
  type VatRow,
  type VatSummary,
  vatDayOf,
} from '#core/vat/summary/compute';
import { sumBy } from '#shared/collections';
import { monthOf } from '#shared/days';
import { asCounted } from '#shared/document-kinds';
import { roundMoney } from '#shared/money';
import { compareText, joinPresent, plural, pluralWord } from '#shared/text';
import { FILED } from '#shared/vat-words';
import { shortMonthText } from '#shared/written-days';
import { issueDate } from '../fingerprint';
import type { StatementData, StatementMeta, StatementRequest, VerifyLink } from '../records';
import { vatInvoiceCount } from '../verification/payload';
import { byCurrency, fmtNum, issuerName, signed } from '../vocabulary';
import { renderClosingPage } from './closing-page';
import { block, type Content, type Html, html } from './html';
import { footerTemplate, renderCover, renderHolder, renderMasthead } from './page';
import { netCell, netTone, numCell, table, wideRow } from './tables';
import { countryFlag, periodWords, section } from './vocabulary';

/**
 * Default note of `renderVatByMonth`. A caller whose rows do not come from the parsed invoices of
 * a period passes its own wording instead.
 */
const BY_MONTH_NOTE =
  'From the parsed invoices of this period. Output = VAT charged on sales or owed under reverse charge; Input = VAT paid on purchases; Deductible = what the company’s own returns deduct; Net VAT due = output − deductible. VAT of documents still to check is in neither of these two.';
const BY_COUNTRY_NOTE =
  "Invoice-backed only — estimates are never included. Input VAT is grouped by the supplier's country; output VAT by the place of supply (falling back to the home VAT country). Reclaimable is VAT that suppliers charged there; what is deducted under reverse charge was charged by nobody and is left out.";

/**
 * The keys double as values of `VatRow.bucket` and as field names of `CountryVatGroup`, so one
 * `Side` picks the rows, the buckets, the label and the tone. Renaming a key here breaks all four.
 */
const FLOWS = { output: { name: 'Output', tone: 'good' }, input: { name: 'Input', tone: 'bad' } };

type Side = keyof typeof FLOWS;

/**
 * `||` sends an empty currency to EUR as well as a null one. Positions, buckets and rows are all
 * grouped through this, so one without a currency falls under EUR in the cards, the country tables
 * and the month tables alike.
 */
const vatCurrency = (item: { currency: string | null }) => item.currency || 'EUR';
const taxOf = (buckets: readonly VatBucket[]) => sumBy(buckets, (bucket) => bucket.tax);

/**
 * The net is the subtotal where there is one, otherwise the total less the tax of the lines: a
 * total of 123 with 23 of tax gives 100. The total passes through `asCounted` before the
 * subtraction because the tax comes from signed lines and both must carry the same sign: −123 less
 * −23 is −100. With neither figure the net is 0, and the tax still counts.
 */
function amountsOf(row: VatRow): { net: number; tax: number } {
  const { subtotal, total } = row;
  const tax = sumBy(signedLines(row), (line) => line.tax);
  // Compared with null, since a subtotal of 0 is a real figure and must not fall through to the
  // total.
  if (subtotal !== null) return { net: asCounted(row, subtotal), tax };
  return { net: total === null ? 0 : asCounted(row, total) - tax, tax };
}

function sideTotals(rows: readonly VatRow[], side: Side): { net: number; tax: number } {
  const amounts = rows.filter((row) => row.bucket === side).map(amountsOf);
  return { net: sumBy(amounts, ({ net }) => net), tax: sumBy(amounts, ({ tax }) => tax) };
}

/**
 * Six figures for one month, or for the whole currency in the total row. Without `withNets` both
 * net cells receive false instead of an amount.
 */
function monthCells(currency: string, rows: readonly VatRow[], { withNets }: { withNets: boolean }): Content {
  const [sales, purchases] = [sideTotals(rows, 'output'), sideTotals(rows, 'input')];
  // Summed over the rows of both sides, unlike the invoice figures above, because a single
  // purchase can add to both. One filed with 23 due and 23 deducted raises each column by 23 and
  // leaves the net at 0. A row without `filed` adds nothing.
  const [due, deducted] = [
    sumBy(rows, ({ filed }) => filed?.due ?? 0),
    sumBy(rows, ({ filed }) => filed?.deducted ?? 0),
  ];
  // The order has to match `figures` in `monthTable`. The net is rounded only after the
  // subtraction, because sums of fractions leave a residue: 0.3 − (0.1 + 0.2) is about
  // −0.00000000000000006, a negative number where nothing is due.
  return [
    numCell(withNets && signed(sales.net, currency)),
    numCell(signed(due, currency), FLOWS.output.tone),
    numCell(withNets && signed(purchases.net, currency)),
    numCell(signed(purchases.tax, currency), FLOWS.input.tone),
    numCell(signed(deducted, currency)),
    netCell(roundMoney(due - deducted, currency), currency),
  ];
}

/**
 * Newest month first, as the comparison swaps its sides. The total is computed afresh from all
 * rows of the currency instead of adding up the printed months. Callers must have removed rows
 * without a VAT day, since each row is placed by its month.
 */
function monthTable(currency: string, rows: readonly VatRow[]): Html {
  const months = [...Map.groupBy(rows, (row) => monthOf(vatDayOf(row)))]
    .sort(([left], [right]) => compareText(right, left))
    .map(
      ([month, held]) =>
        html`<tr><td>${shortMonthText(month)}</td>${monthCells(currency, held, { withNets: true })}</tr>`,
    );
  return table({
    caption: currency,
    heads: ['Month'],
    figures: ['Sales net', 'Output VAT', 'Purchases net', 'Input VAT', 'Deductible', 'Net VAT due'],
    rows: [months, html`<tr class="total"><td>Total</td>${monthCells(currency, rows, { withNets: false })}</tr>`],
  });
}

export function renderVatByMonth(rows: readonly VatRow[], note = BY_MONTH_NOTE): Html | null {
  // Filtered before the split by currency, so that a currency met only in undated or unlinked rows
  // gets no table. If nothing remains, the whole section is null.
  const placed = rows.filter((row) => vatDayOf(row) && row.bucket !== 'unlinked');
  const tables = byCurrency(placed, vatCurrency).map(([currency, held]) => monthTable(currency, held));
  return tables.length > 0 ? section('VAT by month', note, block('sum-grid', tables)) : null;
}

function headlineCard(label: string, figure: string, tone: string, line = ''): Html {
  return html`<div class="card">${block('label', label)}${block(`figure ${tone}`, figure)}${block('sub', line)}</div>`;
}

/**
 * `currency` formats the amounts, while `code` is printed beside them. They differ only when there
 * are fewer than two claims.
 */
interface VatClaim {
  currency: string | null;
  /** The currency as it is shown: null while there is only one. */
  code: string | null;
  /**
   * Deductible and refundable VAT together. What is pending is held apart and never added in.
   */
  claimable: number;
  pending: number;
}

/** The input VAT to reclaim. Claims in several currencies cannot be added, so each then stands under its `code`. */
function claimsOf(summary: VatSummary): VatClaim[] {
  // Currencies with nothing claimable and nothing pending drop out first, so EUR 50 beside an
  // empty PLN entry counts as one claim and is shown without a code. Negative amounts stay.
  const claims = Object.entries(summary.claimableByCurrency)
    .map(([code, { deductible, refund, pending }]) => ({
      currency: code,
      code,
      claimable: deductible + refund,
      pending,
    }))
    .filter(({ claimable, pending }) => claimable !== 0 || pending !== 0);
  if (claims.length > 1) return claims.sort((left, right) => compareText(left.code, right.code));
  // With one claim or none, the figures are the summary's own totals. The result therefore has at
  // least one entry, perhaps with a null currency and zeros, and callers filter out what they
  // don't want to show.
  const currency = claims[0]?.currency ?? null;
  return [{ currency, code: null, claimable: summary.claimableTotal, pending: summary.claimablePending }];
}

/** The net is that of the company's own returns: what another state charged comes back by refund, or not at all. */
export function renderVatHeadline(summary: VatSummary, positions: readonly VatPosition[]): Html {
  // Buckets are included so that a currency seen on invoices gets its card even when no return has
  // a position in it. Only the currencies are used from this list.
  const met = [...positions, ...summary.output.buckets, ...summary.input.buckets];
  const cards = byCurrency(met, vatCurrency).map(([currency]) => {
    // The defaults serve a currency without a position: its card shows zeros, not the tax of its
    // buckets.
    const { output = 0, purchases, netDue = 0 } = positions.find((position) => position.currency === currency) ?? {};
    const line = `Output ${signed(output, currency)} − Deductible ${signed(purchases?.vat ?? 0, currency)}`;
    return headlineCard(`Net VAT due · ${currency}`, signed(netDue, currency), netTone(netDue), line);
  });
  // Tested before the claims are added, so a card for reclaimable VAT may still follow this one.
  if (cards.length === 0) cards.push(headlineCard('Net VAT', 'No VAT recorded', 'dim'));

  // A claim with only a pending amount gets no card. With 0 claimable and 12 pending, it is
  // mentioned in `renderVatNotices` alone.
  for (const { currency, code, claimable, pending } of claimsOf(summary).filter((claim) => claim.claimable > 0)) {
    const waiting = pending !== 0 && `${signed(pending, currency)} pending confirmation`;
    const line = joinPresent(['Conservative · fiscal-invoice backed', waiting]);
    cards.push(headlineCard(joinPresent(['Reclaimable input VAT', code]), fmtNum(claimable, currency), 'good', line));
  }
  return html`<section class="cards">${cards}</section>`;
}

/**
 * `count` falls back to the sum of the buckets when it is left out or undefined, which also covers
 * a currency missing from `invoicesIn`.
 */
function bucketCells(
  currency: string,
  buckets: readonly VatBucket[],
  side: Side,
  count = sumBy(buckets, (bucket) => bucket.count),
): Html[] {
  return [
    numCell(
      signed(
        sumBy(buckets, (bucket) => bucket.taxable),
        currency,
      ),
    ),
    numCell(signed(taxOf(buckets), currency), FLOWS[side].tone),
    numCell(count),
  ];
}

/**
 * For each currency, one row per rate from the lowest up, then its total. A side without buckets
 * yields no rows, not even a total.
 */
function flowRows(group: CountryVatGroup, side: Side): Html[] {
  const { name } = FLOWS[side];
  const { buckets: all, invoicesIn } = group[side];
  return byCurrency(all, vatCurrency).flatMap(([currency, buckets]) => [
    ...buckets
      .sort((left, right) => left.rate - right.rate)
      .map(
        (bucket) => html`<tr>
          <td>${name}</td><td>${fmtNum(bucket.rate)}%</td><td>${currency}</td>${bucketCells(currency, [bucket], side)}
        </tr>`,
      ),
    // An invoice with two rates stands in two rows, and is still one.
    html`<tr class="total"><td colspan="2">${name} total</td><td>${currency}</td>${bucketCells(currency, buckets, side, invoicesIn[currency])}</tr>`,
  ]);
}

/**
 * One row per currency, skipped when its amounts cancel out, as 20 and −20 do. The cells fill the
 * six columns of `countryTable`, with taxable amount and invoice count left blank.
 */
function reclaimableRows(purchases: readonly VatRow[]): Html[] {
  return byCurrency(purchases, vatCurrency).flatMap(([currency, held]) => {
    const claimable = sumBy(held, ({ reclaimable }) => reclaimable);
    if (claimable === 0) return [];
    return html`<tr class="reclaimable">
      <td colspan="2">Reclaimable input VAT</td><td>${currency}</td><td></td>${numCell(signed(claimable, currency))}<td></td>
    </tr>`;
  });
}

function countryTable(group: CountryVatGroup, documents: readonly VatRow[]): Html {
  const { country, name } = group;
  // The flows come ready from the group, but the reclaimable amount is summed from the documents.
  // They are matched by the supplier's country, and those without one belong to the
  // `UNKNOWN_COUNTRY` group.
  const purchases = documents.filter(
    (row) => row.bucket === 'input' && (supplierVatCountry(row.vendor) ?? UNKNOWN_COUNTRY) === country,
  );
  const rows = [...flowRows(group, 'output'), ...flowRows(group, 'input'), ...reclaimableRows(purchases)];
  // The 6 of the empty row is the three heads plus the three figures, so a column added here has
  // to be counted there and filled in `bucketCells` and `reclaimableRows`.
  return table({
    caption: joinPresent([countryFlag(country), name, country !== UNKNOWN_COUNTRY && `· ${country}`], ' '),
    heads: ['Flow', 'Rate', 'Ccy'],
    figures: ['Taxable', 'VAT', 'Inv.'],
    rows: rows.length > 0 ? rows : wideRow('empty', 6, 'No VAT'),
  });
}

export function renderVatCountryTables({ byCountry }: VatSummary, rows: readonly VatRow[]): Html {
  if (byCountry.length === 0) return section('By country', 'No invoice-backed VAT in this period.');
  const tables = byCountry.map((group) => countryTable(group, rows));
  // Many countries fill a page. Kept whole, they would leave the first one nearly empty.
  return section('VAT by country', BY_COUNTRY_NOTE, block('sum-grid by-country', tables));
}

/** Nobody pays the net of several states' returns. */
function severalReturns({ currency, netDue, returns }: VatPosition): string {
  // Returns of 120 and −20 stand behind a position of 100, and the sentence names both. A country
  // that the lookup does not know is printed by its code.
  const each = returns.map(({ country, netDue: own, otherFiling }) => {
    const filed = otherFiling && `(${FILED[otherFiling]})`;
    return joinPresent([lookupVatCountry(country)?.name ?? country, signed(own, currency), filed], ' ');
  });
  return `Net VAT due of ${signed(netDue, currency)} ${currency} is the sum of ${returns.length} returns, each filed by itself: ${each.join(', ')}.`;
}

/**
 * The order of the array is the order on the page. A condition that does not hold leaves false in
 * it, which is filtered out before printing, and with no notice left there is no section.
 */
export function renderVatNotices(summary: VatSummary, positions: readonly VatPosition[]): Html | null {
  const { unlinked, needsDate } = summary;
  // Uses the same claims as the headline cards, so a currency code appears here exactly when it
  // does there.
  const waiting = claimsOf(summary).filter(({ pending }) => pending !== 0);
  const open = unlinked.invoiceCount;
  const notices = [
    open > 0 &&
      `${plural(open, 'invoice')} in this period ${pluralWord(open, 'is', 'are')} not yet linked to a transaction, so direction can't be determined — excluded from this return until linked.`,
    needsDate > 0 &&
      `${plural(needsDate, 'parsed invoice has', 'parsed invoices have')} no issue date and cannot be placed in any VAT period.`,
    ...waiting.map(
      ({ currency, code, pending }) =>
        `Reclaimable input VAT of ${joinPresent([signed(pending, currency), code], ' ')} awaits fiscal-invoice confirmation and is not yet counted in the totals above.`,
    ),
    ...positions.filter(({ returns }) => returns.length > 1).map(severalReturns),
    ...positions
      .filter(({ selfAssessed }) => selfAssessed !== 0)
      .map(
        ({ currency, selfAssessed }) =>
          `VAT of ${signed(selfAssessed, currency)} ${currency} is self-assessed on purchases under reverse charge and is in the output VAT above. No invoice shows it; the part that may be deducted is counted as reclaimable.`,
      ),
  ];
  const lines = notices.filter(Boolean).map((notice) => html`<div>• ${notice}</div>`);
  return lines.length > 0 ? section('Notices', null, lines) : null;
}

export function renderVatMasthead(meta: StatementMeta, logo: string): Html {
  return renderMasthead(meta, logo, 'VAT statement');
}

export function renderVatCoverBand(request: StatementRequest, meta: StatementMeta, data: StatementData): Html {
  // `||` also passes over an empty client label. The fallback holder has a name only, without any
  // of the identifiers listed below.
  const holder = request.accountHolder ?? { name: request.clientLabel || 'Tolvik' };
  return renderCover({
    holderLabel: 'Taxable person',
    holderHtml: renderHolder(holder, ['registrationNumber', 'vatNumber', 'tolvikUid']),
    detailsLabel: 'Return details',
    coverRows: [
      ['Period', periodWords(request)],
      ['Issued', issueDate(meta.issuedAt)],
      ['Invoices', vatInvoiceCount(data)],
      ['Countries', data.vat?.summary.byCountry.length ?? 0],
    ],
  });
}

export function renderVatVerificationPage(
  meta: StatementMeta,
  request: StatementRequest,
  data: StatementData,
  verify: VerifyLink,
): Promise<Html> {
  const issuer = issuerName(meta.issuer);
  // Unlike the cover, this does not fall back to the client label: without a holder's name the
  // certification speaks of the taxable person in general.
  const holder = request.accountHolder?.name || 'the taxable person';
  return renderClosingPage(meta, data, verify, {
    title: 'VAT statement certification',
    lead: `Official VAT statement issued by ${issuer}`,
    paragraphs: [
      `This VAT statement was generated on ${meta.issuedAt} from ${issuer}’s system of record for ${holder}, covering ${periodWords(request)}. It summarises the value-added tax on the parsed invoices of that period. VAT rates recognised as of ${VAT_KB_AS_OF}.`,
      verify.signed
        ? `This VAT statement is digitally signed with ${issuer}’s Ed25519 key (id ${verify.keyId}). Scanning the code verifies the signature against ${issuer}’s published public key and shows the sealed summary — issuer, taxable person, period, reference and the per-country output/input VAT and net VAT below — for you to confirm against this statement. The fingerprint below is a digest of the full VAT return that ${issuer} can confirm on request, quoting the reference.`
        : `A digital signature could not be generated for this VAT statement, so verification is limited to the fingerprint below — a digest of the VAT data that ${issuer} can confirm on request, quoting the reference. This is not a cryptographic signature.`,
    ],
  });
}

/**
 * Returned as a string and not placed by `buildVatPdfHtml`, because the footer travels apart from
 * the page's HTML, as `footerHtml` does in `PageArtifact`.
 */
export function vatFooterTemplate(meta: StatementMeta): string {
  return footerTemplate(meta, 'Official VAT statement');
}
