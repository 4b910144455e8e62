/*
 * Turns the bridge's payment-key status into the words the sheet shows and into the answer whether
 * a key can be set up now. The order of the tests decides which words win: an existing key first,
 * then a block, then a missing finger, and last the invitation to set up. canSetUpKey() answers
 * true in exactly the state that reaches those last words, so the two must change together.
 */
import type { BridgeOperations } from '#bridge/page-bridge';

export type PaymentKeyStatus = Awaited<ReturnType<BridgeOperations['paymentKeyStatus']>>;

const PASSKEY_INSTEAD = 'Each payment and approval is confirmed with your passkey instead.';

export function paymentKeyWords({ key, blocked, enrolled }: PaymentKeyStatus): { lead: string; text: string } {
  if (key) {
    const place = key.kind === 'secure-enclave-p256' ? 'Secure Enclave' : 'keychain';
    return {
      lead: 'Touch ID confirms your payments on this Mac',
      text: `Approving a bill, deciding a move and paying ask for your finger; the key never leaves this Mac (${place} · ${key.key_fp.slice(0, 8)}…).`,
    };
  }
  // Stands before the general test below, which would catch this reason too and show the wrong
  // lead.
  if (blocked === 'no_touch_id') return { lead: 'This Mac has no Touch ID', text: PASSKEY_INSTEAD };
  if (blocked) return { lead: 'This copy of the app cannot keep a payment key', text: PASSKEY_INSTEAD };
  if (!enrolled) {
    return {
      lead: 'Touch ID has no finger yet',
      text: 'Add one in System Settings › Touch ID & Password, then set it up here. Until then your passkey confirms.',
    };
  }
  return {
    lead: 'Set up Touch ID for payments',
    text: 'Approving a bill, deciding a move and paying will ask for your finger. Until you set it up, your passkey confirms them.',
  };
}

export function canSetUpKey({ key, blocked, enrolled }: PaymentKeyStatus): boolean {
  return !key && !blocked && enrolled;
}
