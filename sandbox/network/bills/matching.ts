/** A paid bill is tied to its bank line once a device has brought that line to the log. */
import { splitNetworkId } from '#shared/connection-uid';
import { daysBetween } from '#shared/days';
import { toCents } from '#shared/money';
import { type JsonRecord, numberOr, record, text } from '#shared/values';
import type { Desk } from './actions';
import type { Bill, Bills } from './bills';

/** How far from the day on which it was marked as paid a payment that nobody named may lie. */
const NEAR_DAYS = 5;

function isPaidBy({ body: { payment, money }, transferId }: Bill, line: JsonRecord): boolean {
  if (transferId) return splitNetworkId(text(line.transfer_id)).id === transferId;
  const { amount, currency, date } = record(line.data);
  const isSameMoney = currency === money.currency && -toCents(numberOr(amount, 0)) === Number(money.amount);
  return isSameMoney && Math.abs(daysBetween(text(date), text(payment?.paid_at).slice(0, 10))) <= NEAR_DAYS;
}

function awaitsLine({ state, body: { payment } }: Bill): boolean {
  return state === 'paid' && !payment?.txn && payment?.method !== 'cash';
}

/** Ties the bill to the first of these lines, by program id, that paid it and no other bill. */
function confirm(bills: Bills, bill: Bill, lines: Iterable<[string, JsonRecord]>): void {
  const taken = new Set(bills.of(bill.companyUid).map(({ body }) => body.payment?.txn));
  const [txn] = [...lines].find(([object, line]) => !taken.has(object) && isPaidBy(bill, line)) ?? [];
  if (!txn) return;
  bill.body.payment = { ...bill.body.payment, txn };
  bills.move(bill, 'confirmed', 'paid', null);
}

export function followBankLines({ network, bills }: Desk): void {
  bills.listeners.push((bill) => {
    if (awaitsLine(bill)) confirm(bills, bill, network.log.states(bill.companyUid, 'txn'));
  });
  network.log.listeners.push(({ entry, state, call }) => {
    if (entry.type !== 'txn') return;
    for (const bill of bills.of(call.company.uid).filter(awaitsLine)) confirm(bills, bill, [[entry.object, state]]);
  });
}
