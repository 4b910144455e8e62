import { BYTE_ORDER_MARK } from '#shared/csv';
import { el } from './el';

const RELEASE_MS = 2000;

/** Hands a CSV text to the desktop, which asks where to save it. White space in the name becomes hyphens. */
export function downloadCsv(name: string, csv: string): void {
  const href = URL.createObjectURL(new Blob([BYTE_ORDER_MARK, csv], { type: 'text/csv;charset=utf-8' }));
  el('a', { href, download: `${name.replace(/\s+/g, '-')}.csv` }).click();
  setTimeout(() => URL.revokeObjectURL(href), RELEASE_MS);
}
