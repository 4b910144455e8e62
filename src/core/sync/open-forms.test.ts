/** A form is open on one device while a colleague changes another field of the same thing, and both changes stand. */
import { expect, test } from 'vitest';
import type { Bridge } from '#bridge/page-bridge';
import { getCompanyProfile, setCompanyField } from '#core/company/profile/facts';
import { onlyTouched, sinceOpened } from '#pages/kit/opened';
import { type JsonRecord, record } from '#shared/values';
import type { TestCore } from '#testing/core';
import { CREW_AGENCY, MATE } from '#testing/fixtures/payroll';
import { startProvisioning, succeeded } from '#testing/fixtures/provisioning';
import { sampleFile } from '#testing/fixtures/sample-files';
import { startVaultDevices } from '#testing/vault';

/**
 * One device as a test handles it. With the vault both sides are the same core, so a side stands
 * for its device only until the next call of `on`.
 */
interface Side {
  bridge: Bridge;
  mcId: number;
}

/**
 * Describes one form of the app so that a single test can drive them all: how its thing is stored,
 * read back and saved, and which change each of the two devices makes.
 */
interface Form {
  thing: string;
  /** Saves the first version. */
  add?(side: Side): Promise<unknown>;
  /** The row as the form is given it. */
  read(side: Side): Promise<object | undefined | null>;
  /** What all the form's fields hold when nobody has touched them. */
  fields: JsonRecord;
  /**
   * `typed` may carry `opened` next to the fields. Some forms pass it on with the rest, others
   * hand it over apart from the body or drop it, as their bridge call requires.
   */
  save(side: Side, row: object, typed: JsonRecord & { opened?: JsonRecord | null }): Promise<unknown>;
  /**
   * Shares no field with `theirs`. The expected row can therefore be made by laying one over the
   * other, and a lost change on either side shows.
   */
  mine: JsonRecord;
  theirs: JsonRecord;
  /** The service keeps it, and leaves alone what it is not sent. */
  isServed?: true;
}

/**
 * Gives 0 for a row without an id, such as the empty one that `open` puts in place of a missing
 * row.
 */
function idIn(row: object): number {
  return 'id' in row ? Number(row.id) : 0;
}

/**
 * The first versions from here down serve twice: they are what `add` stores and what the untouched
 * form holds. Were the two to differ, the form would seem to have been edited before anyone typed.
 */
const ASSET = { name: 'Tender', valueCents: 500, currency: 'EUR', notes: null };
const SHEET = { fullName: 'Petra Novak', iban: 'HR1', bic: 'ONE', phone: null, status: 'active' };
const ACCOUNTANT = { firm: 'Petra & Co', contact: 'Petra', email: null };
const VAT = { establishment: 'MT', taxable: true, deduction: 'full', notes: null, registrations: [] };

const LINK = { kind: 'owns', toMc: null, toUid: null, toLabel: 'Sea Ltd', shareBp: 6000, roles: [] };
const PAR = { par_min_milli: 1000, par_max_milli: 5000 };
const RESERVE = { target_annual_minor: 1_200_000, account: 'qz:acct:first' };
const PAYEE = { name: 'Fuel Dock', iban: 'FR1420041010050500013M02606', bic: 'BNPAFRPP', bank: null, currency: 'EUR' };
const PAPER = { type: 'stcw_basic', name: 'STCW', number: '1', issuer: null, expiresOn: null } as const;

const YEAR = 2026;

/**
 * The vendor is a plain name here, while the stored document has an object for it; the form's
 * `read` evens that out.
 */
const FIGURES = {
  vendor: 'Port Vauban',
  invoiceNumber: 'PV-12',
  issueDate: '2026-05-04',
  total: 120,
  currency: 'EUR',
  vatAmount: 20,
};

const BONUS = { period: '2026-05', kind: 'bonus', label: 'Season', amount: 500, taxable: true, notes: null } as const;

/**
 * Asks the device in use for the id at the time of the call, because a local id need not be the
 * same on the other device. Gives 0 when there is no contract.
 */
async function contractOf({ bridge, mcId }: Side): Promise<number> {
  return (await bridge.payrollContractsList(mcId))[0]?.id ?? 0;
}

/**
 * Goes by name and not by position, so further employees in the list do no harm. Gives 0 when the
 * name is not found.
 */
async function employeeOf({ bridge, mcId }: Side): Promise<number> {
  return (await bridge.payrollEmployeesList(mcId)).find(({ fullName }) => fullName === SHEET.fullName)?.id ?? 0;
}

/**
 * Stands apart from the list because the test of two changes to one field opens it as well.
 */
const CONTRACT: Form = {
  thing: 'a contract',
  add: ({ bridge, mcId }) => bridge.payrollContractSave(mcId, MATE),
  read: async ({ bridge, mcId }) => (await bridge.payrollContractsList(mcId))[0],
  fields: { ...MATE },
  save: ({ bridge, mcId }, row, typed) => bridge.payrollContractSave(mcId, { id: idIn(row), ...typed }),
  mine: { role: 'First mate' },
  theirs: { monthlyAmount: 5000 },
};

/**
 * The order counts, since the things are added one after another: the pay item looks up the
 * contract, and the certificate looks up the employee, that an earlier entry has stored.
 */
const BY_VAULT: Form[] = [
  {
    thing: 'an employee',
    // The status is written out again because in `SHEET`, which is not `as const`, its type is any
    // string.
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
    // `contractId` comes after the typed fields, so the id that this device knows wins over one
    // that the form may hold.
    save: async (side, row, typed) =>
      side.bridge.payrollItemSave(side.mcId, { id: idIn(row), ...typed, contractId: await contractOf(side) }),
    mine: { amount: 600 },
    theirs: { notes: 'As agreed' },
  },
  {
    thing: 'a certificate',
    add: async (side) => side.bridge.crewCertificateSave(side.mcId, { ...PAPER, employeeId: await employeeOf(side) }),
    // A certificate is read by way of the profile of its crew member, whose key is the employee's
    // id on this device behind `emp:`.
    read: async (side) => (await side.bridge.crewProfile(side.mcId, `emp:${await employeeOf(side)}`))?.certificates[0],
    fields: PAPER,
    save: async (side, row, typed) =>
      side.bridge.crewCertificateSave(side.mcId, { id: idIn(row), ...typed, employeeId: await employeeOf(side) }),
    mine: { number: '2' },
    theirs: { expiresOn: '2029-01-31' },
  },
  {
    thing: 'a payee',
    add: ({ bridge, mcId }) => bridge.beneficiariesAdd(mcId, PAYEE),
    read: async ({ bridge, mcId }) => (await bridge.beneficiariesList(mcId))[0],
    fields: PAYEE,
    // Sends the payee through the adding call once more, without an id. `PAYEE` lies underneath so
    // that the call gets a complete payee whatever is typed.
    save: ({ bridge, mcId }, _row, typed) => bridge.beneficiariesAdd(mcId, { ...PAYEE, ...typed }),
    mine: { name: 'Fuel Dock Antibes' },
    theirs: { bic: 'PSSTFRPPMAR' },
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
    // The firm is put in first, so the call has one even when the typed fields leave it out.
    save: ({ bridge, mcId }, _row, typed) => bridge.taxesAccountantSet(mcId, { firm: ACCOUNTANT.firm, ...typed }),
    mine: { contact: 'Ivo' },
    theirs: { email: 'a@petra.example' },
  },
  {
    thing: 'the VAT profile',
    // Spelled out instead of passing `VAT`, where `establishment` and `deduction` are typed as
    // plain strings.
    add: ({ bridge, mcId }) => bridge.vatProfileSave(mcId, { establishment: 'MT', taxable: true, deduction: 'full' }),
    read: async ({ bridge, mcId }) => (await bridge.vatProfileGet(mcId)).profile,
    fields: VAT,
    save: ({ bridge, mcId }, _row, typed) => bridge.vatProfileSave(mcId, typed),
    mine: { notes: 'As agreed' },
    theirs: { establishment: 'FR' },
  },
];

/**
 * These need no order among themselves. A form without `add` starts from what the core already
 * holds, or from an empty row.
 */
const BY_LOG: Form[] = [
  {
    thing: 'the figures of a document',
    add: async ({ bridge, mcId }) => bridge.invoiceStoreTyped(mcId, await sampleFile(), FIGURES),
    async read({ bridge, mcId }) {
      const [document] = await bridge.invoiceList(mcId);
      // Replaces the vendor object by its name, so that the row can be compared with the form's
      // fields. Without a document it stays undefined, which `open` turns into an empty row.
      return document && { ...document, vendor: document.vendor.name };
    },
    fields: { ...FIGURES },
    save: ({ bridge }, row, typed) => bridge.invoiceSetFigures(idIn(row), { ...FIGURES, ...typed }),
    mine: { invoiceNumber: 'PV-13' },
    theirs: { total: 130, vatAmount: 30 },
  },
  {
    thing: 'the hours run',
    async read({ bridge, mcId }) {
      const report = await bridge.budget2Report(mcId, YEAR);
      return record(report?.plan.use?.done);
    },
    fields: {},
    // Takes `opened` out, because whatever is left is sent as hours and nights under their keys.
    // The form lists no fields of its own, so nothing but what a device types can show up there.
    save: ({ bridge, mcId }, _row, { opened: _, ...done }) => bridge.budget2SaveUse(mcId, YEAR, { done }),
    mine: { marina_nights: 12 },
    theirs: { engine_h_owner: 40 },
  },
  {
    thing: 'an ownership link',
    add: ({ bridge, mcId }) => bridge.recordsSave(mcId, 'relation', { body: LINK }),
    read: async ({ bridge, mcId }) => (await bridge.recordsList(mcId, 'relation'))[0]?.body,
    fields: LINK,
    // `opened` goes beside the body, otherwise it would be sent as a part of the link. The
    // record's id is looked up again at this point because `read` hands out the body alone.
    async save({ bridge, mcId }, _row, { opened, ...body }) {
      const [stored] = await bridge.recordsList(mcId, 'relation');
      return bridge.recordsSave(mcId, 'relation', { recordId: stored?.recordId, body, opened });
    },
    mine: { shareBp: 7000 },
    theirs: { toLabel: 'Sea Holdings Ltd' },
  },
  {
    thing: 'the par of an item',
    // Uses the first item that the core lists instead of creating one, and `read` looks at that
    // same place in the list.
    add: async ({ bridge, mcId }) =>
      bridge.provItemSave(mcId, (await bridge.provItems(mcId)).items[0]?.item ?? '', PAR),
    async read({ bridge, mcId }) {
      const [item] = (await bridge.provItems(mcId)).items;
      // The stored par names its bounds differently from the saving call, so they are renamed
      // here. An item without a par reads as null for both. The item itself stays in the row
      // because `save` needs it to say whose par it is.
      const { min_milli = null, max_milli = null } = item?.par ?? {};
      return { item: item?.item, par_min_milli: min_milli, par_max_milli: max_milli };
    },
    fields: PAR,
    save: ({ bridge, mcId }, row, typed) =>
      bridge.provItemSave(mcId, 'item' in row ? String(row.item) : '', { ...PAR, ...typed }),
    mine: { par_min_milli: 2000 },
    theirs: { par_max_milli: 9000 },
  },
  {
    thing: 'the cash rules',
    read: async ({ bridge, mcId }) => {
      const read = await bridge.rules(mcId);
      // A failed answer reads as null, so the comparison at the end fails on this form by its name
      // instead of throwing here.
      return read.ok ? read.answer.cash : null;
    },
    fields: { lead_days: 10, terms_days: 30 },
    save: ({ bridge, mcId }, _row, { opened: _, ...typed }) => bridge.cashRules(mcId, typed),
    mine: { lead_days: 12 },
    theirs: { terms_days: 45 },
    isServed: true,
  },
  {
    thing: 'the reserve',
    add: ({ bridge, mcId }) => bridge.reserve(mcId, RESERVE),
    read: async ({ bridge, mcId }) => {
      const read = await bridge.rules(mcId);
      return read.ok ? read.answer.reserve : null;
    },
    fields: RESERVE,
    // Both halves of the reserve are sent: a device that types the account alone still passes a
    // target, taken from `RESERVE` unless the typed fields bring one.
    save: ({ bridge, mcId }, _row, typed) => bridge.reserve(mcId, { ...RESERVE, ...typed }),
    mine: { account: 'qz:acct:second' },
    theirs: { target_annual_minor: 2_400_000 },
  },
  {
    thing: 'an asset',
    add: ({ bridge, mcId }) => bridge.recordsSave(mcId, 'asset', { body: ASSET }),
    read: async ({ bridge, mcId }) => (await bridge.recordsList(mcId, 'asset'))[0]?.body,
    fields: ASSET,
    // Built like the ownership link: the id is fetched anew, and `opened` stays out of the body.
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
      // The form holds `every` and `blind` together as one field, `count`, and the stored place
      // holds them apart. Nesting them here lets the row be compared with `fields`. It is also why
      // `mine` repeats `blind` though only `every` changes.
      return place && { ...place, count: { every: place.every, blind: place.blind } };
    },
    fields: { name: 'Dry store', dept: 'galley', count: { every: 'none', blind: true } },
    // Passes null when the row has no location, which is the case when no place was there to read.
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
  /**
   * Call it right before using a device, and do not keep the result across another call: with the
   * vault it also switches the shared core over.
   */
  on(device: 'A' | 'B'): Side;
  /**
   * Brings what `from` has saved to the other device.
   */
  share(from: 'A' | 'B'): Promise<unknown>;
}

/**
 * One core plays both devices, and `on` decides which of them it is at the moment. Both sides are
 * therefore the same object, and a forgotten `on` would read or write on the wrong device without
 * an error.
 */
async function vaultPair(): Promise<Pair> {
  const { core, on, push, pull } = await startVaultDevices();
  const side = (device: 'A' | 'B') => {
    on(device);
    return core;
  };
  // Ends with the receiving device in use. The test of two changes to one field relies on this
  // when it looks up an agency's id straight after sharing.
  async function share(from: 'A' | 'B'): Promise<void> {
    on(from);
    await push();
    on(from === 'A' ? 'B' : 'A');
    await pull();
  }
  return { clock: core.clock, on: side, share };
}

/**
 * Here the devices are two cores that exist side by side, so `on` merely picks one and switches
 * nothing.
 */
async function logPair(): Promise<Pair> {
  const core = await startProvisioning('manager');
  const sides = { A: core, B: await core.secondDevice('manager') };
  async function share(from: 'A' | 'B'): Promise<void> {
    // The sender goes first. In the other order the receiver would have synced before the change
    // was there to fetch, and would not see it until the next round.
    for (const { bridge } of from === 'A' ? [sides.A, sides.B] : [sides.B, sides.A]) {
      await core.clock.run(bridge.syncLogNow(null));
    }
  }
  return { clock: core.clock, on: (device) => sides[device], share };
}

/** Answers what presses "Save", with what was typed. */
async function open({ clock, on }: Pair, device: 'A' | 'B', { read, fields, save, isServed }: Form) {
  // Read once, when the form opens, and kept until it is saved. What arrives in between does not
  // reach it, which is the very situation under test.
  const row = (await read(on(device))) ?? {};
  let typed = {};
  const now = () => ({ ...fields, ...typed });
  // Set up while `typed` is still empty, so the form is seen untouched. It gets `now` as a
  // function because `typed` is replaced later, and `values()` has to see the fields as they are
  // at saving.
  const values = isServed ? onlyTouched(now) : sinceOpened(row, now);
  return (changes: JsonRecord) => {
    typed = changes;
    // Asks for the device again, since the other one may have been in use since the form was
    // opened.
    return clock.run(save(on(device), row, values()));
  };
}

/**
 * Reads one form after another and keeps its name beside the row, so a failed comparison says
 * which form it was.
 */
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
  // Waits for each before the next, because some of them look up what an earlier one has stored.
  for (const { add } of forms) if (add) await pair.clock.run(add(pair.on('A')));
  await pair.share('A');
  const saves = [];
  // All the forms are opened on A before B changes anything, so the rows they hold are out of date
  // by the time they are saved.
  for (const form of forms) saves.push(await open(pair, 'A', form));
  // B opens and saves in one go, from the version that A shared.
  for (const form of forms) await (await open(pair, 'B', form))(form.theirs);
  await pair.share('B');
  // B's changes have reached A by now, yet these forms still hold the rows from before. A save
  // that wrote the whole form back would undo them.
  for (const [index, { mine }] of forms.entries()) await saves[index]?.(mine);
  // For the pay item this is an amount of 600 from A and the note "As agreed" from B.
  const both = forms.map(({ thing, mine, theirs }) => ({ thing, row: { ...mine, ...theirs } }));
  expect(await shown(pair, 'A', forms)).toMatchObject(both);
  await pair.share('A');
  // Checked on B as well, because A's save could be right where it was made and still overwrite
  // B's field on arrival.
  expect(await shown(pair, 'B', forms)).toMatchObject(both);
});

test('of two changes of one field the first stands, and whoever had the form open can send theirs again', async () => {
  const pair = await vaultPair();
  // Taken from A but good for both devices, as the vault pair has a single core. What `bridge`
  // shows depends on which device was put in use last.
  const { bridge, mcId } = pair.on('A');
  /** Each device gives it another id. */
  const agency = async (wanted: string) =>
    (await bridge.payrollProvidersList(mcId)).find(({ name }) => name === wanted)?.id;
  for (const name of ['Crew Pay', 'Sea Pay']) await bridge.payrollProviderSave(mcId, { name });
  await bridge.payrollContractSave(mcId, MATE);
  await pair.share('A');
  const save = await open(pair, 'A', CONTRACT);
  const saveOther = await open(pair, 'B', CONTRACT);
  // The id is looked up before `saveOther` runs, and so on the device in use at that moment. That
  // is B, because its form was the last to be opened.
  await saveOther({ providerId: await agency('Crew Pay'), role: 'Bosun' });
  await pair.share('B');
  // The agency was changed by both, the nationality by A alone. The first must give way to B's
  // choice while the second goes through, although they are saved together.
  await save({ providerId: await agency('Sea Pay'), nationality: 'HR' });

  const both = { role: 'Bosun', nationality: 'HR' };
  const shownNow = async () => (await bridge.payrollContractsList(mcId))[0];
  expect(await shownNow()).toMatchObject({ ...both, providerId: await agency('Crew Pay') });
  const [lost] = (await bridge.syncLogStatus()).lostEntries;
  // Names one field: the nationality was accepted, so it must not be listed as lost.
  // `toMatchObject` compares the length of an array too, and a second field would fail here.
  const told = { type: 'payroll_contracts', name: MATE.employeeName, fields: [{ path: ['provider_id'] }] };
  expect(lost).toMatchObject(told);
  await bridge.syncLostAgain(lost?.id ?? 0);
  // Sending it again replaces the agency alone. The role from B and the nationality from A stay as
  // they were.
  expect(await shownNow()).toMatchObject({ ...both, providerId: await agency('Sea Pay') });
});

/** Answers how one value is saved and read, as a device is given it. */
function oneValue<Value>(
  values: Record<'opened' | 'theirs' | 'mine', Value>,
  save: (side: Side, typed: Value, opened?: Value) => Promise<unknown>,
  read: (side: Side) => Promise<unknown>,
) {
  return {
    values,
    read,
    // Passes no `opened`, which is how the `save` functions below recognise the first version.
    first: (side: Side) => save(side, values.opened),
    theirs: (side: Side) => save(side, values.theirs, values.opened),
    // Names the same `opened` as `theirs`. Once the colleague's value has arrived, that is no
    // longer what is stored, and the save counts as typed over it.
    mine: (side: Side) => save(side, values.mine, values.opened),
  };
}

const planOf = async ({ bridge, mcId }: Side) => (await bridge.budget2Plan(mcId, YEAR))?.plan.body;
/**
 * Seasons are saved as a whole list. Varying nothing but the label keeps the key and the dates out
 * of the conflict.
 */
const season = (label: string) => [{ key: 'med', label, from: '04-01', to: '10-31' }];

/**
 * The flag is wrapped as a one-field object on both sides, because the call takes several facts at
 * a time. The test on `opened` would treat an empty string as none.
 */
const FLAG = oneValue(
  { opened: 'Malta', theirs: 'Cyprus', mine: 'France' },
  ({ bridge, mcId }, flag, opened) => bridge.vesselSaveTyped(mcId, { flag }, opened ? { flag: opened } : undefined),
  async ({ bridge, mcId }) => (await bridge.vesselProfile(mcId)).facts.find(({ key }) => key === 'flag')?.value,
);
const SEASONS = oneValue(
  { opened: season('Med'), theirs: season('Summer'), mine: season('High season') },
  async ({ bridge, mcId }, seasons, opened) => succeeded(await bridge.b0250Seasons(mcId, YEAR, seasons, opened)),
  async (side) => (await planOf(side))?.seasons,
);

/**
 * Calls the core directly and uses nothing but `mcId`, so the device it writes to is the one that
 * the `on` call just before has put in use.
 */
const ADDRESS = oneValue(
  { opened: '1 Quay, Valletta', theirs: '2 Quay, Valletta', mine: '3 Quay, Valletta' },
  async ({ mcId }, address, opened) => setCompanyField(mcId, 'registeredAddress', address, opened),
  async ({ mcId }) => getCompanyProfile(mcId).registeredAddress,
);
/**
 * The note and the rule are both tried on the first line of the plan. Its qzid is looked up at
 * each save.
 */
const lineOf = async ({ bridge, mcId }: Side) => (await bridge.budget2Plan(mcId, YEAR))?.lines[0];
const noteOf = async (side: Side) => (await lineOf(side))?.body.variance_note;
/**
 * Holds the whole note and not just its text, since that is what the call wants as `opened`. The
 * first save fills it, so `first` has to run before `theirs` and `mine`.
 */
let noteAsOpened: Awaited<ReturnType<typeof noteOf>>;
const NOTE = oneValue(
  { opened: 'Dearer fuel', theirs: 'A longer season', mine: 'Two more trips' },
  async (side, note, opened) => {
    const line = (await lineOf(side))?.qzid ?? '';
    succeeded(await side.bridge.budget2Note(side.mcId, YEAR, line, note, opened ? noteAsOpened : undefined));
    // Read back after the first save, because the stored note has more to it than the text that
    // was typed.
    if (!opened) noteAsOpened = await noteOf(side);
  },
  async (side) => (await noteOf(side))?.text,
);
const RULE = oneValue(
  { opened: ['bunker'], theirs: ['bunker', 'diesel'], mine: ['bunker', 'lubricant'] },
  async (side, keywords, opened) => {
    const match = (words: string[]) => ({ counterparties: [], categories: [], keywords: words });
    const line = (await lineOf(side))?.qzid ?? '';
    // Brings the opened words into the same shape as the new rule. Stays undefined at the first
    // save.
    const seen = opened && match(opened);
    return succeeded(await side.bridge.budget2Match(side.mcId, YEAR, line, match(keywords), seen));
  },
  async (side) => (await lineOf(side))?.body.match?.keywords,
);
/**
 * Its values must not be 0, because `opened` is tested for truth and a 0 would pass for a first
 * save.
 */
const GUEST_DAYS = oneValue(
  { opened: 40, theirs: 50, mine: 60 },
  async ({ bridge, mcId }, owner_guest_days, opened) =>
    succeeded(
      await bridge.budget2SaveUse(mcId, YEAR, { owner_guest_days }, opened ? { owner_guest_days: opened } : undefined),
    ),
  async (side) => (await planOf(side))?.use?.owner_guest_days,
);

test.each([
  { thing: 'a fact of the yacht', form: FLAG },
  { thing: 'the seasons', form: SEASONS },
  { thing: 'why a line is off its plan', form: NOTE },
  { thing: 'the rule of a line', form: RULE },
  { thing: 'the planned use', form: GUEST_DAYS },
  { thing: 'a fact of the company', form: ADDRESS, start: vaultPair },
])('whoever typed $thing over a colleague’s in an open form is told, and can send it again', async (given) => {
  // The log is the usual road; the company's address alone names the vault.
  const { form, start = logPair } = given;
  const { clock, on, share } = await start();
  const { values, read } = form;
  await clock.run(form.first(on('A')));
  await share('A');
  await clock.run(form.theirs(on('B')));
  await share('B');
  // A has already received B's value when it saves, but still names the first one as what it had
  // opened.
  await clock.run(form.mine(on('A')));
  // The value that came first stands, even on the device that has just typed another.
  expect(await read(on('A'))).toEqual(values.theirs);
  const [lost] = (await on('A').bridge.syncLogStatus()).lostEntries;
  // With no lost entry this asks for id 0, and the comparison at the end is what fails.
  await on('A').bridge.syncLostAgain(lost?.id ?? 0);
  await share('A');
  // Sending it again counts as a new change on top of the colleague's, so after sharing it holds
  // on both devices.
  expect([await read(on('A')), await read(on('B'))]).toEqual([values.mine, values.mine]);
});
