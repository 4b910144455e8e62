/*
 * Feeds hand-made "me" answers to `rememberFeatures` and reads back, through the exported getters,
 * what was accepted. Each test starts an offline core of its own, so no switches carry over from
 * another. Where a test restarts the core, it reads the getters again to check that the parsed
 * state was stored and not just held.
 */
import { expect, test } from 'vitest';
import { startOfflineCore } from '#testing/core';
import { aiFederationInfo, budgetParts, featuresHeard, relayInfo, rememberFeatures } from './features';

/**
 * The slash and the spaces are deliberate: the last test expects the issuer without its slash and
 * `org-123` without its spaces.
 */
const FEDERATION = {
  issuer: 'https://id.example:8443/',
  organization_id: ' org-123 ',
  service_account_id: 'svc-123',
  federation_rule_id: 'rule-123',
  workspace_id: 'work-123',
};

test('well-formed switches are kept across a restart, and the pages hear of changes only', async () => {
  const core = await startOfflineCore();
  expect(featuresHeard()).toBe(false);
  // Only the first two may pass: `Upper` has a capital, and `to_pay` is the string 'true', not the
  // boolean.
  const features = { provisioning: true, brand_new: true, Upper: true, to_pay: 'true' };
  rememberFeatures({ features });
  rememberFeatures({ features });
  // An array is no "me" answer, so it must not wipe the switches or raise a second event.
  rememberFeatures([]);
  await core.clock.settle();
  expect(core.events('featuresChanged')).toEqual([[{ provisioning: true, brand_new: true }]]);

  await core.restart();
  expect(await core.bridge.featureFlags()).toEqual({ provisioning: true, brand_new: true });
  // `provisioning` is on, but `budget_v2` is not, so the budget part stays false.
  expect([featuresHeard(), budgetParts().provisioning]).toEqual([true, false]);
});

test('the relay counts only with its switch and a proper address', async () => {
  await startOfflineCore();
  const cases = [
    [true, { ipv4: ' 192.0.2.7 ', url: 'https://relay.example' }, { ipv4: '192.0.2.7', url: 'https://relay.example' }],
    [true, { ipv4: '192.0.2.7', url: 'http://relay.example' }, { ipv4: '192.0.2.7', url: null }],
    [true, { ipv4: '192.0.02.7' }, null],
    [false, { ipv4: '192.0.2.7' }, null],
  ] as const;
  for (const [on, relay, info] of cases) {
    rememberFeatures({ features: { revolut_relay: on }, relay });
    expect(relayInfo()).toEqual(info);
  }
});

test('the federation counts only with a bare https issuer and all four ids', async () => {
  const core = await startOfflineCore();
  // Each change is laid over a good federation, so a null result can come only from that one
  // fault.
  const remember = (change: object) =>
    rememberFeatures({ features: { ai_federation: true }, ai_federation: { ...FEDERATION, ...change } });
  const faults = [
    { issuer: 'http://id.example' },
    { issuer: 'https://id.example/a' },
    { issuer: 'https://u@id.example' },
    { workspace_id: 'short' },
  ];
  for (const fault of faults) {
    remember(fault);
    expect(aiFederationInfo(), JSON.stringify(fault)).toBeNull();
  }
  remember({});
  await core.restart();
  expect(aiFederationInfo()).toMatchObject({ issuer: 'https://id.example:8443', organizationId: 'org-123' });
});
