/** Reading and saving a company's kind. */
import type { Bridge } from '#bridge/page-bridge';
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import type { AccountProfile, CompanyKind } from '#shared/company-kind';
import { kindSheetState } from './words';

/** A profile that cannot be read counts as none. */
export function readProfile(id: number): Promise<AccountProfile | null> {
  // A failed read looks the same as no profile here, and mayChangeKind(null) answers true, so the
  // controls stay open.
  return bridge.accountProfileGet(id).catch(() => null);
}

/**
 * Turns a rejected save into an error text, and takes core as an argument so that the test can
 * pass a stub.
 */
export async function saveKind(
  core: Pick<Bridge, 'accountProfileSet'>,
  id: number,
  profile: AccountProfile | null,
  chosen: CompanyKind | null,
): Promise<{ ok: true; profile: AccountProfile } | { ok: false; error: string }> {
  const { saveDisabled, blocked } = kindSheetState(profile, chosen);
  // A blocked profile gives its own reason; with an unchanged or empty choice blocked is null, so
  // 'Nothing to save.' stands in.
  if (saveDisabled || !chosen) return { ok: false, error: blocked ?? 'Nothing to save.' };
  try {
    return { ok: true, profile: await core.accountProfileSet(id, { entityType: chosen }) };
  } catch (error) {
    return { ok: false, error: ipcErrorText(error, 'Could not set the kind — try again.') };
  }
}
