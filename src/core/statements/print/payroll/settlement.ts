/** What the employer owes a payroll company for one month. The totals are the settlement's own, not sums of the rows. */
import { round2 } from '#shared/money';
import { periodLabel } from '#shared/payroll/periods';
import type { SettlementLine } from '#shared/payroll/records';
import { plural } from '#shared/text';
import { issueDate } from '../../fingerprint';
import type { PrintedSettlement, StatementData, StatementMeta, StatementRequest, VerifyLink } from '../../records';
import { DASH, issuerName, signed } from '../../vocabulary';
import { renderOfficialDoc } from '../frame';
import { block, type Content, type Html, html } from '../html';
import { moneyOut, numCell, table } from '../tables';
import { partyKv, section, unsigned } from '../vocabulary';
import { amountDue, employerOf, hero, ibanLine, sideTotal, totalRow } from './blocks';

/**
 * This text is the same whatever the settlement holds, so it speaks of provider fees even when no
 * fee table is printed. Its "references above" are the refs under the employee names, so it has to
 * stay below the payslip table.
 */
const NOTE =
  'Each employee’s employer cost is the gross pay plus employer-side statutory items from that employee’s signed payslip (references above). Employee-side withholdings are retained by the payroll company for onward payment to the authorities. Provider fees are per the provider’s tariff. Reconcile this statement against the provider’s invoice for the period; any difference is a data gap to resolve before payment.';

/**
 * Builds the six cells of one payslip, in the order of the heads that body gives the table: the
 * employee, then five figures. Gross, net and employer cost are printed as received. The two
 * columns between them are summed from the payslip's lines by side, and nothing here checks that
 * the figures agree.
 */
function payslipRow({
  employeeName,
  ref,
  gross,
  net,
  employerCost,
  lines,
}: PrintedSettlement['payslips'][number]): Html {
  // Kept in a variable because a zero sum prints as a dash, not as an amount.
  const onTop = sideTotal(lines, 'employer');
  return html`<tr>
    <td>${employeeName}${block('sub mono', ref)}</td>
    ${numCell(unsigned(gross))}
    ${numCell(moneyOut(sideTotal(lines, 'employee')))}
    ${numCell(signed(net))}
    ${numCell(onTop ? unsigned(onTop) : DASH)}
    ${numCell(html`<b>${unsigned(employerCost)}</b>`)}
  </tr>`;
}

/**
 * Returns the pieces from top to bottom. The total is printed twice, in the hero and again after
 * the tables that explain it.
 */
function body({ provider, payslips, lines, currency, employees, payroll, fees, total }: PrintedSettlement): Content {
  // The number of figures also sets the span of the payroll total row: five figures and the
  // employee column make 6. A column added here needs a cell in payslipRow at the same place.
  const figures = ['Gross', 'Withheld', 'Net to employee', 'Employer items', `Employer cost ${currency}`];
  // Keeps the order in which the lines arrive. A line whose kind is not asked for below gets no
  // row.
  const rowsOf = (kind: SettlementLine['kind']) =>
    lines
      .filter((line) => line.kind === kind)
      .map(({ label, amount }) => html`<tr><td>${label}</td>${numCell(signed(amount))}</tr>`);
  // Built before the list so that their length can decide whether a table is printed at all; an
  // empty kind leaves false in its place, without a heading. The fee table closes with a total,
  // the recovery table does not.
  const [recoveryRows, feeRows] = [rowsOf('recovery'), rowsOf('fee')];
  return [
    hero(`Total due to ${provider.name}`, total, currency, {
      'Payroll (employer cost)': unsigned(payroll),
      'Provider fees': signed(fees),
      Employees: employees,
    }),
    table({
      className: 'pay',
      heads: ['Employee'],
      figures,
      rows: [payslips.map(payslipRow), totalRow('Payroll total', figures.length + 1, unsigned(payroll))],
    }),
    recoveryRows.length > 0 &&
      table({ className: 'pay', heads: ['Paid by the employer before'], figures: [currency], rows: recoveryRows }),
    feeRows.length > 0 &&
      table({
        className: 'pay',
        heads: ['Provider fees'],
        figures: [currency],
        rows: [feeRows, totalRow('Fees total', 2, signed(fees))],
      }),
    amountDue('Total due', total, currency),
    block('note', NOTE),
  ];
}

/**
 * Rejects when the request carries no settlement. The totals used in the closing sentence are the
 * ones body prints.
 */
export async function buildSettlementPdfHtml(
  request: StatementRequest,
  meta: StatementMeta,
  data: StatementData,
  verify: VerifyLink,
): Promise<string> {
  const { settlement } = request;
  if (!settlement) throw new Error('payroll_settlement export requires req.settlement');
  const { provider, employees, payroll, fees, total, currency } = settlement;
  // Worked out from the totals, not from the recovery lines: payroll 5,000 plus fees 200 with a
  // total of 4,900 gives 300. Rounding matters for the test below, since 0.1 + 0.2 − 0.3 leaves a
  // tiny positive rest in floating point.
  const recovered = round2(payroll + fees - total);
  // Starts with a space because it is joined directly to the currency in the closing sentence. At
  // zero or below it is empty and the sentence runs on unchanged.
  const less = recovered > 0 ? ` less ${unsigned(recovered)} ${currency} recovered from pay` : '';
  // Resolved once, so that the cover, the lead and the closing paragraph name the same employer.
  const employer = employerOf(settlement.employerName, request);
  const month = periodLabel(settlement.period);
  return renderOfficialDoc(meta, data, verify, {
    eyebrow: 'Payroll settlement',
    title: 'Payroll settlement',
    htmlTitle: 'Tolvik payroll settlement',
    holderLabel: 'Payroll company',
    holderHtml: [
      block('party-name', provider.name),
      block('party-line', provider.address),
      partyKv('VAT no.', provider.vatNumber),
      ibanLine(provider.iban, provider.bic),
    ],
    detailsLabel: 'Settlement details',
    coverRows: [
      ['Employer', employer],
      ['Pay period', month],
      ['Employees', employees],
      ['Issued', issueDate(meta.issuedAt)],
    ],
    body: section(`Payroll settlement · ${month}`, null, body(settlement)),
    verifyLead: `Consolidated payroll settlement issued on behalf of ${employer}`,
    verifyParas: [
      `This statement was issued on ${meta.issuedAt} from ${issuerName(meta.issuer)}’s system of record for ${employer}. It consolidates the ${plural(employees, 'payslip')} for ${month} into one amount due to ${provider.name} — payroll ${unsigned(payroll)} ${currency} plus fees ${signed(fees)} ${currency}${less} — each figure traceable to a signed payslip.`,
    ],
    sealedWhat: 'payroll company, period, headcount, payroll total, fees and the total due',
    fingerprintLabel: 'Settlement fingerprint',
    refLabel: 'Settlement no.',
  });
}
