/** Finds, for each pulled row, the managed client that holds its bank connection on this device. */
import { log } from '#core/base/log';
import { entityOf, isPrimary } from '#core/store/companies';
import { classicTakesLane } from '#core/store/companies/connections';
import { rememberNetworkBanks } from '#core/store/companies/network-banks';
import { accountForConnection, type NetworkConnection } from '#core/store/companies/placing';
import * as managed from '#core/store/managed-clients';
import { nowIso } from '#shared/clock';
import { getOrCreate, unique } from '#shared/collections';
import { isConnectionUid } from '#shared/connection-uid';
import { errorText } from '#shared/errors';
import { type JsonRecord, records, text, textOrNull } from '#shared/values';
import { restoreMark } from '../../restore-progress';

/**
 * One shape in two roles: the whole pull that goes into routeLanes, and the share of it that falls
 * to one managed client in the map that comes out.
 */
export interface PullLane {
  txns: JsonRecord[];
  bankAccounts: JsonRecord[];
  docRows: JsonRecord[];
  linkRows: JsonRecord[];
}

interface Connections {
  byUid: Map<string, NetworkConnection>;
  /** The uid of the bank that the company had before there were connection uids. Its rows may carry none. */
  aliasUid: string | null;
}

/** From a row's connection uid, empty when it has none, to its managed client. Null drops the row. */
type Router = (connectionUid: string) => number | null;

function emptyLane(): PullLane {
  return { txns: [], bankAccounts: [], docRows: [], linkRows: [] };
}

/**
 * An entry whose uid fails isConnectionUid is dropped before anything else is read from it, so it
 * can't become the alias either. If several entries are marked as the alias, the first one counts.
 */
function readConnections(listed: unknown): Connections {
  const connections = records(listed).flatMap(({ connection_uid, bank_kind, label, is_legacy_alias }) => {
    const facts = { bank_kind: textOrNull(bank_kind), label: textOrNull(label), is_legacy_alias: !!is_legacy_alias };
    return isConnectionUid(connection_uid) ? [{ connection_uid, ...facts }] : [];
  });
  return {
    byUid: new Map(connections.map((each) => [each.connection_uid, each])),
    aliasUid: connections.find((each) => each.is_legacy_alias)?.connection_uid ?? null,
  };
}

/** A person pulls for the whole company, and a bank that this device does not know yet is added. */
function companyRouter(primaryId: number, { byUid, aliasUid }: Connections, txns: JsonRecord[]): Router {
  // Rows that carry the alias uid and rows that carry none share the key '', so both reach one
  // target. With aliasUid 'A', 'A' and '' both give '', while 'B' stays 'B'.
  const keyOf = (uid: string) => (uid === aliasUid ? '' : uid);
  const rowsByKey = Map.groupBy(txns, (row) => keyOf(text(row.connection_uid)));
  const targets = new Map<string, number | null>();

  function place(key: string): number | null {
    const legacy = { connection_uid: aliasUid, is_legacy_alias: true };
    // A uid that the service did not list is still placed, with nothing known of it but the uid.
    const connection = key ? (byUid.get(key) ?? { connection_uid: key }) : legacy;
    const transfers = (rowsByKey.get(key) ?? []).map((row) => ({
      id: text(row.external_ref),
      isIncoming: row.type === 'Cr',
    }));
    try {
      const target = accountForConnection(primaryId, connection, { transfers });
      const mark = restoreMark(target, true);
      // A mark that is already there is kept, and the primary client gets none here.
      if (target !== primaryId && mark.get() === null) mark.set(`${nowIso()} with its company`);
      return target;
    } catch (error) {
      // The failure costs only this connection's rows; the others are still routed.
      log.warn(`[reconcileSync] connection ${key || 'legacy'} could not be placed — ${errorText(error, 120)}`);
      return null;
    }
  }

  return (uid) => {
    const key = keyOf(uid);
    // The test is has, not get, because null is a remembered answer too. Each key is placed once
    // per pull, so a failed connection is neither tried nor logged again for every row.
    if (!targets.has(key)) targets.set(key, place(key));
    return targets.get(key) ?? null;
  };
}

/** With older keys, each bank pulls for itself. */
function ownRouter(mcId: number, { byUid, aliasUid }: Connections): Router {
  const ownUid = managed.get(mcId)?.connection_uid;
  const registered = new Set(byUid.keys());
  const primary = isPrimary(mcId);
  return (uid) => (classicTakesLane(uid, ownUid, aliasUid, registered, primary) ? mcId : null);
}

export function routeLanes(mcId: number, asPerson: boolean, listed: unknown, pulled: PullLane): Map<number, PullLane> {
  const { uid, primaryId } = entityOf(mcId);
  if (uid && Array.isArray(listed)) rememberNetworkBanks(uid, listed);
  const connections = readConnections(listed);
  const targetOf = asPerson ? companyRouter(primaryId, connections, pulled.txns) : ownRouter(mcId, connections);
  // With older keys the bank's own lane exists even when no row falls to it. For a person, a lane
  // appears only once something is routed there.
  const lanes = new Map<number, PullLane>(asPerson ? [] : [[mcId, emptyLane()]]);
  function laneOf(connectionUid: unknown): PullLane | null {
    const target = targetOf(text(connectionUid));
    return target === null ? null : getOrCreate(lanes, target, emptyLane);
  }

  for (const kind of ['txns', 'bankAccounts', 'linkRows'] as const) {
    for (const row of pulled[kind]) laneOf(row.connection_uid)?.[kind].push(row);
  }
  const linksOf = Map.groupBy(pulled.linkRows, (link) => text(link.document_external_ref));
  for (const document of pulled.docRows) {
    // A document has no connection of its own and follows its links, so one linked from two banks
    // lands in both lanes. Without links it goes the way of a row that has no uid.
    const connectionUids = linksOf.get(text(document.external_ref))?.map((link) => link.connection_uid) ?? [''];
    // Two links into one bank give the same lane object, and unique keeps the document from being
    // pushed there twice.
    for (const lane of unique(connectionUids.map(laneOf))) lane?.docRows.push(document);
  }
  return lanes;
}
