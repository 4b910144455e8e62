/*
 * Checks the rules behind the dashboard through what its functions return, without drawing a page:
 * how a stored layout is cleaned and completed, how figures become words, and which rows ask the
 * person to act. A stubbed `quendrill` global is set up before the modules load, and the tests
 * share it. One test switches its edition and puts it back, another adds `syncOverview` to it.
 * Layouts are written with `place` and mostly compared by their ids in order, as read by `idsOf`.
 */
import { expect, test, vi } from 'vitest';
import { loadSyncOverview, worstCachedStatus } from '#pages/sync/feed';
import { WIDGETS } from './catalogue';
import { layoutEditor } from './editor';
import { pctDone } from './figures';
import { isUnknown } from './frame';
import { cleanLayout, defaultsFor, knownFor, loneSmalls, type Placed, usualFor, withMoved } from './layout';
import { docPct, paceOf } from './widgets/pieces';
import { needRows, paymentsElsewhere } from './widgets/work';

/**
 * Hoisted above the imports, so a module that reads the global while it loads already finds it.
 * The returned object is the very one inside the global: setting `edition.app` in a test changes
 * what the code under test sees.
 */
const edition = vi.hoisted(() => {
  const capabilities = { app: 'thistlecomb' };
  vi.stubGlobal('quendrill', { capabilities });
  return capabilities;
});

/**
 * A widget is small unless the test says otherwise.
 */
const place = (id: string, size: Placed['size'] = 's') => ({ id, size });
/**
 * A layout of null gives undefined, so it cannot be taken for an empty list.
 */
const idsOf = (layout: readonly Placed[] | null) => layout?.map(({ id }) => id);

test('a stored layout is used as far as it still can be', () => {
  const known = knownFor('shore');
  // All of the kind's widgets count as seen unless `more` says otherwise, which keeps new defaults
  // from being mixed into these results.
  const clean = (widgets: object[], more: object = {}) => cleanLayout({ widgets, known, ...more }, 'shore');
  // A size that the widget lacks, one that is there twice, another kind's and an unknown one.
  expect(clean([place('tax', 'l'), place('docs', 'm'), place('docs'), place('owed'), place('gone')])).toEqual([
    place('tax'),
    place('docs', 'm'),
  ]);
  // An empty layout is kept as the person's choice. The next line differs: something was stored
  // but none of it can be used, so the result is null.
  expect(clean([])).toEqual([]);
  expect(clean([place('gone')])).toBeNull();
  // A layout stored for another kind is refused as a whole, although `tax` itself would be usable
  // here.
  expect(clean([place('tax')], { forType: 'holding' })).toBeNull();
  expect(cleanLayout({ columns: [] }, 'shore')).toBeNull();
});

test('defaults that the person has never seen come in beside their neighbours', () => {
  // Nothing is stored about what the person has seen, so every missing default comes in. The two
  // stored widgets keep their order, and the new ones are placed around them.
  const widgets = [place('docs'), place('cash', 'l')];
  expect(idsOf(cleanLayout({ widgets }, 'none'))).toEqual([
    'docs',
    'flow',
    'payments',
    'coming',
    'spend',
    'auto',
    'cash',
    'needs',
  ]);
  // Here `cash` alone is new. The other defaults were seen and are missing from the layout, so
  // they count as removed and stay away.
  const known = knownFor('none').filter((id) => id !== 'cash');
  expect(idsOf(cleanLayout({ widgets: [place('docs')], known }, 'none'))).toEqual(['cash', 'docs']);
});

test('widgets that would stay empty for the person are neither usual, nor offered, nor kept', () => {
  const editor = layoutEditor(() => {});
  // With `docs.read` as the only ability, `payroll` has nothing to show. It goes from the layout,
  // from the offers and from the list of known widgets that is saved.
  editor.receive('vessel', { widgets: [place('payroll'), place('docs')], known: knownFor('vessel') }, ['docs.read']);
  expect(idsOf(editor.layout)).toEqual(['docs']);
  expect(WIDGETS.filter(editor.offers).map(({ id }) => id)).not.toContain('payroll');
  expect(editor.finish().body.known).not.toContain('payroll');
  expect(idsOf(usualFor('vessel', ['crew.read', 'prov.request']))).toEqual(['needs', 'coming']);
  // Null means that the abilities are not known, and then nothing is held back. An empty or short
  // list does filter, as the line above shows.
  expect(usualFor('vessel', null)).toEqual(defaultsFor('vessel'));
  expect(idsOf(usualFor('personal', null))).not.toContain('budget');
});

test('the view-only edition has six widgets and one layout', () => {
  edition.app = 'lanternwick';
  expect(knownFor('personal')).toHaveLength(6);
  expect(idsOf(defaultsFor('vessel'))).toEqual(idsOf(defaultsFor('personal')));
  // Put back because the later tests read the same object.
  edition.app = 'thistlecomb';
});

// The target counts places before the widget is taken out. Moving `a` to 2 sets it before `c` and
// gives `bac`, while 1 is the place just behind itself and changes nothing. A target past the end
// means last, and an unknown id leaves the layout as it was.
test.each([
  ['a', 2, 'bac'],
  ['a', 1, 'abc'],
  ['a', 3, 'bca'],
  ['c', 0, 'cab'],
  ['b', 9, 'acb'],
  ['x', 0, 'abc'],
])('"%s" moved to before place %i gives %s', (id, to, order) => {
  const layout = [place('a'), place('b'), place('c')];
  expect(idsOf(withMoved(layout, id, to))?.join('')).toBe(order);
});

test('a small widget without a small neighbour takes the room of two', () => {
  // `a` and `b` share a row. `c` is left over because the large `d` follows it, and `e` because
  // nothing does.
  const layout = [place('a'), place('b'), place('c'), place('d', 'l'), place('e')];
  expect([...loneSmalls(layout)]).toEqual(['c', 'e']);
});

test('spending is judged against what was expected by today', () => {
  // With 100 expected, the values sit on both sides of the limits: 85 is the first on track, 101
  // the first to watch and 116 the first over plan.
  const words = [0, 84, 85, 100, 101, 115, 116].map((spent) => paceOf(spent, 100).label);
  expect(words).toEqual(['Below plan', 'Below plan', 'On track', 'On track', 'Watch', 'Watch', 'Over plan']);
  // With nothing expected yet there is no ratio to judge by, so any spending at all reads as
  // early.
  expect([paceOf(0, 0).label, paceOf(5, 0).label]).toEqual(['On track', 'Spending early']);
  // The first number is what is still open: 3 of 10 leave 0.7 done. No documents, or an unknown
  // number, give null and not a share.
  expect([docPct(0, 0), docPct(3, 10), docPct(null, 10)]).toEqual([null, 0.7, null]);
  // Rounded down, so 0.999 does not yet read as 100%. Plain flooring would fail on 0.29, because
  // 0.29 * 100 comes out just under 29 in floating point.
  expect([0.29, 0.924, 0.999, 1].map(pctDone)).toEqual(['29%', '92%', '99%', '100%']);
});

test('a company with several banks is as its worst one is', async () => {
  const account = (managedClientId: number, companyId: number, level: string) => ({
    managedClientId,
    companyId,
    level,
  });
  // Company 1 has two accounts at `warn`, and the expected answer is the first of them, 2. The
  // `ok` account between them must not win, and company 5 has no account at all.
  const accounts = [account(2, 1, 'warn'), account(1, 1, 'ok'), account(3, 1, 'warn'), account(4, 4, 'bad')];
  Object.assign(globalThis.quendrill, { syncOverview: async () => ({ accounts }) });
  // Fills the cache that `worstCachedStatus` reads, so it has to come after the stub and before
  // the check.
  await loadSyncOverview();
  expect([1, 4, 5].map((id) => worstCachedStatus(id)?.managedClientId)).toEqual([2, 4, undefined]);
});

test('what needs the person leads only to screens that the company has', () => {
  const needs = {
    paymentsWaiting: 2,
    paymentsAmount: { EUR: 1500, USD: 20 },
    documentsToCheck: 3,
    toCheckWithin: { from: '2026-05-04', to: '2026-10-02' },
    documentsNotRead: 1,
    vatRun: {
      ...{ period: 'Q3 2026', from: '2026-07-01', to: '2026-09-30' },
      ...{ kept: false, ended: true, toCheck: 2, toConfirm: true },
    },
  };
  // Collects where the rows lead, over all calls of `rowsWith` in this test. The check at the end
  // therefore depends on the order of those calls.
  const opened: string[] = [];
  const rowsWith = (...modules: string[]) => {
    const rows = needRows({
      d: { needs },
      orders: { decide: ['A'], send: ['B'], change: ['C', 'D'] },
      has: (id) => modules.includes(id),
      // Notes the screen together with the start date or the order it was opened with, or the
      // screen alone if neither was given.
      go: (id, _mcId, params) => opened.push([id, params?.from ?? params?.order].filter(Boolean).join(' ')),
    });
    for (const { go } of rows) go();
    return rows.map(({ text }) => text);
  };
  expect(rowsWith('payments', 'documents', 'tax')).toEqual([
    '2 payments to approve or send · €1,500.00 · US$20.00',
    '3 documents to check · 1 not read yet',
    'The Q3 VAT run has 2 documents to check first',
  ]);
  expect(rowsWith('documents')).toHaveLength(1);
  // Orders are counted by what is to be done with them. The two that were sent back share one row,
  // which opens the first of them, `C`.
  expect(rowsWith('provisioning')).toEqual([
    '1 order to approve',
    '1 approved order to send',
    '2 orders sent back to you',
  ]);
  expect(rowsWith()).toEqual([]);
  // Without a payments screen the waiting payments would go unmentioned, so they are told as plain
  // words that name the place in Banking.
  expect(paymentsElsewhere(needs)).toEqual(['2 payments to approve or send — under “Payments…” in Banking']);
  // The row for documents leads to `tax` from 2026-05-04 when the company has that screen, and to
  // `documents` without a date when it does not.
  expect(opened).toEqual([
    'payments',
    'tax 2026-05-04',
    'tax',
    'documents',
    'provisioning A',
    'provisioning B',
    'provisioning C',
  ]);
});

test('while the company arrives, only what has come is told', () => {
  // `historyFrom` is what the test varies: null while no history of the bank has come, a date once
  // it has.
  const bank = { key: 1, name: 'Tolvik', balances: {}, historyFrom: null as string | null };
  const unknownWith = (historyFrom: string | null) => {
    const charts = { days: [], banks: [{ ...bank, historyFrom }] };
    // Only the fields that matter here are given, hence the cast.
    const d = { isArriving: true, charts } as unknown as Parameters<typeof isUnknown>[0];
    return WIDGETS.filter((widget) => isUnknown(d, widget)).map(({ id }) => id);
  };
  const money = ['cash', 'flow', 'spend', 'month', 'consolidated'];
  // Without history the money widgets and `needs` have nothing to tell yet. `where` does not wait
  // for the bank. Once a start date is there, the money widgets count as known although the
  // company is still arriving.
  expect(unknownWith(null)).toEqual(expect.arrayContaining(['needs', ...money]));
  expect(unknownWith(null)).not.toContain('where');
  expect(unknownWith('2026-01-01').filter((id) => money.includes(id))).toEqual([]);
});
