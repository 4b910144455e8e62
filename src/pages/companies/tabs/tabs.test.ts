/*
 * Exercises the path from a default tab list to the modules shown: part switches first, then the
 * person's seat, then the registered modules. The list cache is tested here as well, on a clock
 * set by hand.
 */
import { expect, test, vi } from 'vitest';
import { type ModuleDefinition, registerKindModule, registerModule } from '#pages/navigation/modules';
import {
  setBudgetV2Switch,
  setCashSwitch,
  setProvisioningSwitch,
  setToPaySwitch,
} from '#pages/navigation/tab-switches';
import { roleDefaults } from '#shared/abilities';
import type { AppFlavor } from '#shared/edition';
import { type AccessGate, modulesFor, personalBaseTabs, seatAllows, withParts } from './index';
import { createListCache } from './list-cache';
import type { TabId } from './tables';

// Hoisted above the imports, so that the global exists when the imported modules load.
vi.hoisted(() => vi.stubGlobal('quendrill', { capabilities: { app: 'thistlecomb' } }));

const PLAIN = 1;
const ALL_ON = 2;
for (const set of [setToPaySwitch, setCashSwitch, setBudgetV2Switch, setProvisioningSwitch]) set((id) => id === ALL_ON);

// In the second row To Pay moves up to just before Records, and Cash takes index 1 because there
// is no Bank to follow.
test.each<[TabId[], number, AppFlavor, string]>([
  [['dashboard', 'bank', 'payments', 'documents'], ALL_ON, 'thistlecomb', 'dashboard bank cash topay records'],
  [['dashboard', 'documents', 'tax', 'payments'], ALL_ON, 'thistlecomb', 'dashboard cash topay records tax'],
  [
    ['dashboard', 'documents', 'statements'],
    ALL_ON,
    'lanternwick',
    'dashboard cash topay provisioning records budget statements',
  ],
  [['dashboard', 'payments', 'invoices', 'provisioning', 'settings'], PLAIN, 'thistlecomb', 'dashboard payments'],
])('%j of company %d in %s becomes "%s"', (ids, company, app, tabs) => {
  expect(withParts(ids, company, app).join(' ')).toBe(tabs);
});

test('a personal account takes the served tabs, with the dashboard first', () => {
  // 7 and 'later' are unknown ids and cash is dropped. To Pay turns into Payments, which then
  // merges with the one served.
  const served = ['topay', 7, 'records', 'cash', 'payments', 'later', 'dashboard'];
  expect(personalBaseTabs(served)).toEqual(['dashboard', 'payments', 'documents']);
  // Nothing is left once cash is gone, so the built-in personal list applies, and that has income.
  expect(personalBaseTabs(['cash'])).toContain('income');
});

test('a company shows the built modules that its kind and the person’s seat allow', () => {
  const module = (id: string, title = id): ModuleDefinition => ({ id, title, group: 'Money', mount() {} });
  for (const id of ['dashboard', 'payments', 'company', 'voyage']) registerModule(module(id));
  registerKindModule('personal', module('dashboard', 'my money'));
  const titles = (type: string | null, gate: AccessGate | null = null) =>
    modulesFor(type, gate, PLAIN)
      .map(({ title }) => title)
      .join(', ');

  expect(titles('vessel')).toBe('dashboard, Bank, payments, The yacht, voyage');
  expect(titles(null)).toBe('dashboard, Bank, payments, company');
  expect(titles('personal')).toBe('my money, Bank, payments');
  expect(titles('vessel', { abilities: roleDefaults('crew'), frozen: false })).toBe('dashboard');
  // Frozen takes payments away whatever the role allows.
  expect(titles('shore', { abilities: roleDefaults('manager'), frozen: true })).toBe('dashboard, Bank, company');
});

test.each([
  [{}, true],
  [{ lead: false }, false],
  [{ budgetV2: false }, false],
  [{ abilities: roleDefaults('crew') }, false],
])('a head of department who provisions has the budget’s tab, but with %j: %s', (change, isShown) => {
  // Holds neither budget ability, so the tab depends on the department rule alone.
  const gate = { abilities: ['prov.request'], frozen: false, dept: 'interior', lead: true, budgetV2: true };
  expect(seatAllows('budget', { ...gate, ...change }, [])).toBe(isShown);
});

test('the list cache shares a call, and asks again sooner after a failure', async () => {
  let time = 0;
  const cache = createListCache({ clock: () => time });
  // Only the first call rejects.
  const call = vi.fn(async () => ({ ok: true })).mockRejectedValueOnce(new Error(''));
  const callsBy = async (ms: number, force = false) => {
    time = ms;
    // Both ask before either is answered, so the second joins the first one's flight.
    await Promise.all([cache.get(1, call, force), cache.get(1, call)]);
    return call.mock.calls.length;
  };
  expect(await callsBy(0)).toBe(1);
  expect(cache.peek(1)).toEqual({ ok: false, error: 'No answer', code: null });
  // The failure at 0 lasts through 14,999. The success at 15,000 is 59,999 old at 74,999, still
  // fresh, and expires at 60,000.
  expect([await callsBy(14_999), await callsBy(15_000), await callsBy(74_999), await callsBy(75_000)]).toEqual([
    1, 2, 2, 3,
  ]);
  // The forced get calls again although the answer is 1 ms old, while the plain one beside it uses
  // that answer.
  expect(await callsBy(75_001, true)).toBe(4);
});
