/*
 * Puts the printable VAT statement together as one HTML string. Masthead and cover come first,
 * then the figures, and the verification page closes it. Without VAT data a single sentence
 * replaces the figures, while the other parts are still printed.
 */
import type { StatementData, StatementMeta, StatementRequest, VerifyLink } from '../records';
import type { Content } from './html';
import { renderPage } from './page';
import { A4_CSS } from './styles';
import {
  renderVatByMonth,
  renderVatCountryTables,
  renderVatCoverBand,
  renderVatHeadline,
  renderVatMasthead,
  renderVatNotices,
  renderVatVerificationPage,
} from './vat-sections';
import { section } from './vocabulary';

export const NO_VAT_DATA = 'No VAT data is available for this period.';

function bodyOf({ vat }: StatementData): Content {
  if (!vat) return section('VAT', NO_VAT_DATA);
  // Positions may be absent, as the report's period part is optional. The cards then show zeros
  // for each currency found in the buckets.
  const { summary, rows, positions = [] } = vat;
  return [
    renderVatHeadline(summary, positions),
    renderVatCountryTables(summary, rows),
    renderVatByMonth(rows),
    renderVatNotices(summary, positions),
  ];
}

export async function buildVatPdfHtml(
  request: StatementRequest,
  meta: StatementMeta,
  data: StatementData,
  verify: VerifyLink,
): Promise<string> {
  return renderPage('Tolvik VAT statement', A4_CSS, [
    renderVatMasthead(meta, data.logoB64),
    renderVatCoverBand(request, meta, data),
    bodyOf(data),
    await renderVatVerificationPage(meta, request, data, verify),
  ]);
}
