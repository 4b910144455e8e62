/*
 * Gives `layerBreaches` a path and a piece of source as text, and compares how many breaches it
 * reports; the imports in the samples are never run.
 */
import { expect, test } from 'vitest';
import { layerBreaches } from './layers';

// Pages may take types from the core, but only `type` right after `import` counts: `{ type Row }`
// is treated as a value import and gives 1.
test.each([
  ['src/pages/bank/panel.ts', "import type { Row } from '#core/ledger/rows';", 0],
  ['src/pages/bank/panel.ts', "import { type Row } from '#core/ledger/rows';", 1],
  ['src/pages/bank/panel.ts', "import {\n  rows,\n} from '../../core/ledger/rows';", 1],
  ['src/pages/bank/panel.ts', "const rows = await import('#core/ledger/rows');", 1],
  ['src/shared/days.ts', "import 'node:fs';", 1],
  ['src/shared/days.ts', "export type { Row } from '#core/ledger/rows';", 1],
  ['src/core/app/menu.ts', "import type { Menu } from '#host/host';\nimport open from 'open';", 0],
  ['src/core/app/menu.ts', "import { launch } from '#host/chromium/browser';", 1],
  ['src/core/app/menu.ts', "import { startCore } from '#testing/core';", 1],
  ['src/core/app/menu.test.ts', "import { startCore } from '#testing/core';", 0],
  ['sandbox/network/people.ts', "import { verify } from '#core/identity/device-key';", 1],
])('%s with %j has %i breaches', (file, source, count) => {
  expect(layerBreaches(file, source)).toHaveLength(count);
});
