/** Paying what the company owes: the bills in To Pay, of which the service keeps the state, and the crew's salaries. */
import { errorText } from '#shared/errors';
import type { PaymentDraft } from '#shared/payment-draft';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { NO_BANK, PAYING_ACCOUNT, reachBank } from './banks';
import type { Mac } from './mac';
import { type Action, NOTHING_AT_HAND } from './office';
import { insist, sendOn } from './paying';
import { nth } from './random';

export const payFromToPay: Action = async (office, mac, { bank, picks }) => {
  if (!(await reachBank(office, mac, bank))) return NO_BANK;
  const bill = nth(office.bills, picks[0]);
  if (!bill) return NOTHING_AT_HAND;
  const number = bill.body.money.invoice_number ?? '';
  office.model.bill(number).isOwed = true;
  const order = { method: 'bank', fromAccount: PAYING_ACCOUNT[bank], bankMc: mac.bankId(bank) } as const;
  const pay = (told?: string[]) => office.clock.run(mac.bridge.toPayPay(mac.mcId, bill.id, { ...order, told }));
  let answer = await pay();
  // Whoever reads that the supplier was paid for other things pays all the same.
  if (!answer.ok && 'told' in answer && answer.told && !answer.error.includes(number)) answer = await pay(answer.told);
  if (!answer.ok) return `${number}: ${answer.error}`;
  // Begun earlier, perhaps at the other bank.
  return answer.payment ? sendOn(office, mac, answer.payment) : `${number}: nothing to send`;
};

/** Pays a part of a bill from Banking, and then what To Pay says is left of it. To Pay must not order the whole. */
export const payInParts: Action = async (office, mac, { bank, picks, number: step }) => {
  if (!(await reachBank(office, mac, bank))) return NO_BANK;
  const bill = nth(office.bills, picks[0]);
  if (bill?.state !== 'approved') return NOTHING_AT_HAND;
  const { invoice_number: number, amount } = bill.body.money;
  const part = (draft: PaymentDraft, what: string): PaymentDraft => {
    const reference = `${what} ${step} of ${number}`;
    office.model.bill(reference).isPart = true;
    return { ...draft, fromAccount: PAYING_ACCOUNT[bank], reference };
  };
  const first = part({ ...FUEL_PAYMENT, amount: Number(amount) / 400 }, 'part');
  const paid = await insist(office, mac, first, null, 2);
  if (!office.model.bill(first.reference ?? '').wasPaid || bill.state !== 'approved') return paid;

  const order = { method: 'bank', fromAccount: PAYING_ACCOUNT[bank], bankMc: mac.bankId(bank) } as const;
  const answer = await office.clock.run(mac.bridge.toPayPay(mac.mcId, bill.id, order));
  if (answer.ok) throw new Error(`${number} was ordered whole after a part of it had been paid.`);
  if (!('rest' in answer) || !answer.rest) return `${paid}; ${answer.error}`;
  return `${paid}; ${await insist(office, mac, part(answer.rest, 'rest'), null, 2)}`;
};

/** The salaries that the page offers to pay. */
async function owedSalaries({ bridge, mcId }: Mac): Promise<number[]> {
  const runs = await bridge.payrollRunsList(mcId);
  return runs.flatMap(({ payslips }) => payslips.filter(({ status }) => status === 'issued').map(({ id }) => id));
}

export const paySalary: Action = async (office, mac, { bank, picks }) => {
  if (!(await reachBank(office, mac, bank))) return NO_BANK;
  const id = nth(await owedSalaries(mac), picks[0]);
  if (id === undefined) return NOTHING_AT_HAND;
  const owed = await office.clock.run(mac.bridge.payrollPayslipPayDraft(mac.mcId, id)).catch(errorText);
  if (typeof owed === 'string') return `payslip ${id}: ${owed}`;
  office.model.bill(owed.draft.reference ?? '').isOwed = true;
  return insist(office, mac, { ...owed.draft, fromAccount: PAYING_ACCOUNT[bank] }, null, 2);
};
