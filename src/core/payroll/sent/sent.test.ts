/*
 * Puts bank lines beside payslips and settlements and checks what then counts as paid. Four
 * answers are compared: the stored status, what sentPay finds owed in cents, what payrollRunsOf
 * hands to the budget, and what paidBefore tells whoever is about to pay. The tests hire people,
 * approve or issue their pay, add lines with upsertTransactions and ask again. A line added under
 * an id that exists replaces the old one, which several tests use to try variants. Statuses that
 * follow from links or new lines are updated in the background, so helpers that read them let the
 * clock and that work run first.
 */
import { describe, expect, test } from 'vitest';
import { combineRows } from '#core/bank/portal/combine';
import { backgroundIdle } from '#core/base/background';
import { payrollRunsOf } from '#core/budget/inputs/payroll';
import { linksOf } from '#core/documents/links';
import { setCategory, upsertTransactions } from '#core/ledger/transactions';
import { paidBefore } from '#core/payments/earlier';
import { getPayslip } from '#core/payroll/payslips/store';
import { sentPay } from '#core/payroll/sent';
import { autoReconcile } from '#core/reconcile/auto';
import { sql } from '#core/store/db';
import { keep as keepRates } from '#core/store/exchange-rates';
import type { BankTransaction } from '#shared/bank-records';
import type { CategorySource } from '#shared/categories';
import { sumBy } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import type { ContractInput } from '#shared/payroll/records';
import { connectBank } from '#testing/fixtures/bank';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addDocument } from '#testing/fixtures/documents';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { CREW_AGENCY, hire, MATE, PERIOD } from '#testing/fixtures/payroll';
import { USD_ACCOUNT } from '#testing/fixtures/portal';
import { startSignedIn } from '#testing/sign-in';

describe('what the banks show as paid', { timeout: 120_000 }, () => {
  test('a salary that was paid outside the app is owed until its payslip is matched to the payment, and never twice', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, clock } = core;
    const { id: runId } = await hire(core, {}, { employeeName: 'Bø' });
    await bridge.payrollRunApprove(mcId, runId);
    // Promise.all keeps the order of the ids, so the first document is Ana's and the second Bø's,
    // whichever is finished first.
    const papers = [1, 2].map(async (id) => (await bridge.payrollPayslipIssue(mcId, id)).documentId ?? 0);
    const [ana = 0, bo = 0] = await Promise.all(papers);
    const hers = { amount: -4500, partnerAccount: MATE.employeeIban };
    // Apart from 'hers' and 'his', these are near misses: the right account in the wrong month or
    // with a hundredth of the sum, and the right sum to a stranger. 'BO' has to be recognised as
    // Bø in spite of its capitals and the missing stroke.
    const lines: Partial<BankTransaction>[] = [
      { ...hers, id: 'hers' },
      { ...hers, id: 'in May', date: '2026-05-28' },
      { ...hers, id: 'taxi', amount: -45 },
      { id: 'stranger', amount: -4500, partnerAccount: 'DE89370400440532013000' },
      { id: 'his', amount: -4500, partnerName: 'BO' },
      { id: 'in dollars', amount: -5100, currency: 'USD', partnerName: 'BO' },
      { id: 'advance', amount: -500, currency: 'USD', partnerName: 'BO' },
    ];
    for (const line of lines) upsertTransactions(mcId, combineRows([bankTransaction(line)], null));
    // The status is written by background work that starts after a delay. Without the second on
    // the clock and the wait for idle, this would read the state from before the last link.
    const statuses = async () => {
      await clock.advance(1000);
      await clock.run(backgroundIdle());
      return sql<string>('SELECT status FROM payroll_payslips ORDER BY id').pluck().all();
    };
    const owed = () =>
      payrollRunsOf(mcId, { from: '2026-01-01', to: '2026-12-31', currency: 'EUR' }).map((item) => item.amount_minor);

    // Whoever adds documents may match them, and say what they like of it.
    for (const other of ['stranger', 'in May', 'taxi']) {
      // The allocated amount claims the full salary for each of the three lines, yet both payslips
      // stay issued: the claim of whoever links is not taken as proof of payment.
      await bridge.docLinksCreate(ana, other, { allocatedAmount: 4500 });
    }
    expect(await statuses()).toEqual(['issued', 'issued']);
    await bridge.docLinksCreate(ana, 'hers');
    await bridge.docLinksCreate(bo, 'his');
    expect(await statuses()).toEqual(['paid', 'paid']);
    expect(owed()).toEqual([]);
    // Taking the link away makes the pay owed again, though his line is still in the bank's
    // records. The list below shows it at once, without waiting for the background.
    await bridge.docLinksRemove(linksOf(bo)[0]?.id ?? 0);
    expect(await bridge.payrollRunsList(mcId)).toMatchObject([
      { payslips: [{ status: 'paid' }, { status: 'issued' }] },
    ]);
    expect(owed()).toEqual([450_000]);
    // At 1.13 dollars to the euro, 500 dollars are about 442 euros, a tenth of the salary, so
    // 'advance' leaves it issued. The 5100 dollars are about 4513 euros, which covers the 4500.
    keepRates({ latest: null, tables: { '2026-06-10': { USD: '1.13' } } });
    await bridge.docLinksCreate(bo, 'advance');
    expect(await statuses()).toEqual(['paid', 'issued']);
    await bridge.docLinksCreate(bo, 'in dollars');
    expect(await statuses()).toEqual(['paid', 'paid']);
  });

  test('a line of the bank pays no two salaries, unless it is their sum, and parts count together', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, clock } = core;
    await hire(core, {}, { employeeName: 'Bo', monthlyAmount: 3000, employeeIban: null });
    // June was computed first, so payslips 1 and 2 are June's and 3 and 4 are May's. The
    // destructuring below and the ids in the expectations depend on this order.
    await bridge.payrollRunCompute(mcId, '2026-05');
    const [anaInJune = 0, boInJune = 0, anaInMay = 0, boInMay = 0] = await Promise.all(
      [1, 2, 3, 4].map(async (id) => (await bridge.payrollPayslipIssue(mcId, id)).documentId ?? 0),
    );
    const hers = { date: '2026-05-28', partnerAccount: MATE.employeeIban };
    // The sums are chosen to fit: 'whole' is one salary of 4500, 'part' and 'rest' make 2000 +
    // 2500 = 4500, and 'both of his' is two months of 3000.
    const lines: Partial<BankTransaction>[] = [
      { ...hers, id: 'whole', amount: -4500 },
      { ...hers, id: 'part', amount: -2000, date: '2026-06-26' },
      { ...hers, id: 'rest', amount: -2500, date: '2026-06-29' },
      { id: 'both of his', amount: -6000, partnerName: 'Payroll' },
    ];
    for (const line of lines) upsertTransactions(mcId, combineRows([bankTransaction(line)], null));
    const paid = async () => {
      await clock.advance(1000);
      await clock.run(backgroundIdle());
      return sql<number>("SELECT id FROM payroll_payslips WHERE status = 'paid' ORDER BY id").pluck().all();
    };

    await bridge.docLinksCreate(anaInMay, 'whole');
    // The same line is now tied to two months. It counts once, for May, in which it was booked,
    // and June stays owed.
    await bridge.docLinksCreate(anaInJune, 'whole');
    expect(await paid()).toEqual([3]);
    await bridge.docLinksCreate(anaInJune, 'part');
    // An advance on July's pay is of the same sum.
    const advance = { contractId: 1, period: '2026-07', kind: 'advance', label: 'In cash', amount: 2000 } as const;
    // July's advance equals 'part', which was booked on 26 June. It must not draw that line away
    // from June, whose two parts are needed together.
    await bridge.payrollItemSave(mcId, advance);
    await bridge.docLinksCreate(anaInJune, 'rest');
    expect(await paid()).toEqual([1, 3]);
    // Without 'part' only 2500 of the 4500 is left, so June falls back to issued, while May keeps
    // its own line.
    await bridge.docLinksRemove(linksOf(anaInJune).find((link) => link.transfer_id === 'part')?.id ?? 0);
    expect(await paid()).toEqual([3]);
    // Tied to one payslip, 6000 is twice the pay and proves nothing. Only when both months are
    // tied to it does the sum fit, and then both become paid at the same time.
    await bridge.docLinksCreate(boInMay, 'both of his');
    expect(await paid()).toEqual([3]);
    await bridge.docLinksCreate(boInJune, 'both of his');
    expect(await paid()).toEqual([2, 3, 4]);
  });

  test.each<[what: string, payee: string, one: ContractInput, other: ContractInput]>([
    ['people', 'Payroll', {}, { employeeName: 'Bo', monthlyAmount: 3000, employeeIban: null }],
    ['contracts of one person', 'Ana Horvat', { endDate: '2026-06-15' }, { startDate: '2026-06-16' }],
  ])(
    'a transfer for two %s that is tied to one payslip leaves nothing owed on the other',
    async (_, partnerName, ...terms) => {
      const core = await startSignedIn({ companies: ['aurelia'] });
      const { bridge, mcId } = core;
      const { id } = await hire(core, ...terms);
      const issued = await Promise.all([1, 2].map((each) => bridge.payrollPayslipIssue(mcId, each)));
      await bridge.payrollRunApprove(mcId, id);
      // Outgoing money is negative, so this is the sum of both nets with its sign turned. For Ana
      // and Bo that is -(4500 + 3000) = -7500.
      const amount = -sumBy(issued, ({ net }) => net);
      upsertTransactions(mcId, [bankTransaction({ id: 'both', date: '2026-06-28', partnerName, amount })]);
      // Files every line in the table as pay. It has to follow the insert, as it only touches rows
      // that exist, and helpers that add lines repeat it each time.
      sql("UPDATE bank_transactions SET category = 'Payroll & crew'").run();
      // Only the first payslip is tied. That the second is covered too has to be found from the
      // sum.
      await bridge.docLinksCreate(issued[0]?.documentId ?? 0, 'both');
      expect(payrollRunsOf(mcId, { from: '2026-01-01', to: '2026-12-31', currency: 'EUR' })).toEqual([]);
      // The second payslip can still be drafted, as its status is not paid. The warning from
      // paidBefore is what keeps it from being paid twice.
      const { draft } = await bridge.payrollPayslipPayDraft(mcId, 2);
      expect(paidBefore({ ...draft, mcId })).toMatchObject({
        earlier: expect.stringContaining('for several salaries'),
      });
    },
  );

  test('a transfer for the crew may be less by an advance, or leave somebody out, whom the next one pays', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    // The salaries are 4000, 4101, 4202 and 4303, together 16,606. As all four differ, the amount
    // still owed shows who was left out.
    const people = ['Ana', 'Bo', 'Cy', 'Di'].map((employeeName, index) => {
      return { employeeName, employeeIban: null, monthlyAmount: 4000 + 101 * index };
    });
    await hire(core, ...people);
    const approve = async (period: string) => {
      const { id, payslips } = await bridge.payrollRunCompute(mcId, period);
      await bridge.payrollRunApprove(mcId, id);
      for (const payslip of payslips) await bridge.payrollPayslipIssue(mcId, payslip.id);
      return payslips;
    };
    // The date is also the id, so each call adds a line and the earlier ones stay. The result is
    // what is owed over all months together, in euros.
    const owedAfter = (amount: number, date: string, words = 'Payroll') => {
      const line = { id: date, date, amount: -amount, partnerName: words, narrative: words };
      upsertTransactions(mcId, [bankTransaction(line)]);
      sql("UPDATE bank_transactions SET category = 'Payroll & crew'").run();
      return sumBy(sentPay(mcId), ({ owed }) => owed) / 100;
    };

    await approve(PERIOD);
    // The next two sums are more than half of the 16,606 owed, but their words name something
    // other than salaries, so they take nothing off.
    expect(owedAfter(9000, '2026-06-20', 'Social security')).toBe(16_606);
    expect(owedAfter(9100, '2026-06-21', 'Tips of June')).toBe(16_606);
    // Ana's 700 changes nothing by itself. The batch below is 16,606 - 700 = 15,906, and with it
    // the 700 is understood as her advance, so the month is settled.
    expect(owedAfter(700, '2026-06-18', 'Ana')).toBe(16_606);
    expect(owedAfter(15_906, '2026-06-28')).toBe(0);

    const july = await approve('2026-07');
    // Ana, Bo and Cy together earn 12,303, so a batch of 12,300 is three euros short of their sum.
    // Di's 4303 is left whole, and the small difference is not left owed.
    expect(owedAfter(12_300, '2026-07-28')).toBe(4303);
    // All four are told of the batch, Di included, although the figures suggest that she was the
    // one left out.
    for (const { id } of july) {
      const { draft } = await bridge.payrollPayslipPayDraft(mcId, id);
      expect(paidBefore({ ...draft, mcId })).toMatchObject({ earlier: expect.stringContaining('€12,300.00 was paid') });
    }
    await approve('2026-08');
    // August's 16,606 and Di's 4303 from July make 20,909. The transfer is one euro more and
    // settles both.
    expect(owedAfter(20_910, '2026-08-28')).toBe(0);

    // Once some have been paid, it is most of what is still owed.
    await approve('2026-09');
    // This is under a third of the 16,606 owed now, but more than half of the 8505 that is left
    // once Ana and Bo are paid. It must not count at either time, so the figures below fall only
    // by the two salaries.
    expect(owedAfter(5000, '2026-09-10', 'Crew finders')).toBe(16_606);
    expect(owedAfter(4000, '2026-09-27', 'Ana')).toBe(12_606);
    expect(owedAfter(4101, '2026-09-28', 'Bo')).toBe(8505);
  });

  test('a batch that is not to the cent pays its own month, though some of an earlier one’s pay makes up its sum', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    // July's first, third and fourth salaries make 4000 + 4200 + 4300 = 12,500, exactly the batch
    // sent in August. With the bonus of 130, no three of August's do: the nearest make 12,530.
    const people = [4000, 4100, 4200, 4300].map((monthlyAmount, index) => {
      return { employeeName: `Crew ${index}`, employeeIban: null, monthlyAmount };
    });
    await hire(core, ...people);
    await bridge.payrollItemSave(mcId, {
      contractId: 1,
      period: '2026-08',
      kind: 'bonus',
      label: 'Season',
      amount: 130,
    });
    // The run that hire returned is neither approved nor issued here, so payOf leaves it out and
    // only these two months compete for the batch.
    for (const period of ['2026-07', '2026-08']) {
      const { id } = await bridge.payrollRunCompute(mcId, period);
      await bridge.payrollRunApprove(mcId, id);
    }
    upsertTransactions(mcId, [bankTransaction({ date: '2026-08-30', amount: -12_500, partnerName: 'Payroll' })]);
    sql("UPDATE bank_transactions SET category = 'Payroll & crew'").run();
    const owedFor = (month: string) =>
      sumBy(
        sentPay(mcId).filter(({ period }) => period === month),
        ({ owed }) => owed,
      ) / 100;
    // July stays owed in full, although three of its salaries fit to the cent.
    expect(owedFor('2026-07')).toBe(16_600);
    // A bound and not a sum, since August's total of 16,730 less 12,500 does not say who was left
    // out.
    expect(owedFor('2026-08')).toBeLessThan(5000);
  });

  test('one transfer may pay two months, as where somebody had no account yet in the first', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    // Both months are approved but no payslip is issued, so there is no document to link. The 9000
    // can be found only as 4500 twice, by her name and the sum.
    const runs = [await hire(core, {}), await bridge.payrollRunCompute(mcId, '2026-07')];
    for (const { id } of runs) await bridge.payrollRunApprove(mcId, id);
    upsertTransactions(mcId, [bankTransaction({ date: '2026-07-28', partnerName: 'Ana Horvat', amount: -9000 })]);
    sql("UPDATE bank_transactions SET category = 'Payroll & crew'").run();
    expect(sentPay(mcId).map(({ owed }) => owed)).toEqual([0, 0]);
  });

  test('a part of somebody’s pay may go home each month, with their expenses, and a guide’s fee is nobody’s pay', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    await hire(core, {}, { employeeName: 'Bo', employeeIban: null, monthlyAmount: 3000 });
    const send = (date: string, partnerName: string, amount: number) => {
      upsertTransactions(mcId, [bankTransaction({ id: `${date} ${partnerName}`, date, partnerName, amount: -amount })]);
      sql("UPDATE bank_transactions SET category = 'Payroll & crew'").run();
    };
    const owed = () => sentPay(mcId).map((each) => each.owed / 100);
    // June has no expenses, so 1800 + 2700 is exactly 4500. July's 1920 + 2700 = 4620 is 2.7%
    // more, beyond ROUNDED. Since sentHome wants at least one month without expenses, it accepts
    // the pair because of June.
    for (const [period, expenses] of [
      [PERIOD, 0],
      ['2026-07', 120],
    ] as const) {
      const { id } = await bridge.payrollRunCompute(mcId, period);
      await bridge.payrollRunApprove(mcId, id);
      send(`${period}-28`, 'Ana Horvat', 1800 + expenses);
      send(`${period}-29`, 'Maria Horvat', 2700);
      // He is still owed the rest, and the guide is paid in other weeks, too.
      send(`${period}-28`, 'Bo', 1600);
      // With Bo's 1600, the guide's 1450 makes 3050, within 2% of his 3000, in both months. But
      // only two of the guide's six lines lie near Bo's, which is not more than half, so sentHome
      // rejects the pair.
      for (const day of ['07', '14', '28']) send(`${period}-${day}`, 'Luka Guide', 1450);
    }
    // In the order of payOf: Ana and Bo in June, then both in July. Bo is owed 3000 - 1600 = 1400
    // each time.
    expect(owed()).toEqual([0, 1400, 0, 1400]);
  });

  test('no pass takes one month’s pay for another’s, and what came back is owed again', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, clock } = core;
    const people = ['Ana', 'Bo', 'Cy', 'Di'].map((employeeName, index) => {
      return { employeeName, employeeIban: null, monthlyAmount: 4500 + 200 * index, payDay: index === 0 ? 5 : 28 };
    });
    const { payslips } = await hire(core, ...people);
    const issued = [];
    for (const { id } of payslips) issued.push(await bridge.payrollPayslipIssue(mcId, id));
    // Only 'twice' and 'next' are filed as pay, as these two are never linked to a payslip. The
    // rest have to count by their links.
    const add = (line: Partial<BankTransaction>) => {
      upsertTransactions(mcId, [bankTransaction(line)]);
      // What is tied to a payslip is known to be pay without it.
      sql("UPDATE bank_transactions SET category = 'Payroll & crew' WHERE transfer_id IN ('twice', 'next')").run();
    };
    // Ana's and Bo's are for May, and came late.
    for (const [index, { employeeName, monthlyAmount }] of people.entries()) {
      // Only Cy's line quotes the reference of his payslip. The others carry just a name and a
      // sum, which fit any month.
      const narrative = index === 2 ? `Salary ${issued[index]?.ref}` : null;
      const date = index === 0 ? '2026-06-05' : '2026-06-20';
      add({ id: employeeName, partnerName: employeeName, amount: -monthlyAmount, date, narrative });
    }
    const paid = async () => {
      await clock.advance(1000);
      await clock.run(backgroundIdle());
      const [run] = await bridge.payrollRunsList(mcId);
      return run?.payslips.filter(({ status }) => status === 'paid').map(({ employeeName }) => employeeName);
    };

    // All four lines are linked, but only Cy's payslip becomes paid, since his line names it. A
    // link that was made automatically from name and sum alone does not settle the pay.
    expect(await clock.run(autoReconcile(mcId))).toMatchObject({ linked: 4 });
    expect(await paid()).toEqual(['Cy']);
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, issued[0]?.id ?? 0);
    // Although her status is still issued, whoever pays Ana now is told of the line that may have
    // been her salary.
    expect(paidBefore({ ...draft, mcId })).toMatchObject({ earlier: expect.stringContaining('4,500.00') });
    // The same pairs as before, now linked by a person. That decides it, and all four become paid.
    for (const { documentId, employeeName } of issued) await bridge.docLinksCreate(documentId ?? 0, employeeName);
    expect(await paid()).toEqual(['Ana', 'Bo', 'Cy', 'Di']);
    // Bo's 4700 comes back as 4688, twelve less. It still counts as his salary returned, so he is
    // owed again.
    add({ id: 'back', partnerName: 'Bo', amount: 4688, date: '2026-06-24' });
    // Reuses the id of Di's first line, which turns that line into a returned one instead of
    // adding another.
    add({ id: 'Di', partnerName: 'Di', amount: -5100, date: '2026-06-20', state: 'RETURNED' });
    // Ana gives back only what she was paid a second time.
    add({ id: 'twice', partnerName: 'Ana', amount: -4500, date: '2026-06-22' });
    // Ana was sent 4500 twice and gave back 4500 once, so one payment remains and she stays paid.
    add({ id: 'given back', partnerName: 'Ana', amount: 4500, date: '2026-06-24' });
    expect(await paid()).toEqual(['Ana', 'Cy']);
    add({ id: 'anew', partnerName: 'Bo', amount: -4700, date: '2026-06-24', time: '15:00' });
    // Bo's earlier link leads to the line that came back, so the new payment needs a link of its
    // own.
    await bridge.docLinksCreate(issued[1]?.documentId ?? 0, 'anew');
    expect(await paid()).toEqual(['Ana', 'Bo', 'Cy']);
    // Cy's next salary came back, which cost no fee as his first one did.
    add({ id: 'next', partnerName: 'Cy', amount: -4895, date: '2026-07-10' });
    // The 4895 is only five less than Cy's first 4900 and could pass for that with a fee taken
    // off. It equals 'next' to the cent, so it has to cancel that one, and June stays paid.
    add({ id: 'next back', partnerName: 'Cy', amount: 4895, date: '2026-07-12' });
    // Di was paid anew before the bank had booked what came back.
    add({ id: 'Di anew', partnerName: 'Di', amount: -5100, date: '2026-06-22' });
    // Di's first line is already marked as returned. This money belongs to that one, though 'Di
    // anew' is of the same sum and nearer in time, so the new payment has to stand.
    add({ id: 'Di back', partnerName: 'Di', amount: 5100, date: '2026-06-23' });
    await bridge.docLinksCreate(issued[3]?.documentId ?? 0, 'Di anew');
    expect(await paid()).toEqual(['Ana', 'Bo', 'Cy', 'Di']);
  });

  test('pay of the 28th is for its own month, in Records too', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, clock } = core;
    await bridge.payrollContractSave(mcId, MATE);
    // He earns as much, and has not been paid yet.
    const ivo = { employeeName: 'Ivo Horvat', employeeIban: FUEL_PAYMENT.beneficiaryIban, startDate: '2026-05-01' };
    // Ivo shares Ana's surname and her pay, and his contract starts in May. May's run therefore
    // has two payslips that one line of 4500 could fit, and the account has to decide.
    await bridge.payrollContractSave(mcId, { ...MATE, ...ivo });
    for (const period of ['2026-03', '2026-04', '2026-05']) {
      const { id, payslips } = await bridge.payrollRunCompute(mcId, period);
      await bridge.payrollRunApprove(mcId, id);
      for (const payslip of payslips) await bridge.payrollPayslipIssue(mcId, payslip.id);
      const hers = { partnerName: 'Ana Horvat', partnerAccount: MATE.employeeIban, narrative: 'Salary' };
      // The id of each line is its month, so the check below can compare a payslip's link with its
      // period directly. The narrative names no month.
      upsertTransactions(mcId, [bankTransaction({ ...hers, id: period, date: `${period}-28`, amount: -4500 })]);
    }
    await clock.run(autoReconcile(mcId));
    const owed = payrollRunsOf(mcId, { from: '2026-01-01', to: '2026-12-31', currency: 'EUR' });
    // The single 4500 is Ivo's for May. Ana's three months are settled by her three lines.
    expect(owed.map((item) => item.amount_minor)).toEqual([450_000]);
    const runs = await bridge.payrollRunsList(mcId);
    for (const { id, employeeName, period, documentId } of runs.flatMap(({ payslips }) => payslips)) {
      const tied = linksOf(documentId ?? 0).map((link) => link.transfer_id);
      expect(tied).toEqual(employeeName === 'Ivo Horvat' ? [] : [period]);
      const { draft } = await bridge.payrollPayslipPayDraft(mcId, id);
      // The comparison runs both ways: Ivo must get no warning, and each of Ana's payslips must
      // get one.
      expect(paidBefore({ ...draft, mcId }) === null).toBe(employeeName === 'Ivo Horvat');
    }
  });

  test('wages are known by an account that is no IBAN, whatever the bank calls its holder', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    // The contract writes the account with hyphens, while the bank gives bare digits. The name is
    // in Thai script and the bank's in Latin letters, so only the account can match.
    const { id } = await hire(core, { employeeName: 'อนันต์ วงศ์ไทย', employeeIban: '234-5-67890-1' });
    await bridge.payrollRunApprove(mcId, id);
    const owed = () => payrollRunsOf(mcId, { from: '2026-01-01', to: '2026-12-31', currency: 'EUR' }).length;
    const wages = { amount: -4500, date: '2026-06-28', partnerName: 'A WONGTHAI' };
    const send = (partnerAccount: string) =>
      upsertTransactions(mcId, [bankTransaction({ ...wages, id: partnerAccount, partnerAccount })]);
    // Differs from the real account in the last digit alone, so a near match must not count. The
    // account is also the id, which makes the next call add a second line.
    send('2345678902');
    expect(owed()).toBe(1);
    send('2345678901');
    expect(owed()).toBe(0);
  });

  test('a salary is paid in parts, under any words and in any currency, and owed until the last', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, clock } = core;
    // After the advance of 1500 the net pay is 6000 - 1500 = 4500, which is then sent as three
    // parts of 1500. Each part thus equals the advance and could be mistaken for it.
    await hire(core, { monthlyAmount: 6000 });
    // A part may be of its very sum.
    await bridge.payrollItemSave(mcId, {
      contractId: 1,
      period: PERIOD,
      kind: 'advance',
      label: 'In cash',
      amount: 1500,
    });
    await bridge.payrollPayslipIssue(mcId, 1);
    const { holder } = await connectBank(core);
    keepRates({ latest: null, tables: { '2026-06-15': { USD: '1.13' } } });
    const euros = { amount: 1500, fromAccount: FUEL_PAYMENT.fromAccount };
    // At 1.13, these 1695 dollars are worth 1500 euros, the same as the other parts.
    const dollars = { currency: 'USD', amount: 1695, fromAccount: USD_ACCOUNT.number };
    for (const [left, money] of [
      [4500, euros],
      [3000, { ...dollars, type: 'swift', beneficiaryBic: 'ZABAHR2X' }],
      [1500, euros],
    ] as const) {
      // A fresh draft for each part asks for what is left: 4500, then 3000, then 1500.
      const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);
      expect(draft.amount).toBe(left);
      const part = { ...draft, ...money, reference: `Up to ${left}` };
      const first = await pay(core, core, mcId, part);
      // A later part may be questioned because of the earlier ones. Passing back what was told
      // confirms it, and the payment goes through on the second call.
      if (first.status === 'paid_before') await pay(core, core, mcId, part, undefined, first.told);
      // Holds after the last part as well: having sent everything is not enough, and the status
      // changes only once the bank's history is fetched below.
      expect(getPayslip(mcId, 1)?.status).toBe('issued');
    }
    await clock.advance(MINUTE_MS);
    await clock.run(bridge.bankSyncHistory(mcId));
    expect(getPayslip(mcId, 1)?.status).toBe('paid');
    await expect(bridge.payrollPayslipPayDraft(mcId, 1)).rejects.toThrow('paid already');
    expect(holder.state.transfers).toHaveLength(3);
  });

  test('whoever pays a salary is told of wages that nobody has tied to it, and not of its advance', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    const people = [
      ['Ana', 4500],
      ['Bo', 3000],
      ['Cy', 2000],
    ] as const;
    await hire(
      core,
      ...people.map(([employeeName, monthlyAmount]) => ({ employeeName, monthlyAmount, employeeIban: null })),
    );
    await bridge.payrollItemSave(mcId, { contractId: 1, period: PERIOD, kind: 'advance', label: 'Cash', amount: 500 });
    const issued = await Promise.all([1, 2, 3].map((id) => bridge.payrollPayslipIssue(mcId, id)));
    // Lines are of 12 June unless a date is given. Each call files the whole table as pay again,
    // which also undoes a category set by hand in between.
    const add = (line: Partial<BankTransaction>) => {
      upsertTransactions(mcId, [bankTransaction({ date: '2026-06-12', ...line })]);
      sql("UPDATE bank_transactions SET category = 'Payroll & crew'").run();
    };
    // Drafts are made anew for each payslip in issued, so the answers keep that order and grow by
    // one when a payslip is added later.
    const told = async () => {
      const drafts = await Promise.all(issued.map(({ id }) => bridge.payrollPayslipPayDraft(mcId, id)));
      return drafts.map(({ draft }) => paidBefore({ ...draft, mcId }));
    };

    // Ana's payslip has taken this 500 off already, leaving 4000. Neither the line alone nor its
    // link to the payslip is worth a warning.
    add({ id: 'advance', partnerName: 'Ana', amount: -500 });
    expect(await told()).toEqual([null, null, null]);
    await bridge.docLinksCreate(issued[0]?.documentId ?? 0, 'advance');
    expect(await told()).toEqual([null, null, null]);
    // The payslip has one advance of 500, so a second line of that sum cannot be the same one. The
    // warning names the later date.
    add({ id: 'as much', partnerName: 'Ana', amount: -500, date: '2026-06-28' });
    expect(await told()).toMatchObject([{ earlier: expect.stringContaining('28 Jun') }, null, null]);
    sql("DELETE FROM bank_transactions WHERE transfer_id = 'as much'").run();
    // The three nets make 4000 + 3000 + 2000 = 9000. The line is 200 more, so everybody is told,
    // but with the doubt at the end of the message.
    add({ id: 'two of them', partnerName: 'Payroll', amount: -9200 });
    const about = { earlier: expect.stringMatching(/for several salaries .* may have been for something else.$/) };
    expect(await told()).toMatchObject([about, about, about]);
    // Who shares a transfer, nobody knows.
    add({ id: 'two of them', partnerName: 'Payroll', amount: -5000 });
    // Now 5000, which is exactly Bo's 3000 and Cy's 2000, so the doubt is gone. Ana is told as
    // well, though her pay is no part of that sum.
    const several = { earlier: expect.stringMatching(/^€5,000.00 was paid .*for several salaries on 12 Jun 2026.$/) };
    expect(await told()).toMatchObject([several, several, several]);
    // She was paid under her new name, at her new bank, and the payment is not filed as pay.
    const renamed = { employeeName: 'Ana Horvat', employeeIban: MATE.employeeIban };
    await bridge.payrollContractSave(mcId, { ...MATE, id: 1, ...renamed });
    add({ id: 'hers', partnerName: 'A. HORVAT', partnerAccount: MATE.employeeIban, amount: -4000 });
    sql("UPDATE bank_transactions SET category = 'Other' WHERE transfer_id = 'hers'").run();
    // A payment to Ana's own account takes precedence over the shared transfer in what she is
    // told, even though it is filed as something else.
    expect(await told()).toMatchObject([{ earlier: expect.stringContaining('€4,000.00 was paid') }, several, several]);
    sql("DELETE FROM bank_transactions WHERE transfer_id = 'two of them'").run();
    add({ id: 'a part', partnerName: 'Cy', amount: -800 });
    add({ id: 'taxis', partnerName: 'Cy', amount: -120 });
    add({ id: 'small', partnerName: 'Bo', amount: -250, narrative: 'Advance' });
    const small = { earlier: expect.stringContaining('€250.00 was paid') };
    const part = { earlier: expect.stringMatching(/^€800.00 was paid .* That may have been for something else.$/) };
    // An empty object matches whatever warning Ana still has, but not null. Bo's payslip has no
    // advance, so the word in the narrative does not hide the 250. For Cy the 800 is named and not
    // the taxis.
    expect(await told()).toMatchObject([{}, small, part]);
    // May's came late, and is as like June's.
    await bridge.payrollRunCompute(mcId, '2026-05');
    // Payslips 4 to 6 are May's, in the order of the people, so 6 is Cy's. It becomes the fourth
    // entry of what told returns.
    issued.push(await bridge.payrollPayslipIssue(mcId, 6));
    add({ id: 'late', partnerName: 'Cy', amount: -2000, date: '2026-06-20' });
    const late = { earlier: expect.stringContaining('€2,000.00 was paid') };
    // The line of 2000 fits Cy's June and May equally, so both of his payslips get the warning.
    expect(await told()).toMatchObject([{}, small, late, late]);
  });

  test.each([
    ['to her account', MATE.employeeIban],
    ['to her, as far as a bank tells that names no account', null],
  ])(
    'whoever pays a salary is told of a part that went %s, until somebody files it as something else',
    async (_, partnerAccount) => {
      const core = await startSignedIn({ companies: ['aurelia'] });
      const { bridge, mcId } = core;
      await hire(core, {});
      await bridge.payrollPayslipIssue(mcId, 1);
      // Half of her 4500, with no link and no category, so only the account or the name can give
      // it away.
      const part = { id: 'a half', partnerName: MATE.employeeName, partnerAccount, amount: -2250 };
      upsertTransactions(mcId, [bankTransaction({ ...part, date: '2026-06-12' })]);
      const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);
      const told = { earlier: expect.stringContaining('€2,250.00 was paid') };
      expect(paidBefore({ ...draft, mcId })).toMatchObject(told);
      // A category that was guessed does not silence the warning. Only the same category set by
      // hand does, which the last check shows.
      setCategory(mcId, 'a half', 'Other', 'ai');
      expect(paidBefore({ ...draft, mcId })).toMatchObject(told);
      setCategory(mcId, 'a half', 'Other', 'manual');
      expect(paidBefore({ ...draft, mcId })).toBeNull();
    },
  );

  test('whoever pays a salary is told of wages that were tied to a scan of its payslip', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    await hire(core, {});
    const { ref } = await bridge.payrollPayslipIssue(mcId, 1);
    // A second document that carries the payslip's reference and sum. The line is linked to this
    // one, so the payslip's own document has no link and the connection has to come from the
    // reference.
    const scan = addDocument(mcId, { invoice_number: ref, total: 4500, document_type: 'other' });
    upsertTransactions(mcId, [bankTransaction({ id: 'hers', amount: -4500, partnerAccount: MATE.employeeIban })]);
    await bridge.docLinksCreate(scan, 'hers');
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);
    expect(paidBefore({ ...draft, mcId })).toMatchObject({ earlier: expect.stringContaining('€4,500.00 was paid') });
  });

  test('whoever pays a payroll company’s settlement is told that its invoice has been paid', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    const providerId = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id;
    await hire(core, { providerId });
    await bridge.payrollSettlementIssue(mcId, 1);
    const { draft } = await bridge.payrollSettlementPayDraft(mcId, 1);
    // Each call adds a line and an invoice of the same sum and links the two. The settlement
    // itself is never linked, so it has to be recognised by the company and the amount.
    const told = async (amount: number) => {
      const line = { id: `${amount}`, amount: -amount, partnerName: CREW_AGENCY.name, date: '2026-06-28' };
      upsertTransactions(mcId, [bankTransaction(line)]);
      sql("UPDATE bank_transactions SET category = 'Payroll & crew'").run();
      await bridge.docLinksCreate(addDocument(mcId, { total: amount }), `${amount}`);
      return paidBefore({ ...draft, mcId });
    };
    // The draft is for 5350. A payment of 2000 is too far from that to be its invoice and gives no
    // warning.
    expect([draft.amount, await told(2000)]).toEqual([5350, null]);
    // The 5480 is 130 more than the settlement, about 2.4%. That is close enough to warn, but with
    // the doubt added.
    const earlier = /^€5,480.00 was paid .* That may have been for something else.$/;
    expect(await told(5480)).toMatchObject({ earlier: expect.stringMatching(earlier) });
    // The budget doesn't count it beside its invoice.
    expect(sentPay(mcId).map(({ owed }) => owed)).toEqual([0]);
  });

  test('pay is known by a name whose account has changed, and other money to the crew is no pay', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    const { id } = await hire(core, {}, { employeeName: 'Bo O’Neill', monthlyAmount: 3000, employeeIban: null });
    await bridge.payrollRunApprove(mcId, id);
    const hers = { partnerName: MATE.employeeName, partnerAccount: MATE.employeeIban };
    const elsewhere = { partnerAccount: 'DE89370400440532013000' };
    // Each call reuses the id 'line', so the variants replace each other and their sums never add
    // up. The result lists Ana first and then Bo, in euros.
    const owedAfter = (line: Partial<BankTransaction>, category: string, source: CategorySource) => {
      upsertTransactions(mcId, [bankTransaction({ id: 'line', date: '2026-06-28', ...line })]);
      setCategory(mcId, 'line', category, source);
      return sentPay(mcId).map(({ owed }) => owed / 100);
    };
    // Her name is enough although the account is another one and the line was guessed to be
    // something else.
    expect(owedAfter({ ...hers, ...elsewhere, amount: -4500 }, 'Other', 'ai')).toEqual([0, 3000]);
    expect(owedAfter({ ...hers, amount: -4400 }, 'Other', 'ai')).toEqual([100, 3000]);
    // The same line as before, but filed by hand as supplies. That decision outweighs name and
    // account, and her whole salary is owed again.
    expect(owedAfter({ ...hers, amount: -4400 }, 'Provisions & supplies', 'manual')).toEqual([4500, 3000]);
    // The 7200 is close to the 7500 that both earn together and is filed as pay, but it goes to an
    // office and not to the crew.
    const tax = { ...elsewhere, partnerName: 'Social security', amount: -7200 };
    expect(owedAfter(tax, 'Payroll & crew', 'ai')).toEqual([4500, 3000]);
    // Title, capitals and apostrophe differ from the contract. The 100 above his salary does not
    // make the amount owed negative.
    expect(owedAfter({ partnerName: 'MR BO ONEILL', amount: -3100 }, 'Payroll & crew', 'ai')).toEqual([4500, 0]);
    // With the expenses that she had, from another account.
    keepRates({ latest: null, tables: { '2026-06-28': { USD: '1.13' } } });
    // About 4956 euros at that rate, some 456 more than her salary, which still settles it and
    // leaves Bo's untouched.
    expect(owedAfter({ ...hers, currency: 'USD', amount: -5600 }, 'Other', 'ai')).toEqual([0, 3000]);
    // A bank may call her as nobody else does, and a part may go to her family.
    const short = { ...elsewhere, partnerName: 'A. Horvat' };
    expect(owedAfter({ ...short, amount: -4500 }, 'Payroll & crew', 'ai')).toEqual([0, 3000]);
    await bridge.payrollPayslipIssue(mcId, 2);
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 2);
    // The 4500 settles Ana's pay, so whoever pays Bo must not be warned because of it.
    expect(paidBefore({ ...draft, mcId })).toBeNull();
    // The same sum and category as before, but the payee resembles nobody on the payroll, so
    // nothing is settled.
    expect(owedAfter({ ...short, partnerName: 'Uniforms Ltd', amount: -4500 }, 'Payroll & crew', 'ai')).toEqual([
      4500, 3000,
    ]);
    upsertTransactions(mcId, [
      bankTransaction({ ...elsewhere, id: 'home', date: '2026-06-28', partnerName: 'Ivo', amount: -2700 }),
    ]);
    setCategory(mcId, 'home', 'Payroll & crew', 'ai');
    // Her 1800 and Ivo's 2700 make exactly 4500. This happens in one month only, which sentHome
    // would not accept, so the exact sum has to be enough here.
    expect(owedAfter({ ...hers, amount: -1800 }, 'Payroll & crew', 'ai')).toEqual([0, 3000]);
  });

  test('what an advance leaves of a salary may be the same sum, or nothing', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    await hire(core, {}, { employeeName: 'Bo' });
    // Ana's advance is half her salary, so the 2250 left equals the advance. Bo's takes all of
    // his, and with nothing left to pay his payslip becomes paid as soon as it is issued.
    for (const [contractId, amount] of [
      [1, 2250],
      [2, 4500],
    ] as const) {
      await bridge.payrollItemSave(mcId, { contractId, period: PERIOD, kind: 'advance', label: 'In cash', amount });
    }
    const [ana] = await Promise.all([1, 2].map((id) => bridge.payrollPayslipIssue(mcId, id)));
    const statuses = async () => (await bridge.payrollRunsList(mcId)).at(-1)?.payslips.map(({ status }) => status);
    expect(await statuses()).toEqual(['issued', 'paid']);
    const send = (id: string, date: string) =>
      upsertTransactions(mcId, [
        bankTransaction({ id, date, amount: -2250, partnerName: 'Ana Horvat', partnerAccount: MATE.employeeIban }),
      ]);
    // The draft is made once and used for all the questions below, so only the bank lines and
    // links change between them.
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);
    // She may have had the advance in cash, and this be the rest, whatever it is tied to.
    send('advance', '2026-06-12');
    const perhaps = {
      earlier: expect.stringMatching(/^€2,250.00 was paid .* 12 Jun 2026. That may have been for something else.$/),
    };
    expect(paidBefore({ ...draft, mcId })).toMatchObject(perhaps);
    await bridge.docLinksCreate(ana?.documentId ?? 0, 'advance');
    expect(paidBefore({ ...draft, mcId })).toMatchObject(perhaps);
    // Even with a link, one line of 2250 may be the advance that the payslip has already taken
    // off, so it does not settle the rest.
    expect(await statuses()).toEqual(['issued', 'paid']);
    // Sent late, it is as much as July's advance.
    const next = { contractId: 1, period: '2026-07', kind: 'advance', label: 'In cash', amount: 2250 } as const;
    await bridge.payrollItemSave(mcId, next);
    send('rest', '2026-07-03');
    // The line of 3 July is also as large as July's advance, but it still has to be reported as
    // possibly the rest of June.
    expect(paidBefore({ ...draft, mcId })).toMatchObject({ earlier: expect.stringContaining('3 Jul') });
    // Of two, the first was the advance.
    send('rest', '2026-06-18');
    expect(paidBefore({ ...draft, mcId })).toMatchObject({ earlier: expect.stringContaining('18 Jun') });
    // With the earlier line taken as the advance, this one is free to pay the remaining 2250, and
    // the link makes Ana's payslip paid.
    await bridge.docLinksCreate(ana?.documentId ?? 0, 'rest');
    expect(await statuses()).toEqual(['paid', 'paid']);
  });
});
