/*
 * Checks which transaction a phone receipt is linked to, or with which code it goes to a person.
 * Each row of the table is laid over one base payload, normalised, and planned against a small
 * ledger; code, transaction and strictness are then compared as one string. A last test covers the
 * step from log entry to event.
 */
import { expect, test } from 'vitest';
import type { BankTransaction } from '#shared/bank-records';
import type { JsonRecord } from '#shared/values';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { planReceiptLink } from './index';
import { LOG_FEED_BASE, normalizeReceiptPayload, receiptEventFromEntry } from './payload';

/**
 * No type is given, so this is a receipt dated 10 June. A payment may be dated from 9 June, one
 * day early, to 22 June, twelve days late; the rows with 8 and 23 June lie just outside.
 */
const PAYLOAD = {
  kind: 'varnholt.receipt',
  file: { url: 'https://files.example/1', sha256: 'a'.repeat(64) },
  total: 100,
  issue_date: '2026-06-10',
  supplier_name: 'Marina Ltd',
};
const MARINA = { partnerName: 'MARINA PORTOFINO' };

/** The transactions are known by their place in the list; "taken" is the id of one that has a document. */
test.each<[expected: string, receipt: JsonRecord, txns: Partial<BankTransaction>[]]>([
  ['ready 1 strict', {}, [{}, MARINA]],
  ['ready 0', {}, [{ amount: -100.01 }]],
  ['ready 1 strict', { supplier_name: 'Båtvarv' }, [{}, { partnerName: 'BAATVARV' }]],
  ['ready 1 strict', { supplier_name: 'Konzum plus d.o.o.' }, [{}, { partnerName: 'KONZUM P-1234 SPLIT' }]],
  ['ready 0 strict', {}, [MARINA, { ...MARINA, date: '2026-06-15' }]],
  ['ambiguous', {}, [MARINA, { ...MARINA, date: '2026-06-14' }]],
  ['ready 0 strict', { transfer_hint: '0' }, [{}, MARINA]],
  ['already-documented', { transfer_hint: 'taken' }, [{ id: 'taken' }, MARINA]],
  ['already-documented', {}, [{ ...MARINA, id: 'taken' }, {}]],
  ['ready 1', { paid: { card_last4: '•••• 4417' } }, [{ ...MARINA, cardLast4: '9000' }, {}]],
  ['no-match', {}, [{ ...MARINA, date: '2026-06-23' }]],
  ['no-match', {}, [{ ...MARINA, date: '2026-06-08' }]],
  ['paid-with-cash', { paid: { method: 'Barzahlung' } }, [MARINA]],
  ['credit-note', { document_type: 'credit_note' }, [MARINA]],
])('%s: %j among %j', (expected, fields, txns) => {
  const receipt = normalizeReceiptPayload({ ...PAYLOAD, ...fields });
  if ('error' in receipt) throw new Error(receipt.error);
  // The index comes first, so that a row's own id, such as 'taken', replaces it.
  const ledger = txns.map((txn, id) => bankTransaction({ id, ...txn }));
  const { code, transferId, strict } = planReceiptLink(receipt, ledger, new Set(['taken']));
  // join writes null as empty text, so a result without a transaction trims down to its code.
  expect([code, transferId, strict ? 'strict' : ''].join(' ').trim()).toBe(expected);
});

test('a log entry is a receipt only when its body and its object name the same one', () => {
  const entry = { type: 'rec.expense', op: 'upsert', object: 'qz:rec:abcdef12', seq: 57 };
  expect(receiptEventFromEntry({ ...entry, body: '{"receipt_id":"abcdef13"}' })).toBeNull();
  expect(receiptEventFromEntry({ ...entry, body: '{}' })).toMatchObject({
    seq: LOG_FEED_BASE + 57,
    payload: { external_ref: 'varnholt:abcdef12' },
  });
});
