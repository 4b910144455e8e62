/** The engine's tests prove something only while the stand-in is as strict as the service. */
import { expect, test } from 'vitest';
import { buildEntry, type EntryFields, entryAt, type LogEntry } from '#core/network/entry';
import { entryIdentity } from '#core/sharing/outbox/signing';
import { startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { networkSyncTransport } from '../transport';

/**
 * The overrides go in before the signing, so the signature covers them too. A case that needs a
 * body or signature that doesn't match must change the entry afterwards, as the first two cases do
 * by spreading it.
 */
function signed(fields: Partial<EntryFields>): LogEntry {
  const identity = entryIdentity();
  if (!identity) throw new Error('Nobody is signed in.');
  const { actor, device, sign } = identity;
  const usual = {
    entity: `qz:entity:${AURELIA}`,
    object: 'qz:rec:1',
    type: 'rec.note',
    rev: 1,
    body: '{}',
    blob: null,
  };
  return buildEntry({ ...usual, op: 'upsert', at: entryAt(), actor, device, ...fields }, sign);
}

test('each flaw of an entry has its own answer', async () => {
  await startSignedIn({ companies: ['aurelia'], as: 'operator' });
  const payment = { type: 'pay', object: 'qz:pay:1' };
  const statement = { type: 'stmt', object: 'qz:stmt:1' };
  // The order counts, because the entries go out as one batch and later cases lean on earlier
  // ones. Revision 1 of qz:rec:1 is applied with the body {}, so the same revision with another
  // body then gets 2173.
  const cases: [LogEntry, number | string][] = [
    [{ ...signed({}), body: '{"a":1}' }, 2170],
    [{ ...signed({}), sig: signed({ rev: 2 }).sig }, 2171],
    [signed({ device: `qz:device:${'0'.repeat(64)}` }), 2172],
    [signed({}), 'applied'],
    [signed({ body: '{"a":1}' }), 2173],
    [signed(statement), 'applied'],
    [signed({ ...statement, rev: 2, body: '{"a":1}' }), 2174],
    [signed({ ...payment, body: '{"state":"sent"}' }), 'applied'],
    [signed({ ...payment, rev: 2, body: '{"state":"approved"}' }), 2175],
    [signed({ rev: 2, body: `"${'x'.repeat(65_536)}"` }), 2177],
    [signed({ type: 'rec.company_rules' }), 2179],
    [signed({ type: 'rec.unheard_of' }), 2180],
  ];
  const { results } = await networkSyncTransport().entries(cases.map(([entry]) => entry));
  // A code wins over the status, so refused entries compare by number and applied ones by word,
  // each at its place in the batch.
  expect(results.map(({ code, status }) => code ?? status)).toEqual(cases.map(([, answer]) => answer));
});
