/** Gratuities that a charter's guests send to the company's account. The crew gets them from there, beside its pay. */
import { exchange } from '#core/budget/network/rates';
import { EXCHANGE_MARGIN } from '#core/documents/as-paid';
import { scopeSql } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { APA, GRATUITY, SALARY } from '#core/vat/bank-rows/words';
import { addDays } from '#shared/days';
import { toCents } from '#shared/money';
import { isOneOf } from '#shared/values';
import { setCategory } from '../transactions';
import { broadcast } from './notice';

const PASSED_ON_WITHIN_DAYS = 60;

interface Gratuity {
  bank: number;
  key: string;
  date: string;
  amount: number;
  currency: string;
  source: string | null;
  words: string;
}

function gratuitiesWhere(mcId: number, condition: string): Gratuity[] {
  const scope = scopeSql(mcId);
  const lines = sql<Gratuity>(`
    SELECT managed_client_id AS bank, transfer_id AS key, date, abs(amount) AS amount, currency, category_source AS source,
      iif(json_valid(data) AND data ->> 'cardLast4' ISNULL, concat_ws(' ', data ->> 'narrative', data ->> 'reference'), '') AS words
    FROM bank_transactions WHERE ${scope.sql} AND ${condition} ORDER BY date, transfer_id
  `).all(...scope.args);
  // Wages that are paid with it are a cost, and a payslip says how much. What came with an advance is settled with that.
  return lines.filter(({ words }) => GRATUITY.test(words) && !SALARY.test(words) && !APA.test(words));
}

/** What was passed on was never the company's, and is no cost. What nobody had sent for it is the owner's own gift. */
export function fileGratuities(mcId: number): number {
  // The model makes nothing of a guest's name.
  const fromGuests = `direction = 'in' AND category IN ('Charter & revenue', 'Other')`;
  const received = gratuitiesWhere(mcId, fromGuests).map((line) => ({ ...line, left: toCents(line.amount) }));
  if (received.length === 0) return 0;
  const toCrew = `direction = 'out' AND category IN ('Payroll & crew', 'Other', 'Charter & revenue')`;
  const passedOn = gratuitiesWhere(mcId, toCrew).filter(({ date, amount, currency }) => {
    const cents = toCents(amount);
    // Guests may send dollars where the crew is paid in euros.
    const worthIn = (other: string) => (other === currency ? cents : exchange(cents, currency, other, date));
    const isLeftOf = (line: (typeof received)[number]) => {
      const margin = line.currency === currency ? 0 : toCents(line.amount) * EXCHANGE_MARGIN;
      return (worthIn(line.currency) ?? Infinity) <= line.left + margin;
    };
    const before = received.filter((line) => line.date <= date && date <= addDays(line.date, PASSED_ON_WITHIN_DAYS));
    const from = before.find((line) => line.currency === currency && isLeftOf(line)) ?? before.find(isLeftOf);
    if (from) from.left -= worthIn(from.currency) ?? 0;
    return from !== undefined;
  });
  const guessed = passedOn.filter(({ bank, source }) => bank === mcId && isOneOf(source, ['ai', 'cache']));
  if (guessed.length === 0) return 0;
  transaction(() => {
    for (const { key } of guessed) setCategory(mcId, key, 'Charter & revenue', 'structural');
  });
  broadcast(mcId);
  return guessed.length;
}
