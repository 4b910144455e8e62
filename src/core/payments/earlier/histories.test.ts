/**
 * Random suppliers, whose invoices are paid in parts, less credits, one after another and several at once. Nobody pays one twice
 * without a question.
 */
import { expect, test } from 'vitest';
import { sha256Hex } from '#core/base/hash';
import { linkDocument } from '#core/documents/links';
import { sql } from '#core/store/db';
import { range, sumBy } from '#shared/collections';
import { addDays, utcDay } from '#shared/days';
import { round2 } from '#shared/money';
import { startOfflineCore } from '#testing/core';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { addLocalBank } from '#testing/fixtures/store';
import { Random } from '#testing/simulation/random';
import { recordIntent } from '../intents';
import { paidBefore } from '.';

/**
 * Seeds run from FIRST to FIRST + N − 1. A failure prints its seed, as in “history 17”, which
 * FIRST=17 and N=1 play again alone.
 */
const FIRST = Number(process.env.FIRST ?? 0);
const HISTORIES = Number(process.env.N ?? 60);
/** No rest of one is another's credit. */
const [PARTS, CREDIT] = [[0.3, 0.4, 0.6], 0.15];
/**
 * Emptied before each history, since all of them share one company and number their invoices from
 * KX-100 again.
 */
const TABLES = ['document_links', 'parsed_invoices', 'bank_transactions', 'outgoing_payments'];

interface Invoice {
  document: number;
  number: string;
  total: number;
  owed: number;
}

test('whoever pays an invoice of which something was paid or credited is asked, and nobody without a reason', async () => {
  await startOfflineCore();
  const mcId = addLocalBank();
  for (const seed of range(HISTORIES).map((each) => FIRST + each)) {
    for (const table of TABLES) sql(`DELETE FROM ${table}`).run();
    const random = new Random(seed);
    const name = `${sha256Hex(`${seed}`).replaceAll(/\d/g, '')} Ltd`;
    const payee = { ...FUEL_PAYMENT, beneficiaryName: name, beneficiaryIban: `MT${seed}` };
    const invoices: Invoice[] = [];
    const story: string[] = [];
    /** Whether something was paid or credited that nothing ties to its invoice. */
    let isAnyLoose = false;
    // Eight steps of at most 6 days take up 48 of these 60, so the whole story lies before today.
    let day = addDays(utcDay(), -60);

    const transfer = ({ document, number }: Invoice, amount: number, isByApp: boolean) => {
      // Each step adds its line to the story only after its transfer, so the length differs at
      // each call. The recorded payment and the bank's line get the same key, which ties them
      // together.
      const key = `${seed}-${story.length}`;
      const words = isByApp || random.oneIn(3) ? number : 'On account';
      if (isByApp) {
        const { id } = recordIntent(mcId, { ...payee, amount, reference: words, sourceInvoiceId: document }, key);
        const end =
          "UPDATE outgoing_payments SET created_at = ?, status = 'executed', bank_transfer_id = ? WHERE id = ?";
        // The clock isn't moved in this test, so the day of the story has to be written over the
        // time of recording.
        sql(end).run(`${day} 09:00:00`, key, id);
      }
      addPayment(mcId, key, amount, { date: day, narrative: words, partnerName: name, partnerAccount: `MT${seed}` });
      // Drawn apart from the words: a transfer may name its invoice and still stay unmatched,
      // which counts as loose all the same.
      const isTied = isByApp || random.oneIn(3);
      if (isTied) linkDocument(document, key);
      else isAnyLoose = true;
      return `${amount} of ${number} is paid, “${words}”${isTied ? ', and matched' : ''}`;
    };
    const happen: Record<string, (invoice: Invoice) => string> = {
      part(invoice) {
        // Never more than is left: of 1000, a part of 600 leaves 400, and a second draw of 600 is
        // cut to 400 and closes the invoice.
        const amount = Math.min(invoice.owed, round2(invoice.total * random.of(PARTS)));
        invoice.owed = round2(invoice.owed - amount);
        return transfer(invoice, amount, false);
      },
      credit(invoice) {
        const amount = Math.min(invoice.owed, round2(invoice.total * CREDIT));
        invoice.owed = round2(invoice.owed - amount);
        const note = { document_type: 'credit_note', total: -amount, vendor_name: name, issue_date: day };
        sql('UPDATE parsed_invoices SET parsed_at = ? WHERE id = ?').run(`${day} 08:00:00`, addDocument(mcId, note));
        isAnyLoose = true;
        return `${amount} of ${invoice.number} is credited`;
      },
      rest(invoice) {
        // Read before it is set to 0, as the transfer needs the sum.
        const { owed } = invoice;
        invoice.owed = 0;
        return transfer(invoice, owed, true);
      },
      several(invoice) {
        // Of one that was paid in part, nobody could tell how much such a transfer has paid.
        const whole = invoices.filter(({ owed, total }) => owed === total);
        const paid = whole.length > 0 ? whole : [invoice];
        const amount = round2(sumBy(paid, ({ owed }) => owed));
        for (const each of paid) each.owed = 0;
        isAnyLoose = true;
        // The whole sum goes under the first invoice alone. With 1000 and 1180 open, 2180 is paid
        // in the name of the first, and the second has nothing that ties it to the transfer.
        return transfer(paid[0] ?? invoice, amount, false);
      },
    };

    for (const _ of range(8)) {
      day = addDays(day, 1 + random.below(6));
      const open = invoices.filter(({ owed }) => owed > 0);
      // The first step always issues an invoice, so there is one to draw from whenever something
      // is paid or credited.
      if (open.length === 0 || random.oneIn(3)) {
        const [number, total] = [`KX-${100 + invoices.length}`, random.of([1000, 1180, 2640.5])];
        const columns = { invoice_number: number, total, vendor_name: name, issue_date: day };
        invoices.push({ document: addDocument(mcId, columns), number, total, owed: total });
        story.push(`${day} ${number} of ${total}`);
      } else
        story.push(`${day} ${happen[random.of(['part', 'credit', 'rest', 'rest', 'several'])]?.(random.of(open))}`);
    }
    for (const { document, number, total, owed } of invoices) {
      const isAsked =
        paidBefore({ ...payee, mcId, amount: total, reference: number, sourceInvoiceId: document }) !== null;
      // Each invoice is put up again at its full total. With 600 of 1000 paid, 400 is owed and
      // silence fails. With all 1000 owed, a question passes only if something in this history is
      // loose, as that may be taken for any of its invoices.
      const isRight = isAsked ? owed < total || isAnyLoose : owed === total;
      expect(isRight, [`history ${seed}: ${number}, ${owed} owed, asked: ${isAsked}`, ...story].join('\n')).toBe(true);
    }
  }
}, 600_000);
