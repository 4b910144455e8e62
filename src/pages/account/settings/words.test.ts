/*
 * Checks the sentences and rows that the settings rooms show, by calling the functions that write
 * them with plain data. No room is drawn and nothing is mocked, so each case is an input beside
 * the words expected of it. The inputs are picked for the edges: empty lists, short account
 * numbers, odd currencies, digits hidden in an error text.
 */
import { expect, test } from 'vitest';
import { dollars } from '#shared/written-money';
import { updateWords } from './about-words';
import { accountsLine, type Ownership, ownershipLine } from './banks/words';
import { limitWords, readingWords } from './companies-words';
import { groupedDevices, singleDevices } from './devices';
import { modelsCheckReason, recheckCap } from './documents/words';
import { abilitySentence } from './you/words';

// Order of the abilities does not matter: the second row names sending before drafting and still
// reads "Prepares and sends". In the first row the right to see documents is left out, because
// there is something the person does.
test.each([
  [['payments.draft', 'docs.read'], 'Prepares payments · asks the owner'],
  [['payments.execute', 'payments.draft', 'payments.approve'], 'Prepares and sends payments · approves payments'],
  [['docs.read', 'budget.read'], 'Sees documents and the budget'],
  [['bank.read', 'txn.read', 'receipts.add'], 'Sees the bank · sends receipts'],
  [[], 'Nothing yet — a manager sets it on Tolvik Online'],
])('what %j allows', (abilities, sentence) => expect(abilitySentence(abilities)).toBe(sentence));

test('a device is signed out as its group, else by its first app; this Mac never from the list', () => {
  const apps = [
    { app: 'quendrill', device_id: 'd1' },
    { app: 'thistlecomb', device_id: 'd2' },
  ];
  // The input is deliberately out of order. This Mac is given last and comes out first, and the
  // newer device overtakes the older. Only "New" has a group, so "Old" is signed out by `d1`, the
  // id of its first app.
  const lines = groupedDevices([
    { label: 'Old', last_seen_at: '2020-01-01', apps },
    { label: 'New', last_seen_at: '2021-01-01', apps, group_uid: 'g' },
    { this_device: true, apps: [] },
  ]);
  expect(lines.map(({ name, signOut }) => [name, signOut?.call])).toEqual([
    ['This Mac', undefined],
    ['New — Quendrill · Thistlecomb', ['revokeDeviceGroup', 'g']],
    ['Old — Quendrill · Thistlecomb', ['revokeDevice', 'd1']],
  ]);
  // The one record is revoked and is not this device, yet the list still holds this Mac, without a
  // way to sign it out.
  expect(singleDevices([{ device_id: 'x', revoked_at: '2020-01-01' }], 'me')).toMatchObject([
    { name: 'This Mac', signOut: null },
  ]);
});

test('accounts are told apart by their last four, and a review comes before a refusal', () => {
  const accounts = ['MT84 0001 12 34', 'x-1234', '12', 'AAAA', 'BBBB', 'CCCC'].map((number) => ({
    number,
    currency: 'EUR',
  }));
  // The first two numbers both end in 1234 once spaces are ignored, so they share one entry. "12"
  // is too short for four characters and is called a balance. That leaves five entries, of which
  // four are written out and CCCC is counted as "1 more".
  expect(accountsLine(accounts)).toBe('EUR ···· 1234 · EUR balance · EUR ···· AAAA · EUR ···· BBBB · 1 more');
  const lineOf = (standing: Ownership['standing'], refused: boolean, wasRead = true) =>
    ownershipLine({ standing, refused, supportEmail: 's' }, wasRead);
  // Refused and under review at once: the waiting is what gets told.
  expect(lineOf('review', true)?.words).toMatch(/^Waiting for Tolvik/);
  expect(lineOf('match', true)?.isBad).toBe(true);
  expect(lineOf('forced', false)).toBeNull();
  expect(lineOf(null, false, false)?.words).toMatch(/at the first sign-in to the bank\.$/);
  expect(lineOf('unknown', false)?.words).toMatch(/add its registration number/);
});

test('a limit is told also in a currency that does not exist, and a re-check may spend somewhat more than was estimated', () => {
  expect(limitWords({ amount: 5000, currency: 'EUR' })).toMatch(/^€5,000.00 per payment/);
  // "E1" is not a well-formed three-letter code, so the amount is written as plain digits with the
  // code after it.
  expect(limitWords({ amount: 5000, currency: 'E1' })).toMatch(/^5000.00 E1 per payment/);
  expect(readingWords({ auto: false, monthlyCapUsd: 1500 })).toBe(
    'Reads a document when someone asks · up to $1,500 a month',
  );
  // The cap lies above the estimate, 10 for 7.25, and an estimate of zero still allows 1.
  expect([dollars(7.25), dollars(12.4), recheckCap(7.25), recheckCap(0)]).toEqual(['$7.25', '$12', 10, 1]);
});

// The last row has 529 inside the id 15290. It must not pass for the busy status 529.
test.each([
  ['fetch failed', 'could not be reached'],
  ['HTTP 401', 'did not accept the connection'],
  ['status 529', 'was busy'],
  ['status 404, id 15290', 'did not answer'],
])('a failed check of the models: %s', (raw, reason) => expect(modelsCheckReason(raw)).toBe(`Anthropic ${reason}`));

test('only a check that succeeded says up to date', () => {
  // Both calls share these values, so the outcome of the last check is the only thing that
  // differs.
  const installed = { packaged: true, pendingVersion: null };
  expect(updateWords({ ...installed, lastCheckOutcome: 'succeeded' })).toBe('up to date');
  expect(updateWords({ ...installed, lastCheckOutcome: 'failed' })).toBe('the last check for updates failed');
});
