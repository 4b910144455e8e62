/*
 * Exercises the saving and syncing of one dashboard layout record across simulated devices. The
 * first test signs two people in on fresh devices and checks who receives the layout; the second
 * lets one person edit on two devices and checks that both end with the same merged body. Each
 * expectation comes after a sync of the devices it reads.
 */
import { expect, test } from 'vitest';
import type { JsonRecord } from '#shared/values';
import { startDevice } from '#testing/device';
import { signIn, startSignedIn } from '#testing/sign-in';

test('a dashboard’s layout follows the person who made it, and nobody else', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'manager' });
  const layout = { widgets: [{ id: 'tax', size: 's' }], forType: 'vessel', known: ['tax'] };
  await core.bridge.recordsSave(core.mcId, 'dashboard_layout', { body: layout });
  await core.bridge.syncLogNow(null);

  // Each round uses a new device, so whatever it lists can only have come through the sync.
  for (const [as, bodies] of [
    ['manager', [layout]],
    ['owner', []],
  ] as const) {
    const device = await startDevice(core);
    const { mcId } = await signIn(device, core.sandbox, as);
    await device.bridge.syncLogNow(null);
    const stored = await device.bridge.recordsList(mcId, 'dashboard_layout');
    expect(stored.map(({ body }) => body)).toEqual(bodies);
  }
});

test('what one person arranges on two Macs stands on both, whichever was open first', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'manager' });
  const other = await startDevice(core);
  const { mcId } = await signIn(other, core.sandbox, 'manager');
  const sides = [
    { bridge: core.bridge, mcId: core.mcId },
    { bridge: other.bridge, mcId },
  ] as const;
  const layout = (...widgets: [id: string, size: string][]) => ({
    widgets: widgets.map(([id, size]) => ({ id, size })),
    forType: 'vessel',
    known: ['cash', 'tax', 'docs'],
  });
  // `opened` is the body from which the edit began. The very first save has none.
  const save = ({ bridge, mcId: id }: (typeof sides)[number], body: object, opened?: JsonRecord) =>
    core.clock.run(bridge.recordsSave(id, 'dashboard_layout', { body, opened }));
  // Two rounds, because the first device syncs before the second has sent its changes and needs
  // another turn to fetch them.
  const sync = async () => {
    for (const { bridge } of [...sides, ...sides]) await core.clock.run(bridge.syncLogNow(null));
  };
  const shown = () =>
    Promise.all(sides.map(async ({ bridge, mcId: id }) => (await bridge.recordsList(id, 'dashboard_layout'))[0]?.body));

  const first = layout(['cash', 'l'], ['tax', 's'], ['docs', 's']);
  await save(sides[0], first);
  await sync();
  // Neither knows of the other's.
  await save(sides[0], layout(['docs', 's'], ['cash', 'l'], ['tax', 's']), first);
  await save(sides[1], layout(['cash', 'm'], ['docs', 's']), first);
  await sync();
  // One side moved `docs` to the front, the other made `cash` medium and dropped `tax`: all three
  // changes stand.
  const both = layout(['docs', 's'], ['cash', 'm']);
  expect(await shown()).toEqual([both, both]);

  // An edit that began before the others came.
  await save(sides[0], layout(['cash', 'l'], ['tax', 's'], ['docs', 'm']), first);
  await sync();
  // Compared with `first`, only the size of `docs` differs, so the order, the medium `cash` and
  // the missing `tax` remain.
  const all = layout(['docs', 'm'], ['cash', 'm']);
  expect(await shown()).toEqual([all, all]);
});
