/** A form is open on one device while a colleague changes another field of the same thing, and both changes stand. */
import { expect, test } from 'vitest';
import type { Bridge } from '#bridge/page-bridge';
import { sinceOpened } from '#pages/kit/opened';
import type { JsonRecord } from '#shared/values';
import type { TestCore } from '#testing/core';
import { CREW_AGENCY, MATE } from '#testing/fixtures/payroll';
import { startProvisioning } from '#testing/fixtures/provisioning';
import { startVaultDevices } from '#testing/vault';

interface Side {
  bridge: Bridge;
  mcId: number;
}

interface Form {
  thing: string;
  /** Saves the first version. */
  add?(side: Side): Promise<unknown>;
  /** The row as the form is given it. */
  read(side: Side): Promise<object | undefined | null>;
  /** What all the form's fields hold when nobody has touched them. */
  fields: JsonRecord;
  save(side: Side, row: object, typed: JsonRecord & { opened: JsonRecord | null }): Promise<unknown>;
  mine: JsonRecord;
  theirs: JsonRecord;
}

function idIn(row: object): number {
  return 'id' in row ? Number(row.id) : 0;
}

const ASSET = { name: 'Tender', valueCents: 500, currency: 'EUR', notes: null };
const SHEET = { fullName: 'Petra Novak', iban: 'HR1', bic: 'ONE', phone: null, status: 'active' };
const ACCOUNTANT = { firm: 'Petra & Co', contact: 'Petra', email: null };
const VAT = { establishment: 'MT', taxable: true, deduction: 'full', notes: null, registrations: [] };

const BONUS = { period: '2026-05', kind: 'bonus', label: 'Season', amount: 500, taxable: true, notes: null } as const;

async function contractOf({ bridge, mcId }: Side): Promise<number> {
  return (await bridge.payrollContractsList(mcId))[0]?.id ?? 0;
}

const CONTRACT: Form = {
  thing: 'a contract',
  add: ({ bridge, mcId }) => bridge.payrollContractSave(mcId, MATE),
  read: async ({ bridge, mcId }) => (await bridge.payrollContractsList(mcId))[0],
  fields: { ...MATE },
  save: ({ bridge, mcId }, row, typed) => bridge.payrollContractSave(mcId, { id: idIn(row), ...typed }),
  mine: { role: 'First mate' },
  theirs: { monthlyAmount: 5000 },
};

const BY_VAULT: Form[] = [
  {
    thing: 'an employee',
    add: ({ bridge, mcId }) => bridge.payrollEmployeeSave(mcId, { ...SHEET, status: 'active' }),
    read: async ({ bridge, mcId }) =>
      (await bridge.payrollEmployeesList(mcId)).find(({ fullName }) => fullName === SHEET.fullName),
    fields: SHEET,
    save: ({ bridge, mcId }, row, typed) => bridge.payrollEmployeeSave(mcId, { id: idIn(row), ...typed }),
    mine: { phone: '+385 1' },
    theirs: { iban: 'HR2', bic: 'TWO' },
  },
  CONTRACT,
  {
    thing: 'a pay item',
    add: async (side) => side.bridge.payrollItemSave(side.mcId, { ...BONUS, contractId: await contractOf(side) }),
    read: async (side) => (await side.bridge.payrollItemsList(side.mcId, await contractOf(side), BONUS.period))[0],
    fields: { ...BONUS },
    save: async (side, row, typed) =>
      side.bridge.payrollItemSave(side.mcId, { id: idIn(row), ...typed, contractId: await contractOf(side) }),
    mine: { amount: 600 },
    theirs: { notes: 'As agreed' },
  },
  {
    thing: 'a payroll company',
    add: ({ bridge, mcId }) => bridge.payrollProviderSave(mcId, CREW_AGENCY),
    read: async ({ bridge, mcId }) => (await bridge.payrollProvidersList(mcId))[0],
    fields: { ...CREW_AGENCY },
    save: ({ bridge, mcId }, row, typed) => bridge.payrollProviderSave(mcId, { id: idIn(row), ...typed }),
    mine: { managementFee: 600 },
    theirs: { iban: 'HR1210010051863000160' },
  },
  {
    thing: 'the accountant',
    add: ({ bridge, mcId }) => bridge.taxesAccountantSet(mcId, ACCOUNTANT),
    read: ({ bridge, mcId }) => bridge.taxesAccountantGet(mcId),
    fields: ACCOUNTANT,
    save: ({ bridge, mcId }, _row, typed) => bridge.taxesAccountantSet(mcId, { firm: ACCOUNTANT.firm, ...typed }),
    mine: { contact: 'Ivo' },
    theirs: { email: 'a@petra.example' },
  },
  {
    thing: 'the VAT profile',
    add: ({ bridge, mcId }) => bridge.vatProfileSave(mcId, { establishment: 'MT', taxable: true, deduction: 'full' }),
    read: async ({ bridge, mcId }) => (await bridge.vatProfileGet(mcId)).profile,
    fields: VAT,
    save: ({ bridge, mcId }, _row, typed) => bridge.vatProfileSave(mcId, typed),
    mine: { notes: 'As agreed' },
    theirs: { establishment: 'FR' },
  },
];

const BY_LOG: Form[] = [
  {
    thing: 'an asset',
    add: ({ bridge, mcId }) => bridge.recordsSave(mcId, 'asset', { body: ASSET }),
    read: async ({ bridge, mcId }) => (await bridge.recordsList(mcId, 'asset'))[0]?.body,
    fields: ASSET,
    async save({ bridge, mcId }, _row, { opened, ...body }) {
      const [stored] = await bridge.recordsList(mcId, 'asset');
      return bridge.recordsSave(mcId, 'asset', { recordId: stored?.recordId, body, opened });
    },
    mine: { notes: 'At the yard' },
    theirs: { valueCents: 700 },
  },
  {
    thing: 'a place',
    read: async ({ bridge, mcId }) => {
      const [place] = (await bridge.provPlaces(mcId)).places;
      return place && { ...place, count: { every: place.every, blind: place.blind } };
    },
    fields: { name: 'Dry store', dept: 'galley', count: { every: 'none', blind: true } },
    save: ({ bridge, mcId }, row, typed) =>
      bridge.provPlaceSave(mcId, 'location' in row ? String(row.location) : null, typed),
    mine: { count: { every: 'weekly', blind: true } },
    theirs: { name: 'Lower store' },
  },
  {
    thing: 'a supplier',
    read: async ({ bridge, mcId }) => (await bridge.provSuppliers(mcId)).suppliers[0],
    fields: { name: 'Gozo Market Ltd', types: [], ports: [], language: 'en', lead_days: null, whatsapp: null },
    save: ({ bridge, mcId }, row, typed) =>
      bridge.provSupplierSave(mcId, 'supplier' in row ? String(row.supplier) : null, typed),
    mine: { ports: ['Antibes'], language: 'fr' },
    theirs: { whatsapp: '+356 1', lead_days: 2 },
  },
];

/** Two devices, of which the first has the form open. */
interface Pair {
  clock: TestCore['clock'];
  on(device: 'A' | 'B'): Side;
  share(from: 'A' | 'B'): Promise<unknown>;
}

async function vaultPair(): Promise<Pair> {
  const { core, on, push, pull } = await startVaultDevices();
  const side = (device: 'A' | 'B') => {
    on(device);
    return core;
  };
  async function share(from: 'A' | 'B'): Promise<void> {
    on(from);
    await push();
    on(from === 'A' ? 'B' : 'A');
    await pull();
  }
  return { clock: core.clock, on: side, share };
}

async function logPair(): Promise<Pair> {
  const core = await startProvisioning('manager');
  const sides = { A: core, B: await core.secondDevice('manager') };
  async function share(from: 'A' | 'B'): Promise<void> {
    for (const { bridge } of from === 'A' ? [sides.A, sides.B] : [sides.B, sides.A]) {
      await core.clock.run(bridge.syncLogNow(null));
    }
  }
  return { clock: core.clock, on: (device) => sides[device], share };
}

/** Answers what presses "Save", with what was typed. */
async function open({ clock, on }: Pair, device: 'A' | 'B', { read, fields, save }: Form) {
  const row = (await read(on(device))) ?? {};
  let typed = {};
  const values = sinceOpened(row, () => ({ ...fields, ...typed }));
  return (changes: JsonRecord) => {
    typed = changes;
    return clock.run(save(on(device), row, values()));
  };
}

async function shown({ on }: Pair, device: 'A' | 'B', forms: Form[]) {
  const rows = [];
  for (const { thing, read } of forms) rows.push({ thing, row: await read(on(device)) });
  return rows;
}

test.each([
  { road: 'the vault', start: vaultPair, forms: BY_VAULT },
  { road: 'the log', start: logPair, forms: BY_LOG },
])('what a colleague changes while a form is open stays when it comes by $road', async ({ start, forms }) => {
  const pair = await start();
  for (const { add } of forms) if (add) await pair.clock.run(add(pair.on('A')));
  await pair.share('A');
  const saves = [];
  for (const form of forms) saves.push(await open(pair, 'A', form));
  for (const form of forms) await (await open(pair, 'B', form))(form.theirs);
  await pair.share('B');
  for (const [index, { mine }] of forms.entries()) await saves[index]?.(mine);
  const both = forms.map(({ thing, mine, theirs }) => ({ thing, row: { ...mine, ...theirs } }));
  expect(await shown(pair, 'A', forms)).toMatchObject(both);
  await pair.share('A');
  expect(await shown(pair, 'B', forms)).toMatchObject(both);
});

test('of two changes of one field the first stands, and whoever had the form open can send theirs again', async () => {
  const pair = await vaultPair();
  const { bridge, mcId } = pair.on('A');
  /** Each device gives it another id. */
  const agency = async (wanted: string) =>
    (await bridge.payrollProvidersList(mcId)).find(({ name }) => name === wanted)?.id;
  for (const name of ['Crew Pay', 'Sea Pay']) await bridge.payrollProviderSave(mcId, { name });
  await bridge.payrollContractSave(mcId, MATE);
  await pair.share('A');
  const save = await open(pair, 'A', CONTRACT);
  const saveOther = await open(pair, 'B', CONTRACT);
  await saveOther({ providerId: await agency('Crew Pay'), role: 'Bosun' });
  await pair.share('B');
  await save({ providerId: await agency('Sea Pay'), nationality: 'HR' });

  const both = { role: 'Bosun', nationality: 'HR' };
  const shownNow = async () => (await bridge.payrollContractsList(mcId))[0];
  expect(await shownNow()).toMatchObject({ ...both, providerId: await agency('Crew Pay') });
  const [lost] = (await bridge.syncLogStatus()).lostEntries;
  const told = { type: 'payroll_contracts', name: MATE.employeeName, fields: [{ path: ['provider_id'] }] };
  expect(lost).toMatchObject(told);
  await bridge.syncLostAgain(lost?.id ?? 0);
  expect(await shownNow()).toMatchObject({ ...both, providerId: await agency('Sea Pay') });
});
