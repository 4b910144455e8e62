/*
 * Checks that a path is judged by its folder steps, not its leading characters, and that a name
 * from outside becomes one short file name.
 */
import { expect, test } from 'vitest';
import { isInside, safeFileName } from './files';

test.each([
  ['/data/inbox/a.pdf', true],
  ['/data/inbox/..a.pdf', true],
  ['/data/inbox', false],
  ['/data/inbox-2/a.pdf', false],
  ['/data/inbox/../secrets/a.bin', false],
])('%s inside /data/inbox: %s', (path, expected) => {
  expect(isInside('/data/inbox', path)).toBe(expected);
});

// In the last row "-" takes one byte and each Ω two: 59 of them reach 119, and the half letter at
// byte 120 is dropped.
test.each([
  ['Café no. 7.pdf', 'Café no. 7.pdf'],
  ['../../etc/passwd', '_.._etc_passwd'],
  ['..', 'file'],
  [`${'a'.repeat(300)}.pdf`, `${'a'.repeat(120)}.pdf`],
  [`-${'Ω'.repeat(300)}.pdf`, `-${'Ω'.repeat(59)}.pdf`],
])('a file name from outside is made safe (%#)', (name, expected) => {
  expect(safeFileName(name)).toBe(expected);
});
