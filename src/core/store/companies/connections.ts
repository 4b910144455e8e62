/** How each bank of a company is named on the network service, and how its transfer ids travel. */
import { randomHex } from '#core/base/hash';
import { log } from '#core/base/log';
import { bankName, portalKindForUrl, portalUrlOf } from '#shared/bank-kinds';
import { now } from '#shared/clock';
import { unique } from '#shared/collections';
import { entityName } from '#shared/company-groups';
import { isConnectionUid, namespacedId, splitNetworkId } from '#shared/connection-uid';
import { companyUidOf, type ManagedClient } from '#shared/managed-client';
import { transaction } from '../db';
import { add, get, getOrThrow, setConnectionUid } from '../managed-clients';
import { aliasesOf, canonicalUid, retiredInto } from './aliases';
import { entityOf, isPrimary, lite, primaryOf } from './index';

/** What this device says about a bank connection when it sends that bank's data. */
export interface ConnectionDescriptor {
  uid: string;
  kind: string;
  label: string;
  primary: boolean;
}

export interface LocalTransfer {
  mcId: number;
  transferId: string;
}

const HIGHEST_LABEL_NUMBER = 99;

export function mintConnectionUid(): string {
  return `bc_${randomHex(12)}`;
}

function connectionUidFor(client: ManagedClient): string {
  if (isConnectionUid(client.connection_uid)) return client.connection_uid;
  const minted = mintConnectionUid();
  setConnectionUid(client.id, minted);
  return minted;
}

/** The bank's connection uid, minted on first need. Null for an unknown managed client. */
export function ensureConnectionUid(mcId: number): string | null {
  const client = get(mcId);
  return client && connectionUidFor(client);
}

/** A connection stored with the default kind but pointing at the partner's portal reports the partner's kind. */
export function reportedKind(client: Pick<ManagedClient, 'bank_kind' | 'bank_url'>): string {
  return client.bank_kind === 'tolvik' ? (portalKindForUrl(client.bank_url) ?? 'tolvik') : client.bank_kind;
}

export function connectionDescriptor(mcId: number): ConnectionDescriptor | null {
  const client = get(mcId);
  if (!client || !companyUidOf(client)) return null;
  return { uid: connectionUidFor(client), kind: reportedKind(client), label: client.label, primary: isPrimary(mcId) };
}

/** Takes the uid that the network service names for this bank, unless another bank of the company holds it. */
export function adoptConnectionUid(mcId: number, uid: unknown): void {
  const client = get(mcId);
  if (!isConnectionUid(uid) || !client || client.connection_uid === uid) return;
  const { mcIds } = entityOf(mcId);
  const holder = lite().find((other) => other.connection_uid === uid && mcIds.includes(other.id));
  if (holder) log.warn(`[entity] mc=${mcId}: same bank as mc=${holder.id} (${uid}) — not renamed`);
  else setConnectionUid(mcId, uid);
}

function freeLabel(base: string): string {
  const taken = new Set(lite().map((client) => client.label.toLowerCase()));
  for (let number = 1; number <= HIGHEST_LABEL_NUMBER; number++) {
    const label = number === 1 ? base : `${base} (${number})`;
    if (!taken.has(label.toLowerCase())) return label;
  }
  return `${base} ${now().toString(36)}`;
}

/** Adds a further bank to the company, with the company's facts. */
export function addBankConnection(
  primaryId: number,
  kind: string,
  connectionUid?: string | null,
  label?: string | null,
): ManagedClient {
  const primary = get(primaryOf(primaryId));
  if (!primary) throw new Error('Unknown company');
  const companyUid = companyUidOf(primary);
  if (!companyUid) throw new Error('This company needs its Tolvik UID before it can have several banks.');
  return transaction(() => {
    const { id } = add({
      label: freeLabel(label?.trim() || `${entityName(primary)} · ${bankName(kind)}`),
      color: primary.color,
      crm_base_url: primary.crm_base_url,
      crm_email: primary.crm_email,
      legal_name: primary.legal_name,
      registration_number: primary.registration_number,
      vat_number: primary.vat_number,
      vat_country: primary.vat_country,
      bank_url: portalUrlOf(kind),
      bank_kind: kind,
      tolvik_uid: companyUid,
    });
    setConnectionUid(id, isConnectionUid(connectionUid) ? connectionUid : mintConnectionUid());
    return getOrThrow(id);
  });
}

export function networkTransferId(mcId: number, transferId: string): string {
  return namespacedId(get(mcId)?.connection_uid, transferId, isPrimary(mcId));
}

/**
 * All that `transferResolver` maps to the transfer. A colleague may know its bank by a retired uid, or have another bank as
 * the primary.
 */
export function namesOfTransfer(mcId: number, transferId: string): string[] {
  const client = get(mcId);
  const [own, uid] = [client?.connection_uid, companyUidOf(client)];
  const uids = own ? [own, ...(uid ? retiredInto(uid, own) : [])] : [];
  return unique([networkTransferId(mcId, transferId), ...uids.map((name) => `${name}:${transferId}`)]);
}

/** `networkTransferId` for a loop over a company's transfers. */
export function networkTransferIds(companyMcId: number): (mcId: number, transferId: string) => string {
  const { primaryId } = entityOf(companyMcId);
  const uids = new Map(lite().map((client) => [client.id, client.connection_uid]));
  return (mcId, transferId) => namespacedId(uids.get(mcId), transferId, mcId === primaryId);
}

/**
 * Maps the company's network transfer ids to local ones. Those from before two banks were made one still bear the retired
 * uid. An id of an unknown connection goes whole to the primary.
 */
export function transferResolver(mcId: number): (networkId: string) => LocalTransfer {
  const { uid, primaryId, mcIds } = entityOf(mcId);
  const banks = lite().filter((client) => client.connection_uid && mcIds.includes(client.id));
  const bankByUid = new Map(banks.map((client) => [client.connection_uid, client.id]));
  for (const { company_uid, alias_uid } of uid ? aliasesOf(uid) : []) {
    const bankId = bankByUid.get(canonicalUid(company_uid, alias_uid));
    if (bankId !== undefined && !bankByUid.has(alias_uid)) bankByUid.set(alias_uid, bankId);
  }
  return (networkId) => {
    const { connectionUid, id } = splitNetworkId(networkId);
    const bankId = bankByUid.get(connectionUid);
    return bankId === undefined ? { mcId: primaryId, transferId: networkId } : { mcId: bankId, transferId: id };
  };
}

/** For one id. In a loop, build a `transferResolver` once. */
export function localTransfer(mcId: number, networkId: string): LocalTransfer {
  return transferResolver(mcId)(networkId);
}

/**
 * Whether a pulled item tagged `itemUid` belongs to the bank whose uid is `ownUid`, when each bank pulls for itself.
 * Untagged items and those of the legacy bank (`aliasUid`) go to the legacy bank, or to a primary that the network
 * service does not know by its uid.
 */
export function classicTakesLane(
  itemUid: string | null | undefined,
  ownUid: string | null | undefined,
  aliasUid: string | null | undefined,
  registered: ReadonlySet<string>,
  primary: boolean,
): boolean {
  if (itemUid && itemUid === ownUid) return true;
  const takesBareItems = ownUid && registered.has(ownUid) ? ownUid === aliasUid : primary;
  return takesBareItems && (!itemUid || itemUid === aliasUid);
}
