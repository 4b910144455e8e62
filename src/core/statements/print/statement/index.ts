/** The printed bank, company or cash book statement. */
import { monthOf } from '#shared/days';
import { joinPresent, plural, pluralWord } from '#shared/text';
import { shortMonthText } from '#shared/written-days';
import type { StatementData, StatementMeta, StatementRequest, StatementRow, VerifyLink } from '../../records';
import { isCompany } from '../../vocabulary';
import { renderCategoryCharts } from '../categories';
import { block, type Content } from '../html';
import { footerTemplate, renderMasthead, renderPage } from '../page';
import { groupPnl, renderPnlTables } from '../pnl';
import { renderAccountsHeld, renderFundingInstructions } from '../sections/accounts';
import { renderBankTotals } from '../sections/banks';
import { CASH_CSS, renderCashBook } from '../sections/cash-book';
import { renderCoverBand } from '../sections/cover';
import { renderSummaryOfAccounts } from '../sections/wallets';
import { A4_CSS } from '../styles';
import { renderVatByMonth } from '../vat-sections';
import { CASH_VAT_NOTE, quarterKey, quarterLabel, sectionWrap } from '../vocabulary';
import { renderVerificationPage } from './certification';
import { renderLedger } from './ledger';
import { buildRegister, hostedDocs, type Register, renderRegister } from './register';
import { STATEMENT_CSS } from './styles';

/** How well the rows are documented: a line for the cover and a sentence for the closing page. */
function documentationWords(rows: readonly StatementRow[]): { line: string; sentence: string } {
  const documented = rows.filter((row) => row.compliance === 'complete').length;
  // Counts the part of `documented` that has at least one linked document. With 10 complete rows
  // of which 8 have links, the sentence reads "10 are supported by source documents, 8 of them
  // with documents reproduced in the Document register"; when both counts agree, the middle clause
  // drops out and the rest still joins up.
  const listed = rows.filter((row) => row.compliance === 'complete' && hostedDocs(row).length > 0).length;
  // Exempt rows are counted apart from documented ones. Rows with any other compliance value
  // appear in neither figure, so the two need not add up to the number of transactions.
  const exempt = rows.filter((row) => row.compliance === 'exempt_own_funds' || row.compliance === 'exempt_fee').length;
  const supported = `${documented} ${pluralWord(documented, 'is', 'are')} supported by source documents`;
  // A document is in the register once its upload has succeeded.
  const reproduced = listed < documented ? `, ${listed} of them with documents` : '';
  const exemption =
    exempt > 0
      ? `, and ${exempt} ${pluralWord(exempt, 'is an', 'are')} internal, owner-funded or bank-fee ${pluralWord(exempt, 'movement')} exempt from third-party documentation`
      : '';
  // The cover line names just the counts above zero. The sentence is always built, and
  // `buildPdfHtml` decides whether to print it.
  return {
    line: joinPresent([
      documented > 0 && `${plural(documented, 'transaction')} documented`,
      exempt > 0 && `${exempt} exempt (own funds / fees)`,
    ]),
    sentence: `Of the transactions in this statement, ${supported}${reproduced} reproduced in the Document register${exemption}.`,
  };
}

function bankSections(
  rows: readonly StatementRow[],
  request: StatementRequest,
  data: StatementData,
  register: Register,
): Content {
  const company = isCompany(request);
  // The summaries come first and the ledger last. Both P&L tables group the same rows, once by
  // quarter and once by month, so they are two views of the same money. The per-bank totals appear
  // only for a company, which is also when the ledger names the bank on each row.
  return [
    company && renderBankTotals(rows, request),
    renderSummaryOfAccounts(rows, request),
    sectionWrap('Quarterly P&L', 'sum-grid', renderPnlTables(groupPnl(rows, quarterKey), quarterLabel)),
    renderVatByMonth(data.vat?.rows ?? []),
    sectionWrap('Monthly P&L', 'sum-grid', renderPnlTables(groupPnl(rows, monthOf), shortMonthText)),
    block('new-page', renderCategoryCharts(rows)),
    block('new-page', renderLedger(rows, register, company)),
  ];
}

/** The rows come newest first. */
export async function buildPdfHtml(
  rows: readonly StatementRow[],
  request: StatementRequest,
  meta: StatementMeta,
  data: StatementData,
  verify: VerifyLink,
): Promise<string> {
  const { cashBook } = request;
  // The register has to exist before the ledger is rendered, because the ledger prints its codes
  // and quotes its entry numbers. Numbers follow the order of `rows`, so both must be given the
  // same array.
  const register = await buildRegister(rows);
  const documentation = documentationWords(rows);
  // The sentence refers to the Document register, so it is withheld when that register has no
  // entries. The cover line does not mention the register and is passed on regardless.
  const docSentence = register.entries.size > 0 ? documentation.sentence : null;
  // A cash book replaces the whole run of bank sections, so its statement has no P&L, charts,
  // ledger or bank totals. It keeps the VAT by month, with a note of its own.
  const money = cashBook
    ? [renderCashBook(cashBook, request, meta), block('keep', renderVatByMonth(data.vat?.rows ?? [], CASH_VAT_NOTE))]
    : bankSections(rows, request, data, register);

  // The array gives the printed order. The cash book styles are added only when that section is
  // present, and an empty request title becomes undefined, as if none had been given.
  return renderPage('Tolvik statement', A4_CSS + STATEMENT_CSS + (cashBook ? CASH_CSS : ''), [
    renderMasthead(meta, data.logoB64, isCompany(request) ? 'Company statement' : request.title || undefined),
    renderCoverBand(request, meta, documentation.line),
    renderAccountsHeld(request),
    money,
    block('new-page', renderRegister(register)),
    renderFundingInstructions(request),
    await renderVerificationPage(meta, request, data, verify, docSentence),
  ]);
}

/**
 * The footer is a template separate from the page's HTML. Its title does not follow the kind of
 * statement by itself, so a caller printing a company or cash book statement has to pass one.
 */
export function pdfFooterTemplate(meta: StatementMeta, title = 'Official account statement'): string {
  return footerTemplate(meta, title);
}
