/** Whatever comes from outside, each operation answers as it should. New operations are tried by themselves. */
import { expect, test } from 'vitest';
import { mintQzid } from '#core/sharing/program-ids';
import { isRecord, type JsonRecord } from '#shared/values';
import type { TestCore } from '#testing/core';
import { answerAllWithPages } from '#testing/fixtures/stray-page';
import { describeCall, soundCalls } from '#testing/junk/calls';
import { writeOddEntries } from '#testing/junk/entries';
import { faultOf, loggedFault, outcomeOf, targetsOf } from '#testing/junk/faults';
import { printedMarkup, startWholeWorld } from '#testing/junk/world';
import { PASSPHRASE, startWithOlderKeys } from '#testing/older-keys';
import { secretsInTheClear } from '#testing/secrets';
import { AURELIA, FROM_COLLEAGUE } from '#testing/sync-log';
import { type Operations, operationTables } from './operations';

/** These take away what the others need. */
const ENDINGS = /^session|SignOut|delete|remove/i;
const tables: readonly Operations[] = operationTables();
/**
 * The pattern ignores case and, but for `session`, matches anywhere in a name, so
 * `paymentKeyRemove` is left out too.
 */
const targets = tables.flatMap(targetsOf).filter(({ name }) => !ENDINGS.test(name));

const SENTENCES = /error|message|reason|note|detail|cause|said/i;

/** What an answer says of success, without its sentences, times and counts. */
function gist(value: unknown, name = ''): unknown {
  // Entries lose the name of their list, so a text in a list is judged by its content alone.
  if (Array.isArray(value)) return value.map((entry) => gist(entry));
  if (isRecord(value)) return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, gist(field, key)]));
  if (typeof value === 'number') return 0;
  // A word such as a status is kept, for it says how the call went. A text under a name like
  // `error`, or one that reads as a date, becomes '…'. So `{ ok: false, count: 3, error: 'No
  // answer' }` turns into `{ ok: false, count: 0, error: '…' }`.
  const isWord = typeof value === 'string' && !SENTENCES.test(name) && Number.isNaN(Date.parse(value));
  return typeof value === 'string' && !isWord ? '…' : value;
}

/**
 * Each world gives its core and the sound values that calls draw on.
 */
const WORLDS = {
  'the person’s sign-in': startWholeWorld,
  async 'the older keys'() {
    const core = await startWithOlderKeys();
    await core.bridge.operatorKeyringEnable();
    await core.bridge.operatorKeyringSetPassphrase(PASSPHRASE);
    await core.bridge.archiveConfigSet({ token: 'token' });
    await core.bridge.docHostConfigSet({ token: 'token' });
    await core.bridge.lanternwickPublishConfigSet({ token: 'token' });
    return { core, soundEach: [{ id: core.mcId, ids: [core.mcId] }] };
  },
};

// Each call is made once with web pages for answers and once offline. The two must say the same,
// or a page was taken for a service's word.
test.for(Object.entries(WORLDS))(
  'with %s, a web page in a service’s place says no more than silence',
  async ([, start]) => {
    const { core, soundEach }: { core: TestCore; soundEach: JsonRecord[] } = await start();
    const pages = answerAllWithPages(core.sandbox);
    const wrong: string[] = [];
    for (const { name, handler, parameters } of targets) {
      for (const args of soundCalls(parameters, soundEach)) {
        const answer = async () => {
          const outcome = await outcomeOf(core, handler, args);
          return 'error' in outcome ? 'a refusal' : JSON.stringify(gist(outcome.value));
        };
        const before = pages();
        const first = await answer();
        // No page was served, so the operation asked no service and there is nothing to compare.
        if (pages() === before) continue;
        core.sandbox.setOffline(true);
        const other = await answer();
        // The network returns before the third call, which must meet the pages as the first one
        // did.
        core.sandbox.setOffline(false);
        // What the first call set going may have changed what is told.
        const one = first === other ? first : await answer();
        if (one !== other) wrong.push(`${describeCall(name, args)}: ${one} instead of ${other}`);
      }
    }
    expect(wrong).toEqual([]);
    // Had no operation reached a service, the list above would be empty and prove nothing.
    expect(pages()).toBeGreaterThan(0);
  },
);

test('odd entries of every type keep neither an operation from answering nor a sound entry from arriving', async () => {
  const { core, soundEach } = await startWholeWorld();
  const { bridge, clock, mcId, sandbox } = core;
  // Taken before the odd entries are written, so that what the sync logs about them counts as
  // well.
  const logged = core.logText().length;
  writeOddEntries(sandbox, AURELIA);
  const asset = { kind: 'asset', body: { name: 'Tender', category: 'tender' } };
  // The sound entry is written after the odd ones in the same log, so it shows that reading goes
  // on past them.
  sandbox.network.log.write(AURELIA, { ...FROM_COLLEAGUE, type: 'rec.asset', object: mintQzid('rec'), state: asset });
  await clock.run(bridge.syncLogNow(null));
  expect(await bridge.recordsList(mcId, 'asset')).toContainEqual(expect.objectContaining({ body: asset.body }));

  const faults: string[] = [];
  for (const { name, handler, parameters } of targets) {
    for (const args of soundCalls(parameters, soundEach)) {
      const fault = await faultOf(core, handler, args);
      if (fault) faults.push(`${describeCall(name, args)} ${fault}`);
    }
  }
  // The calls come after the sync, when the odd entries have had their chance to reach the records
  // that operations read.
  expect(faults).toEqual([]);
  expect(loggedFault(core.logText(), logged)).toBeNull();
  expect(printedMarkup(core)).toEqual({ asText: true, asMarkup: false });
  expect(secretsInTheClear(core)).toEqual([]);
});
