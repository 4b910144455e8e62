/*
 * Runs the role homes through the bridge of an offline core and checks their figures against rows
 * put into its database. Each test starts from a new core at noon on 15 June 2026, with one bank
 * and one wallet account, so every day and sum below is relative to that. Rows are written partly
 * through the program's own stores and partly by plain inserts, where a state is needed that the
 * stores would not produce directly. Tests about time move the core's clock and read the same home
 * again, so the order of their steps matters.
 */
import { beforeEach, expect, test } from 'vitest';
import { toInfo } from '#core/bank/lease/records';
import { recordLeaseState } from '#core/bank/lease/state';
import { ensureDir } from '#core/base/files';
import { savePlan } from '#core/budget/by-category/plans';
import { upsertPlan } from '#core/budget/store/tables';
import { linkDocument } from '#core/documents/links';
import { FEE_KEY_END } from '#core/ledger/past-balances';
import { setCategory, upsertTransactions } from '#core/ledger/transactions';
import { saveWalletAccounts, saveWalletCards } from '#core/ledger/wallets';
import { approvalFingerprint } from '#core/payments/approval/fingerprint';
import { saveRecord } from '#core/sharing/records/local';
import { db, sql } from '#core/store/db';
import { keep as keepRates } from '#core/store/exchange-rates';
import { clientFolder } from '#core/store/managed-clients';
import { newPlanBody } from '#shared/budget/plan/bodies';
import { range, sum } from '#shared/collections';
import { DAY_MS } from '#shared/days';
import { type OfflineCore, startOfflineCore } from '#testing/core';
import { bankTransaction, walletAccount, walletCard } from '#testing/fixtures/bank-records';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { addBank, addLocalBank, COMPANY_UID, insertRow } from '#testing/fixtures/store';

let core: OfflineCore;
let mcId: number;

beforeEach(async () => {
  // Months count from zero, so this is 15 June. Local noon keeps the local day the same in nearly
  // all time zones.
  core = await startOfflineCore({ now: new Date(2026, 5, 15, 12).toISOString() });
  mcId = addBank();
  // The account's default balance of 25,000 EUR is the starting point of the cash and balance
  // figures below.
  saveWalletAccounts(mcId, [walletAccount()]);
});

/**
 * Inserts the row directly, so any status can be set without going through a bank. The defaults
 * describe an executed payment, which makes its IBAN a known one; fields come last and override
 * them.
 */
function pay(fields: Record<string, string | number | null> = {}): number {
  return insertRow('outgoing_payments', {
    managed_client_id: mcId,
    amount: 100,
    currency: 'EUR',
    status: 'executed',
    beneficiary_name: 'Riviera Bunkers',
    beneficiary_iban: 'DE89370400440532013000',
    ...fields,
  });
}

/**
 * A decision given here bears a fingerprint that fits no payment, so an approval counts as given
 * for an earlier form of it. To test a decision that holds, pass approval_json in fields, which
 * replaces this one.
 */
function askOwner(decision?: string, fields: Record<string, string | number | null> = {}): number {
  const decisions = decision ? [{ decision, at: '2026-06-14T10:00:00Z', fingerprint: 'of another amount' }] : [];
  return pay({
    status: 'awaiting_owner',
    approval_request_json: JSON.stringify({ at: '2026-06-13T08:00:00Z', note: 'For the refit' }),
    approval_json: JSON.stringify(decisions),
    ...fields,
  });
}

test('an unknown home is refused, and junk among the ids is passed over', async () => {
  const other = addLocalBank('Bluewater Ltd');
  await expect(core.bridge.roleHomeFacts('captain' as never)).rejects.toThrow('Unknown home');
  // A number written as text is accepted and the junk dropped. The bank from beforeEach must stay
  // out of the answer, as it was not asked for.
  const { companies } = await core.bridge.roleHomeFacts('today', { mcIds: [String(other), 'x'] as never });
  expect(companies.map(({ label }) => label)).toEqual(['Bluewater Ltd']);
});

test('whoever has no part in a company is told nothing of it, on a Mac where colleagues have', async () => {
  addDocument(mcId, { due_date: '2026-06-20' });
  // Once a colleague has access to the company and this person has none, the homes leave it out.
  // Before this row nobody's access was recorded.
  const access = { managed_client_id: mcId, company_uid: COMPANY_UID, person_uid: 'colleague', via: 'member' };
  insertRow('account_access', { ...access, abilities: '["member"]', state: 'active' });
  for (const kind of ['owner', 'fleet', 'today', 'close'] as const) {
    expect((await core.bridge.roleHomeFacts(kind)).companies).toEqual([]);
  }
});

test('a company’s banks are one company, found by any of them', async () => {
  const second = addBank('Sea Holly Ltd · Wise', { bank_kind: 'wise' });
  addLocalBank('another');
  saveWalletAccounts(second, [walletAccount({ amount: 10.1 }), walletAccount({ id: 2, currency: 'USD', amount: 5 })]);
  saveWalletCards(second, [walletCard({ balance: 0.2 }), walletCard({ id: 72, balance: null })]);
  // Asked by the second bank, the company still answers under the id of the first, which is its
  // primary one.
  const { companies } = await core.bridge.roleHomeFacts('today', { mcIds: [second] });
  // EUR adds up over both banks: 25,000 + 10.1 from the account + 0.2 from the card. The card
  // without a balance adds nothing, and dollars stay apart.
  expect(companies).toMatchObject([
    { mcId, label: 'Sea Holly Ltd', banks: 2, cash: { byCurrency: { EUR: 25_010.3, USD: 5 } } },
  ]);
  const all = await core.bridge.roleHomeFacts('owner');
  // A company without any wallet has null for cash, not zero, so that unknown is not shown as
  // empty.
  expect(all.companies.map(({ label, cash }) => [label, cash === null])).toEqual([
    ['another', true],
    ['Sea Holly Ltd', false],
  ]);
});

test('the owner’s transactions come once for overlapping ranges, with the company’s own moves marked', async () => {
  const wise = addBank('Sea Holly Ltd · Wise', { bank_kind: 'wise' });
  upsertTransactions(mcId, [
    bankTransaction({ id: 'fuel', date: '2026-06-12', partnerName: 'Riviera Bunkers', walletKind: 'card' }),
    bankTransaction({ id: 'out', amount: -5000, partnerName: 'Sea Holly Ltd' }),
    bankTransaction({ id: 'old', date: '2026-05-01' }),
  ]);
  upsertTransactions(wise, [bankTransaction({ id: 'in', amount: 5000, date: '2026-06-11' })]);
  const parts = [
    { category: 'Fuel & bunkering', amount: 75 },
    { category: 'Provisions & supplies', amount: 25 },
  ];
  for (const { category, amount } of parts) {
    const row = { managed_client_id: mcId, transfer_id: 'fuel', currency: 'EUR', invoice_ids: '[]' };
    // The allocations are stored in cents with a share of the whole: 75 EUR of 100 becomes 7500
    // and 0.75.
    insertRow('category_allocations', { ...row, category, amount_cents: amount * 100, share: amount / 100 });
  }
  // The 11th lies in two ranges, yet its transaction may come only once. The range that begins
  // with a word is ignored without spoiling the others.
  const ranges = [
    { from: '2026-06-11', to: '2026-06-12' },
    { from: '2026-06-10', to: '2026-06-11' },
    { from: 'yesterday', to: '2026-06-11' },
  ];
  const { companies } = await core.bridge.roleHomeFacts('owner', { ranges });
  expect(companies[0]?.txns).toEqual([
    { d: '2026-06-10', a: 5000, c: 'EUR', dir: 'out', cat: null, p: 'Sea Holly Ltd', own: true },
    { d: '2026-06-11', a: 5000, c: 'EUR', dir: 'in', cat: null, p: null, own: true },
    { d: '2026-06-12', a: 100, c: 'EUR', dir: 'out', cat: null, parts, p: 'Riviera Bunkers', card: true },
  ]);
  // Tells where the ledger begins, so it includes the May transaction that no range asked for.
  expect(companies[0]?.ledgerFrom).toBe('2026-05-01');
  // The 5000 moved between the company's banks is neither paid nor received, so the week shows
  // just the 100 EUR for fuel.
  expect(companies[0]?.extra).toMatchObject({
    week: { paidCount: 1, paid: { EUR: 100 } },
    series: { historyFrom: '2026-05-01', flow: { EUR: { in: Array(14).fill(0) } } },
  });
  // The balance is worked back from today's 25,000. At the end of 10 June it was 25,000 + 100 for
  // fuel - 5000 not yet arrived = 20,100. The series has 84 days, the last being today, so
  // position 38 is 45 days back: 1 May, the first day in the ledger.
  const balance = companies[0]?.extra?.series.balance.EUR ?? [];
  expect([balance.length, balance.findIndex((value) => value !== null), balance.at(-1), balance.at(-6)]).toEqual([
    84, 38, 25_000, 20_100,
  ]);
});

test('pay that came back is neither paid nor received, and what the bank dates tomorrow was held yesterday', async () => {
  // The first payment of 8000 returns the next day and is made again; only the second one stands.
  // The last is dated 16 June, a day after the test's today.
  for (const [id, date, amount] of [
    ['closed', '2026-06-10', -8000],
    ['back', '2026-06-11', 8000],
    ['again', '2026-06-12', -8000],
    ['evening', '2026-06-16', -40_000],
  ] as const) {
    upsertTransactions(mcId, [bankTransaction({ id, date, amount, partnerName: 'Ana Horvat' })]);
    setCategory(mcId, id, amount < 0 ? 'Payroll & crew' : 'Refunds', 'manual');
  }
  const ranges = [{ from: '2026-06-01', to: '2026-06-15' }];
  const { companies } = await core.bridge.roleHomeFacts('owner', { ranges });
  const { txns, extra } = companies[0] ?? expect.unreachable();
  // The payment and its return cancel out and are marked as own moves, while the repeated one is a
  // real expense.
  expect(txns.map(({ a, dir, own }) => [dir, a, own])).toEqual([
    ['out', 8000, true],
    ['in', 8000, true],
    ['out', 8000, undefined],
  ]);
  // The 40,000 is dated tomorrow, so it is not yet part of this week's payments.
  expect(extra?.week).toMatchObject({ paidCount: 1, paid: { EUR: 8000 } });
  const operator = await core.bridge.roleHomeFacts('today', { since: '2026-06-01T00:00:00Z' });
  // News goes by what has arrived in the ledger, so here the 40,000 does count: 8000 + 40,000.
  expect(operator.companies[0]?.extra?.since).toMatchObject({ inCount: 0, outCount: 2, out: { EUR: 48_000 } });
  const { flow, balance } = extra?.series ?? expect.unreachable();
  expect([sum(flow.EUR?.in ?? []), sum(flow.EUR?.out ?? [])]).toEqual([0, 8000]);
  // These are the days from 10 to 15 June, worked back from 25,000. Undoing the 40,000 gives
  // 65,000 for yesterday, and the returned 8000 shows as 73,000 on the 11th alone.
  expect(balance.EUR?.slice(-6)).toEqual([65_000 + 8000 - 8000, 73_000, 65_000, 65_000, 65_000, 25_000]);
});

test('the owner is told what the payment is for and whether the payee is known', async () => {
  const line = { description: 'Marine diesel', total: 200, category: 'Fuel & bunkering' };
  const source = addDocument(mcId, { invoice_number: 'F-7', parsed_json: JSON.stringify({ lineItems: [line] }) });
  const other = addLocalBank('Bluewater Ltd');
  // The same IBAN in small letters and with spaces, paid by another company: it must still count
  // as seen once.
  pay({ managed_client_id: other, beneficiary_iban: 'de89 3704 0044 0532 0130 00' });
  askOwner(undefined, { source_invoice_id: source, idempotency_key: 'fuel' });
  // With no IBAN the payee can be recognised only by name, which the bank writes in other
  // capitals.
  askOwner(undefined, { beneficiary_iban: null, beneficiary_name: 'berth ltd', idempotency_key: 'berth' });
  // Owed since last year, whose budget this one's is not.
  const late = addDocument(mcId, { issue_date: '2025-12-31', parsed_json: JSON.stringify({ lineItems: [line] }) });
  askOwner(undefined, { source_invoice_id: late, beneficiary_iban: null, idempotency_key: 'late' });
  upsertTransactions(mcId, [bankTransaction({ id: 'berth', partnerName: 'Berth Ltd' })]);
  // Gives the earlier berth payment its category, which the new payment then takes over from its
  // payee's history.
  sql(`UPDATE bank_transactions SET category = 'Port & marina'`).run();
  const lines = ['Fuel & bunkering', 'Port & marina'].map((category) => ({ category, annualCents: 40_000 }));
  // There is a plan for 2026 only, so the invoice of December 2025 finds no budget.
  savePlan(mcId, { fiscalYear: 2026, currency: 'EUR', lines });

  const { decide } = await core.bridge.roleHomeFacts('owner');
  // Each line has 400 EUR for the year. Fuel has nothing spent, so 100 / 400 = 0.25; the berth was
  // paid once already, so (100 + 100) / 400 = 0.5.
  expect(Object.values(decide)).toEqual([
    {
      invoiceNumber: 'F-7',
      invoiceChecked: false,
      budget: { category: 'Fuel & bunkering', used: 0.25 },
      iban: 'DE89370400440532013000',
      ibanSeen: 1,
    },
    {
      invoiceNumber: null,
      invoiceChecked: false,
      budget: { category: 'Port & marina', used: 0.5 },
      iban: null,
      ibanSeen: 0,
    },
    expect.objectContaining({ budget: null }),
  ]);
});

test('the fleet shows a payment until the owner has spoken about it as it stands, and then what they said', async () => {
  // Three ways to stand before the owner: never answered, approved in an earlier form, and asked
  // about. Only the last is out of the waiting list.
  askOwner();
  askOwner('approved', { beneficiary_name: 'Changed since' });
  askOwner('question', { beneficiary_name: 'Asked about' });
  for (const beneficiary_name of ['Declined first', 'Declined', 'Declined too']) {
    askOwner('declined', { beneficiary_name, approval_json: '[{"decision":"declined"}]' });
  }
  // Made from the very amount, currency and IBAN that pay inserts, so these approvals hold for the
  // payments as they stand.
  const fingerprint = approvalFingerprint({ amount: 100, currency: 'EUR', iban: 'DE89370400440532013000' });
  const approval_json = JSON.stringify([{ decision: 'approved', fingerprint }]);
  for (const beneficiary_name of ['Paid in the bank’s app', 'Approved first', 'Approved', 'Approved too']) {
    askOwner('approved', { beneficiary_name, approval_json });
  }
  // Begun more than a day ago. Without a bank state it was left unfinished, but one that the bank
  // reports as pending is on its way and is not mentioned.
  const begun = { status: 'pending', created_at: '2026-06-14 09:00:00' };
  pay({ ...begun, beneficiary_name: 'Left without its code' });
  pay({ ...begun, beneficiary_name: 'On its way', bank_state: 'pending' });
  // This one was only just begun, so it is not yet taken for abandoned.
  pay({ status: 'pending', beneficiary_name: 'Being made' });
  // What only waits in Wise has not made the payee known.
  const unpaid = { partnerAccount: 'DE89370400440532013000', state: 'INCOMING_PAYMENT_WAITING' };
  upsertTransactions(addLocalBank('Bluewater Ltd', { bank_kind: 'wise' }), [bankTransaction(unpaid)]);
  const { companies } = await core.bridge.roleHomeFacts('fleet');
  const waiting = companies.flatMap(({ waitingOwner }) => waitingOwner);
  expect(waiting.map(({ beneficiaryName }) => beneficiaryName)).toEqual(['Riviera Bunkers', 'Changed since']);
  const said = companies.flatMap(({ ownerSaid }) => ownerSaid);
  // Approvals come first although they were inserted last, because companyFacts puts
  // approvedToSend before ownerSaidOf. The payment named as paid in the bank's app does not
  // appear.
  expect(said.map(({ beneficiaryName, said: word }) => [beneficiaryName, word])).toEqual([
    ['Approved first', 'approved'],
    ['Approved', 'approved'],
    ['Approved too', 'approved'],
    ['Left without its code', 'unfinished'],
    ['Asked about', 'question'],
    ['Declined first', 'declined'],
    ['Declined', 'declined'],
    ['Declined too', 'declined'],
  ]);
  // The time is brought to one form with milliseconds. The payee's IBAN appears here only on
  // payments that have not gone out, so this counts as the first to it.
  expect(waiting[0]).toMatchObject({
    askedAt: '2026-06-13T08:00:00.000Z',
    askNote: 'For the refit',
    firstToPayee: true,
  });
});

test('a receipt is missing only where a payment lacks its document', async () => {
  // Each row is a bank status with an amount; the signs matter, as only money that went out can
  // lack a receipt.
  const rows = [
    ['no receipt', 'missing', -40],
    ['half of it', 'partial', -60],
    ['still to be checked', 'unverified', -500],
    ['money received', 'missing', 900],
  ] as const;
  upsertTransactions(
    mcId,
    rows.map(([id, , amount]) => bankTransaction({ id, amount })),
  );
  // The statuses are set after the insert, so that each row has exactly the one under test.
  const judge = sql('UPDATE bank_transactions SET compliance_status = ? WHERE transfer_id = ?');
  for (const [id, status] of rows) judge.run(status, id);
  const { companies } = await core.bridge.roleHomeFacts('fleet');
  // Of the payments, the missing and the partial one count, each in full: 40 + 60 = 100. The 500
  // has its document, though unchecked.
  expect(companies[0]?.undocumented).toMatchObject({ count: 2, byCurrency: { EUR: 100 } });
});

test('payroll moves on to the next month once everyone is paid', async () => {
  const payrollNow = async () => (await core.bridge.roleHomeFacts('fleet')).companies[0]?.payroll;
  expect(await payrollNow()).toBeNull();
  // The latest pay day of the crew is the one shown, here the 28th, and a contract without a pay
  // day still counts as crew.
  for (const pay_day of [25, 28, null]) {
    insertRow('payroll_contracts', { managed_client_id: mcId, employee_name: 'Ana', pay_day });
  }
  // This contract ended yesterday, so neither its person nor its pay day may show in the result.
  insertRow('payroll_contracts', {
    managed_client_id: mcId,
    employee_name: 'Left',
    end_date: '2026-06-14',
    pay_day: 1,
  });
  const run_id = insertRow('payroll_runs', { managed_client_id: mcId, period: '2026-06', status: 'approved' });
  expect(await payrollNow()).toEqual({ period: '2026-06', payDay: 28, crew: 3, run: 'approved', toPay: 0 });
  const employee = { managed_client_id: mcId, run_id, contract_id: 1, period: '2026-06' };
  // The run's only payslip is now paid. That completes June, even though the other contracts have
  // no payslip.
  insertRow('payroll_payslips', { ...employee, status: 'paid', transfer_id: 'salary' });
  expect(await payrollNow()).toMatchObject({ period: '2026-07', run: 'none' });

  // Whoever is still to be paid stays in sight, until the next pay day is near.
  insertRow('payroll_payslips', { ...employee, contract_id: 2, status: 'issued' });
  // It is now 2 July. An issued payslip holds June in view, and crew counts the run's payslips, no
  // longer the contracts.
  await core.clock.jump(17 * DAY_MS);
  expect(await payrollNow()).toMatchObject({ period: '2026-06', run: 'approved', crew: 2 });
  for (const table of ['payroll_runs', 'payroll_payslips']) sql(`UPDATE ${table} SET status = 'draft'`).run();
  expect(await payrollNow()).toMatchObject({ period: '2026-06', run: 'draft' });
  // On 22 July the pay day of the 28th is close enough for July to take over from the unfinished
  // June.
  await core.clock.jump(20 * DAY_MS);
  expect(await payrollNow()).toMatchObject({ period: '2026-07', run: 'none' });
  // So does a month that nobody has prepared.
  await core.clock.jump(10 * DAY_MS);
  expect(await payrollNow()).toMatchObject({ period: '2026-07', run: 'none' });

  // Who is owed pay of an earlier month is named again once everybody else has the later one.
  const payMonth = (period: string) => {
    const run = { managed_client_id: mcId, period };
    const later = { ...run, run_id: insertRow('payroll_runs', { ...run, status: 'approved' }) };
    insertRow('payroll_payslips', { ...later, contract_id: 1, status: 'paid', transfer_id: period });
  };
  sql("UPDATE payroll_runs SET status = 'approved'").run();
  // Sets June back to one person paid and one still owed, which is the debt the next steps bring
  // up again.
  sql("UPDATE payroll_payslips SET status = iif(contract_id = 1, 'paid', 'issued')").run();
  payMonth('2026-07');
  // With July done, the single payslip left open in June comes back.
  expect(await payrollNow()).toMatchObject({ period: '2026-06', toPay: 1 });
  // On 26 August the next pay day is near and goes before the old debt; once August is paid, June
  // returns.
  await core.clock.jump(25 * DAY_MS);
  expect(await payrollNow()).toMatchObject({ period: '2026-08', run: 'none' });
  payMonth('2026-08');
  expect(await payrollNow()).toMatchObject({ period: '2026-06', toPay: 1 });

  // So is a month that was passed over, but not one that was only looked at before the company paid from here.
  sql("DELETE FROM payroll_payslips WHERE period = '2026-07' OR status = 'issued'").run();
  sql("DELETE FROM payroll_runs WHERE period = '2026-07'").run();
  // A run without payslips from before the first paid month. It must not be taken for a gap, so
  // July is named and not May.
  insertRow('payroll_runs', { managed_client_id: mcId, period: '2026-05' });
  expect(await payrollNow()).toMatchObject({ period: '2026-07', run: 'none' });
  payMonth('2026-07');
  expect(await payrollNow()).toMatchObject({ period: '2026-09', run: 'none' });
  // Of two in a row, the later comes first.
  await core.clock.jump(92 * DAY_MS);
  // Each pair is the month just paid and the one named next. After November comes October, then
  // September, and only with no gap left December.
  for (const [paid, due] of [
    ['2026-11', '2026-10'],
    ['2026-10', '2026-09'],
    ['2026-09', '2026-12'],
  ] as const) {
    payMonth(paid);
    expect(await payrollNow()).toMatchObject({ period: due, run: 'none' });
  }
});

test('the last wages stay in sight while the crew serve their notice, and once they have left', async () => {
  const payrollNow = async () => (await core.bridge.roleHomeFacts('fleet')).companies[0]?.payroll;
  // The contract is marked as ended, but its last day is still two weeks ahead, so the person is
  // owed wages for June.
  const crew = { managed_client_id: mcId, status: 'ended', end_date: '2026-06-30', pay_day: 25 };
  const contract_id = insertRow('payroll_contracts', { ...crew, employee_name: 'Ana' });
  const last = { period: '2026-06', payDay: 25, crew: 1 };
  expect(await payrollNow()).toMatchObject({ ...last, run: 'none' });

  // Returns the payslip's id, so that the test can later mark that one as paid.
  const monthOfPay = (period: string, status: string) => {
    const run = { managed_client_id: mcId, period };
    const run_id = insertRow('payroll_runs', { ...run, status: 'approved' });
    return insertRow('payroll_payslips', { ...run, run_id, contract_id, status, transfer_id: period });
  };
  monthOfPay('2026-05', 'paid');
  // On 5 July the contract is over, yet June is still named because its wages have not been paid.
  await core.clock.jump(20 * DAY_MS);
  expect(await payrollNow()).toMatchObject({ ...last, run: 'none' });
  const payslip = monthOfPay('2026-06', 'issued');
  expect(await payrollNow()).toMatchObject({ ...last, run: 'approved', toPay: 1 });
  sql("UPDATE payroll_payslips SET status = 'paid' WHERE id = ?").run(payslip);
  // With the last wages paid and nobody employed, there is no further month to prepare.
  expect(await payrollNow()).toBeNull();
});

test('a paper that was renewed is not to be renewed, unlike one of two that bear one name', async () => {
  // Each row is a name, the day it expires and, where known, the day of issue. The list covers 30
  // days back and 60 ahead, so 16 May and 14 August are its outer days.
  const papers = [
    ['Class certificate', '2026-05-16'],
    ['Class certificate', '2027-05-16', '2026-04-20'],
    ['Insurance policy', '2026-06-30', '2025-07-01'],
    ['Insurance policy', '2027-02-20', '2026-02-20'],
    ['Radio licence', '2026-05-16'],
    ['Too long ago', '2026-05-15'],
    ['Later', '2026-08-15'],
    [null, '2026-07-01'],
    [null, '2026-07-02'],
  ] as const;
  for (const [index, [name, expiry_date, issue_date = null]] of papers.entries()) {
    insertRow('company_documents', {
      external_ref: `p-${index}`,
      managed_client_id: mcId,
      doc_type: 'Licence',
      name,
      expiry_date,
      issue_date,
    });
  }
  const { companies } = await core.bridge.roleHomeFacts('today');
  // The class certificate was issued anew shortly before the old one ran out, so the old one is
  // gone. The second insurance was issued months before the first expires, so it is a separate
  // policy and the first stays. Papers without a name go by their type and do not replace each
  // other.
  expect(companies[0]?.renewals.map(({ name, expiresOn }) => `${name} ${expiresOn}`)).toEqual([
    'Radio licence 2026-05-16',
    'Insurance policy 2026-06-30',
    'Licence 2026-07-01',
    'Licence 2026-07-02',
  ]);
  // The dashboard reaches further both ways, so it also names what lies just outside the home's
  // window, but it leaves out the renewed certificate too.
  const { expiring } = await core.bridge.dashboardSummary(mcId);
  expect(expiring.map(({ name }) => name)).toEqual([
    'Too long ago',
    'Radio licence',
    'Insurance policy',
    'Licence',
    'Licence',
    'Later',
  ]);
});

test('invoices to pay: what is open and due, and what is new about it', async () => {
  // Known by a payment of 504: an invoice of 500 is near enough to be nothing new, while one of
  // 510 is reported for its amount.
  pay({ beneficiary_name: 'Acme', amount: 504 });
  upsertTransactions(mcId, [
    bankTransaction({ id: 'chandler', partnerName: 'CHANDLERY S.R.L.', amount: -50.9 }),
    bankTransaction({ id: 'yard', partnerName: 'BRODOGRADILISTE PUNAT', amount: -500 }),
    bankTransaction({ id: 'rope', partnerName: 'Mar', amount: -500 }),
    bankTransaction({ id: 'fuel', partnerName: 'INA D.D.', amount: -500 }),
    bankTransaction({ id: 'berth', partnerName: 'ALIMOS BERTHS', amount: -500 }),
  ]);
  const invoice = (vendor_name: string, due_date: string, fields = {}) =>
    addDocument(mcId, { vendor_name, due_date, total: 500, ...fields });
  // The window runs from 1 May to 30 July, so this lies a day before it and "Too far" a day after
  // it.
  invoice('Too old', '2026-04-30');
  invoice('ACME d.o.o.', '2026-05-01');
  invoice('Acme Ltd', '2026-06-15', { total: 510 });
  // The bank shows 50.90 for this payee, close enough to 50 for the amount to pass as known.
  invoice('Chandlery', '2026-06-16', { total: 50 });
  invoice('Brodogradilište Punat d.o.o.', '2026-06-17');
  invoice('INA - Industrija nafte, d.d.', '2026-06-18');
  // The bank writes its name in other letters.
  invoice('Άλιμος', '2026-06-19');
  invoice('Nobody yet', '2026-07-30');
  // The first invoice does not make the payee known for the second: neither has been paid, so both
  // are reported.
  for (const day of ['2026-07-28', '2026-07-29']) invoice('Marina', day);
  invoice('Too far', '2026-07-31');
  invoice('Receipt', '2026-06-15', { document_type: 'receipt' });
  const paid = (id: string, amount: number, state = 'COMPLETED') =>
    addPayment(mcId, id, amount, { partnerName: 'Somebody', state });
  // A payment of 495 settles an invoice of 500, so a small shortfall does not keep it open.
  linkDocument(invoice('Matched', '2026-06-15'), paid('whole', 495));
  // What counts is the 200 that was really paid, not the 500 allocated to it, so 300 stays open.
  linkDocument(invoice('Paid in part', '2026-06-15'), paid('part', 200), { allocatedAmount: 500 });
  invoice('Paid in cash', '2026-06-15', { parsed_json: '{"import":{"paid_with":"cash"}}' });
  // A payment that waits for the owner covers the whole invoice, which therefore leaves the list.
  // A failed payment does not, and one for only a part leaves the invoice in full.
  pay({ source_invoice_id: invoice('Being paid', '2026-06-15'), amount: 500, status: 'awaiting_owner' });
  pay({ source_invoice_id: invoice('Payment failed', '2026-06-15'), status: 'failed' });
  pay({ source_invoice_id: invoice('Asked in part', '2026-06-15'), amount: 200, status: 'awaiting_owner' });
  // Money that only waits in Wise has not been paid, so the full 500 is still due.
  linkDocument(invoice('Waits in Wise', '2026-06-15'), paid('waits', 500, 'INCOMING_PAYMENT_WAITING'));
  // An invoice that the company issued itself is money to receive. This one is known by its VAT
  // determination, the next only by the seller's name.
  const sale = { managed_client_id: mcId, status: 'output', inputs_hash: '', engine_version: '', law_version: '' };
  insertRow('vat_determinations', {
    ...sale,
    invoice_id: invoice('A sale', '2026-06-15'),
    body: '{"direction":"sale"}',
  });
  // A colleague issued it, and its VAT has not been judged here yet.
  const reading = { vendor: { name: 'Sea Holly Ltd' }, buyer: { name: 'Azure Coast Charters' } };
  invoice('Sea Holly Ltd', '2026-06-15', { source: 'network', parsed_json: JSON.stringify(reading) });

  const { companies } = await core.bridge.roleHomeFacts('today');
  // Sorted by due day, and within a day in the order of insertion. The last value tells what is
  // new: nothing, the amount or the payee.
  expect(companies[0]?.toPay.map(({ supplier, amount, firstTime }) => [supplier, amount, firstTime])).toEqual([
    ['ACME d.o.o.', 500, null],
    ['Acme Ltd', 510, 'amount'],
    ['Paid in part', 300, 'payee'],
    ['Payment failed', 500, 'payee'],
    ['Asked in part', 500, 'payee'],
    ['Waits in Wise', 500, 'payee'],
    ['Chandlery', 50, null],
    ['Brodogradilište Punat d.o.o.', 500, null],
    ['INA - Industrija nafte, d.d.', 500, null],
    ['Άλιμος', 500, null],
    ['Marina', 500, 'payee'],
    ['Marina', 500, 'payee'],
    ['Nobody yet', 500, 'payee'],
  ]);
  // The invoice of 1 May is overdue, so the next due one is the first from today on.
  expect(companies[0]?.extra?.nextDue).toMatchObject({ supplier: 'Acme Ltd', dueDate: '2026-06-15' });
});

test('an invoice is still to pay once the owner has declined its payment', async () => {
  const declined = { status: 'awaiting_owner', approval_json: '[{"decision":"declined"}]' };
  pay({ source_invoice_id: addDocument(mcId, { due_date: '2026-06-20' }), ...declined });
  const { companies } = await core.bridge.roleHomeFacts('today');
  // The declined request would otherwise cover the invoice in full and hide it.
  expect(companies).toMatchObject([{ toPay: [{ amount: 100 }] }]);
});

test('an invoice is still to pay after a deposit in another currency, and no longer after the rest', async () => {
  // The rate of 10 June also serves the payments of the 12th, which have no table of their own.
  keepRates({ tables: { '2026-06-10': { USD: '1.10' } }, latest: null });
  const invoice = addDocument(mcId, { due_date: '2026-06-20', total: 500 });
  const toPay = async () => (await core.bridge.roleHomeFacts('today')).companies[0]?.toPay.map(({ amount }) => amount);
  const payInDollars = (id: string, amount: number) =>
    linkDocument(invoice, addPayment(mcId, id, amount, { currency: 'USD', date: '2026-06-12' }));
  payInDollars('deposit', 200);
  // The 200 dollars are not subtracted, so the invoice shows its full amount until it is paid off.
  expect(await toPay()).toEqual([500]);
  // Together 550 dollars, which at 1.10 make exactly 500 EUR and settle the invoice.
  payInDollars('rest', 350);
  expect(await toPay()).toEqual([]);
  // Nobody could show that this one was paid.
  linkDocument(addDocument(mcId, { due_date: '2026-06-21' }), addPayment(mcId, 'dirhams', 400, { currency: 'AED' }));
  expect(await toPay()).toEqual([]);
  const inParts = addDocument(mcId, { due_date: '2026-06-22', total: 1000 });
  for (const currency of ['EUR', 'USD']) {
    linkDocument(inParts, addPayment(mcId, `part in ${currency}`, 300, { currency, date: '2026-06-12' }));
  }
  // Only the part in the invoice's own currency is subtracted: 1000 - 300 = 700. The dollars still
  // fall short of settling the rest.
  expect(await toPay()).toEqual([700]);
});

test('what is new since the person last looked', async () => {
  const wise = addBank('Sea Holly Ltd · Wise', { bank_kind: 'wise' });
  upsertTransactions(mcId, [bankTransaction({ id: 'seen' })]);
  // The clock moves before and after since is taken, so that no row shares its moment.
  await core.clock.advance(60_000);
  const since = new Date(core.clock.now()).toISOString();
  await core.clock.advance(60_000);
  upsertTransactions(mcId, [
    bankTransaction({ id: 'new', date: '2025-02-01', amount: -12.5 }),
    bankTransaction({ id: 'out', amount: -5000, partnerName: 'Sea Holly Ltd' }),
    // Earlier versions had no rows for fees.
    bankTransaction({ id: `seen${FEE_KEY_END}`, amount: -5 }),
  ]);
  // The bank was added since, so what it did before is no news.
  upsertTransactions(wise, [
    bankTransaction({ id: 'in', amount: 5000 }),
    bankTransaction({ id: 'history', date: '2024-03-01', amount: 700 }),
  ]);
  addDocument(mcId);
  // The decision is dated after the time of asking, so it counts among the decisions.
  askOwner('declined', { approval_json: JSON.stringify([{ decision: 'declined', at: '2027-01-01T00:00:00Z' }]) });
  const read = async (from?: string) => {
    const { companies } = await core.bridge.roleHomeFacts('today', { since: from });
    return companies[0]?.extra?.since;
  };
  // Only the 12.50 is news. The transfer between the company's banks, the fee of a payment already
  // seen and the new bank's history are left out of both sums and counts.
  expect(await read(since)).toEqual({
    since,
    in: {},
    out: { EUR: 12.5 },
    inCount: 0,
    outCount: 1,
    docsRead: 1,
    receipts: 0,
    decisions: 1,
  });
  // Text that is no date gives null for the whole part, not a count from the beginning.
  expect(await read('lately')).toBeNull();
});

test('a transfer that waits in Wise to be paid for has not left', async () => {
  const wise = addBank('Sea Holly Ltd', { bank_kind: 'wise' });
  saveWalletAccounts(wise, [walletAccount({ number: 'WISE-1', amount: 500 })]);
  upsertTransactions(wise, [
    bankTransaction({ id: 'old', amount: -5, date: '2026-04-01' }),
    bankTransaction({ id: 'paid', amount: -40, date: '2026-06-14' }),
    bankTransaction({ id: 'waits', amount: -90, date: '2026-06-14', state: 'INCOMING_PAYMENT_WAITING' }),
  ]);
  const { companies } = await core.bridge.roleHomeFacts('today');
  const { flow, balance } = companies[0]?.extra?.series ?? {};
  expect(flow?.EUR?.out.filter(Boolean)).toEqual([40]);
  // The two banks hold 25,000 + 500 today. Three days ago it was 40 more; adding back the waiting
  // 90 as well would wrongly give 25,630.
  expect([balance?.EUR?.at(-4), balance?.EUR?.at(-1)]).toEqual([25_540, 25_500]);
});

test('the set-up steps fit the company’s kind, and either budget will do', async () => {
  const stepsDone = async () => {
    const { companies } = await core.bridge.roleHomeFacts('owner');
    // Turned into an object, so a step that does not apply has to be absent; one that is present
    // but not done would fail the comparison.
    return Object.fromEntries(companies[0]?.extra?.setup.map(({ key, done }) => [key, done]) ?? []);
  };
  const nothing = { tolvik: true, bank: true, invoices: false, crew: false, payroll: false, vat: false, budget: false };
  expect(await stepsDone()).toEqual(nothing);
  // Stores a plan by lines where other tests use savePlan; this kind alone must complete the
  // budget step.
  upsertPlan(mcId, 'plan', 1, newPlanBody({ fiscal_year: 2026, kind: 'vessel' }));
  saveRecord(mcId, 'account_profile', { body: { entityType: 'holding' } });
  // A holding has no steps for crew and payroll, and a personal account has none for VAT either.
  expect(await stepsDone()).toEqual({ tolvik: true, bank: true, invoices: false, vat: false, budget: true });
  saveRecord(mcId, 'account_profile', { body: { entityType: 'personal' } });
  expect(await stepsDone()).toEqual({ tolvik: true, bank: true, invoices: false, budget: true });
  expect((await core.bridge.roleHomeFacts('close')).companies[0]?.vat).toBeNull();
});

test('a month is closed by its documents and by the questions that are still open', async () => {
  // Both ends of May are covered, and the transaction of 1 June shows that the next month stays
  // out.
  upsertTransactions(mcId, [
    bankTransaction({ id: 'done', date: '2026-05-01' }),
    bankTransaction({ id: 'card', date: '2026-05-31', walletKind: 'card', partnerName: 'Harbour Café' }),
    bankTransaction({ id: 'june', date: '2026-06-01' }),
  ]);
  sql(`UPDATE bank_transactions SET compliance_status = iif(transfer_id = 'done', 'complete', 'missing')`).run();
  const note = (transfer_id: string, at: string, own: number) =>
    insertRow('transaction_notes', {
      note_id: `${transfer_id} ${at}`,
      managed_client_id: mcId,
      transfer_id,
      body: 'Which trip?',
      own,
      client_created_at: at,
    });
  // The question on the card payment is the later of its two notes. The flag own tells the
  // person's notes from those of others.
  note('card', '2026-04-02T10:00:00.000Z', 0);
  note('card', '2026-06-02T10:00:00.000Z', 1);
  note('done', '2026-06-03T10:00:00.000Z', 0);
  note('elsewhere', '2026-06-01T10:00:00.000Z', 1);
  note('company', '2026-06-04T10:00:00.000Z', 1);
  // Makes the accountant's folder of the second quarter, for which the home then reports the VAT
  // as prepared.
  ensureDir(clientFolder(mcId, 'accountant', '2026-04-01_2026-06-30_Q2 2026'));

  const { month, companies, threads } = await core.bridge.roleHomeFacts('close');
  expect(month).toEqual({ from: '2026-05-01', to: '2026-05-31', name: 'May' });
  // Of May's two payments one has its documents and the other, made by card, lacks them. The last
  // question is of 4 June, so askedAt takes that day.
  expect(companies).toMatchObject([
    {
      documents: { done: 1, total: 2, missing: 1, cards: 1 },
      lastTxn: '2026-05-31',
      openQuestions: 2,
      askedAt: '2026-06-04T10:00:00.000Z',
      vat: { period: 'Q2 2026', prepared: true, kept: false },
    },
  ]);
  // The newest note decides the order. A thread remains even if its transaction is not in the
  // ledger, but the note on the company as a whole is not among them.
  expect(threads.map(({ transferId, notes }) => [transferId, notes.length])).toEqual([
    ['done', 1],
    ['card', 2],
    ['elsewhere', 1],
  ]);
  expect(threads[1]?.txn).toMatchObject({ partner: 'Harbour Café', amount: 100 });

  // The quarter before has a return to make, which nobody has kept.
  insertRow('vat_determinations', {
    managed_client_id: mcId,
    invoice_id: addDocument(mcId, { issue_date: '2026-02-10' }),
    status: 'review',
    inputs_hash: '',
    engine_version: '',
    law_version: '',
    body: '{"date":"2026-02-10"}',
  });
  const later = await core.bridge.roleHomeFacts('close');
  // The unfinished first quarter goes before the second, although the second is already prepared.
  expect(later.companies).toMatchObject([{ vat: { period: 'Q1 2026', kept: false } }]);
});

test('without a bank’s history of a quarter, the documents tell that its VAT is to be kept', async () => {
  const vat = async () => {
    const [company] = (await core.bridge.roleHomeFacts('today')).companies;
    return company?.vat;
  };
  addDocument(mcId, { issue_date: '2026-04-02' });
  addPayment(mcId, 'from a new bank', 100, { date: '2026-05-04' });
  // Neither the document nor the payment reaches back to the first quarter, so there is no sign of
  // a return to keep for it.
  expect(await vat()).toBeNull();
  // A document of February is enough to show that the company was active in the first quarter.
  addDocument(mcId, { issue_date: '2026-02-10' });
  expect(await vat()).toMatchObject({ period: 'Q1 2026', kept: false });
});

test('a crew receipt that was paid in cash is not left to match', async () => {
  for (const method of ['cash', 'card']) {
    const receipt = { managed_client_id: mcId, external_ref: method, status: 'imported', match_status: 'review' };
    const payload = JSON.stringify({ paid: { method } });
    insertRow('external_receipts', { ...receipt, payload, created_at: '2026-06-15 09:00:00' });
  }
  const { companies } = await core.bridge.roleHomeFacts('today');
  // Both arrived at the same moment, so the higher id comes first: the card, then the cash.
  expect(companies).toMatchObject([{ crew: [{ matched: false }, { matched: true }] }]);

  const receipt = { managed_client_id: mcId, status: 'imported', created_at: '2026-06-14 09:00:00' };
  for (const id of range(15)) insertRow('external_receipts', { ...receipt, external_ref: `week-${id}` });
  // The 15 from the day before join the two above, so the list has no limit below 17.
  expect((await core.bridge.roleHomeFacts('today')).companies[0]?.crew).toHaveLength(17);
});

test('a crew receipt that a colleague’s Mac has filed is listed once, as of its own day', async () => {
  const filed = (parsed_at: string) => addDocument(mcId, { source: 'network', parsed_at });
  const [today, lastMonth] = [filed('2026-06-15 08:00:00'), filed('2026-05-10 08:00:00')];
  // Two receipts share one document and must become one entry. The third was stored today, but its
  // document dates from last month, so it falls outside the week.
  for (const [index, invoice_id] of [today, today, lastMonth].entries()) {
    const receipt = { managed_client_id: mcId, external_ref: `receipt-${index}`, status: 'duplicate', invoice_id };
    insertRow('external_receipts', { ...receipt, created_at: '2026-06-15 09:00:00' });
  }
  const { companies } = await core.bridge.roleHomeFacts('today');
  // The document was read at 08:00 and the receipt stored at 09:00; the earlier of the two is
  // shown.
  expect(companies[0]?.crew).toMatchObject([{ invoiceId: today, receivedAt: '2026-06-15T08:00:00.000Z' }]);
  expect(companies[0]?.crew).toHaveLength(1);
});

test('an unreadable table costs a home only its own figures', async () => {
  addDocument(mcId, { issue_date: '2026-02-10' });
  // Each failed read must fall back to its own empty value while the balance, which needs neither
  // table, is still there.
  db().exec('DROP TABLE vat_determinations; DROP TABLE external_receipts');
  const { companies } = await core.bridge.roleHomeFacts('today');
  expect(companies).toMatchObject([
    { crew: [], toPay: [], vat: { toCheck: 0 }, extra: { nextDue: null, series: { balance: { EUR: {} } } } },
  ]);
});

test('nobody is told to remind themselves of the bank, or whoever gave it back', async () => {
  // Records a lease state for the bank and reads the fleet again, so one test can go through all
  // the states.
  const holderWith = async (status: 'held' | 'held-elsewhere' | 'free', lease: object = {}) => {
    const heldBy = toInfo({ user_label: 'Marco Ferri', ...lease });
    recordLeaseState(mcId, { status, safeguard: 'network', heldBy });
    return (await core.bridge.roleHomeFacts('fleet')).companies[0];
  };
  expect(await holderWith('held-elsewhere')).toMatchObject({ bankHolder: 'Marco Ferri', holdsBank: false });
  expect(await holderWith('held')).toMatchObject({ bankHolder: null, holdsBank: true });
  // The label is still on the lease, but the release makes its holder inactive, so nobody is
  // named.
  expect(await holderWith('free', { released_at: '2026-06-14T10:00:00Z' })).toMatchObject({ bankHolder: null });
});
