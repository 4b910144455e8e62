/*
 * Checks both ways of the sync for a crew member: a manager's document must stay out of their
 * list, and parsing their own receipt must queue no reading for others.
 */
import { expect, test } from 'vitest';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { sampleFile } from '#testing/fixtures/sample-files';
import { outboxRows } from '#testing/outbox';
import { startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';

test('the crew is shown no papers of others, and its own receipt queues nothing that would be refused', async () => {
  const { bridge, mcId, sandbox } = await startSignedIn({ as: 'crew', companies: ['aurelia'] });
  const sha256 = 'a'.repeat(64);
  const theirs = { type: 'doc', object: `qz:doc:${sha256}`, state: { sha256 }, personUid: DEMO_PEOPLE.manager.uid };
  sandbox.network.log.write(AURELIA, theirs);
  await bridge.syncLogNow(null);
  await bridge.invoiceParse(mcId, await sampleFile({ type: 'receipt', total: 86.3 }, 'till.jpg'));
  // The array must match in length too, so the manager's entry would fail it as a second item.
  expect(await bridge.invoiceList(mcId)).toMatchObject([{ total: 86.3 }]);
  expect(outboxRows('ai.read')).toEqual([]);
});
