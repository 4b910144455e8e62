/** Makes sure that there is a browser: as root on Debian by installing one, otherwise by saying what is needed. */
import { spawnSync } from 'node:child_process';
import { findBrowser, NO_BROWSER } from '#host/chromium/find-browser';
import { findTool } from '#host/os/tools';

const PACKAGES = ['chromium', 'fonts-liberation', 'procps'];

const canInstall = process.getuid?.() === 0 && findTool('apt-get') !== null && !process.env.THISTLECOMB_BROWSER;

if (!findBrowser() && canInstall) {
  console.log('Installing Chromium…');
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  for (const args of [['update'], ['install', '--no-install-recommends', ...PACKAGES]]) {
    spawnSync('apt-get', ['-qq', '-y', ...args], { env, stdio: ['ignore', 'ignore', 'inherit'] });
  }
}

if (!findBrowser()) {
  console.error(NO_BROWSER);
  process.exit(1);
}
