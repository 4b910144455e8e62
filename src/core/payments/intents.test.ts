/*
 * Checks which problems a payment draft has, how a stored payment moves between its statuses, how
 * a document becomes a draft, and how payees are kept. Apart from the draft checks, each test
 * starts its own offline core before it adds rows. Statuses are set by calling the functions of
 * `intents` directly, and the outcome is mostly read through the bridge, as the app would see it.
 */
import { expect, test } from 'vitest';
import { sql } from '#core/store/db';
import type { PaymentDraft } from '#shared/payment-draft';
import { startOfflineCore } from '#testing/core';
import { addDocument } from '#testing/fixtures/documents';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { addBank, addLocalBank } from '#testing/fixtures/store';
import { addBeneficiary } from './beneficiaries';
import { validateDraft } from './drafts';
import { getOutgoing, markAwaitingBank, markExecuted, markInDoubt, recordIntent } from './intents';

/**
 * The base of the two schedule cases below: an end on the start day is accepted, and one a day
 * earlier is refused.
 */
const MONTHLY = { type: 'standing_order', scheduleFrequency: 'monthly', scheduleStart: '2026-07-01' } as const;

// Each case lays a few fields over a fixture that the empty first case shows to be valid, so the
// problems come from those fields alone. An infinite amount is refused although it exceeds zero.
// The IBAN with spaces is refused too, while the payee test below saves the same one and gets it
// back without them.
test.each<[Partial<PaymentDraft>, string[]]>([
  [{}, []],
  [
    { amount: Number.POSITIVE_INFINITY, currency: 'eur', fromAccount: '' },
    ['Amount must be greater than zero.', 'A valid 3-letter currency is required.', 'Choose an account to pay from.'],
  ],
  [{ beneficiaryIban: 'DE89 3704 0044 0532 0130 00' }, ['A valid beneficiary IBAN is required.']],
  [{ type: 'swift' }, ['A BIC / SWIFT code is required for an international payment.']],
  [
    { type: 'internal', toAccount: FUEL_PAYMENT.fromAccount },
    ['The recipient account must differ from the sending account.'],
  ],
  [{ type: 'card_topup' }, ['Choose the card to top up.']],
  [
    { type: 'fx', sellCurrency: 'EUR', buyCurrency: 'EUR' },
    ['Choose the account to convert into.', 'A conversion needs two different currencies.'],
  ],
  [{ ...MONTHLY, scheduleEnd: '2026-07-01' }, []],
  [{ ...MONTHLY, scheduleEnd: '2026-06-30' }, ['The end date is before the start date.']],
])('the problems of a draft with %j', (fields, problems) => {
  // The whole list is compared, so an extra problem or another order fails the test.
  expect(validateDraft({ ...FUEL_PAYMENT, ...fields })).toEqual(problems);
});

test('a key is recorded once, and an executed payment stays executed', async () => {
  const { bridge } = await startOfflineCore();
  const mcId = addBank();
  const first = recordIntent(mcId, FUEL_PAYMENT, 'key');
  // The second draft has another amount, yet the answer equals the first payment: a known key
  // never overwrites what is stored.
  expect(recordIntent(mcId, { ...FUEL_PAYMENT, amount: 9 }, 'key')).toEqual(first);

  // The calls that follow arrive too late. `markAwaitingBank` and `markInDoubt` change only rows
  // in the statuses they name, and `executed` is not among them, so neither the status nor the
  // error "late" is written.
  markExecuted(first.id, '77');
  markAwaitingBank(first.id, 'draft-1', 'CREATED');
  markInDoubt(first.id, 'late');
  expect(await bridge.paymentCancel(mcId, first.id)).toMatchObject([{ status: 'executed', error: null }]);
  expect(await bridge.paymentRefreshAtBank(first.id)).toEqual({ ok: true, status: 'executed', detail: null });
});

test('a payment is cancelled only by its company, and only once its bank has called it off', async () => {
  const { bridge } = await startOfflineCore();
  const [ours, theirs] = [addBank(), addLocalBank('Other')];
  const { id } = recordIntent(ours, FUEL_PAYMENT, 'key');
  // This must leave the payment alone. Had it been cancelled, `markAwaitingBank` would have kept
  // it so, and the status read below would not be `awaiting_bank`.
  await bridge.paymentCancel(theirs, id);
  markAwaitingBank(id, 'draft-1', 'CREATED');
  // The bank cannot call the payment off, so the call fails and the row must still be waiting
  // afterwards.
  await expect(bridge.paymentCancel(ours, id)).rejects.toThrow('not available for this bank');
  expect(getOutgoing(id)?.status).toBe('awaiting_bank');

  // Still pending and with no trace of a bank, this one is cancelled at once. It comes first in
  // the answer because the list runs from the newest, with the higher id ahead when two were
  // created in the same second.
  const other = recordIntent(ours, FUEL_PAYMENT, 'other key');
  expect(await bridge.paymentCancel(ours, other.id)).toMatchObject([{ status: 'cancelled' }, { id }]);
});

test('a document gives a draft, which is international when the supplier has a BIC outside SEPA, unless it is a credit note', async () => {
  const { bridge } = await startOfflineCore();
  const mcId = addBank();
  // No IBAN is given. The fifth and sixth letters of a BIC are its country, here US, which makes
  // the draft international. The currency comes back in capitals.
  const reading = { total: 12.5, currency: 'usd', invoiceNumber: '41', vendor: { name: 'Rope Inc', bic: 'CHASUS33' } };
  const documentId = addDocument(mcId, { parsed_json: JSON.stringify(reading) });
  expect(await bridge.paymentDraftFromInvoice(mcId, documentId)).toMatchObject({
    type: 'swift',
    amount: 12.5,
    currency: 'USD',
    reference: '41',
    sourceInvoiceId: documentId,
  });
  // The same check the other way round: a BIC alone does not make a payment international, since
  // this one is French and so within SEPA.
  const vendor = { name: 'Cordages SARL', iban: 'FR1420041010050500013M02606', bic: 'PSSTFRPPMAR' };
  const french = addDocument(mcId, { parsed_json: JSON.stringify({ total: 20, currency: 'EUR', vendor }) });
  expect(await bridge.paymentDraftFromInvoice(mcId, french)).toMatchObject({
    type: 'sepa',
    beneficiaryBic: vendor.bic,
  });
  await expect(bridge.paymentDraftFromInvoice(mcId, 999)).rejects.toThrow('Invoice not found');
  // The same reading as the first document but for its type, so the refusal can only come from its
  // being a credit note.
  const credit = addDocument(mcId, { parsed_json: JSON.stringify({ ...reading, documentType: 'credit_note' }) });
  await expect(bridge.paymentDraftFromInvoice(mcId, credit)).rejects.toThrow('nothing to pay');
});

// In the first case the narrative lacks the tax reference, which is put in front of it. In the
// second it is already there, written with a space instead of a hyphen, and must not be added
// again.
test.each([
  ['PDV 06/2026, T-17', 'HR68 1201-12345678901, PDV 06/2026, T-17'],
  ['PDV 06/2026, HR68 1201 12345678901', 'PDV 06/2026, HR68 1201 12345678901'],
])(
  'a draft has the reference by which a tax office knows what is paid, beside “%s”',
  async (paymentNarrative, reference) => {
    const { bridge } = await startOfflineCore();
    const reading = { total: 20, invoiceNumber: 'T-17', paymentReference: 'HR68 1201-12345678901', paymentNarrative };
    const documentId = addDocument(addBank(), { parsed_json: JSON.stringify(reading) });
    expect(await bridge.paymentDraftFromInvoice(0, documentId)).toMatchObject({ reference });
  },
);

test('a payee is listed once for the company, keeps its uid, and is removed from every bank', async () => {
  const { bridge } = await startOfflineCore();
  const [primary, second] = [addBank(), addBank('Second')];
  // In small letters and with spaces, to show that payees are matched and stored by the plain form
  // in capitals.
  const iban = 'de89 3704 0044 0532 0130 00';
  addBeneficiary(second, { name: 'At the second bank', iban });
  addBeneficiary(primary, { name: 'Zephyr Sails', iban: 'MT84MALT011000012345MTLCAST001S' });
  // Only Zephyr Sails gets a date of use, and it is expected ahead of Bunkers although it comes
  // later in the alphabet.
  sql("UPDATE saved_beneficiaries SET last_used_at = '2026-06-01' WHERE name = 'Zephyr Sails'").run();
  await bridge.beneficiariesAdd(second, { name: 'Old name', iban, tolvikUid: 'uid' });
  // An IBAN that is not valid raises no error here, but the payee is missing from the list below.
  await bridge.beneficiariesAdd(second, { name: 'No account', iban: '123' });

  // This names no uid, so the one in the result was kept from the earlier call. The name is
  // trimmed and replaces the old one.
  const listed = await bridge.beneficiariesAdd(second, { name: ' Bunkers ', iban });
  expect(listed).toMatchObject([
    { name: 'Zephyr Sails' },
    { name: 'Bunkers', iban: 'DE89370400440532013000', tolvikUid: 'uid' },
  ]);
  // The list covers the company's banks, so a copy of the payee left at either of them would still
  // show here.
  expect(await bridge.beneficiariesRemove(second, listed[1]?.id ?? 0)).toMatchObject([{ name: 'Zephyr Sails' }]);
});
