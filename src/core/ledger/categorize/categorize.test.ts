/*
 * Runs the categorizer over payments in a bank's store and compares the category and source that
 * each row ends with. Tests that need a core start their own: offline where rules and learnt
 * merchants must manage alone, or with a key for the sandbox model where it has to answer. Rows
 * and merchant knowledge go in first, then a pass files them, and the result is read back from the
 * store. Several tests add rows and run a second pass, because what the first has learnt decides
 * the source of the next answer. The source in brackets thus tells which step decided.
 */
import { expect, test } from 'vitest';
import { linkDocument, unlinkAllForInvoice } from '#core/documents/links';
import { addBankConnection } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import { keep as keepRates } from '#core/store/exchange-rates';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { range } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { startCore, startOfflineCore } from '#testing/core';
import { connectBank } from '#testing/fixtures/bank';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { addBank, addLocalBank, COMPANY_UID } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { getStored } from '../transaction-lists';
import { setCategory, upsertTransactions } from '../transactions';
import { categorizeStored, pendingMerchantCount } from './index';
import {
  getCached,
  learnFromCounterparty,
  learnMerchant,
  rememberMerchantCategory,
  setCached,
  takeSharedMerchant,
} from './merchants';
import { merchantItem, question, readAnswer } from './prompt';

/**
 * Category and source are joined so that a check also fails when the right category comes from the
 * wrong step. A row that nothing has filed reads 'null (null)'. Ids become object keys, so the
 * number 7 is looked up as '7'.
 */
function verdicts(bank: number): Record<string, string> {
  const rows = getStored(bank).transfers;
  return Object.fromEntries(rows.map((txn) => [txn.id, `${txn.category} (${txn.categorySource})`]));
}

// Each row is made for one step, and some also fit a later step, which is what shows the order.
// INA Hvar has a cached category, yet 'station' is filed by the station rule, while 'refund', with
// 20 coming in, falls through to the cache.
test('without the model, the rules decide what they can, in their order', async () => {
  const core = await startOfflineCore();
  const bank = addLocalBank();
  // The fee names Tifon, which gets a category of its own below, so its result shows that the type
  // is looked at before the merchant. 'Tifon 12' finds the same entry, since a merchant's key has
  // no digits.
  upsertTransactions(bank, [
    bankTransaction({ id: 'fee', type: 'FEE', partnerName: 'Tifon' }),
    bankTransaction({ id: 'nameless', narrative: '2026/17' }),
    bankTransaction({ id: 'station', merchant: 'INA Hvar' }),
    bankTransaction({ id: 'refund', merchant: 'INA Hvar', amount: 20 }),
    bankTransaction({ id: 'chosen', merchant: 'Tifon 12' }),
    bankTransaction({ id: 'invoiced', sameProfile: true }),
    bankTransaction({ id: 'transfer', narrative: 'Petrol money' }),
  ]);
  // A payment marked sameProfile would otherwise pass for an internal transfer. The linked invoice
  // names Lav as its vendor, so the row is filed by what is known of Lav.
  sql(
    "INSERT INTO parsed_invoices (managed_client_id, vendor_name, linked_transfer_id) VALUES (?, 'Lav', 'invoiced')",
  ).run(bank);
  setCached('INA HVAR', 'Refunds', 'ai');
  setCached('LAV', 'Berthing & port', 'ai');
  rememberMerchantCategory('Tifon', 'Food & dining');
  // Set after the remembered choice on purpose: 'Food & dining' is still expected for the row
  // 'chosen', so a model's later answer must not replace what was remembered.
  setCached('TIFON', 'Other', 'ai');

  // Six of the seven rows are filed. Only 'transfer' is left, as its words need the model and
  // there is none.
  expect(await core.bridge.bankCategorize(bank)).toEqual({ classified: 6 });
  expect(verdicts(bank)).toEqual({
    fee: 'Banking fees (structural)',
    nameless: 'Other (structural)',
    station: 'Fuel & bunkering (rule:station)',
    refund: 'Refunds (cache)',
    chosen: 'Food & dining (cache)',
    invoiced: 'Berthing & port (cache)',
    transfer: 'null (null)',
  });
  // The row left over counts as one pending merchant, and the pass reports itself once, with the
  // bank as the argument.
  expect([pendingMerchantCount(bank), core.events('bankCategorized')]).toEqual([1, [[bank]]]);
});

// All 5000 rows share one merchant that can't be asked about offline. A pass that took a fixed
// number of unfiled rows and stopped there could meet the same ones each time and not reach the
// fee.
test('thousands of old rows that only the model can decide do not keep the rules from a new one', async () => {
  await startOfflineCore();
  const bank = addLocalBank();
  const old = range(5000).map((id) => bankTransaction({ id, partnerName: 'Lav' }));
  upsertTransactions(bank, [...old, bankTransaction({ id: 'fee', type: 'FEE', date: '2027-12-31' })]);
  expect(await categorizeStored(bank)).toEqual({ classified: 1 });
});

// The count must come from a single call: 5000 fees by rule and 251 merchants by the model make
// 5251. The merchants are one more than the 250 after which the tests of classify see the next one
// wait for a later pass.
test('all that a bank brings at first is filed, however much it is', async () => {
  const core = await startCore();
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  const bank = addLocalBank();
  const fees = range(5000).map((id) => bankTransaction({ id, type: 'FEE', date: '2026-01-01' }));
  const berths = range(251).map((index) => {
    // Two letters tell the merchants apart, since digits would drop out of their keys. Index 0
    // gives 'Marina AA', 26 gives 'Marina BA' and 250 gives 'Marina JQ'.
    const partnerName = `Marina ${String.fromCharCode(65 + Math.floor(index / 26), 65 + (index % 26))}`;
    return bankTransaction({ id: partnerName, partnerName });
  });
  upsertTransactions(bank, [...fees, ...berths]);
  expect(await categorizeStored(bank)).toEqual({ classified: 5251 });
});

// A broker pays for charters and is paid commission, and a yard is paid for repairs and gives a
// deposit back. The same name thus needs one category for money in and another for money out.
test('what a merchant is known for in one direction does not file the other', async () => {
  const core = await startCore();
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  const bank = addLocalBank();
  const charter = { partnerName: 'Blue Charter Brokers', narrative: 'Charter June' };
  const commission = { partnerName: 'Blue Charter Brokers', narrative: 'Commission June' };
  const repair = { partnerName: 'Lav Shipyard', narrative: 'Repairs' };
  // The same five payments for each round. The suffix gives the second round new ids, so its rows
  // are stored beside the first ones, while the merchants stay the same.
  const lines = (time: string) => [
    bankTransaction({ id: `charter${time}`, ...charter, amount: 9000 }),
    bankTransaction({ id: `commission${time}`, ...commission }),
    bankTransaction({ id: `advance${time}`, ...charter, narrative: 'Refund of unspent APA' }),
    bankTransaction({ id: `repair${time}`, ...repair }),
    bankTransaction({ id: `back${time}`, ...repair, narrative: 'Refund of our deposit', amount: 500 }),
  ];
  // The unspent advance has a fixed source: money that goes back to a paying client lowers
  // revenue, and a rule decides that whether or not the merchant is cached.
  const right = (time: string, source: string) => ({
    [`charter${time}`]: `Charter & revenue (${source})`,
    [`commission${time}`]: `Agency & management (${source})`,
    [`advance${time}`]: 'Charter & revenue (structural)',
    [`repair${time}`]: `Maintenance & repairs (${source})`,
    [`back${time}`]: `Refunds (${source})`,
  });
  // As an earlier release has learnt it here, and filed by it.
  setCached('BLUE CHARTER BROKERS', 'Charter & revenue', 'ai');
  // Neither key ends in ' in', which marks money received in the keys further down. Each therefore
  // holds a category without saying for which direction it was learnt.
  setCached('LAV SHIPYARD', 'Maintenance & repairs', 'ai');
  upsertTransactions(bank, lines('1'));
  // Files all five rows by the merchant alone, as the old entries would. That is wrong for
  // 'commission1' and 'back1', and the next pass has to find those two.
  for (const id of ['charter1', 'commission1', 'advance1']) setCategory(bank, id, 'Charter & revenue', 'cache');
  for (const id of ['repair1', 'back1']) setCategory(bank, id, 'Maintenance & repairs', 'cache');

  await categorizeStored(bank);
  // Only the two wrong rows get a new answer, from the model. They come after the spread because
  // the later of two equal keys wins.
  expect(verdicts(bank)).toEqual({
    ...right('1', 'cache'),
    commission1: 'Agency & management (ai)',
    back1: 'Refunds (ai)',
  });
  // By now both directions have been learnt, so the second round is filed from the cache,
  // including the two kinds of payment that the model had to correct.
  upsertTransactions(bank, lines('2'));
  await categorizeStored(bank);
  expect(verdicts(bank)).toMatchObject(right('2', 'cache'));

  // Both go out to a client, in words that could mean money returned. 'expenses' is put to the
  // model although the merchant's outgoing category is cached. 'invoiced' says 'Deposit', but a
  // document from the broker as vendor makes it a cost.
  upsertTransactions(bank, [
    bankTransaction({ id: 'expenses', ...charter, narrative: 'Rimborso spese' }),
    bankTransaction({ id: 'invoiced', ...charter, narrative: 'Deposit for winter works' }),
  ]);
  linkDocument(addDocument(bank, { vendor_name: charter.partnerName }), 'invoiced');
  await categorizeStored(bank);
  expect(verdicts(bank)).toMatchObject({
    expenses: 'Agency & management (ai)',
    invoiced: 'Agency & management (cache)',
  });

  // All of a merchant's lines are new together when a bank is first read.
  const first = { partnerName: 'Pelican Charters LLC' };
  // The first two can be told for returns only once 'paid in' is known as revenue, and that takes
  // the model's answer. One pass has to settle all three, so it must look at the returns again
  // after the answer.
  upsertTransactions(bank, [
    bankTransaction({ id: 'rest', ...first, reference: 'Aurelia APA 2 Oct–6 Oct' }),
    bankTransaction({ id: 'deposit', ...first, narrative: 'Restitution caution' }),
    bankTransaction({ id: 'paid in', ...first, amount: 9000 }),
  ]);
  await categorizeStored(bank);
  expect(verdicts(bank)).toMatchObject({
    rest: 'Charter & revenue (structural)',
    deposit: 'Charter & revenue (structural)',
    'paid in': 'Charter & revenue (ai)',
  });

  // Many banks write what comes in without accents, and the family name first.
  setCached('GARCIA LOPEZ JOSE in', 'Charter & revenue', 'manual');
  // Without accents and with the hyphen as a gap, the name has the words JOSE, GARCIA and LOPEZ,
  // the same three as the key in another order.
  upsertTransactions(bank, [bankTransaction({ id: 'fianza', partnerName: 'José García-López', narrative: 'Fianza' })]);
  await categorizeStored(bank);
  expect(verdicts(bank)).toMatchObject({ fianza: 'Charter & revenue (structural)' });

  // The model makes nothing of a guest's name, but a person or the company's own invoice has said what the money was.
  const guest = { partnerName: 'Ann Kessler' };
  // The income of 1050 is filed by an invoice, while the merchant's cached entry says 'Other'.
  // What the row itself was filed as has to count for more than the entry, or the two payments
  // back, 550 and 500, would not be seen as lowered revenue.
  upsertTransactions(bank, [bankTransaction({ id: 'cabin', ...guest, amount: 1050 })]);
  setCached('ANN KESSLER in', 'Other', 'ai');
  setCategory(bank, 'cabin', 'Charter & revenue', 'invoice');
  upsertTransactions(bank, [
    bankTransaction({ id: 'refunded', ...guest, narrative: 'Refund cabin 2', amount: -550 }),
    bankTransaction({ id: 'cancelled', ...guest, narrative: 'Cabin 3 cancelled', amount: -500 }),
  ]);
  // So has whoever left a deposit, but not a landlord who gave the company's back.
  for (const [partnerName, narrative] of Object.entries({
    'Urs Zgraggen': 'Kaution',
    'Elio Zanetta': 'Rimborso cauzione',
  })) {
    // Both names are known only as 'Other', so the words must decide. 'Kaution' coming in is a
    // deposit that a guest leaves, and paying it back is no cost. 'Rimborso cauzione' coming in is
    // the company's own deposit returned, so what it pays that person stays an ordinary payment.
    setCached(`${partnerName.toUpperCase()} in`, 'Other', 'ai');
    upsertTransactions(bank, [
      bankTransaction({ id: `${partnerName} in`, partnerName, narrative, amount: 500 }),
      bankTransaction({ id: partnerName, partnerName, narrative: 'Cauzione' }),
    ]);
  }
  // Nor has one who was paid first, in whatever words it comes back.
  const landlord = { partnerName: 'Reto Imboden', narrative: 'Kaution' };
  // Both directions are cached, so that 'left anew' can be filed without the model, and its source
  // shows that no rule for returned deposits took it.
  for (const key of ['RETO IMBODEN', 'RETO IMBODEN in']) setCached(key, 'Other', 'ai');
  // The dates carry the case. The company paid in January, got 500 back in April and paid again in
  // May. Looking only at the April income, the May payment would pass for a guest's deposit going
  // back; the January one shows whose deposit it was.
  upsertTransactions(bank, [
    bankTransaction({ id: 'left there', ...landlord, date: '2026-01-10' }),
    bankTransaction({ id: 'got back', ...landlord, narrative: 'Kautionsauszahlung', date: '2026-04-30', amount: 500 }),
    bankTransaction({ id: 'left anew', ...landlord, date: '2026-05-02' }),
  ]);
  // A yard that bought the old tender is still a yard.
  const yard = { partnerName: repair.partnerName };
  // One sale to the yard is filed as revenue. That alone must not turn the yard into a client, or
  // 'Deposit for the refit' would count as revenue given back instead of a repair.
  upsertTransactions(bank, [bankTransaction({ id: 'tender', ...yard, amount: 9000 })]);
  setCategory(bank, 'tender', 'Charter & revenue', 'invoice');
  upsertTransactions(bank, [bankTransaction({ id: 'refit', ...yard, narrative: 'Deposit for the refit' })]);
  await categorizeStored(bank);
  expect(verdicts(bank)).toMatchObject({
    refunded: 'Charter & revenue (structural)',
    cancelled: 'Charter & revenue (structural)',
    'Urs Zgraggen': 'Charter & revenue (structural)',
    'Elio Zanetta': 'Other (ai)',
    'left anew': 'Other (cache)',
    refit: 'Maintenance & repairs (cache)',
  });
});

// The three companies see the same name in different roles: one funds it, one bills it and one
// borrows from it. Each must get its own answer.
test('the company that one funds is the client of another', async () => {
  const core = await startCore();
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  const [holding, management, sister] = [addLocalBank(), addLocalBank(), addLocalBank()];
  // As an earlier release has learnt it for every company.
  setCached('BOREAS MARINE LTD in', 'Owner funding', 'ai');
  // By its profile, a yacht's company lives on charters.
  learnFromCounterparty('Aurelia Yachting Ltd', 'Charter & revenue');
  const from = (partnerName: string, narrative: string) =>
    bankTransaction({ id: partnerName, partnerName, narrative, amount: 7500 });
  // Money that goes out to the yacht's company, while the other two banks below receive money from
  // it.
  upsertTransactions(holding, [
    bankTransaction({ id: 'funds', partnerName: 'Aurelia Yachting Ltd', narrative: 'Owner funding' }),
  ]);
  upsertTransactions(management, [
    from('Aurelia Yachting Ltd', 'Management fee, invoice 19'),
    from('Boreas Marine Ltd', 'Management fee, invoice 20'),
  ]);
  upsertTransactions(sister, [from('Aurelia Yachting Ltd', 'Loan')]);

  // The holding goes first, so its 'Owner funding' is already learnt when the others are filed.
  // The source 'ai' in each result shows that neither this answer nor the two entries set above
  // were taken over.
  for (const bank of [holding, management, sister]) await categorizeStored(bank);
  expect([holding, management, sister].map(verdicts)).toEqual([
    { funds: 'Owner funding (ai)' },
    { 'Aurelia Yachting Ltd': 'Charter & revenue (ai)', 'Boreas Marine Ltd': 'Charter & revenue (ai)' },
    { 'Aurelia Yachting Ltd': 'Shareholder loan (ai)' },
  ]);
  // Within one company the answer does carry over: a new invoice to the same client is filed from
  // the cache. The id stands after the spread to replace the one that 'from' derives from the
  // name.
  upsertTransactions(management, [bankTransaction({ ...from('Aurelia Yachting Ltd', 'Invoice 21'), id: 'next' })]);
  await categorizeStored(management);
  expect(verdicts(management)).toMatchObject({ next: 'Charter & revenue (cache)' });
});

// Being in the same group is not enough to make a payment funding. The company paid, and the words
// of the payment, decide whether it is a loan or a purchase.
test('what one company lends to its sister is no cost, but what it buys of her or pays its office and manager is', async () => {
  const core = await startSignedIn({
    companies: ['aurelia', 'boreas', 'holding', 'management'],
    prepare({ network: { directory } }) {
      // The manager gets a personal account under his own name, of which he is the owner. His name
      // then stands among the companies as well, and his salary must still not be taken for money
      // lent to a sister.
      const { manager } = DEMO_PEOPLE;
      const ownAccount = directory.addCompany({ name: manager.name, type: 'personal' });
      directory.addMember(manager, ownAccount, 'owner');
    },
  });
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  const banks = [core.mcIdOf('aurelia'), core.mcIdOf('boreas')] as const;
  for (const id of banks) await connectBank(core, { id });
  // Payments go out unless an amount is given, so 'given back' is the one that comes in.
  const to = (id: string, partnerName: string, narrative: string, amount = -14_000) =>
    bankTransaction({ id, partnerName, narrative, amount });
  // 'lent' and 'given back' have no words that name a purchase, so the sister's name makes them
  // funding in both directions. 'billed' goes to a company of the group too, but mentions an
  // invoice.
  upsertTransactions(banks[0], [
    to('lent', 'BOREAS MARINE LTD', 'Transfer'),
    to('given back', 'Boreas Marine Ltd', '', 14_000),
    to('fee', DEMO_COMPANIES.management.name, 'June'),
    to('salary', DEMO_PEOPLE.manager.name, 'June'),
    to('billed', DEMO_COMPANIES.holding.name, 'Invoice HH-014'),
  ]);
  // Also between the two sisters, but the words name a berth, so it is filed as what was bought.
  upsertTransactions(banks[1], [to('berth', DEMO_COMPANIES.aurelia.name, 'Share of the berth')]);
  for (const bank of banks) await categorizeStored(bank);
  expect(banks.map(verdicts)).toEqual([
    {
      lent: 'Owner funding (ai)',
      'given back': 'Owner funding (ai)',
      fee: 'Agency & management (ai)',
      salary: 'Other (ai)',
      billed: 'Other (ai)',
    },
    { berth: 'Berthing & port (ai)' },
  ]);
});

// Funding describes a relation between two companies, so it is kept for the one that learnt it.
// Other categories describe the merchant and are shared, which is why the two banks can hold
// different answers here.
test('what another company learns of a merchant later leaves one’s funding of it as it was', async () => {
  await startOfflineCore();
  const [holding, yacht] = [addBank(), addLocalBank()];
  const known = () => [holding, yacht].map((bank) => getCached(bank, 'BOREAS MARINE'));
  learnMerchant(holding, 'BOREAS MARINE', 'Owner funding');
  // Dates the shared entries back, so that what is learnt next is clearly the later answer. Even
  // then the holding must keep its funding.
  sql("UPDATE shared_merchants SET updated_at = '2026-01-01 00:00:00'").run();
  learnFromCounterparty('Boreas Marine', 'Maintenance & repairs');
  expect(known()).toEqual(['Owner funding', 'Maintenance & repairs']);
  // The yacht's new answer replaces the shared one, and again the holding's own stays.
  learnMerchant(yacht, 'BOREAS MARINE', 'Agency & management');
  expect(known()).toEqual(['Owner funding', 'Agency & management']);

  // Once the holding itself learns something other than funding, its exception ends. The new
  // category is shared, so the yacht sees it too.
  learnMerchant(holding, 'BOREAS MARINE', 'Professional services');
  expect(known()).toEqual(['Professional services', 'Professional services']);

  // Of two persons, the later one is right.
  rememberMerchantCategory('Boreas Marine', 'Owner funding');
  // The far date makes the colleague's choice the later one. It arrives for one company only, so
  // the holding changes to 'Insurance' while the yacht keeps the choice remembered here.
  const colleagues = { category: 'Insurance', source: 'manual', updated_at: '2999-01-01 00:00:00' };
  takeSharedMerchant(COMPANY_UID, 'BOREAS MARINE', colleagues);
  expect(known()).toEqual(['Insurance', 'Owner funding']);
});

// A sweep corrects stored guesses that a rule now knows better. It takes a row once, so a guess
// that is stored again afterwards stays.
test("the sweeps mend older guesses once, and never a person's choice", async () => {
  await startOfflineCore();
  const bank = addBank();
  upsertTransactions(bank, [
    bankTransaction({ id: 'own', sameProfile: true }),
    bankTransaction({ id: 'chosen', sameProfile: true }),
    bankTransaction({ id: 'abroad', isExchange: true, cardLast4: '4417', merchant: 'Harrods' }),
    bankTransaction({ id: 'station', merchant: 'OMV Split' }),
    bankTransaction({ id: 'refund', amount: 20, cardLast4: '4417', merchant: 'Harrods' }),
  ]);
  // Older guesses, each wrong in its own way: card money coming in filed as shopping, an own
  // transfer and a card payment abroad as FX, a filling station as 'Other'. 'chosen' has the same
  // data as 'own' but a manual source, which is what must protect it.
  setCategory(bank, 'refund', 'Shopping & retail', 'cache');
  for (const key of ['own', 'abroad', 'station']) setCategory(bank, key, 'FX', 'ai');
  setCategory(bank, 'station', 'Other', 'ai');
  setCategory(bank, 'chosen', 'FX', 'manual');

  await categorizeStored(bank);
  // 'abroad' ends without a category: the wrong guess is taken away, and offline there is nobody
  // to give a new one.
  expect(verdicts(bank)).toEqual({
    own: 'Internal transfer (structural)',
    chosen: 'FX (manual)',
    abroad: 'null (null)',
    station: 'Fuel & bunkering (rule:station)',
    refund: 'Refunds (structural)',
  });

  // Puts the station's wrong guess back. It stays after the next pass, which shows that the sweep
  // does not run over the same rows again.
  setCategory(bank, 'station', 'Other', 'ai');
  upsertTransactions(bank, [bankTransaction({ id: 'moved', partnerName: 'SEA HOLLY LIMITED' })]);
  setCategory(bank, 'moved', 'Other', 'ai');
  await categorizeStored(bank);
  expect(verdicts(bank)).toMatchObject({ station: 'Other (ai)', moved: 'Other (ai)' });
  // A second connection gives the company another place to move money to, so a payment to its own
  // name can now be an internal transfer. That reopens the question for 'moved' but not for
  // 'station'.
  addBankConnection(bank, 'wise');
  await categorizeStored(bank);
  expect(verdicts(bank)).toMatchObject({ station: 'Other (ai)', moved: 'Internal transfer (structural)' });
});

test('wages are pay, and others are known for their largest payment, whatever came first', async () => {
  const core = await startCore();
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  const bank = addLocalBank();
  // The words also serve as the id, so they must differ within the bank, or a later payment would
  // replace an earlier one.
  const paid = (partnerName: string, narrative: string, amount = -3000) =>
    bankTransaction({ id: narrative, partnerName, narrative, amount, date: '2027-01-31' });
  // The yard's berth of 900 comes first, but the refit of 90,000 is what it is known for, so both
  // rows become repairs. Callum's salary is larger than his flight too, yet a rule files wages, so
  // the flight is what the model is asked about. The tax office also writes of wages and is not
  // caught by that rule.
  upsertTransactions(bank, [
    { ...paid('Callum Reid', 'Flight to Antibes', -200), date: '2027-01-05' },
    paid('Callum Reid', 'Salary January'),
    paid('Sofia Marin', 'Wages January'),
    paid('Porezna uprava', 'VAT and tax on wages'),
    paid('Jean Martin', 'Place de port'),
    { ...paid('Astilleros del Sur', 'Berth January', -900), date: '2027-01-05' },
    paid('Astilleros del Sur', 'Refit', -90_000),
  ]);
  await categorizeStored(bank);
  // All that is known of him yet is a flight, which tells nothing of what he is paid for.
  learnFromCounterparty('Callum Reid', 'Travel & transport');
  // 'Crew, March' is put to the model although the cache knows Callum for travel, while 'Flight
  // home' takes the cached answer. Sofia's wages were filed by rule, so nothing is known of her
  // and her shop purchase is asked about.
  upsertTransactions(bank, [
    ...['Salary February', 'Crew, March', 'Flight home'].map((words) => paid('Callum Reid', words)),
    paid('Sofia Marin', 'Uniform shop', -90),
  ]);
  await categorizeStored(bank);
  const [pay, yard] = ['Payroll & crew (rule)', 'Maintenance & repairs (ai)'];
  expect(verdicts(bank)).toEqual({
    'Flight to Antibes': 'Travel & transport (ai)',
    'Flight home': 'Travel & transport (cache)',
    ...{ 'Salary January': pay, 'Salary February': pay, 'Wages January': pay, 'Crew, March': 'Payroll & crew (ai)' },
    'Uniform shop': 'Shopping & retail (ai)',
    'VAT and tax on wages': 'Payroll & crew (ai)',
    'Place de port': 'Berthing & port (ai)',
    ...{ 'Berth January': yard, Refit: yard },
  });
});

// The payslip outranks even a remembered category for the merchant, but only while the link lasts.
test('what is tied to a payslip is pay, until a person takes it off', async () => {
  await startOfflineCore();
  const bank = addLocalBank();
  rememberMerchantCategory('Lav', 'Berthing & port');
  const [berth, payslip] = [
    addPayment(bank, 'berth', 100, { partnerName: 'Lav' }),
    addDocument(bank, { document_type: 'payslip' }),
  ];
  // The same row is filed three times, so a pass must reconsider an answer that is already stored
  // when its documents change.
  const categoryNow = async () => {
    await categorizeStored(bank);
    return verdicts(bank).berth;
  };
  expect(await categoryNow()).toBe('Berthing & port (cache)');
  linkDocument(payslip, berth);
  expect(await categoryNow()).toBe('Payroll & crew (structural)');
  unlinkAllForInvoice(payslip);
  expect(await categoryNow()).toBe('Berthing & port (cache)');
});

// Both payments have the same words and differ in who issued the credit note, so the vendor has to
// decide.
test('what our own credit note gives back is no cost, but what a supplier’s has lowered is one', async () => {
  await startOfflineCore();
  const bank = addLocalBank('Aegean Charter');
  const merchants = { Kessler: 'Other', Lav: 'Maintenance & repairs' } as const;
  for (const [partnerName, category] of Object.entries(merchants)) {
    rememberMerchantCategory(partnerName, category);
    // For Kessler the vendor is the bank's own company, so the payment gives charter money back.
    // For Lav it is the supplier, and the payment remains a cost.
    const vendor = { name: partnerName === 'Kessler' ? 'Aegean Charter' : partnerName };
    const parsed_json = JSON.stringify({ vendor, buyer: { name: 'Somebody' } });
    const creditNote = addDocument(bank, { document_type: 'credit_note', vendor_name: vendor.name, parsed_json });
    linkDocument(creditNote, addPayment(bank, partnerName, 100, { partnerName, narrative: 'Cabin 2 cancelled' }));
  }
  await categorizeStored(bank);
  expect(verdicts(bank)).toEqual({
    Kessler: 'Charter & revenue (structural)',
    Lav: 'Maintenance & repairs (cache)',
  });
});

test('a payment that its bank lists after it was sent for an invoice is what the invoice says', async () => {
  const { bridge, clock } = await startOfflineCore();
  const bank = addLocalBank();
  const lineItems = [{ description: 'Antifouling', total: 100, category: 'Maintenance & repairs' }];
  // The payment is not in the store yet, so the link holds only its id. The invoice's category has
  // to wait until the bank lists it.
  linkDocument(addDocument(bank, { parsed_json: JSON.stringify({ lineItems }) }), 'sent', { by: 'auto' });
  // Lets the timed work run once while the payment is missing. That must not use up the invoice's
  // answer, which is due after the payment has arrived.
  await clock.advance(MINUTE_MS);
  addPayment(bank, 'sent');
  await clock.advance(MINUTE_MS);
  expect(verdicts(bank)).toEqual({ sent: 'Maintenance & repairs (invoice)' });
  // A choice and then its withdrawal. The row must go back to the invoice, not to an empty
  // category or to the rules.
  for (const category of ['Insurance', null]) await bridge.bankSetCategory(bank, 'sent', category);
  await clock.advance(MINUTE_MS);
  expect(verdicts(bank)).toEqual({ sent: 'Maintenance & repairs (invoice)' });
});

test('a person chooses a known category, or hands the row back to the rules', async () => {
  const core = await startOfflineCore();
  const bank = addLocalBank();
  upsertTransactions(bank, [bankTransaction({ id: 7, feeName: 'Monthly fee' })]);
  // An unknown name is refused with an error, so it can't reach the row.
  await expect(core.bridge.bankSetCategory(bank, 7, 'Toys')).rejects.toThrow('Unknown category: Toys');
  expect(await core.bridge.bankSetCategory(bank, 7, 'Insurance')).toBe('Insurance');
  expect(verdicts(bank)).toEqual({ 7: 'Insurance (manual)' });
  // The call returns null because no person's choice is left, but the row is already filed again
  // by its fee name, without a pass being started here.
  expect(await core.bridge.bankSetCategory(bank, 7, null)).toBeNull();
  expect(verdicts(bank)).toEqual({ 7: 'Banking fees (structural)' });
});

test('each merchant is one line, and an answer is read out of whatever surrounds it', () => {
  // The key has 59 letters and a blank, as when a long name is cut at 60 characters. A model tends
  // to drop the blank, so its answer has to be matched without it and still be returned under the
  // full key.
  const cutAtBlank = merchantItem(`${'A'.repeat(59)} `, bankTransaction({}), undefined);
  const invoiced = merchantItem('LAV', bankTransaction({ narrative: 'Berth\nJune', amount: 5 }), 'Lav');
  // The line break in the words becomes a blank, as one merchant must take one line of the
  // question. The amount of 5 gives 'IN', and the first line, which is not a merchant, is cut off.
  expect(question([invoiced]).split('\n').slice(1)).toEqual(['LAV | IN | [INVOICE] Lav | Berth June']);
  // Revolut's own words only name the party.
  const byRevolut = merchantItem('ANA', bankTransaction({ narrative: 'To Ana', reference: 'Salary May' }), undefined);
  expect(byRevolut.sample).toBe('To Ana · Salary May');
  // Equal words are shown once, and the bank's own reference is left out.
  const repeated = bankTransaction({ narrative: 'Salary May', reference: 'Salary May', bankReference: 'R-1' });
  expect(merchantItem('ANA', repeated, undefined).sample).toBe('Salary May');

  const entries = [
    { key: 'A'.repeat(59), category: 'FX' },
    { key: 'LAV', category: 'Boats' },
    { key: 'UNASKED', category: 'FX' },
  ];
  // Text around the list is ignored. 'Boats' is no known category and becomes 'Other', and a key
  // that wasn't asked about is dropped.
  expect(readAnswer(`Here: ${JSON.stringify(entries)}.`, [cutAtBlank, invoiced])).toEqual([
    [cutAtBlank.key, 'FX'],
    ['LAV', 'Other'],
  ]);
  // An answer cut off in its first entry gives nothing; one cut off later keeps the entries that
  // were complete.
  expect(readAnswer('[{"key": "LAV", "categ', [invoiced])).toEqual([]);
  expect(readAnswer('[{"key": "LAV", "category": "FX"}, {"key": "', [invoiced])).toEqual([['LAV', 'FX']]);
});

// The guests' gift works as a sum that payments to the crew use up, in order of date. Whatever it
// covers is passed on and counts against revenue, and the rest is ordinary pay.
test('what guests send for the crew is no cost once the crew has it, unlike the owner’s own gift', async () => {
  await startOfflineCore();
  const bank = addLocalBank();
  setCached('AZURE CHARTERS in', 'Charter & revenue', 'manual');
  for (const name of ['ANA BABIC', 'TOM REID']) setCached(name, 'Payroll & crew', 'ai');
  const toCrew = (id: string, partnerName: string, amount: number, date: string, narrative = 'Gratuity 8-15 July') =>
    bankTransaction({ id, partnerName, amount, date, narrative });
  const sent = { partnerName: 'Azure Charters', narrative: 'Crew gratuity, charter 8-15 July' };
  // Of the 3000.30 sent, Ana's 1000.10 and Tom's 2000.20 leave nothing, so 'more' is pay. 'before'
  // is earlier than the gift, and 'wages' is salary and takes nothing from it. The advance of 9000
  // must not count as a gift, or it would cover 'more' as well. The odd tenths have no exact
  // binary form, so rounding must not leave Tom's part uncovered.
  upsertTransactions(bank, [
    toCrew('before', 'Ana Babic', -500, '2026-07-01'),
    bankTransaction({ id: 'sent', ...sent, amount: 3000.3, date: '2026-07-16' }),
    bankTransaction({ id: 'advance', ...sent, narrative: 'APA and gratuity', amount: 9000, date: '2026-07-16' }),
    toCrew('wages', 'Ana Babic', -1000, '2026-07-18', 'Salary July with tips'),
    toCrew('ana', 'Ana Babic', -1000.1, '2026-07-18'),
    toCrew('tom', 'Tom Reid', -2000.2, '2026-07-19', 'Tips July'),
    toCrew('more', 'Tom Reid', -800, '2026-07-20', 'Tip from the owner'),
  ]);
  await categorizeStored(bank);
  const [pay, passedOn] = ['Payroll & crew (cache)', 'Charter & revenue (structural)'];
  expect(verdicts(bank)).toMatchObject({
    before: pay,
    wages: 'Payroll & crew (rule)',
    ana: passedOn,
    tom: passedOn,
    more: pay,
  });
  // A later pass doesn't give the same money away again.
  expect(await categorizeStored(bank)).toEqual({ classified: 0 });
  // A payslip says that the money was pay, so Ana's row leaves the gift. Tom's must stay as it is.
  linkDocument(addDocument(bank, { document_type: 'payslip' }), 'ana');
  await categorizeStored(bank);
  expect(verdicts(bank)).toMatchObject({ ana: 'Payroll & crew (structural)', tom: passedOn });
});

test('dollars that guests send for the crew are no cost once it has them in euros', async () => {
  await startOfflineCore();
  // At 1.25 dollars to the euro, the 5000 dollars sent are worth 4000 euros.
  keepRates({ latest: '2026-07-20', tables: { '2026-07-20': { USD: '1.25' } } });
  const bank = addLocalBank();
  setCached('AZURE CHARTERS in', 'Charter & revenue', 'manual');
  for (const name of ['ANA BABIC', 'TOM REID']) setCached(name, 'Payroll & crew', 'ai');
  const line = (id: string, partnerName: string, amount: number, currency = 'EUR') =>
    bankTransaction({ id, partnerName, amount, currency, date: '2026-07-20', narrative: 'Crew gratuity' });
  // The gifts come to 4000 and 1000 euros, 5000 in all, and the first three payments to 5020. The
  // 20 too many are within what the bank's better rate explains, but the 500 of '6 gift' is not.
  // All have one date, and the numbers in the ids show the order meant.
  upsertTransactions(bank, [
    line('1 sent', 'Azure Charters', 5000, 'USD'),
    line('2 sent', 'Azure Charters', 1000),
    // The bank gave a little more than the day's rate.
    line('3 ana', 'Ana Babic', -3000),
    line('4 tom', 'Tom Reid', -1020),
    line('5 ana', 'Ana Babic', -1000),
    line('6 gift', 'Tom Reid', -500),
  ]);
  await categorizeStored(bank);
  const passedOn = 'Charter & revenue (structural)';
  expect(verdicts(bank)).toMatchObject({
    '3 ana': passedOn,
    '4 tom': passedOn,
    '5 ana': passedOn,
    '6 gift': 'Payroll & crew (cache)',
  });
  // What a person files while a pass looks through the lines stands.
  setCategory(bank, '4 tom', 'Payroll & crew', 'ai');
  // Not awaited, so that the manual choice is made while the pass is under way. The row was set
  // back to a model's answer just before, which gives the pass something it would change, and it
  // must notice the new source before it writes.
  const pass = categorizeStored(bank);
  setCategory(bank, '4 tom', 'Payroll & crew', 'manual');
  await pass;
  expect(verdicts(bank)).toMatchObject({ '4 tom': 'Payroll & crew (manual)' });
});
