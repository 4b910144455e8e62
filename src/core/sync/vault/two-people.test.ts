/** Two people change one row on two devices, and neither's work is lost or goes untold. */
import { describe, expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { applyFacts, setCompanyField } from '#core/company/profile/facts';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { foldedPapers, undoFold } from '#core/documents/consolidate/separate';
import { documentRow } from '#core/documents/rows';
import { addBankConnection } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { roleDefaults } from '#shared/abilities';
import { nowIso } from '#shared/clock';
import { range } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import type { ContractInput } from '#shared/payroll/records';
import { addDocument } from '#testing/fixtures/documents';
import { logOf } from '#testing/fixtures/log';
import { CREW_AGENCY, MATE } from '#testing/fixtures/payroll';
import { column, insertRow } from '#testing/fixtures/store';
import { startVaultDevices } from '#testing/vault';
import { keepAgreedRows } from './kept-states';
import { pushVault } from './push';

type Columns = Record<string, string | number | null>;

/**
 * One case of the test below. The two sets of columns must not overlap, or the expected outcome
 * would depend on who came first.
 */
interface Typed {
  table: string;
  row: Columns;
  /** What A and B change, each in columns of their own. */
  a: Columns;
  /**
   * Empty, like `a`, in the cases that test nothing but the column in `same`.
   */
  b: Columns;
  /** What both change. */
  same: string;
}

/**
 * A `contract_id` or `invoice_id` of 0 merely marks that the row needs a parent. The test makes
 * that parent and puts its real id in place of the 0.
 */
const TYPED: Typed[] = [
  {
    table: 'payroll_employees',
    row: { full_name: 'Ana Horvat', iban: 'HR1', bic: 'ONE', role: 'Mate' },
    a: { iban: 'HR2', bic: 'TWO' },
    b: { phone: '+385 1' },
    same: 'role',
  },
  {
    table: 'payroll_providers',
    row: { name: 'Crew Pay', iban: 'DE1', bic: 'ONE' },
    a: { iban: 'DE2' },
    b: { management_fee: 500 },
    same: 'address',
  },
  {
    table: 'payroll_contracts',
    row: { employee_name: 'Ana Horvat', employee_iban: 'HR1', start_date: '2026-01-01', monthly_amount: 4500 },
    a: { employee_iban: 'HR2' },
    b: { monthly_amount: 5000, allowances_json: '[{"label":"Food","amount":10}]' },
    same: 'role',
  },
  {
    table: 'payroll_pay_items',
    row: { contract_id: 0, period: '2026-05', kind: 'bonus', label: 'Season', amount: 500 },
    a: { amount: 600 },
    b: { notes: 'as agreed' },
    same: 'label',
  },
  {
    table: 'payroll_certificates',
    row: { name: 'STCW', number: '1' },
    a: { expires_on: '2027-01-01' },
    b: { issuer: 'MCA' },
    same: 'number',
  },
  {
    table: 'saved_beneficiaries',
    row: { name: 'Fuel', iban: 'FR1', bic: 'ONE' },
    a: { bic: 'TWO' },
    b: { currency: 'EUR' },
    same: 'name',
  },
  {
    table: 'company_profile',
    row: { legal_name: 'Aurelia Ltd' },
    a: { phone: '+1' },
    b: { website: 'aurelia.example' },
    same: 'billing_email',
  },
  {
    table: 'company_documents',
    row: { external_ref: 'doc-1', name: 'Certificate', document_number: '1' },
    a: { expiry_date: '2027-01-01' },
    b: { document_number: '2' },
    same: 'name',
  },
  {
    table: 'own_counterparties',
    row: { kind: 'owner', iban: 'FR1', label: 'Owner' },
    a: { name_pattern: 'OWNER' },
    b: { notes: 'the family office' },
    same: 'label',
  },
  {
    table: 'vat_txn_overrides',
    row: { transfer_id: 't1', type: 'salary' },
    a: {},
    b: {},
    same: 'type',
  },
  {
    table: 'vat_doc_overrides',
    row: { invoice_id: 0, deductible_pct: 50 },
    a: { line_natures: '{"0":"fuel"}' },
    b: { reason: 'half private' },
    same: 'deductible_pct',
  },
  {
    table: 'vat_profiles',
    row: { body: '{"taxable":true}' },
    a: {},
    b: {},
    same: 'body',
  },
];

/**
 * Changes the table directly, past the app's own save functions. There is no WHERE, so it touches
 * all rows of the table on the current device; use it where a single row is there or where all are
 * meant. `updated_at` is set too if the table has one, since some conflict rules go by it.
 */
function edit(table: string, columns: Columns): void {
  const dated = sql('SELECT 1 FROM pragma_table_info(?) WHERE name = ?').get(table, 'updated_at');
  const assignments = Object.keys(columns).map((name) => `${name} = @${name}`);
  sql(`UPDATE ${table} SET ${[...assignments, ...(dated ? ['updated_at = CURRENT_TIMESTAMP'] : [])].join()}`).run(
    columns,
  );
}

// A and B start from the same row and edit it without hearing of each other. A pushes first, so it
// is B's push that has to join the two.
test.each(TYPED)('$table: both people’s fields stand, and whoever lost one is told', async (typed) => {
  const { table, row, a, b, same } = typed;
  const { core, mcId, on, push, pull } = await startVaultDevices();
  // The parents are made before the row, and `links` is spread after `row` in the insert, so that
  // real ids replace the zeros.
  const links = {
    ...('contract_id' in row && {
      contract_id: insertRow('payroll_contracts', { managed_client_id: mcId, employee_name: 'Ana Horvat' }),
    }),
    ...('invoice_id' in row && { invoice_id: addDocument(mcId) }),
  };
  insertRow(table, { managed_client_id: mcId, ...row, ...links });
  await push();
  on('B');
  await pull();
  on('A');
  await core.clock.advance(MINUTE_MS);
  edit(table, { ...a, [same]: 'as A says' });
  await push();
  on('B');
  // B types a minute after A, and still A's value is expected in the shared column: what reached
  // the vault first stands, not what was typed last.
  await core.clock.advance(MINUTE_MS);
  edit(table, { ...b, [same]: 'as B says' });
  // B has not pulled since A's edit. The push itself must merge, so B's own row already holds both
  // people's work when it returns.
  await push();
  // For an employee this gives A's `iban` HR2 and `bic` TWO, B's `phone`, and `as A says` for the
  // role.
  const both = { ...a, ...b, [same]: 'as A says' };
  const stored = () => sql(`SELECT * FROM ${table}`).get();
  expect(stored()).toMatchObject(both);
  const { lostEntries } = await core.bridge.syncLogStatus();
  // The lengths of the arrays count in this match: one entry with one field. The columns that just
  // one side changed must not be reported.
  expect(lostEntries).toMatchObject([
    { type: table, fields: [{ path: [same], yours: 'as B says', stands: 'as A says' }] },
  ]);
  // A gets B's columns by a plain pull, and its own value in the shared one is left as it was.
  on('A');
  await pull();
  expect(stored()).toMatchObject(both);
});

// The accountant is a company setting, a single JSON text in the column `value`. The merge has to
// look inside it, or one person's whole form would replace the other's.
test('what was lost can be sent again, and then nothing else is changed', async () => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  const { bridge } = core;
  const seen = { firm: 'Petra & Co', contact: 'Petra', email: 'a@petra.example' };
  await bridge.taxesAccountantSet(mcId, seen);
  await push();
  on('B');
  await pull();
  on('A');
  // A changes two fields, the email and the contact. B will collide with the first alone.
  await bridge.taxesAccountantSet(mcId, { ...seen, email: 'b@petra.example', contact: 'Ivo' });
  await push();
  on('B');
  // B still sends the contact as Petra, since the form is saved whole. That equals what both had
  // agreed on, so it does not count as a change and A's Ivo stands.
  await bridge.taxesAccountantSet(mcId, { ...seen, email: 'c@petra.example', notes: 'by post' });
  await push();
  const joined = { email: 'b@petra.example', contact: 'Ivo', notes: 'by post' };
  expect(await bridge.taxesAccountantGet(mcId)).toMatchObject(joined);
  const [lost] = (await bridge.syncLogStatus()).lostEntries;
  // The path leads through the column into the JSON. The contact and the notes are missing here
  // because nobody lost them.
  expect(lost?.fields).toEqual([{ path: ['value', 'email'], yours: 'c@petra.example', stands: 'b@petra.example' }]);
  // Puts B's email back as a new change made on the joined row, and takes the entry off the list.
  await bridge.syncLostAgain(lost?.id ?? 0);
  expect((await bridge.syncLogStatus()).lostEntries).toEqual([]);
  await push();
  on('A');
  await pull();
  // Just the email has changed on A. Ivo and the notes survive, which they would not if the whole
  // lost form had been sent again.
  expect(await bridge.taxesAccountantGet(mcId)).toMatchObject({ ...joined, email: 'c@petra.example' });
});

// An entry is worth telling as long as the value that was lost is not the one that stands. Here
// the person types it again by hand instead of using the entry.
test('a lost change that has come about since is not told any more', async () => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  const { bridge } = core;
  const save = (email: string) => bridge.taxesAccountantSet(mcId, { firm: 'Petra & Co', email });
  await save('a@petra.example');
  await push();
  on('B');
  await pull();
  on('A');
  await save('b@petra.example');
  await push();
  on('B');
  // B has not heard of b@ yet, so its push loses c@ to it and leaves one entry.
  await save('c@petra.example');
  await push();
  expect((await bridge.syncLogStatus()).lostEntries).toHaveLength(1);
  // Now the stored email is the lost one, so the entry goes at once, without a push.
  await save('c@petra.example');
  expect((await bridge.syncLogStatus()).lostEntries).toEqual([]);
  // Moving on to another value must not bring the settled entry back.
  await save('d@petra.example');
  expect((await bridge.syncLogStatus()).lostEntries).toEqual([]);
});

// The deletion reaches the vault first, but the edit was made on the row as it was before. Keeping
// the row loses no typing, whereas following the deletion would lose the phone number.
test('an edit undoes a deletion, and whoever deleted is told', async () => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  const { bridge } = core;
  const saved = await bridge.payrollEmployeeSave(mcId, { fullName: 'Ana Horvat' });
  const id = saved?.id ?? 0;
  await push();
  on('B');
  await pull();
  // This edit stays unsent on B until A's deletion is in the vault.
  await bridge.payrollEmployeeSave(mcId, { id, fullName: 'Ana Horvat', phone: '+385 1' });
  on('A');
  await bridge.payrollEmployeeRemove(mcId, id);
  await push();
  on('B');
  await push();
  // B's edit won, so B has nothing to be told.
  expect((await bridge.syncLogStatus()).lostEntries).toEqual([]);
  on('A');
  await pull();
  expect(await bridge.payrollEmployeesList(mcId)).toMatchObject([{ phone: '+385 1' }]);
  // For A the loss is the deletion itself, which is why the entry carries `wasDeleted` and not a
  // list of fields.
  expect((await bridge.syncLogStatus()).lostEntries).toMatchObject([{ name: 'Ana Horvat', wasDeleted: true }]);
});

// A removes the employee and does not touch the certificate itself. B must end up with neither, or
// a certificate would remain there that belongs to nobody.
test('whoever is deleted takes their certificates along on the other Macs too', async () => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  const { bridge } = core;
  const { id = 0 } = (await bridge.payrollEmployeeSave(mcId, { fullName: 'Ana Horvat' })) ?? {};
  await bridge.crewCertificateSave(mcId, { employeeId: id, type: 'stcw_basic', name: 'STCW', number: '1' });
  await push();
  on('B');
  await pull();
  // Reads both tables in one list, so that an orphan in either would show.
  const stored = () =>
    column('SELECT name FROM payroll_certificates UNION ALL SELECT full_name FROM payroll_employees');
  expect(stored()).toEqual(['STCW', 'Ana Horvat']);
  on('A');
  await bridge.payrollEmployeeRemove(mcId, id);
  await push();
  on('B');
  await pull();
  expect(stored()).toEqual([]);
});

// A says something of a supplier while there is no confirmed profile, and B then saves the first
// full one without having heard of it. Neither is a conflict: the profile comes from B and the
// rule from A.
test('a company’s first VAT profile stands, with what a colleague meanwhile said of a supplier', async () => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  const { bridge } = core;
  await push();
  on('B');
  await pull();
  on('A');
  await bridge.vatSupplierRuleSet(mcId, { name: 'Marina Bar' }, 'restaurant');
  await push();
  on('B');
  // B's profile holds no rule for Marina Bar. Its absence must not be taken as a removal, because
  // B never had the rule.
  await bridge.vatProfileSave(mcId, { establishment: 'HR', activity: 'mixed', deduction: 'pro_rata', proRataPct: 40 });
  await push();
  const joined = {
    confirmed: true,
    profile: { establishment: 'HR', proRataPct: 40, supplierRules: [{ name: 'Marina Bar', nature: 'restaurant' }] },
  };
  expect(await bridge.vatProfileGet(mcId)).toMatchObject(joined);
  on('A');
  await pull();
  expect(await bridge.vatProfileGet(mcId)).toMatchObject(joined);
  expect((await bridge.syncLogStatus()).lostEntries).toEqual([]);
  // Earlier releases read none of a profile that has the mark, and leave it on those that they join.
  expect(column("SELECT body ->> '$.rulesOnly' FROM vat_profiles")).toEqual([null]);
  // Sets the mark by hand, as if an earlier release had joined the row. The profile has to read as
  // before, confirmed and with its rule. `json('true')` writes the JSON value true; a plain string
  // would be stored as text.
  edit('vat_profiles', {
    body: sql<string>("SELECT json_set(body, '$.rulesOnly', json('true')) FROM vat_profiles").pluck().get() ?? '',
  });
  expect(await bridge.vatProfileGet(mcId)).toMatchObject(joined);
});

// An override needs its document. Where the document is gone the override cannot be placed, yet it
// has to travel on for those who still have the document.
test('what people said of a document’s VAT holds though it is deleted on one Mac, and there too once it is back', async () => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  // With the default uid the devices hold one and the same document. With null the bytes are equal
  // but no uid is given.
  const add = (vault_uid: string | null = 'dinner') => addDocument(mcId, { bytes: 'a private dinner', vault_uid });
  // The join leaves out an override whose document is not on this device, so an orphan would not
  // pass for a result.
  const said = () => column('SELECT deductible_pct FROM vat_doc_overrides JOIN parsed_invoices ON id = invoice_id');
  on('B');
  add();
  on('A');
  const id = add();
  await core.bridge.vatDocOverrideSet(id, { deductiblePct: 0 });
  await push();
  await core.bridge.invoiceDelete(id);
  await push();
  // B had the document before the deletion, and C adds it just before its first pull. Both must
  // get the 0% that was said on A, and keep the document that A deleted.
  for (const other of ['B', 'C'] as const) {
    on(other);
    if (other === 'C') add();
    await pull();
    expect(said()).toEqual([0]);
  }
  // The loop ends on C, so this push is C's. It puts a version written by another device between
  // the deletion on A and the return of the paper, and the override must come through that too.
  addDocument(mcId, { bytes: 'an invoice' });
  await push();
  on('A');
  // A adds the same bytes again without a uid. The paper can be recognised by its content alone,
  // and what was said of it comes back with this push.
  add(null);
  await push();
  expect(said()).toEqual([0]);
  on('B');
  await pull();
  expect(said()).toEqual([0]);
});

// The new row on A has another local id and starts without a uid. It must become the document that
// B knows as `dinner`, not a second one beside it.
test('a document that is deleted and at once added again is still the one that colleagues have, with all that was said of it', async () => {
  const { core, mcId, uid, on, push, pull } = await startVaultDevices();
  const add = (vault_uid: string | null) => addDocument(mcId, { bytes: 'a private dinner', vault_uid });
  const said = () => column('SELECT deductible_pct FROM vat_doc_overrides JOIN parsed_invoices ON id = invoice_id');
  on('B');
  const theirs = add('dinner');
  await push();
  on('A');
  const id = add('dinner');
  const sha256 = documentRow(id)?.file_hash;
  // Plays the log entry that tells A under which uid the company knows these bytes. Documents are
  // the log's to carry, so the vault alone would not say so.
  logOf(uid).receive('doc', `qz:doc:${sha256}`, { sha256, vault_uid: 'dinner' });
  // A second thing that hangs on the document, in a table that needs its document as the overrides
  // do.
  insertRow('document_aliases', { managed_client_id: mcId, ref: 'qz:doc:photo', invoice_id: id });
  await push();
  await core.bridge.vatDocOverrideSet(id, { deductiblePct: 0 });
  await core.bridge.invoiceDelete(id);
  add(null);
  // What was said is taken up again in the background. Checking before that work is done would
  // make the result a matter of timing.
  await backgroundIdle();
  // This holds before A has pushed: the override is found again on the device itself.
  expect(said()).toEqual([0]);
  await push();
  on('B');
  await pull();
  // Deletion and return reach B in one push, so B must see neither the override nor the alias
  // disappear.
  expect([...said(), ...column('SELECT ref FROM document_aliases')]).toEqual([0, 'qz:doc:photo']);
  // `theirs` is B's local id from the very start. That a change made on it arrives at A's new row
  // proves that both are still one document.
  await core.bridge.vatDocOverrideSet(theirs, { deductiblePct: 50 });
  await push();
  on('A');
  await pull();
  expect(said()).toEqual([50]);
});

// A folds a paper into an invoice under a uid of its own, while the company knows the paper by
// another. Once taken out again, it has to go by the company's uid, or B's override would not find
// it.
test('a paper that is taken out of an invoice is still the one that colleagues have, with what they said of its VAT', async () => {
  const { core, mcId, uid, on, push, pull } = await startVaultDevices();
  const paper = { bytes: 'a private dinner' };
  await push();
  const [invoice, folded] = [addDocument(mcId), addDocument(mcId, { ...paper, vault_uid: 'ours' })];
  const sha256 = documentRow(folded)?.file_hash;
  // From here A could know that `ours` and `theirs` are the same bytes.
  logOf(uid).receive('doc', `qz:doc:${sha256}`, { sha256, vault_uid: 'theirs' });
  mergeDocumentInto(invoice, folded, 'the same invoice');
  on('B');
  // B knows nothing of the fold. To B the paper is a document by itself, with an override of 0%.
  await core.bridge.vatDocOverrideSet(addDocument(mcId, { ...paper, vault_uid: 'theirs' }), { deductiblePct: 0 });
  await push();
  on('A');
  await pull();
  // The override came to A while the paper was part of the invoice. It must now attach to the id
  // that `undoFold` returns.
  const apart = undoFold(invoice, foldedPapers(invoice)[0]?.foldId ?? 0);
  await push();
  await pull();
  expect(column(`SELECT deductible_pct FROM vat_doc_overrides WHERE invoice_id = ${apart}`)).toEqual([0]);
});

// B and C both edit the employee before A's deletion reaches them. The first to push brings the
// row back, and the second has to join that row instead of replacing it.
test('of two edits that undo a deletion, each takes only what it changed', async () => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  const { bridge } = core;
  const form = { fullName: 'Ana Horvat', role: 'Mate' };
  const id = (await bridge.payrollEmployeeSave(mcId, form))?.id ?? 0;
  await push();
  for (const [device, change] of [['B', { role: 'Bosun' }] as const, ['C', { phone: '+385 1' }] as const]) {
    on(device);
    await pull();
    // The form is saved whole, so C also sends the role as Mate. C did not change it, so it must
    // not undo B's Bosun.
    await bridge.payrollEmployeeSave(mcId, { id, ...form, ...change });
  }
  on('A');
  await bridge.payrollEmployeeRemove(mcId, id);
  await push();
  // C hears of the deletion before B has undone it, and has to keep its own edit through that.
  on('C');
  await pull();
  on('B');
  await push();
  on('C');
  // C now meets a row that B brought back. What C changed is judged against the row as it was
  // before the deletion, which leaves just the phone.
  await push();
  expect(await bridge.payrollEmployeesList(mcId)).toMatchObject([{ role: 'Bosun', phone: '+385 1' }]);
  expect((await bridge.syncLogStatus()).lostEntries).toEqual([]);
});

// A commit can be taken by the server while its answer is lost. The device's shadow then lags
// behind, and its own values would look like a colleague's.
test('what a Mac sent itself is nobody else’s change, though it never heard that it was taken', async () => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  const { bridge } = core;
  const save = (email: string, contact: string) =>
    bridge.taxesAccountantSet(mcId, { firm: 'Petra & Co', email, contact });
  await save('a@petra.example', 'Petra');
  await push();
  await save('b@petra.example', 'Petra');
  // Four lost answers in a row outlast the push's own repeats, so it fails. After a single one it
  // would still succeed, as a payroll test below shows.
  for (const _ of range(4)) core.sandbox.dropNext('POST /vault/versions');
  await expect(push()).rejects.toThrow();
  on('B');
  await pull();
  // B can pull b@, which shows that A's commit was taken. B changes the contact alone.
  await save('b@petra.example', 'Ivo');
  await push();
  on('A');
  // A last agreed on a@, the vault has b@ and A now says c@. That looks like two changes of one
  // field, but b@ was A's own, so c@ replaces it and nothing is lost.
  await save('c@petra.example', 'Petra');
  await push();
  expect(await bridge.taxesAccountantGet(mcId)).toMatchObject({ email: 'c@petra.example', contact: 'Ivo' });
  expect((await bridge.syncLogStatus()).lostEntries).toEqual([]);

  // Here a colleague has also replaced one of the fields that were sent.
  await save('d@petra.example', 'Mira');
  for (const _ of range(4)) core.sandbox.dropNext('POST /vault/versions');
  await expect(push()).rejects.toThrow();
  on('B');
  await pull();
  // B keeps d@ and replaces Mira by Luka, so one of A's two unanswered values still stands in the
  // vault and the other does not.
  await save('d@petra.example', 'Luka');
  await push();
  on('A');
  // Mira is what A had already sent, not something typed after Luka, so Luka stands. The email is
  // new and replaces A's own d@.
  await save('e@petra.example', 'Mira');
  await push();
  expect(await bridge.taxesAccountantGet(mcId)).toMatchObject({ email: 'e@petra.example', contact: 'Luka' });
});

// The crew belongs to the company, and its rows are written by the primary connection. When that
// one is deleted, the rows leave this Mac, which must not look like a deletion to the vault.
test('a bank that leaves a Mac takes nobody’s crew along, though the first commit was never answered', async () => {
  const { core, mcId, on, push, pull, listBank } = await startVaultDevices();
  const { bridge } = core;
  const other = addBankConnection(mcId, 'wise');
  await listBank(other);
  await bridge.payrollEmployeeSave(mcId, { fullName: 'Ana Horvat' });
  for (const _ of range(4)) core.sandbox.dropNext('POST /vault/versions');
  // The employee is in the vault, but A has no record of having agreed on it.
  await expect(push()).rejects.toThrow();
  await bridge.deleteManagedClient(mcId);
  // The first connection is gone, so the push is made for the one that remains. It must carry the
  // company's rows on as the vault has them.
  await core.clock.run(pushVault(other.id));
  on('B');
  await pull();
  expect(await bridge.payrollEmployeesList(mcId)).toMatchObject([{ fullName: 'Ana Horvat' }]);
});

// One override loses its document on A, the other keeps it. The bank then leaves A, and B must
// still find in the vault what can be placed.
test('a bank that leaves a Mac leaves all its rows in the vault, though some had been set aside there', async () => {
  const { core, mcId, on, push, pull, listBank } = await startVaultDevices();
  const other = addBankConnection(mcId, 'wise');
  await listBank(other);
  const documents = ['a dinner', 'a gift'].map((bytes) => addDocument(other.id, { bytes, total: bytes.length }));
  for (const id of documents) await core.bridge.vatDocOverrideSet(id, { deductiblePct: 0 });
  await push();
  // The override of the dinner now has no document here, while that of the gift is an ordinary
  // row.
  await core.bridge.invoiceDelete(documents[0] ?? 0);
  await push();
  await core.bridge.deleteManagedClient(other.id);
  await push();
  on('B');
  // The connection uid is what names a bank on all devices, so B has to add it under the same one
  // to get its rows.
  addBankConnection(mcId, 'wise', other.connection_uid);
  await pull();
  // There is one value for two overrides: the dinner was deleted as a document, so the gift's is
  // the one that can be placed.
  expect(column('SELECT deductible_pct FROM vat_doc_overrides')).toEqual([0]);
});

// Contracts keep a copy of the employee's account. B makes a second contract with the old account
// while A changes it, so the join must also correct a contract that A had not seen.
test('a salary goes to the new account, also for a contract that was made before it was known', async () => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  const { bridge } = core;
  const { employeeId } = await bridge.payrollContractSave(mcId, MATE);
  const form = { id: employeeId ?? 0, fullName: 'Ana Horvat', iban: MATE.employeeIban };
  await push();
  on('B');
  await pull();
  await bridge.payrollContractSave(mcId, { ...MATE, employeeId, startDate: '2026-07-01' });
  // B sends the old account along with the phone number. It is unchanged there, so A's new account
  // stands.
  await bridge.payrollEmployeeSave(mcId, { ...form, phone: '+385 1' });
  on('A');
  await bridge.payrollEmployeeSave(mcId, { ...form, iban: 'DE89370400440532013000' });
  await push();
  on('B');
  await push();
  on('A');
  await pull();
  expect(await bridge.payrollEmployeesList(mcId)).toMatchObject([{ phone: '+385 1', iban: 'DE89370400440532013000' }]);
  // The second contract came from B with the old account. Paying by it would send the salary to
  // the wrong place, hence both copies are checked.
  const accounts = (await bridge.payrollContractsList(mcId)).map(({ employeeIban }) => employeeIban);
  expect(accounts).toEqual(['DE89370400440532013000', 'DE89370400440532013000']);
});

// A pushes first in both cases. With reader A the printed address arrives first, and with reader B
// it comes second and must replace the typed one, so the source decides here and not the order.
test.each(['A', 'B'] as const)('a paper’s fact outranks typing when it is read on %s', async (reader) => {
  const { mcId, on, push, pull } = await startVaultDevices();
  // Gives both devices one profile to start from, so that the address is a change of a shared row.
  setCompanyField(mcId, 'phone', '+1');
  await push();
  on('B');
  await pull();
  for (const device of ['A', 'B'] as const) {
    on(device);
    if (device !== reader) setCompanyField(mcId, 'registered_address', 'As typed');
    else applyFacts(mcId, { registered_address: 'As printed' }, { source: 'document', at: nowIso() });
    await push();
  }
  const address = () => column('SELECT registered_address FROM company_profile');
  // The loop ends on B, so this is B's row after its push.
  expect(address()).toEqual(['As printed']);
  on('A');
  await pull();
  expect(address()).toEqual(['As printed']);
});

// Without the row as it was agreed, a merge cannot tell which side changed a column. The first
// start fills that in for rows that still are as agreed.
test('rows that were agreed before they were kept are joined from the first start on', async () => {
  const { mcId, on, push, pull } = await startVaultDevices();
  insertRow('payroll_employees', { managed_client_id: mcId, full_name: 'Ana Horvat', iban: 'HR1' });
  await push();
  on('B');
  await pull();
  // Leaves the hash but drops the row, which is the state of a shadow from before rows were kept.
  sql('UPDATE vault_shadow SET state = NULL').run();
  // Has to come before the edit. Once the local row differs from the agreed hash, the agreed one
  // can no longer be read from it.
  await keepAgreedRows();
  edit('payroll_employees', { phone: '+385 1' });
  on('A');
  edit('payroll_employees', { iban: 'HR2' });
  await push();
  on('B');
  await pull();
  // B's phone and A's account are both there, and no change was recorded as lost.
  expect(column("SELECT iban || ' ' || phone FROM payroll_employees")).toEqual(['HR2 +385 1']);
  expect(column('SELECT count(*) FROM lost_changes')).toEqual([0]);
});

// A run is a draft until it is approved or a payslip is issued. While it is a draft, what both
// sides typed is counted together. Once closed, the pay stands as its closer saw it, and whoever
// typed something that is left out must be told.
describe('pay for May', () => {
  const MAY = '2026-05';

  /** Ana earns 4,500 a month, and both Macs know it. */
  async function startPayroll({ throughAgency = false } = {}) {
    const devices = await startVaultDevices();
    const { core, mcId, on, push, pull } = devices;
    const { bridge } = core;
    const agency = throughAgency ? await bridge.payrollProviderSave(mcId, CREW_AGENCY) : null;
    const contract = await bridge.payrollContractSave(mcId, { ...MATE, providerId: agency?.id ?? null });
    const run = await bridge.payrollRunCompute(mcId, MAY);
    await push();
    on('B');
    await pull();
    // Tests therefore begin on A, with B at the same state.
    on('A');
    // The label is the kind, so a bonus shows up as `bonus` in `items` and in `told`.
    const add = (kind: 'bonus' | 'advance', amount: number) =>
      bridge.payrollItemSave(mcId, { contractId: contract.id, period: MAY, kind, label: kind, amount });
    // Changes the first contract, whose id comes from `ana`. `MATE` is spread over what is stored,
    // so a second call puts back the fields of `MATE` that an earlier one had changed; pass terms
    // that belong together in one call.
    const changeTerms = async (terms: Partial<ContractInput>) => {
      const [ana] = await bridge.payrollContractsList(mcId);
      await bridge.payrollContractSave(mcId, { ...ana, ...MATE, ...terms });
    };
    // What the current device shows. It reads the first run in the list, and the labels are sorted
    // so that the order of arrival does not matter.
    const state = async () => {
      const [stored] = await bridge.payrollRunsList(mcId);
      const { lostEntries } = await bridge.syncLogStatus();
      const items = await bridge.payrollItemsList(mcId, contract.id, MAY);
      return {
        status: stored?.status,
        net: stored?.payslips.map(({ net }) => net),
        items: items.map(({ label }) => label).sort(),
        told: lostEntries.map(({ name }) => name),
      };
    };
    return { ...devices, bridge, add, changeTerms, state, run };
  }

  // 4,500 and a bonus of 1,000 less an advance of 300 make 5,200. Neither device had computed that
  // sum before the join, so the payslip must be computed again after it.
  test('counts what both typed, and each payslip keeps its row', async () => {
    const { on, push, pull, add, state } = await startPayroll();
    const uids = () => column('SELECT vault_uid FROM payroll_payslips');
    const known = uids();
    await add('bonus', 1000);
    await push();
    on('B');
    await add('advance', 300);
    await push();
    const both = { status: 'draft', net: [5200], items: ['advance', 'bonus'], told: [] };
    expect(await state()).toEqual(both);
    on('A');
    await pull();
    expect(await state()).toEqual(both);
    // Computing the run again must not make new payslips, or the devices would each know Ana's by
    // another uid.
    expect(uids()).toEqual(known);
    // The recomputed rows agree with the vault's, so there is nothing more to send. Otherwise the
    // two Macs would go on answering each other.
    expect(await push({ vaultAreasOnly: true })).toMatchObject({ unchanged: true });
  });

  // The bonus is typed with the right to do so and is still unsent when the right goes. It has to
  // wait on the device, neither sent nor dropped, until the right is back.
  test('counts what was typed before its writer lost the right to run payroll for a while', async () => {
    const { core, mcId, uid, bridge, push, add, state } = await startPayroll();
    const { directory } = core.sandbox.network;
    const membership = directory.membership(directory.person(DEMO_PEOPLE.manager.uid), directory.company(uid));
    const own = membership.abilities;
    await add('bonus', 1000);
    membership.abilities = roleDefaults('accountant');
    // The directory has changed on the server; this lets the device hear of it.
    await bridge.companiesRefresh();
    // Gives the push something to send that is not payroll.
    insertRow('own_counterparties', { managed_client_id: mcId, kind: 'owner', label: 'Owner' });
    core.sandbox.dropNext('POST /vault/versions');
    await push();
    membership.abilities = own;
    await bridge.companiesRefresh();
    // With the right restored, the waiting bonus goes out and counts: 4,500 + 1,000 = 5,500.
    await push();
    expect(await state()).toEqual({ status: 'draft', net: [5500], items: ['bonus'], told: [] });
  });

  // B types a bonus without knowing that A has closed the month. The pay stays at 4,500, the item
  // is taken off B again, and B is told.
  test.each(['approved', 'approved by both', 'issued'])('is closed once %s, and a later item is told', async (how) => {
    const { mcId, bridge, on, push, pull, add, state, run } = await startPayroll();
    if (how === 'issued') await bridge.payrollPayslipIssue(mcId, run.payslips[0]?.id ?? 0);
    else await bridge.payrollRunApprove(mcId, run.id);
    await push();
    const closed = await state();
    on('B');
    await add('bonus', 1000);
    // B approves with the bonus in it, but after A's approval is in the vault. A second approval
    // does not reopen what the first one closed.
    if (how === 'approved by both') await bridge.payrollRunApprove(mcId, run.id);
    await push();
    expect(closed).toMatchObject({ net: [4500], items: [] });
    expect(await state()).toEqual({ ...closed, told: ['bonus'] });
    on('A');
    await pull();
    // A lost nothing, so its list stays empty.
    expect(await state()).toEqual(closed);
  });

  // B approves earlier, with the bonus, but its commit does not get through. What counts is which
  // approval arrives, so A's stands at 4,500 and B's bonus is told as lost.
  test('is closed by the first of two whose approval arrives, and the other is told of an item that could not be sent', async () => {
    const { core, bridge, on, push, add, state, run, mcId } = await startPayroll();
    on('B');
    await add('bonus', 1000);
    await bridge.payrollRunApprove(mcId, run.id);
    // Unlike a dropped answer, these commits are not taken, so A finds nothing of B's in the
    // vault.
    core.sandbox.failNext('POST /vault/versions', { status: 0, times: 4 });
    await expect(push()).rejects.toThrow();
    on('A');
    await bridge.payrollRunApprove(mcId, run.id);
    await push();
    on('B');
    await push();
    expect(await state()).toEqual({ status: 'approved', net: [4500], items: [], told: ['bonus'] });
  });

  // The item is in the vault before the approval, yet whoever approved had not seen it. The pay
  // that was approved must stand, so it is the item that gives way and not the approval.
  test.each(['is answered', 'is never answered'])(
    'is closed by whoever approves it before hearing of an item, whose writer is told, also if its commit %s',
    async (how) => {
      const { core, mcId, bridge, on, push, pull, add, state, run } = await startPayroll();
      await add('bonus', 1000);
      if (how === 'is never answered') {
        for (const _ of range(4)) core.sandbox.dropNext('POST /vault/versions');
        await expect(push()).rejects.toThrow();
      }
      // Goes through in both cases. After unanswered commits it has to find that the item is
      // already there and is A's own, so that A can still be told later.
      await push();
      on('B');
      // B has not pulled, so it approves 4,500 and not 5,500.
      await bridge.payrollRunApprove(mcId, run.id);
      await push();
      const closed = { status: 'approved', net: [4500], items: [], told: [] };
      expect(await state()).toEqual(closed);
      on('A');
      await pull();
      expect(await state()).toEqual({ ...closed, told: ['bonus'] });
    },
  );

  // A types a bonus of 1,000, B raises it to 1,200, and C approves. If C knew nothing of it, both
  // lose. If C had seen the 1,000, A's item counts with 5,500, and just B's change is lost.
  test.each([
    { seen: 'nothing of it', net: [4500], items: [], toldA: ['bonus'] },
    { seen: 'it as it was first', net: [5500], items: ['bonus'], toldA: [] },
  ])('is closed by somebody who saw $seen, and all who typed an item are told', async ({ net, items, toldA }) => {
    const { mcId, bridge, on, push, pull, add, state, run } = await startPayroll();
    const hasSeen = items.length > 0;
    on('C');
    // C needs the run itself in order to approve it. This pull comes before the bonus, so C has
    // the month without it.
    if (!hasSeen) await pull();
    on('A');
    await add('bonus', 1000);
    await push();
    on('C');
    // This one comes after A's bonus and before B's change, so C has the item at 1,000.
    if (hasSeen) await pull();
    on('B');
    await pull();
    // The bonus is the one pay item on B, so the edit changes nothing else.
    edit('payroll_pay_items', { amount: 1200 });
    await push();
    on('A');
    await pull();
    on('C');
    await bridge.payrollRunApprove(mcId, run.id);
    await push();

    const closed = { status: 'approved', net, items };
    on('A');
    await pull();
    expect(await state()).toEqual({ ...closed, told: toldA });
    on('B');
    await pull();
    // B is told in both cases, since the 1,200 is in neither outcome.
    expect(await state()).toEqual({ ...closed, told: ['bonus'] });
  });

  // The new person reaches A too late or not at all, so the run is approved with one payslip. It
  // must not grow to two by a merge, in whichever order B's steps came.
  test.each(['before it was approved', 'and approved with it', 'and shared before it was approved'])(
    'leaves out somebody who was added %s elsewhere, and whoever added them is told',
    async (how) => {
      const { mcId, bridge, on, push, pull, run } = await startPayroll();
      on('B');
      await bridge.payrollContractSave(mcId, { ...MATE, employeeName: 'Ivo Novak' });
      // B's run then has two payslips and is approved, but A's approval arrives first.
      if (how === 'and approved with it') await bridge.payrollRunApprove(mcId, run.id);
      if (how === 'and shared before it was approved') await push();
      on('A');
      await bridge.payrollRunApprove(mcId, run.id);
      await push();
      on('B');
      await pull();
      const paid = async () => {
        const [may] = await bridge.payrollRunsList(mcId);
        const { lostEntries } = await bridge.syncLogStatus();
        return { payslips: may?.payslips.length, told: lostEntries.map(({ type, name }) => ({ type, name })) };
      };
      expect(await paid()).toEqual({ payslips: 1, told: [{ type: 'payroll_payslips', name: 'Ivo Novak' }] });
      const [left] = (await bridge.syncLogStatus()).lostEntries;
      // Whoever was left out can still be put into the closed run, if a person asks for it. The
      // second payslip then travels to A like any other.
      await bridge.syncLostAgain(left?.id ?? 0);
      expect(await paid()).toEqual({ payslips: 2, told: [] });
      await push();
      on('A');
      await pull();
      expect(await paid()).toEqual({ payslips: 2, told: [] });
    },
  );

  const WHEN = ['before it was approved', 'and approved with it', 'and shared before it was approved'];
  // The last number is what May would pay by B's terms, in cents. The raise gives 500,000. With 10
  // May as her last day, 10 of 31 days of 450,000 make 145,161. Whoever left on 30 April gets 0.
  const TERMS: [what: string, terms: Partial<ContractInput>, yours: number][] = [
    ['a raise', { monthlyAmount: 5000 }, 500_000],
    ['her last day', { endDate: '2026-05-10' }, 145_161],
    ['that she had left', { endDate: '2026-04-30' }, 0],
  ];
  // Three terms times three moments make nine cases. A's approval stands at 4,500 in each, and the
  // contract's change is told by way of the payslip that it would have altered.
  test.each(TERMS.flatMap((each) => WHEN.map((how) => [...each, how] as const)))(
    'is closed without %s (%o) that was typed elsewhere, and whoever typed it is told: %d, %s',
    async (_what, terms, yours, how) => {
      const { mcId, bridge, on, push, pull, changeTerms, run } = await startPayroll();
      on('B');
      await changeTerms(terms);
      if (how === 'and approved with it') await bridge.payrollRunApprove(mcId, run.id);
      if (how === 'and shared before it was approved') await push();
      on('A');
      await bridge.payrollRunApprove(mcId, run.id);
      await push();
      on('B');
      await pull();
      expect(await bridge.payrollRunsList(mcId)).toMatchObject([{ payslips: [{ net: 4500 }] }]);
      const { lostEntries } = await bridge.syncLogStatus();
      // Gross and net are the same here, so both fields show the same pair of amounts.
      const fields = ['gross_cents', 'net_cents'].map((field) => ({ path: [field], yours, stands: 450_000 }));
      expect(lostEntries).toMatchObject([{ type: 'payroll_payslips', name: 'Ana Horvat, May 2026', fields }]);
      // Unlike somebody who was left out, a different amount cannot be put into a closed run. The
      // refusal must also leave the entry in place, or the loss would go untold.
      await expect(bridge.syncLostAgain(lostEntries[0]?.id ?? 0)).rejects.toThrow('closed');
      expect((await bridge.syncLogStatus()).lostEntries).toEqual(lostEntries);
      on('A');
      await pull();
      expect((await bridge.syncLogStatus()).lostEntries).toEqual([]);
    },
  );

  // B has no run for June and so no payslip of its own to compare. What it lost shows when A's
  // approved June arrives and does not match the raise typed on B.
  test('is closed without a raise that was typed before it was computed elsewhere, and whoever typed it is told', async () => {
    const { mcId, bridge, on, push, pull, changeTerms } = await startPayroll();
    on('B');
    await changeTerms({ monthlyAmount: 5000 });
    on('A');
    const { id } = await bridge.payrollRunCompute(mcId, '2026-06');
    await bridge.payrollRunApprove(mcId, id);
    await push();
    on('B');
    await pull();
    expect((await bridge.syncLogStatus()).lostEntries).toMatchObject([{ name: 'Ana Horvat, June 2026' }]);
  });

  // A closes May at 4,500 + 1,000 = 5,500 and gives a raise afterwards. B then has a contract at
  // 5,000 beside a payslip on 4,500, but that difference is A's doing.
  test('is nobody’s loss where others changed the terms later, for the months to come', async () => {
    const { mcId, bridge, on, push, pull, add, changeTerms, state, run } = await startPayroll();
    on('B');
    await add('bonus', 1000);
    await push();
    on('A');
    await pull();
    await bridge.payrollRunApprove(mcId, run.id);
    await changeTerms({ monthlyAmount: 5000 });
    await push();
    on('B');
    // An unsent change of the same contract, which has no bearing on pay. It must not make B look
    // like the author of the raise.
    await changeTerms({ notes: 'Hers' });
    await pull();
    expect(await state()).toMatchObject({ status: 'approved', net: [5500], told: [] });
  });

  // Here B's change does concern pay in general, but a last day in December leaves May as it was.
  // The raise that would alter May is A's, and A gave it after closing the month.
  test('is nobody’s loss where others gave a raise after it, and her last day was typed here meanwhile', async () => {
    const { mcId, bridge, on, push, changeTerms, state, run } = await startPayroll();
    await bridge.payrollRunApprove(mcId, run.id);
    await changeTerms({ monthlyAmount: 5000 });
    await push();
    on('B');
    await changeTerms({ endDate: '2026-12-31' });
    await push();
    expect(await state()).toMatchObject({ status: 'approved', net: [4500], told: [] });
  });

  // An issued payslip has gone out to the person, so its 5,500 outranks the 4,500 that was
  // approved. The settlement with the agency must follow it, or the agency would be owed less than
  // it pays out.
  test('owes a provider what a payslip says that was issued while others approved the run', async () => {
    const { mcId, bridge, on, push, pull, add, run } = await startPayroll({ throughAgency: true });
    await bridge.payrollRunApprove(mcId, run.id);
    await push();
    on('B');
    await add('bonus', 1000);
    // Set directly in the table, so that B's payslip counts as issued while its run has not heard
    // of A's approval.
    edit('payroll_payslips', { status: 'issued' });
    await push();
    on('A');
    await pull();
    // The run stays approved, and the payslip, its item and the settlement agree on the sum with
    // the bonus.
    const owed = { payslips: [{ net: 5500, items: [{ label: 'bonus' }] }], settlements: [{ payroll: 5500 }] };
    expect(await bridge.payrollRunsList(mcId)).toMatchObject([{ status: 'approved', ...owed }]);
  });
});
