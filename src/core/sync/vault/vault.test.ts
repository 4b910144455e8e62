/*
 * Plays several devices of one company against a simulated service and checks what the vault
 * carries between them. The helpers that read and write rows take no device: they work on the
 * store that on() chose last, so each step depends on the switch before it. A typical test changes
 * rows on A, pushes, switches to B, pulls and compares. Many begin with an empty push and pull,
 * because a device's first merge takes in more than later ones do. Pushes merge too, so a test may
 * push where one would expect a pull. Faults are set on the sandbox just before the call that
 * should meet them.
 */
import { randomUUID } from 'node:crypto';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { recordExport } from '#core/archive/statements';
import { backgroundIdle } from '#core/base/background';
import { writeFileAtomic } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { verifyHostedDocuments } from '#core/documents/hosted-check';
import { linkDocument } from '#core/documents/links';
import { documentRow, updateDocument } from '#core/documents/rows';
import { allocationOf } from '#core/ledger/allocations';
import { getCached, learnMerchant } from '#core/ledger/categorize/merchants';
import { upsertTransactions } from '#core/ledger/transactions';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { requireCtx, stateOf, vaultStatus } from '#core/network/vault/state';
import { networkTransport } from '#core/network/vault/transport';
import { forgetHistoryEmpty, isYetToArrive } from '#core/sharing/arrival';
import { stageRecords } from '#core/sharing/records';
import { companyBanks, primaryIdForUid } from '#core/store/companies';
import { canonicalUid, recordAlias } from '#core/store/companies/aliases';
import { addBankConnection } from '#core/store/companies/connections';
import { db, sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { addColumns } from '#core/store/migrations/guards';
import { remove } from '#core/store/remove-client';
import { textSetting } from '#core/store/settings';
import { ensureFiscalCheck } from '#core/vat/fiscal-validity/pass';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import type { RequestMatch, SeenRequest } from '#sandbox/frame/traffic';
import type { Sandbox } from '#sandbox/sandbox';
import { range } from '#shared/collections';
import { HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import type { ManagedClient } from '#shared/managed-client';
import { bankTransaction, walletAccount } from '#testing/fixtures/bank-records';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { logOf } from '#testing/fixtures/log';
import { column, insertRow } from '#testing/fixtures/store';
import { outboxRows } from '#testing/outbox';
import { startSignedIn } from '#testing/sign-in';
import { FROM_COLLEAGUE } from '#testing/sync-log';
import { startVaultDevices } from '#testing/vault';
import { buildVersion } from './build';
import { pullVault } from './pull';
import { pushVault } from './push';

/**
 * The IBAN is derived from the name, as in IBAN-Fuel for Fuel. Tests that rename a row by SQL
 * leave its IBAN as it was, so the row stays recognisable by it.
 */
function addBeneficiary(mcId: number, name: string): void {
  insertRow('saved_beneficiaries', { managed_client_id: mcId, name, iban: `IBAN-${name}` });
}

/**
 * Sorted by name and not by insertion, so the result is the same on devices that received the rows
 * in different orders.
 */
function beneficiaries(): unknown[] {
  return column('SELECT name FROM saved_beneficiaries ORDER BY name');
}

/**
 * Returns the row's id, which a payslip can then refer to. The idempotency key is fixed, so a test
 * adds one such payment at most.
 */
function addOutgoing(mcId: number, status: string): number {
  const payment = { managed_client_id: mcId, amount: 4200, currency: 'EUR', idempotency_key: 'pay-1', status };
  return insertRow('outgoing_payments', payment);
}

/**
 * Builds a payslip that points at a run, a contract, a payment, a document and a file on disk. The
 * rows go in from the referenced to the referring, as each insert yields the id that a later one
 * needs. All of those ids are local, so a restore has to translate them.
 */
function addPayroll(managed_client_id: number, document_id: number): void {
  const pdf_path = managed.clientFolder(managed_client_id, 'payroll', 'may.pdf');
  writeFileAtomic(pdf_path, 'payslip');
  const employee_id = insertRow('payroll_employees', { managed_client_id, full_name: 'Ines Marlow' });
  const contract_id = insertRow('payroll_contracts', { managed_client_id, employee_id, employee_name: 'Ines Marlow' });
  const inMay = { managed_client_id, period: '2026-05' };
  const run_id = insertRow('payroll_runs', inMay);
  const payment_id = addOutgoing(managed_client_id, 'awaiting_owner');
  insertRow('payroll_payslips', { ...inMay, run_id, contract_id, payment_id, document_id, pdf_path });
  // Two rows that differ in nothing but their uid.
  const tip = { ...inMay, contract_id, kind: 'bonus', label: 'Tip', amount: 50 };
  insertRow('payroll_pay_items', tip);
  insertRow('payroll_pay_items', tip);
}

/**
 * A fingerprint of what this device would send: one line for each part, with its name and hash.
 * Two devices whose local ids differ get equal lists only if the build replaces those ids with
 * portable ones.
 */
async function contents(mcId: number): Promise<string[]> {
  return (await buildVersion(requireCtx(mcId))).parts.map((part) => `${part.name} ${part.content_sha256}`);
}

describe('an empty device', () => {
  test.each([
    { batchFetch: true, singly: 0 },
    { batchFetch: false, singly: 3 },
  ])('asks for the parts together where the service can: %o', async ({ batchFetch, singly }) => {
    const { core, mcId, vault, on, push, pull } = await startVaultDevices();
    addBeneficiary(mcId, 'Chandlery');
    addOutgoing(mcId, 'executed');
    await push();
    on('B');
    // Set after A's push, so it bears on B's download alone. Without the batch request the three
    // parts cost one GET each; with it there are no single GETs, and the same three rows are
    // applied either way.
    vault.settings.batchFetch = batchFetch;
    expect(await pull()).toMatchObject({ ran: true, applied: 3 });
    expect(beneficiaries()).toEqual(['Chandlery']);
    expect(core.sandbox.requests('/vault/blobs').filter(({ method }) => method === 'GET')).toHaveLength(singly);
  });

  test('goes on where the line broke', async () => {
    const { core, mcId, vault, on, push, pull } = await startVaultDevices();
    addBeneficiary(mcId, 'Chandlery');
    addOutgoing(mcId, 'executed');
    await push();
    on('B');
    // Parts have to be asked for one by one here, or the line could not break between two of them.
    vault.settings.batchFetch = false;
    const isPart = ({ method, path }: SeenRequest) => method === 'GET' && path.includes('/vault/blobs/');
    let asked = 0;
    // The counter moves only for part requests, as the check on the left of && comes first.
    // Requests 1 and 2 pass, and the third part fails four times, which uses up the retries and
    // makes the pull reject.
    core.sandbox.failNext((request) => isPart(request) && ++asked > 2, { status: 0, times: 4 });
    await expect(pull()).rejects.toThrow();
    expect(await pull()).toMatchObject({ ran: true, applied: 3 });
    // Two parts that arrived, four failed tries for the third, and one request in the second pull.
    // More than seven would mean that parts already fetched were asked for again.
    expect(core.sandbox.requests('/vault/blobs').filter(isPart)).toHaveLength(2 + 4 + 1);
  });

  test('restores a company to the same rows and byte-identical files, and has nothing to send back', async () => {
    const { core, mcId, on, push, pull, listBank } = await startVaultDevices();
    // 600 bytes that run through 0 to 255 twice and then on to 87. Many of them are not valid
    // UTF-8, so a file handled as text anywhere on its way would come back changed.
    const scan = Buffer.from(Array.from({ length: 600 }, (_, index) => index % 256));
    const bank = addBankConnection(mcId, 'wise');
    const wise = bank.id;
    // So that the documents get other ids on the second device.
    sql("INSERT INTO sqlite_sequence (name, seq) VALUES ('parsed_invoices', 40)").run();
    // Two lines of 60 and 40 make the linked payment fall into two allocations, which gives the
    // test a split to compare on the second device.
    const lineItems = [
      { description: 'Diesel', total: 60 },
      { description: 'Groceries', total: 40 },
    ];
    const reading = { invoice_number: 'A-1', parsed_json: JSON.stringify({ lineItems }) };
    const invoiceId = addDocument(wise, { bytes: scan, ...reading });
    linkDocument(invoiceId, addPayment(wise, 'w1'));
    // The other document's local id sits inside a string here. It has to be rewritten on the
    // second device just like an id in a column of its own, which the check of external_ref
    // further down confirms.
    addDocument(mcId, { external_ref: `tolvik-pair:${invoiceId}`, invoice_number: 'A-2' });
    addPayment(mcId, 't1', 100, { partnerName: 'Port Vauban' });
    learnMerchant(mcId, 'PORT VAUBAN in', 'Refunds');
    addPayroll(mcId, invoiceId);
    textSetting(`accountant:${mcId}`).set('{"name":"Petra"}');
    // The link's follow-ups write rows too.
    await core.clock.advance(MINUTE_MS);
    // The three files are the two documents and the payslip's PDF.
    expect(await push()).toMatchObject({ ran: true, more: false, uploaded: { files: 3 } });
    // The documents were published after that version, which changed their rows.
    expect(core.sandbox.network.hostedFiles.files.size).toBe(2);
    await push();
    // Taken after the last push and before the switch, as it has to describe A's store at the
    // version that B will pull.
    const onA = await contents(mcId);
    const split = allocationOf(wise, 'w1');
    expect(split).toHaveLength(2);

    on('B');
    // B needs the bank under the same connection before it pulls, or that bank's rows would have
    // no home. The foreign count of 0 shows that none had to be parked.
    await listBank(bank);
    expect(await pull()).toMatchObject({ filesFetched: 3, filesFailed: 0, report: { foreign: 0 } });
    await core.clock.advance(2 * SECOND_MS);
    expect(allocationOf(wise, 'w1')).toEqual(split);
    // The local ids differ between the devices, yet the hashes of all parts agree.
    expect(await contents(mcId)).toEqual(onA);
    expect(getCached(mcId, 'PORT VAUBAN in')).toBe('Refunds');
    // The document is looked up through the payslip, so this fails if the payslip kept A's id in
    // place of the one that the document has here.
    const restored = documentRow(Number(column('SELECT document_id FROM payroll_payslips')[0]));
    expect(restored).toMatchObject({ invoice_number: 'A-1', linked_transfer_id: 'w1' });
    expect(readFileSync(restored?.file_path ?? '')).toEqual(scan);
    expect(column("SELECT external_ref FROM parsed_invoices WHERE invoice_number = 'A-2'")).toEqual([
      `tolvik-pair:${restored?.id}`,
    ]);
    // Restored rows came from elsewhere, so merging them must not queue anything for the log as if
    // it had been done on this device.
    expect(outboxRows()).toEqual([]);
    expect(await core.bridge.vaultProgress(mcId)).toMatchObject({ phase: 'done', transactions: 2, banks: 2 });
    expect(core.events('restoreProgress').at(-1)?.[1]).toMatchObject({ documents: 2, links: 1 });
    expect(core.events('recordsChanged')).toContainEqual([mcId, '*']);
    expect(await core.clock.run(verifyHostedDocuments({ force: true }))).toMatchObject({ ok: 2 });
    // A restore that altered anything on the way would show up here as a difference to send.
    expect(await push()).toMatchObject({ unchanged: true });
    expect(await pull()).toMatchObject({ applied: 0 });
  });

  test('refuses a damaged part and merges nothing', async () => {
    const { core, mcId, uid, vault, on, push, pull } = await startVaultDevices();
    addBeneficiary(mcId, 'Fuel');
    await push();
    // The blobs keep the names they were stored under while their bytes change, so the hash of
    // what arrives no longer fits what the version lists.
    for (const blob of vault.of(uid).blobs.values()) blob.bytes = Buffer.from('rot');
    on('B');
    await expect(pull()).rejects.toThrow('do not match');
    expect(await core.bridge.vaultProgress(mcId)).toMatchObject({ phase: 'failed' });
    // With no version noted as merged, a later pull does not take the refused one for its base and
    // starts from nothing again.
    expect(stateOf(uid).merged_version_id).toBeNull();
  });
});

test('a company that is here counts as here while the service can’t be reached', async () => {
  const { core, mcId, push, pull } = await startVaultDevices();
  await push();
  core.sandbox.setOffline(true);
  await expect(pull()).rejects.toThrow();
  // The failed pull does not turn this into 'failed', as a damaged part does on a device that has
  // nothing yet. The company's data is already here and can be used.
  expect(await core.bridge.vaultProgress(mcId)).toMatchObject({ phase: 'done' });
});

describe('two devices', () => {
  test('that push from one base both keep every row', async () => {
    const { core, mcId, uid, vault, on, push, pull } = await startVaultDevices();
    addBeneficiary(mcId, 'Base');
    await push();
    on('B');
    await pull();
    const transport = networkTransport(mcId);
    // B reads the latest version before A pushes again, so this answer is out of date by the time
    // B sends its own.
    const stale = [await core.clock.run(transport.latest())];
    addBeneficiary(mcId, 'From B');
    on('A');
    addBeneficiary(mcId, 'From A');
    await push();

    on('B');
    // The first call pops the stale answer; after that pop() gives undefined and the real service
    // is asked. So B's first commit builds on the old base, and its second on the version that A
    // made meanwhile.
    await core.clock.run(pushVault(mcId, { ...transport, latest: async () => stale.pop() ?? transport.latest() }));
    // A commits twice and B twice, which makes four requests. B's first is turned down for its old
    // base, so only three versions exist.
    expect(core.sandbox.requests('POST /vault/versions')).toHaveLength(4);
    expect(vault.of(uid).versions).toHaveLength(3);
    expect(beneficiaries()).toEqual(['Base', 'From A', 'From B']);
    on('A');
    // Only B's row is new to A. Its own row comes back unchanged and is not counted.
    expect(await pull()).toMatchObject({ applied: 1 });
    expect(beneficiaries()).toEqual(['Base', 'From A', 'From B']);
  });

  test('share a deletion, unless the row has changed meanwhile', async () => {
    const { mcId, on, push, pull } = await startVaultDevices();
    addBeneficiary(mcId, 'Gone');
    addBeneficiary(mcId, 'Edited');
    await push();
    on('B');
    await pull();
    // Both rows were in the base that the devices share. This edit is what sets one of them apart
    // when A deletes the two.
    sql("UPDATE saved_beneficiaries SET bic = 'NEWBIC' WHERE name = 'Edited'").run();
    on('A');
    sql('DELETE FROM saved_beneficiaries').run();
    await push();
    on('B');
    // B only pushes, yet A's deletion takes effect here: a push first merges the version that it
    // finds in the vault. The edited row outlives the deletion.
    await push();
    expect(beneficiaries()).toEqual(['Edited']);
    on('A');
    await pull();
    // A had deleted this row. It returns with B's change in it, so an edit outweighs a deletion on
    // the device that deleted too.
    expect(column('SELECT bic FROM saved_beneficiaries')).toEqual(['NEWBIC']);
  });

  test('never take an executed payment back to pending', async () => {
    const { mcId, on, push, pull } = await startVaultDevices();
    addOutgoing(mcId, 'executed');
    await push();
    on('B');
    await pull();
    // One update changes two columns, and the merge judges them apart. The status may not go back
    // from executed, while the bill id is new and is taken, which gives 'executed berth' on A.
    sql("UPDATE outgoing_payments SET status = 'pending', bill_id = 'berth'").run();
    await push();
    on('A');
    await pull();
    expect(column("SELECT status || ' ' || bill_id FROM outgoing_payments")).toEqual(['executed berth']);
  });

  test('never take a paid payslip back by computing the month again', async () => {
    const { mcId: managed_client_id, on, push, pull } = await startVaultDevices();
    const inMay = { managed_client_id, period: '2026-05' };
    const contract_id = insertRow('payroll_contracts', { managed_client_id, employee_name: 'Ines Marlow' });
    const run_id = insertRow('payroll_runs', inMay);
    const compute = (net_cents: number) => insertRow('payroll_payslips', { ...inMay, run_id, contract_id, net_cents });
    compute(300_000);
    await push();
    on('B');
    await pull();
    sql("UPDATE payroll_payslips SET status = 'paid'").run();
    await push();
    on('A');
    // Computing a month again drops its payslips and inserts new ones. So A sends a different row
    // for the same contract and period, with 320000 cents where the paid one has 300000.
    sql('DELETE FROM payroll_payslips').run();
    compute(320_000);
    await push();
    on('B');
    await pull();
    // Status and amount are read together, because a payslip that stayed paid but took the new
    // amount would be just as wrong.
    expect(column("SELECT status || ' ' || net_cents FROM payroll_payslips")).toEqual(['paid 300000']);
  });

  test('do not answer each other for ever over a record that each knows by another id, or a document that both have signed', async () => {
    const { mcId: managed_client_id, on, push, pull } = await startVaultDevices();
    // Both devices archive a statement with this same hash, so the two entries meet in the merge
    // although their kid and signature differ.
    const seal = { hash: 'h1', ref: 'QZC-1', payload: '{}', format: 'certificate-pdf', issuedAt: '' };
    // Both rows are the first of their device, which once gave their records the same id.
    const addFirst = (name: string) => {
      insertRow('payroll_providers', { managed_client_id, name });
      stageRecords(managed_client_id);
      recordExport({ ...seal, managedClientId: managed_client_id, kid: name, signature: name });
    };
    addFirst('Crew Pay');
    on('B');
    addFirst('Sea Wages');
    // B pushes first and A has not sent anything yet, so A's first pull already meets both
    // clashes.
    await push();
    on('A');
    await pull();
    await push();
    for (const [device, signature] of [
      ['B', 'Sea Wages'],
      ['A', 'Crew Pay'],
    ] as const) {
      on(device);
      await pull();
      // If either device preferred the other's version, or renamed the record each time, it would
      // have something to send here on every round. Both must come to rest.
      expect(await push()).toMatchObject({ unchanged: true });
      // There is one entry for the hash, and it is the device's own: the other's signature neither
      // replaces it nor is added beside it.
      expect(column('SELECT signature FROM statement_archive')).toEqual([signature]);
    }
  });

  test('keep what one has decided of an upload that both received, and know that what it issued is on the network', async () => {
    const { core, mcId, on, push, pull } = await startVaultDevices();
    // Each device inserts its own row for the same upload id, so the merge has to recognise the
    // two as one upload.
    const receive = (status: string, received_at: string) =>
      insertRow('lanternwick_uploads', { managed_client_id: mcId, upload_id: 'bill', status, received_at });
    receive('rejected', '2026-06-15 10:00:00');
    const seal = { kid: 'k1', signature: 'sig', payload: '{}', format: 'pdf', issuedAt: '' };
    recordExport({ hash: 'h1', managedClientId: mcId, ref: 'QZL-1', ...seal });
    await push();
    on('B');
    // Received three seconds later than on A, and without a decision. Were the later time to win,
    // the rejection would be lost.
    receive('received', '2026-06-15 10:00:03');
    await pull();
    // B did not issue this statement and knows it only from the vault, yet it has to show it as
    // being on the network.
    expect(await core.bridge.statementsIssued(mcId)).toMatchObject([{ hash: 'h1', onNetwork: true }]);
    await push();
    on('A');
    await pull();
    expect(column('SELECT status FROM lanternwick_uploads')).toEqual(['rejected']);
  });

  test('that each named the same bank end with one bank and an alias', async () => {
    const { core, mcId, uid, on, push, pull, listBank } = await startVaultDevices();
    const account = walletAccount({ number: 'BE68539007547034' });
    // Without a uid to take over, each device's connection gets one of its own. The same account
    // thus ends up under two uids, which is the case that the merge has to resolve.
    function connectWise(transfers: string[]): ManagedClient {
      const bank = addBankConnection(mcId, 'wise');
      saveWalletAccounts(bank.id, [account]);
      for (const transfer of transfers) addPayment(bank.id, transfer);
      return bank;
    }
    /** Each device shares the accounts of the bank that it reads. */
    async function hearAccountOf({ connection_uid }: ManagedClient): Promise<void> {
      // Written to the log as a colleague's entry and then synced. What the vault says of accounts
      // is no proof that two banks are one, so the log has to tell of the account first.
      const entry = { type: 'account', object: `qz:account:${randomUUID()}`, state: { connection_uid, account } };
      core.sandbox.network.log.write(uid, { ...FROM_COLLEAGUE, ...entry });
      await core.clock.run(core.bridge.syncLogNow(null));
    }
    const first = connectWise(['1', '2', '3', 'only A']);
    await push();
    on('B');
    const second = connectWise(['1', '2', '3']);
    await listBank(first);
    await hearAccountOf(first);
    await push();
    // The company's starting bank and one Wise bank. Before the merge B had three, as it held its
    // own Wise connection next to A's.
    expect(companyBanks(mcId)).toHaveLength(2);
    // A's four transfers and B's three come to seven rows. The three that both have are kept once,
    // which leaves four.
    expect(column('SELECT transfer_id FROM bank_transactions ORDER BY 1')).toEqual(['1', '2', '3', 'only A']);
    on('A');
    await hearAccountOf(second);
    await pull();
    expect(companyBanks(mcId)).toHaveLength(2);
    // Which uid survives is left open. What counts is that both lead to the same one on A as well,
    // so that entries under either uid reach one bank.
    const [kept, same] = [first, second].map(({ connection_uid }) => canonicalUid(uid, connection_uid ?? ''));
    expect(kept).toBe(same);
  });

  test('bring a note home that names a bank by its retired uid, once they hear whose uid that was', async () => {
    const { core, mcId, uid, on, push, pull, listBank } = await startVaultDevices();
    const bank = addBankConnection(mcId, 'wise');
    addPayment(bank.id, 't1');
    const paper = addDocument(mcId, { bytes: 'an invoice' });
    await push();
    on('B');
    await listBank(bank);
    await pull();
    const retired = `bc_${'0'.repeat(24)}`;
    // The note names its transaction by the bank's uid and the transfer id, joined by a colon. No
    // bank on B has this uid yet.
    const transfer_id = `${retired}:t1`;
    core.sandbox.network.log.write(uid, {
      ...FROM_COLLEAGUE,
      type: 'rec.note',
      object: `qz:rec:${randomUUID()}`,
      state: { transfer_id, body: 'Ask the yard' },
    });
    await core.clock.run(core.bridge.syncLogNow(null));
    const home = 'SELECT managed_client_id, transfer_id FROM transaction_notes';
    // Without an alias B cannot place the note, so it stays with the company under its full name
    // and is not dropped.
    expect(sql(home).raw().all()).toEqual([[mcId, transfer_id]]);

    on('A');
    // Only A learns whose uid it was. B can know of it through the vault alone.
    recordAlias(uid, retired, bank.connection_uid ?? '', 'same bank');
    updateDocument(paper, { vendor_name: 'Riviera Bunkers' });
    await push();
    on('B');
    await pull();
    // The note moves in background work that the pull does not wait for, so reading the table at
    // once could still show the old place.
    await backgroundIdle();
    // Now under the bank's own local id, with the uid cut from the transfer id.
    expect(sql(home).raw().all()).toEqual([[bank.id, 't1']]);
  });

  test('leave transactions to the log after the first merge, and park a reading until its document comes', async () => {
    const { mcId, on, push, pull } = await startVaultDevices();
    // This exchange takes place before there is any transaction or document. It uses up B's first
    // merge, the one that takes transactions from the vault.
    await push();
    on('B');
    await pull();
    on('A');
    addPayment(mcId, 't1');
    addDocument(mcId, { bytes: 'scan', vendor_name: 'Read on A' });
    await push();
    on('B');
    // The foreign count is the reading of a document that B does not have. The transaction is left
    // to the log and so is not counted as parked.
    expect(await pull()).toMatchObject({ report: { foreign: 1 } });
    expect(column('SELECT 1 FROM bank_transactions UNION SELECT 1 FROM parsed_invoices')).toEqual([]);

    // Stands for the document as the log brings it: the same bytes, but unread. The next pull
    // finds the parked reading by the file and fills in the vendor.
    const id = addDocument(mcId, { bytes: 'scan', vendor_name: null, vision_parsed_at: null, source: 'network' });
    await pull();
    expect(documentRow(id)?.vendor_name).toBe('Read on A');
    expect(await push({ vaultAreasOnly: true })).toMatchObject({ unchanged: true });
  });

  test('keep what a later release has read of a document, when this one changes another', async () => {
    const { mcId, on, push, pull } = await startVaultDevices();
    await push();
    on('B');
    await pull();
    // Both devices hold the same two files, so the merge joins rows and adds none.
    const add = () => ['one', 'two'].map((bytes) => addDocument(mcId, { bytes, vision_parsed_at: '2026-06-15' }));
    const [, second = 0] = add();
    on('A');
    add();
    // Only A's store gets the column, which makes A the newer release. B has nowhere to show the
    // value and has to carry it along beside the row.
    sql("ALTER TABLE parsed_invoices ADD COLUMN later TEXT DEFAULT 'read'").run();
    await push();
    on('B');
    await pull();
    updateDocument(second, { notes: 'Checked' });
    // B rewrites the part that holds both documents although it changed only one, so it has to
    // write back the unknown column for the two of them.
    expect(await push({ vaultAreasOnly: true })).toMatchObject({ uploaded: { parts: 1 } });
    on('C');
    await pull();
    // C does not know the column either and keeps it in the extras. DISTINCT would list a null
    // next to 'read' if one of the rows had lost its value on the way through B.
    expect(column("SELECT DISTINCT extras ->> 'later' FROM vault_shadow WHERE tbl = 'parsed_invoices'")).toEqual([
      'read',
    ]);
  });

  test('have what a colleague’s newer release says of each row, once they are updated', async () => {
    const { core, mcId, on, push, pull } = await startVaultDevices();
    for (const full_name of ['Ana', 'Ivo']) {
      insertRow('payroll_employees', { managed_client_id: mcId, full_name });
      addDocument(mcId, { bytes: full_name, vision_parsed_at: '2026-06-15' });
    }
    const tables = ['payroll_employees', 'parsed_invoices'];
    await push();
    // The default gives every existing row a value without any edit to the rows. The second push
    // has to notice that their contents changed all the same.
    for (const table of tables) sql(`ALTER TABLE ${table} ADD COLUMN later INTEGER DEFAULT 1`).run();
    await push();
    on('B');
    await pull();
    // Now B's store gets the column too, as an update would bring it. One table starts at 0 and
    // the other at null. Neither may pass for something said on B, or it would win over the 1 that
    // was kept aside.
    addColumns(db(), 'payroll_employees', { later: 'INTEGER NOT NULL DEFAULT 0' });
    addColumns(db(), 'parsed_invoices', { later: 'INTEGER' });
    // What was kept aside goes into the new columns only after the restart and another pull.
    await core.restart();
    await pull();
    for (const table of tables) expect(column(`SELECT later FROM ${table}`)).toEqual([1, 1]);
  });

  test('keep what an import said of documents that a colleague has from the log alone', async () => {
    const { mcId, on, push, pull } = await startVaultDevices();
    await push();
    on('B');
    await pull();
    const numbers = range(6).map((index) => `KM-${index}`);
    const readings = numbers.map((invoiceNumber) => JSON.stringify({ invoiceNumber, import: { side: 'sale' } }));
    const unread = (number: string) => ({ bytes: number, invoice_number: number, vision_parsed_at: null });
    // The documents as the log gives them to B: same files and numbers, no reading. Neither side
    // has a reading time, so time cannot decide which row knows more.
    for (const number of numbers) addDocument(mcId, { ...unread(number), source: 'network' });
    on('A');
    for (const [index, number] of numbers.entries()) {
      addDocument(mcId, { ...unread(number), source: 'csv', parsed_json: readings[index] });
    }
    await push();
    const stored = () => column('SELECT parsed_json FROM parsed_invoices ORDER BY id');
    on('B');
    await pull();
    expect(stored()).toEqual(readings);
    // B sends the rows back after merging. A then has to find its import data untouched by
    // whatever B's own rows lacked.
    await push({ vaultAreasOnly: true });
    on('A');
    await pull();
    expect(stored()).toEqual(readings);
  });

  test('bring documents that were imported without a file, and their payments: the log names documents by their files', async () => {
    const { mcId, on, push, pull } = await startVaultDevices();
    addPayment(mcId, 't1');
    await push();
    on('B');
    await pull();
    on('A');
    // The file hash is no SHA-256 and there is no content hash, which is how a document without a
    // file is recognised.
    const imported = { source: 'xero_csv', file_hash: 'xero:1', file_path: '', download_status: null } as const;
    linkDocument(addDocument(mcId, { ...imported, invoice_number: 'KM-1' }), 't1');
    await push({ vaultAreasOnly: true });
    on('B');
    await pull();
    // The second pull must not add the document or its link once more.
    await pull();
    const stored = () =>
      column('SELECT invoice_number FROM parsed_invoices UNION ALL SELECT transfer_id FROM document_links');
    expect(stored()).toEqual(['KM-1', 't1']);
    expect(await push({ vaultAreasOnly: true })).toMatchObject({ unchanged: true });
    on('A');
    await pull();
    expect(stored()).toEqual(['KM-1', 't1']);
    // A document is deleted on one computer only, and others keep it without its payment.
    for (const table of ['document_links', 'parsed_invoices']) sql(`DELETE FROM ${table}`).run();
    await push();
    on('B');
    await pull();
    // B drops the link but keeps the document, so the next push offers that document to A again.
    expect(stored()).toEqual(['KM-1']);
    await push();
    on('A');
    await pull();
    // A remembers that it deleted this document, and B's copy does not bring it back.
    expect(stored()).toEqual([]);
    // The same file hash turns up again on A, which lifts the note of the deletion. From here on
    // the document travels like any other, link included.
    linkDocument(addDocument(mcId, { ...imported, invoice_number: 'KM-1' }), 't1');
    await push();
    on('B');
    await pull();
    expect(stored()).toEqual(['KM-1', 't1']);
  });

  test.each(['a new device', 'a device'])(
    '%s keeps the file of an imported document that the log brought first',
    async (which) => {
      const { mcId, on, push, pull } = await startVaultDevices();
      await push();
      on('B');
      // The two cases differ only here: a device that has merged before, and one whose first merge
      // is still to come when the log's entry arrives.
      if (which === 'a device') await pull();
      on('A');
      const imported = { source: 'xero_csv', file_hash: 'xero:1', file_path: '', download_status: null } as const;
      // The vault uid ties this row to the log's entry below. The hashes cannot do it, as only the
      // later one is of a file.
      addDocument(mcId, { ...imported, vault_uid: 'u-1' });
      await push({ vaultAreasOnly: true });
      on('B');
      const sha256 = 'a'.repeat(64);
      logOf(requireCtx(mcId).uid).receive('doc', `qz:doc:${sha256}`, { sha256, vault_uid: 'u-1', links: [] });
      await pull();
      // There is one row, with the hash from the log. The vault's row is the same document from
      // before it had its file, so it must not overwrite the newer state.
      expect(column('SELECT content_sha256 FROM parsed_invoices')).toEqual([sha256]);
    },
  );

  test.each([
    ['an earlier', 'tolvik-fiscal-rules/1', false],
    ['a later', 'tolvik-fiscal-rules/100', true],
  ])('and an invoice that %s release has checked for VAT', async (_which, fiscal_rules_version, stands) => {
    const { mcId, on, push, pull } = await startVaultDevices();
    const id = addDocument(mcId, { bytes: 'scan' });
    await push();
    on('B');
    await pull();
    on('A');
    // The invoice has been checked in both cases, and only the version of the rules differs.
    // Version 1 is behind this release, so B checks again and has a result to send. Version 100 is
    // ahead of it, so B lets the check stand.
    updateDocument(id, { fiscal_rules_version, fiscal_checked_at: '2026-06-01 10:00:00' });
    await push();
    on('B');
    await pull();
    expect(column('SELECT fiscal_rules_version FROM parsed_invoices')).toEqual([fiscal_rules_version]);
    await ensureFiscalCheck(mcId);
    // Sent back each time, it would go to and fro until both have the same release.
    expect(Boolean((await push({ vaultAreasOnly: true })).unchanged)).toBe(stands);
  });

  test.each(['before the next is issued', 'just before this device sends its own'])(
    'know a payslip’s document that the log brings %s',
    async (when) => {
      const { mcId, on, push, pull } = await startVaultDevices();
      await push();
      on('B');
      await pull();
      on('A');
      const payslip = { bytes: 'payslip', invoice_number: 'QZY-1-202605-1', document_type: 'payslip' } as const;
      // A's payslip refers to the document by A's id. B receives the payslip from the vault before
      // the log has brought the document, so the reference cannot be resolved at first.
      addPayroll(mcId, addDocument(mcId, { ...payslip, source: 'payslip', parsed_json: '{"total":4500}' }));
      await push();
      on('B');
      await pull();
      // The log now brings the payslip's document, under an id of B's own. From here on B is able
      // to resolve the reference.
      const document = addDocument(mcId, { ...payslip, source: 'network', parsed_json: '{}' });
      // In this case A changes the vault first, so B's push has a newer version to merge before it
      // sends. In the other case there is nothing new to merge, and B has to fill in the reference
      // from what it already holds.
      if (when === 'before the next is issued') {
        on('A');
        insertRow('payroll_payslips', { managed_client_id: mcId, run_id: 1, contract_id: 2, period: '2026-06' });
        updateDocument(1, { notes: 'May' });
        await push();
        on('B');
      }
      await push();
      // Reads May alone, since June's payslip has no document. The id has to be B's, not the one
      // that A sent.
      expect(column("SELECT document_id FROM payroll_payslips WHERE period = '2026-05'")).toEqual([document]);
    },
  );

  test('join what both said of a document that the log brings after a colleague’s word of it', async () => {
    const { mcId: managed_client_id, on, push, pull } = await startVaultDevices();
    // Adds the same file on whichever device is in use and an override for it. The override refers
    // to the document's local id, so the two devices' rows can be matched only through the file.
    const say = (source: 'manual' | 'network', said: object) => {
      const invoice_id = addDocument(managed_client_id, { bytes: 'bill', source });
      insertRow('vat_doc_overrides', { managed_client_id, invoice_id, ...said });
    };
    await push();
    on('B');
    await pull();
    on('A');
    say('manual', { deductible_pct: 0 });
    await push();
    on('B');
    await pull();
    // B has A's word parked when it says something of its own. The two disagree on the percentage,
    // and only B gives a reason.
    say('network', { deductible_pct: 50, reason: 'Half private' });
    await push({ vaultAreasOnly: true });
    for (const device of ['B', 'A'] as const) {
      on(device);
      await pull();
      // A's 0 stands against B's 50, so a zero counts as said and not as empty. B's reason fills a
      // field that A had left open. Both devices end with the same row.
      expect(sql('SELECT deductible_pct, reason FROM vat_doc_overrides').all()).toEqual([
        { deductible_pct: 0, reason: 'Half private' },
      ]);
    }
  });

  test('leave a payslip’s checks on the device that made them: payroll’s own makes none', async () => {
    const { mcId, on, push, pull } = await startVaultDevices();
    await push();
    on('B');
    await pull();
    on('A');
    const payslip = { bytes: 'payslip', invoice_number: 'QZY-1-202606-1', document_type: 'payslip' } as const;
    addDocument(mcId, { ...payslip, source: 'payslip', parsed_json: '{"total":4500}' });
    await push();
    on('B');
    // B has the payslip's file from the network, with an empty reading. Its source differs from
    // A's, where payroll itself made the document.
    addDocument(mcId, { ...payslip, source: 'network', parsed_json: '{}' });
    await pull();
    await ensureFiscalCheck(mcId);
    // Makes sure that B did record a verdict, as the check after it would otherwise pass for want
    // of anything to send.
    expect(column('SELECT fiscal_verdict FROM parsed_invoices')).not.toEqual([null]);
    expect(await push({ vaultAreasOnly: true })).toMatchObject({ unchanged: true });
  });

  test('leave what people type of a document to the log, whatever a colleague’s clock says', async () => {
    const { mcId, on, push, pull } = await startVaultDevices();
    await push();
    on('B');
    await pull();
    const typed = { bytes: 'scan', total: 120, reader_version: TYPED_VERSION, vision_parsed_at: '2026-06-01 10:00:00' };
    // Both rows carry the version that marks values typed by a person. Their reading times are
    // equal at first, and the edits below pull them apart.
    const mine = addDocument(mcId, typed);
    on('A');
    const theirs = addDocument(mcId, typed);
    await push();
    on('B');
    await pull();
    updateDocument(mine, { total: 140, vision_parsed_at: '2026-06-15 10:00:00' });
    on('A');
    // A's clock is a year ahead, so by time alone its 130 would beat B's 140. Typed values come
    // through the log, and the vault has to leave them as they are.
    updateDocument(theirs, { total: 130, vision_parsed_at: '2027-06-15 10:00:00' });
    await push();
    on('B');
    await pull();
    expect(documentRow(mine)?.total).toBe(140);
  });
});

describe('nothing is dropped from the vault', () => {
  test('of an area that a person only later may read', async () => {
    const { core, mcId, uid, on, push, pull } = await startVaultDevices();
    addDocument(mcId);
    await push();
    on('B');
    const { directory } = core.sandbox.network;
    const membership = directory.membership(directory.person(DEMO_PEOPLE.manager.uid), directory.company(uid));
    const all = membership.abilities;
    // The change is made in the simulated directory, and the device learns of it only with the
    // refresh that follows.
    membership.abilities = all.filter((ability) => ability !== 'docs.read');
    await core.bridge.companiesRefresh();
    await pull();
    expect(column('SELECT 1 FROM parsed_invoices')).toEqual([]);

    membership.abilities = all;
    await core.bridge.companiesRefresh();
    // B lacked the document because it was not allowed to read it. The push has to fetch it now
    // and must not report it as deleted, which 'unchanged' confirms.
    expect(await push()).toMatchObject({ unchanged: true });
    expect(column('SELECT 1 FROM parsed_invoices')).toEqual([1]);
  });

  test.each(['push', 'pull'] as const)('of an area that opens to a person in the course of a %s', async (way) => {
    const devices = await startVaultDevices();
    const { core, mcId, uid, on, push, pull } = devices;
    addBeneficiary(mcId, 'Old');
    await push();
    on('B');
    await pull();
    on('A');
    sql("UPDATE saved_beneficiaries SET name = 'New'").run();
    addDocument(mcId);
    await push();

    on('B');
    const { directory } = core.sandbox.network;
    const membership = directory.membership(directory.person(DEMO_PEOPLE.manager.uid), directory.company(uid));
    const all = membership.abilities;
    membership.abilities = all.filter((ability) => !['docs.read', 'txn.read'].includes(ability));
    await core.bridge.companiesRefresh();
    // The service answers first, and only then is the area opened, before the answer reaches the
    // device. The push or pull thus starts without the right to read and ends with it.
    core.sandbox.intercept('GET /vault/latest', async ({ proceed }) => {
      const answer = await proceed();
      membership.abilities = all;
      await core.bridge.companiesRefresh();
      return answer;
    });
    await devices[way]();
    // If the first run had noted the version as fully merged, the rows skipped in it would look
    // deleted here, and this push would remove them for everyone.
    await push();
    expect(beneficiaries()).toEqual(['New']);
    expect(column('SELECT 1 FROM parsed_invoices')).toEqual([1]);
  });

  test('of a bank or a company that was removed from this device and came back', async () => {
    const { core, mcId, uid, push } = await startVaultDevices();
    const wise = addBankConnection(mcId, 'wise');
    addOutgoing(wise.id, 'awaiting_owner');
    addBeneficiary(mcId, 'Fuel');
    await push();

    remove(wise.id);
    // The bank returns under its old uid but as a new, empty row. The push must restore its
    // payment and not take the empty bank for a deletion.
    addBankConnection(mcId, 'wise', wise.connection_uid);
    await push();
    expect(column('SELECT status FROM outgoing_payments')).toEqual(['awaiting_owner']);

    for (const { id } of companyBanks(mcId)) remove(id);
    await core.bridge.companiesRefresh();
    // With all its banks removed, the company comes back through the refresh as a new local
    // client. It is therefore looked up by its uid and not by the id from before.
    await core.clock.run(pushVault(managed.list().find((client) => client.tolvik_uid === uid)?.id ?? 0));
    expect(beneficiaries()).toEqual(['Fuel']);
  });
});

test('a paper that two companies have gets a file in each one’s folder, as that goes with its company', async () => {
  const { clock, mcId, mcIdOf, bridge } = await startSignedIn({ as: 'manager', companies: ['aurelia', 'boreas'] });
  const policy = { bytes: 'the policy for both yachts' };
  addDocument(mcIdOf('boreas'), policy);
  await clock.run(pushVault(mcIdOf('boreas')));
  remove(mcIdOf('boreas'));
  // Boreas comes back without its rows, so the document it gets below has to come from its vault.
  await clock.run(bridge.companiesRefresh());

  addDocument(mcId, policy);
  await clock.run(pushVault(mcId));
  await clock.run(pullVault(primaryIdForUid(DEMO_COMPANIES.boreas.uid) ?? 0));
  const paths = column('SELECT file_path FROM parsed_invoices').map(String);
  // The bytes of both documents are the same, and the file that the first company has must not be
  // shared with the second: removing one company would take the other's paper along.
  expect(new Set(paths).size).toBe(2);
  expect(paths.map((path) => readFileSync(path, 'utf8'))).toEqual([policy.bytes, policy.bytes]);
});

test('a scan in the folder of a merged bank is not lost when a colleague changes its contract before it is up', async () => {
  const { core, mcId, uid, on, push, pull } = await startVaultDevices();
  const scan = managed.clientFolder(99, 'payroll', 'contract.pdf');
  writeFileAtomic(scan, 'a contract');
  // Folder 99 belongs to a bank that is no longer here. This entry says that it was merged into
  // the bank that the contract is under, which ties the scan's path to it.
  insertRow('bank_merge_log', { company_uid: uid, kept_mc: mcId, dropped_mc: 99, reason: 'one bank', summary: '{}' });
  const employee_id = insertRow('payroll_employees', { managed_client_id: mcId, full_name: 'Ines Marlow' });
  const contract = { managed_client_id: mcId, employee_id, employee_name: 'Ines Marlow' };
  insertRow('payroll_contracts', { ...contract, contract_file_path: scan });
  // All four tries to send the scan fail, while the rows still go up. B therefore gets the
  // contract without its file.
  core.sandbox.failNext(({ query }) => query.kind === 'file', { status: 0, times: 4 });
  await push();
  on('B');
  await pull();
  sql("UPDATE payroll_contracts SET employee_name = 'Ines Reed'").run();
  await push();
  on('A');
  await pull();
  // B's version of the row has no scan to name. A takes the new name from it and keeps its own
  // path, the only place where the scan exists.
  expect(sql('SELECT employee_name, contract_file_path FROM payroll_contracts').all()).toEqual([
    { employee_name: 'Ines Reed', contract_file_path: scan },
  ]);
});

describe('a new computer gets a document’s file', () => {
  test.each([
    ['is damaged on', (path: string) => writeFileSync(path, 'an inv')],
    ['is missing on', (path: string) => rmSync(path)],
  ])('that %s the last Mac that wrote the vault', async (_what, harm) => {
    const { mcId, on, push, pull } = await startVaultDevices();
    const id = addDocument(mcId, { bytes: 'an invoice' });
    await push();
    // The vault received the whole file with the first push. The damage comes after that, so only
    // the local copy suffers.
    harm(documentRow(id)?.file_path ?? '');
    // Forces a second version, written while the local file is unusable. That version has to go on
    // naming the file as it was first sent.
    sql("UPDATE parsed_invoices SET vendor_name = 'Riviera Bunkers'").run();
    await push();
    on('B');
    await pull();
    const [path] = column('SELECT file_path FROM parsed_invoices');
    expect(readFileSync(String(path), 'utf8')).toBe('an invoice');
  });

  test('that the vault’s row does not name, though it says what the file holds', async () => {
    const { mcId, on, push, pull, uid, vault } = await startVaultDevices();
    // The vault already holds the file, and the row gives only its hash with an empty path. B has
    // to fetch the file by that hash.
    addDocument(mcId, { file_path: '', file_hash: vault.putFile(uid, 'an invoice') });
    await push();
    on('B');
    await pull();
    const [path] = column('SELECT file_path FROM parsed_invoices');
    expect(readFileSync(String(path), 'utf8')).toBe('an invoice');
  });
});

describe('a service that', () => {
  test('is full keeps the changes here until there is room', async () => {
    const { mcId, uid, vault, push } = await startVaultDevices();
    addBeneficiary(mcId, 'Fuel');
    vault.settings.full = true;
    // 507 is the HTTP status for insufficient storage. The push rejects, but the row stays in the
    // local store for the next one.
    await expect(push()).rejects.toMatchObject({ status: 507, code: 2107 });
    expect(vaultStatus(mcId).lastError).toContain('its storage is full; kept on this Mac');
    vault.settings.full = false;
    await push();
    expect(vault.latest(uid)?.counts).toMatchObject({ saved_beneficiaries: 1 });
    expect(vaultStatus(mcId).lastError).toBeNull();
  });

  test('could not be reached is no trouble any more once a pull goes through, unless a push has failed', async () => {
    const { core, mcId, vault, push, pull } = await startVaultDevices();
    addBeneficiary(mcId, 'Fuel');
    await push();
    core.sandbox.setOffline(true);
    await expect(pull()).rejects.toThrow();
    expect(vaultStatus(mcId).lastError).toContain('the download carries on by itself');
    core.sandbox.setOffline(false);
    // The message was about the download, so a pull that succeeds settles it.
    await pull();
    expect(vaultStatus(mcId).lastError).toBeNull();

    addBeneficiary(mcId, 'Berth');
    vault.settings.full = true;
    await expect(push()).rejects.toThrow();
    // This pull succeeds too, but says nothing about the unsent row. Clearing the message here
    // would hide that a change is still only on this device.
    await pull();
    expect(vaultStatus(mcId).lastError).toContain('its storage is full');
  });

  test('never saw a commit, which something in between answered, does not take the change back', async () => {
    const { core, mcId, push, pull } = await startVaultDevices();
    addBeneficiary(mcId, 'Old');
    await push();
    sql("UPDATE saved_beneficiaries SET name = 'New'").run();
    // The request is answered without being passed on, so the service has no new version. The
    // plain text is not an answer that the push can read, and it has to reject instead of noting
    // the commit as done.
    core.sandbox.intercept('POST /vault/versions', async () => new Response('OK'));
    await expect(push()).rejects.toThrow('in place of the answer');
    await pull();
    // The vault still says 'Old'. The pull has to see the local name as a change not yet sent, and
    // not as one that the vault has since reversed.
    expect(beneficiaries()).toEqual(['New']);
  });

  test.each([{ unchanged: false }, { unchanged: true }])(
    'never saw a commit, which was given the answer of an earlier one, gets it at once: %o',
    async ({ unchanged }) => {
      const { core, mcId, uid, vault, push } = await startVaultDevices();
      const rename = sql('UPDATE saved_beneficiaries SET name = ?');
      addBeneficiary(mcId, 'Old');
      await push();
      const version_id = vault.latest(uid)?.version_id;
      rename.run('New');
      // A well-formed answer this time, but it names the version from before the rename. The push
      // has to compare it with what it sent, as nothing else shows that the commit never arrived.
      const earlier = { message: 'OK', data: { version_id, carried: [], unchanged } };
      core.sandbox.intercept('POST /vault/versions', async () => Response.json(earlier));
      await push();
      // A single push was enough: it noticed the old version id and sent the commit again, this
      // time past the intercept.
      expect(vault.latest(uid)?.version_id).not.toBe(version_id);
      expect(vaultStatus(mcId).lastError).toBeNull();
    },
  );

  test.each([
    ['refuses', (sandbox: Sandbox, match: RequestMatch) => sandbox.failNext(match, { status: 413, times: 2 })],
    ['is too slow for', (sandbox: Sandbox, match: RequestMatch) => range(4).map(() => sandbox.delay(match, HOUR_MS))],
  ])('%s one file gets everything else, and is not sent that file again with every push', async (_what, fault) => {
    const { core, mcId, uid, vault, push } = await startVaultDevices();
    addDocument(mcId, { bytes: 'large'.repeat(1000) });
    addDocument(mcId, { bytes: 'small' });
    const large = sha256Hex('large'.repeat(1000));
    const isLarge: RequestMatch = ({ method, path }) => method === 'PUT' && path.includes(large);
    // 413 is the HTTP status for a body that is too large. The slow case delays four requests by
    // an hour each, so the upload runs out of time instead of being refused.
    fault(core.sandbox, isLarge);
    expect(await push()).toMatchObject({ uploaded: { files: 1 }, more: false });
    // The version goes out without the large file but names it as skipped, so other devices can
    // tell a pending upload from a file that nobody has.
    expect(vault.latest(uid)?.skipped).toEqual([{ area: 'documents', sha256: large, reason: 'upload pending' }]);
    await core.clock.advance(10 * MINUTE_MS);
    // Counted after ten minutes, so that any further tries have been made by then. The push for
    // the new beneficiary must not add to them.
    const tries = core.sandbox.requests(isLarge).length;
    addBeneficiary(mcId, 'Berth');
    await push();
    expect(core.sandbox.requests(isLarge)).toHaveLength(tries);
  });

  test('keeps no vault is left alone for six hours', async () => {
    const { core, mcId, uid, vault, pull } = await startVaultDevices();
    vault.settings.notKept.add(uid);
    // Puts the company back into the state of a new computer that still expects its history.
    forgetHistoryEmpty(uid);
    expect(isYetToArrive(mcId)).toBe(true);
    const notKept = { ran: false, reason: 'not on Tolvik Online yet' };
    expect(await pull()).toEqual(notKept);
    expect(isYetToArrive(mcId)).toBe(false);
    vault.settings.notKept.clear();
    // The service would keep a vault by now, but the earlier refusal is remembered and stands in
    // for an answer.
    expect(await pullVault(mcId)).toEqual(notKept);
    await core.clock.jump(6 * HOUR_MS);
    // After six hours the service is asked again. It has a vault with no version in it, so there
    // is nothing to apply and the phase is 'empty'.
    expect(await pull()).toEqual({ ran: true, versionId: null, applied: 0 });
    expect(await core.bridge.vaultProgress(mcId)).toMatchObject({ phase: 'empty' });
    upsertTransactions(mcId, [bankTransaction()]);
    // One local transaction is enough to turn 'empty' into 'done', even though the vault still
    // holds nothing.
    expect(await core.bridge.vaultProgress(mcId)).toMatchObject({ phase: 'done' });
  });

  test('has kept a vault and knows of none for a while is asked on', async () => {
    const { mcId, uid, vault, push } = await startVaultDevices();
    addBeneficiary(mcId, 'Chandlery');
    await push();
    addBeneficiary(mcId, 'Berth');
    vault.settings.notKept.add(uid);
    // This company has pushed before, so a 404 counts as a fault and not as word that no vault is
    // kept. Otherwise the next push would be put off for six hours.
    await expect(push()).rejects.toThrow('HTTP 404');
    vault.settings.notKept.clear();
    expect(await push()).toMatchObject({ uploaded: { parts: 1 } });
  });
});
