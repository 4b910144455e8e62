/** Which parts of a version this device has to read. */

import { syncLogEnabled } from '#core/network/registry';
import type { ManifestContents, ManifestPart } from '#core/network/vault/manifest';
import { mergedParts, stateOf, type VaultContext } from '#core/network/vault/state';
import type { Latest } from '#core/network/vault/transport';
import { canonicalUid } from '#core/store/companies/aliases';
import { isAliasPart } from '../aliases';
import { isOurs, localBanks } from '../banks';
import { parsePartName } from '../parts';
import { type MergedScope, mergedScope } from '../scope';
import { specOf, vaultCarries, vaultColumnsOf } from '../tables';
import { hasUnfiled, LINKS } from '../unfiled';

export interface PlannedPart {
  part: ManifestPart;
  /** The local bank, when the part was written under a uid that has since been retired in its favour. */
  rebankTo: string | null;
  isHistory: boolean;
}

export interface MergePlan {
  /** The first merge brings everything. With the log on, later ones bring only what it does not carry. */
  logOwns: boolean;
  /** Those of retired uids first, so that the bank's own rows have the last word. */
  toRead: PlannedPart[];
  /** What is dealt with once the plan is carried out. The other parts wait until they are this device's. */
  settled: ManifestPart[];
}

/**
 * With only the areas that the service's answer covers. It names no part of those that the person could not read yet, so they are
 * neither merged nor to be written.
 */
export function coveredBy({ access }: Pick<Latest, 'access'>, ctx: VaultContext): VaultContext {
  return access ? { ...ctx, areas: new Set([...ctx.areas].filter((area) => access.read.includes(area))) } : ctx;
}

export function scopeOf(ctx: VaultContext): MergedScope {
  return { areas: [...ctx.areas], banks: ['', ...localBanks(ctx)] };
}

export function planMerge(ctx: VaultContext, { parts }: ManifestContents): MergePlan {
  const logOwns = syncLogEnabled() && stateOf(ctx.uid).merged_version_id !== null;
  const merged = mergedParts(ctx.uid);
  const before = mergedScope(ctx.uid) ?? scopeOf(ctx);
  const banks = localBanks(ctx);
  const withLinks = logOwns && hasUnfiled(ctx);

  function keptBankOf(part: ManifestPart, table: string, bank: string | null): string | null {
    if (bank === null || banks.has(bank) || specOf(table)?.level !== 'bank') return null;
    const kept = canonicalUid(ctx.uid, bank);
    return banks.has(kept) && isOurs(ctx, new Set([bank]), part) ? kept : null;
  }

  const toRead: PlannedPart[] = [];
  const settled = parts.filter(({ name, area }) => isAliasPart(name) && ctx.areas.has(area));
  for (const part of parts) {
    const { table = '', bank = null } = parsePartName(part.name) ?? {};
    const rebankTo = keptBankOf(part, table, bank);
    if (!rebankTo && !isOurs(ctx, banks, part)) continue;
    const isHistory = !before.areas.includes(part.area) || !before.banks.includes(rebankTo ?? bank ?? '');
    const isVaults = vaultCarries(table) || vaultColumnsOf(table) !== null || (table === LINKS && withLinks);
    const isRead = !logOwns || isHistory || isVaults;
    // Once a document without a file has come, the next pull brings its links.
    if (isRead || table !== LINKS) settled.push(part);
    if (isRead && merged.get(part.name) !== part.sha256) toRead.push({ part, rebankTo, isHistory });
  }
  toRead.sort((left, right) => Number(left.rebankTo === null) - Number(right.rebankTo === null));
  return { logOwns, toRead, settled };
}

/** Whether the version holds anything for this device that it has not merged. */
export function needsMerge(ctx: VaultContext, versionId: string, manifest: ManifestContents | null): boolean {
  if (versionId !== stateOf(ctx.uid).merged_version_id) return true;
  return manifest !== null && planMerge(ctx, manifest).toRead.length > 0;
}
