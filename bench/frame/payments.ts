import type { BankTransaction } from '#shared/bank-records';
import { addDays } from '#shared/days';
import { bankTransaction } from '#testing/fixtures/bank-records';

const TRADES = ['Marine', 'Fuel', 'Provisions', 'Shipyard', 'Agency'];

/** Makes payments to some 2,000 firms, 50 a day. The fewer `amounts` there are, the more payments share one. */
export function paymentsOf(amounts: number): (index: number) => BankTransaction {
  return (index) =>
    bankTransaction({
      id: index + 1,
      date: addDays('2021-01-01', Math.floor(index / 50)),
      amount: -(500 + ((index * 7919) % amounts)) / 100,
      partnerName: `Firm${index % 397} ${TRADES[index % TRADES.length]} Ltd`,
      narrative: `Invoice ${index}`,
    });
}
