/**
 * Parts are named after a bank's connection uid, and two devices may each have minted one for the same bank. A pull places
 * each of the vault's banks among the company's managed clients.
 */
import { log } from '#core/base/log';
import { sharedAccounts } from '#core/company/roster/local';
import { syncLogEnabled } from '#core/network/registry';
import type { ManifestBank, ManifestContents, ManifestPart } from '#core/network/vault/manifest';
import type { VaultContext } from '#core/network/vault/state';
import { cursorOf } from '#core/sharing/cursors';
import { keptStates } from '#core/sharing/objects';
import { companyBanks, lite } from '#core/store/companies';
import { canonicalUid, isRetired, recordAlias } from '#core/store/companies/aliases';
import { reportedKind } from '#core/store/companies/connections';
import { networkBanks } from '#core/store/companies/network-banks';
import {
  accountForConnection,
  MIN_ACCOUNT_LENGTH,
  type SameBankEvidence,
  type SeenTransfer,
} from '#core/store/companies/placing';
import * as managed from '#core/store/managed-clients';
import { onlyOne } from '#shared/collections';
import { isThistlecomb } from '#shared/edition';
import { errorText } from '#shared/errors';
import type { ManagedClient } from '#shared/managed-client';
import { isPresent, parseJson, records, text } from '#shared/values';
import { evidenceOf } from '../merge-banks/find';
import { type PartBody, parsePartName } from './parts';
import { specOf } from './tables';

const EVIDENCE_TABLES = ['bank_transactions', 'bank_wallets'];

/** Fetches a part, checks it against its digest and decodes it. */
export type PartReader = (part: ManifestPart) => Promise<PartBody>;

export function localBanks({ mcIds }: VaultContext): Set<string> {
  return new Set(
    lite().flatMap(({ id, connection_uid }) => (connection_uid && mcIds.includes(id) ? connection_uid : [])),
  );
}

/** Whether a part holds rows that this person reads, of the whole company or of one of the given banks. */
export function isOurs(ctx: VaultContext, banks: ReadonlySet<string>, { name, area }: ManifestPart): boolean {
  const address = parsePartName(name);
  if (!address || !ctx.areas.has(area) || specOf(address.table)?.area !== area) return false;
  return address.bank === null || banks.has(address.bank);
}

/**
 * Whether the service or the log knows of the bank. Whoever commits a version lists its banks, and each would become a
 * connection here.
 */
export function isKnownBank({ uid }: VaultContext, connectionUid: string): boolean {
  const listed = networkBanks(uid);
  if (!listed || listed.some(({ connection_uid }) => connection_uid === connectionUid)) return true;
  return ['bank', 'account'].some((type) =>
    keptStates(uid, type).some(({ state }) => state.connection_uid === connectionUid),
  );
}

function banksLike(ctx: VaultContext, { banks }: ManifestContents, client: ManagedClient): ManifestBank[] {
  return banks.filter(
    ({ kind, connection_uid }) =>
      kind === reportedKind(client) && !isRetired(ctx.uid, connection_uid) && isKnownBank(ctx, connection_uid),
  );
}

/** A primary that has no connection uid yet takes that of the vault's bank of its kind. */
export function adoptPrimaryBank(ctx: VaultContext, manifest: ManifestContents): void {
  const primary = managed.get(ctx.primaryId);
  if (!primary || primary.connection_uid) return;
  const candidates = banksLike(ctx, manifest, primary);
  const uid = (candidates.find((bank) => bank.primary) ?? onlyOne(candidates))?.connection_uid;
  if (uid && !localBanks(ctx).has(uid)) managed.setConnectionUid(primary.id, uid);
}

export function evidenceParts(ctx: VaultContext, { parts }: ManifestContents, bank: string): ManifestPart[] {
  return parts.filter(({ name, area }) => {
    const address = parsePartName(name);
    return address?.bank === bank && EVIDENCE_TABLES.includes(address.table) && ctx.areas.has(area);
  });
}

function walletAccounts(accounts: unknown): string[] {
  return records(typeof accounts === 'string' ? parseJson(accounts) : accounts)
    .flatMap(({ number, iban }) => [text(number), text(iban)])
    .filter((number) => number.trim().length >= MIN_ACCOUNT_LENGTH);
}

export async function readEvidence(parts: ManifestPart[], read: PartReader) {
  const accounts: string[] = [];
  const transfers: SeenTransfer[] = [];
  for (const part of parts) {
    const { table, rows } = await read(part);
    for (const row of rows.map(({ v }) => v).filter(isPresent)) {
      if (table === 'bank_wallets') accounts.push(...walletAccounts(row.accounts));
      else transfers.push({ id: text(row.transfer_id), isIncoming: row.direction === 'in' });
    }
  }
  return { accounts, transfers };
}

/**
 * What shows which bank is meant by a uid that is not here. Whoever reads the ledger can write its rows in the vault, but
 * only who holds a bank writes its accounts into the log.
 */
export async function seenElsewhere(
  ctx: VaultContext,
  manifest: ManifestContents,
  bank: string,
  read: PartReader,
): Promise<SameBankEvidence | null> {
  const accounts = sharedAccounts(ctx.uid, bank).map(({ number }) => number);
  if (accounts.length > 0) return { accounts };
  if (syncLogEnabled()) return null;
  const seen = await readEvidence(evidenceParts(ctx, manifest, bank), read);
  return seen.accounts.length + seen.transfers.length > 0 ? seen : null;
}

/** A primary that never held anything is only a placeholder for the one bank of its kind that the vault has. */
function replacePlaceholder(ctx: VaultContext, manifest: ManifestContents): void {
  const primary = managed.get(ctx.primaryId);
  if (!primary?.connection_uid || !evidenceOf(primary.id)?.blank) return;
  const candidates = banksLike(ctx, manifest, primary).filter(
    ({ connection_uid }) => evidenceParts(ctx, manifest, connection_uid).length > 0,
  );
  // When the vault holds data under the primary's own uid, the primary is that bank and merely not filled yet.
  const uid = onlyOne(candidates)?.connection_uid;
  if (!uid || localBanks(ctx).has(uid)) return;
  recordAlias(ctx.uid, primary.connection_uid, uid, 'same bank: an empty placeholder of the bank the vault holds');
  managed.setConnectionUid(primary.id, uid);
}

/** Without the log, there is no more to read. */
export function isLogRead({ uid }: Pick<VaultContext, 'uid'>): boolean {
  return !syncLogEnabled() || cursorOf(uid).seq > 0;
}

/** The banks of the version that have no place here and can be given one. */
export function unplacedBanks(ctx: VaultContext, manifest: ManifestContents): ManifestBank[] {
  if (!isThistlecomb()) return [];
  const clients = companyBanks(ctx.primaryId);
  const here = new Set(clients.map(({ connection_uid: own }) => own && canonicalUid(ctx.uid, own)));
  const kinds = new Set(clients.map(reportedKind));
  return manifest.banks.filter(({ connection_uid, kind }) => {
    if (here.has(connection_uid) || isRetired(ctx.uid, connection_uid)) return false;
    // Without rows nothing would tell it from the bank of its kind that is here. A later version may, or the log.
    const canBeTold = !kinds.has(kind) || (isLogRead(ctx) && evidenceParts(ctx, manifest, connection_uid).length > 0);
    return canBeTold && isKnownBank(ctx, connection_uid);
  });
}

async function placeBank(ctx: VaultContext, manifest: ManifestContents, bank: ManifestBank, read: PartReader) {
  const { connection_uid, kind } = bank;
  const hasKind = companyBanks(ctx.primaryId).some((client) => reportedKind(client) === kind);
  const evidence = hasKind ? await seenElsewhere(ctx, manifest, connection_uid, read) : null;
  try {
    accountForConnection(ctx.primaryId, { connection_uid, bank_kind: kind }, evidence);
  } catch (error) {
    log.debug(`[vault] ${ctx.uid}: bank ${connection_uid} not placed — ${errorText(error, 120)}`);
  }
}

/** Recognises each bank of the version among those here, or adds a managed client for it. */
export async function placeBanks(ctx: VaultContext, manifest: ManifestContents, read: PartReader): Promise<void> {
  replacePlaceholder(ctx, manifest);
  for (const { connection_uid } of manifest.banks) {
    // Each that finds its place changes what can be said of the next.
    const bank = unplacedBanks(ctx, manifest).find((each) => each.connection_uid === connection_uid);
    if (bank) await placeBank(ctx, manifest, bank, read);
  }
}
