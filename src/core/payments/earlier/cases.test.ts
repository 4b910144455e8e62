import { expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { sql } from '#core/store/db';
import { addDays, utcDay } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { addBank } from '#testing/ledger';
import { recordIntent } from '../intents';
import { paidBefore } from '.';

interface Paper {
  number: string | null;
  /** Days ago. */
  issued: number;
  type?: string;
  total?: number;
}

/** All are to one supplier, and over 1,000 euros unless given. */
interface Payment {
  words?: string;
  /** One object is one document, and a copy of it another. */
  paper?: Paper;
  amount?: number;
}

interface Earlier extends Payment {
  /** Days ago. */
  paid: number;
  /** By this app unless given. */
  by?: 'hand';
  isReady?: true;
  /** What it was matched to later. */
  matched?: Paper;
}

function paper(number: string | null, issued: number, more: Partial<Paper> = {}): Paper {
  return { number, issued, ...more };
}

const INVOICE = paper('RB-1001', 40);
const PROFORMA = paper('PF-9', 45, { type: 'proforma' });
const [MAY, JUNE, JULY] = [63, 33, 2].map((issued) => paper('POL-4711', issued));
const [FUEL_MAY, FUEL_JUNE, FUEL_JULY] = [63, 33, 2].map((issued) => paper('K-40017', issued, { total: 900 + issued }));

test.each<[expected: 'refused' | 'asked' | 'paid', name: string, earlier: Earlier[], now: Payment]>([
  [
    'refused',
    'what was begun without its paper',
    [{ paid: 1, words: 'Inv RB 1001', isReady: true }],
    { paper: INVOICE },
  ],
  ['refused', 'what was begun with its paper', [{ paid: 1, paper: INVOICE, isReady: true }], { words: 'Inv RB 1001' }],

  ['asked', 'an invoice again', [{ paid: 30, paper: INVOICE }], { paper: INVOICE }],
  [
    'asked',
    'its reminder, dearer by a fee',
    [{ paid: 30, paper: INVOICE }],
    { paper: paper('RB-1001', 2, { total: 1040 }) },
  ],
  [
    'asked',
    'a reminder that was read as “other”',
    [{ paid: 30, paper: INVOICE }],
    { paper: paper('RB-1001', 2, { type: 'other', total: 1040 }) },
  ],
  ['asked', 'a photograph without its number', [{ paid: 30, paper: INVOICE }], { paper: paper(null, 40) }],
  ['asked', 'the invoice of a pro forma, weeks later', [{ paid: 44, paper: PROFORMA }], { paper: paper('RB-1001', 2) }],
  [
    'asked',
    'one of several such invoices',
    [
      { paid: 60, paper: paper('PF-8', 61, { type: 'proforma' }) },
      { paid: 44, paper: PROFORMA },
    ],
    { paper: paper('RB-1001', 2) },
  ],
  ['asked', 'a pro forma that came after its invoice', [{ paid: 30, paper: INVOICE }], { paper: PROFORMA }],
  [
    'asked',
    'what was paid in other words since its invoice',
    [{ paid: 5, by: 'hand', words: 'thanks, 12.06.' }],
    { paper: paper('RB-1001', 8) },
  ],
  [
    'asked',
    'a refund that was begun before the weekend',
    [{ paid: 3, words: 'Charter refund', isReady: true }],
    { words: 'Mr Smith' },
  ],
  [
    'asked',
    'a refund that was paid by hand',
    [{ paid: 3, by: 'hand', words: 'Charter refund' }],
    { words: 'Mr Smith' },
  ],
  [
    'asked',
    'the second invoice of one transfer',
    [{ paid: 30, by: 'hand', words: 'RB-1001, RB-1002', amount: 2000, matched: paper('RB-1002', 40) }],
    { paper: INVOICE },
  ],
  [
    'asked',
    'what was matched to another invoice',
    [{ paid: 30, by: 'hand', words: 'RB-1001', matched: paper('RB-1002', 40) }],
    { paper: INVOICE },
  ],
  [
    'asked',
    'the whole after both halves',
    [
      { paid: 31, by: 'hand', words: 'RB-1001', amount: 500 },
      { paid: 30, by: 'hand', words: 'RB-1001', amount: 500 },
    ],
    { paper: INVOICE },
  ],
  [
    'asked',
    'a rent twice in a month',
    [
      { paid: 61, words: 'Berth 12' },
      { paid: 31, words: 'Berth 12' },
      { paid: 4, words: 'Berth 12' },
    ],
    { words: 'Berth 12' },
  ],

  [
    'paid',
    'a rent',
    [
      { paid: 61, words: 'Berth 12' },
      { paid: 31, by: 'hand', words: 'Berth 12' },
    ],
    { words: 'Berth 12' },
  ],
  [
    'paid',
    'a policy in instalments',
    [
      { paid: 61, paper: MAY },
      { paid: 31, by: 'hand', words: 'POL-4711', matched: JUNE },
    ],
    { paper: JULY },
  ],
  [
    'paid',
    'fuel under the customer’s number',
    [
      { paid: 61, paper: FUEL_MAY },
      { paid: 31, paper: FUEL_JUNE },
    ],
    { paper: FUEL_JULY },
  ],
  ['paid', 'another ticket', [{ paid: 0, by: 'hand', words: 'Ticket 4411' }], { words: 'Ticket 4412' }],
  ['paid', 'this week’s provisions', [{ paid: 7, paper: paper('HP-1', 9) }], { paper: paper('HP-2', 2) }],
  [
    'paid',
    'this week’s provisions, under the customer’s number',
    [{ paid: 7, by: 'hand', words: 'Customer 40017', matched: paper('HP-1', 9) }],
    { words: 'Customer 40017', paper: paper('HP-2', 2) },
  ],
  [
    'paid',
    'this week’s, after last week’s pro forma and invoice',
    [{ paid: 8, paper: paper('PF-1', 9, { type: 'proforma' }), matched: paper('HP-1', 8) }],
    { paper: paper('HP-2', 2) },
  ],
])('%s: %s', async (expected, _name, earlier, now) => {
  await startOfflineCore();
  const mcId = addBank();
  const day = (ago: number) => addDays(utcDay(), -ago);
  const documents = new Map<Paper, number>();
  const documentOf = (of: Paper | undefined) => {
    if (!of) return null;
    const { number: invoice_number, issued, type: document_type = 'invoice', total = 1000 } = of;
    const id =
      documents.get(of) ?? addDocument(mcId, { invoice_number, document_type, total, issue_date: day(issued) });
    documents.set(of, id);
    return id;
  };
  const draftOf = ({ paper: of, words = of?.number ?? 'Fuel', amount = of?.total ?? 1000 }: Payment) => {
    return { ...FUEL_PAYMENT, amount, reference: words, sourceInvoiceId: documentOf(of) };
  };
  for (const [index, payment] of earlier.entries()) {
    const draft = draftOf(payment);
    const key = `payment-${index}`;
    if (payment.by !== 'hand') {
      const { id } = recordIntent(mcId, draft, key);
      sql('UPDATE outgoing_payments SET created_at = ? WHERE id = ?').run(`${day(payment.paid)} 09:00:00`, id);
      if (payment.isReady) continue;
      sql("UPDATE outgoing_payments SET status = 'executed', bank_transfer_id = ? WHERE id = ?").run(key, id);
    }
    const { reference: narrative, beneficiaryIban: partnerAccount } = draft;
    addPayment(mcId, key, draft.amount, { date: day(payment.paid), narrative, partnerAccount });
    for (const id of [draft.sourceInvoiceId, documentOf(payment.matched)]) if (id) linkDocument(id, key);
  }
  const verdict = paidBefore({ ...draftOf(now), mcId });
  expect(verdict && ('refusal' in verdict ? 'refused' : 'asked')).toBe(expected === 'paid' ? null : expected);
});
