/*
 * Checks how bank payments are sorted for VAT, first one at a time and then as a company's ledger.
 * The table calls classifyTxnVat on inputs built in memory, so it needs no store. The later tests
 * start an offline core, fill its tables and read the rows back through classifyCompanyTxns or the
 * bridge, which also shows which rows are left out. Each of those tests starts its own core before
 * it adds a bank, and adds its payments before it asks for answers.
 */
import { expect, test } from 'vitest';
import { atOnce } from '#core/base/steps';
import { recomputeCompliance } from '#core/documents/compliance';
import { setCategory } from '#core/ledger/transactions';
import { transaction } from '#core/store/db';
import { range } from '#shared/collections';
import { startOfflineCore } from '#testing/core';
import { addPayment } from '#testing/fixtures/documents';
import { addBank, insertRow } from '#testing/fixtures/store';
import { addReadInvoice } from '#testing/fixtures/vat';
import { classifyCompanyTxns, setTxnType } from '.';
import { classifyTxnVat } from './classify';
import type { TxnVatInput } from './record';

/**
 * Builds a plain outgoing payment of 100 EUR with no category, document or override, so that a
 * case names only what matters to it. The order of the spreads counts: txn comes after fields and
 * is merged, because a case that gives only a partnerName would otherwise lose its narrative.
 */
function read(narrative: string, fields: Partial<TxnVatInput>) {
  return classifyTxnVat({
    mcId: 1,
    transferId: 't',
    date: '2026-05-12',
    amount: 100,
    currency: 'EUR',
    direction: 'out',
    category: null,
    categorySource: null,
    compliance: null,
    documents: [],
    payroll: null,
    pair: null,
    counterpartyIsEmployee: false,
    override: null,
    ...fields,
    txn: { narrative, ...fields.txn },
  });
}

const IN = { direction: 'in' } as const;
const INVOICE = { type: 'invoice', issuedByCompany: false, issuedByGroup: null };
/**
 * An automatic exemption as a shareholder loan. The cases below show its limits: a linked invoice
 * outweighs it, and "Interest Q1" reads as interest, but "Loan interest" stays a loan.
 */
const LENDER = { compliance: { status: 'exempt_own_funds', rule: 'shareholder_loan', source: 'auto' } };
/**
 * The account is in lower case and has spaces, and must be recognised all the same. With an empty
 * narrative it is the only clue: money out reads as tax_payment, money in as vat_refund.
 */
const STATE_BUDGET = { txn: { partnerAccount: 'hr12 1001 0051 8630 0016 0' } };
/**
 * The category alone doesn't make a payment payroll. With a company's name, such as "Crewline
 * Ltd", it reads as a purchase, and with a person's name and a category set by hand as payroll.
 */
const crewPay = (partnerName: string) => ({ category: 'Payroll & crew', txn: { partnerName } });

// Each case holds the narrative, the fields that differ from the defaults, and the expected type,
// scope, confidence and source in one string. Many cases stand beside a near miss that guards
// against too wide a word match: "PLACE 05/2026 - Ana Marić" is pay, while "CAFE DE LA PLACE NICE"
// is a purchase. When a pattern is widened, add the ordinary phrase that it might catch as well.
test.each<[string, Partial<TxnVatInput>, string]>([
  ['', { direction: 'neutral' }, 'own_transfer outside certain structural'],
  ['', { direction: 'neutral', override: { type: 'sale', reason: null, by: null } }, 'sale supply certain override'],
  ['', { override: { type: 'intra_group', reason: null, by: null } }, 'intra_group outside certain override'],
  ['Debit interest', { txn: { feeName: 'Monthly' } }, 'interest exempt certain structural'],
  ['', { ...IN, documents: [{ ...INVOICE, type: 'credit_note' }] }, 'refund_received supply strong document'],
  ['', { documents: [{ ...INVOICE, issuedByCompany: true }] }, 'refund_paid review probable document'],
  ['', { ...IN, documents: [{ ...INVOICE, issuedByGroup: 'Boreas' }] }, 'intra_group outside strong document'],
  ['', { ...LENDER, documents: [INVOICE] }, 'purchase review probable document'],
  ['Interest Q1', LENDER, 'interest exempt strong own-funds-list'],
  ['Loan interest', LENDER, 'shareholder_loan outside certain own-funds-list'],
  ['Inter-company', {}, 'intra_group review probable words'],
  ['HM Revenue & Customs VAT', {}, 'vat_payment outside strong words'],
  ['VAT Q1 - Commissioner for Tax and Customs', {}, 'vat_payment outside strong words'],
  ['Customs clearance', {}, 'customs supply strong words'],
  ['Carina Split', {}, 'customs supply strong words'],
  ['Fuel M/Y Carina', {}, 'purchase supply probable fallback'],
  ['', STATE_BUDGET, 'tax_payment outside strong words'],
  ['TGSS COTIZACION 07/2026', {}, 'tax_payment outside strong words'],
  ['', { ...STATE_BUDGET, ...IN }, 'vat_refund outside probable words'],
  ['Lučka kapetanija Split', {}, 'public_fee outside probable words'],
  ['Director loan', IN, 'director_loan outside probable words'],
  ['Salary May - Ana Marić', {}, 'payroll outside probable words'],
  ['Salary May - Marina Marić', {}, 'payroll outside probable words'],
  ['Salary May', { txn: { partnerName: 'Posada d. o. o.' } }, 'purchase supply probable fallback'],
  ['PLACE 05/2026 - Ana Marić', {}, 'payroll outside probable words'],
  ['Gehaltszahlung Mai - Jens Meyer', {}, 'payroll outside probable words'],
  ['Place de port mai - Jean Martin', {}, 'purchase supply probable fallback'],
  ['CB CAFE DE LA PLACE 12/05', { txn: { partnerName: 'Cafe de la Place' } }, 'purchase supply probable fallback'],
  ['CAFE DE LA PLACE NICE', { txn: { merchant: 'Cafe de la Place' } }, 'purchase supply probable fallback'],
  ['', { txn: { merchant: 'PRET A MANGER' } }, 'purchase supply probable fallback'],
  ['Expense claim', {}, 'purchase supply probable words'],
  ['Povrat troškova', {}, 'purchase supply probable words'],
  ['Devolução de despesas', {}, 'purchase supply probable words'],
  ['Sinistro 118, acconto', IN, 'insurance_claim outside probable words'],
  ['Motore sinistro, usato', IN, 'unknown review probable fallback'],
  ['Invoice 114 less credit note 12', {}, 'purchase supply probable fallback'],
  ['Cancellation fee, 2 rooms', {}, 'purchase supply probable fallback'],
  ['Erstattung Auslagen', {}, 'purchase supply probable words'],
  ['Erstattung Charter 12', {}, 'refund_paid supply probable words'],
  ['Kautionsrückzahlung', {}, 'deposit outside probable words'],
  ['DEVOLUCAO CAUCAO', {}, 'deposit outside probable words'],
  ['Depositum retur', {}, 'deposit outside probable words'],
  ['Kaució visszautalás', {}, 'deposit outside probable words'],
  ['Visszatérő díj', {}, 'purchase supply probable fallback'],
  ['Vakuuden palautus', {}, 'deposit outside probable words'],
  ['Vakuutus 2026', {}, 'purchase supply probable fallback'],
  ['Užstato grąžinimas', {}, 'deposit outside probable words'],
  ['Devolución reserva', {}, 'refund_paid supply probable words'],
  ['Återbetalning', {}, 'refund_paid supply probable words'],
  ['Zwrot za rejs', {}, 'refund_paid supply probable words'],
  ['Zwrot kosztów', {}, 'purchase supply probable words'],
  ['Återbetalning av utlägg', {}, 'purchase supply probable words'],
  ['Grazing table', {}, 'purchase supply probable fallback'],
  ['Invoice no. 2026/14', IN, 'sale supply probable words'],
  ['', crewPay('Crewline Ltd'), 'purchase supply probable category'],
  ['', crewPay('Meremees OÜ'), 'purchase supply probable category'],
  ['', { ...crewPay('John Smith'), categorySource: 'manual' }, 'payroll outside strong category'],
  ['Gratuity July', { ...crewPay('Ana Babić'), category: 'Charter & revenue' }, 'payroll outside probable category'],
  ['', { category: 'Internal transfer' }, 'own_transfer review probable category'],
  ['', { ...IN, category: 'Fuel & bunkering' }, 'refund_received review probable category'],
  ['', IN, 'unknown review probable fallback'],
])('%j with %j reads %s', (narrative, fields, expected) => {
  const { type, scope, confidence, source } = read(narrative, fields);
  // One string compares the four answers together, so a right type reached from the wrong source
  // still fails.
  expect(`${type} ${scope} ${confidence} ${source}`).toBe(expected);
});

test('a company’s rows are read with their documents, pairs, employees and overrides', async () => {
  await startOfflineCore();
  const mcId = addBank('Aurora Yachting', { bank_kind: 'wise' });
  const date = '2026-05-12';
  for (const id of ['a', 'b', 'c', 'd']) addPayment(mcId, id, 100, { date });
  addPayment(mcId, 'e', 100, { date, partnerName: 'ANA  DURIC' });
  // Wise writes its transfer's id within another.
  addPayment(mcId, '1:TRANSFER-55', 100, { date, partnerName: 'Crew Pay Ltd' });
  const month = { managed_client_id: mcId, period: '2026-05' };
  const run_id = insertRow('payroll_runs', { ...month, status: 'approved' });
  // The total is in cents, so 10_000 equals the payment of 100. The transfer_id is the bare 55,
  // which has to be found within "1:TRANSFER-55" for the row to read as payroll_settlement.
  const settlement = { ...month, run_id, provider_id: 1, total_cents: 10_000, currency: 'EUR' };
  insertRow('payroll_settlements', { ...settlement, status: 'paid', payment_id: 1, transfer_id: '55' });
  // This payment falls after the period's last day, and the next one is still waiting. Neither may
  // appear in the answer.
  addPayment(mcId, 'later', 100, { date: '2026-07-01' });
  addPayment(mcId, 'waits', 100, { date, state: 'INCOMING_PAYMENT_WAITING' });
  insertRow('document_links', {
    managed_client_id: mcId,
    transfer_id: 'a',
    invoice_id: addReadInvoice(mcId),
    role: 'invoice',
  });
  insertRow('internal_transfers', { kind: 'inter-company', out_mc: mcId, out_transfer_id: 'b' });
  setTxnType(mcId, 'c', 'deposit', 'berth', 'Ana');
  // A type that this release doesn't know must not break the run or reach the answer: row d is
  // read as if nobody had set it, and comes out as a purchase.
  insertRow('vat_txn_overrides', { managed_client_id: mcId, transfer_id: 'd', type: 'of_a_later_release' });
  // The payment says "ANA  DURIC", in capitals, with two spaces and without the Đ and ć. It must
  // still match this employee, which gives payroll with strong confidence though no narrative
  // speaks of pay.
  insertRow('payroll_contracts', { managed_client_id: mcId, employee_name: 'Ana Đurić' });

  // An array in toMatchObject must also match in length, so these six entries prove that "later"
  // and "waits" are left out. The order matters too: 1:TRANSFER-55 was added after the others but
  // comes first, followed by a to e.
  expect(atOnce(classifyCompanyTxns(mcId, '2026-04-01', '2026-06-30'))).toMatchObject([
    { ref: '1:TRANSFER-55', type: 'payroll_settlement' },
    { ref: 'a', type: 'purchase', documented: true, signals: ['1 VAT document linked (invoice).'] },
    { type: 'intra_group' },
    { type: 'deposit', signals: ['Set by Ana: berth'] },
    { type: 'purchase' },
    { type: 'payroll', confidence: 'strong' },
  ]);
});

test('what the reader takes for the owner’s money may still be a client’s payment, or a loan', async () => {
  await startOfflineCore();
  const mcId = addBank('Aurora Yachting');
  // The minus sign makes it money received, where the payments of 100 in the test above went out.
  const received = (id: string, narrative: string) => addPayment(mcId, id, -100, { date: '2026-05-12', narrative });
  setCategory(mcId, received('a', 'Invoice no. 2026/14'), 'Owner funding', 'ai');
  setCategory(mcId, received('b', 'Halcyon'), 'Shareholder loan', 'ai');
  // Runs once both categories are set, so that the compliance status is worked out with them in
  // place before the rows are classified.
  recomputeCompliance(mcId);
  // The invoice number in the narrative outweighs the category "Owner funding", so the first row
  // is a sale. The second has no such words and stays a loan, but only as probable, where the
  // table's exemption made a loan certain.
  expect(atOnce(classifyCompanyTxns(mcId, '2026-04-01', '2026-06-30'))).toMatchObject([
    { type: 'sale', confidence: 'probable' },
    { type: 'shareholder_loan', confidence: 'probable' },
  ]);
});

test('a long ledger is labelled whole, without the rows of other days and other banks', async () => {
  const { bridge } = await startOfflineCore();
  const [mcId, otherBank] = [addBank(), addBank()];
  // Gives p0 to p2000, enough rows to show an answer that stops at a round limit such as 1000 or
  // 2000.
  const ids = range(2001).map((index) => `p${index}`);
  transaction(() => {
    for (const id of ids) {
      insertRow('bank_transactions', {
        managed_client_id: mcId,
        transfer_id: id,
        date: '2026-05-12',
        direction: 'out',
        data: '{}',
      });
    }
  });
  addPayment(mcId, 'later', 100, { date: '2026-07-01' });
  // It has a date within the period but belongs to another bank, so only the filter by company can
  // keep it out.
  addPayment(otherBank, 'elsewhere', 100, { date: '2026-05-12' });
  setTxnType(mcId, 'p999', 'deposit', null, 'Ana');
  addPayment(mcId, 'declined', 0, { date: '2026-05-12', direction: 'neutral' });

  const answers = await bridge.vatLineAnswers(mcId, '2026-04-01', '2026-06-30');
  // Both sides are sorted because the order of the keys isn't what is tested. Equality is exact,
  // so 2002 keys are expected: the 2001 payments and the declined one, which is labelled though no
  // money moved.
  expect(Object.keys(answers).sort()).toEqual([...ids, 'declined'].sort());
  expect(answers).toMatchObject({
    p0: { label: 'VAT · no document' },
    p999: { label: 'Outside VAT · deposit' },
    declined: { label: 'Outside VAT · no money moved' },
  });
});
