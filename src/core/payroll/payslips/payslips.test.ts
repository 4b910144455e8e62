/*
 * Takes salaries from hiring to payment against a sandbox bank and a shared sandbox log, and
 * checks that none leaves twice by another route, device, scan or provider. Each test starts a
 * core of its own, so the bare ids such as 1 and 2 are the first rows made there, and the order of
 * hiring decides who has which. The usual path is to hire, issue the payslip, ask for its draft
 * and pay that from a bank account. Writes straight to the tables or the log stand for what other
 * devices did. Time moves by the core's clock, so what syncs in the background needs it advanced
 * before a result is read.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync, rmSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { listInvoices } from '#core/documents/lists';
import { updateDocument } from '#core/documents/rows';
import { categoryOf } from '#core/ledger/transactions';
import { recordIdFor } from '#core/network/keys';
import { approvalFingerprintV2 } from '#core/payments/approval/fingerprint';
import { recordIntent } from '#core/payments/intents';
import { payQzid } from '#core/sharing/program-ids';
import { payrollFor, payslipsOf } from '#core/statements/tax-pack/payroll';
import { sql } from '#core/store/db';
import { updateConnectorSecrets } from '#core/store/secret-files';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import { HOUR_MS, MINUTE_MS } from '#shared/days';
import type { PayrollDraft } from '#shared/payroll/records';
import { connectBank, signInToBank } from '#testing/fixtures/bank';
import { addDocument } from '#testing/fixtures/documents';
import { approvedBill, FROM_BANK, startPaying } from '#testing/fixtures/paying';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { CREW_AGENCY, hire, MATE, PERIOD } from '#testing/fixtures/payroll';
import { addCompanyBusiness, connectRevolut, REVOLUT_IBAN } from '#testing/fixtures/revolut';
import { insertRow } from '#testing/fixtures/store';
import { readPdf } from '#testing/pdf';
import { type SignedInCore, startSignedIn } from '#testing/sign-in';
import { AURELIA, FROM_COLLEAGUE } from '#testing/sync-log';
import { startVaultDevices } from '#testing/vault';
import { issuePayslip } from '.';
import { getPayslip } from './store';

/**
 * Signs in to the bank, then pays the draft from the account that the fuel payment uses, since a
 * payroll draft is completed with the account to pay from. Any outcome but an executed payment
 * throws with the whole outcome as its text, so a failing test says why.
 */
async function payFromPortal(core: SignedInCore, { draft }: PayrollDraft) {
  await connectBank(core);
  const outcome = await pay(core, core, core.mcId, { ...draft, fromAccount: FUEL_PAYMENT.fromAccount });
  if (outcome.status !== 'executed') throw new Error(JSON.stringify(outcome));
  return outcome.payment;
}

/**
 * Reads how the bank sees the documents of one transfer. The history must be synced first and the
 * background work left to finish, as the document is handed over there and not by the payment
 * itself. Without a transfer id it asks for an empty one, and without an answer it gives
 * undefined.
 */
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
    // The taxed earnings come to 3000 + 200 + the bonus of 500 = 3700. Untaxed are the food of 150
    // and the reimbursement of 80, and 50 and 100 are taken off. These four together add 80, so
    // the net of 2497.20 below holds 2417.20 that is left of the 3700.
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
    // Two presses and a computation of the same run overlap here. Both presses must give the one
    // issued payslip, and the computation must show it as issued instead of putting fresh figures
    // over it.
    const [issued, run, again] = await Promise.all([issue(), bridge.payrollRunCompute(mcId, PERIOD), issue()]);
    const ref = `QZY-${mcId}-202606-${id}`;
    expect(issued).toMatchObject({ status: 'issued', ref, pdfPath: expect.stringContaining('2026-06-Ana-Kovac-') });
    expect([...run.payslips, again]).toEqual([issued, issued]);
    // Equal results alone would not show that the second press printed nothing, so the prints are
    // counted too.
    expect(host.shown.printed).toHaveLength(1);
    await expect(bridge.payrollItemRemove(mcId, 1)).rejects.toThrow('The payslip is already issued');
    // As when two people issue it at once, with items of their own.
    sql("UPDATE payroll_pay_items SET label = 'Taxi', amount = 9").run();
    // Once a payslip is past computed, its items are read from its stored computation and no
    // longer from the table, so the changed label and amount must not show.
    expect((await bridge.payrollRunsList(mcId))[0]?.payslips[0]?.items).toEqual(payslips[0]?.items);

    const { pages, scanned } = await readPdf(issued.pdfPath ?? '');
    expect(pages[0]).toContain('Taxable base after allowances 2,360.00');
    expect(pages[0]).toContain('Statutory rates verified by Anton Zammit on 2026-06-15.');
    expect(pages[0]).not.toContain('MUST be confirmed');
    expect(pages[0]).toContain('Total earnings');
    // The verifier is given what was scanned off the printed page, so the print itself must carry
    // the net that payroll stored.
    expect(sandbox.verifier.check(scanned ?? '')).toMatchObject({ verdict: 'verified', summary: { net: 2497.2 } });
    expect(listInvoices(mcId)).toMatchObject([{ invoiceNumber: ref, issueDate: '2026-06-30', total: 2497.2 }]);
    expect(await bridge.statementsIssued(mcId)).toMatchObject([{ label: 'Payslip · Ana Kovač · June 2026' }]);
    // The tax pack reads the stored lines of the payslip, so their codes must survive the way
    // through the database.
    const statutory = payrollFor(payslipsOf(mcId, PERIOD, PERIOD), 'HR').lines;
    expect(statutory.map(({ code }) => code)).toEqual(['MIO_I', 'MIO_II', 'INCOME_TAX', 'HZZO']);

    const salary = await bridge.payrollPayslipPayDraft(mcId, id);
    // The number stands at the end of the words. By it a payment that is known only from the log
    // can be led back to its payslip.
    expect(salary.draft).toMatchObject({ type: 'sepa', reference: `Salary June 2026 — Ana Kovač — ${ref}` });
    const { id: paymentId, bankTransferId: transferId } = await payFromPortal(core, salary);
    // Nobody attaches anything here: the filed payslip has to reach the transfer by itself.
    expect(await complianceOf(core, mcId, transferId)).toBe('complete');

    await expect(bridge.payrollPayslipPayDraft(mcId, id)).rejects.toThrow('paid already');

    // Moved to a provider afterwards, she is not owed again.
    const providerId = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id;
    // The id of 1 changes the contract there is instead of adding one. The run is computed again
    // with a provider in it, and a payslip that is paid must keep its payment and enter no
    // settlement, or the provider would be paid for it as well.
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
    // In this mode a payment is only laid down at the bank, and somebody has to send it there.
    // That gives the test a salary that is neither paid nor free to be paid again.
    updateConnectorSecrets(bankId, (secrets) => Object.assign(secrets, { paymentsMode: 'bank_app' }));
    await hire(core, {});
    // Payroll is addressed by the id of the bank connection here, though the hiring went by the
    // company's. Both must lead to the same payslip, which is read back by the company's id
    // further down.
    await bridge.payrollPayslipIssue(bankId, 1);
    const { draft } = await bridge.payrollPayslipPayDraft(bankId, 1);
    const waiting = await pay(core, core, bankId, { ...draft, fromAccount: REVOLUT_IBAN });
    expect(waiting.status).toBe('awaiting_bank');
    await expect(bridge.payrollPayslipPayDraft(bankId, 1)).rejects.toThrow('already under way');
    const providerId = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id;
    // The payslip is still only issued, so its status alone would let a settlement take it. The
    // payment that waits has to keep it out.
    expect(await hire(core, { id: 1, providerId })).toMatchObject({
      payslips: [{ status: 'issued' }],
      settlements: [],
    });

    const sent = business.sendDraft();
    // Sending happens at the bank, so the payslip turns to paid only when the payment is asked
    // about there.
    await clock.run(bridge.paymentRefreshAtBank(1));
    expect(getPayslip(mcId, 1)).toMatchObject({ status: 'paid', paymentId: 1, transferId: sent.id });
    expect(await complianceOf(core, bankId, sent.id)).toBe('complete');
    // Revolut's line says no more than "To Ana Horvat".
    await clock.run(bridge.bankCategorize(bankId));
    // The category therefore has to come from the payment that is linked to the transfer, not from
    // the words on the line.
    expect(categoryOf(bankId, sent.id)?.category).toBe('Payroll & crew');
  });

  // A cancelled payment counts like a sent one when it carries an error of this kind: the bank may
  // have taken it before the answer was lost, so paying again could pay twice.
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
    // The object is derived from the same key, 'made up', that the row below bears, so the log
    // entry and the row are one payment. The second entry has a random object and so no row here.
    const object = payQzid(recordIdFor(AURELIA, 'payment', 'pay:made up'));
    const row = { managed_client_id: mcId, idempotency_key: 'made up', source_invoice_id: documentId, error: 'Sent' };
    sandbox.network.log.write(AURELIA, { ...captain, object, state: { ...paid, idempotency_key: 'made up' } });
    sandbox.network.log.write(AURELIA, { ...captain, object: `qz:pay:${randomUUID()}`, state: paid });
    insertRow('outgoing_payments', { ...row, status: 'pending', amount: 4500, currency: 'EUR' });
    // Both claims of the captain and the pending row name this payslip, by its number or its
    // document, and still the draft must come. Otherwise somebody without the right to pay could
    // hold up a salary.
    const { draft } = await bridge.payrollPayslipPayDraft(mcId, 1);

    // The same state as before, but not in the captain's name. Only who says it differs, and now
    // it must count.
    sandbox.network.log.write(AURELIA, { type: 'pay', object: `qz:pay:${randomUUID()}`, state: paid });
    await expect(bridge.payrollPayslipPayDraft(mcId, 1)).rejects.toThrow('from another device');

    const { holder } = await connectBank(core);
    const changed = { fromAccount: FUEL_PAYMENT.fromAccount, reference: 'June' };
    // The draft was fetched before the other payment was known, as in a sheet left open. Its
    // reference is changed to 'June', so the number is no longer in the words, and the check must
    // find the payslip by what else the draft carries.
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
    // Only the digits at the very end change, so a number ending in 202606-1 becomes 202606-7. The
    // month and the employee's account stay, and a match has to be made from these.
    const reference = draft.reference?.replace(/\d+$/, '7');
    const { beneficiaryIban: beneficiary_iban, amount } = draft;
    // Be it a part of it.
    const paid = { state: 'sent', app_status: 'executed', reference, beneficiary_iban, amount: amount / 3 };
    sandbox.network.log.write(AURELIA, { type: 'pay', object: `qz:pay:${randomUUID()}`, state: paid });
    await expect(bridge.payrollPayslipPayDraft(mcId, 1)).rejects.toThrow('from another device');
    // A recorded payment knows its payslip only by the document.
    const recorded = recordIntent(mcId, { ...draft, fromAccount: FUEL_PAYMENT.fromAccount }, 'recorded');
    // The payment was recorded before it is pressed, so the check has to run again at the moment
    // of sending and not only when a draft is made.
    expect(await pay(core, core, mcId, recorded, 'recorded')).toMatchObject({
      problems: [expect.stringContaining('from another device')],
    });
    expect(holder.state.transfers).toEqual([]);

    // Its row may never come, when whoever paid was removed from the company.
    await core.clock.advance(HOUR_MS);
    // After the hour the bank is signed in to again, so that a refusal could not come from a
    // missing session.
    await signInToBank(core, core, mcId, holder);
    // The finding now comes as a warning in earlier and no longer as a problem. A problem would
    // block the salary for good if the other device's row never arrives; a warning leaves the
    // decision to whoever pays.
    expect(await pay(core, core, mcId, recorded, 'recorded')).toMatchObject({
      earlier: expect.stringContaining('was paid from another device'),
    });
    expect(holder.state.transfers).toEqual([]);
  });

  // Guards the other side: a check that is too eager would take the second salary for a repeat of
  // the first. Either the words are replaced by the same ones, or both payslips are given one
  // number.
  test.each([
    ['words', { reference: 'Salary June 2026' }],
    ['number', {}],
  ])('two salaries whose payments bear the same %s are both paid', async (what, changed) => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    // Bo is paid to an account other than Ana's, which is what still tells the two payments apart.
    await hire(core, {}, { employeeName: 'Bo', employeeIban: FUEL_PAYMENT.beneficiaryIban });
    const { holder } = await connectBank(core);
    await bridge.payrollPayslipIssue(mcId, 1);
    // Another device numbers its payslips by its own ids.
    const number = (ref: string) => sql('UPDATE payroll_payslips SET ref = ?').run(ref);
    number(`QZY-${mcId}-202606-2`);
    // By its id the second payslip would get 202606-2, but that number is taken by then, so the
    // next free one is given.
    expect(await bridge.payrollPayslipIssue(mcId, 2)).toMatchObject({ ref: `QZY-${mcId}-202606-3` });
    // There is no WHERE in that update, so both payslips now bear 202606-2.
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
    // The run was approved while the contract named no provider, so no settlement holds this
    // payslip. For an approved run the provider of the contract is then left aside; if it counted,
    // neither the provider nor the company would pay her.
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
    // Without a key of its own this is a new payment, and it must not pass by the request that
    // still waits.
    expect(await pay(core, core, mcId, salary)).toEqual({ status: 'invalid', problems: [underWay] });

    // Another device knows of the first request only minutes later.
    recordIntent(mcId, salary, 'asked from another device', '{}');
    const outcomes = [];
    for (const { paymentRecordId: parent_id, idempotencyKey } of await bridge.approvalsList(mcId)) {
      // The fingerprint is taken over the payment as the owner saw it. The draft calls the account
      // beneficiaryIban and the fingerprint calls it iban, so it is handed over under that name.
      const fingerprint = approvalFingerprintV2({ ...salary, iban: salary.beneficiaryIban, paymentType: 'sepa' });
      const body = { decision: 'approved', fingerprint };
      sandbox.network.records.put(AURELIA, { record_id: randomUUID(), kind: 'approval', parent_id, body });
      // The approval lies with the network until the clock moves on, and a press before that would
      // find none.
      await clock.advance(MINUTE_MS);
      outcomes.push((await pay(core, core, mcId, salary, idempotencyKey)).status);
    }
    // Both requests are approved, so an approval alone is not enough: the second press has to find
    // that the salary has gone.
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
    // Not drafted from the payslip, and the payee is written with an initial only. The warning
    // must reach such a payment too, not just the salary.
    const advance = { ...FUEL_PAYMENT, amount: 300, beneficiaryName: 'A. Horvat', beneficiaryIban: MATE.employeeIban };
    for (const payment of [salary, advance]) await bridge.paymentAskOwner(mcId, payment);
    const asked = await bridge.approvalsList(mcId);
    // The version in the list serves as the fingerprint here, so the approval covers just what was
    // listed.
    for (const { paymentRecordId: parent_id, version: fingerprint } of asked) {
      const body = { decision: 'approved', fingerprint };
      sandbox.network.records.put(AURELIA, { record_id: randomUUID(), kind: 'approval', parent_id, body });
    }
    await clock.advance(MINUTE_MS);
    const against = async () => (await bridge.paymentList(mcId)).map(({ otherAccount }) => otherAccount);
    // Before the account changes nothing may be said, or the warning would mean nothing later.
    expect(await against()).toEqual([null, null]);

    const employee = (await bridge.payrollEmployeesList(mcId)).find(({ fullName }) => fullName === 'Ana Horvat');
    await bridge.payrollEmployeeSave(mcId, { ...employee, iban: 'DE89370400440532013000' });
    const words = expect.stringContaining('but payroll has DE89 3704 0044 0532 0130 00 for Ana Horvat');
    // What was asked for keeps the old account. The comparison is made when the payments are
    // listed, so a change made after the approval still shows.
    expect(await against()).toEqual([words, words]);
    // The later request is listed first, so the first key belongs to the advance, though the
    // salary was asked for before it.
    const draftOf = (key: string) => (key === asked[0]?.idempotencyKey ? advance : salary);
    for (const { idempotencyKey: key } of asked) {
      const first = await pay(core, core, mcId, draftOf(key), key);
      // An approval does not silence the warning: the first press sends nothing and only tells.
      expect(first).toMatchObject({ status: 'paid_before', earlier: words });
      expect(holder.state.transfers).toEqual([]);
    }
    const [{ idempotencyKey: key = '' } = {}] = asked;
    const told = await pay(core, core, mcId, draftOf(key), key);
    // The payment goes through once the warnings that were told are handed back. That shows they
    // were seen, so a warning that was not told yet could still stop it.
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
    // The answer to the authorisation is lost, but the bank has carried it out. The payment is in
    // doubt here while the money has left.
    sandbox.dropNext('PATCH /authorize');
    const lost = await pay(core, core, mcId, { ...draft, fromAccount: FUEL_PAYMENT.fromAccount });
    expect(lost.status).toBe('indeterminate');
    await clock.run(bridge.paymentCancel(mcId, 1));
    await clock.advance(MINUTE_MS);

    // Cancelling changes only what is recorded here. The draft must be refused on what the bank
    // shows, and the payslip then turns to paid although its payment says cancelled.
    await expect(clock.run(bridge.payrollPayslipPayDraft(mcId, 1))).rejects.toThrow('paid this salary before');
    expect(await bridge.payrollRunsList(mcId)).toMatchObject([{ payslips: [{ status: 'paid' }] }]);
    expect(holder.state.transfers).toHaveLength(1);
  });

  test('one statement and one payment settle a provider’s payslips, and nobody joins or leaves it later', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    const { bridge, mcId } = core;
    const providerId = (await bridge.payrollProviderSave(mcId, CREW_AGENCY))?.id;
    const hands = ['Ana', 'Bo', 'Cy'].map((employeeName) => ({ employeeName, monthlyAmount: 1000, providerId }));
    // Three salaries of 1000 make 3000. Of the fees of 1150, 3 × 150 = 450 are the payroll fee
    // that the statement lists below, and 700 are other fees. Together that is 4150.
    expect((await hire(core, ...hands)).settlements).toMatchObject([{ payroll: 3000, fees: 1150, total: 4150 }]);
    // Cash that Ana had from the company: the provider pays her that much less.
    const advance = { contractId: 1, period: PERIOD, kind: 'advance', label: 'Cash on 5 June', amount: 100 } as const;
    // The advance lowers what is due, not the payroll: 3000 + 1150 − 100 = 4050.
    expect((await bridge.payrollItemSave(mcId, advance)).settlements).toMatchObject([{ payroll: 3000, total: 4050 }]);
    await expect(bridge.payrollSettlementPayDraft(mcId, 1)).rejects.toThrow('before paying it');

    const { ref, pdfPath, documentId } = await bridge.payrollSettlementIssue(mcId, 1);
    const [page] = (await readPdf(pdfPath ?? '')).pages;
    expect(ref).toBe(`QZS-${mcId}-202606-1`);
    for (const words of [`Cy QZY-${mcId}-202606-3`, 'Payroll fee — 3 × 150.00 450.00', 'Total due 4,050.00 EUR']) {
      expect(page).toContain(words);
    }

    // Contract 1 is saved without its provider and Di is hired with it. The statement is already
    // printed, so its total stays at 4050, and Di is reported as blocked instead of being added
    // without a word.
    expect(await hire(core, { id: 1, employeeName: 'Ana' }, { employeeName: 'Di', providerId })).toMatchObject({
      settlements: [{ total: 4050 }],
      blocked: [{ employeeName: 'Di', reason: expect.stringContaining('already issued') }],
    });
    // Ana's contract names no provider any more, but her payslip is still held by the settlement,
    // and this decides. Paid directly, she would be paid twice.
    await expect(bridge.payrollPayslipPayDraft(mcId, 1)).rejects.toThrow('pay the provider settlement instead');
    const slipDocument = (await bridge.payrollPayslipIssue(mcId, 1)).documentId ?? 0;
    // Any document can be turned into a payment from the records, without passing through payroll.
    // The draft is given, so the warning has to come when it is asked about earlier payments.
    const fromRecords = await bridge.paymentDraftFromInvoice(mcId, slipDocument);
    expect(await bridge.paymentEarlier(mcId, fromRecords)).toContain('pay the provider settlement instead');
    // The payslip needs no payment of its own as the provider pays it, while the document of the
    // settlement must stay among those to be paid.
    const apart = (await bridge.invoiceList(mcId)).filter(({ withoutPayment }) => withoutPayment === 'provider');
    expect(apart.map(({ id }) => id)).toContain(slipDocument);
    expect(apart.map(({ id }) => id)).not.toContain(documentId);
    await expect(bridge.invoiceDelete(slipDocument)).rejects.toThrow('Payroll has issued this');
    // As whoever printed and scanned it may send it in.
    const scan = addDocument(mcId, { invoice_number: fromRecords.reference, total: 900, document_type: 'other' });
    // The scan is a document of its own with another type, so only its number leads to the
    // payslip.
    const fromScan = { ...fromRecords, sourceInvoiceId: scan };
    expect(await bridge.paymentEarlier(mcId, fromScan)).toContain('pay the provider settlement instead');
    // Unlike the issued payslip, a scan may be deleted, as payroll did not issue it.
    await bridge.invoiceDelete(scan);

    const part = { managed_client_id: mcId, idempotency_key: 'part', source_invoice_id: documentId, currency: 'EUR' };
    const partId = insertRow('outgoing_payments', { ...part, status: 'executed', amount: 1000 });
    // A part that is paid lowers only the rest: 4050 − 1000 = 3050. The total must stay as
    // printed.
    expect(await bridge.payrollRunsList(mcId)).toMatchObject([{ settlements: [{ total: 4050, toPay: 3050 }] }]);
    // Taken away again, so that the payment below is for the full 4050.
    sql('DELETE FROM outgoing_payments WHERE id = ?').run(partId);

    const owed = await bridge.payrollSettlementPayDraft(mcId, 1);
    expect(owed.draft).toMatchObject({ amount: 4050, reference: `Payroll June 2026 — 3 employees — ${ref}` });
    // As an earlier version let somebody do.
    sql('DELETE FROM payroll_providers').run();
    const { beneficiaryName, beneficiaryIban } = owed.draft;
    const payee = { beneficiaryName, beneficiaryIban };
    // The provider's row is gone, so the payee and the account have to come from what the
    // settlement itself keeps.
    expect((await bridge.payrollSettlementPayDraft(mcId, 1)).draft).toMatchObject({ amount: 4050, ...payee });
    const paid = { status: 'paid', transferId: (await payFromPortal(core, owed)).bankTransferId };
    // One transfer must stand on the settlement and on each of its three payslips, or a payslip
    // would still look owed.
    expect(await bridge.payrollRunsList(mcId)).toMatchObject([{ settlements: [paid], payslips: [paid, paid, paid] }]);
  });

  test('a payslip that somebody scanned and sent to To Pay is paid once', async () => {
    const { core, id, holder, sent } = await startPaying();
    const { bridge, clock } = core;
    // From an amount of 0 on the bank wants a document, so this payment cannot go through without
    // one.
    holder.state.documentsMandatoryFrom = 0;
    await hire(core, {});
    // Another Mac issued it too, and its paper no longer stands.
    addDocument(id, { invoice_number: `QZY-${id}-202606-1`, document_type: 'payslip' });
    // Two papers now bear this number. issuedPaper puts the one that a payslip or settlement
    // points to first, so the other is passed over.
    const { ref, documentId } = await bridge.payrollPayslipIssue(id, 1);
    // As on a colleague's Mac, which the file has not reached.
    updateDocument(documentId ?? 0, { file_path: '' });
    const vendor = { ...SUPPLIERS.chandler, name: 'Ana Horvat', iban: MATE.employeeIban };
    const bill = await approvedBill(core, { number: ref, vendor, total: 4500 });
    const ordered = await clock.run(bridge.billPay(id, bill.id, FROM_BANK));
    if (!ordered.ok || !ordered.payment) throw new Error(JSON.stringify(ordered));
    const { payment } = ordered;
    // The key of the ordered payment is used, so the press sends that one and makes no second.
    expect(await pay(core, core, id, payment, payment.idempotencyKey)).toMatchObject({ status: 'executed' });
    await expect(bridge.payrollPayslipPayDraft(id, 1)).rejects.toThrow('This has been paid already');
    expect(sent()).toEqual([4500]);
    const scans = (await bridge.invoiceList(id)).filter(({ withoutPayment }) => withoutPayment === 'scan');
    // The payment belongs to the issued paper, so the scan is marked as one that needs none. Else
    // it would look like an unpaid bill.
    expect(scans.map((each) => each.id)).toEqual([bill.invoiceId]);

    // As an earlier version paid it, or a Mac that the payslip had not reached.
    sql('UPDATE outgoing_payments SET source_invoice_id = ?').run(bill.invoiceId);
    sql('UPDATE document_links SET invoice_id = ?').run(bill.invoiceId);
    // The payslip is put back to issued and knows no payment, while the payment and the link point
    // at the scan.
    sql("UPDATE payroll_payslips SET status = 'issued', payment_id = NULL, transfer_id = NULL").run();
    // Listing the runs has to mend this: the payment is moved from the scan to the issued paper,
    // found by number as in takePaymentsOfScans, and the payslip is paid again.
    expect(await bridge.payrollRunsList(id)).toMatchObject([{ payslips: [{ status: 'paid' }] }]);
  });

  test('To Pay knows that Payroll has paid the payslip that somebody scanned', async () => {
    const { core, id, sent } = await startPaying();
    const { bridge, clock } = core;
    await hire(core, {});
    const { ref } = await bridge.payrollPayslipIssue(id, 1);
    const vendor = { ...SUPPLIERS.chandler, name: 'Ana Horvat', iban: MATE.employeeIban };
    const bill = await approvedBill(core, { number: ref, vendor, total: 4500 });
    const { draft } = await bridge.payrollPayslipPayDraft(id, 1);
    await pay(core, core, id, { ...draft, fromAccount: FROM_BANK.fromAccount });
    // The bill is still listed as open, but with nothing left to pay, as the payment made for the
    // payslip counts for its scan too.
    expect((await clock.run(bridge.toPayView(id, true))).open).toMatchObject([{ restMinor: 0 }]);
    expect(await clock.run(bridge.billPay(id, bill.id, FROM_BANK))).toMatchObject({ ok: false });
    expect(sent()).toEqual([4500]);
  });

  test('a payslip whose scan was marked as paid in To Pay is asked about', async () => {
    const { core, id } = await startPaying();
    const { bridge, clock } = core;
    await hire(core, {});
    const { ref } = await bridge.payrollPayslipIssue(id, 1);
    const { draft } = await bridge.payrollPayslipPayDraft(id, 1);
    // The same draft raises nothing yet, so the warning at the end can come only from the bill.
    expect(await bridge.paymentEarlier(id, draft)).toBeNull();
    const vendor = { ...SUPPLIERS.chandler, name: 'Ana Horvat', iban: MATE.employeeIban };
    const bill = await approvedBill(core, { number: ref, vendor, total: 4500 });
    // Marked as paid outside, so there is no transfer at a bank that a check could find. The only
    // trace is the mark in To Pay.
    expect(await clock.run(bridge.billPay(id, bill.id, { method: 'outside' }))).toMatchObject({ state: 'paid' });
    // The mark is looked for in the log, so that is synced before asking.
    await clock.run(bridge.syncLogNow(null));
    expect(await bridge.paymentEarlier(id, draft)).toContain('€4,500.00 was paid as a bill in To Pay');
  });

  test('a payslip that is computed again during its print is not issued with other figures than it says', async () => {
    const core = await startSignedIn({ companies: ['aurelia'] });
    await hire(core, {});
    // Not awaited yet, so that the change below falls between the reading of the figures and the
    // end of the print.
    const issuing = issuePayslip(core.mcId, 1);
    sql('UPDATE payroll_payslips SET net_cents = 550000').run();
    await expect(issuing).rejects.toThrow('changed on another device while it was printed');
    // The refusal must leave the payslip computed, so that it can be issued afresh with the new
    // net of 5500.
    expect(await core.bridge.payrollRunsList(core.mcId)).toMatchObject([{ payslips: [{ status: 'computed' }] }]);
  });

  test('a second device shows the same run and opens its PDF', async () => {
    const { core, mcId, on, push, pull } = await startVaultDevices();
    const { totals } = await hire(core, {});
    // B gets the run before the payslip is issued, so the issue later reaches it as a change to a
    // payslip it already has.
    await push();
    on('B');
    await pull();
    on('A');
    const { ref, pdfPath } = await core.bridge.payrollPayslipIssue(mcId, 1);
    const printed = readFileSync(pdfPath ?? '');
    // Whoever pays catches up with the log.
    const payDraft = async () => (await core.bridge.payrollPayslipPayDraft(mcId, 1)).draft;
    await payDraft();
    // The file is sent in the background, so this has to finish before A pushes and B takes over.
    await core.clock.run(backgroundIdle());
    await push();
    on('B');
    await pull();
    expect(await core.bridge.payrollRunsList(mcId)).toMatchObject([{ totals, payslips: [{ ref, status: 'issued' }] }]);
    await core.bridge.payrollPayslipOpen(mcId, 1);
    const arrived = core.host.shown.paths[0]?.path ?? '';
    // Compared byte for byte: B must open the very file that A printed, not print one of its own.
    expect(readFileSync(arrived).equals(printed)).toBe(true);
    rmSync(arrived);
    // With the file removed, opening says so. A new print could differ from the paper that was
    // handed out.
    await expect(core.bridge.payrollPayslipOpen(mcId, 1)).rejects.toThrow('The PDF is not on this Mac yet');

    // Its document comes through the log, here after the payslip.
    expect(await payDraft()).toMatchObject({ sourceInvoiceId: null });
    await pull();
    // The payslip arrived one pull before its document. A draft made in between has no document to
    // name, and the next one must pick it up without the payslip being issued again.
    expect(await payDraft()).toMatchObject({ sourceInvoiceId: listInvoices(mcId)[0]?.id });
  });
});
