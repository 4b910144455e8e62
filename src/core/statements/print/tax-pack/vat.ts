/** The VAT section of a tax pack. Each currency has its own position and its own totals. */
import { sumBy } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { UNKNOWN } from '../../tax-pack/countries';
import type { TaxPackCountry, TaxPackVatSide, VatPosition } from '../../tax-pack/records';
import type { VatReturnWorksheet } from '../../vat-return';
import { signed } from '../../vocabulary';
import { block, type Content, type Html, html } from '../html';
import { numCell, table, wideRow } from '../tables';
import { countryFlag, section } from '../vocabulary';

const VAT_NOTE =
  'Output VAT is assigned to this jurisdiction by place of supply (falling back to the company’s home country); input VAT by the supplier’s country. Reclaimable input VAT counts only fiscally verified invoices that pass the recoverability gates; amounts awaiting fiscal confirmation are shown separately and are not counted. The position is that of the company’s return, with what this country refunds; the tables list every document of the period, also those still to check.';
const SELF_ASSESSED_NOTE =
  'Self-assessed VAT is owed on purchases under reverse charge, in the company’s own return, and counts in the net position.';

/**
 * Used only to order the positions. Comparing with zero, not testing for more than zero, lets a
 * negative position count as VAT too.
 */
function hasVat({ output, input, claimable }: VatPosition): boolean {
  return output !== 0 || input !== 0 || claimable !== 0;
}

function heroCell(label: string, figure: string, tone = ''): Html {
  return html`<div>${block('label', label)}<b class="${tone}">${figure}</b></div>`;
}

/** The output VAT of the sales stands by itself, as it does in the table below and in the seal. */
function hero({ currency, output, selfAssessed = 0, input, claimable, claimablePending }: VatPosition): Html {
  // `output` includes the self-assessed part. With output 120, self-assessed 20 and claimable 50,
  // the net position is 120 − 50 = 70, while the cells show 100 and 20 apart. The pending amount
  // is shown but does not enter the net.
  const figure = (amount: number) => signed(amount, currency);
  return html`<div class="hero">
    <div>
      ${block('label', 'Net VAT position')}
      <div class="hero-figure">${figure(output - claimable)} <span class="unit">${currency}</span></div>
    </div>
    <div class="hero-cells">
      ${heroCell('Output VAT', figure(output - selfAssessed))}${selfAssessed !== 0 && heroCell('Self-assessed', figure(selfAssessed))}
      ${heroCell('Input VAT', figure(input))}${heroCell('Reclaimable', figure(claimable), 'good')}
      ${heroCell('Pending check', figure(claimablePending), claimablePending ? 'bad' : 'dim')}
    </div>
  </div>`;
}

/**
 * Every row must fill the six columns of `rateTable`: a rate row has an empty cell under the title
 * and five figures, and a total has a cell across two columns and four figures.
 */
function rateRows({ byRate, count }: TaxPackVatSide): Content {
  if (byRate.length === 0) return wideRow('empty', 6, 'None in the period.');
  const rates = byRate.map((bucket) => {
    const money = [
      `${bucket.rate}%`,
      html`<span class="dim">${bucket.currency}</span>`,
      signed(bucket.taxable, bucket.currency),
      signed(bucket.tax, bucket.currency),
    ];
    return html`<tr><td></td>${money.map((cell) => numCell(cell))}${numCell(bucket.count, 'dim')}</tr>`;
  });
  // Groups keep the order in which the currencies first appear. Buckets of 100 and 200 taxable in
  // one currency total 300; a bucket in another currency gets a total row of its own.
  const currencies = Map.groupBy(byRate, (bucket) => bucket.currency);
  const totals = [...currencies].map(([currency, buckets]) => {
    // The side's `count` covers all currencies together, so it fits the total only when there is
    // one. With more, each total adds up the counts of its own buckets.
    const figures = [
      currency,
      signed(
        sumBy(buckets, (bucket) => bucket.taxable),
        currency,
      ),
      signed(
        sumBy(buckets, (bucket) => bucket.tax),
        currency,
      ),
      currencies.size === 1 ? count : sumBy(buckets, (bucket) => bucket.count),
    ];
    return html`<tr class="total"><td colspan="2">Total</td>${figures.map((figure) => numCell(figure))}</tr>`;
  });
  return [rates, totals];
}

/**
 * The title doubles as the head of the first column, which the rate rows leave blank.
 */
function rateTable(title: string, side: TaxPackVatSide): Html {
  return table({ heads: [title], figures: ['Rate', 'Ccy', 'Taxable', 'VAT', 'Inv.'], rows: rateRows(side) });
}

/**
 * Writes its table by hand because its one head spans all three columns, which `table` cannot do.
 */
function worksheet({ authority, currency, lines, note }: VatReturnWorksheet): Html {
  const rows = lines.map(
    ({ box, label, amount }) =>
      html`<tr><td class="mono dim" style="width: 96px">${box}</td><td>${label}</td>${numCell(`${signed(amount, currency)} ${currency}`)}</tr>`,
  );
  return html`<div class="keep">
    <table><thead><tr><th colspan="3">Return worksheet · ${authority}</th></tr></thead><tbody>${rows}</tbody></table>
    ${block('note', note)}
  </div>`;
}

export function vatSection({ country, countryName, euMember, vat, payroll, vatReturn }: TaxPackCountry): Html {
  // Stands in when the pack has no position at all, so the section still opens with figures, all
  // zero, in the currency of the payroll if it has one.
  const nothing = { currency: payroll.currency ?? '', output: 0, input: 0, claimable: 0, claimablePending: 0 };
  const warning =
    vat.currencies.length > 1 &&
    `⚠ This jurisdiction’s invoices span ${vat.currencies.join(', ')} — figures are per currency and never summed across currencies.`;
  // Needs all three: more than one currency, an EU member, and no worksheet. With a single
  // currency `warning` is false and so is this.
  const leftOut =
    warning && euMember && !vatReturn && 'So this pack has no return worksheet: the VAT report exports it by itself.';
  // A missing `selfAssessed` and a zero both count as none, so the note appears only if some
  // position owes such VAT.
  const owed = vat.positions.some(({ selfAssessed }) => selfAssessed) && SELF_ASSESSED_NOTE;
  // Positions with VAT move ahead of those without, and the sort is stable, so each group keeps
  // its order: zero, 50, zero, 20 becomes 50, 20, zero, zero. `toSorted` makes a copy and leaves
  // the pack's own list as it was.
  const positions = vat.positions.toSorted((left, right) => Number(hasVat(right)) - Number(hasVat(left)));
  return section(joinPresent([country !== UNKNOWN && countryFlag(country), `VAT · ${countryName}`], ' '), null, [
    (positions.length > 0 ? positions : [nothing]).map(hero),
    block('sum-grid', [rateTable('Output VAT (sales)', vat.output), rateTable('Input VAT (purchases)', vat.input)]),
    block('note', joinPresent([VAT_NOTE, owed, warning, leftOut], ' ')),
    vatReturn && worksheet(vatReturn),
  ]);
}
