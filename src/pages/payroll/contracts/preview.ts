/** The payslip that a contract would give, as it is typed. */
import { orRefusal } from '#pages/kit/answers';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { figure } from '#pages/kit/card';
import { type Content, el, fill } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { table } from '#pages/kit/table';
import { eyebrow, muted } from '#pages/kit/text';
import { localDay, monthOf } from '#shared/days';
import { periodLabel } from '#shared/payroll/periods';
import type { ContractInput, LineSide, Payslip, PayslipPreview } from '#shared/payroll/records';
import { fmt } from '../panel/model';
import { withDetail } from '../panel/parts';

const IDLE =
  'Enter the monthly amount and choose a rule pack — the payslip lines appear here and recompute as you edit.';
/**
 * Sides that are not listed get no sign, through the `??` fallback in the amount column. The sign
 * is only put before the formatted text; the amount itself is not negated.
 */
const SIGNS: Partial<Record<LineSide, string>> = { employee: '−', allowance: '(−) ' };

/**
 * Base and rate are tested against null and not for truth, so a rate of 0 shows as “0%” while an
 * absent one leaves its cell empty.
 */
function payslipTable(payslip: Payslip): Content {
  const { rulePack, ruleVersion, daysWorked, daysInPeriod, notes } = payslip;
  return [
    muted(`${rulePack} ${ruleVersion} · ${daysWorked}/${daysInPeriod} days`),
    table({
      label: 'Payslip lines',
      rows: payslip.lines,
      dense: true,
      rowAttributes: ({ side }) => ({ 'data-side': side }),
      columns: [
        { title: 'Line', grow: true, wrap: true, cell: ({ label, detail }) => withDetail(label, detail) },
        { title: 'Base', numeric: true, cell: ({ base }) => base !== null && fmt(base) },
        { title: 'Rate', numeric: true, cell: ({ ratePct }) => ratePct !== null && `${ratePct}%` },
        { title: payslip.currency, numeric: true, cell: ({ side, amount }) => `${SIGNS[side] ?? ''}${fmt(amount)}` },
      ],
    }),
    notes.length > 0 && muted(notes.join(' ')),
  ];
}

function answerView(answer: PayslipPreview): Content[] {
  // A refusal takes the place of the figures, so no numbers from earlier terms stay beside the
  // error.
  if (!answer.ok) return [banner({ tone: 'bad', text: answer.error })];
  const { net, gross, employerCost, currency } = answer.payslip;
  const figures = row(
    { gap: 6, wrap: true, align: 'end', class: 'pr-figures' },
    figure({ label: 'Net pay', value: fmt(net, currency), large: true }),
    figure({ label: 'Gross', value: fmt(gross) }),
    figure({ label: 'Employer cost', value: fmt(employerCost) }),
  );
  return [figures, payslipTable(answer.payslip)];
}

/** This month or, before the contract has begun, its first. */
function monthToShow({ startDate }: ContractInput): string {
  // The months are compared as text, which needs the year to come first. Seen in May, a contract
  // starting that August is previewed for August, and one that started in January for May.
  const [begins, now] = [monthOf(startDate ?? ''), monthOf(localDay())];
  const hasBegun = begins <= now;
  return hasBegun ? now : begins;
}

/** Only the answer to the latest `preview` is drawn. */
export function previewBox(mcId: number): HTMLElement & { preview(terms: ContractInput): Promise<void> } {
  const box = el('section', { class: 'k-stack pr-preview', 'aria-label': 'Payslip preview', tabindex: 0 });
  // `draw` reads this variable when it runs, so `preview` must set it first for the heading to
  // name the month of the content below.
  let period = monthOf(localDay());
  const draw = (...content: Content[]) => fill(box, eyebrow(`Payslip preview · ${periodLabel(period)}`), ...content);
  let newest = 0;

  async function preview(terms: ContractInput): Promise<void> {
    // With two calls under way, the first holds turn 1 while `newest` is 2, so its late answer is
    // dropped. The count rises before the idle check below, so clearing the amount also outdates a
    // request still under way.
    const turn = ++newest;
    period = monthToShow(terms);
    if ((terms.monthlyAmount ?? 0) <= 0 || !terms.rulePack) return draw(muted(IDLE));
    const answer = await orRefusal(bridge.payrollPreview(mcId, terms, period));
    if (turn === newest) draw(...answerView(answer));
  }

  draw(muted(IDLE));
  // The method is put on the element itself, so the caller can place the box in the page and call
  // `preview` on the same object.
  return Object.assign(box, { preview });
}
