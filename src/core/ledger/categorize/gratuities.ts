/** Gratuities that a charter's guests send to the company's account. The crew gets them from there, beside its pay. */
import { exchange } from '#core/budget/network/rates';
import { EXCHANGE_MARGIN } from '#core/documents/as-paid';
import { scopeSql } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { APA, GRATUITY, SALARY } from '#core/vat/bank-rows/words';
import { addDays } from '#shared/days';
import { toCents } from '#shared/money';
import { isOneOf } from '#shared/values';
import { DEFAULT_CURRENCY } from '../movements';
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
    SELECT managed_client_id AS bank, transfer_id AS key, date, abs(amount) AS amount, category_source AS source,
      coalesce(nullif(currency, ''), '${DEFAULT_CURRENCY}') AS currency,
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
    const sources = received.flatMap((line) => {
      if (line.date > date || date > addDays(line.date, PASSED_ON_WITHIN_DAYS)) return [];
      // Guests may send dollars where the crew is paid in euros.
      const worth = exchange(toCents(amount), currency, line.currency, date);
      const margin = line.currency === currency ? 0 : toCents(line.amount) * EXCHANGE_MARGIN;
      return worth !== null && worth <= line.left + margin ? [{ line, worth }] : [];
    });
    const from = sources.find(({ line }) => line.currency === currency) ?? sources[0];
    if (from) from.line.left -= from.worth;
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
