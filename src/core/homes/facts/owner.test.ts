/*
 * Checks how far each payment awaiting the owner would fill a line of a budget by lines, when its
 * cost may already be counted. It logs an approved order and two bills on one line, then asks for
 * four equal payments, each tied to a different kind of paper. The owner's home is read once at
 * the end, so the expected shares follow the order in which the payments were asked.
 */
import { expect, test } from 'vitest';
import { lineOf } from '#core/budget/store';
import { addDocument } from '#testing/fixtures/documents';
import { startWithLoggedOrders } from '#testing/fixtures/logged-orders';
import { orderBody } from '#testing/fixtures/order-rows';
import { insertRow } from '#testing/fixtures/store';

/**
 * Each hash stands both on a bill's invoice and on a stored document, which is how a payment leads
 * to its bill.
 */
const [BILLED, IN_REVIEW] = ['b'.repeat(64), 'c'.repeat(64)];
const FOOD = { description: 'Food', total: 1000, category: 'Provisions & supplies' };
const MONEY = { amount: '100000', currency: 'EUR', issue_date: '2026-06-15' };

test('a budget by lines counts a payment once, though its bill, order or payslip was approved before', async () => {
  const { bridge, mcId, logged, lines } = await startWithLoggedOrders();
  // The deck's line comes first, and bears the same name.
  const [food, deck] = [lines.O03, lines.O07].map((line) => lineOf(mcId, line)?.body);
  // Looking the line up by name would now find the deck's, so the test passes only if lines are
  // told apart by id.
  await logged('rec.budget_line', { [lines.O07]: { ...deck, name: food?.name, order: 0 } });
  const ask = (beneficiary_name: string, fields: Parameters<typeof addDocument>[1]) => {
    const parsed_json = JSON.stringify({ lineItems: [FOOD] });
    const source_invoice_id = addDocument(mcId, { issue_date: '2026-06-15', parsed_json, ...fields });
    const asked = { status: 'awaiting_owner', approval_request_json: '{}', idempotency_key: beneficiary_name };
    const paid = { amount: 1000, currency: 'EUR', beneficiary_name, source_invoice_id };
    insertRow('outgoing_payments', { managed_client_id: mcId, ...asked, ...paid });
  };
  const approvals = [{ at: '2026-06-10T08:00:00Z' }];
  // One unit at 100,000 cents makes 1000 EUR, the amount of the payment that should match it. The
  // supplier's name differs from the payee's by its "Ltd".
  const ordered = [{ line: lines.O03, qty_milli: 1000, price_minor: 100_000 }];
  await logged('prov.order', { 'qz:prov:food': orderBody(ordered, { approvals, supplier_name: 'ABC Foods Ltd' }) });
  const bill = (name: string, state: string, sha256: string) => {
    const money = { ...MONEY, invoice_number: name };
    return { state, money, docs: [{ role: 'invoice', sha256 }], payee: { name }, budget: { line: lines.O03 } };
  };
  await logged('bill', {
    'qz:bill:meat': bill('Butcher', 'approved', BILLED),
    'qz:bill:bread': bill('Baker', 'to_review', IN_REVIEW),
  });
  ask('ABC Foods', {});
  ask('Butcher', { file_hash: BILLED });
  ask('Baker', { file_hash: IN_REVIEW });
  // This payment has no bill or order; its invoice number is what marks the paper as wages.
  ask('Chef', { invoice_number: 'QZY-1-202606-1' });
  const { decide } = await bridge.roleHomeFacts('owner');
  // The order, the approved bill and the payslip add nothing to 0.2. Only the Baker's bill, still
  // in review, adds its 1000 EUR and lifts the share to 0.3.
  expect(Object.values(decide).map(({ budget }) => budget?.used)).toEqual([0.2, 0.2, 0.3, 0.2]);
});
