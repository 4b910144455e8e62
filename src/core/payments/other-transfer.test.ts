/** A colleague’s device can name any transfer of the bank as that of a payment. */
import { expect, test } from 'vitest';
import { updateConnectorSecrets } from '#core/store/secret-files';
import { connectBank } from '#testing/fixtures/bank';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '#testing/fixtures/revolut';
import { startWithWise, WISE_IBAN } from '#testing/fixtures/wise';
import { startSignedIn } from '#testing/sign-in';
import { markCreated, recordIntent } from './intents';

/**
 * Amount, reference and account are set apart from those of the fuel payment, so a transfer made
 * for this one can be told from the payment's own.
 */
const OTHER = { ...FUEL_PAYMENT, amount: 900, reference: 'Refit', beneficiaryIban: 'NL91ABNA0417164300' };

test('the portal releases a payment’s own transfer, and no other', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { id, holder } = await connectBank(core);
  // Leaves a first transfer at the bank that is created but not authorised, for a wrong id to
  // point at.
  await core.clock.run(core.bridge.paymentExecute(id, OTHER, {}));
  // Puts that transfer's id on the intent of the fuel payment, as a colleague's device could.
  // Paying with the same key then starts from this intent.
  markCreated(recordIntent(id, FUEL_PAYMENT, 'key').id, String(holder.state.transfers[0]?.id));
  expect(await pay(core, core, id, FUEL_PAYMENT, 'key')).toMatchObject({ status: 'executed' });
  expect(holder.state.transfers).toMatchObject([
    { authorised: false, amount: OTHER.amount },
    { authorised: true, amount: FUEL_PAYMENT.amount },
  ]);
  // Nor does one that was paid count as this payment.
  const next = { ...OTHER, amount: 10, reference: 'Anchor' };
  // The id named now is that of the fuel transfer, already authorised. Taken at its word, it would
  // report 10 as paid with no money sent, so a third transfer has to appear.
  markCreated(recordIntent(id, next, 'next').id, String(holder.state.transfers[1]?.id));
  expect(await pay(core, core, id, next, 'next')).toMatchObject({ status: 'executed' });
  expect(holder.state.transfers[2]).toMatchObject({ authorised: true, amount: 10 });
});

test('what another device began may have been paid there, whatever the portal answers here', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { id } = await connectBank(core);
  // A 422 refuses outright, yet it ends as open as a 503. Key, amount and reference vary with the
  // status, so the second round has an intent of its own.
  for (const status of [503, 422]) {
    const key = `refused with ${status}`;
    const draft = { ...FUEL_PAYMENT, amount: status, reference: key };
    markCreated(recordIntent(id, draft, key).id, '4711');
    core.sandbox.failNext('GET /request-challenge', { status });
    expect(await pay(core, core, id, draft, key)).toMatchObject({ status: 'indeterminate' });
  }
});

test('Wise funds a payment’s own transfer, and no other', async () => {
  const { core, profile, connect } = await startWithWise();
  const id = await connect();
  const payIn = (paymentsMode: 'api' | 'bank_app') =>
    updateConnectorSecrets(id, (secrets) => Object.assign(secrets, { paymentsMode }));
  // In this mode the transfer is made but not funded, so it is still waiting when the next payment
  // names it.
  payIn('bank_app');
  await pay(core, core, id, { ...OTHER, fromAccount: WISE_IBAN });
  payIn('api');
  const draft = { ...FUEL_PAYMENT, fromAccount: WISE_IBAN };
  markCreated(recordIntent(id, draft, crypto.randomUUID()).id, String(profile.state.transfers[0]?.id));
  // The first entry of the list must be the intent recorded just above, since its key is what ties
  // the payment to the wrong id.
  const key = core.bridge.paymentList(id).then((payments) => payments[0]?.idempotencyKey);
  expect(await pay(core, core, id, draft, await key)).toMatchObject({ status: 'executed' });
  expect(profile.state.transfers.map(({ status }) => status)).toEqual([
    'incoming_payment_waiting',
    'outgoing_payment_sent',
  ]);
});

test('a move between Wise’s balances is made, whatever id a colleague names for it', async () => {
  const { core, profile, euros, connect } = await startWithWise();
  const jar = profile.addBalance({ currency: 'EUR', value: 0, name: 'Refit' });
  const id = await connect();
  const route = { type: 'internal', fromAccount: WISE_IBAN, toAccount: `WISE-${jar.id}` } as const;
  const move = { ...FUEL_PAYMENT, ...route, amount: 100 };
  const key = crypto.randomUUID();
  markCreated(recordIntent(id, move, key).id, '4711');
  expect(await pay(core, core, id, move, key)).toMatchObject({ status: 'executed' });
  // The euro balance held 10,000 and the jar 0, so exactly 100 has moved, and once.
  expect([euros.value, jar.value]).toEqual([9_900, 100]);
});

test('a transaction that Revolut made for another payment does not count as this one', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { business } = addCompanyBusiness(core);
  const id = await connectRevolut(core, core.mcId, business);
  const other = await pay(core, core, id, { ...OTHER, fromAccount: REVOLUT_IBAN });
  if (other.status !== 'executed') throw new Error(other.status);
  const draft = { ...FUEL_PAYMENT, fromAccount: REVOLUT_IBAN };
  markCreated(recordIntent(id, draft, 'key').id, other.payment.bankTransferId ?? '');
  const own = await pay(core, core, id, draft, 'key');
  expect(own).toMatchObject({ status: 'executed' });
  // Being executed proves little by itself, as adopting the other transaction would give that too.
  expect(own).not.toMatchObject({ payment: { bankTransferId: other.payment.bankTransferId } });
});
