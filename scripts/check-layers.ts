/** Fails when a file imports across a layer that it may not. The rules are in `layers.ts`. */
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { layerBreaches } from './layers';

const root = join(import.meta.dirname, '..');
const files = globSync('{src,sandbox}/**/*.ts', { cwd: root, exclude: ['**/*.d.ts'] });
const breaches = files.flatMap((file) => layerBreaches(file, readFileSync(join(root, file), 'utf8')));

if (breaches.length > 0) {
  console.error(breaches.join('\n'));
  process.exitCode = 1;
} else {
  console.log(`The layers hold in ${files.length} files.`);
}
