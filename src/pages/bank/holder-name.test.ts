import { expect, test } from 'vitest';
import { deriveAccountHolder } from './holder-name';

test.each([
  [['ACME YACHTS LTD EUR', 'ACME YACHTS LTD USD MAIN'], 'ACME YACHTS LTD'],
  [['Acme Yachts, (EUR) current', ' '], 'Acme Yachts'],
  [['Operating', 'Open account'], null],
  [['Main'], null],
  [[], null],
])('accounts named %j are held by %s', (names, holder) => {
  expect(deriveAccountHolder(names)).toBe(holder);
});
