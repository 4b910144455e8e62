/*
 * Checks the settings store through its exported functions, with a core started before each test.
 * Values often go in as raw text through `textSetting` and come out through a typed reader, which
 * is how unreadable and misshapen rows are produced. The cases cover overlaying defaults, atomic
 * patches, JSON narrowing and prefix search.
 */
import { beforeEach, expect, test } from 'vitest';
import { DEFAULT_SETTINGS, DEFAULT_WALLET_LAYOUT } from '#shared/settings';
import { numberOrNull } from '#shared/values';
import { startOfflineCore } from '#testing/core';
import {
  getSettings,
  getWalletLayout,
  jsonSetting,
  setSettings,
  settingKeys,
  setWalletLayout,
  textSetting,
} from './settings';

beforeEach(async () => {
  await startOfflineCore();
});

test('stored keys replace their defaults whole, and plain text is answered as it is', () => {
  // The push changes only the clone that this call returned. Were `DEFAULT_SETTINGS` handed out
  // itself, the next read would show the 3.
  getSettings().muted_managed_client_ids.push(3);
  expect(getSettings()).toMatchObject({ ...DEFAULT_SETTINGS, muted_managed_client_ids: [] });

  // A bare time is not valid JSON, so `getSettings` falls back to the stored text.
  textSetting('last_check').set('2026-01-01T00:00:00Z');
  setSettings({ reader_auto_companies: { 'mc:1': true }, payments_enabled: false });
  const settings = setSettings({ reader_auto_companies: { 'mc:2': false } });

  expect(settings.reader_auto_companies).toEqual({ 'mc:2': false });
  expect(settings).toMatchObject({ payments_enabled: false, last_check: '2026-01-01T00:00:00Z' });
});

test('a patch is stored whole or not at all', () => {
  // `JSON.stringify` throws on a BigInt. `digest_hour` comes first in the patch and is already
  // written by then, so reading 9 afterwards proves the rollback.
  expect(() => setSettings({ digest_hour: 6, unwritable: 1n })).toThrow();
  expect(getSettings().digest_hour).toBe(9);
});

test('a JSON key reads as null when it is absent, unreadable or of the wrong shape', () => {
  const count = jsonSetting('count', numberOrNull);
  expect(count.get()).toBeNull();
  // Zero is falsy but a real value, and must not be taken for an absent one.
  count.set(0);
  expect(count.get()).toBe(0);
  // The first text fails to parse; the second parses but is turned down by `numberOrNull`.
  for (const stored of ['{broken', '{"a":1}']) {
    textSetting('count').set(stored);
    expect(count.get()).toBeNull();
  }
});

test('a key prefix is matched literally', () => {
  // With SQL `LIKE`, the underscore would match any character and ASCII case would be ignored, so
  // all three keys would be found.
  for (const key of ['a_b:1', 'axb:1', 'A_B:1']) textSetting(key).set('1');
  expect(settingKeys('a_b:')).toEqual(['a_b:1']);
});

test('a wallet layout is completed by the defaults', () => {
  setWalletLayout(1, { sort: 'manual' });
  textSetting('wallet_layout:2').set('not json');
  expect(getWalletLayout(1)).toEqual({ sort: 'manual', manual_order_accounts: [], manual_order_cards: [] });
  expect(getWalletLayout(2)).toEqual(DEFAULT_WALLET_LAYOUT);
});
