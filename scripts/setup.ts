/**
 * Makes sure that there is a browser: as root on Debian by installing one, otherwise by saying what is needed. With
 * `--journeys` it also installs the one that most journeys are quicker in; they do without it elsewhere.
 */
import { spawnSync } from 'node:child_process';
import { findBrowser, NO_BROWSER } from '#host/chromium/find-browser';
import { findTool } from '#host/os/tools';
import { HEADLESS_SHELL } from './lib/headless-shell';

const PACKAGES = ['chromium', 'fonts-liberation', 'procps'];

const canInstall = process.getuid?.() === 0 && findTool('apt-get') !== null && !process.env.THISTLECOMB_BROWSER;

function install(packages: string[]): void {
  console.log(`Installing ${packages.join(', ')}…`);
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  for (const args of [['update'], ['install', '--no-install-recommends', ...packages]]) {
    spawnSync('apt-get', ['-qq', '-y', ...args], { env, stdio: ['ignore', 'ignore', 'inherit'] });
  }
}

if (!findBrowser() && canInstall) install(PACKAGES);

if (!findBrowser()) {
  console.error(NO_BROWSER);
  process.exit(1);
}

// Named together, since the two must be of one version.
if (process.argv.includes('--journeys') && !findTool(HEADLESS_SHELL) && canInstall)
  install(['chromium', HEADLESS_SHELL]);
