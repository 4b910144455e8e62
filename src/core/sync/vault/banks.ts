/**
 * Parts are named after a bank's connection uid, and two devices may each have minted one for the same bank. The vault
 * carries the aliases between them, and a pull places each of its banks among the company's managed clients.
 */
import { log } from '#core/base/log';
import type { ManifestBank, ManifestContents, ManifestPart } from '#core/network/vault/manifest';
import { mergedParts, type VaultContext } from '#core/network/vault/state';
import { companyBanks, lite } from '#core/store/companies';
import { aliasesOf, canonicalUid, isRetired, recordAlias } from '#core/store/companies/aliases';
import { reportedKind } from '#core/store/companies/connections';
import { accountForConnection, type SameBankEvidence, type SeenTransfer } from '#core/store/companies/placing';
import * as managed from '#core/store/managed-clients';
import { errorText } from '#shared/errors';
import type { ManagedClient } from '#shared/managed-client';
import { isPresent, parseJson, records, text, textOrNull } from '#shared/values';
import { evidenceOf } from '../merge-banks/find';
import { encodePart, type PartBody, type PartRecord, parsePartName, partName } from './parts';
import { specOf } from './tables';

const ALIASES = { area: 'ledger', table: 'bank_aliases', bank: null };
const EVIDENCE_TABLES = ['bank_transactions', 'bank_wallets'];
const MIN_ACCOUNT_LENGTH = 6;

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

export function retiredBanks({ uid }: VaultContext): Set<string | null> {
  return new Set(aliasesOf(uid).flatMap(({ alias_uid }) => (isRetired(uid, alias_uid) ? alias_uid : [])));
}

export function isAliasPart(name: string): boolean {
  return parsePartName(name)?.table === ALIASES.table;
}

export function aliasPart(ctx: VaultContext): PartRecord | null {
  const rows = aliasesOf(ctx.uid).map(({ alias_uid, canonical_uid, reason, created_at }) => ({
    k: alias_uid,
    v: { alias_uid, canonical_uid, reason, created_at },
  }));
  if (!ctx.areas.has(ALIASES.area) || rows.length === 0) return null;
  return encodePart(partName(ALIASES, 'all'), { ...ALIASES, rows });
}

export async function learnAliases(ctx: VaultContext, { parts }: ManifestContents, read: PartReader): Promise<void> {
  const merged = mergedParts(ctx.uid);
  for (const part of parts) {
    if (!isAliasPart(part.name) || !ctx.areas.has(part.area) || merged.get(part.name) === part.sha256) continue;
    for (const { v = {} } of (await read(part)).rows) {
      const { alias_uid, canonical_uid, reason, created_at } = v;
      if (typeof alias_uid !== 'string' || typeof canonical_uid !== 'string') continue;
      const why = textOrNull(reason) ?? 'same bank (another Mac)';
      recordAlias(ctx.uid, alias_uid, canonical_uid, why, textOrNull(created_at));
    }
  }
}

function banksLike(ctx: VaultContext, { banks }: ManifestContents, client: ManagedClient): ManifestBank[] {
  return banks.filter(
    ({ kind, connection_uid }) => kind === reportedKind(client) && !isRetired(ctx.uid, connection_uid),
  );
}

function onlyOne<Item>(items: Item[]): Item | undefined {
  return items.length === 1 ? items[0] : undefined;
}

/** A primary that has no connection uid yet takes that of the vault's bank of its kind. */
export function adoptPrimaryBank(ctx: VaultContext, manifest: ManifestContents): void {
  const primary = managed.get(ctx.primaryId);
  if (!primary || primary.connection_uid) return;
  const candidates = banksLike(ctx, manifest, primary);
  const uid = (candidates.find((bank) => bank.primary) ?? onlyOne(candidates))?.connection_uid;
  if (uid && !localBanks(ctx).has(uid)) managed.setConnectionUid(primary.id, uid);
}

function evidenceParts(ctx: VaultContext, { parts }: ManifestContents, bank: ManifestBank): ManifestPart[] {
  return parts.filter(({ name, area }) => {
    const address = parsePartName(name);
    return address?.bank === bank.connection_uid && EVIDENCE_TABLES.includes(address.table) && ctx.areas.has(area);
  });
}

function walletAccounts(accounts: unknown): string[] {
  return records(typeof accounts === 'string' ? parseJson(accounts) : accounts)
    .flatMap(({ number, iban }) => [text(number), text(iban)])
    .filter((number) => number.trim().length >= MIN_ACCOUNT_LENGTH);
}

async function readEvidence(parts: ManifestPart[], read: PartReader): Promise<SameBankEvidence> {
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

/** A primary that never held anything is only a placeholder for the one bank of its kind that the vault has. */
function replacePlaceholder(ctx: VaultContext, manifest: ManifestContents): void {
  const primary = managed.get(ctx.primaryId);
  if (!primary?.connection_uid || !evidenceOf(primary.id)?.blank) return;
  const candidates = banksLike(ctx, manifest, primary).filter((bank) => evidenceParts(ctx, manifest, bank).length > 0);
  // When the vault holds data under the primary's own uid, the primary is that bank and merely not filled yet.
  const uid = onlyOne(candidates)?.connection_uid;
  if (!uid || localBanks(ctx).has(uid)) return;
  recordAlias(ctx.uid, primary.connection_uid, uid, 'same bank: an empty placeholder of the bank the vault holds');
  managed.setConnectionUid(primary.id, uid);
}

async function placeBank(ctx: VaultContext, manifest: ManifestContents, bank: ManifestBank, read: PartReader) {
  const { connection_uid, kind } = bank;
  const clients = companyBanks(ctx.primaryId);
  const isHere = clients.some(
    (client) => client.connection_uid && canonicalUid(ctx.uid, client.connection_uid) === connection_uid,
  );
  if (isHere) return;
  const hasKind = clients.some((client) => reportedKind(client) === kind);
  const parts = evidenceParts(ctx, manifest, bank);
  // Nothing would tell it from the bank of its kind that is here. A later version may.
  if (hasKind && parts.length === 0) return;
  const evidence = hasKind ? await readEvidence(parts, read) : null;
  try {
    accountForConnection(ctx.primaryId, { connection_uid, bank_kind: kind }, evidence);
  } catch (error) {
    log.debug(`[vault] ${ctx.uid}: bank ${connection_uid} not placed — ${errorText(error, 120)}`);
  }
}

/** Recognises each bank of the version among those here, or adds a managed client for it. */
export async function placeBanks(ctx: VaultContext, manifest: ManifestContents, read: PartReader): Promise<void> {
  replacePlaceholder(ctx, manifest);
  for (const bank of manifest.banks) {
    if (!isRetired(ctx.uid, bank.connection_uid)) await placeBank(ctx, manifest, bank, read);
  }
}
