/*
 * Finds the user's standard folders and the temporary one, with defaults under the home folder
 * where no environment variable names another.
 */
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { FolderName } from '../host';

export function systemFolder(name: Exclude<FolderName, 'userData'>): string {
  switch (name) {
    case 'appData':
      if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
      // An empty variable counts as unset, which `??` would not do.
      return process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
    case 'documents':
      return process.env.XDG_DOCUMENTS_DIR || join(homedir(), 'Documents');
    case 'downloads':
      return process.env.XDG_DOWNLOAD_DIR || join(homedir(), 'Downloads');
    case 'temp':
      return tmpdir();
  }
}
