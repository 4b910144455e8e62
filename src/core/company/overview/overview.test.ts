/*
 * Runs the overview's figures against an offline core with a fixed clock and a small set of rows,
 * and compares what comes out of the summary, the chart facts, the coming dates and the needs.
 * Before each test one bank is set up with one account and one payment, and the expected numbers
 * build on those fixtures: a balance of EUR 25,000 and 100 paid out on 2026-06-10. The tests then
 * add rows of their own, and some change them and read again, so the order of the lines within a
 * test matters. Generators are run to their end with `atOnce`.
 */
import { beforeEach, expect, test } from 'vitest';
import { atOnce } from '#core/base/steps';
import { setCategory, upsertTransactions } from '#core/ledger/transactions';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { db } from '#core/store/db';
import { saveVatProfile } from '#core/vat/profile';
import type { VatProfileInput } from '#core/vat/profile/record';
import { cashSeries } from '#shared/chart-series/cash';
import { addDays, localDay } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { bankTransaction, walletAccount } from '#testing/fixtures/bank-records';
import { addBank, addLocalBank, insertRow } from '#testing/fixtures/store';
import { chartFactsOf, FACTS_DAYS, sharedChartFacts } from './chart-facts';
import { comingItems } from './coming';
import { overviewExtras } from './extras';
import { lastQuarter, overviewNeeds } from './needs';
import { overviewSummary } from './summary';

let mcId: number;

beforeEach(async () => {
  // Months count from 0, so this is 15 June. Noon in local time keeps the local day on the 15th in
  // whatever time zone the tests run.
  await startOfflineCore({ now: new Date(2026, 5, 15, 12).toISOString() });
  mcId = addBank();
  saveWalletAccounts(mcId, [walletAccount()]);
  upsertTransactions(mcId, [bankTransaction()]);
});

test('a move within the company changes balances, but is neither in nor out', () => {
  // A second bank of the same company: the summary below puts both under one client.
  const wise = addBank('Sea Holly Ltd · Wise', { bank_kind: 'wise' });
  saveWalletAccounts(wise, [walletAccount({ amount: -10 })]);
  upsertTransactions(mcId, [bankTransaction({ id: 'out', amount: -5000, partnerName: 'Sea Holly Ltd' })]);
  upsertTransactions(wise, [bankTransaction({ id: 'in', amount: 5000, partnerName: 'Sea Holly Ltd' })]);
  // An exchange and a hand-set internal transfer are moves within the company too, so neither may
  // show as money out.
  upsertTransactions(mcId, [bankTransaction({ id: 'exchange', amount: -300, isExchange: true })]);
  upsertTransactions(wise, [bankTransaction({ id: 'to the card', amount: -40 })]);
  setCategory(wise, 'to the card', 'Internal transfer', 'manual');
  // The total is 25,000 − 10. Of all the payments only the fixture's 100 counts as out. The
  // company is overdrawn because one of its banks is, though the other is not.
  expect(atOnce(overviewSummary())).toMatchObject({
    periodFrom: '2026-06-01',
    totalsByCurrency: { EUR: 24_990 },
    clients: [
      {
        id: mcId,
        label: 'Sea Holly Ltd',
        outByCcy: { EUR: 100 },
        overdrawn: true,
        banks: [{ overdrawn: false }, { bank: 'Wise' }],
      },
    ],
  });
  // Compared exactly and on its own, since an empty object inside `toMatchObject` would not rule
  // out further currencies.
  expect(atOnce(overviewSummary()).clients[0]?.inByCcy).toEqual({});
  // The net still holds every move: −5000 − 300 − 100 = −5400 at the first bank, and 5000 − 40 =
  // 4960 at the second.
  expect(atOnce(chartFactsOf(mcId))).toMatchObject({
    days: [
      { net: -5400, in: 0, out: 100 },
      { net: 4960, in: 0, out: 0 },
    ],
    spend: [{ k: 'Not categorised yet', a: 100, n: 1 }],
  });
});

// Of the first 8000 only the 5 that did not come back is spent. With the second 8000 and the
// fixture's 100 that makes 8105.
test('pay that came back and was sent again is money out once, with what the banks kept', () => {
  for (const [id, date, amount] of [
    ['closed', '2026-06-02', -8000],
    ['back', '2026-06-04', 7995],
    ['again', '2026-06-09', -8000],
  ] as const) {
    upsertTransactions(mcId, [bankTransaction({ id, date, amount, partnerName: 'Ana Horvat' })]);
    // The returned pay is categorised as a refund, and still may not appear as money in.
    setCategory(mcId, id, amount < 0 ? 'Payroll & crew' : 'Refunds', 'manual');
  }
  const [company] = atOnce(overviewSummary()).clients;
  expect([company?.inByCcy, company?.outByCcy]).toEqual([{}, { EUR: 8105 }]);
  // The net keeps the full amounts on their own days, as the balance did move; only `in` and `out`
  // leave out the pay that came back.
  expect(atOnce(chartFactsOf(mcId))).toMatchObject({
    days: [
      { d: '2026-06-02', net: -8000, in: 0, out: 5 },
      { d: '2026-06-04', net: 7995, in: 0, out: 0 },
      { d: '2026-06-09', net: -8000, in: 0, out: 8000 },
      { d: '2026-06-10', net: -100, in: 0, out: 100 },
    ],
    spend: [{ a: 5 }, { k: 'Payroll & crew', a: 8000, n: 1 }, { a: 100 }],
  });
});

// The account's 25,000 is already without the 40,000, so the balance of the 14th is found by
// adding it back: 65,000. The payment is still not counted as money out on the 15th.
test('what the bank dates tomorrow has left today’s balance, and was in yesterday’s', () => {
  upsertTransactions(mcId, [bankTransaction({ id: 'evening', date: '2026-06-16', amount: -40_000 })]);
  // `unreachable` throws, so a missing result fails the test here, and the type is no longer null
  // below.
  const charts = atOnce(chartFactsOf(mcId)) ?? expect.unreachable();
  expect(cashSeries(charts, 'EUR', '2026-06-14', '2026-06-15').values).toEqual([65_000, 25_000]);
  expect(charts.days.at(-1)).toMatchObject({ d: '2026-06-15', out: 0 });
});

test('the charts are summed up once, and anew after a payment', async () => {
  // `toBe` compares identity: the second call has to return the very same object, and not an equal
  // one summed up again.
  const before = await sharedChartFacts(mcId);
  expect(await sharedChartFacts(mcId)).toBe(before);
  upsertTransactions(mcId, [bankTransaction({ id: 'later' })]);
  expect((await sharedChartFacts(mcId))?.spend).toMatchObject([{ n: 2 }]);
});

test('the charts count each day of their two years once, and no other', () => {
  // Both ends are included, hence the 1. The turn of a year is in the list too, as a day could be
  // lost or counted twice there.
  const [first, last] = [addDays(localDay(), 1 - FACTS_DAYS), localDay()];
  const counted = [first, '2025-12-31', '2026-01-01', last];
  // One day before the range and one after it, which must both stay out.
  const days = [addDays(first, -1), ...counted, addDays(last, 1)];
  // A bank of its own, so that the fixture payment of `beforeEach` does not add a day.
  const bank = addLocalBank('Edge Ltd');
  upsertTransactions(
    bank,
    days.map((date, id) => bankTransaction({ id, date })),
  );
  expect(atOnce(chartFactsOf(bank))?.days.map(({ d }) => d)).toEqual(counted);
});

test('a split is scaled to the payment, until a person chooses another category', () => {
  // Three shares of 33.33 make 99.99 of a payment of 100, and the missing cent goes to the first.
  // Only two amounts are expected, as the share under Refunds is not listed as spending.
  for (const category of ['Fuel & bunkering', 'Insurance', 'Refunds']) {
    insertRow('category_allocations', {
      managed_client_id: mcId,
      transfer_id: 't-1',
      category,
      amount_cents: 3333,
      share: 0.33,
    });
  }
  expect(atOnce(chartFactsOf(mcId))?.spend.map(({ a }) => a)).toEqual([33.34, 33.33]);
  // The choice made by hand replaces the split, so the whole 100 stands under one category.
  setCategory(mcId, 't-1', 'Other', 'manual');
  expect(atOnce(chartFactsOf(mcId))?.spend).toMatchObject([{ k: 'Other', a: 100 }]);
});

test('an account that two Macs know counts once, and what is coming stands by its day until that has passed', () => {
  const managed_client_id = mcId;
  // A colleague's Mac read the bank before, and the network's copy of the account is still in the list.
  saveWalletAccounts(mcId, [walletAccount(), walletAccount({ id: 'acct:40012345' })]);
  expect(atOnce(overviewSummary()).totalsByCurrency).toEqual({ EUR: 25_000 });
  // Yesterday, today and 31 days ahead: the first has passed and is not listed, the second warns,
  // and the third is one day beyond the warning.
  for (const expiry_date of ['2026-06-14', '2026-06-15', '2026-07-16']) {
    insertRow('company_documents', { external_ref: expiry_date, managed_client_id, doc_type: 'Licence', expiry_date });
  }
  insertRow('payroll_runs', { managed_client_id, period: '2026-05' });
  // The failed one is not waiting, so two payments of 0.1 make the 0.2 expected below.
  for (const status of ['draft', 'pending', 'failed'])
    insertRow('outgoing_payments', { managed_client_id, amount: 0.1, currency: 'EUR', status });
  // The claim is found by its quoted text within the body, and its year by the date: 2025 makes it
  // due on 2026-09-30.
  const body = JSON.stringify({ date: '2025-03-01', lines: [{ recovery: 'refund-8th' }] });
  insertRow('vat_determinations', {
    managed_client_id,
    status: 'refund',
    inputs_hash: '',
    engine_version: '',
    law_version: '',
    body,
  });
  // This document gives the company books before the end of Q1 2026, without which there would be
  // no VAT run to list. Its reading time lies in the past, so `read` stays 0 today.
  insertRow('parsed_invoices', { managed_client_id, issue_date: '2025-03-01', parsed_at: '2025-03-02 09:00:00' });

  const extras = atOnce(overviewExtras(mcId, atOnce(chartFactsOf(mcId))));
  // Five items are as many as the list holds. The two of 2026-06-15 stand in the order in which
  // they were gathered.
  expect(extras.coming.map(({ date, label, tone }) => `${date} ${label} (${tone})`)).toEqual([
    '2026-05-28 Payroll May · draft (none)',
    '2026-06-15 Licence (warn)',
    '2026-06-15 Q1 2026 VAT run — prepare and keep it (warn)',
    '2026-07-16 Licence (none)',
    '2026-09-30 EU VAT refund claims for 2025 · 1 document (none)',
  ]);
  // Past its day a claim is lost, and comes no more.
  expect(comingItems(mcId, '2026-10-01', null).map(({ kind }) => kind)).toEqual(['payroll']);
  // The contract's pay day moves the due date of the same run from 28 to 15 May.
  insertRow('payroll_contracts', { managed_client_id, employee_name: 'Ana', pay_day: 15 });
  expect(comingItems(mcId, '2026-10-01', null)).toMatchObject([{ date: '2026-05-15', kind: 'payroll' }]);
  expect(extras).toMatchObject({
    needs: { paymentsWaiting: 2, paymentsAmount: { EUR: 0.2 } },
    spend: { period: 'Q2 2026', rows: [{ cents: 10_000 }] },
    balance: { accounts: [{ label: 'EUR ···· 2345' }] },
    today: { read: 0, matched: 0, typed: 1, waiting: 0 },
  });
  // The last two of the thirteen weeks: the fixture's payment of 10 June falls in the week that
  // began on Monday the 8th.
  expect(extras.flow?.weeks.slice(11)).toEqual([
    { from: '2026-06-08', inCents: 0, outCents: 10_000 },
    { from: '2026-06-15', inCents: 0, outCents: 0 },
  ]);
  // Point 89 is today, so point 84 is 10 June, the day of the first known payment; the day before
  // it has no known balance.
  expect(extras.balance?.points.slice(83, 85)).toEqual([null, 2_500_000]);
});

test('last month’s open payroll comes before this month’s, and one left long ago not at all', () => {
  // The two newest are January and December, so March is not even fetched at first.
  for (const period of ['2026-03', '2026-12', '2027-01'])
    insertRow('payroll_runs', { managed_client_id: mcId, period });
  // A function, so that the list is read anew after the update.
  const labels = () => comingItems(mcId, '2027-01-02', null).map(({ label }) => label);
  expect(labels()).toEqual(['Payroll December · draft', 'Payroll January · draft']);
  // With December approved, March becomes the second row fetched. It is earlier than the month
  // before January, and so it stays out.
  db().exec("UPDATE payroll_runs SET status = 'approved' WHERE period = '2026-12'");
  expect(labels()).toEqual(['Payroll January · draft']);
});

test('an unreadable table costs only its own figures', () => {
  // The needs and today's work both count rows of this table and become null, while the spending
  // comes from the chart facts and remains.
  db().exec('DROP TABLE vat_determinations');
  expect(atOnce(overviewExtras(mcId, atOnce(chartFactsOf(mcId))))).toMatchObject({
    needs: null,
    today: null,
    documentsTotal: 0,
    spend: { currency: 'EUR' },
  });
});

test('a company has no VAT run to keep of a quarter before its first payment or document', () => {
  // The fixture's only payment is of June, after the last quarter had ended.
  expect(overviewNeeds(mcId)?.vatRun).toBeNull();
  // The quarter's last day still counts as within it.
  upsertTransactions(mcId, [bankTransaction({ id: 'in March', date: '2026-03-31' })]);
  expect(overviewNeeds(mcId)?.vatRun).toMatchObject({ period: 'Q1 2026', ended: true });
  expect(overviewNeeds(addLocalBank('New Ltd'))).toMatchObject({ vatRun: null });
});

test('a private owner’s company is asked for VAT only until it has said so, or once it has a VAT number', () => {
  // Gives the company books in the last quarter; without them the run would be null whatever the
  // profile says.
  upsertTransactions(mcId, [bankTransaction({ id: 'in March', date: '2026-03-31' })]);
  const asksAfter = (profile: VatProfileInput) => {
    saveVatProfile(mcId, profile, null);
    return overviewNeeds(mcId)?.vatRun !== null;
  };
  // A registration brings the question back even for private use, and so does `taxable`. A profile
  // without an activity leaves it in doubt, and the company is asked.
  const registrations = [{ country: 'FR', vatNumber: 'FR40303265045' }];
  expect(asksAfter({ activity: 'private_use', deduction: 'none' })).toBe(false);
  expect(asksAfter({ activity: 'private_use', registrations })).toBe(true);
  expect(asksAfter({ activity: 'private_use', taxable: true })).toBe(true);
  expect(asksAfter({ activity: null })).toBe(true);
});

test('early in the year the last quarter is the year before’s', () => {
  // Month 1 is February, so the step back crosses the turn of the year.
  expect(lastQuarter(new Date(2025, 1, 10).getTime())).toEqual({
    label: 'Q4 2024',
    from: '2024-10-01',
    to: '2024-12-31',
  });
});
