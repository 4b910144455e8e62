/** One device at a time holds a company's bank connection. */

import { randomUUID } from 'node:crypto';
import { MINUTE_MS } from '#shared/days';
import { syncType } from '#shared/log-types';
import { type JsonRecord, record, text } from '#shared/values';
import { hashHex } from '../crypto';
import type { Company } from '../directory';
import { REFUSALS } from '../log/accept';
import type { CompanyCall, Network } from '../network';
import { refuse, requiredText } from '../refusals';

/**
 * Counted from the last renewal. After it, another device may take the lease without asking for a
 * takeover.
 */
const SILENCE_MS = 30 * MINUTE_MS;

/** In the form in which it is sent. */
export interface Lease {
  lease_id: string;
  connection_uid: string;
  app: string;
  device_id: string;
  device_label: string;
  user_label: string;
  app_version: string;
  acquired_at: string;
  renewed_at: string;
  released_at: string | null;
  revoked_at: string | null;
  revoked_by: string | null;
}

/**
 * A lease ends by being released by its holder or revoked by its successor. Either way the record
 * stays in the list.
 */
function isActive(lease: Lease): boolean {
  return !lease.released_at && !lease.revoked_at;
}

/**
 * Both must agree: two apps on one device are two holders.
 */
function isHeldBy(lease: Lease, holder: JsonRecord): boolean {
  return lease.device_id === holder.device_id && lease.app === holder.app;
}

/** A primary bank under a uid that the service does not know is the company's original one. */
function resolveConnection({ bankConnections }: Company, uid: string, isPrimary: boolean): string {
  // A uid that the company knows stands as it is. An unknown one is exchanged only for a primary
  // bank, and stays itself when the company has no entry marked as the legacy alias.
  if (!isPrimary || bankConnections.some(({ connection_uid }) => connection_uid === uid)) return uid;
  return bankConnections.find(({ is_legacy_alias }) => is_legacy_alias)?.connection_uid ?? uid;
}

export function bankLeaseRoutes(network: Network) {
  /** By company uid, oldest first. */
  const leases = network.keep('network.bankLeases', () => new Map<string, Lease[]>());
  /** By company uid: the sentence with which its bank requests are paused. */
  const paused = new Map<string, string>();

  const of = (company: { uid: string }) => leases.get(company.uid) ?? [];
  // The search returns the first active lease, so there must never be two for one connection.
  // acquire keeps to this by ending the old lease before it grants the next.
  const holding = (company: Company, connectionUid: string) =>
    of(company).find((lease) => lease.connection_uid === connectionUid && isActive(lease)) ?? null;

  function refuseWhenPaused({ uid }: Company): void {
    const sentence = paused.get(uid);
    // Compared with undefined, so an empty sentence pauses the company as well.
    if (sentence !== undefined) refuse(423, null, sentence);
  }

  /** Through the log the team sees who has the bank, and the last holder hears at once that it was taken over. */
  function announce(company: Company, lease: Lease, status: 'granted' | 'released', replaced?: Lease): void {
    const { connection_uid, lease_id, app, device_id, device_label } = lease;
    const connection = company.bankConnections.find((each) => each.connection_uid === connection_uid);
    // The object is derived from the company and the connection, not from the lease, so every
    // grant and release for one bank lands on the same object in the log.
    network.log.write(company.uid, {
      type: 'bank',
      object: `qz:bank:${hashHex(`${company.uid}|${connection_uid}`)}`,
      state: {
        connection_uid,
        bank_kind: connection?.bank_kind ?? company.bankKind,
        lease: { lease_id, status, app, device_id, device_label, previous_lease_id: replaced?.lease_id },
      },
    });
  }

  function release(call: CompanyCall): Lease {
    // Changes the stored lease itself, so the connection is free as soon as this has run.
    const lease = Object.assign(ownLease(call), { released_at: network.nowIso() });
    announce(call.company, lease, 'released');
    return lease;
  }

  // Ends no earlier lease. The caller must have made sure that none is active, and passes the one
  // it replaced so that the log can name it.
  function grant({ company, body }: CompanyCall, connectionUid: string, replaced?: Lease): Lease {
    const holder = record(body.holder);
    const lease: Lease = {
      lease_id: randomUUID(),
      connection_uid: connectionUid,
      app: requiredText(holder, 'app'),
      device_id: requiredText(holder, 'device_id'),
      device_label: text(holder.device_label),
      user_label: text(holder.user_label),
      app_version: text(holder.app_version),
      acquired_at: network.nowIso(),
      renewed_at: network.nowIso(),
      released_at: null,
      revoked_at: null,
      revoked_by: null,
    };
    // Ended leases stay in front of the new one. That lets a device with an old lease id hear that
    // its lease has ended, not that it never existed.
    leases.set(company.uid, [...of(company), lease]);
    announce(company, lease, 'granted', replaced);
    return lease;
  }

  // There are four ways through: a free connection is granted, the holder's own lease is renewed,
  // a lease that went silent or is taken over is replaced, and any other is shared or refused.
  function acquire(call: CompanyCall) {
    const { company, body } = call;
    refuseWhenPaused(company);
    const holder = record(body.holder);
    const connection = record(body.connection);
    const connectionUid = resolveConnection(company, requiredText(connection, 'uid'), connection.primary === true);
    // Looked up under the resolved uid. With the uid as sent, a primary bank could be held twice,
    // once under each of its names.
    const current = holding(company, connectionUid);
    if (!current) return { lease: grant(call, connectionUid) };
    // The holder asking again keeps its lease id, and nothing is written to the log.
    if (isHeldBy(current, holder)) return { lease: Object.assign(current, { renewed_at: network.nowIso() }) };

    // A lease renewed at 10:00 is still live at exactly 10:30 and silent from the next
    // millisecond.
    const isSilent = network.now() - Date.parse(current.renewed_at) > SILENCE_MS;
    if (!isSilent && body.action !== 'takeover') {
      // The same label with a different app is taken for another edition on the same device. With
      // 'device_sessions' on, it gets the current lease to share instead of a 409, and no lease of
      // its own.
      const isOtherEdition = current.device_label === holder.device_label && current.app !== holder.app;
      if (isOtherEdition && network.features.has('device_sessions')) return { status: 'shared', lease: current };
      refuse(409, null, 'Another device holds this bank connection.', { data: { lease: current } });
    }
    // Must come before the grant, or two leases would be active for a moment and the older one
    // would be found first.
    Object.assign(current, { revoked_at: network.nowIso(), revoked_by: text(holder.device_label) });
    return {
      lease: grant(call, connectionUid, current),
      freed: isSilent ? { device_label: current.device_label } : undefined,
    };
  }

  // The lease id alone is not enough: the holder sent has to match too, so another device's lease
  // answers 404 just like an unknown id.
  function ownLease({ company, body }: CompanyCall): Lease {
    const lease = of(company).find((each) => each.lease_id === body.lease_id && isHeldBy(each, record(body.holder)));
    if (!lease) refuse(404, null, 'No such lease.');
    // The answer carries whoever holds the connection now, or null if it is free, so that the
    // device can show who took over.
    if (!isActive(lease))
      refuse(409, null, 'This lease has ended.', { data: { lease: holding(company, lease.connection_uid) } });
    return lease;
  }

  // Concerns only entries whose type has the conflict rule 'bank-wins'. While nobody holds the
  // connection they pass; once it is held, only the holder's device may write them.
  network.log.guards.push(({ entry, state, call }) => {
    const lease = syncType(entry.type)?.conflict === 'bank-wins' && holding(call.company, text(state.connection_uid));
    // Compares the device alone, so every app on the holding device gets through.
    return lease && lease.device_id !== call.device.installationId ? REFUSALS.notLeaseHolder : null;
  });

  network.companyRoute('GET', 'bank-lease', 'member', ({ company, query }) => ({
    lease: holding(company, resolveConnection(company, requiredText(query, 'connection_uid'), query.primary === '1')),
  }));

  network.companyRoute('POST', 'bank-lease', 'bank.hold', (call) => {
    switch (call.body.action) {
      case 'acquire':
      case 'takeover':
        return acquire(call);
      case 'renew':
        // A pause stops acquire, takeover and renew. A release still works, so a paused device can
        // give its lease back.
        refuseWhenPaused(call.company);
        return { lease: Object.assign(ownLease(call), { renewed_at: network.nowIso() }) };
      case 'release':
        return { lease: release(call) };
      default:
        return refuse(422, null, 'The action is not known.');
    }
  });

  // The map of pauses is handed out for others to fill; it is read at each request, so a sentence
  // set there takes effect at once.
  return { paused, held: (company: { uid: string }) => of(company).filter(isActive) };
}
