import { randomUUID } from 'node:crypto';
import { readFileSync, rmSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { combineRows } from '#core/bank/portal/combine';
import { backgroundIdle } from '#core/base/background';
import { payrollRunsOf } from '#core/budget/inputs/payroll';
import { keep as keepRates } from '#core/budget/network/rates';
import { linksOf } from '#core/documents/links';
import { listInvoices } from '#core/documents/lists';
import { categoryOf, upsertTransactions } from '#core/ledger/transactions';
import { recordIdFor } from '#core/network/keys';
import { approvalFingerprintV2 } from '#core/payments/approval/fingerprint';
import { paidBefore } from '#core/payments/earlier';
import { recordIntent } from '#core/payments/intents';
import { autoReconcile } from '#core/reconcile/auto';
import { payQzid } from '#core/sharing/program-ids';
import { payrollFor, payslipsOf } from '#core/statements/tax-pack/payroll';
import { sql } from '#core/store/db';
import { updateConnectorSecrets } from '#core/store/secret-files';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import type { BankTransaction } from '#shared/bank-records';
import { HOUR_MS, MINUTE_MS } from '#shared/days';
import type { ContractInput, PayrollDraft } from '#shared/payroll/records';
import { connectBank, signInToBank } from '#testing/fixtures/bank';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { CREW_AGENCY, MATE } from '#testing/fixtures/payroll';
import { USD_ACCOUNT } from '#testing/fixtures/portal';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '#testing/fixtures/revolut';
import { insertRow } from '#testing/fixtures/store';
import { bankTransaction } from '#testing/ledger';
import { readPdf } from '#testing/pdf';
import { type SignedInCore, startSignedIn } from '#testing/sign-in';
import { AURELIA, FROM_COLLEAGUE } from '#testing/sync-log';
import { startVaultDevices } from '#testing/vault';
import { sentPay } from '../sent';
import { issuePayslip } from '.';
import { getPayslip } from './store';

const PERIOD = '2026-06';

/** Signs contracts, and answers them with the month's run. */
async function hire({ bridge, mcId }: SignedInCore, ...changes: ContractInput[]) {
  for (const change of changes) await bridge.payrollContractSave(mcId, { ...MATE, ...change });
  return bridge.payrollRunCompute(mcId, PERIOD);
}

async function payFromPortal(core: SignedInCore, { draft }: PayrollDraft) {
  await connectBank(core);
  const outcome = await pay(core, core, core.mcId, { ...draft, fromAccount: FUEL_PAYMENT.fromAccount });
  if (outcome.status !== 'executed') throw new Error(JSON.stringify(outcome));
  return outcome.payment;
}

async function complianceOf({ bridge, clock }: SignedInCore, bankId: number, transferId: string | null | undefined) {
  await clock.advance(MINUTE_MS);
  await clock.run(bridge.bankSyncHistory(bankId));
  await clock.advance(MINUTE_MS);
  await backgroundIdle();
  return (await bridge.complianceGet(bankId, transferId ?? ''))?.status;
}

describe('issuing and paying', { timeout: 120_000 }, () => {
  test('a payslip is printed once, verifies, is filed, and documents the transfer that pays it', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, sandbox, host } = core;
    await bridge.payrollVerifyPack(mcId, 'hr-2026', '2026-02', 'Anton Zammit');
    await hire(core, {
      employeeName: 'Ana Kovač',
      monthlyAmount: 3000,
      rulePack: 'hr-2026',
      payDay: 31,
      allowances: [
        { label: 'Seniority', amount: 200, taxable: true },
        { label: 'Food', amount: 150, taxable: false },
      ],
      deductions: [{ label: 'Cabin', amount: 50 }],
    });
    const item = { contractId: 1, period: PERIOD, label: 'Agreed' };
    await bridge.payrollItemSave(mcId, { ...item, kind: 'bonus', amount: 500 });
    await bridge.payrollItemSave(mcId, { ...item, kind: 'reimbursement', amount: 80, taxable: false });
    const { payslips } = await bridge.payrollItemSave(mcId, { ...item, kind: 'advance', amount: 100 });
    const id = payslips[0]?.id ?? 0;

    const issue = () => bridge.payrollPayslipIssue(mcId, id);
    const [issued, run, again] = await Promise.all([issue(), bridge.payrollRunCompute(mcId, PERIOD), issue()]);
    const ref = `QZY-${mcId}-202606-${id}`;
    expect(issued).toMatchObject({ status: 'issued', ref, pdfPath: expect.stringContaining('2026-06-Ana-Kova-') });
    expect([...run.payslips, again]).toEqual([issued, issued]);
    expect(host.shown.printed).toHaveLength(1);
    await expect(bridge.payrollItemRemove(mcId, 1)).rejects.toThrow('The payslip is already issued');

    const { pages, scanned } = await readPdf(issued.pdfPath ?? '');
    expect(pages[0]).toContain('Taxable base after allowances 2,360.00');
    expect(pages[0]).toContain('Statutory rates verified by Anton Zammit on 2026-06-15.');
    expect(sandbox.verifier.check(scanned ?? '')).toMatchObject({ verdict: 'verified', summary: { net: 2497.2 } });
    expect(listInvoices(mcId)).toMatchObject([{ invoiceNumber: ref, issueDate: '2026-06-30', total: 2497.2 }]);
    expect(await bridge.statementsIssued(mcId)).toMatchObject([{ label: 'Payslip · Ana Kovač · June 2026' }]);
    const statutory = payrollFor(payslipsOf(mcId, PERIOD, PERIOD), 'HR').lines;
    expect(statutory.map(({ code }) => code)).toEqual(['MIO_I', 'MIO_II', 'INCOME_TAX', 'HZZO']);

    const salary = await bridge.payrollPayslipPayDraft(mcId, id);
    expect(salary.draft).toMatchObject({ type: 'sepa', reference: `Salary June 2026 — Ana Kovač — ${ref}` });
    const { id: paymentId, bankTransferId: transferId } = await payFromPortal(core, salary);
    expect(await complianceOf(core, mcId, transferId)).toBe('complete');

    await expect(bridge.payrollPayslipPayDraft(mcId, id)).rejects.toThrow('paid already');

    // Moved to a provider afterwards, she is not owed again.
    const providerId = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id;
    expect(await hire(core, { id: 1, providerId })).toMatchObject({
      payslips: [{ status: 'paid', paymentId, transferId, net: 2497.2, settlementId: null }],
      settlements: [],
    });
  });

  test('a salary that waits at Revolut is owed to no provider, and is paid and documented once it is sent', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, clock } = core;
    const { business } = addCompanyBusiness(core);
    const bankId = await connectRevolut(core, mcId, business);
    updateConnectorSecrets(bankId, (secrets) => Object.assign(secrets, { paymentsMode: 'bank_app' }));
    await hire(core, {});
    await bridge.payrollPayslipIssue(bankId, 1);
    const { draft } = await bridge.payrollPayslipPayDraft(bankId, 1);
    const waiting = await pay(core, core, bankId, { ...draft, fromAccount: REVOLUT_IBAN });
    expect(waiting.status).toBe('awaiting_bank');
    await expect(bridge.payrollPayslipPayDraft(bankId, 1)).rejects.toThrow('already under way');
    const providerId = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id;
    expect(await hire(core, { id: 1, providerId })).toMatchObject({
      payslips: [{ status: 'issued' }],
      settlements: [],
    });

    const sent = business.sendDraft();
    await clock.run(bridge.paymentRefreshAtBank(1));
    expect(getPayslip(mcId, 1)).toMatchObject({ status: 'paid', paymentId: 1, transferId: sent.id });
    expect(await complianceOf(core, bankId, sent.id)).toBe('complete');
    // Revolut's line says no more than "To Ana Horvat".
    await clock.run(bridge.bankCategorize(bankId));
    expect(categoryOf(bankId, sent.id)?.category).toBe('Payroll & crew');
  });

  test.each([
    ['has just paid', { state: 'sent', app_status: 'executed' }],
    ['cancelled in doubt', { state: 'cancelled', app_status: 'cancelled', error: 'The bank has not answered.' }],
  ])('a salary that another device %s is not paid again, not even from an open sheet', async (_what, logged) => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, sandbox, clock } = core;
    await hire(core, {});
    const { ref, documentId } = await bridge.payrollPayslipIssue(mcId, 1);
    // Whoever pays can put it in other words.
    const paid = { ...logged, reference: `Wages, ${ref}` };

    // A captain, who may not pay, says the same, and writes such a payment into the vault.
    const captain = { ...FROM_COLLEAGUE, personUid: DEMO_PEOPLE.captain.uid, type: 'pay' };
    const object = payQzid(recordIdFor(AURELIA, 'payment', 'pay:made up'));
    const row = { managed_client_id: mcId, idempotency_key: 'made up', source_invoice_id: documentId, error: 'Sent' };
    sandbox.network.log.write(AURELIA, { ...captain, object, state: { ...paid, idempotency_key: 'made up' } });
    sandbox.network.log.write(AURELIA, { ...captain, object: `qz:pay:${randomUUID()}`, state: paid });
    insertRow('outgoing_payments', { ...row, status: 'pending', amount: 4500, currency: 'EUR' });
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);

    sandbox.network.log.write(AURELIA, { type: 'pay', object: `qz:pay:${randomUUID()}`, state: paid });
    await expect(bridge.payrollPayslipPayDraft(mcId, 1)).rejects.toThrow('from another device');

    const { holder } = await connectBank(core);
    const changed = { fromAccount: FUEL_PAYMENT.fromAccount, reference: 'June' };
    const press = () => clock.run(pay(core, core, mcId, { ...draft, ...changed }));
    expect(await press()).toMatchObject({ status: 'invalid', problems: [expect.stringContaining('has been paid')] });
    expect(holder.state.transfers).toEqual([]);
  });

  test('a salary that another device issued under another number, and pays, is not paid again', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, sandbox } = core;
    await hire(core, {});
    await bridge.payrollPayslipIssue(mcId, 1);
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);
    const { holder } = await connectBank(core);
    const reference = draft.reference?.replace(/\d+$/, '7');
    const { beneficiaryIban: beneficiary_iban, amount } = draft;
    // Be it a part of it.
    const paid = { state: 'sent', app_status: 'executed', reference, beneficiary_iban, amount: amount / 3 };
    sandbox.network.log.write(AURELIA, { type: 'pay', object: `qz:pay:${randomUUID()}`, state: paid });
    await expect(bridge.payrollPayslipPayDraft(mcId, 1)).rejects.toThrow('from another device');
    // A recorded payment knows its payslip only by the document.
    const recorded = recordIntent(mcId, { ...draft, fromAccount: FUEL_PAYMENT.fromAccount }, 'recorded');
    expect(await pay(core, core, mcId, recorded, 'recorded')).toMatchObject({
      problems: [expect.stringContaining('from another device')],
    });
    expect(holder.state.transfers).toEqual([]);

    // Its row may never come, when whoever paid was removed from the company.
    await core.clock.advance(HOUR_MS);
    await signInToBank(core, core, mcId, holder);
    expect(await pay(core, core, mcId, recorded, 'recorded')).toMatchObject({
      earlier: expect.stringContaining('was paid from another device'),
    });
    expect(holder.state.transfers).toEqual([]);
  });

  test.each([
    ['words', { reference: 'Salary June 2026' }],
    ['number', {}],
  ])('two salaries whose payments bear the same %s are both paid', async (what, changed) => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    await hire(core, {}, { employeeName: 'Bo', employeeIban: FUEL_PAYMENT.beneficiaryIban });
    const { holder } = await connectBank(core);
    await bridge.payrollPayslipIssue(mcId, 1);
    // Another device numbers its payslips by its own ids.
    const number = (ref: string) => sql('UPDATE payroll_payslips SET ref = ?').run(ref);
    number(`QZY-${mcId}-202606-2`);
    expect(await bridge.payrollPayslipIssue(mcId, 2)).toMatchObject({ ref: `QZY-${mcId}-202606-3` });
    if (what === 'number') number(`QZY-${mcId}-202606-2`);
    for (const id of [1, 2]) {
      const { draft } = await bridge.payrollPayslipPayDraft(mcId, id);
      await pay(core, core, mcId, { ...draft, fromAccount: FUEL_PAYMENT.fromAccount, ...changed });
    }
    expect(holder.state.transfers).toHaveLength(2);
  });

  test('an approved salary that no settlement took is paid directly, whomever the contract names by now', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    const run = await hire(core, {});
    await bridge.payrollPayslipIssue(mcId, 1);
    const providerId = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id;
    await bridge.payrollRunApprove(mcId, run.id);
    await bridge.payrollContractSave(mcId, { ...MATE, id: 1, providerId });
    expect(await bridge.payrollPayslipPayDraft(mcId, 1)).toMatchObject({ draft: { amount: 4500 } });
  });

  test('a salary about which the owner was asked twice is paid once', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, sandbox, clock } = core;
    await hire(core, {});
    await bridge.payrollPayslipIssue(mcId, 1);
    const { holder } = await connectBank(core);
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);
    const salary = { ...draft, fromAccount: FUEL_PAYMENT.fromAccount };
    expect(await bridge.paymentAskOwner(mcId, salary)).toMatchObject({ ok: true });
    const underWay = expect.stringContaining('already under way');
    expect(await bridge.paymentAskOwner(mcId, salary)).toEqual({ ok: false, error: underWay });
    expect(await pay(core, core, mcId, salary)).toEqual({ status: 'invalid', problems: [underWay] });

    // Another device knows of the first request only minutes later.
    recordIntent(mcId, salary, 'asked from another device', '{}');
    const outcomes = [];
    for (const { paymentRecordId: parent_id, idempotencyKey } of await bridge.approvalsList(mcId)) {
      const fingerprint = approvalFingerprintV2({ ...salary, iban: salary.beneficiaryIban, paymentType: 'sepa' });
      const body = { decision: 'approved', fingerprint };
      sandbox.network.records.put(AURELIA, { record_id: randomUUID(), kind: 'approval', parent_id, body });
      await clock.advance(MINUTE_MS);
      outcomes.push((await pay(core, core, mcId, salary, idempotencyKey)).status);
    }
    expect(outcomes).toEqual(['executed', 'invalid']);
    expect(holder.state.transfers).toHaveLength(1);
  });

  test('whoever sends what waited for the owner or its bank is told of an account that its payee has changed since', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, sandbox, clock } = core;
    await hire(core, {}, { employeeName: 'Bo', employeeIban: null });
    await bridge.payrollPayslipIssue(mcId, 1);
    const { holder } = await connectBank(core);
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);
    const salary = { ...draft, fromAccount: FUEL_PAYMENT.fromAccount };
    const advance = { ...FUEL_PAYMENT, amount: 300, beneficiaryName: 'A. Horvat', beneficiaryIban: MATE.employeeIban };
    for (const payment of [salary, advance]) await bridge.paymentAskOwner(mcId, payment);
    const asked = await bridge.approvalsList(mcId);
    for (const { paymentRecordId: parent_id, version: fingerprint } of asked) {
      const body = { decision: 'approved', fingerprint };
      sandbox.network.records.put(AURELIA, { record_id: randomUUID(), kind: 'approval', parent_id, body });
    }
    await clock.advance(MINUTE_MS);
    const against = async () => (await bridge.paymentList(mcId)).map(({ otherAccount }) => otherAccount);
    expect(await against()).toEqual([null, null]);

    const employee = (await bridge.payrollEmployeesList(mcId)).find(({ fullName }) => fullName === 'Ana Horvat');
    await bridge.payrollEmployeeSave(mcId, { ...employee, iban: 'DE89370400440532013000' });
    const words = expect.stringContaining('but payroll has DE89 3704 0044 0532 0130 00 for Ana Horvat');
    expect(await against()).toEqual([words, words]);
    const draftOf = (key: string) => (key === asked[0]?.idempotencyKey ? advance : salary);
    for (const { idempotencyKey: key } of asked) {
      const first = await pay(core, core, mcId, draftOf(key), key);
      expect(first).toMatchObject({ status: 'paid_before', earlier: words });
      expect(holder.state.transfers).toEqual([]);
    }
    const [{ idempotencyKey: key = '' } = {}] = asked;
    const told = await pay(core, core, mcId, draftOf(key), key);
    const again = await pay(core, core, mcId, draftOf(key), key, told.status === 'paid_before' ? told.told : []);
    expect(again.status).toBe('executed');
  });

  test('a salary that the bank paid although its payment was cancelled is not paid again', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, sandbox, clock } = core;
    await hire(core, {});
    await bridge.payrollPayslipIssue(mcId, 1);
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);
    const { holder } = await connectBank(core);
    sandbox.dropNext('PATCH /authorize');
    const lost = await pay(core, core, mcId, { ...draft, fromAccount: FUEL_PAYMENT.fromAccount });
    expect(lost.status).toBe('indeterminate');
    await clock.run(bridge.paymentCancel(mcId, 1));
    await clock.advance(MINUTE_MS);

    await expect(clock.run(bridge.payrollPayslipPayDraft(mcId, 1))).rejects.toThrow('paid this salary before');
    expect(await bridge.payrollRunsList(mcId)).toMatchObject([{ payslips: [{ status: 'paid' }] }]);
    expect(holder.state.transfers).toHaveLength(1);
  });

  test('one statement and one payment settle a provider’s payslips, and nobody joins or leaves it later', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    const providerId = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id;
    const hands = ['Ana', 'Bo', 'Cy'].map((employeeName) => ({ employeeName, monthlyAmount: 1000, providerId }));
    expect((await hire(core, ...hands)).settlements).toMatchObject([{ payroll: 3000, fees: 1150, total: 4150 }]);
    // Cash that Ana had from the company: the provider pays her that much less.
    const advance = { contractId: 1, period: PERIOD, kind: 'advance', label: 'Cash on 5 June', amount: 100 } as const;
    expect((await bridge.payrollItemSave(mcId, advance)).settlements).toMatchObject([{ payroll: 3000, total: 4050 }]);
    await expect(bridge.payrollSettlementPayDraft(mcId, 1)).rejects.toThrow('before paying it');

    const { ref, pdfPath } = await bridge.payrollSettlementIssue(mcId, 1);
    const [page] = (await readPdf(pdfPath ?? '')).pages;
    expect(ref).toBe(`QZS-${mcId}-202606-1`);
    for (const words of [`Cy QZY-${mcId}-202606-3`, 'Payroll fee — 3 × 150.00 450.00', 'Total due 4,050.00 EUR']) {
      expect(page).toContain(words);
    }

    expect(await hire(core, { id: 1, employeeName: 'Ana' }, { employeeName: 'Di', providerId })).toMatchObject({
      settlements: [{ total: 4050 }],
      blocked: [{ employeeName: 'Di', reason: expect.stringContaining('already issued') }],
    });
    await expect(bridge.payrollPayslipPayDraft(mcId, 1)).rejects.toThrow('pay the provider settlement instead');

    const owed = await bridge.payrollSettlementPayDraft(mcId, 1);
    expect(owed.draft).toMatchObject({ amount: 4050, reference: `Payroll June 2026 — 3 employees — ${ref}` });
    const paid = { status: 'paid', transferId: (await payFromPortal(core, owed)).bankTransferId };
    expect(await bridge.payrollRunsList(mcId)).toMatchObject([{ settlements: [paid], payslips: [paid, paid, paid] }]);
  });

  test('a salary that was paid outside the app is owed until its payslip is matched to the payment, and never twice', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, clock } = core;
    const { id: runId } = await hire(core, {}, { employeeName: 'Bo' });
    await bridge.payrollRunApprove(mcId, runId);
    const papers = [1, 2].map(async (id) => (await bridge.payrollPayslipIssue(mcId, id)).documentId ?? 0);
    const [ana = 0, bo = 0] = await Promise.all(papers);
    const hers = { amount: -4500, partnerAccount: MATE.employeeIban };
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
    const statuses = async () => {
      await clock.advance(1000);
      await clock.run(backgroundIdle());
      return sql<string>('SELECT status FROM payroll_payslips ORDER BY id').pluck().all();
    };
    const owed = () =>
      payrollRunsOf(mcId, { from: '2026-01-01', to: '2026-12-31', currency: 'EUR' }).map((item) => item.amount_minor);

    // Whoever adds documents may match them, and say what they like of it.
    for (const other of ['stranger', 'in May', 'taxi']) {
      await bridge.docLinksCreate(ana, other, { allocatedAmount: 4500 });
    }
    expect(await statuses()).toEqual(['issued', 'issued']);
    await bridge.docLinksCreate(ana, 'hers');
    await bridge.docLinksCreate(bo, 'his');
    expect(await statuses()).toEqual(['paid', 'paid']);
    expect(owed()).toEqual([]);
    await bridge.docLinksRemove(linksOf(bo)[0]?.id ?? 0);
    expect(await bridge.payrollRunsList(mcId)).toMatchObject([
      { payslips: [{ status: 'paid' }, { status: 'issued' }] },
    ]);
    expect(owed()).toEqual([450_000]);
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
    await bridge.payrollRunCompute(mcId, '2026-05');
    const [anaInJune = 0, boInJune = 0, anaInMay = 0, boInMay = 0] = await Promise.all(
      [1, 2, 3, 4].map(async (id) => (await bridge.payrollPayslipIssue(mcId, id)).documentId ?? 0),
    );
    const hers = { date: '2026-05-28', partnerAccount: MATE.employeeIban };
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
    await bridge.docLinksCreate(anaInJune, 'whole');
    expect(await paid()).toEqual([3]);
    await bridge.docLinksCreate(anaInJune, 'part');
    // An advance on July's pay is of the same sum.
    const advance = { contractId: 1, period: '2026-07', kind: 'advance', label: 'In cash', amount: 2000 } as const;
    await bridge.payrollItemSave(mcId, advance);
    await bridge.docLinksCreate(anaInJune, 'rest');
    expect(await paid()).toEqual([1, 3]);
    await bridge.docLinksRemove(linksOf(anaInJune).find((link) => link.transfer_id === 'part')?.id ?? 0);
    expect(await paid()).toEqual([3]);
    await bridge.docLinksCreate(boInMay, 'both of his');
    expect(await paid()).toEqual([3]);
    await bridge.docLinksCreate(boInJune, 'both of his');
    expect(await paid()).toEqual([2, 3, 4]);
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
    const add = (line: Partial<BankTransaction>) => {
      upsertTransactions(mcId, [bankTransaction(line)]);
      // What is tied to a payslip is known to be pay without it.
      sql("UPDATE bank_transactions SET category = 'Payroll & crew' WHERE transfer_id IN ('twice', 'next')").run();
    };
    // Ana's and Bo's are for May, and came late.
    for (const [index, { employeeName, monthlyAmount }] of people.entries()) {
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

    expect(await clock.run(autoReconcile(mcId))).toMatchObject({ linked: 4 });
    expect(await paid()).toEqual(['Cy']);
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, issued[0]?.id ?? 0);
    expect(paidBefore({ ...draft, mcId })).toMatchObject({ earlier: expect.stringContaining('4,500.00') });
    for (const { documentId, employeeName } of issued) await bridge.docLinksCreate(documentId ?? 0, employeeName);
    expect(await paid()).toEqual(['Ana', 'Bo', 'Cy', 'Di']);
    add({ id: 'back', partnerName: 'Bo', amount: 4688, date: '2026-06-24' });
    add({ id: 'Di', partnerName: 'Di', amount: -5100, date: '2026-06-20', state: 'RETURNED' });
    // Ana gives back only what she was paid a second time.
    add({ id: 'twice', partnerName: 'Ana', amount: -4500, date: '2026-06-22' });
    add({ id: 'given back', partnerName: 'Ana', amount: 4500, date: '2026-06-24' });
    expect(await paid()).toEqual(['Ana', 'Cy']);
    add({ id: 'anew', partnerName: 'Bo', amount: -4700, date: '2026-06-24', time: '15:00' });
    await bridge.docLinksCreate(issued[1]?.documentId ?? 0, 'anew');
    expect(await paid()).toEqual(['Ana', 'Bo', 'Cy']);
    // Cy's next salary came back, which cost no fee as his first one did.
    add({ id: 'next', partnerName: 'Cy', amount: -4895, date: '2026-07-10' });
    add({ id: 'next back', partnerName: 'Cy', amount: 4895, date: '2026-07-12' });
    // Di was paid anew before the bank had booked what came back.
    add({ id: 'Di anew', partnerName: 'Di', amount: -5100, date: '2026-06-22' });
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
    await bridge.payrollContractSave(mcId, { ...MATE, ...ivo });
    for (const period of ['2026-03', '2026-04', '2026-05']) {
      const { id, payslips } = await bridge.payrollRunCompute(mcId, period);
      await bridge.payrollRunApprove(mcId, id);
      for (const payslip of payslips) await bridge.payrollPayslipIssue(mcId, payslip.id);
      const hers = { partnerName: 'Ana Horvat', partnerAccount: MATE.employeeIban, narrative: 'Salary' };
      upsertTransactions(mcId, [bankTransaction({ ...hers, id: period, date: `${period}-28`, amount: -4500 })]);
    }
    await clock.run(autoReconcile(mcId));
    const owed = payrollRunsOf(mcId, { from: '2026-01-01', to: '2026-12-31', currency: 'EUR' });
    expect(owed.map((item) => item.amount_minor)).toEqual([450_000]);
    const runs = await bridge.payrollRunsList(mcId);
    for (const { id, employeeName, period, documentId } of runs.flatMap(({ payslips }) => payslips)) {
      const tied = linksOf(documentId ?? 0).map((link) => link.transfer_id);
      expect(tied).toEqual(employeeName === 'Ivo Horvat' ? [] : [period]);
      const { draft } = await bridge.payrollPayslipPayDraft(mcId, id);
      expect(paidBefore({ ...draft, mcId }) === null).toBe(employeeName === 'Ivo Horvat');
    }
  });

  test('a salary is paid in parts, under any words and in any currency, and owed until the last', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, clock } = core;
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
    const dollars = { currency: 'USD', amount: 1695, fromAccount: USD_ACCOUNT.number };
    for (const [left, money] of [
      [4500, euros],
      [3000, { ...dollars, type: 'swift', beneficiaryBic: 'ZABAHR2X' }],
      [1500, euros],
    ] as const) {
      const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);
      expect(draft.amount).toBe(left);
      const part = { ...draft, ...money, reference: `Up to ${left}` };
      const first = await pay(core, core, mcId, part);
      if (first.status === 'paid_before') await pay(core, core, mcId, part, undefined, first.told);
      expect(getPayslip(mcId, 1)?.status).toBe('issued');
    }
    await clock.advance(MINUTE_MS);
    await clock.run(bridge.bankSyncHistory(mcId));
    expect(getPayslip(mcId, 1)?.status).toBe('paid');
    await expect(bridge.payrollPayslipPayDraft(mcId, 1)).rejects.toThrow('paid already');
    expect(holder.state.transfers).toHaveLength(3);
  });

  test('a payslip that was issued too high is owed no more once a person says so, unless its payment comes back', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId, clock } = core;
    const run = await hire(core, {});
    await bridge.payrollPayslipIssue(mcId, 1);
    await bridge.payrollRunApprove(mcId, run.id);
    await bridge.payrollContractSave(mcId, { ...MATE, id: 1, status: 'ended', endDate: '2026-06-10' });
    const { holder } = await connectBank(core);
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);
    const part = { ...draft, amount: 1500, fromAccount: FUEL_PAYMENT.fromAccount };
    expect(await bridge.payrollPayslipDropRest(mcId, 1)).toBe(4500);
    expect(await pay(core, core, mcId, part)).toMatchObject({ status: 'executed' });
    const year = { from: '2026-01-01', to: '2026-12-31', currency: 'EUR' };
    const stands = async () => {
      await clock.advance(MINUTE_MS);
      await clock.run(bridge.bankSyncHistory(mcId));
      await clock.run(autoReconcile(mcId));
      const [stored] = await bridge.payrollRunsList(mcId);
      const pay = sentPay(mcId).flatMap(({ lines }) => lines.map(({ cents }) => cents));
      return [stored?.payslips[0]?.status, payrollRunsOf(mcId, year).map((item) => item.amount_minor), pay];
    };
    expect(await stands()).toEqual(['issued', [300_000], [150_000]]);

    // They were told another sum.
    expect(await bridge.payrollPayslipDropRest(mcId, 1, 4500)).toBe(3000);
    expect(await bridge.payrollPayslipDropRest(mcId, 1, 3000)).toBe(null);
    expect(await stands()).toEqual(['paid', [], [150_000]]);
    await core.restart();
    await signInToBank(core, core, mcId, holder);
    expect(await stands()).toEqual(['paid', [], [150_000]]);
    await expect(bridge.payrollPayslipPayDraft(mcId, 1)).rejects.toThrow('paid already');
    const open = { ...draft, amount: 3000, fromAccount: FUEL_PAYMENT.fromAccount };
    const notOwed = { status: 'invalid', problems: [expect.stringContaining('nothing more is owed')] };
    expect(await pay(core, core, mcId, open)).toMatchObject(notOwed);
    expect(holder.state.transfers).toHaveLength(1);

    sql("UPDATE outgoing_payments SET status = 'failed'").run();
    expect((await bridge.payrollRunsList(mcId))[0]?.payslips).toMatchObject([{ status: 'issued', paymentId: null }]);
  });

  test('a salary that was sent by hand stays paid by that once a person says that nothing more is owed', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    const { id } = await hire(core, {});
    const july = await bridge.payrollRunCompute(mcId, '2026-07');
    for (const run of [id, july.id]) await bridge.payrollRunApprove(mcId, run);
    await bridge.payrollPayslipIssue(mcId, 1);
    const wage = { id: 'by hand', date: '2026-07-03', amount: -4500, partnerAccount: MATE.employeeIban };
    upsertTransactions(mcId, [bankTransaction(wage)]);
    const stands = () => sentPay(mcId).map(({ period, owed, lines }) => [period, owed, lines.length]);
    const isJunes = [
      ['2026-06', 0, 1],
      ['2026-07', 450_000, 0],
    ];
    expect(stands()).toEqual(isJunes);
    expect(await bridge.payrollPayslipDropRest(mcId, 1)).toBe(0);
    expect(await bridge.payrollPayslipDropRest(mcId, 1, 0)).toBe(null);
    expect((await bridge.payrollRunsList(mcId)).at(-1)?.payslips).toMatchObject([{ status: 'paid' }]);
    expect(stands()).toEqual(isJunes);
    // It may have been July's all the same.
    await bridge.payrollPayslipIssue(mcId, 2);
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 2);
    expect(paidBefore({ ...draft, mcId })).not.toBe(null);
  });

  test('that nothing more is owed is known on a second device, as is that it was said by mistake', async () => {
    const { core, mcId, on, push, pull } = await startVaultDevices();
    const { bridge, clock } = core;
    await hire(core, {});
    const { documentId } = await bridge.payrollPayslipIssue(mcId, 1);
    const wage = { id: 'by hand', date: '2026-06-28', amount: -1500, partnerAccount: MATE.employeeIban };
    upsertTransactions(mcId, [bankTransaction(wage)]);
    await bridge.docLinksCreate(documentId ?? 0, 'by hand');
    const status = async () => {
      await clock.run(backgroundIdle());
      return (await bridge.payrollRunsList(mcId))[0]?.payslips[0]?.status;
    };
    await push();
    on('B');
    await pull();
    expect(await status()).toBe('issued');
    on('A');
    expect(await bridge.payrollPayslipDropRest(mcId, 1, 3000)).toBe(null);
    expect(await status()).toBe('paid');
    await push();
    on('B');
    for (const _ of ['as it comes', 'with its document']) {
      await pull();
      expect(await status()).toBe('paid');
    }

    await bridge.payrollPayslipOweRest(mcId, 1);
    expect(await status()).toBe('issued');
    await push();
    on('A');
    await pull();
    expect(await status()).toBe('issued');
    expect(await bridge.payrollPayslipDropRest(mcId, 1)).toBe(3000);
  });

  test('a payroll company that asks for less than its settlement is owed no more once a person says so', async () => {
    const { core, mcId, on, push, pull } = await startVaultDevices();
    const { bridge, clock } = core;
    const providerId = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id;
    const { id } = await hire(core, { providerId }, { employeeName: 'Bo', providerId });
    await bridge.payrollRunApprove(mcId, id);
    const { documentId } = await bridge.payrollSettlementIssue(mcId, 1);
    const theirs = { partnerName: CREW_AGENCY.name, amount: -8000, date: '2026-06-28' };
    upsertTransactions(mcId, [bankTransaction({ id: 'by hand', ...theirs })]);
    await bridge.docLinksCreate(documentId ?? 0, 'by hand');
    const stands = async () => {
      await clock.run(backgroundIdle());
      const [run] = await bridge.payrollRunsList(mcId);
      const owed = payrollRunsOf(mcId, { from: '2026-01-01', to: '2026-12-31', currency: 'EUR' });
      const issued = [...(run?.settlements ?? []), ...(run?.payslips ?? [])].map(({ status }) => status);
      return [...new Set(issued), ...owed.map((item) => item.amount_minor)];
    };
    expect(await stands()).toEqual(['issued', 200_000]);
    expect(await bridge.payrollSettlementDropRest(mcId, 1)).toBe(2000);
    expect(await bridge.payrollSettlementDropRest(mcId, 1, 2000)).toBe(null);
    expect(await stands()).toEqual(['paid']);
    await expect(bridge.payrollSettlementPayDraft(mcId, 1)).rejects.toThrow('paid already');
    await push();
    on('B');
    await pull();
    expect(await stands()).toEqual(['paid']);
    await bridge.payrollSettlementOweRest(mcId, 1);
    expect((await stands())[0]).toBe('issued');
    await push();
    on('A');
    await pull();
    expect(await stands()).toEqual(['issued', 200_000]);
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
    const add = (line: Partial<BankTransaction>) => {
      upsertTransactions(mcId, [bankTransaction({ date: '2026-06-12', ...line })]);
      sql("UPDATE bank_transactions SET category = 'Payroll & crew'").run();
    };
    const told = async () => {
      const drafts = await Promise.all(issued.map(({ id }) => bridge.payrollPayslipPayDraft(mcId, id)));
      return drafts.map(({ draft }) => paidBefore({ ...draft, mcId }));
    };

    add({ id: 'advance', partnerName: 'Ana', amount: -500 });
    expect(await told()).toEqual([null, null, null]);
    await bridge.docLinksCreate(issued[0]?.documentId ?? 0, 'advance');
    expect(await told()).toEqual([null, null, null]);
    add({ id: 'as much', partnerName: 'Ana', amount: -500, date: '2026-06-28' });
    expect(await told()).toMatchObject([{ earlier: expect.stringContaining('28 Jun') }, null, null]);
    sql("DELETE FROM bank_transactions WHERE transfer_id = 'as much'").run();
    // Who shares a transfer, nobody knows.
    add({ id: 'two of them', partnerName: 'Payroll', amount: -5000 });
    const several = { earlier: expect.stringMatching(/^€5,000.00 was paid .*for several salaries on 12 Jun 2026.$/) };
    expect(await told()).toMatchObject([several, several, several]);
    // She was paid under her new name, at her new bank, and the payment is not filed as pay.
    const renamed = { employeeName: 'Ana Horvat', employeeIban: MATE.employeeIban };
    await bridge.payrollContractSave(mcId, { ...MATE, id: 1, ...renamed });
    add({ id: 'hers', partnerName: 'A. HORVAT', partnerAccount: MATE.employeeIban, amount: -4000 });
    sql("UPDATE bank_transactions SET category = 'Other' WHERE transfer_id = 'hers'").run();
    expect(await told()).toMatchObject([{ earlier: expect.stringContaining('€4,000.00 was paid') }, several, several]);
    sql("DELETE FROM bank_transactions WHERE transfer_id = 'two of them'").run();
    add({ id: 'a part', partnerName: 'Cy', amount: -800 });
    add({ id: 'taxis', partnerName: 'Cy', amount: -120 });
    const part = { earlier: expect.stringMatching(/^€800.00 was paid .* That may have been for something else.$/) };
    expect(await told()).toMatchObject([{}, null, part]);
    // May's came late, and is as like June's.
    await bridge.payrollRunCompute(mcId, '2026-05');
    issued.push(await bridge.payrollPayslipIssue(mcId, 6));
    add({ id: 'late', partnerName: 'Cy', amount: -2000, date: '2026-06-20' });
    const late = { earlier: expect.stringContaining('€2,000.00 was paid') };
    expect(await told()).toMatchObject([{}, null, late, late]);
  });

  test('what an advance leaves of a salary may be the same sum, or nothing', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    await hire(core, {}, { employeeName: 'Bo' });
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
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);
    // She may have had the advance in cash, and this be the rest, whatever it is tied to.
    send('advance', '2026-06-12');
    const perhaps = {
      earlier: expect.stringMatching(/^€2,250.00 was paid .* 12 Jun 2026. That may have been for something else.$/),
    };
    expect(paidBefore({ ...draft, mcId })).toMatchObject(perhaps);
    await bridge.docLinksCreate(ana?.documentId ?? 0, 'advance');
    expect(paidBefore({ ...draft, mcId })).toMatchObject(perhaps);
    expect(await statuses()).toEqual(['issued', 'paid']);
    // Sent late, it is as much as July's advance.
    const next = { contractId: 1, period: '2026-07', kind: 'advance', label: 'In cash', amount: 2250 } as const;
    await bridge.payrollItemSave(mcId, next);
    send('rest', '2026-07-03');
    expect(paidBefore({ ...draft, mcId })).toMatchObject({ earlier: expect.stringContaining('3 Jul') });
    // Of two, the first was the advance.
    send('rest', '2026-06-18');
    expect(paidBefore({ ...draft, mcId })).toMatchObject({ earlier: expect.stringContaining('18 Jun') });
    await bridge.docLinksCreate(ana?.documentId ?? 0, 'rest');
    expect(await statuses()).toEqual(['paid', 'paid']);
  });

  test('a payslip that is computed again during its print is not issued with other figures than it says', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    await hire(core, {});
    const issuing = issuePayslip(core.mcId, 1);
    sql('UPDATE payroll_payslips SET net_cents = 550000').run();
    await expect(issuing).rejects.toThrow('changed on another device while it was printed');
    expect(await core.bridge.payrollRunsList(core.mcId)).toMatchObject([{ payslips: [{ status: 'computed' }] }]);
  });

  test('a second device shows the same run and opens its PDF', async () => {
    const { core, mcId, on, push, pull } = await startVaultDevices();
    const { totals } = await hire(core, {});
    await push();
    on('B');
    await pull();
    on('A');
    const { ref, pdfPath } = await core.bridge.payrollPayslipIssue(mcId, 1);
    const printed = readFileSync(pdfPath ?? '');
    // Whoever pays catches up with the log.
    const payDraft = async () => (await core.bridge.payrollPayslipPayDraft(mcId, 1)).draft;
    await payDraft();
    await core.clock.run(backgroundIdle());
    await push();
    on('B');
    await pull();
    expect(await core.bridge.payrollRunsList(mcId)).toMatchObject([{ totals, payslips: [{ ref, status: 'issued' }] }]);
    await core.bridge.payrollPayslipOpen(mcId, 1);
    const arrived = core.host.shown.paths[0]?.path ?? '';
    expect(readFileSync(arrived).equals(printed)).toBe(true);
    rmSync(arrived);
    await expect(core.bridge.payrollPayslipOpen(mcId, 1)).rejects.toThrow('The PDF is not on this Mac yet');

    // Its document comes through the log, here after the payslip.
    expect(await payDraft()).toMatchObject({ sourceInvoiceId: null });
    await pull();
    expect(await payDraft()).toMatchObject({ sourceInvoiceId: listInvoices(mcId)[0]?.id });
  });
});
