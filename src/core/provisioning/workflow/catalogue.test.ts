/*
 * Runs provisioning end to end against a sandbox service: counts, the catalogue, imports,
 * suppliers and guests' preference sheets. A test starts a yacht for one role and acts through its
 * bridge, while aboard(role) writes entries as a colleague would. Those entries reach the Mac
 * under test only after sync. Calls that wait on the service go through clock.run, which drives
 * the test's clock until they settle. Quantities are in thousandths and money is in minor units.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { updateSession } from '#core/identity/session-store';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { MINUTE_MS } from '#shared/days';
import { csvShape } from '#shared/provisioning/list-file';
import { logPlan } from '#testing/fixtures/budget';
import { startProvisioning, succeeded } from '#testing/fixtures/provisioning';
import { temporaryFolder } from '#testing/folder';
import { AURELIA } from '#testing/sync-log';

/**
 * What startProvisioning gives, so that helpers can take the whole yacht.
 */
type Yacht = Awaited<ReturnType<typeof startProvisioning>>;

/**
 * The record id that the preference tests share for their charter. Each writes its own period
 * under it.
 */
const TRIP = 'qz:rec:charter-in-july';

/**
 * Picks a file as a person would in the system's dialog. The answer has to be queued before the
 * bridge opens the dialog. The result is the token by which an import refers to the file, or an
 * empty string when nothing was picked.
 */
async function pick({ bridge, host }: Yacht, name: string, content: string | Uint8Array) {
  const path = join(temporaryFolder(), name);
  writeFileSync(path, content);
  host.answers.openFiles.push([path]);
  return (await bridge.provImportPick())?.token ?? '';
}

test('a count’s differences move stock only once the manager approves', async () => {
  // The manager sits at this Mac. The chef counts on another device and may not approve.
  const core = await startProvisioning('manager');
  const { mcId, clock, aboard, place, sync } = core;
  const item = aboard('chef').add('prov.item', {
    name: 'Caviar',
    high_value: true,
    last_price: { minor: 20_000 },
  }).qzid;
  // The opening count sets the stock at 4. The next finds 3, so one jar is missing, and at 20,000
  // a jar that is a variance of -20,000.
  aboard('chef').count(place, [{ item, counted_milli: 4000 }], 'opening');
  const count = aboard('chef').count(place, [{ item, counted_milli: 3000 }]);
  expect(() => aboard('chef').approveCount(count)).toThrow('not yours');
  await sync();
  // Read afresh at each call, as the same page is compared before and after the approval.
  const page = () => clock.run(core.bridge.provCount(mcId, count));
  expect(await page()).toMatchObject({
    needs: true,
    approved: null,
    items: [{ on_hand_milli: 4000 }],
    approver: 'Callum Reid',
  });

  // One item differs, so one move is made. Stock goes from 4000 to 3000 thousandths.
  expect(await clock.run(core.bridge.provCountApprove(mcId, count))).toEqual({ ok: true, moves: 1 });
  const approved = { by: DEMO_PEOPLE.manager.uid, at: expect.any(String) };
  expect(await page()).toMatchObject({ needs: false, approved, served: null, items: [{ on_hand_milli: 3000 }] });
  // Approving again succeeds but moves nothing. A second move would take the missing jar off
  // twice.
  expect(await clock.run(core.bridge.provCountApprove(mcId, count))).toEqual({ ok: true, moves: 0 });
  // The three jars left are worth 3 × 20,000 = 60,000.
  expect(await core.bridge.provPlaces(mcId)).toMatchObject({ value_minor: 60_000, places: [{ items: 1 }] });

  // Before the restart the page shows this Mac's own approval, with served still null. Afterwards
  // it also has the service's account of it.
  await core.restart();
  expect(await page()).toMatchObject({
    approved,
    served: { approved_by_label: 'Marco Bellandi', variance_minor: -20_000 },
  });
});

test('a place that is counted again before the approval loses its difference once', async () => {
  const { bridge, mcId, clock, aboard, place, sync } = await startProvisioning('manager');
  const add = (name: string) => aboard('chef').add('prov.item', { name, high_value: true }).qzid;
  const [caviar, truffles] = [add('Caviar'), add('Truffles')];
  // Takes thousandths by item id, so that a count can cover both items or just one.
  const count = (items: Record<string, number>, kind?: string) => {
    const counted = Object.entries(items).map(([item, counted_milli]) => ({ item, counted_milli }));
    return aboard('chef').count(place, counted, kind);
  };
  // The ids of the counts that still need an approval, after fetching what the others wrote.
  const waiting = async () => {
    await sync();
    return (await bridge.provCounts(mcId)).counts.flatMap(({ count: id, needs_approval }) =>
      needs_approval ? id : [],
    );
  };
  // Opening stock is 4 caviar and 2 truffles. The clock moves on between counts so that their
  // times differ and the later one can be told.
  count({ [caviar]: 4000, [truffles]: 2000 }, 'opening');
  await clock.advance(MINUTE_MS);
  const first = count({ [caviar]: 3000, [truffles]: 1000 });
  await clock.advance(MINUTE_MS);
  // This one covers the caviar alone. The first count still waits, because its missing truffle
  // appears in no later count.
  const onlyOne = count({ [caviar]: 3000 });
  expect(await waiting()).toEqual([onlyOne, first]);
  await clock.advance(MINUTE_MS);
  // Counting both items again takes over everything that the two earlier counts found, so only
  // this one is left to approve. Otherwise the same jar could be written off up to three times.
  const again = count({ [caviar]: 3000, [truffles]: 1000 });
  expect(await waiting()).toEqual([again]);
  await clock.run(bridge.provCountApprove(mcId, again));
  // Approving the last count must not bring the earlier ones back.
  expect(await waiting()).toEqual([]);
});

test('an item that was imported with a minimum alone gets its maximum', async () => {
  const { bridge, mcId, aboard, sync } = await startProvisioning('captain');
  // The import left the maximum null. The form must be able to fill it in without treating null as
  // a conflict.
  const oil = aboard('captain').add('prov.item', { name: 'Oil', par: { min_milli: 1000, max_milli: null } }).qzid;
  await sync();
  const parOf = async () => (await bridge.provItems(mcId)).items.find(({ item }) => item === oil)?.par;
  // Fails the test at once when the item isn't listed, so the values below are known to exist.
  const { min_milli, max_milli } = (await parOf()) ?? expect.unreachable();
  // What the form showed when it was opened. It goes along with the save, so that a change can be
  // told from a value that was merely left standing.
  const opened = { par_min_milli: min_milli, par_max_milli: max_milli };
  await bridge.provItemSave(mcId, oil, { par_min_milli: 1000, par_max_milli: 7000, opened });
  expect(await parOf()).toEqual({ min_milli: 1000, max_milli: 7000 });
  // The save must also have been accepted: no entry of this Mac may have been lost on the way.
  expect((await bridge.syncLogStatus()).lostEntries).toEqual([]);
});

// A deckhand gets null and an empty list here, not an error, though the count did reach the Mac
// with the sync.
test('the crew who have no part in provisioning are not told what lies on board', async () => {
  const { bridge, mcId, clock, flour, place, aboard, sync } = await startProvisioning('deckhand');
  const count = aboard('captain').count(place, [{ item: flour, counted_milli: 4000 }], 'opening');
  await sync();
  expect(await clock.run(bridge.provCount(mcId, count))).toBeNull();
  expect(await bridge.provPlaces(mcId)).toMatchObject({ places: [] });
});

test('what lies on board can still be looked up once the sign-in has expired', async () => {
  const { bridge, mcId, place } = await startProvisioning('chef');
  // Only the session is marked as expired. Reading what is stored must not depend on it.
  updateSession({ state: 'expired' });
  expect(await bridge.provPlaces(mcId)).toMatchObject({ places: [{ location: place }] });
});

test('a catalogue that was checked and imported reaches a second device', async () => {
  const yacht = await startProvisioning('captain');
  const { bridge, mcId, clock } = yacht;
  // A list as a French spreadsheet saves it: semicolons between fields, a decimal comma, and a
  // quoted name that holds a semicolon itself.
  const rows = [
    'Nom;Catégorie;Prix;Rayon',
    '"Rosé; magnum";Wine;"45,50";Cave',
    'Brie;Fromage;9;Frigo',
    'Salt;dry;cheap;',
  ];
  // Latin-1 bytes with Windows line ends, so the accents survive only if the encoding is
  // recognised.
  const token = await pick(yacht, 'list.csv', Buffer.from(rows.join('\r\n'), 'latin1'));
  const run = (more: object) => clock.run(bridge.provImportRun(mcId, { kind: 'catalogue', token, ...more }));

  const { answer } = succeeded(await run({ mapping: { location: 'Rayon' } }));
  const found = { not_recognised: [{ value: 'Fromage', lines: 1 }], problems: ['Line 4: “cheap” is not a number'] };
  expect(answer).toMatchObject({ dry: true, lines: 3, ...found });
  // Still just the flour: the check has written nothing.
  expect(yacht.aboard('captain').all('prov.item')).toHaveLength(1);
  // The real run repeats the import_uid of the check and supplies the category that was missing.
  const real = { dry_run: false, import_uid: answer.import_uid, categories: { Fromage: 'dairy' } };
  // An unknown token is refused, and so is another file under the same import_uid, as that file
  // isn't the one that was checked.
  expect(await run({ ...real, token: 'unknown' })).toMatchObject({ code: 2882, error: 'Choose the file again' });
  expect(await run({ ...real, token: await pick(yacht, 'other.csv', 'Name\nRum') })).toMatchObject({ code: 2883 });
  // Two lines go in. The salt is left out because of its price.
  expect(await run(real)).toMatchObject({ answer: { applied: true, lines: 2, left_out: 1, mapped: real.categories } });

  const again = succeeded(await run({})).answer.import_uid;
  // The request gets no answer, so the Mac can't know whether the import happened. The message has
  // to say so and not claim a failure.
  yacht.sandbox.dropNext('POST /imports');
  const lost = { ok: false, error: expect.stringContaining('may have been imported') };
  expect(await run({ dry_run: false, import_uid: again })).toMatchObject(lost);

  // The second device must have the imported items too: "45,50" has become 4550, and "Fromage" has
  // become dairy.
  const chef = await yacht.secondDevice('chef');
  expect((await chef.bridge.provItems(chef.mcId)).items).toMatchObject([
    { name: 'Flour' },
    { name: 'Rosé; magnum', cat: 'wine', last_price: { minor: 4550 }, location: { name: 'Cave' } },
    { name: 'Brie', cat: 'dairy' },
  ]);
  // The chef may not import a budget, and the refusal names the ability that is lacking.
  const refused = await chef.bridge.provImportRun(chef.mcId, { kind: 'budget', token });
  expect(refused).toMatchObject({ code: 2095, error: 'Importing budget needs budget.edit on this yacht' });
});

test('opening stock comes from a workbook, and suppliers and a draft’s lines from lists', async () => {
  const yacht = await startProvisioning('captain');
  const { bridge, mcId, clock, sandbox } = yacht;
  // Brings in a file in the two steps of a real import: a check that yields the import_uid, then
  // the run that applies it. The sync lets this Mac see the result.
  async function bringIn(kind: string, name: string, content: string | Uint8Array) {
    const input = { kind, token: await pick(yacht, name, content) };
    const { import_uid } = succeeded(await clock.run(bridge.provImportRun(mcId, input))).answer;
    succeeded(await clock.run(bridge.provImportRun(mcId, { ...input, import_uid, dry_run: false })));
    await yacht.sync();
  }
  // One byte over the limit of 10 MB. The file is turned down when it is picked, before any import
  // starts.
  const large = new Uint8Array(10 * 1024 * 1024 + 1);
  await expect(pick(yacht, 'large.xlsx', large)).rejects.toThrow('That file is larger than 10 MB');
  const { default: excel } = await import('exceljs');
  const workbook = new excel.Workbook();
  workbook.addWorksheet('Stock').addRows([
    ['Item', 'Place', 'Quantity'],
    ['flour', 'Dry store', 12.5],
  ]);
  // "flour" in the sheet finds the item "Flour", and 12.5 becomes 12,500 thousandths.
  await bringIn('stock', 'stock.xlsx', new Uint8Array(await workbook.xlsx.writeBuffer()));
  expect((await bridge.provItems(mcId)).items).toMatchObject([{ on_hand_milli: 12_500, counted: true }]);

  // "Parts house" becomes the type parts_house, and the quoted field splits into two ports.
  await bringIn('suppliers', 'suppliers.csv', 'Name,Kind,Ports\nGozo Market Ltd,Parts house,"Mgarr, Valletta"');
  const listed = { types: ['parts_house'], ports: ['Mgarr', 'Valletta'], terms: 'on_account' };
  expect((await clock.run(bridge.provSuppliers(mcId))).suppliers).toMatchObject([listed]);

  // The plan makes 2027 the year that the budget lines go into.
  logPlan(sandbox, {}, { fiscal_year: 2027 });
  await bringIn('budget', 'budget.csv', 'Line,Category,Amount,Jan,Feb\nToys,O07,1200,,\nWine,O04,,100,50');
  // Toys has a yearly amount: 1200 gives 120,000. Wine has only months, so its year is their sum:
  // 100 + 50 gives 15,000.
  expect(sandbox.network.budget.year(AURELIA, 2027).lines.map(({ body }) => body)).toMatchObject([
    { name: 'Toys', head: 'O07', annual_minor: 120_000 },
    { name: 'Wine', annual_minor: 15_000, monthly_minor: expect.arrayContaining([10_000, 5000]) },
  ]);
});

// The more frequent separator wins, so two semicolons beat a comma; with one tab and one comma,
// the comma wins. Blank lines aren't counted. A byte order mark is dropped, doubled quotes become
// one, and a lone carriage return ends a line. Content that starts like a zip archive, as a
// workbook does, has no columns or lines.
test.for([
  ['a;b;c,d\n1\n\n \n2', ['a', 'b', 'c,d'], 2],
  ['a\tb,c', ['a\tb', 'c'], 0],
  ['\uFEFF"a ""b""", "c,d"\r1', ['a "b"', 'c,d'], 1],
  ['PK\u0003\u0004a,b', [], 0],
] as const)('the shape of %j', ([content, header, lines]) => {
  expect(csvShape(Buffer.from(content))).toEqual({ header, lines });
});

test('places, suppliers and par levels are checked, and keep what a change does not name', async () => {
  const { bridge, mcId, flour, supplier, aboard, sync } = await startProvisioning('captain');
  // The spaces around the name and the blind setting matter further down, when a later save names
  // neither.
  const { qzid } = succeeded(await bridge.provPlaceSave(mcId, null, { name: ' Cellar ', count: { blind: false } }));
  const { management, aurelia } = DEMO_COMPANIES;
  const par = (min: number | null, max: number | null) =>
    bridge.provItemSave(mcId, flour, { par_min_milli: min, par_max_milli: max });
  // The expected message is the key and the call its value. All the calls start as the object is
  // built, and the loop then awaits them one by one.
  const refusals = {
    'Not a place': bridge.provPlaceSave(mcId, 'qz:prov:abc', { name: 'Hold' }),
    'Choose a department': bridge.provPlaceSave(mcId, null, { name: 'Hold', dept: 'spa' }),
    'Choose a schedule': bridge.provPlaceSave(mcId, null, { name: 'Hold', count: { every: 'daily' } }),
    'Not a kind of supplier': bridge.provSupplierSave(mcId, null, { name: 'Rum', types: ['pirate'] }),
    'Lead days are whole days': bridge.provSupplierSave(mcId, null, { name: 'Rum', lead_days: 1.5 }),
    'That is this yacht’s own Tolvik UID': bridge.provSupplierSave(mcId, null, {
      name: 'Us',
      counterparty: aurelia.uid,
    }),
    'A supplier has a name': bridge.provAddSupplier(mcId, null, { name: ' ' }),
    'The minimum is above the maximum': par(2000, 1000),
    'You are not a member of this company on Tolvik Online': bridge.provPlaceSave(99, null, { name: 'Hold' }),
  };
  for (const [error, answer] of Object.entries(refusals)) expect(await answer).toMatchObject({ ok: false, error });

  // This names only the schedule. The blind setting from the first save must remain beside it.
  succeeded(await bridge.provPlaceSave(mcId, qzid, { name: 'Cellar', count: { every: 'weekly' } }));
  // Only a minimum is given. With a null maximum there is nothing for it to exceed.
  succeeded(await par(2500, null));
  // The uid is given in capitals, yet the list of counterparties below has it as the company
  // writes it.
  succeeded(
    await bridge.provSupplierSave(mcId, supplier, { name: 'Gozo', counterparty: management.uid.toUpperCase() }),
  );
  await sync();
  const books = aboard('captain');
  // A place that was saved without a type has become "other".
  expect(books.find('prov.location', qzid)?.body).toMatchObject({
    type: 'other',
    count: { every: 'weekly', blind: false },
  });
  expect(books.find('prov.item', flour)?.body.par).toEqual({ min_milli: 2500, max_milli: null });
  // The fields that the save left out have their defaults, such as terms on account.
  expect(books.find('prov.supplier', supplier)?.body).toMatchObject({
    terms: 'on_account',
    types: [],
    lead_days: null,
  });
  expect(await bridge.provCounterparties(mcId)).toEqual([
    { uid: management.uid, name: 'Gozo', vat: null, from: 'supplier' },
  ]);
});

test('an allergy that a colleague adds while a sheet is open is not erased by saving the sheet', async () => {
  const { bridge, mcId, clock, aboard, sync } = await startProvisioning('chef');
  const nuts = { allergen: 'peanuts', severity: 'severe', note: null };
  // The sheet as the chef opened it, with the milk allergy alone.
  const sheet = {
    period: TRIP,
    guest: 'Ann',
    diet: [],
    allergies: [{ allergen: 'milk', severity: 'mild', note: null }],
  };
  aboard('captain').put('rec.period', TRIP, { kind: 'charter', starts_on: '2026-07-10', ends_on: '2026-07-17' });
  const { qzid } = aboard('captain').add('prov.prefs', sheet);
  await sync();
  // The captain adds peanuts after the chef opened the sheet.
  aboard('captain').put('prov.prefs', qzid, { ...sheet, allergies: [...sheet.allergies, nuts] });
  await sync();
  // The last argument is the sheet as it was opened. The chef's list equals it, so the chef didn't
  // touch the allergies and the captain's peanuts stay. Without it, the save would look like a
  // removal of them.
  await clock.run(bridge.provPrefsSave(mcId, TRIP, qzid, { ...sheet, likes: 'burrata' }, sheet));
  const saved = { likes: 'burrata', allergies: [{ allergen: 'milk' }, nuts] };
  expect(await clock.run(bridge.provPrefs(mcId, TRIP))).toMatchObject({ sheets: [saved] });
});

test('a preference sheet shows at once, and the order built from it leaves out what is dangerous', async () => {
  const { bridge, mcId, clock, aboard, draft, detail, sync, setOnline } = await startProvisioning('chef');
  const captain = aboard('captain');
  captain.put('rec.period', TRIP, { kind: 'charter', starts_on: '2026-07-10', ends_on: '2026-07-17', guests: 8 });
  // Ann likes both items, but each holds one of her allergens: the almonds a severe one, the
  // burrata a mild one.
  captain.add('prov.item', { name: 'Almonds, salted', allergens: ['tree_nuts'] });
  captain.add('prov.item', { name: 'Burrata', allergens: ['milk'], last_price: { minor: 500 } });
  const earlier = aboard('crew').add('prov.prefs', { period: TRIP, guest: 'Ann' }).qzid;
  await sync();
  // Saves the same sheet with one severe allergen of choice, and always a mild one to milk.
  const save = (allergen: string) => {
    const allergies = [
      { allergen, severity: 'severe', note: null },
      { allergen: 'milk', severity: 'mild', note: null },
    ];
    return clock.run(
      bridge.provPrefsSave(mcId, TRIP, earlier, { guest: ' Ann ', likes: 'almonds, burrata', allergies }),
    );
  };
  // "nuts" isn't one of the known allergens, so nothing is saved. A misspelt allergen would match
  // no item and protect nobody.
  expect(await save('nuts')).toMatchObject({ code: 2901, error: 'Choose an allergen' });
  expect(await save('egg')).toEqual({ ok: true, qzid: earlier, queued: false });
  expect(await clock.run(bridge.provPrefs(mcId, TRIP))).toMatchObject({ sheets: [{ allergies: [{}, {}] }] });

  // Offline, the save is queued and the page shows it at once, with tree nuts in place of egg. The
  // stale_at tells since when the page may be behind.
  setOnline(false);
  expect(await save('tree_nuts')).toEqual({ ok: true, qzid: earlier, queued: true });
  const sheets = [{ prefs: earlier, guest: 'Ann', allergies: [{ allergen: 'tree_nuts' }, { allergen: 'milk' }] }];
  expect(await clock.run(bridge.provPrefs(mcId, TRIP))).toMatchObject({ sheets, stale_at: expect.any(String) });
  // A line typed by hand carries its own allergens, and the draft warns of Ann even while the
  // service is out of reach.
  const pesto = { text: 'Pesto', qty_milli: 1000, allergens: ['tree_nuts'] };
  const drafted = await detail(await draft(0, { for: { period: TRIP }, lines: [pesto] }));
  expect(drafted.answer.allergens).toMatchObject([{ guests: [{ guest: 'Ann', severity: 'severe' }] }]);
  setOnline(true);

  // Ann's likes become lines. The almonds are left out because that allergy is severe. The burrata
  // stays, as hers to milk is mild, but is marked as not for her.
  const { qzid, words } = succeeded(await clock.run(bridge.provFromPrefs(mcId, TRIP)));
  expect(words).toBe('1 line from 1 sheet · 1 left out for allergies');
  expect((await detail(qzid)).answer).toMatchObject({
    order: { made: { from: 'prefs' }, lines: [{ text: 'Burrata', not_for: ['Ann'] }], left_out: [{ guests: ['Ann'] }] },
    allergens: [{ n: 1, guests: [{ guest: 'Ann', severity: 'mild' }] }],
  });
});
