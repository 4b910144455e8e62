/*
 * Calls operations as a page would and checks what reaches the handlers and what comes back, then
 * sends events from the core and checks which windows hear them. The operation tests mostly use
 * pageServing, whose core has only the handlers a test gives it, while the event tests start an
 * offline core and open windows on its host. The last test compares types alone, so it is the type
 * checker that decides it.
 */
import { describe, expect, expectTypeOf, test, vi } from 'vitest';
import type { PageOptions } from '#host/host';
import { startOfflineCore } from '#testing/core';
import { TestWindows } from '#testing/host-windows';
import { emit, emitTo, emitToSender, showAndEmit } from './events';
import type { Operations, Sender } from './operations';
import type { Bridge } from './page-bridge';
import { createBridgeEnd } from './register';
import { encode } from './wire';

const SIZE = { width: 800, height: 600 };
const PAGE: PageOptions = { page: 'import', title: 'Import', size: SIZE, minSize: SIZE, background: '#000' };

/** A page whose core serves the given table alone. */
function pageServing(table: Operations) {
  const windows = new TestWindows();
  windows.connectBridge(createBridgeEnd([table]));
  const window = windows.openPage(PAGE);
  const { bridge } = window.end;
  // Looks the operation up by name at run time, so that a test can call names such as echo, which
  // the bridge's type does not have.
  const call = (name: string, ...args: unknown[]) => Reflect.get(bridge, name)(...args);
  return { window, bridge, call };
}

/**
 * Answers with what arrived, less the sender, so that a test can see the arguments as the core got
 * them.
 */
const echo = (_sender: Sender, ...args: unknown[]) => args;

describe('operations', () => {
  test('carry plain data both ways, and leave a missing argument missing', async () => {
    const { call } = pageServing({ echo });
    // Plain JSON would turn the undefined and the NaN into null and the bytes into an object. The
    // strict comparison also tells an undefined argument from a missing one.
    const args = [undefined, null, Number.NaN, { bytes: new Uint8Array([0, 255]) }];
    expect(await call('echo', ...args)).toStrictEqual(args);
    expect(await call('echo')).toStrictEqual([]);
  });

  test('send none of the buffer around a byte array', async () => {
    // The subarray starts after the seven characters of "secret|" but shares their memory. The
    // check reads the whole buffer behind the answer, so it would show them if they had travelled
    // too.
    const { call } = pageServing({ read: () => Buffer.from('secret|public').subarray(7) });
    expect(Buffer.from((await call('read')).buffer).toString()).toBe('public');
  });

  test('answer each call for itself, and reject with the sentence alone', async () => {
    const slow = Promise.withResolvers<string>();
    const { call, window } = pageServing({
      slow: () => slow.promise,
      refuse: () => Promise.reject(Object.assign(new RangeError('The year is closed.'), { code: 2100 })),
      notData: () => () => {},
      sender: (sender) => sender.id,
    });
    // Asked first and answered last, so replies have to be matched to their calls and not to the
    // order of asking.
    const first = call('slow');
    // The handler rejects with a RangeError that has a code, and the page is to get a plain Error
    // with the same message.
    await expect(call('refuse')).rejects.toStrictEqual(new Error('The year is closed.'));
    // A function cannot be sent, neither as an answer nor, in the next line, as an argument. Both
    // calls must reject rather than hang, and the call after them must still work.
    await expect(call('notData')).rejects.toThrow();
    await expect(call('sender', () => {})).rejects.toThrow();
    expect(await call('sender')).toBe(window.id);
    slow.resolve('late');
    expect(await first).toBe('late');
  });

  test('asked for together are taken one to a turn of the event loop, so that they never add up to a long pause', async () => {
    let turn = 0;
    // An immediate that is set from within an immediate runs in the next turn of the loop, so this
    // counts turns. It has to be cleared, or it would go on for ever.
    let next = setImmediate(function count() {
      turn += 1;
      next = setImmediate(count);
    });
    const { call } = pageServing({ turnNow: () => turn });
    const turns = await Promise.all([call('turnNow'), call('turnNow'), call('turnNow')]);
    clearImmediate(next);
    // Three different counts mean that no two of the calls were handled in the same turn.
    expect(new Set(turns).size).toBe(3);
  });

  // Each row has the operation, the arguments given by the page and those that reach the core. A
  // missing argument is filled in where the operation has a conversion for it: cashcalls with 7
  // alone sends 7 and false. The last row shows that an empty text is kept and does not become
  // null.
  test.each([
    ['badges', ['true'], [false]],
    ['badges', [true], [true]],
    ['cashcalls', [7], [7, false]],
    ['counterpartyEnrich', [7, 'uid', 1], [7, 'uid', true]],
    ['syncAllNow', [null], [{}]],
    ['importFilePreview', ['s', 1], ['s', 1, 0]],
    ['invCreate', [7, 'form', {}], [7, 'form', {}, null]],
    ['invCreate', [7, 'form', {}, ''], [7, 'form', {}, '']],
  ])('%s called with %j sends %j', async (name, given, sent) => {
    // Whether the person may see the company is looked up in the database.
    await startOfflineCore();
    expect(await pageServing({ [name]: echo }).call(name, ...given)).toStrictEqual(sent);
  });

  test('are absent unless served, and cannot be served twice', () => {
    expect(pageServing({ echo }).bridge).not.toHaveProperty('p3Export');
    // The clash is found when the bridge end is made, before any page calls it.
    expect(() => createBridgeEnd([{ echo }, { echo }])).toThrow('echo is registered twice');
  });

  test('include one that answers nothing', async () => {
    const rendererLog = vi.fn();
    const { call, window } = pageServing({ rendererLog });
    // The page gets undefined at once and no promise, so the test has to poll until the message
    // has arrived.
    expect(call('rendererLog', 'warn', 'bank', 'slow', null)).toBeUndefined();
    await expect.poll(() => rendererLog.mock.calls).toEqual([[window, 'warn', 'bank', 'slow', null]]);
  });

  test('travel on their fixed channels, and nothing else reaches a handler', async () => {
    // This end is spoken to directly with encoded requests, past the page's bridge, so the channel
    // names themselves are tested. An object inherits "constructor", which a careless lookup by
    // name would take for a handler.
    const core = createBridgeEnd([{ p3Export: () => 'exported', vaultProgress: () => 'asked' }]);
    const { window } = pageServing({});
    const ask = (channel: string) =>
      new Promise((reply) => core.receive(window, encode({ kind: 'request', id: 1, channel, args: [] }), reply));
    expect(await ask('p3:export')).toContain('exported');
    expect(await ask('vaultProgressGet')).toContain('asked');
    expect(await ask('constructor')).toContain('cannot answer');
    // A message that cannot be read is dropped: it neither throws nor gets a reply.
    expect(() => core.receive(window, '{not a message', expect.unreachable)).not.toThrow();
  });
});

describe('events', () => {
  test('reach each subscription until that one is ended', async () => {
    const { bridge, clock } = await startOfflineCore();
    const heard = vi.fn();
    // The same function is subscribed twice, and each subscription counts. The first event is
    // heard twice, the second once, and the last two not at all. Ending the first subscription
    // again must not end the second.
    const endFirst = bridge.onCashChanged(heard);
    const endSecond = bridge.onCashChanged(heard);
    emit('cashChanged', 1);
    await clock.settle();
    endFirst();
    endFirst();
    emit('cashCallsChanged', 2);
    await clock.settle();
    endSecond();
    emit('cashChanged', 3);
    emit('cashCallsChanged', 3);
    await clock.settle();
    expect(heard.mock.calls).toEqual([[1], [1], [2]]);
  });

  test('reach every window, past one that fails', async () => {
    const { host } = await startOfflineCore();
    // The window that fails was opened before the one that is checked, so an error that stopped
    // the round would keep the event from the later one.
    host.windows.openPage(PAGE).send = () => {
      throw new Error('gone');
    };
    const last = host.windows.openPage(PAGE);
    showAndEmit('focusTransaction', 4, 'T-1');
    expect(last.end.events('focusTransaction')).toEqual([[4, 'T-1']]);
    expect(last.timesFocused).toBe(1);
  });

  test('for the sender go to it alone, and to everyone once it has closed', async () => {
    const core = await startOfflineCore();
    const asker = core.host.windows.openPage(PAGE);
    emitToSender(asker, 'askProgress', { mcId: 1, step: 'Reading' });
    asker.close();
    // With the asker closed, emitToSender turns to everyone, whereas emitTo in the next line lets
    // its event go unheard.
    emitToSender(asker, 'askProgress', { mcId: 1, step: 'Writing' });
    emitTo(asker, 'importFocus', 1);
    expect(asker.end.events('askProgress')).toEqual([[{ mcId: 1, step: 'Reading' }]]);
    expect(core.events('askProgress')).toEqual([[{ mcId: 1, step: 'Writing' }]]);
    expect(core.events('importFocus')).toEqual([]);
  });
});

test("the page's types follow the tables and the event map", () => {
  expectTypeOf<Bridge['copyPassword']>().toEqualTypeOf<(loginId: string) => Promise<boolean>>();
  expectTypeOf<Bridge['rendererLog']>().returns.toBeUndefined();
  expectTypeOf<Parameters<Bridge['onVatUpdated']>[0]>().toEqualTypeOf<(id: number) => void>();
  expectTypeOf<Bridge>().not.toHaveProperty('lwMoneyOut');
});
