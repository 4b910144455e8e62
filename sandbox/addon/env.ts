import { join } from 'node:path';

/** `computer` is the folder that plays one computer: the one that holds the user-data directory. */
export function keychainFile(computer: string): string {
  return join(computer, 'software-keychain.json');
}

/** The variables that make an unpackaged app load the software add-on. */
export function addonEnv(computer: string): Record<string, string> {
  return {
    TOLVIK_SOFTWARE_ADDON: join(import.meta.dirname, 'addon.ts'),
    TOLVIK_SOFTWARE_KEYCHAIN: keychainFile(computer),
  };
}
