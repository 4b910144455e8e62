/*
 * Checks the sidebar's company tree, tab order, stored order, company reload and VAT badge by
 * calling their functions on small literal inputs, without drawing a page. The reload test reads
 * from mocked core functions, which are put in place before the imports run. The tests of saved
 * orders bring their own in-memory `localStorage`. Stubbed globals are dropped after each test, so
 * nothing stored in one test reaches the next.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { reloadNav } from '#pages/companies/roster';
import { TAB_UNIVERSE } from '#pages/companies/tabs/tables';
import type { LinkRecord } from '#shared/company/relations';
import { taxBadge } from './badges';
import { arrangeTabs, loadOrder, loadTabOrder, moveInOrder, saveTabOrder } from './order';
import { companyTree, ordered } from './tree';

/**
 * `vi.hoisted` runs this before the imports above, so the global already exists when the imported
 * modules load.
 */
const core = vi.hoisted(() => {
  const reads = {
    capabilities: { app: 'thistlecomb' },
    listManagedClients: vi.fn(async () => [{ id: 1 }]),
    accountProfilesAll: vi.fn(async () => [{ managedClientId: 1 }]),
    recordsListAll: vi.fn(async () => []),
  };
  vi.stubGlobal('quendrill', reads);
  return reads;
});

/**
 * With no saved levels, even the view 'mine' falls back to sorting by name, which fixes the order
 * of the siblings in the ownership cases.
 */
const MINE = { view: 'mine', levels: {}, recent: {} } as const;
/**
 * Order by id and order by name differ here (by name: 2, 3, 1, 4), so a wrong sort shows. Brine
 * has no uid and Dana is the one personal account.
 */
const COMPANIES = [
  { id: 1, uid: 'a', label: 'Cora', kind: 'vessel' },
  { id: 2, uid: 'b', label: 'Aster', kind: 'holding' },
  { id: 3, uid: null, label: 'Brine', kind: 'holding' },
  { id: 4, uid: 'd', label: 'Dana', kind: 'personal' },
];

/**
 * The body is spread after `kind`, so a case can replace 'owns', as the one with 'manages' does.
 */
function owns(owner: number, body: LinkRecord['body']): LinkRecord {
  return { managedClientId: owner, body: { kind: 'owns', ...body } };
}

function useStorage(items: Record<string, string> = {}): void {
  const stored = new Map(Object.entries(items));
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: stored.set.bind(stored),
  });
}

afterEach(() => void vi.unstubAllGlobals());

// Each expected line has one dash per level of depth, then the name and the share. In the second
// case Brine's link comes first, yet Cora lands under Aster: Aster sorts before Brine, and a
// company already drawn is skipped. In the loop neither Aster nor Brine is a root, so Cora is
// drawn first and the second pass picks up Aster with Brine below it.
test.each<[string, LinkRecord[], string[]]>([
  ['by uid in any case', [owns(3, { toUid: 'A', shareBp: 6000 })], ['Aster', 'Brine', '-Cora 6000']],
  ['once, under the first owner', [owns(3, { toMc: 1 }), owns(2, { toMc: 1 })], ['Aster', '-Cora', 'Brine']],
  [
    'not by an id that an unknown uid overrules, or that another Mac wrote for another name',
    [
      owns(2, { toUid: 'elsewhere', toMc: 1 }),
      { ...owns(2, { toMc: 1, toLabel: 'Dove' }), receivedAt: '2026-06-15' },
      { ...owns(2, { toMc: 3, toLabel: 'Brine' }), receivedAt: '2026-06-15' },
    ],
    ['Aster', '-Brine', 'Cora'],
  ],
  ['a loop', [owns(2, { toMc: 3 }), owns(3, { toMc: 2 })], ['Cora', 'Aster', '-Brine']],
  [
    'not under a person, itself or a manager',
    [owns(4, { toMc: 1 }), owns(2, { toMc: 2 }), owns(2, { toMc: 3, kind: 'manages' })],
    ['Aster', 'Brine', 'Cora'],
  ],
])('ownership: %s', (_name, relations, expected) => {
  const { personal, others } = companyTree(COMPANIES, relations, MINE);
  const lines = others.map(({ company, depth, shareBp }) =>
    `${'-'.repeat(depth)}${company.label} ${shareBp ?? ''}`.trim(),
  );
  expect(lines).toEqual(expected);
  expect(personal.map(({ company }) => company.id)).toEqual([4]);
});

test('companies follow the view', () => {
  // Id 9 matches no company and only lengthens the saved list. Companies not in that list all get
  // place 2 and then go by id, hence 3, 1, 2, 4. Under 'recent', 2 and 3 were never opened, so
  // they tie at 0 and go by name.
  const order = { levels: { 0: [3, 9] }, recent: { 4: 20, 1: 10 } };
  const ids = (view: 'mine' | 'az' | 'recent') => ordered(COMPANIES, '0', { ...order, view }).map(({ id }) => id);
  expect(ids('mine')).toEqual([3, 1, 2, 4]);
  expect(ids('az')).toEqual([2, 3, 1, 4]);
  expect(ids('recent')).toEqual([4, 1, 2, 3]);
});

test('a new tab follows its nearest earlier neighbour', () => {
  // The unknown 'x' and the second 'd' are ignored. Nothing comes before 'a', so it stays first,
  // and 'c' goes behind 'b'.
  expect(arrangeTabs(['a', 'b', 'c', 'd'], ['d', 'x', 'b', 'd'])).toEqual(['a', 'd', 'b', 'c']);
});

test('a move in one company leaves the tabs that it lacks behind the tab they followed', () => {
  // Place 99 is past the end and counts as the last place.
  const order = moveInOrder(null, ['bank', 'payments', 'tax'], 'bank', 99);
  expect(arrangeTabs(['bank', 'payments', 'tax'], order)).toEqual(['payments', 'tax', 'bank']);
  expect(order.slice(0, 3)).toEqual(['dashboard', 'payments', 'provisioning']);
  expect(order.slice(-3)).toEqual(['bank', 'cash', 'topay']);
});

test('an order is kept for its person, and the default one is removed', () => {
  useStorage();
  saveTabOrder('ann', ['tax', 'bank']);
  expect([loadTabOrder('ann'), loadTabOrder('bob'), loadTabOrder(null)]).toEqual([['tax', 'bank'], null, null]);
  saveTabOrder('ann', TAB_UNIVERSE);
  expect(loadTabOrder('ann')).toBeNull();
});

test('broken storage reads as the defaults', () => {
  // Each damaged part falls back by itself, while one wrong entry in a person's tab list discards
  // that whole list.
  useStorage({ 'tc.nav.order.v2': '{"levels":{"0":7},"view":"x","hidden":3}', 'tc.nav.tabs.v1': '{"ann":["bank",1]}' });
  expect(loadOrder()).toEqual({ levels: { 0: [] }, tabs: {}, hidden: {}, view: 'mine', recent: {} });
  expect(loadTabOrder('ann')).toBeNull();
});

test('companies that cannot be read again stay', async () => {
  const known = await reloadNav();
  core.listManagedClients.mockRejectedValueOnce(new Error('busy'));
  core.accountProfilesAll.mockRejectedValueOnce(new Error('busy'));
  expect(await reloadNav()).toEqual(known);
  // Without this, two empty results would also pass as equal.
  expect(known.clients).toHaveLength(1);
});

test('a VAT run is called ready only once its documents are checked and the profile is confirmed', () => {
  const run = { ended: true, kept: false, toCheck: 0, toConfirm: false };
  // Open checks come before the confirmation, and 'Ready' needs both to be out of the way.
  const waiting = [{ ...run, toCheck: 3 }, { ...run, toConfirm: true }, run];
  expect(waiting.map((each) => taxBadge(each)?.text)).toEqual(['3', 'Confirm', 'Ready']);
  const none = [{ ...run, kept: true }, { ...run, ended: false }, null];
  expect(none.map((each) => taxBadge(each)?.text)).toEqual([undefined, undefined, undefined]);
});
