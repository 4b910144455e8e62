/*
 * Hands parseRequests one list of five asks, each spoiled in one field, and a sound one, and
 * expects just the sound one back in its cleaned form.
 */
import { expect, test } from 'vitest';
import { parseRequests } from './access-grants';

test('only well-formed asks that still wait are kept', () => {
  const ask = {
    grant_id: 'a'.repeat(32),
    kind: 'wise',
    state: 'requested',
    company_uid: 'CO',
    connection_uid: 'BC',
    seal_pubkey: 'k',
  };
  const faults = [
    { grant_id: 'A'.repeat(32) },
    { grant_id: 'a'.repeat(31) },
    { kind: 'tolvik' },
    { state: 'new' },
    { seal_pubkey: null },
  ];
  // The flag comes as the text 'true', not the boolean, so it reads as false.
  const requests = [
    ...faults.map((fault) => ({ ...ask, ...fault })),
    { ...ask, to: { label: 'x'.repeat(200), this_device: 'true' } },
  ];
  expect(parseRequests({ requests })).toMatchObject([
    {
      company_uid: 'co',
      connection_uid: 'bc',
      from: null,
      to: { label: 'x'.repeat(120), app: '', this_device: false },
    },
  ]);
});
