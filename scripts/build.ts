/** `npm run build [-- --packaged]` writes the app into `dist/`, which `npx node dist/main.js` runs. */
import { renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { bundleForThisRun, ROOT } from './lib/bundle';

const build = await bundleForThisRun({ packaged: process.argv.includes('--packaged') });
const dist = join(ROOT, 'dist');
rmSync(dist, { recursive: true, force: true });
renameSync(build, dist);
