/*
 * Hands small source trees, held in memory, to tierBreaches and compares the sentences it returns
 * word for word. A tree is a record of paths and sources that breachesIn puts under one of the two
 * roots. The cases cover imports that point up, circles within a tier, and a folder in no tier,
 * along with the type imports and tests that are exempt.
 */
import { expect, test } from 'vitest';
import { tierBreaches } from './tiers';

/** By their paths under the root. */
function breachesIn(files: Record<string, string>, root = 'src/core'): string[] {
  return tierBreaches(new Map(Object.entries(files).map(([path, source]) => [`${root}/${path}`, source])));
}

/**
 * The numbers are places in the core's list, counted from 1, so a tier added below sync changes
 * this sentence.
 */
const UPWARD = 'src/core/store/db.ts: tier 2 may not import tier 6 (src/core/sync/engine/index.ts).';

test.each([
  ["import { syncNow } from '#core/sync/engine';", [UPWARD]],
  ["export { syncNow } from '../sync/engine/index';", [UPWARD]],
  ["const engine = await import('#core/sync/engine');", [UPWARD]],
  ["import { type Engine } from '#core/sync/engine';", [UPWARD]],
  ["import type { Engine } from '#core/sync/engine';", []],
  ["type Engine = typeof import('#core/sync/engine');", []],
])('the store with %j', (source, breaches) => {
  // The engine imports the store back, so an upward import here also closes a circle. One expected
  // sentence shows that the circle is not told as well.
  const engine = "import { sql } from '#core/store/db';";
  expect(breachesIn({ 'store/db.ts': source, 'sync/engine/index.ts': engine })).toEqual(breaches);
});

test('the pages have tiers of their own', () => {
  const files = {
    'kit/el.ts': "import { plot } from '#pages/charts/plot';",
    'charts/plot.ts': '',
    'bank/show.ts': "import { row } from '#pages/ledger/row'; import { el } from '#pages/kit/el';",
    'ledger/row.ts': "const screen = () => import('#pages/shell/boot');",
    'shell/boot.ts': "import { show } from '#pages/bank/show';",
  };
  // The import from ledger to shell would also close a circle through bank, but it is dropped as
  // an upward one before circles are sought.
  expect(breachesIn(files, 'src/pages')).toEqual([
    'src/pages/kit/el.ts: tier 1 may not import tier 2 (src/pages/charts/plot.ts).',
    'src/pages/ledger/row.ts: tier 4 may not import tier 6 (src/pages/shell/boot.ts).',
  ]);
});

test('a circle within a tier is named once, import by import', () => {
  const files = {
    'bank/router.ts': "import { rows } from '#core/ledger/rows';",
    'ledger/rows.ts': "import { kick } from '.';",
    'ledger/index.ts': "export const kick = () => import('#core/bank/router');",
    'vat/passes.ts': "import { route } from '#core/bank/router';",
  };
  // Each of the three files finds this circle from its own start. The one that begins at the first
  // file is kept, and the others share its imports. The vat file leads into the circle but is not
  // on it.
  const circle = ['bank/router', 'ledger/rows', 'ledger/index', 'bank/router'].map((path) => `src/core/${path}.ts`);
  expect(breachesIn(files)).toEqual([`A circle of imports: ${circle.join('\n  → ')}`]);
  expect(breachesIn({ ...files, 'ledger/rows.ts': "import type { Kick } from '.';" })).toEqual([]);
});

test('a new folder needs a tier, and a test may import anything', () => {
  // The log test would point from tier 1 to tier 7 if tests were checked.
  const files = {
    'fuel/index.ts': '',
    'app/startup.ts': '',
    'base/log.test.ts': "import { startCore } from '#core/app/startup';",
  };
  expect(breachesIn(files)).toEqual(['src/core/fuel: lies in no tier. Give it one in scripts/tiers.ts.']);
});
