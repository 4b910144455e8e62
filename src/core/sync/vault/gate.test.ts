/*
 * Plays a colleague who commits altered vault parts under a given role, then checks which local
 * rows the pull has changed. Rows are stored on one device, pushed, and pulled on a second;
 * buildVersion turns what is held there into bodies, which a test alters, encodes again and hands
 * to receiveAs for the commit and the pull. The store functions take no device, so on('B') decides
 * whose tables later reads and writes meet. A push must come before receiveAs, which builds on the
 * latest version. Snapshots are taken after background work has settled, or the app's own writes
 * would count as the colleague's.
 */
import { gzipSync } from 'node:zlib';
import { describe, expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { sha256Hex } from '#core/base/hash';
import { ensureCapabilities } from '#core/documents/hosting';
import { getCached, rememberMerchantCategory } from '#core/ledger/categorize/merchants';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { recordIdFor } from '#core/network/keys';
import { MANIFEST_SCHEMA } from '#core/network/vault/manifest';
import { AREAS, requireCtx } from '#core/network/vault/state';
import { networkTransport } from '#core/network/vault/transport';
import { markPaidByDocuments } from '#core/payroll/paid';
import { memory } from '#core/sharing/memory';
import { payQzid } from '#core/sharing/program-ids';
import { companyBanks } from '#core/store/companies';
import { isRetired } from '#core/store/companies/aliases';
import { addBankConnection } from '#core/store/companies/connections';
import { rememberNetworkBanks } from '#core/store/companies/network-banks';
import { sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { textSetting } from '#core/store/settings';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { ROLES, type Role, roleDefaults } from '#shared/abilities';
import { unique } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { isOneOf, type JsonRecord, records, text, texts } from '#shared/values';
import { connectBank } from '#testing/fixtures/bank';
import { walletAccount } from '#testing/fixtures/bank-records';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { column, insertRow } from '#testing/fixtures/store';
import { type SignedInCore, startSignedIn } from '#testing/sign-in';
import { FROM_COLLEAGUE } from '#testing/sync-log';
import { startVaultDevices } from '#testing/vault';
import { resetCompanyLog } from '../launch/absent';
import { buildVersion } from './build';
import { decodePart, encodePart, keyOf, type PartBody, type PartRecord, partName } from './parts';
import { pullVault } from './pull';
import { pushVault } from './push';
import { recordShadow } from './shadow';
import { specOf } from './tables';
import { BANK, SPECS, type TableSpec } from './tables/specs';
import { VIRTUAL } from './tables/virtual';

/**
 * The tests insert into these tables and select from them by name, so the specs listed in VIRTUAL
 * are left out.
 */
const TABLES = SPECS.filter(({ table }) => !VIRTUAL.has(table));
/**
 * startAsColleague notes a row of each as agreed with two companies, so a change from one
 * company's colleague would also reach the other.
 */
const SHARED = ['counterparties', 'merchant_categories'];
/**
 * Rows already here must survive both forged values and deletions, whatever the role. The deletion
 * tests also use this list to choose their parts.
 */
const SIGNED_OR_PAID = ['outgoing_payments', 'vat_runs', 'statement_archive'];
/**
 * Only a role with payroll.run may change these. The order matters, since the result of watch is
 * compared with this list as it stands.
 */
const PAYROLL = ['payroll_contracts', 'payroll_employees', 'payroll_payslips'];

/** Any row that the table takes. */
function anyRow({ table, mcCol, refs = {} }: TableSpec, mcId: number): Record<string, string | number> {
  // The columns come from the live schema, so a column added to a table gets a value here without
  // further work.
  const columns = sql<{ name: string; type: string }>('SELECT name, type FROM pragma_table_info(?)').all(table);
  const someValue = (name: string, type: string) => {
    // The row has to belong to a company that exists, or it would not be shared as that company's.
    if (name === mcCol) return mcId;
    // A file column stays empty, so no file has to exist on disk. Other references get 1, the id
    // SQLite gives the first row of an empty table.
    if (refs[name]) return refs[name].kind === 'file' ? '' : 1;
    // These columns are parsed as JSON somewhere, so plain text would not do. The value '{}' also
    // tells a later test which columns to leave alone.
    if (/_json$|^(summary|items|data|body|accounts|cards)$/.test(name)) return '{}';
    // Text names its table and column, as in "vat_runs status", so a value found in the wrong
    // place can be traced.
    return /INT|REAL/.test(type) ? 1 : `${table} ${name}`;
  };
  // Without an id the database assigns its own, as it does for rows that arrive.
  const named = columns.filter(({ name }) => name !== 'id');
  return Object.fromEntries(named.map(({ name, type }) => [name, someValue(name, type)]));
}

/**
 * Alters a row but leaves its address whole: bank, key columns and references stay, so the forgery
 * lands on the existing row instead of adding a new one.
 */
function forged({ key, refs = {} }: TableSpec, row: JsonRecord): JsonRecord {
  const keeps = (name: string) => name === BANK || key.includes(name) || name in refs;
  // The text parses as JSON and has an empty "known" list. Were it to win over the stored funding
  // setting, the known IBAN would be gone, which a test looks for. Null becomes this text too,
  // since only numbers turn into 99.
  const forge = (value: unknown) => (typeof value === 'number' ? 99 : '{"forged":[],"known":[]}');
  return Object.fromEntries(Object.entries(row).map(([name, value]) => [name, keeps(name) ? value : forge(value)]));
}

/** Notes what the tables hold, and answers a function that tells which of them have changed since. */
function watch(tables: readonly string[]): () => string[] {
  // A table name cannot be bound as a parameter, so it goes into the statement itself. Callers
  // pass only names from the specs or literals.
  const read = (table: string) => JSON.stringify(sql(`SELECT * FROM ${table}`).all());
  const before = new Map(tables.map((table) => [table, read(table)]));
  // Tables are read again at the time of the call, and the answer keeps the order in which they
  // were given.
  return () => tables.filter((table) => read(table) !== before.get(table));
}

/** Commits the parts as the service would take them from somebody of that role, and pulls them here. */
async function receiveAs(
  { sandbox, clock, mcId }: SignedInCore,
  role: Role,
  parts: readonly PartRecord[],
  banks: readonly JsonRecord[] = [],
): Promise<void> {
  const { directory, vault } = sandbox.network;
  const { uid } = DEMO_COMPANIES.aurelia;
  // The sandbox's own membership object, not a copy made here: changing its abilities changes what
  // the service allows.
  const membership = directory.membership(directory.person(DEMO_PEOPLE.manager.uid), directory.company(uid));
  // Fails at once if nothing has been pushed, since the new version has to name a base.
  const base = vault.latest(uid) ?? expect.unreachable();
  // The files go up first, so that the version names only parts that the service already has.
  for (const { area, body } of parts) vault.putFile(uid, body, area);
  // The manifest entry describes a part without its content, table or bank; the name carries the
  // address.
  const sent = parts.map(({ body, table, bank, ...part }) => part);
  // A sent part takes the place of a base part with the same name. The base's other parts are
  // carried over.
  const names = new Set(sent.map((part) => part.name));
  const version = {
    ...base,
    schema: MANIFEST_SCHEMA,
    version_id: crypto.randomUUID(),
    base_version_id: base.version_id,
    areas: unique([...AREAS, ...texts(base.areas)]),
    banks: [...records(base.banks), ...banks],
    parts: [...base.parts.filter((part) => !names.has(text(part.name))), ...sent],
  };
  // The role counts for the commit alone. The person's own abilities come back before the pull,
  // which would otherwise run with the role's.
  const own = membership.abilities;
  membership.abilities = roleDefaults(role);
  const answer = await clock.run(networkTransport(mcId).commit(version as never));
  membership.abilities = own;
  // Crew may commit nothing, so for that role the pull below meets only the earlier version.
  expect(answer.ok).toBe(role !== 'crew');
  await clock.run(pullVault(mcId));
}

/** The manager's second Mac, with a row of every table that came by the vault. */
async function startAsColleague() {
  const devices = await startVaultDevices();
  const { core, mcId, uid, on, push, pull } = devices;
  // The IBAN begins with its account's number, "known" in "known-IBAN", which is the shape the
  // gate asks of a funding account.
  const fund = (number: string) => ({ [number]: [{ iban: `${number}-IBAN`, currency: 'EUR' }] });
  const funding = textSetting(`lanternwick_funding:${mcId}`);
  // Stored on the first device before the push, so that the second one gets these rows by the
  // vault and not by its own hand.
  for (const spec of TABLES) insertRow(spec.table, anyRow(spec, mcId));
  funding.set(JSON.stringify(fund('known')));
  await push();
  on('B');
  await pull();

  // A second company on the same device, needed to show that one company's colleague does not
  // alter what the other relies on.
  const { uid: another, name } = DEMO_COMPANIES.boreas;
  // A fact that papers print. The forged account fields carry another value for it, and this one
  // has to stand.
  managed.update(mcId, { legal_name: 'Aurelia Yachting Ltd' });
  managed.add({ label: name, crm_email: 'office@boreas.example', tolvik_uid: another });
  for (const spec of SPECS.filter(({ table }) => SHARED.includes(table))) {
    const row = anyRow(spec, mcId);
    insertRow(spec.table, row);
    // The key is the first key column's value, as the gate reads it when it asks whether another
    // company uses the row.
    const agreed = [{ tbl: spec.table, rkey: text(row[spec.key[0] ?? '']), hash: '', bank: null }];
    for (const company of [uid, another]) await recordShadow({ uid: company, mcIds: [] }, agreed);
  }
  // What follows from the rows that have come writes some of them.
  await core.clock.advance(MINUTE_MS);
  // A snapshot taken before this ends could show the app's own late writes as changes made by a
  // pull.
  await backgroundIdle();

  // Built from what the second device now holds, so keys and references have the portable form
  // that a real part would have.
  const bodies = (await buildVersion(requireCtx(mcId))).parts.map(({ body }) => decodePart(body));
  const forgeries = bodies.map((body): PartBody => {
    const spec = specOf(body.table) ?? expect.unreachable();
    // The keys are kept beside the forged values; a row without values is forged from an empty
    // one.
    return { ...body, rows: body.rows.map(({ k, v }) => ({ k, v: forged(spec, v ?? {}) })) };
  });
  const receiveFrom = (role: Role, parts: PartRecord[], banks?: JsonRecord[]) => receiveAs(core, role, parts, banks);
  return { ...devices, receiveFrom, forgeries, bodies, funding };
}

describe.each(ROLES)('from a colleague who is %s', (role) => {
  test('a table under another’s name changes nothing', async () => {
    const { receiveFrom, forgeries } = await startAsColleague();
    const changed = watch([...TABLES.map(({ table }) => table), 'managed_clients', 'bank_uid_alias']);
    // Pairs each area with each body and files the body under another table of that area. The gate
    // compares the name's area, table and bank with the body's, and treats a mismatch as a part
    // without rows.
    const parts = AREAS.flatMap((area) =>
      forgeries.flatMap((body) => {
        const named = SPECS.filter((spec) => spec.area === area && spec.table !== body.table);
        // The table's level has to suit the body, bank or company, so that the name is well formed
        // and only the table is wrong.
        const [{ table } = {}] = named.filter(({ level }) => (level === 'bank') === (body.bank !== null));
        // The area is overwritten because encodePart works from the body, while the service judges
        // by the area named. The body's own table serves as the last piece of the name, which
        // keeps bodies filed under one table apart. Where no table fits, the empty list drops the
        // pair.
        return table ? { ...encodePart(partName({ area, table, bank: body.bank }, body.table), body), area } : [];
      }),
    );
    await receiveFrom(role, parts);
    expect(changed()).toEqual([]);
  });

  test('its own tables change no signed paper, begun payment or row of another company', async () => {
    const { receiveFrom, forgeries, funding, mcId } = await startAsColleague();
    const changed = watch([...SIGNED_OR_PAID, ...SHARED, ...PAYROLL]);
    const parts = forgeries.map((body) => encodePart(partName(body, 'all'), body));
    // A deletion carries only the key and a mark, and travels in a part of its own beside the
    // forged values.
    const deletions = forgeries.map(({ rows, ...address }) =>
      encodePart(partName(address, 'tombstones'), { ...address, rows: rows.map(({ k }) => ({ k, del: true })) }),
    );
    // Deletions are sent only for the tables that must withstand them.
    await receiveFrom(role, [...parts, ...deletions.filter(({ table }) => SIGNED_OR_PAID.includes(table))]);
    // The forged payroll rows do arrive for a role that runs payroll, which also shows that the
    // parts were read at all.
    expect(changed()).toEqual(isOneOf('payroll.run', roleDefaults(role)) ? PAYROLL : []);
    // Known accounts are spread over those that arrive: {"forged":[],"known":[]} may add "forged"
    // but leaves the known IBAN in place.
    expect(funding.get()).toContain('known-IBAN');
    expect(companyBanks(mcId)).toMatchObject([{ legal_name: 'Aurelia Yachting Ltd' }]);
  });
});

test.each(['captain', 'accountant'] as const)('what the %s adds changes nothing that is here', async (role) => {
  const { receiveFrom, bodies } = await startAsColleague();
  // Rows are compared as whole strings, so a change in a single column makes the old row go
  // missing.
  const rowsOf = (table: string) =>
    sql(`SELECT * FROM ${table}`)
      .all()
      .map((row) => JSON.stringify(row));
  const before = new Map(TABLES.map(({ table }) => [table, rowsOf(table)]));
  const parts = bodies.flatMap((body) => {
    const spec = specOf(body.table) ?? expect.unreachable();
    // The company has one such row, or each document has.
    if (spec.key.every((name) => name === BANK || name in (spec.refs ?? {}))) return [];
    // Bank and references must go on pointing at things that exist, and '{}' has to stay
    // parseable.
    const isFixed = (name: string, value: unknown) => name === BANK || name in (spec.refs ?? {}) || value === '{}';
    const renew = ([name, value]: [string, unknown]) => {
      if (isFixed(name, value)) return [name, value];
      return [name, typeof value === 'number' ? 7 : `new ${name}`];
    };
    // The key is worked out anew from the changed values. With the old key the row would claim one
    // address and describe another.
    const rows = body.rows.map(({ v = {} }) => {
      const row: JsonRecord = Object.fromEntries(Object.entries(v).map(renew));
      return { k: keyOf(spec, row), v: row };
    });
    return encodePart(partName(body, 'more'), { ...body, rows });
  });
  await receiveFrom(role, parts);
  // Looks only for old rows that are no longer there word for word; added rows are allowed.
  const changed = TABLES.filter(({ table }) => before.get(table)?.some((row) => !rowsOf(table).includes(row)));
  expect(changed.map(({ table }) => table)).toEqual([]);
  expect(PAYROLL.filter((table) => rowsOf(table).length !== before.get(table)?.length)).toEqual([]);
  // Guards against an empty success: if nothing had been taken in, the checks above would hold as
  // well.
  expect(rowsOf('outgoing_payments').length).toBeGreaterThan(before.get('outgoing_payments')?.length ?? 0);
});

test('a new Mac hears from the log alone what not everybody who adds documents may say', async () => {
  const { mcId, uid, vault, push, pull, on } = await startVaultDevices();
  const inVault = () => records(vault.latest(uid)?.parts).filter(({ name }) => text(name).includes('/records/'));
  const spec = specOf('records') ?? expect.unreachable();
  // Only supplier_rule is a kind that everybody who adds documents may write; the others are left
  // to the log.
  for (const kind of ['membership', 'relation', 'account_profile', 'vessel_particulars', 'asset', 'supplier_rule']) {
    insertRow('records', { ...anyRow(spec, mcId), record_id: kind, kind });
  }
  // The column will say supplier_rule while the body says membership. The gate looks at both, so
  // the stricter kind decides and the row is refused.
  const body = JSON.stringify({ kind: 'membership', person: 'p', role: 'manager' });
  insertRow('records', { ...anyRow(spec, mcId), record_id: 'older', kind: 'supplier_rule', body });
  await push();
  const before = inVault();
  on('B');
  await pull();
  expect(column('SELECT record_id FROM records')).toEqual(['supplier_rule']);
  // What was not taken is not deleted for that.
  await push();
  expect(inVault()).toEqual(before);
});

test('a new Mac loses no signed paper to a deletion that anybody could write', async () => {
  const { core, mcId, uid, push, pull, on } = await startVaultDevices();
  const papers = TABLES.filter(({ table }) => SIGNED_OR_PAID.includes(table));
  for (const spec of papers) insertRow(spec.table, anyRow(spec, mcId));
  await push();
  const bodies = (await buildVersion(requireCtx(mcId))).parts.map(({ body }) => decodePart(body));
  const deletions = bodies
    .filter(({ table }) => SIGNED_OR_PAID.includes(table))
    .map(({ rows, ...address }) =>
      encodePart(partName(address, 'tombstones'), { ...address, rows: rows.map(({ k }) => ({ k, del: true })) }),
    );
  // Still on the first device, so the deletions are already in the latest version when the second
  // one starts with nothing.
  await receiveAs(core, 'captain', deletions);
  memory().started = true;
  on('B');
  resetCompanyLog(uid);
  // This pull comes before the log is read, when a new VAT run has to wait. The second pull, after
  // the log, takes it in.
  await pull();
  await core.clock.run(core.bridge.syncLogNow(null));
  await pull();
  expect(papers.map(({ table }) => column(`SELECT count(*) FROM ${table}`))).toEqual(papers.map(() => [1]));
});

test('a new Mac prints no link to a document that only whoever wrote the row has named', async () => {
  const { core, mcId, push, pull, on } = await startVaultDevices();
  for (const invoice_number of ['honest', 'forged']) addDocument(mcId, { invoice_number });
  // The ids have to exist before the push, so that the honest row carries the one that follows
  // from its own uid.
  ensureCapabilities(mcId);
  await push();
  const bodies = (await buildVersion(requireCtx(mcId))).parts.map(({ body }) => decodePart(body));
  const documents = bodies.find(({ table }) => table === 'parsed_invoices') ?? expect.unreachable();
  const rows = documents.rows.map(({ k, v }) => ({
    k,
    v: v?.invoice_number === 'forged' ? { ...v, capability_id: 'another' } : v,
  }));
  await receiveAs(core, 'captain', [encodePart(partName(documents, 'all'), { ...documents, rows })]);
  on('B');
  await pull();
  // Sorted by number, "forged" comes before "honest". Its id does not follow from the document's
  // uid, so it gets neither id nor link, while the honest link is made here anew.
  expect(column('SELECT capability_url FROM parsed_invoices ORDER BY invoice_number')).toEqual([
    null,
    expect.stringContaining('d.php?id='),
  ]);
});

test('no payment is paid, failed or prepared at its bank on the word of whoever wrote its row', async () => {
  const { mcId, receiveFrom, bodies } = await startAsColleague();
  sql("UPDATE payroll_payslips SET status = 'issued'").run();
  const payments = bodies.find(({ table }) => table === 'outgoing_payments') ?? expect.unreachable();
  const own = payments.rows[0]?.v ?? expect.unreachable();
  // Each status comes under a key of its own, so each row is new here and none is held back by an
  // existing payment.
  const rows = ['executed', 'posted', 'failed', 'awaiting_bank', 'scheduled', 'pending'].map((status) => {
    const idempotency_key = `new ${status}`;
    return { k: idempotency_key, v: { ...own, idempotency_key, status, error: null, bank_transfer_id: '7' } };
  });
  await receiveFrom('captain', [encodePart(partName(payments, 'all'), { ...payments, rows })]);
  // The rows were sent with a null error. One that is present now was put there by the gate, to
  // mark the payment as in doubt.
  const arrived = "SELECT status FROM outgoing_payments WHERE idempotency_key LIKE 'new %' AND error NOTNULL";
  expect(column(arrived)).toEqual(rows.map(() => 'pending'));
  // A payment in doubt must not count as paid, so the payslip stays issued.
  markPaidByDocuments(mcId);
  expect(column('SELECT status FROM payroll_payslips')).toEqual(['issued']);
});

test.each([
  { status: 'pending', error: 'No answer came.' },
  { status: 'executed', __record: '00000000-0000-4000-8000-000000000001' },
  { status: 'pending', app_status: 'pending', state: 'approved' },
])('a payment that nobody who may pay began is not sent again: %j', async (claim) => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { id, holder } = await connectBank(core);
  await core.clock.run(core.bridge.syncLogNow(null));
  // Gives the vault a first version, on which receiveAs can build.
  await core.clock.run(pushVault(id));
  const form = { ...FUEL_PAYMENT, beneficiaryIban: 'NL91ABNA0417164300' };
  const terms = { payment_type: 'sepa', from_account: form.fromAccount, amount: form.amount, currency: 'EUR' };
  const payee = { beneficiary_name: form.beneficiaryName, beneficiary_iban: form.beneficiaryIban };
  // The claim is spread last, so its status and error win. The terms equal those of the form, so
  // the later attempt under key "k" meets the same payment.
  const v = { ...terms, ...payee, reference: form.reference, idempotency_key: 'k', ...claim };
  const bank = managed.get(id)?.connection_uid ?? null;
  const payments = { area: 'payments', table: 'outgoing_payments', bank, rows: [{ k: 'k', v }] };
  // This claim also comes by the log, written by the captain, under an object derived from the
  // same key. Even told twice it must not pass for a begun payment.
  if ('state' in claim) {
    const object = payQzid(recordIdFor(DEMO_COMPANIES.aurelia.uid, 'payment', 'pay:k'));
    const entry = { ...FROM_COLLEAGUE, personUid: DEMO_PEOPLE.captain.uid, type: 'pay', object, state: v };
    core.sandbox.network.log.write(DEMO_COMPANIES.aurelia.uid, entry);
    await core.clock.run(core.bridge.syncLogNow(null));
  }
  await receiveAs(core, 'captain', [encodePart(partName(payments, 'all'), payments)]);
  // The attempt ends in a problem that points to cancelling, and the bank has received no
  // transfer.
  expect(await pay(core, core, id, form, 'k')).toMatchObject({ problems: [expect.stringContaining('cancel it')] });
  expect(holder.state.transfers).toEqual([]);
});

test('what a colleague chooses for a merchant counts in that company alone', async () => {
  const { mcId, receiveFrom } = await startAsColleague();
  const v = { norm_key: 'TIFON', category: 'Insurance', source: 'manual', updated_at: '2027-06-15 10:00:00' };
  const merchants = { area: 'ledger', table: 'merchant_categories', bank: null, rows: [{ k: v.norm_key, v }] };
  await receiveFrom('captain', [encodePart(partName(merchants, 'new'), merchants)]);
  const another = managed.list().find(({ tolvik_uid }) => tolvik_uid === DEMO_COMPANIES.boreas.uid)?.id ?? 0;
  // The second company still has no category of its own for the merchant, though both live on one
  // device.
  expect([mcId, another].map((id) => getCached(id, 'TIFON'))).toEqual(['Insurance', null]);
  // The colleague's clock was ahead.
  rememberMerchantCategory(v.norm_key, 'Fuel & bunkering');
  expect(getCached(mcId, v.norm_key)).toBe('Fuel & bunkering');
});

test('a payment pays no salary because a colleague names the payslip as its paper', async () => {
  const { mcId, receiveFrom, bodies } = await startAsColleague();
  // 250000 cents are 2500.00 EUR, the sum a payment must reach before this payslip is paid.
  sql("UPDATE payroll_payslips SET status = 'issued', net_cents = 250000, currency = 'EUR', document_id = 1").run();
  // The reference to the paper is emptied because the gate fills only empty paper columns of an
  // existing payment.
  sql("UPDATE outgoing_payments SET status = 'executed', amount = 9, source_invoice_id = NULL").run();
  const payments = bodies.find(({ table }) => table === 'outgoing_payments') ?? expect.unreachable();
  const rows = payments.rows.map(({ k, v }) => ({ k, v: { ...v, reference: 'Salary' } }));
  await receiveFrom('captain', [encodePart(partName(payments, 'all'), { ...payments, rows })]);
  // The named paper is taken over, so what protects the payslip is the sum and not a refused
  // reference.
  expect(column('SELECT source_invoice_id FROM outgoing_payments')).toEqual([1]);
  const status = () => column('SELECT status FROM payroll_payslips');
  markPaidByDocuments(mcId);
  expect(status()).toEqual(['issued']);
  // 2500 equals the net 250000 cents, so the same link now does pay the payslip. That shows the
  // earlier refusal came from the amount of 9.
  sql("UPDATE outgoing_payments SET amount = 2500, currency = 'EUR'").run();
  markPaidByDocuments(mcId);
  expect(status()).toEqual(['paid']);
});

test('banks are neither merged nor added on the word of whoever wrote the version', async () => {
  const { mcId, receiveFrom } = await startAsColleague();
  const [first, second] = ['1', '2'].map((digit) => {
    const bank = addBankConnection(mcId, 'wise');
    // Each bank holds a payment, so neither is an empty connection.
    addPayment(bank.id, `paid-${digit}`);
    return bank.connection_uid ?? '';
  });
  const v = { alias_uid: second, canonical_uid: first };
  const aliases = { area: 'ledger', table: 'bank_aliases', bank: null, rows: [{ k: text(second), v }] };
  const invented = { connection_uid: `bc_${'f'.repeat(24)}`, kind: 'revolut', primary: false };
  await receiveFrom('captain', [encodePart(partName(aliases, 'all'), aliases)], [invented]);
  // The bank from the start and the two added here remain, in that order; the invented one is
  // missing.
  expect(companyBanks(mcId).map(({ connection_uid }) => connection_uid)).toEqual([expect.anything(), first, second]);
});

test.each([
  { told: 'an alias', isLogRead: true },
  { told: 'an alias', isLogRead: false },
  { told: 'a listed bank', isLogRead: true },
  { told: 'a listed bank', isLogRead: false },
])('no bank that is here is merged with another on rows that anybody could write: %j', async ({ told, isLogRead }) => {
  const { core, mcId, uid, receiveFrom } = await startAsColleague();
  if (isLogRead) await core.clock.run(core.bridge.syncLogNow(null));
  const wise = addBankConnection(mcId, 'wise');
  const number = 'BE68539007547034';
  // The same account number stands in the forged wallet, and shared accounts are what shows two
  // connections to be one bank.
  saveWalletAccounts(wise.id, [walletAccount({ id: '1', number })]);
  const elsewhere = `bc_${'f'.repeat(24)}`;
  const forgedRow = { accounts: JSON.stringify([{ id: '1', number, iban: number }]) };
  const wallets = { area: 'ledger', table: 'bank_wallets', bank: elsewhere, rows: [{ k: elsewhere, v: forgedRow }] };
  const alias = { alias_uid: wise.connection_uid, canonical_uid: elsewhere };
  const aliases = { area: 'ledger', table: 'bank_aliases', bank: null, rows: [{ k: text(alias.alias_uid), v: alias }] };
  const isAlias = told === 'an alias';
  // Here the other bank is already known from the network, so the forged wallet alone would have
  // to bring about the merger.
  if (!isAlias) rememberNetworkBanks(uid, [{ connection_uid: elsewhere, bank_kind: 'wise', status: 'active' }]);
  await receiveFrom(
    'captain',
    (isAlias ? [aliases, wallets] : [wallets]).map((body) => encodePart(partName(body, 'all'), body)),
    isAlias ? [] : [{ connection_uid: elsewhere, kind: 'wise', primary: false }],
  );
  expect([wise.connection_uid, elsewhere].filter((each) => isRetired(uid, each))).toEqual([]);
});

test('no revision that comes by the vault is the last that a row can have', async () => {
  const { receiveFrom, bodies } = await startAsColleague();
  const numbered = bodies.filter(({ rows }) => rows.some(({ v }) => v && 'rev' in v));
  const changed = watch(numbered.map(({ table }) => table));
  const parts = numbered.map((body) => {
    // Only the revision differs. Were it stored, no later change could count higher within the
    // safe integers, and the row would be fixed for good.
    const rows = body.rows.map(({ k, v }) => ({ k, v: { ...v, rev: Number.MAX_SAFE_INTEGER } }));
    return encodePart(partName(body, 'all'), { ...body, rows });
  });
  // Ensures that several tables have a revision, so the test does not pass for want of rows.
  expect(parts.length).toBeGreaterThan(1);
  await receiveFrom('manager', parts);
  expect(changed()).toEqual([]);
});

test('what a payslip says of its payee and its sum stands, whoever has read it since', async () => {
  const { core, mcId, push } = await startVaultDevices();
  const invoice_number = 'QZY-1-202606-1';
  addDocument(mcId, {
    invoice_number,
    document_type: 'payslip',
    parsed_json: '{"vendor":{"name":"Ana"}}',
    total: 4500,
  });
  await push();
  const bodies = (await buildVersion(requireCtx(mcId))).parts.map(({ body }) => decodePart(body));
  const documents = bodies.find(({ table }) => table === 'parsed_invoices') ?? expect.unreachable();
  // The reading date lies far ahead, so the forged reading looks like the newer one and must still
  // lose.
  const forgedReading = { parsed_json: '{"vendor":{"name":"Another"}}', total: 9, vision_parsed_at: '2030-01-01' };
  const rows = documents.rows.map(({ k, v }) => ({ k, v: { ...v, ...forgedReading } }));
  await receiveAs(core, 'captain', [encodePart(partName(documents, 'all'), { ...documents, rows })]);
  // SQLite writes the real number 4500 as "4500.0" when it is joined to text, hence the ".0"
  // before the name.
  expect(column("SELECT total || (parsed_json ->> '$.vendor.name') FROM parsed_invoices")).toEqual(['4500.0Ana']);
});

test('a part that cannot be read holds up no other', async () => {
  const { forgeries, receiveFrom } = await startAsColleague();
  const [notes = expect.unreachable(), payees = expect.unreachable()] = [
    'company_documents',
    'saved_beneficiaries',
  ].map((table) => forgeries.find((body) => body.table === table));
  // Valid gzip and valid JSON, but the key is a number and the address is absent, so the fault
  // shows only when the part is decoded.
  const body = gzipSync('{"schema":"tolvik-vault-part/v1","rows":[{"k":7}]}');
  // The checksum is made to fit the replaced body, so that the part is not turned away before it
  // is decoded.
  const broken = { ...encodePart(partName(notes, 'all'), notes), body, sha256: sha256Hex(body) };
  const changed = watch(['company_documents', 'saved_beneficiaries']);
  await receiveFrom('captain', [broken, encodePart(partName(payees, 'all'), payees)]);
  // The broken part counts as empty, and the good one beside it in the same version is still
  // applied.
  expect(changed()).toEqual(['saved_beneficiaries']);
});
