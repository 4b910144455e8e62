/** What may be owed when a contract ends. These are only offered: a person confirms each as a pay item. */
import { sumBy } from '#shared/collections';
import { daysBetween } from '#shared/days';
import type { Contract, FinalPaySuggestion } from '#shared/payroll/records';
import { centsText, fromCents, payable } from '../computation/cents';
import { dailyRateCents } from '../computation/days';
import { getRulePack, type RulePack } from '../rules/packs';

/**
 * 365.25 ÷ 12, so that leap years are averaged in.
 */
const DAYS_IN_MEAN_MONTH = 30.4375;

/**
 * Opens with a full stop because it is appended to the basis sentence, for contracts agreed in
 * net.
 */
const OF_AGREED_NET =
  '. The rate is of the agreed net, and tax comes off this item: enter the gross that leaves this sum';

/**
 * The zero amounts are blanks for a person to fill in, not computed results.
 */
const TO_BE_ENTERED: readonly FinalPaySuggestion[] = [
  {
    kind: 'notice_pay',
    label: 'Pay in lieu of notice',
    amount: 0,
    taxable: true,
    basis: 'Per the contract’s notice clause — enter the agreed amount if notice is not worked',
  },
  {
    kind: 'severance',
    label: 'Severance / end-of-contract payment',
    amount: 0,
    taxable: true,
    basis:
      'Only if the contract or law provides one; taxability depends on the jurisdiction — confirm with the accountant',
  },
];

function leavePayout(
  contract: Contract,
  served: readonly Contract[],
  pack: RulePack,
  period: string,
): FinalPaySuggestion[] {
  // Each contract accrues at its own yearly entitlement. One without an end date counts as zero
  // months, and the floor at 0 keeps an end before the start from reducing the others.
  const accrued = served.flatMap(({ leaveDaysPerYear, startDate, endDate }) => {
    const months = Math.max(0, daysBetween(startDate, endDate ?? startDate) / DAYS_IN_MEAN_MONTH);
    return leaveDaysPerYear ? [{ perYear: leaveDaysPerYear, months }] : [];
  });
  // Rounds the sum, not each contract, to the nearest half day: 25 days a year over 7 months is
  // 14.58, doubled and rounded to 29, so 14.5 days.
  const days = Math.round((sumBy(accrued, ({ perYear, months }) => perYear * months) / 12) * 2) / 2;
  // Less than a quarter of a day has been rounded to 0 by now and offers no payout.
  if (!(days > 0)) return [];
  // All the days are paid at the ending contract's monthly amount, including those accrued under
  // earlier contracts.
  const rate = dailyRateCents(pack, contract.monthlyAmount, period);
  const terms = accrued.map(({ perYear, months }) => `${perYear} days/year × ${months.toFixed(1)} months served ÷ 12`);
  return [
    {
      kind: 'leave_payout',
      label: `Unused leave payout — ${days} days`,
      amount: fromCents(payable(Math.round(rate.cents * days), contract.currency)),
      taxable: true,
      basis: `${terms.join(' + ')} = ${days} days accrued (leave TAKEN is not tracked — reduce accordingly) × daily rate ${centsText(rate.cents)} (${rate.basis})${contract.basis === 'net' ? OF_AGREED_NET : ''}`,
    },
  ];
}

/** `served` are the contracts whose leave is due, with this one as the last. */
export function finalPaySuggestions(
  contract: Contract,
  served: readonly Contract[],
  period: string,
): FinalPaySuggestion[] {
  // Without an end date or a known pack nothing is offered, not even the blank items, which
  // otherwise follow even when no leave is due.
  const pack = getRulePack(contract.rulePack);
  if (!contract.endDate || !pack) return [];
  return [...leavePayout(contract, served, pack, period), ...TO_BE_ENTERED];
}
