import type { FileFilter } from '../host';

/** For a dialog that cannot switch between its filters: what any of them lets through, or nothing for any file. */
export function acceptedExtensions(filters: readonly FileFilter[]): string[] | undefined {
  const takesAny = filters.some(({ extensions }) => extensions.length === 0);
  return takesAny ? undefined : filters.flatMap(({ extensions }) => extensions);
}
