/** Notices in a company's log that another device, or the maker, has taken a bank lease that this Mac holds. */

import { onBankLeaseEvent } from '#core/bank/lease';
import { heldNetworkLeaseId } from '#core/bank/lease/state';
import { background } from '#core/base/background';
import type { LogEntry } from '#core/network/entry';
import { deviceId } from '#core/network/installation';
import type { CompanyContext } from '#core/sharing/context';
import { jsonSetting } from '#core/store/settings';
import { appFlavor } from '#shared/edition';
import { isOneOf, type JsonRecord, record, trimmedOrNull } from '#shared/values';
import type { EntryState } from '../../apply/result';

interface BankEntry {
  entry: LogEntry;
  state: EntryState;
}

interface Holder {
  lease_id: string | null;
  app: string | null;
  device_id: string | null;
  device_label: string | null;
}

interface Takeover extends Holder {
  reason?: string | null;
}

/** What this Mac holds of one bank, and how it knows itself among the holders. */
interface Held {
  /**
   * The id and lease that a takeover must name, plus a second device id that counts as this Mac
   * beside deviceId(); ownDevice may be null.
   */
  mcId: number;
  leaseId: string;
  ownDevice: string | null;
}

/** The bank's object in the log on which this Mac last saw its own lease. */
const seenLease = (mcId: number) => jsonSetting<{ lease_id: string; object: string }>(`bank_lease_seen:${mcId}`);

function holderOf(lease: JsonRecord): Holder {
  return {
    lease_id: trimmedOrNull(lease.lease_id),
    app: trimmedOrNull(lease.app),
    device_id: trimmedOrNull(lease.device_id),
    device_label: trimmedOrNull(lease.device_label),
  };
}

/**
 * Answers null when no previous lease is named, either on the body or inside its lease object;
 * takeoverIn then falls back to comparing what was seen. For the new holder, fields on the body
 * win over those of the nested lease, one by one, so a partial body is completed from the lease.
 */
function explicitHandover(body: JsonRecord): { previous: string; to: Takeover } | null {
  const previous = trimmedOrNull(body.previous_lease_id) ?? trimmedOrNull(record(body.lease).previous_lease_id);
  if (!previous) return null;
  const holder = holderOf(record(body.lease));
  const to = {
    lease_id: trimmedOrNull(body.lease_id) ?? holder.lease_id,
    app: trimmedOrNull(body.holder_app) ?? holder.app,
    device_id: trimmedOrNull(body.holder_device) ?? holder.device_id,
    device_label: trimmedOrNull(body.holder_label) ?? trimmedOrNull(body.device_label) ?? holder.device_label,
    reason: trimmedOrNull(body.reason),
  };
  // With neither a lease nor a device named and the reason 'admin', no other device holds the
  // bank, so the holder gets a fixed label unless the entry brought one.
  const freedByMaker = !to.lease_id && !to.device_id && to.reason === 'admin';
  return { previous, to: { ...to, device_label: to.device_label ?? (freedByMaker ? 'Tolvik' : null) } };
}

function isThisApp({ device_id, app }: Holder, { ownDevice }: Held): boolean {
  // Ids are compared without regard to case. The check on id comes first so that a null ownDevice
  // cannot match a holder that names no device.
  const isThisDevice = [deviceId(), ownDevice].some((id) => id && id.toLowerCase() === device_id?.toLowerCase());
  // An entry that names no app counts as this one, so it is not reported; another app flavor on
  // the same device is reported.
  return isThisDevice && (app === null || app === appFlavor());
}

/** Without an explicit hand-over, only news of the very bank on which this Mac saw its own lease counts. */
function takeoverIn({ entry, state }: BankEntry, held: Held, quiet: boolean): Takeover | null {
  const handover = explicitHandover(state ?? {});
  if (handover) {
    const { previous, to } = handover;
    // An explicit hand-over is decided here alone: it ignores quiet and the remembered object, and
    // a lease that merely succeeds itself is no takeover.
    return previous === held.leaseId && to.lease_id !== held.leaseId && !isThisApp(to, held) ? to : null;
  }
  const lease = record(state?.lease);
  const holder = holderOf(lease);
  if (!holder.lease_id) return null;
  const seen = seenLease(held.mcId).get();
  const sawOwnHere = seen?.lease_id === held.leaseId && seen.object === entry.object;
  if (holder.lease_id === held.leaseId) {
    // Remembers where the own lease appeared, so that a later foreign lease on this same object
    // can be recognised. It is written only when lease or object changed.
    if (!sawOwnHere) seenLease(held.mcId).set({ lease_id: held.leaseId, object: entry.object });
    return null;
  }
  const isHeld = isOneOf(lease.status, ['granted', 'renewed']);
  // A foreign lease on an object where the own one was never seen may belong to another bank, so
  // it is passed over, as is one that is neither granted nor renewed.
  return sawOwnHere && isHeld && !quiet && !isThisApp(holder, held) ? holder : null;
}

/**
 * Stops at the first takeover in the order of the entries, so one call raises at most one event
 * for a held lease.
 */
function reportFirstTakeover(bank: readonly BankEntry[], held: Held, quiet: boolean): void {
  for (const each of bank) {
    const takeover = takeoverIn(each, held, quiet);
    if (!takeover) continue;
    const payload = {
      ...takeover,
      connection_uid: trimmedOrNull(each.state?.connection_uid),
      bank_kind: trimmedOrNull(each.state?.bank_kind),
      previous: { lease_id: held.leaseId, app: appFlavor(), device_id: deviceId() },
    };
    background(`[activity] mc=${held.mcId}: takeover`, () =>
      onBankLeaseEvent(held.mcId, 'bank.lease.taken_over', payload),
    );
    return;
  }
}

export function leaseTakeovers(
  { mcIds }: CompanyContext,
  bank: readonly BankEntry[],
  quiet: boolean,
  ownDevice: string | null,
): void {
  for (const mcId of mcIds) {
    const leaseId = heldNetworkLeaseId(mcId);
    // A company without a held lease has nothing to lose, so its entries are not looked at.
    if (leaseId) reportFirstTakeover(bank, { mcId, leaseId, ownDevice }, quiet);
  }
}
