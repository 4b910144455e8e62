/** Payment keys, and the check that an act comes with the person's confirmation of exactly that act. */
import { MINUTE_MS } from '#shared/days';
import { LABELS } from '#shared/labels';
import { isRecord, type JsonRecord, text } from '#shared/values';
import { hashHex, randomToken } from './crypto';
import type { Network, PersonCall } from './network';
import { requireRecentProof } from './passkeys/recent-proof';
import { isSignedByP256 } from './passkeys/webauthn';
import { refuse, requiredText } from './refusals';
import type { Device } from './sign-in/devices';

const CONFIRMATION_LIFE_MS = 5 * MINUTE_MS;
const ACT_FIELDS = ['company_uid', 'record_id', 'fp_v2', 'approval_record_id', 'decision'] as const;

/** An act as the service's own records give it. A field that is left out is empty. */
export type ExpectedAct = { kind: string } & Partial<Record<(typeof ACT_FIELDS)[number], string | number | null>>;

function kept(network: Network) {
  return network.keep('network.confirmations', () => ({
    keys: new Map<string, { pubkey: string; fingerprint: string }>(),
    proofs: new Map<string, { deviceId: number; fingerprint: string; expiresAt: number }>(),
  }));
}

/** A payment key outlives a sign-out, so it belongs to the person on an installation. */
function ownerOf({ personUid, installationId }: Device): string {
  return `${personUid} ${installationId}`;
}

function fieldsOf(act: JsonRecord): string[] {
  return ACT_FIELDS.map((name) => text(act[name]).trim().toLowerCase());
}

function actFingerprint(act: JsonRecord): string {
  return hashHex([text(act.kind), ...fieldsOf(act)].join('|'));
}

/** The answer to a passkey that was asserted for this act. */
export function issueActProof(network: Network, device: Device, act: JsonRecord): JsonRecord {
  const [proof, fingerprint, expiresAt] = [randomToken(), actFingerprint(act), network.now() + CONFIRMATION_LIFE_MS];
  kept(network).proofs.set(proof, { deviceId: device.id, fingerprint, expiresAt });
  return { proof, fingerprint, expires_at: new Date(expiresAt).toISOString() };
}

function proofProblem(network: Network, device: Device, act: ExpectedAct, proof: string): string | null {
  const { proofs } = kept(network);
  const issued = proofs.get(proof);
  if (issued?.deviceId !== device.id || network.now() > issued.expiresAt) return 'stale';
  if (issued.fingerprint !== actFingerprint(act)) return 'signature';
  proofs.delete(proof);
  return null;
}

function confirmationProblem(network: Network, device: Device, act: ExpectedAct, confirm: unknown): string | null {
  if (!isRecord(confirm)) return 'missing';
  if (confirm.kind === 'passkey') return proofProblem(network, device, act, text(confirm.proof));
  const key = kept(network).keys.get(ownerOf(device));
  if (!key) return 'no_key';
  if (confirm.key_fp !== key.fingerprint) return 'key';
  const at = text(confirm.at);
  const isRecent = /:\d\dZ$/.test(at) && Math.abs(network.now() - Date.parse(at)) <= CONFIRMATION_LIFE_MS;
  if (!isRecent) return 'clock';
  const message = [LABELS.paymentAct, 'v1', 'approve', ...fieldsOf(act), at].join('|');
  return confirm.v === 1 && isSignedByP256(key.pubkey, message, text(confirm.sig)) ? null : 'signature';
}

/** Refuses with code 2930 unless `confirm` confirms the act. A passkey's proof is used up by passing. */
export function requireConfirmation(
  network: Network,
  { device }: Pick<PersonCall, 'device'>,
  act: ExpectedAct,
  confirm: unknown,
): void {
  const why = confirmationProblem(network, device, act, confirm);
  if (!why) return;
  const details = { why, act: { ...act, fingerprint: actFingerprint(act) } };
  refuse(403, 2930, 'Confirm it with your payment key.', { error: { details } });
}

/** The handle holds the registered keys: clear it, and the service no longer knows them. */
export function paymentKeyRoutes(network: Network) {
  const { keys } = kept(network);

  network.personRoute('POST', 'devices/me/payment-key', (call) => {
    requireRecentProof(network, call);
    for (const name of ['kind', 'access', 'device_class']) requiredText(call.body, name);
    const pubkey = requiredText(call.body, 'pubkey');
    const point = Buffer.from(pubkey, 'base64url');
    if (point.length !== 65 || point[0] !== 4) refuse(422, null, 'The pubkey field is not a P-256 key.');
    const fingerprint = hashHex(point);
    keys.set(ownerOf(call.device), { pubkey, fingerprint });
    return { key_fp: fingerprint, registered_at: network.nowIso() };
  });

  network.personRoute('DELETE', 'devices/me/payment-key', ({ device }) => {
    keys.delete(ownerOf(device));
    return {};
  });

  return { keys };
}
