/*
 * Checks which account a payment draft offers for a document's payee, and when a payer is asked
 * about an account that is new for them. Each test first makes accounts known, through readings,
 * merged copies, saved payees, payments, bank rows or bills, and then brings in a rival account. A
 * draft that has nothing to choose carries its account in beneficiaryIban and an empty list;
 * otherwise beneficiaryIban is null and the list holds both. The last two tests go on to real
 * payments, where the question has to come once and not again.
 */
import { expect, test } from 'vitest';
import { validate } from '#core/ai/reading/validate';
import { READER_VERSION } from '#core/ai/reading/version';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { foldedPapers, undoFold } from '#core/documents/consolidate/separate';
import { readingColumns } from '#core/documents/ingest/write-reading';
import { documentRow } from '#core/documents/rows';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { requireCtx } from '#core/network/vault/state';
import { applyParts } from '#core/sync/vault/apply';
import { partName } from '#core/sync/vault/parts';
import { MINUTE_MS } from '#shared/days';
import { type JsonRecord, text } from '#shared/values';
import { startDevice } from '#testing/device';
import { connectBank } from '#testing/fixtures/bank';
import { walletAccount } from '#testing/fixtures/bank-records';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { CONNECTION_UID, startWithLog } from '#testing/fixtures/log';
import { startPaying, toldOf } from '#testing/fixtures/paying';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { addBank, insertRow } from '#testing/fixtures/store';
import { signIn, startSignedIn } from '#testing/sign-in';
import { addBeneficiary } from './beneficiaries';
import { accountsOfPayees } from './payee-accounts';

/**
 * The document, its readings by the log and its row from the vault all carry this hash, which is
 * what makes them speak of the same paper.
 */
const SHA = 'ab'.repeat(32);
const KNOWN = 'MT84MALT011000012345MTLCAST001S';
const OTHER = 'DE89370400440532013000';
const NEW = 'FR9130417006120003158204977';

/**
 * Sets up one document and two ways for a reading of it to arrive. The document comes in first,
 * and the draft is asked for by id 1, as it is the first in a fresh store.
 */
async function startRead() {
  const { core, mcId, receive } = await startWithLog();
  let gen = 0;
  function byLog(out: JsonRecord): void {
    // Each reading by the log gets a higher generation and an entry id of its own, so it counts as
    // later than the one before.
    gen += 1;
    receive('ai.read', `qz:evt:${gen}`, { task: 'read.doc', subject: `doc:${SHA}`, gen, out });
  }
  function byVault(reading: JsonRecord): void {
    const read = { parsed_json: JSON.stringify(reading), reader_version: READER_VERSION, vision_parsed_at: '2027' };
    const v = { ...read, content_sha256: SHA, vault_uid: 'x' };
    const body = { area: 'documents', table: 'parsed_invoices', bank: CONNECTION_UID, rows: [{ k: 'x', v }] };
    applyParts(requireCtx(mcId), [{ name: partName(body, 'all'), body }], { logOwns: true });
  }
  receive('doc', `qz:doc:${SHA}`, {});
  const draft = () => core.bridge.paymentDraftFromInvoice(mcId, 1);
  return { mcId, receive, byLog, byVault, draft };
}

const readingOf = (iban: string | null, name = 'Port Vauban') => ({ vendor: { name, iban }, total: 120 });
/**
 * The order matters: the account on the paper comes first, then the known ones.
 */
const bothShown = {
  beneficiaryIban: null,
  accounts: [
    { iban: OTHER, from: 'document' },
    { iban: KNOWN, from: 'known' },
  ],
};

test.each(['byLog', 'byVault'] as const)('a later reading that comes %s replaces no account unseen', async (way) => {
  const { byLog, draft, ...ways } = await startRead();
  byLog(readingOf(KNOWN));
  expect(await draft()).toMatchObject({ beneficiaryIban: KNOWN, accounts: [] });
  // The reading without an account comes first on purpose. If only the latest reading were
  // compared, the empty one would wipe out KNOWN, and OTHER would then pass as the first account
  // ever seen.
  for (const iban of [null, OTHER]) ({ byLog, ...ways })[way](readingOf(iban));
  // Shows that the later reading was stored, so the choice below doesn't come from its having been
  // dropped.
  expect(documentRow(1)?.parsed_json).toContain(OTHER);
  expect(await draft()).toMatchObject(bothShown);
  // Once the paper names KNOWN again, it agrees with what was kept from before, and nothing is
  // left to choose.
  byLog(readingOf(KNOWN));
  expect(await draft()).toMatchObject({ beneficiaryIban: KNOWN, accounts: [] });
});

// Each case gives the account whose reading ends up standing on the invoice, and the buyer's VAT
// ids of the copies in the order in which they are merged. A copy with a VAT id is fuller than the
// invoice, which has none.
test.each([
  ['a fuller copy', OTHER, ['MT26413737']],
  ['a copy that is no fuller', KNOWN, [null]],
  ['a copy that is sent again, and is fuller then,', OTHER, [null, 'MT26413737']],
])('nor does %s of the invoice, which may be forged', async (_case, standing, vatIds) => {
  const { mcId, core } = await startWithLog();
  const add = (iban: string, vatId: string | null) => {
    const reading = validate({ ...readingOf(iban), buyer: { vatId } });
    return addDocument(mcId, readingColumns(reading, READER_VERSION));
  };
  const invoice = add(KNOWN, null);
  for (const vatId of vatIds) mergeDocumentInto(invoice, add(OTHER, vatId), 'the same invoice');
  const { beneficiaryIban, accounts } = await core.bridge.paymentDraftFromInvoice(mcId, invoice);
  // Sorted, because the order depends on which reading stands: DE comes before MT, so OTHER is
  // first here in every case. The next line checks the real order.
  expect([beneficiaryIban, accounts.map(({ iban }) => iban).sort()]).toEqual([null, [OTHER, KNOWN]]);
  expect(accounts[0]?.iban).toBe(standing);
  // Taking the copies out again must also take away the account that they brought, or the invoice
  // would go on asking.
  for (const { foldId } of foldedPapers(invoice)) undoFold(invoice, foldId);
  expect(await core.bridge.paymentDraftFromInvoice(mcId, invoice)).toMatchObject({
    beneficiaryIban: KNOWN,
    accounts: [],
  });
});

test('nor does the first reading, where the payee is known by another account', async () => {
  const { mcId, byLog, draft } = await startRead();
  // The payee has no payments or bills yet, so the saved payees decide, and the hyphen and
  // capitals must not hide the match.
  addBeneficiary(mcId, { name: 'PORT-VAUBAN', iban: KNOWN });
  byLog(readingOf(OTHER));
  expect(await draft()).toMatchObject(bothShown);
  // With both accounts saved, the one on the paper is among the known ones, so it is taken without
  // a question.
  addBeneficiary(mcId, { name: 'Port Vauban', iban: OTHER });
  expect(await draft()).toMatchObject({ beneficiaryIban: OTHER, accounts: [] });
  // Many may save payees, and few pay them.
  const paid = {
    beneficiary_name: 'Port Vauban',
    beneficiary_iban: KNOWN,
    status: 'executed',
    amount: 1,
    currency: 'EUR',
  };
  // A payment outranks saved payees: the known accounts shrink from KNOWN and OTHER to KNOWN
  // alone, and OTHER has to be chosen again.
  insertRow('outgoing_payments', { ...paid, managed_client_id: mcId, idempotency_key: 'paid' });
  expect(await draft()).toMatchObject(bothShown);
  expect(accountsOfPayees(mcId)('Port Vauban')).toEqual([KNOWN]);
});

test.each([
  ['without its accents, and with "Limited" for "Ltd"', { beneficiary_name: 'PORT VAUBAN LIMITED' }, 'Pört Vauban Ltd'],
  ['in another spelling, as two words', { beneficiary_name: 'BLUE WATER MUELLER' }, 'Bluewater Müller GmbH'],
  ['without an initial', { beneficiary_name: 'TOM HARDWICK' }, 'Tom J. Hardwick'],
  ['in the bank’s own app', null, 'Port Vauban Ltd'],
])('a payee who was paid %s is known by that account', async (_how, inApp, name) => {
  const { mcId, byLog, draft } = await startRead();
  // The two branches feed different sources: payments recorded here, and the rows that the bank
  // lists for what was paid in its own app.
  if (inApp) {
    const paid = { ...inApp, beneficiary_iban: KNOWN, status: 'executed', amount: 1, currency: 'EUR' };
    insertRow('outgoing_payments', { ...paid, managed_client_id: mcId, idempotency_key: 'paid' });
  } else {
    addPayment(mcId, 'by-hand', 1, { partnerName: 'PORT VAUBAN', partnerAccount: KNOWN });
  }
  byLog(readingOf(OTHER, name));
  expect(await draft()).toMatchObject(bothShown);
});

test('so is a payee whose bill was paid at a bank that isn’t read here', async () => {
  const { receive, byLog, draft } = await startRead();
  const money = { amount: '12000', currency: 'EUR' };
  const payee = { name: 'Port Vauban', iban: KNOWN };
  // Only a bill that is both paid and marked as paid outside makes its account known, and only
  // while no payment to the payee is found.
  receive('bill', 'qz:bill:paid', { state: 'paid', payment: { method: 'outside' }, money, payee });
  byLog(readingOf(OTHER));
  expect(await draft()).toMatchObject(bothShown);
});

test('a bill that was only marked as paid makes no other account known than the one to which money went', async () => {
  const { mcId, receive, byLog, draft } = await startRead();
  addPayment(mcId, 'by hand', 120, { partnerName: 'Port Vauban', partnerAccount: KNOWN });
  const money = { amount: '12000', currency: 'EUR' };
  const payee = { name: 'Port Vauban', iban: OTHER };
  // Were bills counted beside payments, OTHER would be known by this mark alone, and the draft
  // would fill it in without showing KNOWN.
  receive('bill', 'qz:bill:forged', { state: 'paid', payment: { method: 'outside' }, money, payee });
  byLog(readingOf(OTHER));
  expect(await draft()).toMatchObject(bothShown);
});

test('an account is known once any of the money that went there, from any of the banks, has stayed', async () => {
  const { mcId } = await startWithLog();
  const second = addBank('Sea Holly Ltd · Wise', { bank_kind: 'wise' });
  const pay = (bank: number, id: string, partnerAccount: string, state = 'COMPLETED') =>
    addPayment(bank, id, 1, { partnerName: 'Port Vauban', partnerAccount, state });
  // Money that came back makes no account known, at either bank.
  pay(mcId, 'gave back', KNOWN, 'RETURNED');
  pay(second, 'gave back, too', OTHER, 'RETURNED');
  expect(accountsOfPayees(mcId)('Port Vauban')).toEqual([]);
  // The same name and account as the returned payment at this bank, so one that stayed is enough
  // among several.
  pay(second, 'kept', OTHER);
  expect(accountsOfPayees(mcId)('Port Vauban')).toEqual([OTHER]);
  pay(mcId, 'kept', KNOWN);
  // KNOWN was paid last but comes first, as the accounts follow the order of the banks and not
  // that of the payments.
  expect(accountsOfPayees(mcId)('Port Vauban')).toEqual([KNOWN, OTHER]);
});

test('whoever types a new account for a known supplier is asked once, unless its paper has shown both', async () => {
  const { core, id } = await startPaying();
  const typed = { ...FUEL_PAYMENT, beneficiaryIban: KNOWN, reference: 'Fuel July', amount: 980 };
  expect(await pay(core, core, id)).toMatchObject({ status: 'executed' });
  const asked = await pay(core, core, id, typed);
  expect(asked).toMatchObject({ status: 'paid_before', earlier: expect.stringContaining('until now Riviera Bunkers') });
  // Passing back what the payer was told counts as the answer. The payment then makes KNOWN an
  // account that was paid, so the next one goes through unasked.
  expect(await pay(core, core, id, typed, undefined, toldOf(asked))).toMatchObject({ status: 'executed' });
  const next = { ...typed, reference: 'Fuel August', amount: 1020 };
  expect(await pay(core, core, id, next)).toMatchObject({ status: 'executed' });

  const reading = validate({ ...readingOf(NEW, 'Riviera Bunkers'), total: 470 });
  const sourceInvoiceId = addDocument(id, readingColumns(reading, READER_VERSION));
  const onPaper = { ...typed, beneficiaryIban: NEW, amount: 470, reference: 'Fuel September' };
  expect(await core.bridge.paymentEarlier(id, onPaper)).toContain('New account');
  // Naming the invoice is what lifts the question: its draft has already put NEW beside the
  // accounts that were paid.
  expect(await core.bridge.paymentEarlier(id, { ...onPaper, sourceInvoiceId })).not.toContain('New account');
  // The sheet for a bill's rest, or for what came back, lets its account be typed over.
  expect(await core.bridge.paymentEarlier(id, { ...onPaper, billId: 'rest' })).toContain('New account');

  // Once NEW is among the accounts saved for this bank, the same payment raises no question at
  // all.
  saveWalletAccounts(id, [walletAccount({ number: NEW })]);
  expect(await core.bridge.paymentEarlier(id, onPaper)).toBeNull();
});

test.each([
  ['put in the place of', 'captain', 'Callum Reid removed the account that you had saved'],
  ['put beside', 'captain', 'New account'],
  ['put in the place of', 'manager', null],
] as const)('another account that was %s the payer’s own, by the %s: %s', async (where, as, question) => {
  const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
  const { bridge, clock, mcId } = core;
  const device = await startDevice(core, { jobs: true });
  const other = await clock.run(signIn(device, core.sandbox, as));
  const { beneficiaryName: name = '', beneficiaryIban } = FUEL_PAYMENT;
  await bridge.beneficiariesAdd(mcId, { name: text(name), iban: KNOWN });
  // Gives the payer's saved account time to reach the colleague's device, where it has to be
  // listed before it can be removed.
  await clock.advance(10 * MINUTE_MS);
  const [saved] = await device.bridge.beneficiariesList(other.mcId);
  await device.bridge.beneficiariesAdd(other.mcId, { name: text(name), iban: text(beneficiaryIban) });
  if (where !== 'put beside') await device.bridge.beneficiariesRemove(other.mcId, saved?.id ?? 0);
  // Each device then passes on what it has heard of.
  await clock.advance(50 * MINUTE_MS);
  // Proves that the colleague's change has arrived. Without this, the case that expects no
  // question could pass merely because no news had come.
  expect((await bridge.beneficiariesList(mcId)).map(({ iban }) => iban)).toContain(beneficiaryIban);

  const { id } = await connectBank(core);

  let outcome = await pay(core, core, id);
  if (question) {
    expect(outcome).toMatchObject({ status: 'paid_before', earlier: expect.stringContaining(question) });
    outcome = await pay(core, core, id, FUEL_PAYMENT, undefined, toldOf(outcome));
  }
  expect(outcome).toMatchObject({ status: 'executed' });
  // Different in reference and amount, so only the account could raise a question, and the payment
  // just made has settled that.
  const next = { ...FUEL_PAYMENT, reference: 'Fuel July', amount: 980 };
  expect(await pay(core, core, id, next)).toMatchObject({ status: 'executed' });
});
