/*
 * Takes orders through their whole life on a demo yacht, from draft to paid bill, and checks what
 * each person sees and may do. `startProvisioning` signs one person in, and `bridge` is what that
 * person's screens call. `aboard` acts for a colleague on the service's side, so this Mac knows of
 * it only after `sync`. Calls that wait for the service run through `clock.run`, and `setOnline`
 * and the sandbox's failures decide whether it answers. Amounts are in cents and quantities in
 * thousandths, so 400_000 is €4,000 and 7000 is 7 kg.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { overLines } from '#core/budget/bill-check';
import { orderFingerprint } from '#core/provisioning/orders/approval';
import { requeueRefused } from '#core/sharing/outbox/refused';
import { sql } from '#core/store/db';
import { DEMO_PEOPLE, type DemoPersonName } from '#sandbox/demo/people';
import { fingerprintOf } from '#sandbox/network/bills/bills';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import { startProvisioning, succeeded } from '#testing/fixtures/provisioning';
import { temporaryFolder } from '#testing/folder';
import { readPdf } from '#testing/pdf';
import { AURELIA } from '#testing/sync-log';

type Yacht = Awaited<ReturnType<typeof startProvisioning>>;

/**
 * Many tests order 10 kg for 2000, which is 200 a kilo. Of that, 7 kg is worth 1400, and the
 * missing 3 kg is a credit of 600.
 */
const SEVEN_OF_TEN = [{ n: 1, outcome: 'short', received_milli: 7000 }];

/** Submitted by the engineer, who may approve €1,000 himself. */
async function engineersOrder({ aboard, sync, supplier }: Yacht, prices: number[]): Promise<string> {
  const engineer = aboard('engineer');
  // One piece of each part, so a line's estimate equals its price. Two prices of 150_000 and
  // 90_000 make an order of €2,400, more than the engineer may approve, and it waits for somebody
  // else.
  const lines = prices.map((minor, index) => {
    return { n: index + 1, text: `Part ${index + 1}`, qty_milli: 1000, price_minor: minor, est_minor: minor };
  });
  // There is no starting value, so at least one price must be given: `reduce` throws on an empty
  // list.
  const est_minor = prices.reduce((total, minor) => total + minor);
  const draft = { state: 'draft', dept: 'engineering', kind: 'parts', funding: 'owner', currency: 'EUR', supplier };
  const { qzid } = engineer.add('prov.order', { ...draft, lines, est_minor, made: engineer.stamp() });
  engineer.step(qzid, 'submit');
  await sync();
  return qzid;
}

/** Of €60,000, which is over the plan as well. */
async function largeOrder(yacht: Yacht, by: DemoPersonName): Promise<string> {
  const author = yacht.aboard(by);
  const draft = { ...yacht.draftOf(6_000_000), state: 'draft', currency: 'EUR', est_minor: 6_000_000 };
  // The record is added as it stands, without the bridge, so line numbers and estimates have to be
  // filled in here. Each line gets the whole amount, which adds up only while draftOf gives a
  // single line.
  const lines = draft.lines.map((line, index) => ({ ...line, n: index + 1, est_minor: 6_000_000 }));
  const { qzid } = author.add('prov.order', { ...draft, lines, made: author.stamp() });
  author.step(qzid, 'submit');
  await yacht.sync();
  return qzid;
}

async function flourOnHand({ bridge, mcId }: Yacht) {
  // Flour is the item these tests receive, and it is expected first in the list. Undefined means
  // that there is no item at all, which is not the same as none on hand.
  return (await bridge.provItems(mcId)).items[0]?.on_hand_milli;
}

test('the chef’s €4,000 is approved at once and numbered on another device; €6,000 waits for the captain', async () => {
  const { bridge, mcId, clock, order, detail, secondDevice, setOnline } = await startProvisioning('chef');
  // The two are awaited one after the other, so the small order takes number 0001 and the large
  // one 0002. The large one has its number although nobody has approved it yet.
  const [small, large] = [await order(400_000), await order(600_000)];
  expect((await detail(small)).answer.order).toMatchObject({ approvals: [{ rule: 'hod' }], send: { by: 'tolvik' } });
  const seen = (await detail(large)).answer.fingerprint;
  // Tried online and offline with the same answer. Being cut off must not let the chef queue an
  // approval that is the captain's to give.
  const approve = () => clock.run(bridge.provApprove(mcId, large, { seen }));
  expect(await approve()).toMatchObject({ code: 2875, error: 'Not approved: it needs the captain' });
  setOnline(false);
  expect(await approve()).toMatchObject({ ok: false, code: 2875 });
  setOnline(true);

  const captain = await secondDevice('captain');
  expect(await captain.bridge.provOrders(captain.mcId)).toMatchObject([
    { order: large, number: 'AUR-GAL-0002', state: 'submitted', waiting_for: 'captain' },
    { order: small, number: 'AUR-GAL-0001', state: 'sent' },
  ]);
  // One order to decide makes one on the badge. The small order was approved by the chef's own
  // rule, so it asks nothing of the captain.
  expect(await captain.bridge.provWaiting(captain.mcId)).toEqual({ decide: [large], send: [], change: [] });
  expect(JSON.stringify((await captain.bridge.badges(true)).rows)).toContain('"provisioning":1');
});

test('an order over plan is refused with its figure, and a reason or a move commits it', async () => {
  const { bridge, mcId, clock, lines, order, detail, sync, aboard, sandbox } = await startProvisioning('manager');
  async function approve(qzid: string, choice: object = {}) {
    const seen = (await detail(qzid)).answer.fingerprint;
    return clock.run(bridge.provApprove(mcId, qzid, { seen, ...choice }));
  }
  // The deck's line holds 100_000, so an order of 223_450 goes over it by 123_450, the €1,234.50
  // in the sentence below.
  const first = await order(223_450, { dept: 'deck' });
  const error = 'Over plan by €1,234.50: approve with a reason, or move money from another line';
  expect(await approve(first)).toEqual({ ok: false, code: 2873, error });
  expect((await clock.run(bridge.provHome(mcId))).today.to_approve).toMatchObject({ count: 1, over_plan: 1 });
  // One cent less than the overshoot still leaves the line over plan, so the answer is the same as
  // without a move. A good reason does not help either when the fingerprint is old, as the next
  // line shows.
  expect(await approve(first, { move: { from: lines.O08, amount_minor: 123_449 } })).toMatchObject({ code: 2873 });
  expect(await approve(first, { reason: 'Storm damage', seen: 'older' })).toMatchObject({ code: 2892 });
  // A move without an amount takes just what is missing: 100_000 and 123_450 make a budget of
  // 223_450, all of it now committed.
  expect(await approve(first, { move: { from: lines.O08 } })).toEqual({ ok: true, move_state: 'applied' });
  await sync();
  expect((await detail(first)).line).toMatchObject({ budget_minor: 223_450, committed_minor: 223_450 });

  // The line is full, so the whole of this order is over plan. With a reason the budget stays as
  // it is and the commitment grows to 223_450 + 10_000 = 233_450. The reason is kept without its
  // outer spaces.
  const second = await order(10_000, { dept: 'deck' });
  expect(await approve(second, { reason: ' Storm damage ' })).toEqual({ ok: true, move_state: null });
  const { answer, line } = await detail(second);
  expect(answer.order.approvals).toMatchObject([{ over_plan: true, reason: 'Storm damage' }]);
  expect(line?.committed_minor).toBe(233_450);

  // A colleague has ordered from the same line, and this Mac has not heard of it yet.
  const third = await order(20_000, { dept: 'deck' });
  const { check } = (await detail(third)).answer;
  // The amount that would be enough by this Mac's figures. The colleague's order, a copy of the
  // second one, adds another 10_000 at the service, and the failing GET /changes keeps that from
  // arriving here. So the move looks right on this Mac and is refused as too small by the service.
  const amount_minor = check?.kind === 'line' ? check.over_by_minor : 0;
  aboard('captain').add('prov.order', { ...answer.order, number: 'AUR-DEC-0009' });
  sandbox.failNext('GET /changes', { status: 500, times: 9 });
  const tooSmall = await approve(third, { move: { from: lines.O08, amount_minor } });
  expect(tooSmall).toMatchObject({ code: 2873, error: expect.stringMatching(/over by more than this move/) });
});

test('money that a colleague has just moved for an order is not moved once more', async () => {
  const { bridge, mcId, clock, lines, order, detail, sync, sandbox } = await startProvisioning('manager');
  const qzid = await order(223_450, { dept: 'deck' });
  const { fingerprint: seen } = (await detail(qzid)).answer;
  const move = { from: lines.O08, to: lines.O07, amount_minor: 123_450, reason: 'For the order' };
  // The owner makes the very move that the approval is about to ask for. Carried out twice, the
  // budget would be 346_900; it has to stay at 100_000 + 123_450 = 223_450, and `move_state` is
  // null because the approval moved nothing.
  sandbox.network.budget.move(AURELIA, 2026, DEMO_PEOPLE.owner.uid, move);
  expect(await clock.run(bridge.provApprove(mcId, qzid, { seen, move }))).toEqual({ ok: true, move_state: null });
  await sync();
  expect((await detail(qzid)).line).toMatchObject({ budget_minor: 223_450, committed_minor: 223_450 });
});

test('while a revision is open, an order is held against the budget that the owner approved', async () => {
  const { bridge, mcId, clock, sandbox, lines, order, detail, sync } = await startProvisioning('manager');
  const { budget } = sandbox.network;
  const captain = budget.as(AURELIA, 2026, DEMO_PEOPLE.captain.uid);
  captain.revise('The first version');
  // The first version is approved by the owner, and the second revision is left open. What is
  // changed from here on is a proposal.
  captain.propose();
  budget.ownersPhone(AURELIA, 2026).approve();
  captain.revise('More for the deck');
  await sync();
  // The proposal gives the deck 900_000, in which an order of 223_450 would fit easily. The check
  // below still counts against the approved 100_000 and finds it 123_450 over, so the proposal has
  // not been used.
  expect(await bridge.b0250SetYear(mcId, 2026, lines.O07, 900_000)).toMatchObject({ ok: true });
  await sync();

  const qzid = await order(223_450, { dept: 'deck' });
  const { answer, line, moves_from } = await detail(qzid);
  expect(answer).toMatchObject({ order: { state: 'submitted' }, check: { level: 'over', over_by_minor: 123_450 } });
  expect(line).toMatchObject({ budget_minor: 100_000, left_minor: 100_000 });
  // With a revision open, no line is offered to move money from, and a reason is the one way left
  // to approve.
  expect(moves_from).toEqual([]);
  const approve = (choice: object) =>
    clock.run(bridge.provApprove(mcId, qzid, { seen: answer.fingerprint, ...choice }));
  expect(await approve({})).toMatchObject({ code: 2873 });
  expect(await approve({ reason: 'Storm damage' })).toMatchObject({ ok: true });
  // Once approved, the order counts as spent on the line although no bill has been paid: 223_450
  // against 100_000. The dashboard counts the same line as over.
  const over = { state: 'over_once_paid', budgetMinor: 100_000, spentMinor: 223_450 };
  expect(await overLines(mcId)).toContainEqual(expect.objectContaining(over));
  expect((await bridge.dashboardSummary(mcId)).budget).toMatchObject({ v2: { linesOver: 1 } });
});

test('submitting, approving and receiving work offline and arrive once; rejecting does not', async () => {
  const yacht = await startProvisioning('captain');
  const { bridge, mcId, clock, aboard, detail } = yacht;
  // The captain's own order is sent at once and can be received. The engineer's comes to €2,400
  // and waits for approval, so both kinds of step can be tried offline.
  const [sent, waiting] = [await yacht.order(2000), await engineersOrder(yacht, [150_000, 90_000])];
  const seen = (await detail(waiting)).answer.fingerprint;

  yacht.setOnline(false);
  // A rejection is not queued. The null code says that no decision was made, and `offline` says
  // why.
  const rejected = await clock.run(bridge.provStep(mcId, waiting, 'reject', { reason: 'No' }));
  expect(rejected).toMatchObject({ ok: false, code: null, offline: true });
  // An old fingerprint is refused without asking the service, so a person who is offline cannot
  // approve something other than what is stored here.
  expect(await bridge.provApprove(mcId, waiting, { seen: 'older' })).toMatchObject({ code: 2892 });
  // The access is switched in the database for one call and then put back. The refusal comes from
  // this Mac, since the service cannot be reached at this point.
  sql("UPDATE account_access SET via = 'godmode'").run();
  expect(await bridge.provApprove(mcId, waiting, { seen })).toMatchObject({ error: 'Tolvik never approves an order' });
  sql("UPDATE account_access SET via = 'member'").run();
  const withoutFirst = { seen, lines: [{ n: 1, qty_milli: 0 }] };
  expect(await bridge.provApprove(mcId, waiting, withoutFirst)).toMatchObject({ ok: true, queued: true });
  expect(await detail(waiting)).toMatchObject({ stale: false, queued: true });
  expect(await bridge.provReceive(mcId, sent, SEVEN_OF_TEN)).toMatchObject({ credit_minor: 600, queued: true });
  // Submitted offline, the order has no number and is not approved yet. Both follow once the
  // service has it.
  const fresh = await yacht.order(5000);
  expect((await detail(fresh)).answer.order).toMatchObject({ state: 'submitted', number: null });

  yacht.setOnline(true);
  // The supplier gets the order as it was approved here.
  const shared = await clock.run(bridge.provShare(mcId, waiting, 'eml'));
  expect(readFileSync(succeeded(shared).opened ?? '', 'utf8')).not.toContain('Part 1');
  await yacht.sync();
  await yacht.sync();
  expect(await clock.run(bridge.syncLogNow(null))).toMatchObject({ pending: 0, refused: 0 });
  // The approval arrived with the change that was made in it, and under the captain's name.
  const edited = { state: 'approved', lines: [{ n: 1, text: 'Part 2' }], approvals: [{ by: DEMO_PEOPLE.captain.uid }] };
  expect(aboard('captain').order(waiting).body).toMatchObject(edited);
  // This is the galley's second order, and it is 0002 although the engineer's order was submitted
  // in between. Its single approval shows that it was not approved twice on the way.
  expect((await detail(fresh)).answer.order).toMatchObject({ state: 'sent', number: 'AUR-GAL-0002', approvals: [{}] });
  expect((await detail(sent)).answer).toMatchObject({ order: { state: 'received' }, receipts: [{ offline: true }] });
  expect(await flourOnHand(yacht)).toBe(7000);
});

test('steps taken while the service cannot be reached arrive in their order', async () => {
  const { bridge, mcId, clock, sandbox, order, detail, sync } = await startProvisioning('captain');
  // Here it is the service that fails, not the Mac's own connection, so the steps are tried before
  // they are queued.
  sandbox.setOffline(true);
  const qzid = await order(5000);
  // Ten kilos for 5000 are 500 a kilo, and 4 kg make 2000. That this amount arrives shows that the
  // approval came after the submission it depends on, and not before it.
  const choice = { seen: (await detail(qzid)).answer.fingerprint, lines: [{ n: 1, qty_milli: 4000 }] };
  expect(await clock.run(bridge.provApprove(mcId, qzid, choice))).toMatchObject({ queued: true });
  sandbox.setOffline(false);
  await sync();
  await sync();
  expect((await detail(qzid)).answer.order).toMatchObject({ state: 'sent', number: 'AUR-GAL-0001', est_minor: 2000 });
});

test('a draft whose last change has not reached the service is submitted with that change', async () => {
  const { bridge, mcId, clock, sandbox, aboard, detail, draft, draftOf, sync } = await startProvisioning('chef');
  const qzid = await draft(1000);
  await sync();
  const { fingerprint } = (await detail(qzid)).answer;
  // A bar code typed as a price. The save is refused before anything is written, so the
  // fingerprint taken above still holds for the save that follows.
  const barCode = await bridge.provSaveDraft(mcId, qzid, draftOf(40_063_813_339_310));
  expect(barCode).toMatchObject({ code: 2901, error: 'Line 1: the quantity or the price is too large' });
  succeeded(await bridge.provSaveDraft(mcId, qzid, draftOf(7000), fingerprint));
  // Its form was still open on another device.
  expect(await bridge.provSaveDraft(mcId, qzid, draftOf(2000), fingerprint)).toMatchObject({ code: 2892 });
  // The change from 1000 to 7000 cannot leave this Mac, so the service still has the old draft.
  // Asking it to submit would order for 1000. With the change still waiting, the submission is
  // queued behind it instead.
  sandbox.failNext('POST /entries', { status: 503 });
  expect(await clock.run(bridge.provSubmit(mcId, qzid, { send_when_approved: true }))).toMatchObject({ queued: true });
  // Time passes so that the refused sending is tried again. The order is sent at 7000, which shows
  // that change and submission went together.
  await clock.advance(2 * MINUTE_MS);
  await sync();
  expect(aboard('chef').order(qzid).body).toMatchObject({ state: 'sent', est_minor: 7000 });
});

test('an order that was sent back is changed by its author, and waits only once it is submitted again', async () => {
  const { bridge, mcId, clock, sandbox, aboard, order, draftOf, sync } = await startProvisioning('chef');
  const qzid = await order(800_000);
  // The same edit is tried three times: while the order waits for approval, after it was sent back
  // but with the log refusing changes, and when the log takes them again.
  const change = () => bridge.provSaveDraft(mcId, qzid, draftOf(600_000));
  expect(await change()).toMatchObject({ code: 2891, error: 'An order to approve cannot be changed' });
  aboard('captain').step(qzid, 'send-back', { comment: 'Less of it' });
  await sync();
  // A returned order keeps the state 'submitted'. The list it is in tells the author that it is
  // their turn.
  expect(await bridge.provWaiting(mcId)).toEqual({ decide: [], send: [], change: [qzid] });
  // While the service refuses the change, nobody submits what the order was before.
  const { guards } = sandbox.network.log;
  guards.push(() => ({ code: 2095, message: 'Not now' }));
  // The save succeeds here, as it is written locally first. Submitting sends it, the guard refuses
  // it, and the order falls back to 800_000. The fingerprint no longer matches what the author
  // saw, hence 2892.
  succeeded(await change());
  expect(await clock.run(bridge.provSubmit(mcId, qzid))).toMatchObject({ code: 2892 });
  guards.pop();
  succeeded(await change());
  await sync();
  const changed = { state: 'submitted', est_minor: 600_000 };
  // The new amount has reached the service, yet the order still counts as returned. Saving is not
  // submitting; that is the step at the end, which clears the review.
  expect(aboard('captain').order(qzid).body).toMatchObject({ ...changed, review: { state: 'returned' } });
  succeeded(await clock.run(bridge.provSubmit(mcId, qzid)));
  expect(aboard('captain').order(qzid).body).toMatchObject({ ...changed, review: null });
});

test('an approved order whose supplier has no e-mail waits for its author, until it is marked as sent', async () => {
  const { bridge, mcId, clock, aboard, order, sync } = await startProvisioning('chef');
  // Without an address there is nothing the service could send the order to, so after approval a
  // person has to pass it on.
  const supplier = aboard('captain').add('prov.supplier', { name: 'The fish market', terms: 'on_account' }).qzid;
  await sync();
  const qzid = await order(800_000, { supplier });
  // €8,000 is more than the chef may approve, so at this moment the order waits for the captain
  // and nothing waits for the chef.
  expect(await bridge.provWaiting(mcId)).toEqual({ decide: [], send: [], change: [] });
  const { body } = aboard('captain').order(qzid);
  aboard('captain').step(qzid, 'approve', { fingerprint: orderFingerprint(body) });
  await sync();
  // The approval moves it to the chef's list of orders to send. Marking it as sent by phone
  // empties that list again.
  expect(await bridge.provWaiting(mcId)).toEqual({ decide: [], send: [qzid], change: [] });
  succeeded(await clock.run(bridge.provMarkSent(mcId, qzid, { how: 'phone' })));
  expect(await bridge.provWaiting(mcId)).toEqual({ decide: [], send: [], change: [] });
});

test('what was done offline and is refused stops counting here, and counts again if it is taken later', async () => {
  const yacht = await startProvisioning('chef');
  const { bridge, mcId, clock, sandbox, aboard, detail, sync } = yacht;
  const [sent, drafted] = [await yacht.order(2000), await yacht.draft(1000)];
  await sync();
  // Three things are done offline: a short delivery is noted, the draft is changed from 1000 to
  // 5000, and it is submitted. Meanwhile both orders are cancelled elsewhere.
  yacht.setOnline(false);
  succeeded(await bridge.provReceive(mcId, sent, SEVEN_OF_TEN));
  succeeded(await bridge.provSaveDraft(mcId, drafted, yacht.draftOf(5000)));
  succeeded(await bridge.provSubmit(mcId, drafted));
  aboard('captain').step(sent, 'cancel', { reason: 'They are closed today' });
  aboard('chef').step(drafted, 'cancel');
  yacht.setOnline(true);
  await sync();
  // The two end differently. The receipt is refused, since its order was cancelled, and is named
  // by that order's number. The change to the draft is lost, because a newer state of the same
  // record stands at the service.
  expect(await clock.run(bridge.syncLogNow(null))).toMatchObject({
    pending: 0,
    refused: 1,
    refusedEntries: [{ type: 'prov.receipt', name: 'AUR-GAL-0001' }],
    lostEntries: [{ type: 'prov.order' }],
  });
  // Neither counts on this Mac any more: no receipt is left, and the draft shows the 1000 that the
  // service has.
  expect((await detail(sent)).answer.receipts).toEqual([]);
  expect((await detail(drafted)).answer.order).toMatchObject({ state: 'cancelled', est_minor: 1000 });

  // Emptying the guards makes the log take what it refused before. A refused entry is queued again
  // as it is, while a lost one has to be sent again by its id.
  sandbox.network.log.guards.length = 0;
  requeueRefused('all');
  const [lost] = (await bridge.syncLogStatus()).lostEntries;
  await clock.run(bridge.syncLostAgain(lost?.id ?? 0));
  await sync();
  expect((await detail(sent)).answer.receipts).toHaveLength(1);
  expect((await detail(drafted)).answer.order.est_minor).toBe(5000);
});

test('an approval that a colleague’s “send back” overtook is not sent again from Sync', async () => {
  const yacht = await startProvisioning('captain');
  const { bridge, mcId, clock, aboard, detail, sync } = yacht;
  const qzid = await engineersOrder(yacht, [150_000]);
  const seen = (await detail(qzid)).answer.fingerprint;
  yacht.setOnline(false);
  // The approval is right as far as this Mac knows. The manager's sending back reaches the service
  // first, so the approval is overtaken when the connection returns.
  expect(await clock.run(bridge.provApprove(mcId, qzid, { seen }))).toMatchObject({ queued: true });
  aboard('manager').step(qzid, 'send-back', { comment: 'We have two of them' });
  yacht.setOnline(true);
  await sync();
  const [lost] = (await clock.run(bridge.syncLogNow(null))).lostEntries;
  // The first field is not what the test is about. The second shows the clash: approved here,
  // submitted at the service.
  expect(lost).toMatchObject({ type: 'prov.order', fields: [{}, { yours: 'approved', stands: 'submitted' }] });
  // Sending it again would approve an order that somebody wants changed, so this throws, and the
  // order keeps its returned review.
  await expect(clock.run(bridge.syncLostAgain(lost?.id ?? 0))).rejects.toThrow('sent it back');
  await sync();
  expect(aboard('manager').order(qzid).body).toMatchObject({ state: 'submitted', review: { state: 'returned' } });
});

test('whoever is not sent the budget leaves their own order to the service, and one over plan goes to the captain', async () => {
  const yacht = await startProvisioning('chef');
  const { bridge, mcId, clock, detail, sync } = yacht;
  // Four orders of €4,800 come to 1_920_000, and the fifth brings the galley to 2_020_000. The
  // chef, who is not sent the budget, cannot see that this goes over plan.
  for (const minor of [480_000, 480_000, 480_000, 480_000]) await yacht.order(minor);
  yacht.setOnline(false);
  const qzid = await yacht.order(100_000);
  const { answer } = await detail(qzid);
  // By its amount the order needs nobody but the chef. It still cannot be decided here, because
  // without the budget this Mac cannot tell whether it is within plan.
  expect(answer).toMatchObject({ order: { state: 'submitted' }, approver: { needs: 'self', can_decide: false } });
  expect(await clock.run(bridge.provApprove(mcId, qzid, { seen: answer.fingerprint }))).toMatchObject({ code: 2875 });
  yacht.setOnline(true);
  await sync();
  // The service has the budget, finds the order over plan and passes it to the captain. Nothing is
  // left pending or refused, so the chef's offline submission went through.
  expect((await detail(qzid)).answer).toMatchObject({ order: { state: 'submitted' }, approver: { needs: 'captain' } });
  expect(await clock.run(bridge.syncLogNow(null))).toMatchObject({ pending: 0, refused: 0 });
});

test('whoever is not sent the budget still approves anew what their supplier has raised, also for a year without one', async () => {
  const yacht = await startProvisioning('chef');
  // The delivery is in 2027, a year for which there is no budget. There is nothing to check the
  // order against, so `check` is null, and the order is sent all the same.
  const deliver = { from: '2027-01-11T09:00:00Z', to: '2027-01-11T10:00:00Z', place: 'quay' };
  const qzid = await yacht.order(10_000, { deliver });
  expect((await yacht.detail(qzid)).answer.order).toMatchObject({ state: 'sent', check: null });
  // The order was 10 kg at 1000 each. At 12_000 each it comes to 120_000, so it needs approving
  // anew, and the chef may do that without having the budget.
  yacht.aboard('chef').step(qzid, 'supplier-reply', { lines: [{ n: 1, price_minor: 12_000 }] });
  await yacht.sync();
  const { answer } = await yacht.detail(qzid);
  expect(answer).toMatchObject({ approver: { needs: 'self', can_decide: true } });
});

test('an order that was written and approved offline still waits for approval if only that is refused', async () => {
  const yacht = await startProvisioning('captain');
  const { bridge, mcId, clock, aboard, detail, sync } = yacht;
  yacht.setOnline(false);
  // 60_000 fits the deck's line of 100_000, so offline the approval needs no reason.
  const qzid = await yacht.order(60_000, { dept: 'deck' });
  const seen = (await detail(qzid)).answer.fingerprint;
  expect(await clock.run(bridge.provApprove(mcId, qzid, { seen }))).toMatchObject({ queued: true });
  // Meanwhile the deck has spent its budget.
  const mate = aboard('manager');
  // With another 90_000 the line would stand at 150_000, which is 50_000 too much once the
  // captain's order arrives. The body is put together by hand because it goes to the service
  // without passing the bridge.
  const other = { ...yacht.draftOf(90_000, { dept: 'deck' }), state: 'draft', currency: 'EUR', est_minor: 90_000 };
  const lines = other.lines.map((line, index) => ({ ...line, n: index + 1, est_minor: 90_000 }));
  mate.step(mate.add('prov.order', { ...other, lines, made: mate.stamp() }).qzid, 'submit');
  yacht.setOnline(true);
  await sync();
  await sync();
  // The submission was taken and the approval was not. The order has to wait as any other does,
  // with a number and without approvals, and the captain can now decide it with a reason.
  expect((await detail(qzid)).answer).toMatchObject({
    order: { state: 'submitted', approvals: [] },
    check: { level: 'over' },
    approver: { needs: 'self', needs_reason: true, can_decide: true },
  });
  expect(aboard('manager').order(qzid).body).toMatchObject({ state: 'submitted', number: expect.any(String) });
  // The approval that did not hold leaves no refused entry behind. The order itself shows what is
  // still to be done.
  expect(await clock.run(bridge.syncLogNow(null))).toMatchObject({ pending: 0, refused: 0 });
});

test('7 of 10 kg asks €6.00 credit and adds 7 kg to stock', async () => {
  const yacht = await startProvisioning('chef');
  const { bridge, mcId, clock } = yacht;
  const qzid = await yacht.order(2000);
  // 11 kg of 10 ordered is refused, and so is a photo without content. Neither leaves anything
  // behind: the stock below is exactly what the good receipt added.
  const tooMany = await bridge.provReceive(mcId, qzid, [{ n: 1, outcome: 'short', received_milli: 11_000 }]);
  expect(tooMany).toMatchObject({ code: 2896 });
  expect(await bridge.provPhoto(mcId, qzid, { b64: '', mime: 'image/png' })).toMatchObject({ code: 2901 });
  const { doc } = succeeded(await clock.run(bridge.provPhoto(mcId, qzid, { b64: 'cGljdHVyZQ==', mime: 'IMAGE/PNG' })));

  // The service answers with a refusal of its own, so the receipt is not queued. The same delivery
  // can be noted again right after, and counts once.
  yacht.sandbox.failNext('POST /receive', { status: 409, body: { error: { innererror: { code: 2891 } } } });
  expect(await clock.run(bridge.provReceive(mcId, qzid, SEVEN_OF_TEN))).toMatchObject({ ok: false, code: 2891 });
  // One of the two photo ids belongs to no photo of this order. The receipt is taken without it
  // and keeps the one that was uploaded.
  const answer = await clock.run(bridge.provReceive(mcId, qzid, SEVEN_OF_TEN, { photos: [doc, 'qz:doc:ABC'] }));
  // 7 kg at 200 are the 1400 that stay committed, and the missing 3 kg are the 600 to ask back.
  // Nothing is to follow, because the line was marked short.
  expect(answer).toEqual({ ok: true, credit_minor: 600, to_follow_minor: 0, committed_after_minor: 1400 });
  expect(await flourOnHand(yacht)).toBe(7000);
  expect((await yacht.detail(qzid)).answer).toMatchObject({
    order: { state: 'received', received_minor: 1400, credit: { state: 'asked', requested_minor: 600 } },
    receipts: [{ photos: [doc] }],
  });
});

test('a receipt whose answer is lost counts once', async () => {
  const yacht = await startProvisioning('chef');
  const { bridge, mcId, clock, sandbox } = yacht;
  const qzid = await yacht.order(2000);
  // The service takes the receipt, but its answer does not arrive. This Mac cannot know that and
  // queues the same delivery.
  sandbox.dropNext('POST /receive');
  const fourOfTen = [{ n: 1, outcome: 'to_follow', received_milli: 4000 }];
  expect(await clock.run(bridge.provReceive(mcId, qzid, fourOfTen))).toMatchObject({ queued: true });
  await yacht.sync();
  // Two records of one delivery are in the log, and they are counted as one: 4 kg at 200 make 800,
  // and not 1600.
  expect(yacht.aboard('chef').all('prov.receipt')).toHaveLength(2);
  expect((await yacht.detail(qzid)).answer.received).toMatchObject({ receipts: 1, received_minor: 800 });
  expect(await flourOnHand(yacht)).toBe(4000);

  // A receipt without lines means that whatever was still to come has come. Here that is 6 kg,
  // which with the first 4 kg makes 10.
  succeeded(await clock.run(bridge.provReceive(mcId, qzid, [])));
  expect(await flourOnHand(yacht)).toBe(10_000);
});

test('a delivery noted offline reaches the service before the next one does', async () => {
  const yacht = await startProvisioning('chef');
  const { bridge, mcId, clock } = yacht;
  const kilos = (text: string) => ({ text, qty_milli: 10_000, unit: 'kg', price_minor: 100 });
  // Ten kilos of each at 100 a kilo, so 2000 in all. The two lines are there to end differently.
  const qzid = await yacht.order(0, { lines: [kilos('Flour'), kilos('Rice')] });
  yacht.setOnline(false);
  const first = [
    { n: 1, outcome: 'damaged', received_milli: 4000 },
    { n: 2, outcome: 'to_follow', received_milli: 4000 },
  ];
  // Of the flour 6 kg are damaged, which is a credit of 600. The rice lacks 6 kg as well, but
  // those are still to follow and ask for no credit.
  expect(await bridge.provReceive(mcId, qzid, first)).toMatchObject({ credit_minor: 600, queued: true });
  await clock.advance(MINUTE_MS);
  yacht.setOnline(true);
  // Just the rice is still open, and this receipt completes it. The flour's 400 and the rice's
  // 1000 make 1400. Had the offline receipt come second, the flour would have been taken as
  // complete and its credit lost.
  expect(await clock.run(bridge.provReceive(mcId, qzid, []))).toEqual({
    ok: true,
    credit_minor: 0,
    to_follow_minor: 0,
    committed_after_minor: 1400,
  });
  expect(yacht.aboard('chef').order(qzid).body).toMatchObject({ state: 'received', credit: { requested_minor: 600 } });
  expect((await yacht.detail(qzid)).answer.received).toMatchObject({ receipts: 2, received_minor: 1400 });
});

test('what arrived adds up, whatever the clocks say and however late a delivery is heard of', async () => {
  const yacht = await startProvisioning('chef');
  const { bridge, mcId, clock } = yacht;
  const captain = yacht.aboard('captain');
  const fourOfTen = [{ n: 1, outcome: 'to_follow', received_milli: 4000 }];
  const [ahead, part, whole] = [await yacht.order(2000), await yacht.order(2000), await yacht.order(2000)];

  // The captain's device is ahead of the clock here, so the receipt that comes first bears the
  // later time. The one that follows still has to add the remaining 6 kg to it.
  captain.receive(ahead, { at: '2026-06-15T11:00:00Z', lines: fourOfTen });
  await yacht.sync();
  succeeded(await clock.run(bridge.provReceive(mcId, ahead, [])));

  // Both deliveries are noted here before the captain's, but the service hears of them afterwards.
  yacht.setOnline(false);
  succeeded(await bridge.provReceive(mcId, part, fourOfTen));
  succeeded(await bridge.provReceive(mcId, whole, []));
  await clock.advance(MINUTE_MS);
  for (const qzid of [part, whole]) captain.receive(qzid, { lines: fourOfTen });
  yacht.setOnline(true);
  await yacht.sync();

  const orders = [ahead, part, whole];
  // The second order got 4 kg twice, both to be followed by more, and so stands at 8 kg. The third
  // was already noted as complete, and the captain's 4 kg must not raise it to 14.
  expect(orders.map((qzid) => captain.order(qzid).body.lines[0]?.received_milli)).toEqual([10_000, 8000, 10_000]);
  expect(await flourOnHand(yacht)).toBe(28_000);
  for (const [qzid, received_minor] of [
    [ahead, 2000],
    [part, 1600],
    [whole, 2000],
  ] as const)
    expect((await yacht.detail(qzid)).answer.received).toMatchObject({ received_minor, receipts: 2 });
});

test('what one person missed of a delivery counts, though a colleague has received it as ordered', async () => {
  const yacht = await startProvisioning('chef');
  const { bridge, mcId, clock } = yacht;
  const captain = yacht.aboard('captain');
  // Three orders for three sequences: 7 kg noted before the captain's full receipt, noted after
  // it, and noted online while the sheet was open.
  const [before, after, meanwhile] = [await yacht.order(2000), await yacht.order(2000), await yacht.order(2000)];

  yacht.setOnline(false);
  succeeded(await bridge.provReceive(mcId, before, SEVEN_OF_TEN));
  await clock.advance(MINUTE_MS);
  for (const qzid of [before, after, meanwhile]) captain.receive(qzid);
  await clock.advance(MINUTE_MS);
  succeeded(await bridge.provReceive(mcId, after, SEVEN_OF_TEN));
  yacht.setOnline(true);
  await yacht.sync();
  // The sheet was open while the captain finished his.
  expect(await clock.run(bridge.provReceive(mcId, meanwhile, []))).toMatchObject({ code: 2891 });
  expect(await clock.run(bridge.provReceive(mcId, meanwhile, SEVEN_OF_TEN))).toMatchObject({ code: 2891 });
  // `known: 0` says that the sheet was opened when there were no receipts. That makes the 3
  // missing kilos a correction of what the captain noted, and not a second delivery, so they are
  // taken.
  const noted = succeeded(await clock.run(bridge.provReceive(mcId, meanwhile, SEVEN_OF_TEN, { known: 0 })));
  expect(noted).toMatchObject({ credit_minor: 600, queued: false });

  expect(await clock.run(bridge.syncLogNow(null))).toMatchObject({ pending: 0, refused: 0 });
  // Whatever the sequence, the result is the same: 1400 received and 600 to ask back.
  for (const qzid of [before, after, meanwhile]) {
    const { order, received } = (await yacht.detail(qzid)).answer;
    expect(order).toMatchObject({ state: 'received', credit: { state: 'asked', requested_minor: 600 } });
    expect(received).toMatchObject({ received_minor: 1400, credit_minor: 600, committed_minor: 1400 });
  }
  // Three times 7 kg. The captain's full receipts add nothing beyond that.
  expect(await flourOnHand(yacht)).toBe(21_000);
});

test('what a colleague noted as still to come is not taken for received by a sheet that was open meanwhile', async () => {
  const yacht = await startProvisioning('chef');
  const { bridge, mcId, clock } = yacht;
  const qzid = await yacht.order(2000);
  yacht.aboard('captain').receive(qzid, { lines: [{ n: 1, outcome: 'to_follow', received_milli: 4000 }] });
  await yacht.sync();
  // An empty receipt completes an order, so it matters what the person knew of. With 0 known
  // receipts they cannot mean the 6 kg that the captain left to follow, and are refused; with 1
  // they can.
  const finish = (known: number) => clock.run(bridge.provReceive(mcId, qzid, [], { known }));
  expect(await finish(0)).toMatchObject({ code: 2891 });
  expect((await yacht.detail(qzid)).answer.order.state).toBe('part_received');
  expect(await finish(1)).toMatchObject({ ok: true });
});

test('a delivery is noted against the order that the receiver saw, not what its supplier has changed since', async () => {
  const yacht = await startProvisioning('chef');
  const { bridge, mcId, clock } = yacht;
  const qzid = await yacht.order(2000);
  // `known` stays right throughout, as nothing has been received. What differs between the two
  // attempts is the order itself, which `seen` stands for.
  const finish = (seen: string) => clock.run(bridge.provReceive(mcId, qzid, [], { known: 0, seen }));
  const before = (await yacht.detail(qzid)).answer.fingerprint;
  yacht.aboard('captain').step(qzid, 'supplier-reply', { lines: [{ n: 1, qty_milli: 5000 }] });
  await yacht.sync();
  // An empty receipt means “as ordered”. Taken with the old fingerprint it would mean 10 kg to the
  // person and 5 kg to the record.
  expect(await finish(before)).toMatchObject({ code: 2892, error: expect.stringContaining('look again') });
  expect(await finish((await yacht.detail(qzid)).answer.fingerprint)).toMatchObject({ ok: true });
  expect(await flourOnHand(yacht)).toBe(5000);
});

test('an order is expected until its bill is linked, billed once it has come and that is approved, and closed when it is paid', async () => {
  const { bridge, mcId, clock, sandbox, order, detail, sync } = await startProvisioning('manager');
  const qzid = await order(10_000);
  expect(await bridge.provExpected(mcId)).toMatchObject([{ order: qzid }]);
  const asked = { payee: 'Gozo Market Ltd', currency: 'EUR', date: '2026-06-16', order: null, landed: null };
  // The order is for 10_000. A bill of 11_000 is exactly 10% above it and is still proposed; one
  // cent more is not.
  expect((await bridge.provBillOrder(mcId, { ...asked, amountMinor: 11_000 })).proposed?.row.order).toBe(qzid);
  expect((await bridge.provBillOrder(mcId, { ...asked, amountMinor: 11_001 })).proposed).toBeNull();
  // A bill in another currency can be linked, but there is no tolerance to state between pounds
  // and euros.
  const inPounds = { ...asked, order: qzid, currency: 'GBP', amountMinor: 13_000 };
  expect(await bridge.provBillOrder(mcId, inPounds)).toMatchObject({ linked: { order: qzid }, tolerance: null });

  const { bills } = sandbox.network;
  const invoice = { amount: '11000', currency: 'EUR', invoice_number: 'GM-1' };
  const billOf = (money = invoice) =>
    bills.create(AURELIA, { source: { channel: 'api' }, money, budget: { order: qzid } }, null);
  // A deposit of 3000 on an order of 10_000 leaves most of it to be billed, so the order stays
  // expected.
  const deposit = billOf({ ...invoice, amount: '3000', invoice_number: 'GM-0' });
  await sync();
  expect(await bridge.provExpected(mcId)).toMatchObject([{ order: qzid }]);
  bills.move(deposit, 'decide', 'denied', DEMO_PEOPLE.owner);
  // Denied bills do not count. The order is expected again and is proposed for the next bill, as
  // if none had come.
  bills.move(billOf(), 'decide', 'denied', DEMO_PEOPLE.owner);
  await sync();
  expect(await bridge.provExpected(mcId)).toMatchObject([{ order: qzid }]);
  expect((await bridge.provBillOrder(mcId, { ...asked, amountMinor: 11_000 })).proposed?.row.order).toBe(qzid);
  const bill = billOf();
  bill.approvals.push({ by: DEMO_PEOPLE.owner, at: sandbox.network.nowIso(), fingerprint: fingerprintOf(bill) });
  bills.move(bill, 'decide', 'approved', DEMO_PEOPLE.owner);
  await sync();
  // The approved bill ends the expecting, but the goods have not arrived, so the order is still
  // 'sent'. Receiving it is what makes it 'billed', and payment then closes it.
  expect((await detail(qzid)).answer.order.state).toBe('sent');
  expect(await bridge.provExpected(mcId)).toEqual([]);
  succeeded(await clock.run(bridge.provReceive(mcId, qzid, [])));
  expect((await detail(qzid)).answer.order.state).toBe('billed');

  bill.body.payment = { method: 'card', paid_at: sandbox.network.nowIso() };
  bills.move(bill, 'pay', 'paid', DEMO_PEOPLE.captain);
  await sync();
  expect((await detail(qzid)).answer.order.state).toBe('closed');
  // `adds_minor` is what the bill comes to above the order: 11_000 less 10_000.
  expect(await clock.run(bridge.provOrderBills(mcId, qzid))).toMatchObject([
    { state: 'denied' },
    { state: 'denied' },
    { number: 'GM-1', adds_minor: 1000, approved: { name: 'Helena Voss' }, paid: { name: 'Callum Reid' } },
  ]);

  // After the credit note the bills come to 5000, half of the order. A closed order must not be
  // expected again because of that.
  const creditNote = billOf({ ...invoice, amount: '-6000', invoice_number: 'CN-1' });
  bills.move(creditNote, 'decide', 'approved', DEMO_PEOPLE.owner);
  await sync();
  expect(await bridge.provExpected(mcId)).toEqual([]);
});

test('a paid order is not added to its budget line once more', async () => {
  const { bridge, mcId, clock, sandbox, order, detail, sync } = await startProvisioning('manager');
  const qzid = await order(400_000);
  // The order takes 20% of its line. If the paid bill were counted beside the order it belongs to,
  // the figure below would be 40.
  expect((await detail(qzid)).answer.check).toMatchObject({ pct_after: 20 });
  const money = { amount: '400000', currency: 'EUR', issue_date: '2026-06-15' };
  const bill = sandbox.network.bills.create(
    AURELIA,
    { source: { channel: 'api' }, money, budget: { order: qzid } },
    null,
  );
  sandbox.network.bills.move(bill, 'pay', 'paid', DEMO_PEOPLE.captain);
  succeeded(await clock.run(bridge.provReceive(mcId, qzid, [])));
  await sync();
  expect((await detail(qzid)).answer).toMatchObject({ order: { state: 'closed' }, check: { pct_after: 20 } });
});

test('after a deposit an order waits for its last bill, and all its bills are held against it together', async () => {
  const { bridge, mcId, clock, sandbox, order, detail, sync } = await startProvisioning('manager');
  const qzid = await order(100_000);
  const { bills } = sandbox.network;
  const money = { amount: '30000', currency: 'EUR' };
  const deposit = bills.create(AURELIA, { source: { channel: 'api' }, money, budget: { order: qzid } }, null);
  bills.move(deposit, 'pay', 'paid', DEMO_PEOPLE.captain);
  // 9 of 10 pieces have come, worth 90_000, so 10_000 is to be credited. With 30_000 paid as a
  // deposit, the last bill should be 60_000.
  succeeded(await clock.run(bridge.provReceive(mcId, qzid, [{ n: 1, outcome: 'short', received_milli: 9000 }])));
  await sync();
  // A deposit does not make the order 'billed': it stays 'received' and is still expected.
  expect((await detail(qzid)).answer).toMatchObject({ order: { state: 'received' }, billed_in_part: 30_000 });
  expect(await bridge.provExpected(mcId)).toMatchObject([{ order: qzid }]);

  const asked = { payee: 'Gozo Market Ltd', currency: 'EUR', date: '2026-06-16', order: null, landed: null };
  // Asks twice about the same bill: once without an order, to see which is proposed, and once
  // linked to this order, to see how the amounts compare.
  const told = async (amountMinor: number, bill: string | null = null) => {
    const next = { ...asked, bill, amountMinor };
    const { proposed } = await bridge.provBillOrder(mcId, next);
    const { tolerance, credit_words } = await bridge.provBillOrder(mcId, { ...next, order: qzid });
    return [proposed?.row.order, tolerance?.words, credit_words];
  };
  const credit = expect.stringContaining('so the bill should come to €600.00');
  // 70_000 and the deposit make the 100_000 that was ordered. The credit is mentioned all the
  // same, because one piece did not come.
  expect(await told(70_000)).toEqual([qzid, 'With its other bills the same as its order', credit]);
  const above = 'With its other bills above its order by €300.00 (limit €50.00) · needs approving again';
  expect(await told(100_000)).toEqual([qzid, above, credit]);
  // With the deposit this makes 90_000, which is what arrived. It is below the order by the
  // €100.00 of the missing piece, and there is no credit left to mention.
  expect(await told(60_000)).toMatchObject([qzid, expect.stringContaining('€100.00 below its order'), null]);
  // Here the bill is the deposit itself, named by its id. It is not added to itself, so 30_000 is
  // compared with 100_000.
  expect(await told(30_000, deposit.id)).toMatchObject([undefined, '€700.00 below its order', null]);

  const unbilled = await order(101_000);
  await order(72_000);
  // A bill of 100_000 suits the new order of 101_000, because the older one has just 70_000 left
  // to bill. For the same reason a bill of 70_000 goes to the older one and not to the order of
  // 72_000.
  expect([(await told(100_000))[0], (await told(70_000))[0]]).toEqual([unbilled, qzid]);
});

test('a bill of what came short is proposed its own order, not another of much the same price', async () => {
  const { bridge, mcId, clock, order } = await startProvisioning('manager');
  // Nine of ten pieces of the first order are worth 24_750, exactly the bill. By what was ordered,
  // the second would be nearer: 25_500 is 750 away and 27_500 is 2750. So the match has to go by
  // what was received.
  const [short] = [await order(27_500), await order(25_500)];
  succeeded(await clock.run(bridge.provReceive(mcId, short, [{ n: 1, outcome: 'short', received_milli: 9000 }])));
  const bill = { payee: 'Gozo Market Ltd', currency: 'EUR', date: '2026-06-16', amountMinor: 24_750 };
  expect((await bridge.provBillOrder(mcId, bill)).proposed).toMatchObject({
    row: { order: short },
    why: 'Gozo Market Ltd · €247.50 received · within 10% of this bill',
  });
});

test('no order is sent for a delivery day that has passed, though one may be written down afterwards', async () => {
  const { bridge, mcId, clock, draft, order, secondDevice } = await startProvisioning('chef');
  const [past, soon] = [{ from: '2026-06-14T08:00:00Z' }, { from: '2026-06-16T08:00:00Z' }];
  const late = await draft(1000, { deliver: past });
  const submit = (send_when_approved: boolean) => clock.run(bridge.provSubmit(mcId, late, { send_when_approved }));
  // The same draft twice. It is refused where approval would send it to the supplier, and taken
  // where it merely records an order whose day is over.
  expect(await submit(true)).toMatchObject({ ok: false, error: expect.stringContaining('has passed') });
  expect(await submit(false)).toMatchObject({ ok: true });

  const waited = await order(600_000, { deliver: soon });
  // The delivery was still to come when the order was submitted. Three days later it is not, so
  // the day has to be checked at approval as well.
  await clock.jump(3 * DAY_MS);
  const captain = await secondDevice('captain');
  const { answer } = (await captain.bridge.provOrder(captain.mcId, waited)) ?? {};
  const approval = captain.bridge.provApprove(captain.mcId, waited, { seen: answer?.fingerprint ?? '' });
  expect(await approval).toMatchObject({ ok: false, error: expect.stringMatching(/has passed — send the order back/) });
});

test('sharing gives a message, and opens a readable PDF and an e-mail that holds it', async () => {
  const { bridge, mcId, clock, host, sandbox, order, setOnline } = await startProvisioning('chef');
  // The times are given in UTC and read two hours later in the message, in the yacht's own zone.
  const deliver = { from: '2026-06-16T06:00:00Z', to: '2026-06-16T08:00:00Z', place: 'tender' };
  const qzid = await order(123_450, { deliver });
  const share = async (format: 'text' | 'pdf' | 'eml') =>
    succeeded(await clock.run(bridge.provShare(mcId, qzid, format, 'fr')));
  const said = ['Order AUR-GAL-0001', 'Delivery: 16 Jun 08:00 – 10:00', 'by tender', '10 kg Flour', 'total: €1,234.50'];

  const [{ text }, pdf, mail] = [await share('text'), await share('pdf'), await share('eml')];
  const { pages } = await readPdf(pdf.opened ?? '');
  // The text and the PDF must say the same, so each phrase is looked for in both.
  for (const words of said)
    expect([text, pages[0]]).toEqual([expect.stringContaining(words), expect.stringContaining(words)]);
  const raw = readFileSync(mail.opened ?? '', 'utf8');
  expect(raw).toContain('orders@gozo-market.example');
  // Takes the attachment out of the raw mail and saves it, to prove that it can be read and has
  // the same pages as the PDF that was opened alone.
  const [, attached = ''] = /filename="AUR-GAL-0001.pdf"\s+([\w+/=\s]+)/.exec(raw) ?? [];
  const saved = join(temporaryFolder(), 'attached.pdf');
  writeFileSync(saved, attached, 'base64');
  expect((await readPdf(saved)).pages).toEqual(pages);
  // Sharing as text opens nothing: the PDF and the mail are the two files shown, in that order.
  expect(host.shown.paths.map(({ path }) => path)).toEqual([pdf.opened, mail.opened]);

  // The name comes from the service and must not choose the folder or the kind of file. Separators
  // and the colon become underscores, and `.pdf` is put at the end.
  sandbox.failNext('GET /share', { status: 200, body: { data: { pdf: 'eA==', filename: '../run:me.sh' } } });
  expect((await share('pdf')).opened).toMatch(/tolvik-orders\/_run_me\.sh\.pdf$/);
  const parts = await bridge.provShare(mcId, await order(1000, { kind: 'parts' }), 'text');
  expect(parts).toMatchObject({ ok: false, code: null });
  setOnline(false);
  expect(await clock.run(bridge.provShare(mcId, qzid, 'text'))).toMatchObject({ ok: false, offline: true });
});

test('quotes that lost still count, and the chosen one becomes the estimate', async () => {
  const yacht = await startProvisioning('engineer');
  const { bridge, mcId, clock, aboard, draft, draftOf, detail, sync } = yacht;
  const add = async (name: string) => succeeded(await bridge.provSupplierSave(mcId, null, { name })).qzid;
  const [first, second, silent] = [await add('First'), await add('Second'), await add('Silent')];
  await sync();
  // Nobody waits for the log between drafting an order and the next step.
  const qzid = await draft(600_000, { dept: 'engineering', kind: 'parts' });
  // The first supplier is named twice and asked once, so four ids make three quotes.
  const asked = await clock.run(bridge.provQuotesAsk(mcId, qzid, [first, second, silent, first], { notify: true }));
  expect(asked).toMatchObject({ quotes: 3, emailed: [{ sent: false }, {}, {}] });

  const lower = aboard('engineer').answerQuote(qzid, first, 580_000);
  // One answer is not enough to choose from. Later the same call succeeds, when a second supplier
  // has answered.
  expect(await clock.run(bridge.provQuoteChoose(mcId, lower))).toMatchObject({ code: 2894 });
  const rival = aboard('engineer').answerQuote(qzid, second, 540_000);
  const inPounds = { ...aboard('engineer').find('prov.quote', rival)?.body, currency: 'GBP' };
  aboard('engineer').put('prov.quote', rival, inPounds);
  await sync();
  const { length } = yacht.events('budgetChanged');
  // An answer without an amount declines. It changes no figure, yet the open order has to be
  // redrawn, which the extra event shows.
  aboard('engineer').answerQuote(qzid, silent, null);
  await sync();
  expect(yacht.events('budgetChanged'), 'the open order shows it').toHaveLength(length + 1);
  const refused = { ok: false, error: expect.stringMatching(/^The quote is in GBP and the order in EUR/) };
  expect(await clock.run(bridge.provQuoteChoose(mcId, rival))).toMatchObject(refused);
  succeeded(await bridge.provSaveDraft(mcId, qzid, draftOf(590_000, { dept: 'engineering', kind: 'parts' })));
  expect(await clock.run(bridge.provQuoteChoose(mcId, lower))).toEqual({ ok: true });
  // The supplier who declined was asked but does not count as a quote received: 2 of 3. The one in
  // pounds counts although it cannot be chosen.
  expect(await bridge.provOrders(mcId)).toMatchObject([{ quotes: { received: 2, asked: 3, chosen: true } }]);
  succeeded(await clock.run(bridge.provSubmit(mcId, qzid)));
  aboard('captain').approve(qzid);
  await sync();
  // The lines keep their 590_000, and the difference to the chosen quote goes into the fees:
  // 590_000 − 10_000 = 580_000.
  const chosen = { state: 'approved', supplier: first, est_minor: 580_000, fees_minor: -10_000 };
  expect((await detail(qzid)).answer.order).toMatchObject(chosen);
});

test('an order that was sent back can still ask for quotes, and one of them takes the place of an earlier choice', async () => {
  const yacht = await startProvisioning('engineer');
  const { bridge, mcId, clock, aboard, draft, detail, sync } = yacht;
  const qzid = await draft(600_000, { dept: 'engineering', kind: 'parts' });
  const chooseFrom = async (name: string, amount: number) => {
    const { qzid: supplier } = succeeded(await bridge.provSupplierSave(mcId, null, { name }));
    succeeded(await clock.run(bridge.provQuotesAsk(mcId, qzid, [supplier], {})));
    const quote = aboard('engineer').answerQuote(qzid, supplier, amount);
    await sync();
    // There is a single new quote each time, so a reason is given with the choice. Without one, a
    // choice from too few quotes is refused.
    succeeded(await clock.run(bridge.provQuoteChoose(mcId, quote, 'It is at hand')));
    succeeded(await clock.run(bridge.provSubmit(mcId, qzid)));
  };
  await chooseFrom('First', 580_000);
  aboard('captain').step(qzid, 'send-back', { comment: 'Ask one more' });
  await sync();
  await chooseFrom('Second', 540_000);
  const { order, quotes } = (await detail(qzid)).answer;
  expect(order).toMatchObject({ state: 'submitted', est_minor: 540_000, review: null });
  // Two quotes for one order, and just one may be chosen. Choosing the second turned the first
  // into 'not_chosen'.
  expect(quotes.map(({ state }) => state).sort()).toEqual(['chosen', 'not_chosen']);
});

test('the captain approves an order whose other quotes were not chosen, and takes it through its later steps', async () => {
  const yacht = await startProvisioning('captain');
  const { bridge, mcId, clock, aboard, detail } = yacht;
  const qzid = await engineersOrder(yacht, [600_000]);
  const step = (...given: [name: Parameters<typeof bridge.provStep>[2], body?: Record<string, unknown>]) =>
    clock.run(bridge.provStep(mcId, qzid, ...given));
  const seen = (await detail(qzid)).answer.fingerprint;
  // At €6,000 other quotes are wanted before approval. Taking out the only line is no way round
  // that, as an order has to have lines.
  expect(await bridge.provApprove(mcId, qzid, { seen })).toMatchObject({ code: 2894 });
  expect(await bridge.provApprove(mcId, qzid, { seen, lines: [{ n: 1, remove: true }] })).toMatchObject({ code: 2901 });
  expect(await step('send-back')).toMatchObject({ code: 2873, error: 'Say what to change — the chef reads it' });
  expect(await step('send-back', { comment: 'Get quotes' })).toEqual({ ok: true });
  // A chosen quote and one that lost are what was missing. They are added directly, since how
  // quotes are asked for and answered is tested above.
  for (const state of ['chosen', 'not_chosen'])
    aboard('engineer').add('prov.quote', { for: { order: qzid }, state, amount_minor: 1 });
  aboard('engineer').step(qzid, 'submit');
  await yacht.sync();
  // The fingerprint from before the sending back still holds, because sending back, submitting
  // again and adding quotes leave the content of the order as it was.
  succeeded(await clock.run(bridge.provApprove(mcId, qzid, { seen })));

  const mark = (how: string, at_iso?: string) => clock.run(bridge.provMarkSent(mcId, qzid, { how, at_iso }));
  expect(await mark('fax')).toMatchObject({ error: 'Say how it was sent' });
  // The clock stands between the two times tried here. 10:10 UTC is still to come, while 11:30 at
  // two hours ahead is 09:30 UTC and has passed. The answer gives it in UTC.
  expect(await mark('phone', '2026-06-15T10:10Z')).toMatchObject({ error: 'When it was sent, not a time to come' });
  expect(await mark('phone', '2026-06-15T11:30+02:00')).toEqual({
    ok: true,
    via: ['phone'],
    at: '2026-06-15T09:30:00Z',
  });
  expect(await mark('phone')).toMatchObject({ code: 2891, error: 'The order was sent already' });
  // One cent more than 5% above the approved 600_000, and the order needs approving again.
  succeeded(await step('supplier-reply', { lines: [{ n: 1, price_minor: 630_001 }] }));
  expect(await detail(qzid)).toMatchObject({ stale: true, answer: { order: { reapproval: { state: 'asked' } } } });
  expect(await step('cancel')).toMatchObject({ code: 2873, error: 'Say why it is cancelled' });
  expect(await step('cancel', { reason: 'Too dear' })).toEqual({ ok: true });
});

test('a draft is its author’s own, and can be thrown away while provisioning is off', async () => {
  const { bridge, mcId, clock, sandbox, aboard, draft, draftOf, detail, sync } = await startProvisioning('captain');
  // The quantity is cut to 1500 before it is priced: one and a half times 333 is 499.5, which is
  // rounded to 500. The way of paying is not in the draft and comes from the supplier's terms.
  const own = await draft(1000, { lines: [{ text: ' Lemons ', qty_milli: 1500.9, price_minor: 333 }] });
  const body = (await detail(own)).answer.order;
  expect(body).toMatchObject({ pay_by: 'on_account', est_minor: 500, lines: [{ text: 'Lemons', qty_milli: 1500 }] });
  // The same order, but made by the chef. The captain may read it, and nothing but its author
  // stands in the way of the three calls below.
  const chefs = aboard('chef').add('prov.order', { ...body, made: aboard('chef').stamp() }).qzid;
  await sync();
  const notYours = { code: 2900, error: 'Only its author changes or submits a draft — you can read it' };
  expect(await bridge.provSaveDraft(mcId, chefs, draftOf(1000))).toMatchObject(notYours);
  expect(await bridge.provSubmit(mcId, chefs)).toMatchObject(notYours);
  expect(await bridge.provDiscardDraft(mcId, chefs)).toMatchObject(notYours);

  // Without its company the yacht has provisioning switched off. Submitting and saving are refused
  // for that, while throwing a draft away still works.
  sandbox.network.provisioning.companies.clear();
  expect(await clock.run(bridge.provSubmit(mcId, own))).toMatchObject({ code: 2890 });
  expect(await bridge.provSaveDraft(mcId, own, draftOf(1000))).toMatchObject({ code: 2890 });
  expect(await bridge.provDiscardDraft(mcId, own)).toEqual({ ok: true });
});

test('the captain goes on with what somebody who has left was still writing', async () => {
  const yacht = await startProvisioning('captain');
  const { bridge, mcId, clock, sandbox, supplier, aboard, detail, sync } = yacht;
  const chef = aboard('chef');
  // Four orders by the chef. The last one, at €10,000, is submitted and sent back below; the first
  // two have asked for quotes, and the third stays a plain draft.
  const [unwanted = '', wanted = '', drafted = '', returned = ''] = [1000, 1000, 1000, 1_000_000].map((est_minor) => {
    const body = { ...yacht.draftOf(est_minor), state: 'draft', currency: 'EUR', est_minor, made: chef.stamp() };
    const lines = body.lines.map((line) => ({ ...line, n: 1, est_minor }));
    return chef.add('prov.order', { ...body, lines }).qzid;
  });
  for (const qzid of [unwanted, wanted]) chef.askQuotes(qzid, [supplier]);
  chef.step(returned, 'submit');
  aboard('captain').step(returned, 'send-back', { comment: 'Half of it' });
  await sync();
  const drafts = async () => (await bridge.provOrders(mcId, { group: 'drafts' })).map(({ order }) => order).sort();
  const cancel = () => clock.run(bridge.provStep(mcId, unwanted, 'cancel', {}));
  expect((await detail(unwanted)).answer).toMatchObject({ read_only: true, taken_over: false });
  expect(await cancel()).toMatchObject({ code: 2900 });
  // Before the chef leaves, the captain sees the two drafts for which quotes were asked, and can
  // change neither.
  expect(await drafts()).toEqual([unwanted, wanted].sort());

  const manager = await yacht.secondDevice('manager');
  const { uid } = sandbox.network.directory.membership(DEMO_PEOPLE.chef, { uid: AURELIA });
  expect(await manager.bridge.peopleCall('end', uid)).toMatchObject({ ok: true });
  await sync();
  expect((await detail(unwanted)).answer).toMatchObject({ read_only: false, taken_over: true });
  // Now the plain draft appears as well, since nobody else is left to finish it.
  expect(await drafts()).toEqual([unwanted, wanted, drafted].sort());
  const { answer, people } = await detail(returned);
  expect(answer.taken_over).toBe(true);
  // The chef is still named on the order, marked as having left, but is no longer among the people
  // one can choose from.
  expect(people[DEMO_PEOPLE.chef.uid]).toMatchObject({ name: DEMO_PEOPLE.chef.name, standing: 'left' });
  expect((await bridge.provPeople(mcId)).map(({ uid }) => uid)).not.toContain(DEMO_PEOPLE.chef.uid);
  expect(await bridge.provSaveDraft(mcId, returned, yacht.draftOf(500))).toEqual({ ok: true, qzid: returned });
  succeeded(await clock.run(bridge.provSubmit(mcId, returned)));
  // Cut to €5, the order is within what the captain may approve, so submitting it approves it at
  // once.
  expect(aboard('captain').order(returned).body).toMatchObject({ state: 'approved', est_minor: 500 });
  expect(await cancel()).toEqual({ ok: true });
  succeeded(await clock.run(bridge.provSubmit(mcId, wanted)));
  // Once submitted, the order is no longer one that was taken over. Its number is 0002, as the
  // returned order was the galley's first.
  expect((await detail(wanted)).answer).toMatchObject({ taken_over: false, order: { number: 'AUR-GAL-0002' } });
});

test('an order that its supplier made dearer is received only once its new amount is approved', async () => {
  const yacht = await startProvisioning('chef');
  const { bridge, mcId, clock, detail } = yacht;
  const qzid = await yacht.order(10_000);
  const reply = (price_minor: number) =>
    clock.run(bridge.provStep(mcId, qzid, 'supplier-reply', { lines: [{ n: 1, price_minor }] }));
  // Each of these is within what a supplier may add, but not both together.
  succeeded(await reply(1040));
  expect((await detail(qzid)).answer.order.reapproval).toBeNull();
  // Ten pieces at 140_000 make €14,000, where the order was for €100. Until that is approved the
  // order can be neither received nor confirmed.
  succeeded(await reply(140_000));
  const again = { code: 2891, error: expect.stringContaining('needs approving again') };
  expect(await clock.run(bridge.provReceive(mcId, qzid, []))).toMatchObject(again);
  expect(await clock.run(bridge.provStep(mcId, qzid, 'confirm', {}))).toMatchObject(again);

  const manager = await yacht.secondDevice('manager');
  const { companies } = await clock.run(manager.bridge.inbox(true));
  // The inbox and the waiting list are two ways to the same order, and the manager has to find it
  // in both.
  expect(companies[0]?.answer?.items).toMatchObject([{ order: qzid, amount_minor: 1_400_000, can_decide: true }]);
  expect(await manager.bridge.provWaiting(manager.mcId)).toMatchObject({ decide: [qzid] });
  const seen = (await clock.run(manager.bridge.provOrder(manager.mcId, qzid)))?.answer.fingerprint ?? '';
  succeeded(await clock.run(manager.bridge.provApprove(manager.mcId, qzid, { seen })));
  await yacht.sync();
  // The order goes on as 'sent', with the new approval beside the old one and not in its place.
  expect((await detail(qzid)).answer.order).toMatchObject({ state: 'sent', reapproval: null, approvals: [{}, {}] });
  succeeded(await clock.run(bridge.provReceive(mcId, qzid, [])));
});

test('above the manager’s limit an order waits until a second person has approved it', async () => {
  const yacht = await startProvisioning('manager');
  const { bridge, mcId, clock, detail } = yacht;
  const qzid = await largeOrder(yacht, 'captain');
  const approve = async () => {
    const { fingerprint: seen } = (await detail(qzid)).answer;
    return clock.run(bridge.provApprove(mcId, qzid, { seen, reason: 'The refit' }));
  };
  // `waits` tells that the approval was taken but is not enough. The order stays submitted, and
  // its first approver cannot supply the second approval too.
  expect(await approve()).toMatchObject({ ok: true, waits: true });
  expect((await detail(qzid)).answer).toMatchObject({
    order: { state: 'submitted' },
    approver: { can_decide: false, approved_by: [DEMO_PEOPLE.manager.uid] },
  });
  expect(await approve()).toMatchObject({ code: 2875 });

  const owner = await yacht.secondDevice('owner');
  expect(await owner.bridge.provWaiting(owner.mcId)).toMatchObject({ decide: [qzid] });
  const seen = (await clock.run(owner.bridge.provOrder(owner.mcId, qzid)))?.answer.fingerprint ?? '';
  const second = await clock.run(owner.bridge.provApprove(owner.mcId, qzid, { seen, reason: 'Agreed' }));
  // The second approval completes the order, so the answer has no `waits` at all.
  expect(second).not.toHaveProperty('waits');
  await yacht.sync();
  expect((await detail(qzid)).answer.order).toMatchObject({ state: 'approved', approvals: [{}, {}] });
});

test('whoever approved first may take it back, and is asked anew though nothing was changed', async () => {
  const yacht = await startProvisioning('manager');
  const { bridge, mcId, clock, detail, aboard } = yacht;
  const qzid = await largeOrder(yacht, 'captain');
  const seen = (await detail(qzid)).answer.fingerprint;
  const choice = { seen, reason: 'The refit' };
  succeeded(await clock.run(bridge.provApprove(mcId, qzid, choice)));
  // Having approved, the manager cannot do so again, but can still refuse while the second
  // approval is outstanding.
  expect((await detail(qzid)).answer.approver).toMatchObject({ can_decide: false, can_refuse: true });
  succeeded(await clock.run(bridge.provStep(mcId, qzid, 'send-back', { comment: 'Wait for the yard' })));
  aboard('captain').step(qzid, 'submit');
  aboard('owner').approve(qzid, { reason: 'Agreed' });
  await yacht.sync();
  // The owner's approval is the one that counts now. The manager's came before the sending back,
  // so it is gone, and the manager may decide again.
  expect((await detail(qzid)).answer).toMatchObject({
    order: { state: 'submitted' },
    approver: { can_decide: true, approved_by: [DEMO_PEOPLE.owner.uid] },
  });
  // The order was submitted again unchanged, so the same fingerprint serves. This is now the
  // second approval, and nothing waits any more.
  expect(await clock.run(bridge.provApprove(mcId, qzid, choice))).not.toHaveProperty('waits');
});

test('what only the owner may order alone, the captain does not approve', async () => {
  const yacht = await startProvisioning('captain');
  const { bridge, mcId, clock, detail } = yacht;
  const qzid = await largeOrder(yacht, 'owner');
  const { approver, fingerprint: seen } = (await detail(qzid)).answer;
  // 'self' means the owner, who wrote the order, and not whoever is looking at it. The word is for
  // the program, so the refusal must not show it.
  expect(approver).toMatchObject({ needs: 'self', can_decide: false });
  expect(await clock.run(bridge.provApprove(mcId, qzid, { seen, reason: 'The refit' }))).toMatchObject({
    code: 2875,
    error: expect.not.stringContaining('self'),
  });
});

test('one of two approvals does not make a dearer order approved, however often its supplier replies', async () => {
  const yacht = await startProvisioning('manager');
  const { bridge, mcId, clock, detail } = yacht;
  const qzid = await yacht.order(10_000);
  const reply = async (price_minor: number) => {
    succeeded(await clock.run(bridge.provStep(mcId, qzid, 'supplier-reply', { lines: [{ n: 1, price_minor }] })));
    return (await detail(qzid)).answer;
  };
  // Ten at 600_000 make €60,000, which takes two approvals. The manager gives the first one.
  const { fingerprint: seen } = await reply(600_000);
  expect(await clock.run(bridge.provApprove(mcId, qzid, { seen, reason: 'The refit' }))).toMatchObject({
    ok: true,
    waits: true,
  });
  expect((await detail(qzid)).stale).toBe(true);
  // The second reply adds just 1000 to 6_000_000. Measured against the amount that one person
  // approved, that would be small enough to pass, but with one approval of two there is no
  // approved amount yet, so the order still asks.
  expect((await reply(600_100)).order).toMatchObject({ est_minor: 6_001_000, reapproval: { state: 'asked' } });
  expect(await clock.run(bridge.provReceive(mcId, qzid, []))).toMatchObject({ code: 2891 });
});
