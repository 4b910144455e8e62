/** A year of random companies that pay everything once. Whoever is asked too often no longer reads the question. */
import { expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { sql } from '#core/store/db';
import { range } from '#shared/collections';
import { addDays, DAY_MS, utcDay } from '#shared/days';
import { round2 } from '#shared/money';
import { startOfflineCore } from '#testing/core';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { addLocalBank } from '#testing/fixtures/store';
import { Random } from '#testing/simulation/random';
import { recordIntent } from '../intents';
import { paidBefore } from '.';

const FIRST = Number(process.env.FIRST ?? 0);
const COMPANIES = Number(process.env.N ?? 3);
/**
 * A share of the payments made through the app: of 500, at most 34 may bring a question.
 */
const MOST_ASKED = 0.07;

/** How often each sends an invoice, over which sum and up to how much more, and its number where that is the customer's. */
const SUPPLIERS = [
  { name: 'Marina di Gozo', every: 30, from: 2202.72, more: 0 },
  { name: 'Satcom GmbH', every: 30, from: 524.06, more: 0, number: 'K-40017' },
  { name: 'Bunkers SL', every: 30, from: 340.5, more: 80, number: 'C-118820' },
  { name: 'Harbour Market', every: 7, from: 150.2, more: 2400 },
  { name: 'Kalkara Chandlery', every: 9, from: 13.66, more: 1400 },
  { name: 'Levant Rigging', every: 45, from: 700, more: 4000 },
];

test('hardly anybody is asked who pays each invoice once, also late, by hand or without matching it', async () => {
  const { clock } = await startOfflineCore();
  const [paid, asked]: [string[], string[]] = [[], []];
  for (const seed of range(COMPANIES).map((each) => FIRST + each)) {
    // Nothing is emptied between companies and the clock runs on, so the second one's year starts
    // 365 days after the first one's.
    const mcId = addLocalBank();
    const random = new Random(seed);
    const due = new Map<string, (() => void)[]>();
    for (const day of range(365)) {
      for (const [place, { name, every, from, more, number }] of SUPPLIERS.entries()) {
        // The place in the list staggers the suppliers: the fourth, at place 3, bills on days 3,
        // 10, 17 and so on. A place has to stay below its interval, or that supplier would never
        // bill.
        if (day % every !== place) continue;
        // Drawn in whole cents. Where more is 0, each invoice has the same sum, so sum and payee
        // alone can't tell one month from the next.
        const total = round2(from + random.below(100 * more + 1) / 100);
        const invoice = number ?? `${place}-${1000 + day}`;
        const document = addDocument(mcId, { vendor_name: name, invoice_number: invoice, total, issue_date: utcDay() });
        const payee = { beneficiaryName: name, beneficiaryIban: `MT${seed}${place}` };
        const draft = { ...FUEL_PAYMENT, ...payee, amount: total, reference: invoice, sourceInvoiceId: document };
        const isByHand = random.oneIn(5);
        const pay = () => {
          const key = `${seed}-${document}`;
          if (!isByHand) {
            // Asked before anything is recorded, as the payment would otherwise meet itself. Those
            // made by hand pass no question and don't count in the share.
            const question = paidBefore({ ...draft, mcId });
            paid.push(key);
            if (question) asked.push(`${utcDay()} ${name} ${invoice} ${total}: ${JSON.stringify(question)}`);
            const { id } = recordIntent(mcId, draft, key);
            sql("UPDATE outgoing_payments SET status = 'executed', bank_transfer_id = ? WHERE id = ?").run(key, id);
          }
          const narrative = isByHand ? random.of([invoice, 'thanks']) : invoice;
          const party = { partnerName: name, partnerAccount: payee.beneficiaryIban };
          addPayment(mcId, key, total, { date: utcDay(), narrative, ...party });
          // One in three of those made by hand stays unmatched, and its words may be a mere
          // “thanks”. Later invoices of that supplier are then paid with such a line in the books.
          if (!isByHand || !random.oneIn(3)) linkDocument(document, key);
        };
        // At least two days ahead, so a day's list is complete before it is run. What falls due
        // after the last day is never paid and counts nowhere.
        const payday = addDays(utcDay(), 2 + random.below(25));
        due.set(payday, [...(due.get(payday) ?? []), pay]);
      }
      for (const pay of due.get(utcDay()) ?? []) pay();
      await clock.jump(DAY_MS);
    }
  }
  expect(asked.length, [`${asked.length} of ${paid.length}`, ...asked].join('\n')).toBeLessThan(
    paid.length * MOST_ASKED,
  );
}, 600_000);
