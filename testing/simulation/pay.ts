/** The crew's pay: bonuses are added and corrected on several devices, and somebody approves the month. */

import { errorText } from '#shared/errors';
import type { PayItem, PayRun } from '#shared/payroll/records';
import { NEXT_YEAR } from './belongings';
import { change } from './change';
import { factsOf } from './facts';
import type { Mac } from './mac';
import { type Action, NOTHING_AT_HAND } from './office';
import { nth } from './random';

/** The months that are still open. A Mac that has missed the payslips of a closed one would approve that once more. */
async function openMonths({ bridge, mcId }: Mac): Promise<PayRun[]> {
  const runs = await bridge.payrollRunsList(mcId);
  return runs.filter(
    ({ status, period, payslips }) =>
      status === 'draft' &&
      period.startsWith(String(NEXT_YEAR)) &&
      payslips.every((each) => each.status === 'computed'),
  );
}

async function openItems(mac: Mac): Promise<PayItem[]> {
  const payslips = (await openMonths(mac)).flatMap((run) => run.payslips);
  const items = payslips.map(({ contractId, period }) => mac.bridge.payrollItemsList(mac.mcId, contractId, period));
  return (await Promise.all(items)).flat().sort((one, other) => one.label.localeCompare(other.label));
}

/** Each step gives an amount that no other thing has. */
function amountOf(step: number): number {
  return 70_000 + step;
}

export const addBonus: Action = async (office, mac, { number, picks }) => {
  const month = nth(await openMonths(mac), picks[0]);
  const payslip = nth(month?.payslips ?? [], picks[1]);
  if (!month || !payslip) return NOTHING_AT_HAND;
  const { contractId, period } = payslip;
  const [label, amount] = [`Bonus ${number}`, amountOf(number)];
  return change(office, mac, `pay item ${label} amount`, String(amount), () =>
    mac.bridge.payrollItemSave(mac.mcId, { contractId, period, kind: 'bonus', label, amount }),
  );
};

export const correctBonus: Action = async (office, mac, { number, picks }) => {
  const opened = nth(await openItems(mac), picks[0]);
  if (!opened) return NOTHING_AT_HAND;
  const correction = picks[1] % 2 ? { amount: amountOf(number) } : { notes: `as of step ${number}` };
  const [[field, value] = ['', '']] = Object.entries(correction);
  return change(office, mac, `pay item ${opened.label} ${field}`, String(value), () =>
    mac.bridge.payrollItemSave(mac.mcId, { ...opened, ...correction, opened }),
  );
};

/** What is approved are the figures that this device shows. Where a colleague's have just come in, it asks the person to look. */
export const approvePay: Action = async (office, mac, { picks }) => {
  const run = nth(await openMonths(mac), picks[0]);
  if (!run) return NOTHING_AT_HAND;
  const figures = factsOf(mac).get(`pay ${run.period}`) ?? '';
  const approve = () => office.clock.run(mac.bridge.payrollRunApprove(mac.mcId, run.id));
  return change(office, mac, `approved pay ${run.period}`, figures, approve).catch((error) => {
    if (errorText(error).includes('has changed since')) return 'it has changed';
    throw error;
  });
};
