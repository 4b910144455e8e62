import { gzipSync } from 'node:zlib';
import { describe, expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { sha256Hex } from '#core/base/hash';
import { MANIFEST_SCHEMA } from '#core/network/vault/manifest';
import { AREAS, requireCtx } from '#core/network/vault/state';
import { networkTransport } from '#core/network/vault/transport';
import { companyBanks } from '#core/store/companies';
import { addBankConnection } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import { add, update } from '#core/store/managed-clients';
import { textSetting } from '#core/store/settings';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { ROLES, type Role, roleDefaults } from '#shared/abilities';
import { MINUTE_MS } from '#shared/days';
import { isOneOf, type JsonRecord, text } from '#shared/values';
import { addPayment } from '#testing/fixtures/documents';
import { insertRow } from '#testing/fixtures/store';
import { startVaultDevices } from '#testing/vault';
import { buildVersion } from './build';
import { decodePart, encodePart, type PartBody, type PartRecord, partName } from './parts';
import { recordShadow } from './shadow';
import { specOf } from './tables';
import { BANK, SPECS, type TableSpec } from './tables/specs';
import { VIRTUAL } from './tables/virtual';

const TABLES = SPECS.filter(({ table }) => !VIRTUAL.has(table));
const SHARED = ['counterparties', 'merchant_categories'];
const SIGNED_OR_PAID = ['outgoing_payments', 'vat_runs', 'statement_archive'];
const PAYROLL = ['payroll_contracts', 'payroll_employees', 'payroll_payslips'];

/** Any row that the table takes. */
function anyRow({ table, mcCol, refs = {} }: TableSpec, mcId: number): Record<string, string | number> {
  const columns = sql<{ name: string; type: string }>('SELECT name, type FROM pragma_table_info(?)').all(table);
  const someValue = (name: string, type: string) => {
    if (name === mcCol) return mcId;
    if (refs[name]) return refs[name].kind === 'file' ? '' : 1;
    if (/_json$|^(summary|items|data|body|accounts|cards)$/.test(name)) return '{}';
    return /INT|REAL/.test(type) ? 1 : `${table} ${name}`;
  };
  const named = columns.filter(({ name }) => name !== 'id');
  return Object.fromEntries(named.map(({ name, type }) => [name, someValue(name, type)]));
}

function forged({ key, refs = {} }: TableSpec, row: JsonRecord): JsonRecord {
  const keeps = (name: string) => name === BANK || key.includes(name) || name in refs;
  const forge = (value: unknown) => (typeof value === 'number' ? 99 : '{"forged":[]}');
  return Object.fromEntries(Object.entries(row).map(([name, value]) => [name, keeps(name) ? value : forge(value)]));
}

/** Notes what the tables hold, and answers a function that tells which of them have changed since. */
function watch(tables: readonly string[]): () => string[] {
  const read = (table: string) => JSON.stringify(sql(`SELECT * FROM ${table}`).all());
  const before = new Map(tables.map((table) => [table, read(table)]));
  return () => tables.filter((table) => read(table) !== before.get(table));
}

/** The manager's second Mac, with a row of every table that came by the vault. */
async function startAsColleague() {
  const devices = await startVaultDevices();
  const { core, mcId, uid, vault, on, push, pull } = devices;
  const fund = (number: string) => ({ [number]: [{ iban: `${number}-IBAN`, currency: 'EUR' }] });
  const funding = textSetting(`lanternwick_funding:${mcId}`);
  for (const spec of TABLES) insertRow(spec.table, anyRow(spec, mcId));
  funding.set(JSON.stringify(fund('known')));
  await push();
  on('B');
  await pull();

  const { uid: another, name } = DEMO_COMPANIES.boreas;
  update(mcId, { legal_name: 'Aurelia Yachting Ltd' });
  add({ label: name, crm_email: 'office@boreas.example', tolvik_uid: another });
  for (const spec of SPECS.filter(({ table }) => SHARED.includes(table))) {
    const row = anyRow(spec, mcId);
    insertRow(spec.table, row);
    const agreed = [{ tbl: spec.table, rkey: text(row[spec.key[0] ?? '']), hash: '', bank: null }];
    for (const company of [uid, another]) await recordShadow(company, agreed);
  }
  // What follows from the rows that have come writes some of them.
  await core.clock.advance(MINUTE_MS);
  await backgroundIdle();

  const { directory } = core.sandbox.network;
  const membership = directory.membership(directory.person(DEMO_PEOPLE.manager.uid), directory.company(uid));

  /** Commits the parts as the service would take them from somebody of that role, and pulls them here. */
  async function receiveFrom(role: Role, parts: PartRecord[], banks: JsonRecord[] = []): Promise<void> {
    const transport = networkTransport(mcId);
    const base = vault.latest(uid) ?? expect.unreachable();
    for (const { area, body } of parts) vault.putFile(uid, body, area);
    const sent = parts.map(({ body, table, bank, ...part }) => part);
    const names = new Set(sent.map((part) => part.name));
    const version = {
      ...base,
      schema: MANIFEST_SCHEMA,
      version_id: crypto.randomUUID(),
      base_version_id: base.version_id,
      areas: [...AREAS],
      banks: [...(base.banks as JsonRecord[]), ...banks],
      parts: [...base.parts.filter((part) => !names.has(text(part.name))), ...sent],
    };
    const own = membership.abilities;
    membership.abilities = roleDefaults(role);
    const answer = await core.clock.run(transport.commit(version as never));
    membership.abilities = own;
    expect(answer.ok).toBe(role !== 'crew');
    await pull();
  }

  const bodies = (await buildVersion(requireCtx(mcId))).parts.map(({ body }) => decodePart(body));
  const forgeries = bodies.map((body): PartBody => {
    const spec = specOf(body.table) ?? expect.unreachable();
    return { ...body, rows: body.rows.map(({ k, v }) => ({ k, v: forged(spec, v ?? {}) })) };
  });
  return { ...devices, receiveFrom, forgeries, bodies, funding };
}

describe.each(ROLES)('from a colleague who is %s', (role) => {
  test('a table under another’s name changes nothing', async () => {
    const { receiveFrom, forgeries } = await startAsColleague();
    const changed = watch([...TABLES.map(({ table }) => table), 'managed_clients', 'bank_uid_alias']);
    const parts = AREAS.flatMap((area) =>
      forgeries.flatMap((body) => {
        const named = SPECS.filter((spec) => spec.area === area && spec.table !== body.table);
        const [{ table } = {}] = named.filter(({ level }) => (level === 'bank') === (body.bank !== null));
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
    const deletions = forgeries.map(({ rows, ...address }) =>
      encodePart(partName(address, 'tombstones'), { ...address, rows: rows.map(({ k }) => ({ k, del: true })) }),
    );
    await receiveFrom(role, [...parts, ...deletions.filter(({ table }) => SIGNED_OR_PAID.includes(table))]);
    expect(changed()).toEqual(isOneOf('payroll.run', roleDefaults(role)) ? PAYROLL : []);
    expect(funding.get()).toContain('known-IBAN');
    expect(companyBanks(mcId)).toMatchObject([{ legal_name: 'Aurelia Yachting Ltd' }]);
  });
});

test('banks are neither merged nor added on the word of whoever wrote the version', async () => {
  const { mcId, receiveFrom } = await startAsColleague();
  const [first, second] = ['1', '2'].map((digit) => {
    const bank = addBankConnection(mcId, 'wise');
    addPayment(bank.id, `paid-${digit}`);
    return bank.connection_uid ?? '';
  });
  const v = { alias_uid: second, canonical_uid: first };
  const aliases = { area: 'ledger', table: 'bank_aliases', bank: null, rows: [{ k: text(second), v }] };
  const invented = { connection_uid: `bc_${'f'.repeat(24)}`, kind: 'revolut', primary: false };
  await receiveFrom('captain', [encodePart(partName(aliases, 'all'), aliases)], [invented]);
  expect(companyBanks(mcId).map(({ connection_uid }) => connection_uid)).toEqual([expect.anything(), first, second]);
});

test('a part that cannot be read holds up no other', async () => {
  const { forgeries, receiveFrom } = await startAsColleague();
  const [notes = expect.unreachable(), payees = expect.unreachable()] = [
    'company_documents',
    'saved_beneficiaries',
  ].map((table) => forgeries.find((body) => body.table === table));
  const body = gzipSync('{"schema":"tolvik-vault-part/v1","rows":[{"k":7}]}');
  const broken = { ...encodePart(partName(notes, 'all'), notes), body, sha256: sha256Hex(body) };
  const changed = watch(['company_documents', 'saved_beneficiaries']);
  await receiveFrom('captain', [broken, encodePart(partName(payees, 'all'), payees)]);
  expect(changed()).toEqual(['saved_beneficiaries']);
});
