/** What somebody leaves unsent on a Mac that colleagues share: nobody speaks for them, and nobody loses it unawares. */
import { expect, test } from 'vitest';
import { flushAllAccessEvents, recordAccessEvent } from '#core/bank/access-events';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { startProvisioning, succeeded } from '#testing/fixtures/provisioning';
import { signIn, startSignedIn } from '#testing/sign-in';

const { captain, manager } = DEMO_PEOPLE;

/**
 * The captain starts on the shared Mac, while the engineer adds entries as another person aboard.
 * The helpers returned here change who is signed in and read what is still kept back.
 */
async function startAboard() {
  const yacht = await startProvisioning('captain');
  const { bridge, clock, sandbox, sync } = yacht;
  // The sign-out happens with the network as the test left it, and the network returns only before
  // the next person signs in. What was done offline therefore gets its first chance to be sent
  // under somebody else's session.
  const handTo = async (next: 'captain' | 'manager') => {
    await clock.run(bridge.sessionSignOut());
    yacht.setOnline(true);
    await clock.run(signIn(yacht, sandbox, next));
    await sync();
    // Access events have a flush of their own, and the register is compared right after a
    // handover.
    await clock.run(flushAllAccessEvents());
  };
  // Reads the number left from the log status and from the overview, so that a test notices when
  // the two disagree.
  const kept = async () => {
    const { accounts } = await clock.run(bridge.syncOverview());
    const { state, left } = await bridge.syncLogStatus();
    return { state, left, inOverview: accounts[0]?.network.left };
  };
  const engineer = yacht.aboard('engineer');
  // One line of 1000 thousandths at 200,000 makes the estimate of 200,000. The order is added as a
  // draft and then submitted, because the captain can approve only what has been asked for.
  const orderParts = () => {
    const parts = { state: 'draft', dept: 'engineering', kind: 'parts', funding: 'owner', currency: 'EUR' };
    const lines = [{ n: 1, text: 'Filters', qty_milli: 1000, price_minor: 200_000, est_minor: 200_000 }];
    const { qzid } = engineer.add('prov.order', { ...parts, lines, est_minor: 200_000, made: engineer.stamp() });
    engineer.step(qzid, 'submit');
    return qzid;
  };
  // The fingerprint is read just before approving, so the approval is for the order as this Mac
  // shows it at that moment.
  const approve = async (order: string) => {
    const seen = (await yacht.detail(order)).answer.fingerprint;
    succeeded(await clock.run(bridge.provApprove(yacht.mcId, order, { seen })));
  };
  return { ...yacht, engineer, orderParts, approve, handTo, kept };
}

test('notes, orders and deliveries wait for who wrote them, and other changes go with whoever is next', async () => {
  const { bridge, mcId, order, detail, draft, setOnline, secondDevice, handTo, kept } = await startAboard();
  const [sent, colleague] = [await order(2000), await secondDevice('operator')];
  // The colleague's device syncs before it reads, so it shows what has reached the service and not
  // what only the shared Mac holds.
  const onShore = async () => {
    await colleague.bridge.syncLogNow(null);
    const notes = await colleague.bridge.notesList(colleague.mcId, 't-1');
    const { suppliers } = await colleague.bridge.provSuppliers(colleague.mcId);
    return { notes: notes.map(({ authorLabel }) => authorLabel), suppliers: suppliers.map(({ name }) => name) };
  };

  // Four changes are made offline: a note, a delivery, a draft and a supplier. Only the supplier
  // may go out under the manager.
  setOnline(false);
  await bridge.notesAdd(mcId, 't-1', 'The crane is broken');
  succeeded(await bridge.provReceive(mcId, sent, [{ n: 1, outcome: 'short', received_milli: 7000 }]));
  await draft(1000);
  succeeded(await bridge.provAddSupplier(mcId, null, { name: 'Fish Quay' }));
  await handTo('manager');
  expect(await onShore()).toEqual({ notes: [], suppliers: expect.arrayContaining(['Fish Quay']) });
  // The note, the delivery and the draft make three. They wait for the captain and do not keep the
  // state from being `uptodate`.
  expect(await kept()).toEqual({ state: 'uptodate', left: 3, inOverview: 3 });

  await handTo('captain');
  // The manager's session in between leaves no trace: the note and the receipt both carry the
  // captain, who wrote them.
  expect(await onShore()).toMatchObject({ notes: [captain.name] });
  expect((await detail(sent)).answer).toMatchObject({ order: { state: 'received' }, receipts: [{ by: captain.uid }] });
  expect(await kept()).toEqual({ state: 'uptodate', left: 0, inOverview: 0 });
});

test('an order stands as the company has it until whoever changed it on this Mac is back', async () => {
  const yacht = await startAboard();
  const { bridge, mcId, orderParts, approve, draft, draftOf, order, sync, setOnline, handTo } = yacht;
  const asked = orderParts();
  const drafted = await draft(1000);
  // Brings the engineer's order here and sends the draft, so that both are known to the service
  // before the network goes.
  await sync();
  const orders = async () => {
    const listed = await bridge.provOrders(mcId);
    return Object.fromEntries(listed.map((each) => [each.order, `${each.state} ${each.est_minor}`]));
  };

  setOnline(false);
  await approve(asked);
  succeeded(await bridge.provSaveDraft(mcId, drafted, draftOf(7000)));
  const submitted = await order(2000);
  // What the captain sees while offline: the approval, the new draft amount and the new order all
  // show at once, though none has been sent.
  const typed = { [asked]: 'approved 200000', [drafted]: 'draft 7000', [submitted]: 'submitted 2000' };
  expect(await orders()).toEqual(typed);
  await handTo('manager');
  // The approval is taken back to `submitted`, as the company has it. The captain's draft and the
  // order made offline are not in the manager's list at all.
  expect(await orders()).toEqual({ [asked]: 'submitted 200000' });
  // Whoever else may approve it is asked, and can.
  await approve(asked);

  await handTo('captain');
  // The captain's changes show again although the manager has approved the same order meanwhile.
  // Only the order submitted offline has moved on, to `sent`, now that it could go out.
  expect(await orders()).toEqual({ ...typed, [submitted]: 'sent 2000' });
});

test('whoever is back is told what became of their approval meanwhile, and nobody else', async () => {
  const { bridge, engineer, orderParts, approve, sync, setOnline, handTo } = await startAboard();
  const asked = orderParts();
  await sync();
  setOnline(false);
  await approve(asked);
  await handTo('manager');
  // The order is cancelled while the captain's approval still waits on this Mac, so the approval
  // has nothing left to approve.
  engineer.step(asked, 'cancel', { reason: 'Found some' });
  await sync();
  // A lost change that names its actor is listed for that person only, so the manager sees none,
  // whatever their role allows.
  expect((await bridge.syncLogStatus()).lostEntries).toEqual([]);
  await handTo('captain');
  expect((await bridge.syncLogStatus()).lostEntries).toMatchObject([{ type: 'prov.order', name: 'AUR-ENG-0001' }]);
});

test('the access register names who did a thing, however soon they sign out', async () => {
  const { mcId, sandbox, setOnline, handTo } = await startAboard();
  const profile = (name: string) => recordAccessEvent(mcId, 'crew.profile_opened', { profile: name });
  // Events without a profile are left out, so that others in the register do not disturb the
  // comparison.
  const register = () =>
    sandbox.network.accessEvents
      .of(DEMO_COMPANIES.aurelia)
      .flatMap(({ detail, actor }) => (detail.profile ? `${detail.profile} ${actor.label}` : []));
  // Recorded online, with the sign-out right behind it: the event must still carry the captain's
  // name.
  profile('one');
  await handTo('manager');
  setOnline(false);
  profile('two');
  await handTo('captain');
  // The network is back and the events were flushed, yet `two` is missing: it waits for the
  // manager and is not sent in the captain's name.
  expect(register()).toEqual([`one ${captain.name}`]);
  await handTo('manager');
  expect(register()).toEqual([`one ${captain.name}`, `two ${manager.name}`]);
});

test('a refused change is shown to whoever can settle it, not to the next person on the Mac', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { bridge, clock, mcId, sandbox } = core;
  const { guards } = sandbox.network.log;
  // While this guard stands, the service refuses both changes below. Taking it away later does not
  // settle them; they stay refused on this Mac.
  guards.push(() => ({ code: 2179, message: 'Not in this role.' }));
  await bridge.recordsSave(mcId, 'asset', { body: { name: 'Tender' } });
  await bridge.notesAdd(mcId, 't-1', 'The crane is broken');
  expect(await clock.run(bridge.syncLogNow(null))).toMatchObject({ state: 'refused', refused: 2 });
  guards.pop();

  // The network was never off here, so this handover only changes the person and answers with the
  // status after a sync.
  const handTo = async (next: 'captain' | 'manager') => {
    await clock.run(bridge.sessionSignOut());
    await clock.run(signIn(core, sandbox, next));
    return clock.run(bridge.syncLogNow(null));
  };
  // Every count of refused changes is zero for the captain, though both are still kept on this
  // Mac.
  expect(await handTo('captain')).toMatchObject({
    state: 'uptodate',
    refused: 0,
    refusedTotal: 0,
    refusedEntries: [],
  });
  // Whoever removes the company's data loses them all the same, and is warned.
  expect((await bridge.syncOverview()).accounts).toMatchObject([{ network: { left: 2 } }]);
  // The sync in this handover has not sent them again, even with the guard gone: a refused change
  // waits until somebody asks for a retry.
  expect((await handTo('manager')).refusedEntries).toHaveLength(2);
  expect(await clock.run(bridge.syncLogRetry('all'))).toMatchObject({ state: 'uptodate', refused: 0 });
});
