/*
 * Fixes the behaviour that devices sharing a company key depend on: the same inputs must lead to
 * the same keys and record ids everywhere. Sealing is the exception, since it gives a different
 * ciphertext each time and is tested by opening the result again.
 */
import { expect, test } from 'vitest';
import { verifyB64 } from './ed25519';
import {
  decryptJsonWithKey,
  deriveKey,
  deriveSigningKeyFromKey,
  encryptJsonWithKey,
  recordIdFor,
  stableRecordKey,
} from './keys';

const UID = 'c1111111-b0a7-4c00-8000-0000000000cc';
const KEY = Buffer.alloc(32, 7);

test('a company key ignores how the uid is written, but not how the passphrase is', () => {
  const key = deriveKey(UID, 'anchor');
  expect(deriveKey(` ${UID.toUpperCase()} `, 'anchor')).toEqual(key);
  // A trailing space makes another key, so a passphrase must reach the derivation exactly as
  // typed.
  expect(deriveKey(UID, 'anchor ')).not.toEqual(key);
  expect(() => deriveKey(' ', 'anchor')).toThrow('UID required to derive key');
  expect(() => deriveKey(UID, '')).toThrow('Passphrase required to derive key');
});

test('the same key always signs with the same Ed25519 key', () => {
  const signature = deriveSigningKeyFromKey(KEY).sign('ahoy');
  expect(verifyB64('ahoy', signature, deriveSigningKeyFromKey(KEY).pubKeyB64url)).toBe(true);
});

test('sealed JSON opens only unchanged and under its key', () => {
  const envelope = encryptJsonWithKey(KEY, { name: 'Zoë' });
  expect(decryptJsonWithKey(KEY, envelope)).toEqual({ name: 'Zoë' });
  // Equal content does not give equal ciphertext, so envelopes cannot be compared to find out
  // whether something changed.
  expect(encryptJsonWithKey(KEY, { name: 'Zoë' }).ct).not.toBe(envelope.ct);

  // The first four bytes of the genuine tag: a shortened tag must fail even though what is left of
  // it is correct.
  const shortTag = Buffer.from(envelope.tag, 'base64').toString('base64', 0, 4);
  expect(() => decryptJsonWithKey(Buffer.alloc(32), envelope)).toThrow('Decryption failed');
  expect(() => decryptJsonWithKey(KEY, { ...envelope, tag: shortTag })).toThrow('Decryption failed');
  for (const unknown of [null, { ...envelope, v: 2 }, { ...envelope, kdf: 'argon2' }]) {
    expect(() => decryptJsonWithKey(KEY, unknown)).toThrow('Unsupported or malformed envelope');
  }
});

test('a record id never changes: other devices hold it', () => {
  // The expected id is written out, because comparing two calls would still pass if the derivation
  // changed for both.
  expect(recordIdFor(UID.toUpperCase(), 'payment', 'pay:1')).toBe('75ef504f-3c5d-53b1-b095-85f4e852e42b');
});

// A vault uid wins over the idempotency key, and an empty one counts as absent. An IBAN identifies
// a saved beneficiary but not an employee, whose row falls back on the id passed as the last
// argument.
test.each([
  ['outgoing_payments', { vault_uid: 'v1', idempotency_key: 'k' }, 'vault:v1'],
  ['outgoing_payments', { vault_uid: '', idempotency_key: 'k' }, 'pay:k'],
  ['payroll_runs', { period: '2026-05' }, 'period:2026-05'],
  ['saved_beneficiaries', { iban: 'MT84' }, 'iban:MT84'],
  ['payroll_employees', { iban: 'MT84' }, '12'],
])('the stable key of %s %j is %s', (table, row, key) => {
  expect(stableRecordKey(table, row, '12')).toBe(key);
});
