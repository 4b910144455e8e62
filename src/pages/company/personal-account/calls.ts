/** What the owner of a personal account does with it, where that takes more than one call. */
import type { PersonalAnswer, PersonalCalls } from '#core/payments/personal/operations';
import { passkeyCapsOrNull } from '#pages/account/identity';
import { bridge } from '#pages/kit/bridge';
import { fileNameOf, ipcErrorText } from '#pages/kit/format';
import { toast, toastError } from '#pages/kit/toast';

export const PROOF_NEEDED = 2843;
const NO_EXPORT = 2855;
const WHY_PROOF = 'To delete your personal account, confirm it’s you first. Tolvik asks again after 15 minutes.';

/** Never fails: a call that broke is answered as a refusal. */
export function callAccount<Name extends keyof PersonalCalls>(name: Name, ...args: unknown[]) {
  const answer = bridge
    .personalCall(name, ...args)
    .catch((error) => ({ ok: false, error: ipcErrorText(error, 'No answer'), code: null, status: 0 }));
  // The bridge's type gives the answers of all the operations together; the name says which this is.
  return answer as Promise<PersonalAnswer<Name>>;
}

/** Saves the export where the person chooses. One is made first when there is none. */
export async function saveExport(mcId: number): Promise<void> {
  let saved = await callAccount('exportSave', mcId);
  if (!saved.ok && saved.code === NO_EXPORT) {
    const made = await callAccount('exportNow', mcId);
    saved = made.ok ? await callAccount('exportSave', mcId) : made;
  }
  if (!saved.ok) toastError(saved.error);
  else if (saved.data.path) toast(`Export saved — ${fileNameOf(saved.data.path)}`);
}

export async function deleteWithProof(mcId: number): Promise<PersonalAnswer<'remove'>> {
  const answer = await callAccount('remove', mcId);
  if (answer.ok || answer.code !== PROOF_NEEDED) return answer;
  const { confirmItsYou } = await import('#pages/account/confirm');
  if (await confirmItsYou(await passkeyCapsOrNull(), WHY_PROOF)) return callAccount('remove', mcId);
  return { ok: false, error: 'Not confirmed — nothing was deleted.', code: PROOF_NEEDED, status: 403 };
}
