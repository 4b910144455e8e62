/*
 * Tries the checks on a new link against four companies: Top owns all of Mid, Mid owns 60% of
 * Yacht, and Other stands apart. Each refusal is one row, naming the company whose tab is open,
 * what differs from a valid form, and words that the error must contain.
 */
import { expect, test } from 'vitest';
import { checkLink, EXAMPLE_UID, pointingHere, structureOf, type TypedLink } from './model';

const COMPANIES = ['Top', 'Mid', 'Yacht', 'Other'].map((label, index) => ({
  id: index + 1,
  label,
  uid: label === 'Yacht' ? EXAMPLE_UID : null,
  kind: null,
}));
/**
 * The UID is in capitals here and in small letters on Yacht, so the link finds its target only if
 * case is ignored.
 */
const MID_OWNS_YACHT = { managedClientId: 2, body: { kind: 'owns', toUid: EXAMPLE_UID.toUpperCase(), shareBp: 6000 } };
const LINKS = [{ managedClientId: 1, body: { kind: 'owns', toMc: 2, shareBp: 10_000 } }, MID_OWNS_YACHT];

const at = (mcId: number) => structureOf(mcId, COMPANIES, LINKS);
const typed = (more: Partial<TypedLink>): TypedLink => ({
  kind: 'owns',
  to: { mcId: '3' },
  share: '40',
  roles: new Set(),
  ...more,
});

// With 60% of Yacht already held by Mid, the default 40 just fits and 41 makes 101%.
test.each<[number, Partial<TypedLink>, string]>([
  [4, { to: { mcId: '' } }, 'Choose the company.'],
  [4, { to: { name: 'X', uid: '12' } }, 'A Tolvik UID looks like'],
  [3, { to: { name: 'X', uid: EXAMPLE_UID } }, 'cannot own or manage itself'],
  ...['0', '100.5', '33.333', '1,000', ''].map((share): [number, object, string] => [4, { share }, 'Share: a']),
  [4, { kind: 'manages' }, 'Choose at least one role.'],
  [2, {}, 'Yacht is already owned'],
  [3, { to: { mcId: '1' } }, 'a loop: Top already owns'],
  [4, { share: '41' }, 'add up to 101%'],
])('company %i cannot save %o', (mcId, more, words) => {
  expect(checkLink(at(mcId), typed(more), null)).toMatchObject({ error: expect.stringContaining(words) });
});

// '3,33%' is 333 hundredths of a percent. Mid may go to 100 because its own stored 60 is set
// aside, and roles come back in the order of MANAGEMENT_ROLES, not of choosing.
test('shares are exact, an edited link does not count twice, and an owner may be managed', () => {
  expect(checkLink(at(4), typed({ share: '3,33%' }), null)).toMatchObject({ body: { shareBp: 333, toMc: 3 } });
  expect(checkLink(at(2), typed({ share: '100' }), MID_OWNS_YACHT)).toMatchObject({ body: { shareBp: 10_000 } });
  const manages = typed({ kind: 'manages', to: { mcId: '1' }, roles: new Set(['crew', 'ism']) });
  expect(checkLink(at(3), manages, null)).toMatchObject({ body: { shareBp: null, roles: ['ism', 'crew'] } });
  expect(pointingHere(at(3), 'owns')).toMatchObject([{ holder: { label: 'Mid' } }]);
});
