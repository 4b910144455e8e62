import { isRecord, text, textOrNull } from '#shared/values';

/** Who holds a bank connection. */
export interface LeaseInfo {
  leaseId: string;
  /** The holder's edition. */
  app: string;
  deviceId: string;
  deviceLabel: string | null;
  userLabel: string | null;
  appVersion: string | null;
  acquiredAt: string | null;
  renewedAt: string | null;
  releasedAt: string | null;
  revokedAt: string | null;
  revokedBy: string | null;
  active: boolean;
}

export interface BankLeaseState {
  status: 'held' | 'held-elsewhere' | 'free' | 'released' | 'unknown';
  /** Whether the network service confirmed the status, or only this computer's lock was checked. */
  safeguard: 'network' | 'local-only' | 'unknown';
  heldBy: LeaseInfo | null;
  checkedAt: string | null;
  /** A sentence for the person. */
  note: string | null;
  /** The other edition on this same computer holds it. */
  shared?: true;
  /** Where the connection is, in words. */
  connection: string | null;
}

/** A state before it is put into words. */
export type LeaseFacts = Omit<BankLeaseState, 'connection'>;

export type GuardResult = { ok: true; state: BankLeaseState } | { ok: false; state: BankLeaseState; message: string };

/** Reads the network service's lease record, in which any field may be missing. */
export function toInfo(lease: unknown): LeaseInfo | null {
  if (!isRecord(lease)) return null;
  return {
    leaseId: text(lease.lease_id),
    app: text(lease.app),
    deviceId: text(lease.device_id),
    deviceLabel: textOrNull(lease.device_label),
    userLabel: textOrNull(lease.user_label),
    appVersion: textOrNull(lease.app_version),
    acquiredAt: textOrNull(lease.acquired_at),
    renewedAt: textOrNull(lease.renewed_at),
    releasedAt: textOrNull(lease.released_at),
    revokedAt: textOrNull(lease.revoked_at),
    revokedBy: textOrNull(lease.revoked_by),
    active: Boolean(lease.active ?? !(lease.released_at || lease.revoked_at)),
  };
}
