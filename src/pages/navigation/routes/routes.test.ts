/*
 * These tests fix how routes are made canonical, kept, restored and told to listeners, and how
 * screen keys reach a company's tab. The routes module holds its current route, listeners and
 * roster between tests, while storage is stubbed afresh by each test that navigates. Steps inside
 * a test therefore depend on their order.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { installShellNavigator } from '#pages/shell/screen-keys';
import {
  canonicalBankRoute,
  forgetRoute,
  getRoute,
  navigate,
  onRoute,
  type Route,
  restoredRoute,
  setRouteRoster,
} from './index';
import { openInShell } from './open-in-shell';

/**
 * Banks 1 and 2 belong to company 1, and bank 3 is its own company, so a route for bank 2 must
 * come out under company 1.
 */
const ROSTER = [
  { id: 1, entity_primary_id: 1 },
  { id: 2, entity_primary_id: 1 },
  { id: 3, entity_primary_id: 3 },
];
const HOME = { mcId: null, module: 'home' };

function newStorage(name: 'localStorage' | 'sessionStorage'): void {
  const items = new Map<string, string>();
  // The Map methods are bound because they throw when called on the stub object. A missing key
  // reads as null, as in real storage.
  vi.stubGlobal(name, {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: items.set.bind(items),
    removeItem: items.delete.bind(items),
  });
}

afterEach(() => void vi.unstubAllGlobals());

test.each<[Route, Route]>([
  [
    { mcId: 2, module: 'tax' },
    { mcId: 1, module: 'tax', params: { bank: '2' } },
  ],
  [
    { mcId: 2, module: 'bank', params: { overview: '1' } },
    { mcId: 1, module: 'bank', params: { bank: '2' } },
  ],
  [
    { mcId: 1, module: 'bank', params: { bank: '3', card: '7' } },
    { mcId: 1, module: 'bank', params: { card: '7' } },
  ],
  [
    { mcId: 3, module: 'bank', params: { bank: '3' } },
    { mcId: 3, module: 'bank' },
  ],
])('%j is taken as %j', (route, canonical) => {
  expect(canonicalBankRoute(route, ROSTER)).toEqual(canonical);
});

test('a reload restores the route while its company exists, and a new window opens at home', () => {
  newStorage('localStorage');
  newStorage('sessionStorage');
  const route = { mcId: 3, module: 'tax', params: { view: 'vat' } };
  navigate(route);
  // The first call in a window answers home although a route is stored; only the second one counts
  // as a reload.
  expect(restoredRoute([1, 3])).toEqual(HOME);
  expect(restoredRoute([1, 3])).toEqual(route);
  expect(restoredRoute([1])).toEqual(HOME);
  navigate({ mcId: null, module: 'approvals' });
  expect(restoredRoute([]).module).toBe('approvals');
  navigate({ mcId: null, module: 'tax' });
  expect(restoredRoute([])).toEqual(HOME);
});

test('somebody else begins at home, even if the last person’s page is drawn once more before it goes', () => {
  newStorage('localStorage');
  newStorage('sessionStorage');
  restoredRoute([]);
  navigate({ mcId: 3, module: 'statements' });
  forgetRoute();
  navigate(getRoute(), 'event');
  expect(restoredRoute([3])).toEqual(HOME);
});

test('every listener hears a redirect after the route that caused it', () => {
  newStorage('localStorage');
  const heard: string[] = [];
  onTestFinished(onRoute(({ mcId, module }) => module === 'cash' && navigate({ mcId, module: 'bank' }, 'event')));
  onTestFinished(onRoute(({ module }, _previous, origin) => heard.push(`${module} by ${origin}`)));
  navigate({ mcId: 1, module: 'cash' });
  // The first listener redirects from inside its own call, yet the second must hear "cash" before
  // "bank".
  expect(heard).toEqual(['cash by user', 'bank by event']);
});

test('a screen key opens the tab of the bank’s company', () => {
  newStorage('localStorage');
  expect(openInShell('vat', 2)).toBe(false);
  setRouteRoster(ROSTER);
  installShellNavigator();
  expect(openInShell('vat', 2, { run: '9' })).toBe(true);
  expect(getRoute()).toEqual({ mcId: 1, module: 'tax', params: { view: 'vat', run: '9', bank: '2' } });
  // "toString" is inherited by plain objects, so a careless lookup would find it.
  expect([openInShell('bankTxn', 2), openInShell('toString', 2)]).toEqual([false, false]);
});
