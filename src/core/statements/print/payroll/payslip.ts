/** A payslip as payroll computed it. The page adds lines up, and never computes pay. */
import { sumBy } from '#shared/collections';
import { round2 } from '#shared/money';
import { ONE_OFF_DETAIL } from '#shared/payroll/pay-items';
import { periodLabel } from '#shared/payroll/periods';
import type { LineSide, PayslipLine } from '#shared/payroll/records';
import { MINUS } from '#shared/written-money';
import { issueDate } from '../../fingerprint';
import type { PrintedPayslip, StatementData, StatementMeta, StatementRequest, VerifyLink } from '../../records';
import { DASH, issuerName, signed } from '../../vocabulary';
import { renderOfficialDoc } from '../frame';
import { block, type Content, type Html, html } from '../html';
import { moneyOut, numCell, table } from '../tables';
import { section, unsigned } from '../vocabulary';
import { amountDue, employerOf, hero, ibanLine, sideTotal, totalRow } from './blocks';

const COLUMNS = 4;

/** How a line counts towards the taxable base. */
function taxableShare({ code, side, detail, amount }: PayslipLine): number {
  switch (side) {
    case 'earning':
      return code === 'ALLOW_NT' || detail === ONE_OFF_DETAIL.notTaxable ? 0 : amount;
    case 'employee':
      return code === 'INCOME_TAX' || code === 'CONTRACT_DED' || detail === ONE_OFF_DETAIL.deduction ? 0 : -amount;
    case 'allowance':
      return -amount;
    default:
      return 0;
  }
}

/** The taxable base after allowances. */
function fromCentsSafe({ lines }: PrintedPayslip): number {
  return Math.max(0, round2(sumBy(lines, taxableShare)));
}

function rateOf({ ratePct, detail }: PayslipLine): string {
  if (ratePct !== null) return `${ratePct}%`;
  return detail?.includes('@') ? 'bands' : DASH;
}

function lineRow(line: PayslipLine): Html {
  return html`<tr>
    <td>${line.label}${block('sub', line.ref)}${block('sub', line.detail)}</td>
    ${numCell(line.base === null ? DASH : unsigned(line.base), 'dim')}
    ${numCell(rateOf(line), 'dim')}
    ${numCell([line.side === 'employee' && MINUS, unsigned(line.amount)])}
  </tr>`;
}

/** Null when the payslip has no line on that side. */
function sideTable(payslip: PrintedPayslip, side: LineSide, head: string, total: Html, figures = ['Base', 'Rate']) {
  const rows = payslip.lines.filter((line) => line.side === side).map(lineRow);
  if (rows.length === 0) return null;
  return table({ className: 'pay lines', heads: [head], figures: [...figures, payslip.currency], rows: [rows, total] });
}

function methodNote({ rulePack, ruleVersion, daysWorked, daysInPeriod, verifiedBy, verifiedAt }: PrintedPayslip) {
  const proRated = daysWorked < daysInPeriod && ' (pro-rated by calendar days)';
  const verifiedOn = verifiedAt ? ` on ${verifiedAt.slice(0, 10)}` : '';
  const verified = verifiedBy && ` Statutory rates verified by ${verifiedBy}${verifiedOn}.`;
  return block(
    'note',
    html`<b>How this was computed.</b> Rule pack <span class="mono">${rulePack} ${ruleVersion}</span>, ${daysWorked} of ${daysInPeriod} days${proRated}. Every line shows its base and rate; amounts are rounded half-up to the cent per line.${verified}`,
  );
}

function body(payslip: PrintedPayslip): Content {
  const { lines, currency, net } = payslip;
  const earned = sideTotal(lines, 'earning');
  const withheld = sideTotal(lines, 'employee');
  // What is paid on top without tax is no part of the gross, which stands above.
  const earnedWords = round2(earned) === payslip.gross ? 'Gross pay' : 'Total earnings';
  const cost = earned + sideTotal(lines, 'employer');
  return [
    hero('Net pay', net, currency, {
      Gross: unsigned(payslip.gross),
      Deductions: moneyOut(withheld),
      'Employer cost': unsigned(payslip.employerCost),
    }),
    sideTable(payslip, 'earning', 'Earnings', totalRow(earnedWords, COLUMNS, unsigned(earned))),
    sideTable(
      payslip,
      'allowance',
      'Tax-free allowances (reduce the taxable base — not deducted from pay)',
      totalRow('Taxable base after allowances', COLUMNS, unsigned(fromCentsSafe(payslip)), 'subtotal'),
      ['Taxable before', ''],
    ),
    sideTable(
      payslip,
      'employee',
      'Employee deductions',
      totalRow('Total deductions', COLUMNS, MINUS + unsigned(withheld)),
    ) ?? block('note', 'No statutory or contractual deductions apply under this scheme.'),
    amountDue('Net pay', net, currency),
    sideTable(
      payslip,
      'employer',
      'Employer contributions (not deducted from pay)',
      totalRow('Total employer cost (gross + contributions)', COLUMNS, unsigned(cost)),
    ),
    methodNote(payslip),
    block(
      'note',
      payslip.notes.map((note) => html`<div>${note}</div>`),
    ),
  ];
}

export async function buildPayslipPdfHtml(
  request: StatementRequest,
  meta: StatementMeta,
  data: StatementData,
  verify: VerifyLink,
): Promise<string> {
  const { payslip } = request;
  if (!payslip) throw new Error('payslip export requires req.payslip');
  const { employeeName, gross, net, currency } = payslip;
  const employer = employerOf(payslip.employerName, request);
  const month = periodLabel(payslip.period);
  return renderOfficialDoc(meta, data, verify, {
    eyebrow: 'Payslip',
    title: 'Payslip',
    htmlTitle: 'Tolvik payslip',
    holderLabel: 'Employee',
    holderHtml: [
      block('party-name', employeeName),
      block('party-line', payslip.role),
      block('party-line', payslip.employeeAddress),
      ibanLine(payslip.employeeIban),
    ],
    detailsLabel: 'Payslip details',
    coverRows: [
      ['Employer', employer],
      ['Pay period', month],
      ['Days in period', `${payslip.daysWorked} of ${payslip.daysInPeriod}`],
      ['Issued', issueDate(meta.issuedAt)],
      ['Rule pack', `${payslip.rulePack} · ${payslip.ruleVersion}`],
    ],
    body: section(`Payslip · ${month}`, null, body(payslip)),
    verifyLead: `Official payslip issued on behalf of ${employer}`,
    verifyParas: [
      `This payslip was issued on ${meta.issuedAt} from ${issuerName(meta.issuer)}’s system of record for ${employer}. It records the pay of ${employeeName} for ${month} — gross ${unsigned(gross)} ${currency}, net ${signed(net)} ${currency} — computed deterministically from the stated rule pack; every figure can be reproduced from the bases and rates printed above.`,
    ],
    sealedWhat: 'employee, period, rule pack, gross, net and employer cost',
    fingerprintLabel: 'Payslip fingerprint',
    refLabel: 'Payslip no.',
  });
}
