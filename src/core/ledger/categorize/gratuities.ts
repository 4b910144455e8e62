/** Gratuities that a charter's guests send to the company's account. The crew gets them from there, beside its pay. */
import { eachInSteps, inTurns, type Steps } from '#core/base/steps';
import { EXCHANGE_MARGIN } from '#core/documents/as-paid';
import { scopeSql } from '#core/store/companies';
import { fromSnapshot, sql, transaction } from '#core/store/db';
import { exchange } from '#core/store/exchange-rates';
import { addDays } from '#shared/days';
import { toCents } from '#shared/money';
import { compareText } from '#shared/text';
import { isOneOf } from '#shared/values';
import { DEFAULT_CURRENCY } from '../movements';
import { categoryOf, setCategory } from '../transactions';
import { broadcast } from './notice';
import { isGratuity } from './rules';

const PASSED_ON_WITHIN_DAYS = 60;
const ROWS_PER_STEP = 500;

interface Gratuity {
  bank: number;
  key: string;
  date: string;
  amount: number;
  currency: string;
  words: string;
}

/** The oldest first. */
function* gratuitiesWhere(mcId: number, condition: string): Steps<Gratuity[]> {
  const scope = scopeSql(mcId);
  const lines = sql<Gratuity>(`
    SELECT managed_client_id AS bank, transfer_id AS key, date, abs(amount) AS amount,
      coalesce(nullif(currency, ''), '${DEFAULT_CURRENCY}') AS currency,
      iif(json_valid(data) AND data ->> 'cardLast4' ISNULL, concat_ws(' ', data ->> 'narrative', data ->> 'reference'), '') AS words
    FROM bank_transactions WHERE ${scope.sql} AND ${condition}
  `).iterate(...scope.args);
  const gratuities: Gratuity[] = [];
  yield* eachInSteps(lines, ROWS_PER_STEP, (line) => {
    if (isGratuity(line.words)) gratuities.push(line);
  });
  return gratuities.sort((one, other) => compareText(one.date, other.date) || compareText(one.key, other.key));
}

function* passedOnToCrew(mcId: number): Steps<Gratuity[]> {
  // What went before in this turn has taken long enough.
  yield;
  // The model makes nothing of a guest's name.
  const fromGuests = yield* gratuitiesWhere(mcId, `direction = 'in' AND category IN ('Charter & revenue', 'Other')`);
  if (fromGuests.length === 0) return [];
  const received = fromGuests.map((line) => ({ ...line, left: toCents(line.amount) }));
  const toCrew = `direction = 'out' AND category IN ('Payroll & crew', 'Other', 'Charter & revenue')`;
  return (yield* gratuitiesWhere(mcId, toCrew)).filter(({ date, amount, currency }) => {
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
}

/** What was passed on was never the company's, and is no cost. What nobody had sent for it is the owner's own gift. */
export async function fileGratuities(mcId: number): Promise<number> {
  const passedOn = await inTurns(fromSnapshot(passedOnToCrew(mcId)));
  // A person may have filed one meanwhile.
  const guessed = passedOn.filter(
    ({ bank, key }) => bank === mcId && isOneOf(categoryOf(bank, key)?.source, ['ai', 'cache']),
  );
  if (guessed.length === 0) return 0;
  transaction(() => {
    for (const { key } of guessed) setCategory(mcId, key, 'Charter & revenue', 'structural');
  });
  broadcast(mcId);
  return guessed.length;
}
