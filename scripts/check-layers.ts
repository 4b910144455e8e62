/** Fails when a file imports what it may not. The rules are in `layers.ts`, and the order within the core and the pages in `tiers.ts`. */
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { layerBreaches } from './layers';
import { tierBreaches } from './tiers';

const root = join(import.meta.dirname, '..');
const files = globSync('{src,sandbox}/**/*.ts', { cwd: root, exclude: ['**/*.d.ts'] });
const sources = new Map(files.map((file) => [file, readFileSync(join(root, file), 'utf8')]));
const breaches = [...[...sources].flatMap(([file, source]) => layerBreaches(file, source)), ...tierBreaches(sources)];

if (breaches.length > 0) {
  console.error(breaches.join('\n'));
  process.exitCode = 1;
} else {
  console.log(`The layers and tiers hold in ${files.length} files.`);
}
