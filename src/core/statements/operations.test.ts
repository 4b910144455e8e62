/*
 * Drives exporting, issuing, the close pack and the accountant's folder through the signed-in
 * bridge, with files written to real folders. Most tests begin with one filled May, queue the
 * answers that the save and folder dialogs will give, call the bridge, and then look at its reply,
 * the folder and the list of issued statements. Dialog answers are used up in order, so they have
 * to be queued before the call. Several tests change abilities, network or kept runs between two
 * calls to show what the second does differently.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { allStoredCompany } from '#core/ledger/transaction-lists';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { forgetHistoryEmpty } from '#core/sharing/arrival';
import { db, sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { jsonSetting } from '#core/store/settings';
import { freezeVatRun } from '#core/vat/frozen-runs';
import { prepareVatRun } from '#core/vat/runs';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { MINUTE_MS } from '#shared/days';
import { NAMELESS } from '#shared/holder-name';
import { startOfflineCore } from '#testing/core';
import { walletAccount } from '#testing/fixtures/bank-records';
import { addPayment } from '#testing/fixtures/documents';
import { statementRequest, wordsOf } from '#testing/fixtures/statements';
import { addBank, column } from '#testing/fixtures/store';
import { addPaidInvoice, CHANDLER, fillMay, MAY } from '#testing/fixtures/tax-period';
import { addReadInvoice } from '#testing/fixtures/vat';
import { temporaryFolder } from '#testing/folder';
import { readPdf } from '#testing/pdf';
import { startSignedIn } from '#testing/sign-in';
import { coveringMail } from './accountant/covering-mail';
import { companyStatementRequest } from './company-statement';
import { exportToPath, renderStatementHtml } from './export';
import { gatherExportData } from './export/gather';
import { companyFolder } from './issue';

/**
 * Stores May and returns a request built from it. The transactions are listed after fillMay has
 * run, so payments that a test adds later are missing from the request unless it is built again.
 */
async function startMay() {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { mcId } = core;
  fillMay(mcId);
  const { label, tolvik_uid } = managed.getOrThrow(mcId);
  const request = statementRequest({
    ...MAY,
    managedClientId: mcId,
    clientLabel: label,
    accountHolder: { name: label, tolvikUid: tolvik_uid },
    transactions: allStoredCompany(mcId),
  });
  // Another bank of the same company: the shared tolvik_uid ties the records together, while each
  // keeps its own id and payments.
  const addSibling = (kind: string) => addBank(`${label} · ${kind}`, { tolvik_uid, bank_kind: kind });
  return { core, bridge: core.bridge, mcId, request, addSibling, folder: temporaryFolder() };
}

describe('exporting', () => {
  test('a cancelled or refused export leaves nothing; a saved one is archived and reported', async () => {
    const { core, bridge, mcId, request, folder } = await startMay();
    const csv = { ...request, format: 'csv' } as const;
    // No dialog answer is queued, which the export takes as a cancelled save.
    expect(await bridge.exportHistory(csv)).toEqual({ ok: false, error: 'cancelled' });
    expect(await exportToPath(csv, join(folder, 'x.pdf'))).toEqual({
      ok: false,
      error: 'exportToPath expects a PDF document type',
    });
    core.host.answers.saveFile.push(join(folder, 'missing', 'may.csv'));
    expect(await bridge.exportHistory(csv)).toEqual({
      ok: false,
      error: 'The file could not be saved — that folder is no longer there. Choose another one.',
    });
    // Three failures came before this: a cancelled save, a wrong format and a missing folder. None
    // may leave a file or an entry in the list.
    expect([readdirSync(folder), await bridge.statementsIssued(mcId)]).toEqual([[], []]);

    const savedTo = join(folder, 'may.csv');
    core.host.answers.saveFile.push(savedTo);
    expect(await bridge.exportHistory(csv)).toEqual({ ok: true, savedTo, rowsExported: 7 });
    expect(readFileSync(savedTo, 'utf8')).toContain('INV-paint');
    expect(await bridge.statementsIssued(mcId)).toMatchObject([
      { format: 'csv', signed: true, movements: 7, savedTo, fileThere: true },
    ]);
    // One event for four attempts, so the failed ones are not reported as exports.
    expect(column("SELECT detail ->> 'rows' FROM access_event_outbox WHERE kind = 'export.created'")).toEqual([7]);
  });

  test('a document for another holder is still written, and the answer says why it is not certified', async () => {
    const { core, bridge, request, folder } = await startMay();
    core.host.answers.saveFile.push(join(folder, 'may.csv'));
    // Makes the certificate service know this uid under another name. The file is still saved, and
    // the reply carries the reason beside ok.
    core.sandbox.network.statementCerts.holders.set(request.accountHolder?.tolvikUid ?? '', 'Someone Else');
    const result = await bridge.exportHistory({ ...request, format: 'csv' });
    expect(result).toMatchObject({ ok: true, notCertified: expect.any(String) });
  });

  test('the code on a printed account card can be scanned and verifies', async () => {
    const { core, request, folder } = await startMay();
    // Keeps the name and drops the uid from the holder.
    const accountHolder = { name: request.accountHolder?.name ?? '' };
    const path = join(folder, 'card.pdf');
    await exportToPath({ ...request, accountHolder, docType: 'account_card' }, path);
    const { pages, scanned } = await readPdf(path);
    expect(pages).toHaveLength(1);
    expect(core.sandbox.verifier.check(scanned ?? '')).toMatchObject({ verdict: 'verified' });
  });

  test('a company statement takes the banks that have answered, and keeps their rows apart', async () => {
    const { bridge, mcId, request, addSibling } = await startMay();
    const wise = addSibling('wise');
    addSibling('revolut');
    // Uses the payment id that the first bank has too, so a lookup by the bare id would mix up the
    // two invoices.
    addPaidInvoice(wise, 'paint', { reading: { invoiceNumber: 'W-1' } });
    saveWalletAccounts(wise, [walletAccount({ number: '77', currency: 'USD' })]);
    const funding = [
      { currency: 'EUR', iban: 'BE1' },
      { currency: 'USD', iban: 'BE2', bic: '' },
    ];
    // Funding details are kept by account number with one entry for each currency. Account 77 is
    // in USD and has to take BE2, not the first entry.
    jsonSetting(`lanternwick_funding:${wise}`).set({ 77: funding });

    const company = companyStatementRequest({ ...request, managedClientId: wise });
    // Asked for through the second bank, the statement still belongs to the company's first one.
    expect(company.managedClientId).toBe(mcId);
    // Three banks exist, but the third has no accounts or payments yet and is left out.
    expect(company.banks).toHaveLength(2);
    expect(company.accounts).toEqual([
      {
        number: '77',
        name: 'Main',
        currency: 'USD',
        balance: 25_000,
        master: true,
        bank: company.banks?.[1],
        iban: 'BE2',
      },
    ]);
    const { docsByTransfer, capabilityUrlByTransfer } = await gatherExportData(company);
    // Keys carry the bank's id before the payment's, which keeps the two paint payments apart.
    expect([mcId, wise].map((id) => docsByTransfer.get(`${id}:paint`)?.[0]?.docNumber)).toEqual(['INV-paint', 'W-1']);
    expect([...capabilityUrlByTransfer.keys()].sort()).toEqual([`${mcId}:charter`, `${mcId}:paint`]);
    expect(await bridge.exportCompanyStatement({ ...request, from: '2020-01-01', to: '2020-01-31' })).toEqual({
      ok: false,
      error: 'No transactions in this period across the company’s banks.',
    });
  });

  test('money that takes days to reach the company’s other bank is neither income nor spending', async () => {
    const { mcId, request, addSibling } = await startMay();
    const partnerName = request.clientLabel;
    addPayment(mcId, 'move', 5000, { date: '2026-06-01', partnerName });
    // Arrives two days after it left and at another bank. The two rows are recognised as a pair
    // only once both banks are in one statement.
    addPayment(addSibling('wise'), 'move', -5000, { date: '2026-06-03', direction: 'in', partnerName });
    addPayment(mcId, 'fuel', 80, { date: '2026-06-02' });
    const june = companyStatementRequest({ ...request, format: 'csv', from: '2026-06-01', to: '2026-06-30' });
    const words = wordsOf(await renderStatementHtml(june));
    expect(words.match(/OWN TRANSFER −?5,000\.00/g)).toHaveLength(2);
    // The month's total is the fuel alone. Both sides of the 5,000 are printed as rows but not
    // counted.
    expect(words).toContain('Jun 2026 — −80.00 −80.00');
  });
});

describe('issuing', () => {
  test('further formats lie beside the main file, which the list opens for as long as it is there', async () => {
    const { core, bridge, mcId, request, folder } = await startMay();
    const files = ['Statement.PDF', 'Statement.xlsx', 'Statement.csv'].map((name) => join(folder, name));
    const main = join(folder, 'Statement.PDF');
    core.host.answers.saveFile.push(main);
    // The list repeats xlsx and names the main file's own format, which is written with a capital
    // extension. Three files come out, not five.
    const issued = await bridge.statementsIssue({ req: request, also: ['xlsx', 'pdf', 'csv', 'xlsx'], label: 'May' });
    if (!issued.ok) throw new Error(issued.error);
    expect(issued).toMatchObject({ files, signed: true, rows: 7 });
    expect(readdirSync(folder)).toHaveLength(3);
    expect(core.sandbox.verifier.check(issued.verifyUrl ?? '')).toMatchObject({ verdict: 'verified' });
    expect(await bridge.statementsIssued(mcId)).toMatchObject([
      { label: 'May', files, fileThere: true, issuedBy: expect.any(String) },
    ]);

    expect(await bridge.statementsReveal(mcId, issued.hash, 'show')).toEqual({ ok: true });
    expect(core.host.shown.paths).toEqual([{ how: 'reveal', path: main }]);
    // The further formats are still in the folder, but the entry opens the main file and doesn't
    // fall back on them.
    rmSync(main);
    expect(await bridge.statementsReveal(mcId, issued.hash, 'open')).toEqual({
      ok: false,
      error: 'The file is no longer where it was saved.',
    });
  });

  test('a format that is none is refused before anything is asked', async () => {
    const { bridge, request } = await startMay();
    // JSON.parse gets the wrong value past the type checker, as a caller outside the types could.
    // No dialog answer is queued, so asking first would end in cancelled instead of this error.
    const refused = await bridge.statementsIssue({ req: request, also: JSON.parse('["csv/../../evil"]') });
    expect(refused).toEqual({ ok: false, error: 'A document is saved as PDF, XLSX or CSV.' });
  });

  test('the crew may not issue', async () => {
    const { bridge, mcId } = await startSignedIn({ as: 'crew' });
    const refused = await bridge.statementsIssue({ req: statementRequest({ managedClientId: mcId }) });
    expect(refused).toEqual({ ok: false, error: expect.stringContaining('add or change documents') });
  });

  test('whoever may not see the transactions issues neither a statement of them nor one that says there are none', async () => {
    const { core, bridge, mcId, request, folder } = await startMay();
    // Leaves the right to add documents, so the refusals below come from the missing right to read
    // transactions.
    db().exec(`UPDATE account_access SET abilities = '["docs.add"]'`);
    // Both dialogs have an answer ready, so a call that got past the check would write a file
    // instead of looking cancelled.
    core.host.answers.saveFile.push(join(folder, 'all.pdf'));
    core.host.answers.chooseFolder.push(folder);
    const words = 'does not show you its transactions';
    const refused = { ok: false, error: expect.stringContaining(words) };
    expect(await bridge.statementsIssue({ company: request })).toEqual(refused);
    // An empty list must not slip through, because the paper would then state that there were no
    // transactions.
    expect(await bridge.statementsIssue({ req: { ...request, transactions: [] } })).toEqual(refused);
    expect(await bridge.exportCompanyStatement(request)).toEqual(refused);
    expect(await bridge.exportHistory({ ...request, docType: 'vat', transactions: [] })).toEqual(refused);
    expect(await bridge.periodCloseBundle(request)).toEqual(refused);
    // This call throws where the others return an error, so callers have to handle both.
    await expect(bridge.taxesPrepareBundle(mcId, MAY)).rejects.toThrow(words);
  });

  test('a tax paper names the company, and is not signed before its card tells the name', async () => {
    const { core, bridge, request, folder } = await startMay();
    core.host.answers.saveFile.push(join(folder, 'vat.pdf'));
    const nameless = { ...request, docType: 'vat' as const, transactions: [], accountHolder: { name: NAMELESS } };
    // Without a network the company's card can't supply the missing name, and the request holds
    // just the placeholder.
    core.sandbox.setOffline(true);
    const refused = { ok: false, error: expect.stringContaining('add the company’s legal name') };
    expect(await bridge.exportHistory(nameless)).toEqual(refused);
    core.sandbox.setOffline(false);
    await core.clock.jump(MINUTE_MS);
    // The one queued save answer is still there for this second try, so the refusal came before
    // the dialog. The name is now filled in from the card.
    expect(await bridge.exportHistory(nameless)).toMatchObject({ ok: true });
    const { pages } = await readPdf(join(folder, 'vat.pdf'));
    expect(pages[0]).toContain(DEMO_COMPANIES.aurelia.name);
    expect(pages[0]).not.toContain(NAMELESS);
  });

  test('a statement names its holder, though nobody has opened the company’s card on this computer', async () => {
    const { core, bridge, request, folder } = await startMay();
    core.host.answers.saveFile.push(join(folder, 'bank.pdf'));
    const nameless = { ...request, docType: 'bank' as const, accountHolder: { name: NAMELESS } };
    expect(await bridge.exportHistory(nameless)).toMatchObject({ ok: true });
    const { pages } = await readPdf(join(folder, 'bank.pdf'));
    expect(pages[0]).toContain(`registered to ${DEMO_COMPANIES.aurelia.name}`);
  });

  test('nothing is signed or kept for good while the company is still arriving', async () => {
    const { core, bridge, mcId, request, folder } = await startMay();
    // Puts the company back into the state in which its history may still be incomplete.
    forgetHistoryEmpty(DEMO_COMPANIES.aurelia.uid);
    core.host.answers.saveFile.push(join(folder, 'all.pdf'));
    const words = 'still arriving on this Mac';
    const refused = { ok: false, error: expect.stringContaining(words) };
    expect(await bridge.statementsIssue({ company: request })).toEqual(refused);
    await expect(bridge.taxesPrepareBundle(mcId, MAY)).rejects.toThrow(words);
    // Preparing a run is still allowed, since it keeps nothing for good. Freezing the same run is
    // what gets refused.
    const run = await bridge.vatRunPrepare(mcId, MAY.from, MAY.to);
    if (!run.ok) throw new Error(run.error);
    expect(await bridge.vatRunFreeze(mcId, run.preview.summary.inputsHash)).toEqual(refused);
    expect(readdirSync(folder)).toEqual([]);
  });

  test('a label never leads out of the folder', async () => {
    const { host } = await startOfflineCore();
    const inside = (name: string) => join(host.app.path('documents'), 'Tolvik', name);
    // Separators become hyphens, a run of such characters becomes one, and repeated spaces shrink
    // to one. A label of blanks or dots has nothing usable left and falls back to the fixed name.
    expect(['A/B:  C', '  ', '..', '?*'].map(companyFolder)).toEqual(['A-B- C', 'Tolvik', 'Tolvik', '-'].map(inside));
  });
});

test('the close pack holds three signed documents and the exceptions', async () => {
  const { core, bridge, mcId, request, folder } = await startMay();
  core.host.answers.chooseFolder.push(folder);
  // The slash and the brackets are dropped from the range here, not replaced with hyphens as in a
  // company's folder.
  const savedTo = join(folder, 'Close pack Q22026 May');
  const names = ['Bank statement.pdf', 'VAT report.pdf', 'Account certificate.pdf', 'Reconciliation exceptions.csv'];
  expect(await bridge.periodCloseBundle({ ...request, rangeLabel: 'Q2/2026 (May)' })).toEqual({
    ok: true,
    savedTo,
    files: names.map((name) => join(savedTo, name)),
  });
  const issued = await bridge.statementsIssued(mcId);
  // The list has the newest first, the reverse of the order in which the files are named. The
  // exceptions file is not a signed document and has no entry.
  expect(issued.map(({ format, verifyUrl }) => [format, core.sandbox.verifier.check(verifyUrl ?? '').verdict])).toEqual(
    [
      ['certificate-pdf', 'verified'],
      ['vat-pdf', 'verified'],
      ['pdf', 'verified'],
    ],
  );
  const exceptions = readFileSync(join(savedTo, 'Reconciliation exceptions.csv'), 'utf8');
  // The byte order mark lets spreadsheet programs recognise UTF-8, which the accented names need.
  expect(exceptions).toMatch(/^\uFEFFDate,Counterparty,Amount,Currency,Status,Reason\r\n/);
  // The name holds quotes and a comma, so the field is quoted and its inner quotes are doubled.
  expect(exceptions).toContain('\r\n2026-05-03,"Marché ""Forville"", Cannes",-86.3,EUR,missing,');
});

test('a close pack replaces its own bank’s files, and no other bank’s', async () => {
  const { core, bridge, mcId, request, addSibling, folder } = await startMay();
  const wise = addSibling('wise');
  const folders = [];
  // The first bank comes round again at the end: it has to find its own folder, although another
  // bank's pack was made in between.
  for (const managedClientId of [mcId, wise, mcId]) {
    core.host.answers.chooseFolder.push(folder);
    const pack = await bridge.periodCloseBundle({ ...request, managedClientId, transactions: [] });
    // A refused pack puts false into the list, so the comparison below fails instead of the path
    // lookup.
    folders.push(pack.ok && basename(pack.savedTo));
  }
  const own = `Close pack ${MAY.rangeLabel}`;
  const others = `${own} ${request.clientLabel} wise`;
  expect(folders).toEqual([own, others, own]);
});

describe('the accountant', () => {
  test('and the home country are kept for the whole company, once they are valid', async () => {
    const { bridge, mcId, addSibling } = await startMay();
    const wise = addSibling('wise');
    await expect(bridge.taxesAccountantSet(wise, { firm: ' ' })).rejects.toThrow('Accountant firm name is required');
    await expect(bridge.taxesAccountantSet(wise, { firm: 'Zammit', email: 'a@b' })).rejects.toThrow('looks invalid');
    // Written through one bank and read through the other: neither rejected attempt may have
    // stored anything for the company.
    expect(await bridge.taxesAccountantGet(mcId)).toBeNull();
    await bridge.taxesAccountantSet(wise, { firm: ' Zammit ', country: 'uk' });
    // The firm is trimmed, and uk is turned into the ISO code GB. The Greek el becomes GR in the
    // same way below.
    expect(await bridge.taxesAccountantGet(mcId)).toMatchObject({ firm: 'Zammit', country: 'GB', email: null });

    await expect(bridge.taxesSetHomeCountry(wise, 'GRC')).rejects.toThrow('2-letter country code');
    await bridge.taxesSetHomeCountry(wise, 'el');
    expect([mcId, wise].map((id) => managed.get(id)?.vat_country)).toEqual(['GR', 'GR']);
  });

  test('gets one dated folder and a covering mail; an unchanged VAT run is used again', async () => {
    const { core, bridge, mcId, request, addSibling } = await startMay();
    addSibling('wise');
    await bridge.taxesAccountantSet(mcId, { firm: 'Zammit', contact: 'Petra', email: 'petra@zammit.example' });
    const args = { ...MAY, clientLabel: 'Aurelia', accountHolder: request.accountHolder };
    const { folder, files, mailto } = await bridge.taxesPrepareBundle(mcId, args);
    expect(folder).toBe(managed.clientFolder(mcId, 'accountant', '2026-05-01_2026-05-31_May-2026'));
    // The VAT run comes first in the list, ahead of the papers that are made from it.
    const [run, ...documents] = files;
    expect(dirname(run?.path ?? '')).toBe(join(folder, 'VAT run'));
    expect(documents.map(({ path }) => basename(path, ' — May-2026.pdf'))).toEqual([
      'Tax pack MT',
      'Tax pack HR',
      'VAT statement',
      'VAT return worksheet MT',
      'Company statement',
    ]);
    // Five papers and the subfolder with the run.
    expect(readdirSync(folder)).toHaveLength(6);
    // What is open is told with the run, which is no document that was left out.
    expect(run?.note).toMatch(/^\d+ things were not ready/);
    expect(decodeURIComponent(mailto ?? '')).toContain(run?.note);
    expect(decodeURIComponent(mailto ?? '')).not.toContain('Not included');
    expect(decodeURIComponent(mailto ?? '')).toMatch(/^mailto:petra@.*Dear Petra,.*Every document is Ed25519-signed/s);

    const issued = await bridge.statementsIssued(mcId);
    // Entries without a label are filtered out, which leaves the tax packs.
    expect(issued.map(({ label }) => label).filter(Boolean)).toEqual([
      'Tax pack · Croatia · May 2026',
      'Tax pack · Malta · May 2026',
    ]);
    expect(issued.every(({ fileThere, issuedBy }) => fileThere && issuedBy)).toBe(true);

    // The reference stays the same because nothing in the period changed. With reveal off the
    // folder isn't opened, so the host still shows one path.
    const again = await bridge.taxesPrepareBundle(mcId, { ...args, countries: ['ZZ'], reveal: false });
    expect(again.files[0]?.ref).toBe(run?.ref);
    expect(core.host.shown.paths).toEqual([{ how: 'open', path: folder }]);
  });

  test('gets one run when the folder is prepared again, and papers that say the same', async () => {
    const { bridge, mcId, request } = await startMay();
    const args = { ...MAY, countries: ['MT'], accountHolder: request.accountHolder, reveal: false };
    // What was kept before the month was over can't have been filed.
    await freezeVatRun(mcId, await prepareVatRun(mcId, MAY.from, MAY.to), 'Ana');
    // Moves the kept run back to a day inside May.
    sql("UPDATE vat_runs SET summary = json_set(summary, '$.createdAt', '2026-05-20T09:00:00.000Z')").run();
    const first = await bridge.taxesPrepareBundle(mcId, args);
    expect(first.files[0]?.note).not.toContain('takes the place');
    // One from the tax office, and one that the accountant has made of the run's.
    const ownFiles = ['Receipt of the return.pdf', `${basename(first.files[0]?.path ?? '', '.json')}-documents.xlsx`];
    for (const name of ownFiles) writeFileSync(join(first.folder, 'VAT run', name), 'a person’s');
    // Changes what the period holds, so the next call has to keep a new run in place of the first.
    addReadInvoice(mcId, { vendor: CHANDLER, net: 100, rate: 18, issueDate: '2026-05-20', invoiceNumber: 'late' });
    const { folder, files } = await bridge.taxesPrepareBundle(mcId, args);
    const [run, ...documents] = files;
    expect(run?.note).toContain('1 purchase came after this period’s run was first kept');
    expect(run?.note).toContain(`takes the place of ${first.files[0]?.ref}: if that was filed, correct the return`);
    // Leaves out the new run's files. The rest must be the two personal ones, which shows that the
    // first run's files were removed.
    const others = readdirSync(join(folder, 'VAT run')).filter((name) => !name.includes(run?.ref ?? ''));
    expect(others).toEqual(ownFiles);
    const worksheets = documents.filter(({ kind }) => kind === 'tax_pack' || kind === 'vat_return');
    const words = await Promise.all(worksheets.map(async ({ path }) => (await readPdf(path)).pages.join(' ')));
    expect(words).toHaveLength(2);
    // The new run already deducts the late purchase, so the papers may not promise it to the next
    // one.
    expect(words.join(' ')).not.toContain('The next run deducts it too');
  });

  test('is told what was left out, and a period that is no period makes no folder', async () => {
    const { bridge, mcId } = await startMay();
    await bridge.taxesSetHomeCountry(mcId, 'GB');
    // No accountant has been set, so the files are made but there is nobody to address a mail to.
    const { skipped, mailto } = await bridge.taxesPrepareBundle(mcId, { ...MAY, countries: ['ZZ'] });
    expect(mailto).toBeNull();
    // The statement of a company's only bank is issued by itself.
    expect(skipped).toMatchObject([{ kind: 'vat_return', reason: 'No return worksheet for GB (EU27 only)' }]);
    // The first day becomes part of the folder's name, so a value that isn't a date is refused
    // before a path is built from it.
    await expect(bridge.taxesPrepareBundle(mcId, { ...MAY, from: '../..' })).rejects.toThrow('first and a last day');
    await expect(bridge.taxesPrepareBundle(999, MAY)).rejects.toThrow('Unknown client');
  });

  test('gets the VAT run that is kept, but nobody keeps one who may not', async () => {
    const { bridge, mcId } = await startMay();
    const runOf = async () => {
      const { files, skipped } = await bridge.taxesPrepareBundle(mcId, { ...MAY, reveal: false });
      // Looks among the files and the skipped ones, because the run is listed in one or the other
      // depending on what the person may do.
      return [...files, ...skipped].find(({ kind }) => kind === 'vat_run');
    };
    // Replaces the whole set of abilities, so each call has to name the ones that should remain.
    const mayDo = (...abilities: string[]) =>
      db().prepare('UPDATE account_access SET abilities = ?').run(JSON.stringify(abilities));
    mayDo('txn.read', 'docs.read');
    expect(await runOf()).toMatchObject({ reason: expect.stringContaining('Nobody has kept') });
    expect(await bridge.vatRuns(mcId)).toEqual([]);
    mayDo('txn.read', 'docs.read', 'docs.add');
    const kept = await runOf();
    expect(kept).toHaveProperty('ref');
    mayDo('txn.read', 'docs.read');
    // The right to add documents is gone again, but the run kept with it is still handed over,
    // with the same reference and path.
    expect(await runOf()).toEqual(kept);
  });

  test('is never told that an unsigned file is signed', () => {
    const accountant = { firm: 'Zammit', contact: null, email: 'a@b.example', country: null, notes: null };
    const file = { kind: 'vat_statement', country: null, path: 'VAT.pdf', ref: 'QZV-1', hash: '' } as const;
    // One signed and one unsigned copy of the same file: the mail marks the second and drops its
    // closing sentence that every document is signed.
    const files = [true, false].map((signed) => ({ ...file, signed }));
    const skipped = [{ kind: 'vat_return', country: 'GB', reason: 'EU27 only' } as const];
    const mail = decodeURIComponent(coveringMail(accountant, { ...MAY, clientLabel: 'A' }, { files, skipped }) ?? '');
    expect(mail).toContain('• VAT.pdf — ref QZV-1\n• VAT.pdf — ref QZV-1 — not signed');
    expect(mail).not.toContain('Every document is');
    expect(mail).toContain('Not included: VAT return worksheet GB (EU27 only).');
  });
});
