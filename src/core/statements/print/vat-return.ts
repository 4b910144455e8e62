/** The worksheet from which one state's VAT return is filled in. */
import type { StatementData, StatementMeta, StatementRequest, VerifyLink } from '../records';
import type { VatReturnWorksheet } from '../vat-return';
import { fmtNum } from '../vocabulary';
import { block, type Html, html } from './html';
import { renderPage } from './page';
import { A4_CSS } from './styles';
import { numCell, table, wideRow } from './tables';
import { renderVatCoverBand, renderVatMasthead, renderVatVerificationPage } from './vat-sections';
import { NO_VAT_DATA } from './vat-statement';
import { section } from './vocabulary';

/**
 * The bold last row relies on the order of `sheet.lines`, since the style goes by position. The
 * row of heads is a last child too, but it holds `th` cells, which the `td` rule does not touch.
 */
const RETURN_CSS = `${A4_CSS}
.return-boxes td:first-child { width: 96px; color: var(--accent); font-weight: 600; }
.return-boxes tr:last-child td { font-weight: 700; }
`;

function amountIn({ currency }: VatReturnWorksheet, amount: number): string {
  return `${currency} ${fmtNum(amount, currency)}`;
}

/**
 * The label carries the sign, so the figure is shown without it: a net due of −30 reads as
 * refundable with 30. Zero counts as payable.
 */
function headOf(sheet: VatReturnWorksheet): Html {
  return html`<section class="cards">
    <div class="card">
      ${block('label', sheet.netDue < 0 ? 'Net VAT refundable' : 'Net VAT payable')}
      ${block('figure', amountIn(sheet, Math.abs(sheet.netDue)))}
      ${block('sub', `Output VAT ${amountIn(sheet, sheet.outputVat)} − deductible ${amountIn(sheet, sheet.deductibleVat)}`)}
    </div>
    <div class="card">
      ${block('label', 'Return form')}${block('figure', sheet.countryName)}${block('sub', sheet.authority)}
    </div>
  </section>`;
}

/**
 * Prints the lines in the order given, with no sorting, because `RETURN_CSS` sets the last one in
 * bold.
 */
function boxesOf(sheet: VatReturnWorksheet): Html {
  const rows = sheet.lines.map(
    ({ box, label, amount }) => html`<tr><td>${box}</td><td>${label}</td>${numCell(amountIn(sheet, amount))}</tr>`,
  );
  return section(
    'Return boxes',
    null,
    table({ className: 'return-boxes', heads: ['Box', 'Line'], figures: ['Amount'], rows }),
  );
}

function ratesOf(sheet: VatReturnWorksheet): Html {
  const rates = sheet.outputByRate.map(
    ({ rate, taxable, vat }) =>
      html`<tr><td>${rate}%</td>${numCell(amountIn(sheet, taxable))}${numCell(amountIn(sheet, vat))}</tr>`,
  );
  // This VAT has no rate, so its words span the rate and net columns and the amount falls under
  // VAT. The row is added before the test for an empty table; otherwise a period with only
  // self-assessed VAT would claim to have no output VAT.
  if (sheet.selfAssessed !== 0) {
    const owed = numCell(amountIn(sheet, sheet.selfAssessed));
    rates.push(html`<tr><td colspan="2">Self-assessed under reverse charge</td>${owed}</tr>`);
  }
  const rows = rates.length > 0 ? rates : wideRow('empty', 3, 'No output VAT in the period.');
  return section('Output VAT by rate', null, [
    table({ heads: ['Rate'], figures: ['Net', 'VAT'], rows }),
    block('note', sheet.note),
  ]);
}

/**
 * The masthead, the cover and the verification page are rendered with or without a worksheet. Only
 * the middle changes: three sections, or one with the notice that there is no data.
 */
export async function buildVatReturnPdfHtml(
  request: StatementRequest,
  meta: StatementMeta,
  data: StatementData,
  verify: VerifyLink,
): Promise<string> {
  // Comes from the statement data, whereas the tax pack comes with the request.
  const sheet = data.vatReturn;
  return renderPage('Tolvik VAT return worksheet', RETURN_CSS, [
    renderVatMasthead(meta, data.logoB64),
    renderVatCoverBand(request, meta, data),
    sheet ? [headOf(sheet), boxesOf(sheet), ratesOf(sheet)] : section('VAT return', NO_VAT_DATA),
    await renderVatVerificationPage(meta, request, data, verify),
  ]);
}
