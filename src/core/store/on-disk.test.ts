/*
 * Checks that rows are on the disk, not merely committed, by the time something outside the app
 * depends on them. Each test starts `noteSyncs` before the writes it is about, then reads the
 * database as a power cut would leave it. Where a request is what matters, `lookBefore` has to be
 * set up ahead of the operation, since it reads at the moment the request comes in; elsewhere
 * `rowsAfterPowerCut` is called once the operation has resolved.
 */
import Database from 'better-sqlite3';
import { expect, onTestFinished, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import type { RequestMatch } from '#sandbox/frame/traffic';
import type { TestCore } from '#testing/core';
import { connectBank } from '#testing/fixtures/bank';
import { addPayment } from '#testing/fixtures/documents';
import { startImport } from '#testing/fixtures/imports';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { succeeded } from '#testing/fixtures/provisioning';
import { sampleFile } from '#testing/fixtures/sample-files';
import { statementRequest } from '#testing/fixtures/statements';
import { MALTESE_CHARTER } from '#testing/fixtures/vat';
import { startWithWise, WISE_IBAN } from '#testing/fixtures/wise';
import { temporaryFolder } from '#testing/folder';
import { afterPowerCut, noteSyncs } from '#testing/power-cut';
import { startSignedIn } from '#testing/sign-in';

/**
 * `bank_transfer_id` wins over `bank_ref`; with neither set, `transfer` is null, which is how a
 * row looks before the bank has been asked.
 */
const PAYMENTS = 'SELECT status, error, coalesce(bank_transfer_id, bank_ref) AS transfer FROM outgoing_payments';
const UNANSWERED = { status: 'pending', error: 'The bank has not answered.' };

/** What a query finds in the database after a power cut at this moment. */
function rowsAfterPowerCut({ userData }: Pick<TestCore, 'userData'>, query: string): unknown[] {
  const database = new Database(afterPowerCut(userData, temporaryFolder()));
  try {
    return database.prepare(query).all();
  } finally {
    database.close();
  }
}

/** Looks as if the power went whenever such a request is about to be answered. */
function lookBefore(core: TestCore, steps: RequestMatch[], query: string): unknown[] {
  // Still empty when it is returned: the interceptors fill this same array later, so callers
  // compare it only after the operation has run.
  const found: unknown[] = [];
  for (const step of steps) {
    core.sandbox.intercept(step, ({ proceed }) => {
      // Read before `proceed`, so nothing the answer brings can be in the rows yet. The rows of
      // every look go into one flat list: one payment seen at two requests gives two entries.
      found.push(...rowsAfterPowerCut(core, query));
      return proceed();
    });
  }
  return found;
}

test('a payment outlives a power cut from before its bank hears of it, and so does what the bank said', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  onTestFinished(await noteSyncs(core.userData));
  const { id, holder } = await connectBank(core);
  const found = lookBefore(core, ['POST /v2/transfer/outgoing', 'PATCH /authorize'], PAYMENTS);
  await pay(core, core, id);
  const transfer = String(holder.state.transfers[0]?.id);
  // Before the POST the row is there without an id. Before the PATCH it has the id, yet is still
  // pending: the id reached the disk between the two requests.
  expect(found).toEqual([
    { ...UNANSWERED, transfer: null },
    { ...UNANSWERED, transfer },
  ]);
  expect(rowsAfterPowerCut(core, PAYMENTS)).toEqual([{ status: 'executed', error: null, transfer }]);
});

test('Wise is asked to pay a transfer only when its id would outlive a power cut', async () => {
  const { core, profile, connect } = await startWithWise();
  onTestFinished(await noteSyncs(core.userData));
  const id = await connect();
  // One look, at the request that pays. The row must already carry the id of the transfer made
  // before it.
  const found = lookBefore(core, [/^POST .*\/payments$/], PAYMENTS);
  await pay(core, core, id, { ...FUEL_PAYMENT, fromAccount: WISE_IBAN });
  expect(found).toEqual([{ ...UNANSWERED, transfer: String(profile.state.transfers[0]?.id) }]);
});

test('what the service acknowledges, and a paper that somebody holds, outlive a power cut', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  onTestFinished(await noteSyncs(core.userData));
  const { mcId, bridge, clock, host } = core;
  await bridge.notesAdd(mcId, addPayment(mcId, 't1'), 'Ask for the receipt');
  const found = lookBefore(core, ['POST /entries'], 'SELECT body FROM transaction_notes');
  await clock.run(bridge.syncLogNow(null));
  expect(found).toEqual([{ body: 'Ask for the receipt' }]);

  host.answers.saveFile.push(`${temporaryFolder()}/May.csv`);
  const issued = await bridge.exportHistory(statementRequest({ managedClientId: mcId, format: 'csv' }));
  expect(issued).toMatchObject({ ok: true });
  // Read with no interceptor: the export has resolved, so the paper counts as handed over and its
  // archive row must be there.
  expect(rowsAfterPowerCut(core, 'SELECT format FROM statement_archive')).toEqual([{ format: 'csv' }]);
});

test('a kept VAT run outlives a power cut from before the service files its bills', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  onTestFinished(await noteSyncs(core.userData));
  const { mcId, bridge, clock } = core;
  const { added } = await clock.run(bridge.billAddFiles(mcId, [await sampleFile()]));
  await bridge.billPay(mcId, added[0]?.bill ?? '', { method: 'card' });
  await clock.run(backgroundIdle());
  await bridge.billsList(mcId);
  await bridge.vatProfileSave(mcId, MALTESE_CHARTER);
  const prepare = async () =>
    succeeded(await clock.run(bridge.vatRunPrepare(mcId, '2026-04-01', '2026-06-30'))).preview;
  const [paper] = (await prepare()).items.documents;
  await bridge.vatDocOverrideSet(paper?.invoiceId ?? 0, { deductiblePct: 100 });
  // The override changes what goes into the run, so the hash for the freeze comes from a second
  // preview.
  const preview = await prepare();
  const found = lookBefore(core, [/^POST .*\/bills\/filed$/], 'SELECT run_id FROM vat_runs');
  const { run } = succeeded(await bridge.vatRunFreeze(mcId, preview.summary.inputsHash));
  // Lets the background work go on and finish, so that the bills have been filed before `found` is
  // compared.
  await clock.advance(1);
  await backgroundIdle();
  expect(found).toEqual([{ run_id: run.runId }]);
});

test('an import outlives a power cut from before its receipts are sent, so that it can go on', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  onTestFinished(await noteSyncs(core.userData));
  const { bridge, clock, mcId } = core;
  const { id } = await startImport(mcId, ['Date,Supplier,Number,Total', '10/06/2026,Konoba Riva,77,64']);
  await bridge.importAttach(id, 0, await sampleFile());
  await bridge.importDecide(id, 0, { action: 'cash' });
  const found = lookBefore(core, ['POST /receipts'], 'SELECT invoice_id FROM import_session_lines');
  await clock.run(bridge.importCommit(id));
  // The line names its invoice, the first in this database, before the receipt goes out, so an
  // import that resumes can tell that it was made.
  expect(found).toEqual([{ invoice_id: 1 }]);
});

test('a change of the company card outlives a power cut, though its request was lost', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  onTestFinished(await noteSyncs(core.userData));
  const { mcId, bridge, clock, sandbox } = core;
  await bridge.companyCardRefresh(mcId);
  // The request gets null for an answer, so the edit counts as pending and its row is what remains
  // of it.
  sandbox.intercept(/^PATCH .*company-card$/, async () => null);
  const change = { kind: 'set', path: 'contact.phone', value: '+356 1111' } as const;
  expect(await clock.run(bridge.companyCardEdit(mcId, [change]))).toMatchObject({ pending: 1 });
  const kept = rowsAfterPowerCut(core, 'SELECT ops FROM company_card_edits');
  expect(kept).toEqual([{ ops: JSON.stringify([change]) }]);
});
