/*
 * Hands web addresses, mail addresses and files to the desktop's opener. An address passes a
 * scheme check, and a path is checked for existence and made absolute, before a program starts.
 * The promises settle once the program has started or failed to, so they say nothing of what it
 * then shows.
 */
import { existsSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import type { Shell } from '../host';
import { type Desktop, startTool } from './tools';

const EXTERNAL_SCHEMES = new Set(['https:', 'http:', 'mailto:']);

/** Absolute, so that no tool can take it for an option or an address. */
function existingPath(path: string): string {
  if (!existsSync(path)) throw new Error('The file is no longer there.');
  return resolve(path);
}

export function createShell(desktop: Desktop): Shell {
  const open = (target: string) => startTool(desktop === 'macos' ? 'open' : 'xdg-open', [target]);
  return {
    async openExternal(url) {
      const address = URL.parse(url);
      if (!address || !EXTERNAL_SCHEMES.has(address.protocol)) throw new Error('That is not a web or mail address.');
      await open(address.href);
    },
    openPath: async (path) => open(existingPath(path)),
    async showInFolder(path) {
      const file = existingPath(path);
      await (desktop === 'macos' ? startTool('open', ['-R', file]) : open(dirname(file)));
    },
    async preview(path) {
      const file = existingPath(path);
      // Covers a qlmanage that cannot be started; its later exit status is not seen.
      await (desktop === 'macos' ? startTool('qlmanage', ['-p', file]).catch(() => open(file)) : open(file));
    },
  };
}
