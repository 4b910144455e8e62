// Installs the locked packages unless they are there. It runs before any of them, on whatever Node the machine has.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { delimiter } from 'node:path';

function packagesIn(lockFile) {
  return existsSync(lockFile) ? JSON.parse(readFileSync(lockFile, 'utf8')).packages : {};
}

const installed = packagesIn('node_modules/.package-lock.json');
const isComplete = Object.entries(packagesIn('package-lock.json')).every(
  ([path, locked]) => path === '' || (path in installed ? installed[path].version === locked.version : locked.optional),
);

if (!isComplete) {
  // The project's own Node is one of the packages about to be replaced, so npm must not run on it.
  const PATH = process.env.PATH.split(delimiter)
    .filter((folder) => !folder.endsWith('node_modules/.bin'))
    .join(delimiter);
  const args = ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error'];
  process.exit(spawnSync('npm', args, { stdio: 'inherit', env: { ...process.env, PATH } }).status ?? 1);
}
