/** Reading and saving a company's kind. */
import { ipcErrorText } from '#pages/kit/format';
import type { AccountProfile, CompanyKind } from '#shared/company-kind';
import { kindSheetState } from './words';

/** The bridge as the kind screens use it. An operation that the core does not serve switches its feature off. */
export interface KindBridge {
  capabilities: unknown;
  accountProfileGet?(id: number): Promise<AccountProfile | null>;
  accountProfileSet?(id: number, change: { entityType: CompanyKind }): Promise<AccountProfile>;
  accountProfileSuggest?(id: number): Promise<{ profile: AccountProfile | null; error?: string | null }>;
  personalCall?(action: 'access', id: number): Promise<unknown>;
}

export function canSetKind(core: KindBridge): boolean {
  return core.accountProfileSet !== undefined;
}

/** A profile that cannot be read counts as none. */
export async function readProfile(core: KindBridge, id: number): Promise<AccountProfile | null> {
  return (await core.accountProfileGet?.(id).catch(() => null)) ?? null;
}

export async function saveKind(
  core: KindBridge,
  id: number,
  profile: AccountProfile | null,
  chosen: CompanyKind | null,
): Promise<{ ok: true; profile: AccountProfile } | { ok: false; error: string }> {
  const { saveDisabled, blocked } = kindSheetState(profile, chosen, true);
  if (saveDisabled || !chosen || !core.accountProfileSet) return { ok: false, error: blocked ?? 'Nothing to save.' };
  try {
    return { ok: true, profile: await core.accountProfileSet(id, { entityType: chosen }) };
  } catch (error) {
    return { ok: false, error: ipcErrorText(error, 'Could not set the kind — try again.') };
  }
}
