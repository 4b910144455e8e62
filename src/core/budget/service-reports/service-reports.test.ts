/*
 * Runs the bridge's budget calls against a sandbox of the network service and checks both what the
 * person is told and what the service then holds. Each test starts its own core with seeded data,
 * and its steps build on one another, so their order matters. Lost answers, being offline and an
 * ended sign-in are brought about on purpose, to show which steps count as repeats and which reads
 * still answer. Changes made on this computer reach the service's log only when `syncLogNow` has
 * run on the test clock.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import excel from 'exceljs';
import { strFromU8, unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { updateSession } from '#core/identity/session-store';
import { seedBills } from '#sandbox/demo/bills';
import { seedBudgets } from '#sandbox/demo/budget';
import { seedMaintenance } from '#sandbox/demo/maintenance';
import { DEMO_COMPANIES, type DemoPersonName } from '#sandbox/demo/people';
import { sumBy, unique } from '#shared/collections';
import { startWithBudget } from '#testing/fixtures/budget';
import { succeeded } from '#testing/fixtures/provisioning';
import { signIn, startSignedIn } from '#testing/sign-in';
import { allocsOf } from '../store';
import { writeAlloc } from '../store/writers';

const AURELIA = DEMO_COMPANIES.aurelia.uid;
const BOREAS = DEMO_COMPANIES.boreas.uid;
const YEAR = 2026;

/** Without the banks' lines: the year's money is its bills. */
function startYear(as: DemoPersonName = 'manager') {
  // The person's role decides what the sandbox allows: the lock test starts as the captain, and
  // the priced jobs as the engineer.
  return startSignedIn({
    as,
    async prepare(sandbox) {
      await seedBills(sandbox);
      seedBudgets(sandbox);
      seedMaintenance(sandbox);
    },
  });
}

test('the owner’s report waits for the notes, is sent once a day, and is kept for offline', async () => {
  const core = await startYear();
  const { bridge, mcId, clock, sandbox, host, userData } = core;
  const read = async () => succeeded(await bridge.p3Report(mcId, YEAR)).data;
  const { send, sections } = await read();
  // The rows' differences must add up to the year's, so no line may be missing from them or
  // counted twice.
  expect(sumBy(sections.over?.rows ?? [], (row) => row.delta_minor)).toBe(sections.year.delta_minor);
  // 2887 has only a spare sentence in the transport, so the service's own words win, and they are
  // the ones the report already gave.
  expect(await bridge.p3ReportSend(mcId, YEAR)).toMatchObject({ ok: false, code: 2887, error: send.words });

  // `budget2Report` is worked out on this computer, so the log has to be fetched and the state
  // settled before its totals can be compared.
  await clock.run(bridge.syncLogNow(null));
  await clock.run(bridge.budget2State(mcId));
  await clock.settle();
  // The report is on the basis "incurred" and the screen is not, yet both know what is committed and left.
  const { paid_minor, committed_minor, left_minor } = (await bridge.budget2Report(mcId, YEAR))?.totals ?? {};
  expect(sections.year).toMatchObject({ paid_minor, committed_minor, left_minor });
  for (const { line } of send.needs_note) succeeded(await bridge.budget2Note(mcId, YEAR, line, 'A mild winter'));
  // The notes are written here first. Until this run sends them, the service still finds lines
  // without one and refuses the report.
  await clock.run(bridge.syncLogNow(null));
  const { sent } = succeeded(await bridge.p3ReportSend(mcId, YEAR)).data;
  clock.jump(60_000);
  // A minute later it is still the same day, so the key is the same and the first sending is
  // answered again.
  expect(succeeded(await bridge.p3ReportSend(mcId, YEAR)).data.sent).toEqual(sent);

  const path = join(userData, 'report.pdf');
  // The answer has to be waiting before the call, because the dialog takes it as soon as it opens.
  host.answers.saveFile.push(path);
  expect(await bridge.p3ReportFile(mcId, YEAR, 'pdf')).toEqual({ ok: true, data: { path } });
  expect(readFileSync(path, 'latin1')).toMatch(/^%PDF/);
  // This read also leaves the answer that the offline read below must give back unchanged.
  const before = await read();
  sandbox.setOffline(true);
  expect(await bridge.p3Report(mcId, YEAR)).toMatchObject({ ok: true, offline: true, data: before });
  // Only reads are kept; a write that finds no connection is refused and not put off.
  expect(await bridge.p3ReportSend(mcId, YEAR)).toMatchObject({ ok: false, offline: true });

  // The same computer, where a colleague without the budget has signed in.
  sandbox.setOffline(false);
  await signIn(core, sandbox, 'crew');
  expect(await bridge.p3Report(mcId, YEAR)).toMatchObject({ ok: false, code: 2095 });
  sandbox.setOffline(true);
  // The key of a kept answer holds the person's uid, so the manager's report isn't found for the
  // crew member, and the refusal just received was never kept.
  expect(await bridge.p3Report(mcId, YEAR)).toMatchObject({ ok: false, offline: true });
});

test('locked, unlocked and locked again, a period ends locked, and refuses what is dated in it', async () => {
  const { bridge, mcId, clock, sandbox } = await startYear('captain');
  expect(await bridge.p3Lock(mcId, '2026-05-31')).toMatchObject({ ok: false, code: 2095 });
  const membership = sandbox.network.directory.membersOf(AURELIA).find(({ role }) => role === 'captain');
  // The role alone wasn't enough for the lock above; this ability, added on the service's side, is
  // what lets the next calls through.
  membership?.abilities.push('people.admin');

  // The first answer is lost, so the same step comes twice.
  sandbox.dropNext('POST /periods/lock');
  expect(await bridge.p3Lock(mcId, '2026-05-31', 'Audit')).toMatchObject({ ok: false, offline: true });
  for (const through of ['2026-05-31', null, '2026-05-31']) succeeded(await bridge.p3Lock(mcId, through, 'Audit'));
  // A repeat has the key of the step that was lost. Once one has succeeded, the same words are a new step.
  const keys = sandbox
    .requests('POST /periods/lock')
    .slice(1)
    .map(({ headers }) => headers['idempotency-key']);
  // With the refused first request cut off, four keys are left: the lost step, its repeat, the
  // unlocking and the second locking. The last has the same body as the first, so only its new
  // turn makes it the third different key.
  expect(keys[0]).toBe(keys[1]);
  expect(unique(keys)).toHaveLength(3);
  expect(await bridge.p3LockKnown(mcId, YEAR)).toMatchObject({ lock: { locked: true, through: '2026-05-31' } });

  const plan = succeeded(await bridge.p3Maint(mcId)).data;
  const job = plan.jobs.jobs.find(({ short }) => short === 'Life rafts')?.job ?? '';
  const done = { hours: null, actual_minor: 0, parts_used: [], notes: null, photos: [] };
  // The locked day itself belongs to the period: the 31st is refused and 1 June goes through. The
  // cash book below draws the same border.
  const answer = await bridge.p3MarkDone(mcId, job, { ...done, on: '2026-05-31' });
  expect(answer).toMatchObject({ code: 2885, error: expect.stringContaining('on or before Sun 31 May') });
  succeeded(await bridge.p3MarkDone(mcId, job, { ...done, on: '2026-06-01' }));

  const { cashBook, log } = sandbox.network;
  const { head } = cashBook.open(AURELIA, { currency: 'EUR', opening_minor: 10_000 });
  const spend = (date: string) => bridge.cashMoveAdd(mcId, head.id, { kind: 'expense', amountMinor: 500, date });
  expect(await spend('2026-05-31')).toMatchObject({ code: 2885, error: expect.stringContaining('Sun 31 May') });
  expect(await spend('2026-06-01')).toMatchObject({ ok: true });

  const payments = { 'qz:txn:may': '2026-05-31', 'qz:txn:june': '2026-06-01' };
  for (const [object, date] of Object.entries(payments))
    log.write(AURELIA, { type: 'txn', object, state: { data: { date } } });
  await clock.run(bridge.syncLogNow(null));
  // Counted before anything is placed, so that the slice below holds only what this sync adds.
  const before = log.states(AURELIA, 'rec.alloc').size;
  // Both placements are written straight into the local store, so it is the service's log that has
  // to refuse the one for May.
  for (const target of Object.keys(payments)) writeAlloc(mcId, target, { v: 1, target, parts: [] });
  await clock.run(bridge.syncLogNow(null));
  const placed = [...log.states(AURELIA, 'rec.alloc').values()].slice(before);
  expect(placed).toMatchObject([{ target: 'qz:txn:june' }]);
  // Whoever placed it sees what everybody sees, and lets it go or sends it again once the period is open.
  const placedHere = () => Object.keys(payments).filter((target) => target in allocsOf(mcId));
  // The refused placement no longer shows here either, although it can still be sent again.
  expect(placedHere()).toEqual(['qz:txn:june']);
  succeeded(await bridge.p3Lock(mcId, null, 'A late receipt'));
  // The period is open now, so the placement refused before is accepted when it is sent again.
  await clock.run(bridge.syncLogRetry('all'));
  expect(placedHere()).toEqual(['qz:txn:may', 'qz:txn:june']);

  updateSession({ state: 'expired' });
  // An ended sign-in is treated like a lost connection, so the last good read answers. It still
  // says locked, though the period has been unlocked since: `offline` tells the caller that this
  // may be out of date.
  expect(await bridge.p3LockKnown(mcId, YEAR)).toMatchObject({ lock: { locked: true }, offline: true });
});

test('December stays locked in January, before the new year has a budget', async () => {
  const { bridge, mcId, clock } = await startWithBudget({});
  // The jump is the distance from the present test time to noon on 2 January 2027, so it lands
  // there wherever the fixture starts.
  await clock.jump(Date.parse('2027-01-02T12:00:00Z') - clock.now());
  succeeded(await bridge.p3Lock(mcId, '2026-12-31'));
  // No year is given, so 2027 is tried first. It has no budget yet, and the lock is then read with
  // the budget of 2026.
  expect(await bridge.p3LockKnown(mcId)).toMatchObject({ lock: { through: '2026-12-31' } });
});

test('an export is a workbook of seven sheets and the receipts, and covers at most 13 months', async () => {
  const { bridge, mcId, sandbox } = await startYear();
  const { log, vault } = sandbox.network;
  const data = {
    id: 'T-77',
    date: '2026-04-02',
    direction: 'out',
    amount: 62.5,
    currency: 'EUR',
    partnerName: 'Kalkara',
  };
  log.write(AURELIA, { type: 'txn', object: 'qz:txn:77', state: { data } });
  const sha256 = vault.putFile(AURELIA, 'the receipt');
  // The link's `transfer_id` is the payment's `id`, which is how the receipt finds its payment.
  const receipt = { sha256, name: 'scan.png', links: [{ transfer_id: 'T-77' }] };
  log.write(AURELIA, { type: 'doc', object: `qz:doc:${sha256}`, state: receipt });

  const period = { from: '2026-01-01', to: '2026-06-15' };
  const { files } = succeeded(await bridge.p3Export(mcId, YEAR, period)).data;
  // Goes from the kind to the file's name in the answer, from the name to its document in the log,
  // and from that one's hash to the stored bytes. If a step finds nothing the array is empty, and
  // the workbook or the archive can't be opened.
  const bytesOf = (kind: string) => {
    const name = files.find((file) => file.kind === kind)?.name;
    const doc = log
      .states(AURELIA, 'doc')
      .values()
      .find((state) => state.name === name);
    return new Uint8Array(vault.of(AURELIA).blobs.get(String(doc?.sha256))?.bytes ?? []);
  };
  const workbook = new excel.Workbook();
  await workbook.xlsx.load(bytesOf('xlsx').buffer);
  expect(workbook.worksheets).toHaveLength(7);
  expect(workbook.getWorksheet('Transactions')?.getColumn('D').values).toContain('Kalkara');
  const receipts = unzipSync(bytesOf('zip'));
  // In the archive the receipt is named after its payment, T-77, and keeps only the ending of
  // scan.png.
  expect(strFromU8(receipts['T-77.png'] ?? new Uint8Array())).toBe('the receipt');

  // January 2025 through February 2026 is 14 months, one too many. The days are in order, so
  // `exportRun` lets them through and the refusal is the service's.
  const refused = await bridge.p3Export(mcId, YEAR, { from: '2025-01-01', to: '2026-02-28' });
  expect(refused).toMatchObject({
    code: 2914,
    error: 'One file covers at most 13 months — export the period in parts',
  });
});

test('priced jobs lead from the plan to the forecast, and a department reads only its own lines', async () => {
  const { bridge, mcId } = await startYear('engineer');
  const { bridge: way, line, plan } = succeeded(await bridge.p3Priced(mcId, YEAR)).data;
  const { overruns_minor, underruns_minor, added_minor, deferred_minor, forecast_minor } = way;
  expect(way).toMatchObject({ overruns_minor: 315_000, added_minor: 74_000, deferred_minor: 3_800_000 });
  // The way from plan to forecast: overruns and added jobs raise it, underruns and deferred jobs
  // lower it. Here 315,000 + 74,000 - 3,800,000 takes 3,411,000 off the budget, before the
  // underruns are taken off as well.
  const end = (line?.budget_minor ?? 0) + overruns_minor - underruns_minor + added_minor - deferred_minor;
  expect(forecast_minor).toBe(end);
  expect(plan).toMatchObject({ dept: 'engineering', heads: ['P09', 'P10', 'O08'] });
  // P01 has the shape of a line, so it is sent, but it isn't among the department's three heads.
  expect(await bridge.p3Priced(mcId, YEAR, 'P01')).toMatchObject({ ok: false, code: 2179 });
});

test('a price set changes a draft by what its preview showed, and never a plan that has been proposed', async () => {
  const { bridge, sandbox } = await startYear();
  // Reads the plan of the following year directly from the sandbox, so the checks don't rest on
  // what the calls answer.
  const total = (uid: string) =>
    sumBy(sandbox.network.budget.year(uid, YEAR + 1).lines, ({ body }) => body.annual_minor);
  const before = { boreas: total(BOREAS), aurelia: total(AURELIA) };
  const prices = { name: 'Spring', fiscal_year: YEAR + 1, currency: 'EUR', values: { fuel_l_minor: 170 } };
  const { set } = succeeded(await bridge.p3SetSave(prices)).data.set;

  // Three go in and two come back: the upper-case uid is put in lower case, and "other" is dropped
  // before the request.
  const { companies } = succeeded(await bridge.p3SetPreview(set, [BOREAS, AURELIA.toUpperCase(), 'other'])).data;
  expect(companies).toMatchObject([
    { uid: BOREAS, status: 'ok' },
    { uid: AURELIA, status: 'refused' },
  ]);
  // A preview only works out the difference; the draft itself must be as it was.
  expect(total(BOREAS)).toBe(before.boreas);
  const applied = succeeded(await bridge.p3SetApply(set, [BOREAS, AURELIA])).data;
  expect(applied.companies).toMatchObject([{ status: 'ok', lines: 1 }, { status: 'refused' }]);
  // The draft has moved by exactly the previewed difference, while the proposed plan below hasn't
  // moved at all.
  expect(total(BOREAS)).toBe(before.boreas + (companies[0]?.delta_minor ?? 0));
  expect(total(AURELIA)).toBe(before.aurelia);

  const again = succeeded(await bridge.p3SetApply(set, [BOREAS])).data;
  // The first apply succeeded, so this one has a new key and isn't a mere repeat. The service
  // itself says that this version is already in the draft.
  expect(again.companies).toMatchObject([{ existing: true }]);
  const { assumptions, fleet } = succeeded(await bridge.p3Fleet()).data;
  expect(assumptions?.sets).toMatchObject([{ name: 'Spring', applied: [{ name: 'Boreas Marine Ltd' }] }]);
  expect(fleet.rows).toMatchObject([{ budget_on: true }, { budget_on: false }]);

  // The set's next version is another action, though nobody heard how the last one was applied.
  sandbox.dropNext(/fleet.*apply/);
  // The answer is lost, so the turn of this apply stays in use.
  expect(await bridge.p3SetApply(set, [BOREAS])).toMatchObject({ ok: false });
  succeeded(await bridge.p3SetSave({ ...prices, set, values: { fuel_l_minor: 340 } }));
  // Set and companies are those of the lost apply. Saving has ended its turn, so the key is new
  // and the price of 340 gets into the draft.
  const dearer = succeeded(await bridge.p3SetApply(set, [BOREAS])).data;
  expect(dearer.companies).toMatchObject([{ status: 'ok', lines: 1 }]);
});
