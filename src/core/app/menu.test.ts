/*
 * Checks the menus that appMenu returns for given platform and packaging flags, with no host or
 * window involved. Each test first reduces the menus to lists of names by label, so that the
 * assertions compare plain arrays.
 */
import { expect, test } from 'vitest';
import { appMenu } from './menu';

function itemNames(options: Parameters<typeof appMenu>[0]): Record<string, string[]> {
  // Separators are dropped, and an item is named by its role if it has one, else by its label. So
  // `at(-1)` is the last real item.
  const named = appMenu(options).map(({ label, items }) => [
    label,
    items.flatMap((item) => (item === 'separator' ? [] : ['role' in item ? item.role : item.label])),
  ]);
  return Object.fromEntries(named);
}

test('an installed app has no reload and no developer tools', () => {
  expect(itemNames({ isMac: true, isPackaged: true }).View).toEqual(['resetZoom', 'zoomIn', 'zoomOut', 'fullScreen']);
  expect(itemNames({ isMac: true, isPackaged: false }).View).toEqual(expect.arrayContaining(['reload', 'devTools']));
});

test('updates and Quit are in the app’s own menu on macOS, and under Help and File elsewhere', () => {
  const mac = itemNames({ isMac: true, isPackaged: true });
  expect(mac['Tolvik Thistlecomb']).toEqual(expect.arrayContaining(['Check for Updates…', 'quit']));
  expect([mac.File?.at(-1), mac.Help]).toEqual(['close', ['Tolvik Downloads']]);

  const other = itemNames({ isMac: false, isPackaged: true });
  expect(Object.keys(other)).toEqual(['File', 'Edit', 'View', 'Window', 'Help']);
  expect([other.File?.at(-1), other.Help]).toEqual(['quit', ['Check for Updates…', 'Tolvik Downloads']]);
});
