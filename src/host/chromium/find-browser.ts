/*
 * Finds the browser to run: the one set in the environment, else a known command, else an
 * application bundle in the system's or the person's own folder.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { findTool, isExecutable } from '../os/tools';

const COMMANDS = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome'];
const MACOS_APPS = ['Google Chrome', 'Chromium'];

export const NO_BROWSER = 'Install Chromium or Google Chrome, or set THISTLECOMB_BROWSER to the path of one.';

export function findBrowser(): string | null {
  const chosen = process.env.THISTLECOMB_BROWSER;
  // A chosen path that cannot be run gives null, with no fallback to another browser.
  if (chosen) return isExecutable(chosen) ? chosen : null;
  const bundles = ['/Applications', join(homedir(), 'Applications')].flatMap((folder) =>
    MACOS_APPS.map((name) => join(folder, `${name}.app`, 'Contents', 'MacOS', name)),
  );
  return COMMANDS.map(findTool).find(Boolean) ?? bundles.find(isExecutable) ?? null;
}
