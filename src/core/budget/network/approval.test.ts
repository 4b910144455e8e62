/** A plan's steps, played against the service. */
import { expect, test } from 'vitest';
import { queueEntry } from '#core/sharing/outbox';
import { DEMO_PEOPLE, type DemoPersonName } from '#sandbox/demo/people';
import { linesFingerprint } from '#shared/budget/plan/versions';
import { now } from '#shared/clock';
import { HOUR_MS } from '#shared/days';
import { setUpPaymentKey } from '#testing/addon';
import { startDevice } from '#testing/device';
import { logForAurelia, startWithBudget } from '#testing/fixtures/budget';
import { signIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { lineOf, planOf } from '../store';

/**
 * Together 10,000,000 cents. The totals and limits expected below are worked out from these three
 * figures, so a change here moves them all.
 */
const LINES = {
  P09: { annual_minor: 6_000_000 },
  O07: { annual_minor: 2_000_000 },
  O10: { annual_minor: 2_000_000 },
};

async function start() {
  const core = await startWithBudget(LINES);
  const { budget } = core.sandbox.network;
  // Acts as that person on the service itself, past this device. The device learns of it only at
  // its next sync, and the service knows only what the device has sent.
  const as = (who: DemoPersonName) => budget.as(AURELIA, 2026, DEMO_PEOPLE[who].uid);
  return Object.assign(core, { budget, as, phone: budget.ownersPhone(AURELIA, 2026) });
}

/**
 * The approval happens on the service, so without the sync the device would still hold a draft.
 */
async function startApproved() {
  const core = await start();
  core.as('captain').propose();
  core.phone.approve();
  await core.sync();
  return core;
}

test('proposed, sent back, proposed again and approved, the plan is version 1 on both devices', async () => {
  const core = await start();
  const { bridge, mcId, ids, sync } = core;
  const owner = await startDevice(core);
  const { mcId: hers } = await signIn(owner, core.sandbox, 'owner');
  await owner.bridge.budget2State(hers);
  // Pulls first, then takes the fingerprint of the lines that the owner's device would show at
  // that moment.
  async function seenByOwner(): Promise<string> {
    await owner.bridge.syncLogNow(null);
    return linesFingerprint((await owner.bridge.budget2Plan(hers, 2026))?.lines ?? []);
  }

  expect(await bridge.budget2Propose(mcId, 2026, 'First')).toMatchObject({ status: 'proposed', version: 1 });
  // A plan that already waits for the owner can't be proposed a second time.
  expect(await bridge.budget2Propose(mcId, 2026)).toMatchObject({ code: 2871 });
  // Kept from the first proposal, to approve with it after the lines have changed.
  const stale = await seenByOwner();
  const home = await owner.bridge.roleHomeFacts('owner', { mcIds: [hers] });
  expect(home.companies).toMatchObject([{ budgetWaits: 1 }]);
  // A comment of blanks is no comment: the owner has to say what should change.
  expect(await owner.bridge.budget2Changes(hers, 2026, ' ')).toMatchObject({ code: 2873 });
  expect(await owner.bridge.budget2Changes(hers, 2026, 'Fewer toys', ids.O07)).toMatchObject({ status: 'draft' });
  await sync();
  // Brings the total to 6,000,000 + 1,800,000 + 2,000,000 = 9,800,000, which the approved version
  // must show.
  await bridge.b0250SetYear(mcId, 2026, ids.O07, 1_800_000);
  await core.clock.run(bridge.budget2Propose(mcId, 2026, 'Second'));
  // The service now holds other lines than the owner saw, so the old fingerprint is refused. The
  // version is still 1: being sent back doesn't use up a number.
  expect(await owner.bridge.budget2Approve(hers, 2026, 1, stale)).toMatchObject({ code: 2877 });
  const fingerprint = await seenByOwner();
  expect(await owner.bridge.budget2Approve(hers, 2026, 1, fingerprint)).toMatchObject({ status: 'approved' });

  await Promise.all([sync(), seenByOwner()]);
  for (const detail of [await bridge.budget2Plan(mcId, 2026), await owner.bridge.budget2Plan(hers, 2026)]) {
    expect(detail).toMatchObject({
      plan: { body: { status: 'approved', approved_version: 1, proposed_first: { note: 'First' } } },
      versions: [{ body: { version: 1, kind: 'approved', total_minor: 9_800_000 } }],
    });
  }
  // Both proposals are kept, each with the fingerprint of its own lines, and the second also with
  // the comment that led to it.
  expect(await bridge.b0250Facts(mcId, 2026)).toMatchObject({
    facts: {
      proposals: [
        { n: 1, lines_sha: stale, after_changes_asked: null },
        { n: 2, lines_sha: fingerprint, total_minor: 9_800_000, after_changes_asked: { note: 'Fewer toys' } },
      ],
      version_stamps: { 1: { by_label: 'Helena Voss', device_app: { class: 'mac' } } },
    },
  });
  // The first try is lost and the person sends the same words again. The thread must then hold
  // 'Done' once, after the owner's comment, which was put on this line when the plan was sent
  // back.
  core.sandbox.dropNext('/comments');
  expect(await bridge.budget2Comment(mcId, 2026, ids.O07, 'Done')).toMatchObject({ offline: true });
  await bridge.budget2Comment(mcId, 2026, ids.O07, 'Done');
  expect(await bridge.b0250Thread(mcId, 2026, ids.O07)).toMatchObject({
    thread: { comments: [{ text: 'Fewer toys', role: 'owner' }, { text: 'Done' }] },
  });
  expect(await bridge.b0250SetYear(mcId, 2026, ids.O07, 1)).toMatchObject({ code: 2872 });
});

// 500,000 is exactly 5 per cent of 10,000,000 and still applies without the owner. One cent more
// has to be proposed.
test.for([
  [500_000, { status: 'approved', applied: true }, ['approved', 'told']],
  [500_001, { status: 'proposed', applied: false }, ['approved']],
] as const)('a revision of %i more on 10,000,000', async ([more, answer, kinds]) => {
  const { bridge, mcId, ids, sync, clock } = await startApproved();
  // A trip saved after the approval. It is told as a change of the calendar, and the revision
  // below must point back to it.
  const trip = await bridge.b0250SavePeriod(mcId, null, {
    kind: 'charter',
    starts_on: '2026-07-04',
    ends_on: '2026-07-11',
  });
  await sync();
  expect(await bridge.b0250Facts(mcId, 2026)).toMatchObject({
    facts: { calendar_changed: { words: expect.stringContaining('1 charter added in July') } },
  });
  expect(await bridge.budget2Revise(mcId, 2026, '')).toMatchObject({ code: 2873 });
  const seasons = [{ key: 'summer', label: 'Summer', from: '05-01', to: '09-30' }];
  // Saved on the approved plan just before the revision is opened: the revision must not lose
  // them.
  await bridge.b0250Seasons(mcId, 2026, seasons);
  await clock.run(bridge.budget2Revise(mcId, 2026, 'A new engine mount'));
  await sync();
  expect(planOf(mcId, 2026)?.body.seasons).toEqual(seasons);
  expect(planOf(mcId, 2026)?.body.revision).toMatchObject({ opened_from: trip.ok && trip.qzid });
  await bridge.b0250SetYear(mcId, 2026, ids.P09, 6_000_000 + more);
  expect(await clock.run(bridge.budget2Propose(mcId, 2026))).toMatchObject({ ...answer, version: 2 });
  await sync();
  // The applied revision becomes a version of the kind 'told'. The one that waits for the owner
  // adds no version yet.
  expect((await bridge.budget2Plan(mcId, 2026))?.versions.map(({ body }) => body.kind)).toEqual(kinds);
  const told = await bridge.b0250Facts(mcId, 2026);
  // Only the owner's approval is stamped, so version 2 has no stamp even where it was applied.
  expect(told.ok && Object.keys(told.facts.version_stamps ?? {})).toEqual(['1']);
  expect(told.ok && told.facts.version_changes?.[2]?.delta_minor).toBe(answer.applied ? more : undefined);
});

test('a line that a revision takes out keeps its name in what changed', async () => {
  const { bridge, mcId, sync, as, phone } = await start();
  const toys = await bridge.b0250AddLine(mcId, 2026, { name: 'Jet skis', bucket: 'planned', annual_minor: 100_000 });
  // The captain proposes on the service, which must have the new line first.
  await sync();
  as('captain').propose();
  phone.approve();
  as('captain').revise('Fewer toys');
  await sync();
  // Null takes the line out. After that the plan's own lines no longer hold its name, yet the
  // report has to give it, with the whole 100,000 as the change.
  await bridge.budget2SaveLine(mcId, 2026, toys.ok ? toys.qzid : '', null);
  expect((await bridge.budget2Report(mcId, 2026))?.changes?.lines).toMatchObject([
    { name: 'Jet skis', delta_minor: -100_000, reason: { from: 'removed' } },
  ]);
});

test('a move pressed again is made once, keeps the past months, and lets a note be saved after it', async () => {
  const { bridge, mcId, ids, sync, sandbox, clock } = await startApproved();
  const before = lineOf(mcId, ids.P09)?.body.monthly_minor ?? [];
  const move = { from: ids.P09, to: ids.O07, amount_minor: 70_000, reason: 'A new tender cover' };
  // One press sends the move twice when the first try gets no answer, so both tries have to be
  // lost for the press to end offline.
  for (let lost = 0; lost < 2; lost += 1) sandbox.dropNext('/moves');
  expect(await bridge.budget2Move(mcId, 2026, move)).toMatchObject({ ok: false, offline: true });
  // Far longer than the half minute for which a key is normally kept. While nobody knows what
  // became of the move its key doesn't run out, so the next press is still the same move.
  await clock.jump(HOUR_MS);
  const first = await bridge.budget2Move(mcId, 2026, move);
  expect(first).toMatchObject({ state: 'applied' });
  // Within half a minute of an answer the same press repeats the key, and so gets the same answer
  // and no second move.
  expect(await bridge.budget2Move(mcId, 2026, move)).toEqual(first);
  // Another amount makes it another move. P09 has 5,930,000 left for the year, so 6,000,000 is
  // more than it can give.
  expect(await bridge.budget2Move(mcId, 2026, { ...move, amount_minor: 6_000_000 })).toMatchObject({ code: 2884 });
  await sync();
  // The five months that are past stay as they were. The 70,000 comes out of the other seven,
  // 10,000 from each.
  expect(lineOf(mcId, ids.P09)?.body.monthly_minor).toEqual(
    before.map((month, index) => month - (index < 5 ? 0 : 10_000)),
  );
  // Made once. A second move would have brought it to 2,140,000.
  expect(lineOf(mcId, ids.O07)?.body.annual_minor).toBe(2_070_000);
  expect(await bridge.budget2Note(mcId, 2026, ids.P09, 'Less work than feared')).toMatchObject({ ok: true });
  expect(await sync()).toMatchObject({ pending: 0, refused: 0 });
});

test('a colleague’s edit that was never sent does not keep the next person from moving money', async () => {
  const core = await startApproved();
  const { bridge, mcId, ids, clock, sandbox } = core;
  sandbox.setOffline(true);
  // Stays unsent on this device when its author signs out. A move waits for the edits of the
  // person who makes it, and if this one counted among them the operator's move would end as
  // offline.
  await bridge.b0250SavePeriod(mcId, null, { kind: 'owner_trip', starts_on: '2026-09-06', ends_on: '2026-09-12' });
  await clock.run(bridge.sessionSignOut());
  sandbox.setOffline(false);
  await signIn(core, sandbox, 'operator');
  const move = { from: ids.O07, to: ids.O10, amount_minor: 50_000, reason: 'Taxis' };
  // 'asked' means that the service got the move. The operator's 50,000 waits for a decision,
  // though the captain may move as much at once.
  expect(await clock.run(bridge.budget2Move(mcId, 2026, move))).toMatchObject({ state: 'asked' });
});

test('the captain moves a little at once; more waits for someone else, who decides with a payment key', async () => {
  const core = await startApproved();
  const { bridge, mcId, ids, sync, as, clock } = core;
  const ask = (amount_minor: number) =>
    as('captain').move({ from: ids.O07, to: ids.O10, amount_minor, reason: 'Taxis' });
  expect(ask(50_000)).toMatchObject({ state: 'applied', captain_limit_minor: 100_000 });
  const { move, ...waiting } = ask(150_000);
  expect(waiting).toMatchObject({ state: 'asked', rule: 'manager' });
  // Neither the captain, who asked for it, nor the operator may decide on this move.
  for (const who of ['captain', 'operator'] as const) expect(() => as(who).decideMove(move, 'apply')).toThrow();
  await sync();

  // Without a payment key the decision is refused and the move goes on waiting, so the same call
  // succeeds once the key is set up.
  expect(await bridge.budget2DecideMove(mcId, 2026, move, 'apply')).toMatchObject({ code: 2930 });
  await setUpPaymentKey(core);
  expect(await bridge.budget2DecideMove(mcId, 2026, move, 'apply')).toEqual({ ok: true, state: 'applied' });
  // A move is decided once: after it was applied it can't be declined.
  expect(await bridge.budget2DecideMove(mcId, 2026, move, 'decline')).toMatchObject({ code: 2871 });
  await sync();
  // 2,000,000 with the 50,000 made at once and the 150,000 that was decided on.
  expect(lineOf(mcId, ids.O10)?.body.annual_minor).toBe(2_200_000);

  // Asked while the budget is approved and still waiting when a revision opens, so that it can't
  // be applied for the time being.
  const late = ask(150_000).move;
  await bridge.budget2Revise(mcId, 2026, 'A refit');
  await sync();
  const apply = () => clock.run(bridge.budget2DecideMove(mcId, 2026, late, 'apply'));
  expect(await apply()).toMatchObject({ error: expect.stringContaining('once the budget of 2026 is approved') });
  // The plan is still in revision, but the year's end is looked at first, so the reason given
  // changes to that.
  await clock.jump(Date.parse('2027-01-05') - now());
  await bridge.companiesRefresh();
  expect(await apply()).toMatchObject({ error: expect.stringContaining('2026 is over') });
});

test('the log refuses a device that takes a step, changes approved money or brings the first format back', async () => {
  const { mcId, ids, sync, budget } = await startApproved();
  const held = budget.year(AURELIA, 2026);
  const { qzid: plan, body } = held.plan;
  const line = lineOf(mcId, ids.P09)?.body;
  // A step taken by the device, the plan in its first format, another amount on an approved line,
  // and a line deleted.
  for (const [type, object, state] of [
    ['rec.budget', plan, { ...body, status: 'draft' }],
    ['rec.budget', plan, { fiscal_year: 2026, plan: { lines: [] } }],
    ['rec.budget_line', ids.P09, { ...line, annual_minor: 1 }],
    ['rec.budget_line', ids.O07, null],
  ] as const) {
    // Put straight into the outbox, past the checks of the bridge, so that it is the service that
    // has to refuse.
    queueEntry({ mcId, type, object, state, rev: 50 });
    await sync();
  }
  expect(await sync()).toMatchObject({ pending: 0, refused: 4 });
  expect(budget.year(AURELIA, 2026)).toEqual(held);
});

test('edits made offline give way when the plan was approved meanwhile, and come back when sent again', async () => {
  const { bridge, mcId, ids, sync, sandbox, budget, as, phone } = await start();
  const lines = async () => (await bridge.budget2Plan(mcId, 2026))?.lines ?? [];
  // Sent before the connection goes, so this is the figure that gets approved and that stands
  // against the 7,000,000 typed later.
  await bridge.b0250SetYear(mcId, 2026, ids.P09, 5_000_000);
  await sync();
  sandbox.setOffline(true);
  await bridge.b0250SetYear(mcId, 2026, ids.P09, 7_000_000);
  await bridge.budget2SaveLine(mcId, 2026, ids.O07, null);
  await bridge.b0250AddLine(mcId, 2026, { name: 'Toys', bucket: 'planned', annual_minor: 100_000 });
  // The service goes on while the device is offline: the plan is approved without the three edits
  // that wait here.
  as('captain').propose();
  phone.approve();
  sandbox.setOffline(false);
  expect(await sync()).toMatchObject({
    pending: 0,
    refused: 3,
    refusedEntries: [
      { name: 'Toys', wasDeletion: false },
      { name: lineOf(mcId, ids.O07)?.body.name, wasDeletion: true },
      { typed: expect.arrayContaining([{ path: ['annual_minor'], yours: 7_000_000, stands: 5_000_000 }]) },
    ],
  });
  // Once they are refused, the device must show the approved lines again and not its own edits.
  expect(linesFingerprint(await lines())).toBe(linesFingerprint(budget.year(AURELIA, 2026).lines));

  as('captain').revise('The edits after all');
  await sync();
  // In a revision the lines may change again, so the same three edits now go through: P09 at
  // 7,000,000, O07 gone, O10 untouched and the toys added.
  await bridge.syncLogRetry('all');
  expect(await sync()).toMatchObject({ pending: 0, refused: 0 });
  expect((await lines()).map(({ body }) => body.annual_minor)).toEqual([7_000_000, 2_000_000, 100_000]);
});

test('a planned use typed while the owner was asked stays out of the approved budget, and is told', async () => {
  // A line worked out from its use: 100 days at 3,000 make 300,000. With 200 days it would be
  // 600,000.
  const driver = { components: [{ key: 'crew_days', qty: 100, rate_minor: 3000 }] };
  const { bridge, mcId, ids, sync, sandbox } = await startWithBudget(
    { P03: { method: 'driver', driver } },
    { use: { crew_days: 100 } },
  );
  sandbox.network.budget.as(AURELIA, 2026, DEMO_PEOPLE.captain.uid).propose();
  // Accepted here because the device hasn't yet heard of the proposal made on the service.
  expect(await bridge.budget2SaveUse(mcId, 2026, { crew_days: 200 }, { crew_days: 100 })).toEqual({ ok: true });
  sandbox.network.budget.ownersPhone(AURELIA, 2026).approve();
  const told = await sync();
  // The edit gives way in two places: the line's amount is refused, and the plan's days are listed
  // as lost. Each tells what was typed and what stands.
  expect(told).toMatchObject({
    refusedEntries: [{ typed: expect.arrayContaining([{ path: ['annual_minor'], yours: 600_000, stands: 300_000 }]) }],
    lostEntries: [{ type: 'rec.budget', fields: [{ path: ['use', 'crew_days'], yours: 200, stands: 100 }] }],
  });
  expect(planOf(mcId, 2026)?.body).toMatchObject({ status: 'approved', use: { crew_days: 100 } });
  expect(lineOf(mcId, ids.P03)?.body.annual_minor).toBe(300_000);

  const sendAgain = () => bridge.syncLostAgain(told.lostEntries[0]?.id ?? 0);
  // The days can't be sent again while the budget is approved. The entry is kept, and the same
  // call works once a revision is open.
  await expect(sendAgain()).rejects.toThrow('in a revision of the budget');
  await bridge.budget2Revise(mcId, 2026, 'More crew');
  await sync();
  expect(await sendAgain()).toMatchObject({ lostEntries: [] });
  // The days that came back change the line's amount, and this press is refused with the code that
  // also answers an approval of lines changed since they were seen.
  expect(await bridge.budget2Propose(mcId, 2026)).toMatchObject({ code: 2877 });
  expect(lineOf(mcId, ids.P03)?.body.annual_minor).toBe(600_000);
});

test('a line’s figure that gave way isn’t sent again into an approved budget', async () => {
  const { bridge, mcId, ids, sync, sandbox } = await startWithBudget({ P03: { annual_minor: 300_000 } });
  const line = lineOf(mcId, ids.P03)?.body;
  // A colleague's figure that reaches the service first. The device doesn't know of it when it
  // saves 500,000, so its own figure gives way at the sync.
  logForAurelia(sandbox, 'rec.budget_line', ids.P03, { ...line, annual_minor: 400_000 });
  expect(await bridge.budget2SaveLine(mcId, 2026, ids.P03, { annual_minor: 500_000 })).toMatchObject({ ok: true });
  const [lost] = (await sync()).lostEntries;
  expect(lineOf(mcId, ids.P03)?.body.annual_minor).toBe(400_000);
  sandbox.network.budget.as(AURELIA, 2026, DEMO_PEOPLE.captain.uid).propose();
  sandbox.network.budget.ownersPhone(AURELIA, 2026).approve();
  await sync();
  // Offline, so the refusal has to come from the device itself and not from the service.
  sandbox.setOffline(true);
  await expect(bridge.syncLostAgain(lost?.id ?? 0)).rejects.toThrow('moves only by a move or a revision');
  expect(lineOf(mcId, ids.P03)?.body.annual_minor).toBe(400_000);
  // Being refused doesn't use the entry up: it can still be sent in a later revision.
  expect((await bridge.syncLogStatus()).lostEntries).toHaveLength(1);
});

test('a year that was only just started takes a copy of last year’s trips', async () => {
  const { bridge, mcId, clock } = await start();
  await bridge.b0250SavePeriod(mcId, null, { kind: 'owner_trip', starts_on: '2026-07-04', ends_on: '2026-07-11' });
  // No sync is called between starting the year and copying into it. The copy has to send the
  // waiting trip and the new year first, or the service would have nothing to copy.
  await bridge.budget2Seed(mcId, 2027, { from: 'market', profile: { loa_cm: 4500 } });
  expect(await clock.run(bridge.b0250CopyCalendar(mcId, 2027, 2026))).toEqual({ ok: true, copied: 1 });
});
