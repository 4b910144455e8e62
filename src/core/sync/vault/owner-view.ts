/**
 * Owners read a company from one further part of its vault, a snapshot. One device writes it: the one that holds the
 * bank or, while none does, one that has the company's own bank data.
 */

import { buildLanternwickSnapshot } from '#core/archive/owner-view/snapshot';
import { fetchBankLease } from '#core/bank/lease';
import { bankLeaseState, holdsBank } from '#core/bank/lease/state';
import { ownershipRefused } from '#core/bank/ownership/standing';
import { getStaleness } from '#core/bank/read-cache';
import { perRun } from '#core/base/lifecycle';
import { PackedList } from '#core/base/packed-list';
import { inTurns } from '#core/base/steps';
import { canAct } from '#core/identity/access';
import { deviceId } from '#core/network/installation';
import type { VaultContext } from '#core/network/vault/state';
import type { Latest } from '#core/network/vault/transport';
import { scopeIds } from '#core/store/companies';
import { sql } from '#core/store/db';
import { nowIso, steadyNow } from '#shared/clock';
import { HOUR_MS, MINUTE_MS } from '#shared/days';
import { isRecord, type JsonRecord, record, text } from '#shared/values';
import { compress, sha256OfPieces } from './packing';
import { canonical, type PartRecord } from './parts';
import { inList } from './tables';

export const VIEW_AREA = 'view';
const VIEW_PART = 'view/lanternwick/company/current';
/** Well under the time between two copies for the readers: one that comes sooner to the view would else go without it. */
const VIEW_MIN_GAP_MS = 5 * MINUTE_MS;
/** A list or record with more members than this is one of many small things, each of which is written whole. */
const FEW_MEMBERS = 100;
const KEPT_QUIET_MS = 6 * HOUR_MS;

/** For each company: when its view was last built here, and when the service last kept another device's instead. */
const memory = perRun(() => ({ builtAt: new Map<string, number>(), keptAt: new Map<string, number>() }));

function hasCommittedImport(mcIds: number[]): boolean {
  try {
    const query = `SELECT 1 FROM import_sessions WHERE managed_client_id IN (${inList(mcIds)}) AND committed_at NOTNULL`;
    return sql(query).get() !== undefined;
  } catch {
    // The table is made by the first import.
    return false;
  }
}

function hasOwnBank(primaryId: number): boolean {
  const mcIds = scopeIds(primaryId);
  return mcIds.some((mcId) => holdsBank(mcId) || getStaleness(mcId).hasAnyData) || hasCommittedImport(mcIds);
}

export function publishesView(primaryId: number): boolean {
  if (!canAct(primaryId, 'bank.hold') || ownershipRefused(primaryId)) return false;
  return bankLeaseState(primaryId).status !== 'held-elsewhere' && hasOwnBank(primaryId);
}

export function noteViewKept(uid: string): void {
  memory().keptAt.set(uid, steadyNow());
}

function viewWritable({ access }: Latest): boolean {
  return access?.write.includes(VIEW_AREA) ?? false;
}

function isWithin(ms: number, since: number | undefined): boolean {
  return since !== undefined && steadyNow() - since < ms;
}

function anotherDeviceWrites(uid: string, { manifest }: Latest): boolean {
  const writer = text(manifest?.view_by.device_id);
  return (writer !== '' && writer !== deviceId()) || isWithin(KEPT_QUIET_MS, memory().keptAt.get(uid));
}

/** Whether this device is to build the view now. A yes starts the pause until the next build. */
export function takeViewTurn({ uid, primaryId }: VaultContext, latest: Latest): boolean {
  if (!viewWritable(latest) || !publishesView(primaryId)) return false;
  // Any of its banks: the first may be disconnected, and the device that held it gone.
  if (!scopeIds(primaryId).some(holdsBank) && anotherDeviceWrites(uid, latest)) return false;
  if (isWithin(VIEW_MIN_GAP_MS, memory().builtAt.get(uid))) return false;
  memory().builtAt.set(uid, steadyNow());
  return true;
}

/** The view that was built has not reached the service, so the next push may build it at once. */
export function noteViewUnsent(uid: string): void {
  memory().builtAt.delete(uid);
}

function withoutSigning({ signing, ...rest }: JsonRecord): JsonRecord {
  return rest;
}

function forVault(snapshot: JsonRecord): JsonRecord {
  const view = withoutSigning(snapshot);
  if (!Array.isArray(view.banks)) return view;
  return { ...view, banks: view.banks.map((bank) => (isRecord(bank) ? withoutSigning(bank) : bank)) };
}

function isList(value: unknown): value is unknown[] | PackedList<object> {
  return Array.isArray(value) || value instanceof PackedList;
}

function emptyView({ transactions, balances }: JsonRecord): boolean {
  const { accounts, cards } = record(balances);
  return [transactions, accounts, cards].every((entries) => !isList(entries) || entries.length === 0);
}

/** How a snapshot is written as JSON. */
interface Spelling {
  namesOf(value: JsonRecord): string[];
  whole(value: unknown): string;
}

const AS_IT_IS: Spelling = {
  namesOf: (value) => Object.keys(value),
  whole: (value) => JSON.stringify(value) ?? 'null',
};

const CANONICAL_WITHOUT_TIME: Spelling = {
  namesOf: (value) =>
    Object.keys(value)
      .filter((name) => name !== 'generatedAt')
      .sort(),
  whole: (value) => canonical(value, 'generatedAt'),
};

/** The JSON in small pieces: a large company's is hundreds of megabytes long. */
function* piecesOf(value: unknown, spelling: Spelling): Generator<string> {
  const inner = (member: unknown, count: number) =>
    count > FEW_MEMBERS ? [spelling.whole(member)] : piecesOf(member, spelling);
  if (isList(value)) {
    yield '[';
    let written = 0;
    for (const item of value) {
      if (written++ > 0) yield ',';
      yield* inner(item, value.length);
    }
    yield ']';
  } else if (isRecord(value)) {
    const names = spelling.namesOf(value);
    yield '{';
    let written = 0;
    for (const name of names) {
      if (value[name] === undefined) continue;
      yield `${written++ > 0 ? ',' : ''}${JSON.stringify(name)}:`;
      yield* inner(value[name], names.length);
    }
    yield '}';
  } else {
    yield spelling.whole(value);
  }
}

/** The same for two snapshots that differ only in when they were built. */
function viewContentHash(view: JsonRecord): Promise<string> {
  return inTurns(sha256OfPieces(piecesOf(view, CANONICAL_WITHOUT_TIME)));
}

/** Null for an empty snapshot when there is a published view, which it must not replace. */
export async function packView(snapshot: object, { manifest }: Latest): Promise<PartRecord | null> {
  const view = forVault(record(snapshot));
  if (manifest?.parts.some(({ area }) => area === VIEW_AREA) && emptyView(view)) return null;
  const address = { area: VIEW_AREA, table: 'lanternwick', bank: null, name: VIEW_PART };
  const packed = await inTurns(compress(piecesOf(view, AS_IT_IS)));
  return { ...address, rows: 1, content_sha256: await viewContentHash(view), ...packed };
}

/** Of a first bank that nobody has opened here. Its holder and this device would else write the view by turns. */
async function learnFirstHolder(primaryId: number): Promise<void> {
  const isUnknown = bankLeaseState(primaryId).status === 'unknown';
  if (isUnknown && scopeIds(primaryId).some(holdsBank)) await fetchBankLease(primaryId);
}

/** The part to add to a push, when it is this device's to write and due. */
export async function viewPart(ctx: VaultContext, latest: Latest): Promise<PartRecord | null> {
  await learnFirstHolder(ctx.primaryId);
  if (!takeViewTurn(ctx, latest)) return null;
  return packView(await buildLanternwickSnapshot(ctx.primaryId, nowIso()), latest);
}
