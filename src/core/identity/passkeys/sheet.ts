/** Apple's passkey sheet, which the add-on shows over the app's window. */

import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { nativeLoadProblem, nativePasskeys } from '#core/base/native-addon';
import type { PasskeyAddon, WindowHandle } from '#core/base/passkey-addon';
import { refusal } from '#core/base/refusal';
import { SERVICE_NAME } from '#shared/addresses';
import { errorCode, errorText } from '#shared/errors';
import { type CancelableRefusal, canceled } from '../sign-in-words';
import { RP_ID } from './webauthn';

/**
 * The general reason, used when the add-on gives no more exact one.
 */
export const MAC_SOON = 'Passkeys on this Mac: being set up by Tolvik';

/**
 * Shared by all who call `withSheet`, so a sign-in and a step-up cannot open sheets over each
 * other.
 */
const sheet = perRun(() => ({ nativeBusy: false }));

/**
 * `note` must come without its final full stop, which is added here.
 */
export function passwordForNow(note: string | null = null): string {
  return `${note ?? MAC_SOON}. Use your password for now.`;
}

/** `note` says why the sheet cannot be shown. */
export function nativeReady(): { ready: boolean; note: string | null } {
  // The add-on's own calls can throw. That counts as not ready, so callers get an answer and no
  // error.
  try {
    const addon = nativePasskeys();
    if (addon?.available()) return { ready: true, note: null };
    const diagnosis = addon?.diagnose?.(RP_ID);
    // Only an explicit false blames the system version. Without an add-on or a diagnosis the value
    // is undefined, and the general note is used.
    const isTooOld = diagnosis?.api === false;
    return {
      ready: false,
      note: isTooOld ? `Passkeys need macOS 12 or later — this Mac runs ${diagnosis.macos}` : MAC_SOON,
    };
  } catch {
    return { ready: false, note: MAC_SOON };
  }
}

/**
 * Turns the add-on's error codes into sentences for the person. A cancel has its own form, because
 * it is a choice and not a failure.
 */
function nativeFail(error: unknown): CancelableRefusal {
  switch (errorCode(error)) {
    case 'canceled':
      return canceled();
    case 'not_associated':
      // The details go to the log, while the person is only told to use the password, as nothing
      // they do in the sheet would help.
      log.warn(`[passkeys] the Mac refused: not associated with ${RP_ID} — ${errorText(error, 160)}`);
      log.info(`[passkeys] ${passkeyDiagnosis()}`);
      return refusal(passwordForNow());
    case 'excluded':
      return refusal('This Mac’s passkey is already on your account — nothing to add.');
    case 'not_interactive':
      return refusal('Bring Tolvik to the front, then try the passkey again.');
    case 'unsupported':
      return refusal('Passkeys need macOS 12 or later.');
    case 'invalid_response':
      return refusal('Your Mac’s passkey answer could not be read — try again.');
    case 'bad_input':
      return refusal(`${SERVICE_NAME}’s passkey request could not be used here (${errorText(error, 120)}).`);
    default:
      // The error's full stop is cut because the sentence adds its own. If no text is left, it
      // reads "try again".
      return refusal(`Your Mac could not use the passkey — ${errorText(error).replace(/\.$/, '') || 'try again'}.`);
  }
}

/** One sheet at a time. The add-on's errors become refusals. */
export async function withSheet<Value>(
  ask: (addon: PasskeyAddon, window: WindowHandle) => Promise<Value>,
): Promise<{ ok: true; value: Value } | CancelableRefusal> {
  const addon = nativePasskeys();
  if (!addon || !nativeReady().ready) return refusal(passwordForNow());
  const guard = sheet();
  // Refuses before the `try`, so that the `finally` below cannot clear the flag that belongs to
  // the sheet already open.
  if (guard.nativeBusy) return refusal('A passkey sheet is already open — finish it first.');
  // Nothing is awaited between the check and this line, so two calls made together cannot both get
  // through.
  guard.nativeBusy = true;
  try {
    const { windows } = host();
    // Takes the focused window, else the first one, else null. The `await` has to stay inside the
    // `try`: without it a rejection would miss the `catch`, and the flag would drop while the
    // sheet was still open.
    return { ok: true, value: await ask(addon, (windows.focused() ?? windows.all()[0])?.id ?? null) };
  } catch (error) {
    return nativeFail(error);
  } finally {
    guard.nativeBusy = false;
  }
}

export function closeSheets(): void {
  try {
    // Leaves `nativeBusy` alone: the flag drops when the pending call in `withSheet` settles.
    nativePasskeys()?.cancelAll?.();
  } catch {
    // A sheet that stays open can still be closed by hand.
  }
}

/** One line about the add-on, for diagnostics. */
function passkeyDiagnosis(): string {
  const addon = nativePasskeys();
  if (!addon) return `no addon (${nativeLoadProblem() ?? 'unknown'})`;
  if (!addon.diagnose) return 'diagnose failed: the addon does not offer it';
  try {
    const { macos, api, entitled, domains, appId } = addon.diagnose(RP_ID);
    // Empty parts are left out, so a missing app id or an empty list of domains leaves no stray
    // separator.
    return [`macOS ${macos}`, `api ${api}`, `entitled ${entitled}`, domains.join(', '), appId]
      .filter(Boolean)
      .join(' · ');
  } catch (error) {
    return `diagnose failed: ${errorText(error)}`;
  }
}
