/*
 * Reads and writes clipboard text through clipboardy, imported only when used.
 */
import type { Clipboard } from '../host';

export const systemClipboard: Clipboard = {
  readText: async () => (await import('clipboardy')).default.read(),
  writeText: async (text) => (await import('clipboardy')).default.write(text),
};
