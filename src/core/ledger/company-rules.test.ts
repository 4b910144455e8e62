/*
 * Checks how a "me" answer becomes rules per company and how these then decide a payment. The
 * parsing tests call the pure functions directly. The others start a core, let `rememberMe` write
 * the rules to the store, and read them back through the bridge or `paymentLimitRefusal`, so later
 * steps in a test depend on the answers remembered before.
 */
import { expect, test } from 'vitest';
import { networkIssuer } from '#core/identity/statement-keys/issuer';
import { startOfflineCore } from '#testing/core';
import { addBank, addLocalBank, COMPANY_UID } from '#testing/fixtures/store';
import { parseRules, paymentLimitRefusal, rememberMe, rulesFromMe } from './company-rules';

const limitOf = (amount: unknown, currency = 'EUR') => ({ payment_limit: { amount, currency } });

test('a malformed rule is dropped alone', () => {
  // Each limit breaks one condition: no amount, an amount below zero, a currency of four letters.
  // The cap of -5 turns to null by itself, and `auto` survives it.
  for (const limit of [limitOf(''), limitOf(-1), limitOf(5, 'EURO')]) {
    expect(parseRules({ ...limit, reading: { auto: true, monthly_cap_usd: -5 } })).toEqual({
      paymentLimit: null,
      reading: { auto: true, monthlyCapUsd: null },
    });
  }
  // A numeric string and an untidy currency are accepted, but a cap without a boolean `auto` voids
  // the whole reading rule.
  expect(parseRules({ ...limitOf('5000', ' eur'), reading: { monthly_cap_usd: 5 } })).toEqual({
    paymentLimit: { amount: 5000, currency: 'EUR' },
    reading: null,
  });
});

test('the rules of the budget, cover, parts and cash are kept for those who read them', async () => {
  const { bridge } = await startOfflineCore();
  const bank = addBank();
  const rules = {
    budget: { captain_minor: 500_000 },
    cover: [{ person: 'a', for: 'b', from: '2026-06-01', to: '2026-06-30' }],
    parts: { provisioning: false },
    cash: { terms_days: 14 },
  };
  rememberMe({ memberships: [{ company: { uid: COMPANY_UID }, rules }] });
  expect(await bridge.companyRulesGet(bank)).toEqual({ paymentLimit: null, reading: null, ...rules });
});

// An empty object still parses to rules, so it shuts out the administrator's limit of 2; an array
// parses to null and lets it through.
test.each([
  [limitOf(1), 1],
  [{}, undefined],
  [[], 2],
])("a membership's rules %o against an administrator's", (rules, amount) => {
  const byCompany = rulesFromMe({
    memberships: [{ company: { uid: COMPANY_UID.toUpperCase() }, rules }],
    godmode_companies: [
      { uid: COMPANY_UID, rules: limitOf(2) },
      { uid: 'no-uuid', rules: {} },
    ],
  });
  expect([byCompany.size, byCompany.get(COMPANY_UID)?.paymentLimit?.amount]).toEqual([1, amount]);
});

test('the limit holds until an answer comes without it, while the issuer stays', async () => {
  const core = await startOfflineCore();
  const bank = addBank('Sea Holly');
  rememberMe({
    tolvik_issuer: { legalName: 'Tolvik Ltd', bic: 7 },
    memberships: [{ company: { uid: COMPANY_UID, rules: limitOf(5000) } }],
  });

  expect(paymentLimitRefusal(bank, 5000, ' eur')).toBeNull();
  expect(paymentLimitRefusal(bank, 5000.01, 'EUR')).toContain('above Sea Holly’s limit of €5,000.00 per payment');
  expect(paymentLimitRefusal(bank, 1, 'USD')).toContain('set a limit for USD.');
  expect(paymentLimitRefusal(bank, 1, null)).toMatch(/in another currency .* for it\.$/);
  expect(paymentLimitRefusal(addLocalBank(), 1e6, 'USD')).toBeNull();

  // Such an answer leaves everybody's access as it was.
  rememberMe({ memberships: [] });
  expect(paymentLimitRefusal(bank, 5000.01, 'EUR')).not.toBeNull();
  // The company is named here, so the table is replaced, and without rules it gets no row.
  rememberMe({ memberships: [{ company: { uid: COMPANY_UID } }] });
  expect(await core.bridge.companyRulesGet(bank)).toBeNull();
  expect(networkIssuer()).toEqual({ legalName: 'Tolvik Ltd' });
});
