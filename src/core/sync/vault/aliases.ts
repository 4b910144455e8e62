/** Which connection uids were retired in favour of another one. The vault carries that to the company's other devices. */
import { defer } from '#core/base/background';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import type { ManifestContents } from '#core/network/vault/manifest';
import { mergedParts, type VaultContext } from '#core/network/vault/state';
import { companyBanks, entityOf } from '#core/store/companies';
import { aliasesOf, canonicalUid, isRetired, recordAlias } from '#core/store/companies/aliases';
import { reportedKind } from '#core/store/companies/connections';
import { sameBankHere } from '#core/store/companies/placing';
import { isPresent, textOrNull } from '#shared/values';
import { evidenceOf, sameBank } from '../merge-banks/find';
import { evidenceParts, isKnownBank, type PartReader, seenElsewhere } from './banks';
import { encodePart, type PartRecord, parsePartName, partName } from './parts';

const ALIASES = { area: 'ledger', table: 'bank_aliases', bank: null };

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

/**
 * Whether the two are one bank. Whoever reads the ledger can write an alias, and one that is taken merges banks for good,
 * so it needs the evidence that a merge needs.
 */
async function isOneBank(
  ctx: VaultContext,
  manifest: ManifestContents,
  { alias, canonical }: { alias: string; canonical: string },
  read: PartReader,
): Promise<boolean> {
  const clients = companyBanks(ctx.primaryId);
  const retired = clients.find(({ connection_uid }) => connection_uid === alias);
  const kept = clients.find(({ connection_uid }) => connection_uid === canonical);
  const all = clients.map(({ id }) => evidenceOf(id)).filter(isPresent);
  const [one, other] = [retired, kept].map((client) => all.find(({ mc }) => mc === client?.id));
  if (one && other) return sameBank(one, other, all) !== null;

  const elsewhere = retired ? canonical : alias;
  const seen = await seenElsewhere(ctx, manifest, elsewhere, read);
  const here = retired ?? kept;
  // No version holds rows of a retired bank any more, so nothing is left that the alias could merge.
  if (!seen && !retired && evidenceParts(ctx, manifest, elsewhere).length === 0) return true;
  if (one?.blank) return isKnownBank(ctx, canonical);
  return (
    here !== undefined && sameBankHere({ ...entityOf(here.id), mcIds: [here.id] }, reportedKind(here), seen) !== null
  );
}

/** What colleagues shared under the retired uid found no bank here, and waits with another. */
function bringHome({ uid, primaryId }: VaultContext, canonical: string): void {
  const kept = canonicalUid(uid, canonical);
  const bank = companyBanks(primaryId).find(({ connection_uid }) => connection_uid === kept);
  if (bank) defer(`[vault] mc=${bank.id}: what names its retired uid`, () => signals().bankPlaced(bank.id));
}

/** Answers the parts with an alias that nothing bears out yet, which are to be read again. */
export async function learnAliases(
  ctx: VaultContext,
  manifest: ManifestContents,
  read: PartReader,
): Promise<Set<string>> {
  const merged = mergedParts(ctx.uid);
  const unproven = new Set<string>();
  for (const part of manifest.parts) {
    if (!isAliasPart(part.name) || !ctx.areas.has(part.area) || merged.get(part.name) === part.sha256) continue;
    for (const { v = {} } of (await read(part)).rows) {
      const { alias_uid: alias, canonical_uid: canonical, reason, created_at } = v;
      if (typeof alias !== 'string' || typeof canonical !== 'string') continue;
      if (isRetired(ctx.uid, alias)) continue;
      if (await isOneBank(ctx, manifest, { alias, canonical }, read)) {
        const why = textOrNull(reason) ?? 'same bank (another Mac)';
        if (recordAlias(ctx.uid, alias, canonical, why, textOrNull(created_at))) bringHome(ctx, canonical);
      } else {
        unproven.add(part.name);
        log.info(`[vault] ${ctx.uid}: nothing shows that ${alias} is ${canonical} — kept apart`);
      }
    }
  }
  return unproven;
}
