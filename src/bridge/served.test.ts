/** The tables of names against the code that answers and sends them. */
import { globSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { LISTENERS } from './channels';
import { CONVERSIONS } from './conversions';
import { FAMILY_CHANNELS } from './families';
import { operationTables } from './operations';

/** Another edition's core sends it. */
const NEVER_SENT = 'syncEvent';

test('every operation with a channel or an argument of its own is served', () => {
  const served = new Set(operationTables().flatMap((table) => Object.keys(table)));
  const named = [...Object.keys(FAMILY_CHANNELS), ...Object.keys(CONVERSIONS)];
  // Comparing with an empty list, not a count, makes a failure print the unserved names.
  expect(named.filter((name) => !served.has(name))).toEqual([]);
});

test('every event that a page can hear is sent', () => {
  // Test files are left out, so an emit in a test can't pass for a real one.
  const files = globSync('src/{bridge,core}/**/*.ts').filter((path) => !path.endsWith('.test.ts'));
  const code = files.map((path) => readFileSync(path, 'utf8')).join('\n');
  // Finds only single-quoted literal names, first or after one plain identifier: emitTo(page,
  // 'saved') yields saved, while a name held in a variable goes unseen.
  const sent = new Set(Array.from(code.matchAll(/emit\w*\(\s*(?:\w+,\s*)?'(\w+)'/gi), ([, name]) => name));
  const heard = Object.values(LISTENERS).flat();
  // Fails also once that event is sent or is listed twice.
  expect(heard.filter((name) => !sent.has(name))).toEqual([NEVER_SENT]);
});
