/*
 * Checks that an order being written survives a restart of the app and is dropped once it is
 * saved, given up or changed elsewhere. A launch imports `start` afresh, so its module variables
 * begin empty, while the stubbed storage lasts for the whole test; what a second launch still
 * knows has come through that storage. Plain objects stand in for the controls. A drawing follows
 * the builder's order of calls: `startOfOrder`, `takeUp`, typing, then `keepEntered`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { type BuilderLine, freeLine } from './lines';

type Context = Parameters<typeof import('./start').openNewOrder>[0];

/**
 * `mcId` and `st.me` go into the storage key, here `tc.order.v1 chef 1`. `go` does nothing but
 * must exist, since `openNewOrder` ends by calling it.
 */
const chef = { go() {}, mcId: 1, st: { me: 'chef' } } as unknown as Context;

beforeEach(() => {
  // A new map for each test keeps one test's order out of the next; launches within a test share
  // it.
  const items = new Map<string, string>();
  const storage = { getItem: (key: string) => items.get(key) ?? null, setItem: items.set.bind(items) };
  vi.stubGlobal('localStorage', storage);
});
afterEach(() => void vi.unstubAllGlobals());

/** The app as it is after a launch. */
async function launch() {
  // Without this the import would answer the module already loaded, with its `building` and `read`
  // still set, and no restart would be tested.
  vi.resetModules();
  const start = await import('./start');
  /** Draws the builder with a supplier and a berth, and answers what then stands in it. */
  function draw(typed?: { berth: string; lines: BuilderLine[] }, opened = start.startOfOrder()) {
    // No listener is ever called, so `draw` has to call `keepEntered` itself, as an input event
    // would.
    const listening = { checked: false, type: 'text', addEventListener() {} };
    const [supplier, berth] = [
      { ...listening, value: 'market' },
      { ...listening, value: '' },
    ];
    let lines: readonly BuilderLine[] = [];
    const controls = [supplier, berth] as unknown as HTMLInputElement[];
    lines = start.takeUp(opened, controls, () => lines, opened.seed.lines);
    // Typing comes after `takeUp`, which notes the controls' values as `offered`; typed earlier,
    // the berth would count as offered and not as entered.
    if (typed) [berth.value, lines] = [typed.berth, typed.lines];
    start.keepEntered();
    return [berth.value, ...lines.map(({ text }) => text)];
  }
  return { ...start, draw };
}

test('an order that is being written outlasts the app, until it is saved or given up', async () => {
  const before = await launch();
  before.openNewOrder(chef);
  before.draw();
  expect(before.hasEntered()).toBe(false);
  before.draw({ berth: 'Berth 12', lines: [freeLine('Ice'), freeLine('Salt')] });

  const after = await launch();
  expect(after.isHalfWritten(chef)).toBe(true);
  expect(after.isHalfWritten({ ...chef, st: { ...chef.st, me: 'captain' } })).toBe(false);
  after.openNewOrder(chef);
  expect(after.draw()).toEqual(['Berth 12', 'Ice', 'Salt']);
  expect(after.hasEntered()).toBe(true);
  // This also clears `read`, so the `keepEntered` below returns early and can't write the order
  // back.
  after.forgetEntered();
  // A refused submission leaves the saved order on the screen.
  after.keepEntered();
  expect((await launch()).isHalfWritten(chef)).toBe(false);
});

test('suggestions that were only looked at are no half-written order', async () => {
  const { openNewOrder, isHalfWritten, hasEntered, draw } = await launch();
  // The seed's lines are also the order's own, so equal lines count as nothing entered.
  openNewOrder(chef, null, { lines: [freeLine('Ice')] });
  expect(draw()).toEqual(['', 'Ice']);
  expect([isHalfWritten(chef), hasEntered()]).toEqual([false, false]);
  draw({ berth: 'Berth 12', lines: [freeLine('Ice')] });
  expect([isHalfWritten(chef), hasEntered()]).toEqual([true, true]);
});

test('what was changed in a draft is forgotten once somebody else has changed it', async () => {
  const draft = (fingerprint: string) => ({ answer: { order: { qzid: 'draft' }, fingerprint } }) as OrderDetail;
  const before = await launch();
  before.openNewOrder(chef, draft('first'));
  before.draw({ berth: 'Berth 12', lines: [freeLine('Ice')] });
  const after = await launch();
  after.openNewOrder(chef, draft('first'));
  expect(after.draw()).toEqual(['Berth 12', 'Ice']);
  // The key is the same, as it holds the draft's `qzid`, but the kept fingerprint is `first`, so
  // what was kept is passed over.
  after.openNewOrder(chef, draft('second'));
  expect(after.draw()).toEqual(['']);
});

test('an order that is drawn after the person has opened another one leaves that one alone', async () => {
  const { openNewOrder, startOfOrder, draw } = await launch();
  openNewOrder(chef, { answer: { order: { qzid: 'draft' }, fingerprint: 'first' } } as OrderDetail);
  const left = startOfOrder();
  openNewOrder(chef);
  // `left` is no longer the current `building`: `takeUp` returns before it sets `read`, and
  // `keepEntered` writes nothing.
  draw({ berth: 'Berth 12', lines: [freeLine('Ice')] }, left);
  expect(draw()).toEqual(['']);
});

test('an order that was to be sent once approved still is after the service has built it', async () => {
  const { openNewOrder, openBuiltOrder, startOfOrder, takeUp, keepEntered } = await launch();
  const draw = (checked: boolean) => {
    const sends = { type: 'checkbox', value: 'on', checked, addEventListener() {} };
    takeUp(startOfOrder(), [sends] as unknown as HTMLInputElement[], () => []);
    keepEntered();
    return sends.checked;
  };
  openNewOrder(chef);
  draw(true);
  openBuiltOrder(chef, { answer: { order: { qzid: 'built' }, fingerprint: 'first' } } as OrderDetail);
  // The tick equals what was offered, so it is no change by the person; `takeUp` restores
  // checkboxes before it makes that comparison.
  expect(draw(false)).toBe(true);
});

test('a supplier stays chosen while the suppliers cannot be read', async () => {
  const { openNewOrder, startOfOrder, takeUp, keepEntered } = await launch();
  openNewOrder(chef);
  /** As a browser's list of choices, it holds none that it doesn't offer. */
  const draw = (offered: string[]) => {
    let held = '';
    const supplier = {
      checked: false,
      addEventListener() {},
      get value() {
        return held;
      },
      set value(chosen: string) {
        held = offered.includes(chosen) ? chosen : '';
      },
    };
    takeUp(startOfOrder(), [supplier as unknown as HTMLInputElement], () => []);
    keepEntered();
    return supplier;
  };
  draw(['market']).value = 'market';
  keepEntered();
  // The control refuses `market` and holds an empty value, yet `takeUp` remembers the choice as
  // missing and `keepEntered` stores that instead.
  expect(draw([]).value).toBe('');
  expect(draw(['market']).value).toBe('market');
});
