/** Exporting a personal account, deleting it and restoring it. */
import { accessFor } from '#pages/companies/access';
import { button } from '#pages/kit/button';
import { el, flag } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { muted } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import { uiLog } from '#pages/kit/ui-log';
import type { PersonalSummary } from '#shared/personal-account';
import { subheading } from '../parts';
import { callAccount, deleteWithProof, PROOF_NEEDED, saveExport } from './calls';
import { DELETION_WORDS, deletionView } from './words';

const TITLE = 'Delete this personal account';
/**
 * Shared by the button and by the question after a deletion, so that both offer the step under the
 * same name.
 */
const SAVE_EXPORT = 'Save the export…';

export function personalDangerZone(
  mcId: number,
  summary: PersonalSummary | null,
  { readOnly, onChanged }: { readOnly: boolean; onChanged: () => void },
): HTMLElement {
  // The view decides what is offered; this function only draws it. Someone whose access came
  // through 'godmode' is passed on as passing through.
  const view = deletionView(summary, { readOnly, passingThrough: accessFor(mcId)?.via === 'godmode' });
  const isDeleting = view.state === 'deleting';
  // Where deletion is open the hint explains it; otherwise it gives the view's line, or failing
  // that the reason.
  const hint = view.canDelete ? DELETION_WORDS : (view.line ?? view.why);
  // While the account is being deleted the button goes straight to saving. Otherwise makeExport
  // makes a new export first.
  const exporting = isDeleting
    ? button(SAVE_EXPORT, { onClick: () => saveExport(mcId) })
    : button('Make an export…', { onClick: () => makeExport(mcId) });
  // Buttons that do not apply stay in the array as falsy entries, so the row below is drawn only
  // if at least one is real.
  const buttons = [
    view.canRestore && button('Restore it', { kind: 'primary', onClick: () => restore(mcId, onChanged) }),
    summary && !readOnly && exporting,
    view.canDelete && button('Delete…', { kind: 'caution', onClick: () => remove(mcId, summary?.name, onChanged) }),
  ];
  return el(
    'div',
    { class: 'cc-block', role: 'group', 'aria-label': TITLE, 'data-deleting': flag(isDeleting) },
    subheading(isDeleting ? 'Being deleted' : TITLE),
    hint && muted(hint),
    buttons.some(Boolean) && row({}, buttons),
  );
}

async function makeExport(mcId: number): Promise<void> {
  const answer = await callAccount('exportNow', mcId);
  // Saving comes after a successful exportNow, so that the person gets the export just made and
  // not an earlier one. saveExport reports its own errors.
  if (answer.ok) await saveExport(mcId);
  else toastError(answer.error);
}

async function restore(mcId: number, onChanged: () => void): Promise<void> {
  const answer = await callAccount('restore', mcId);
  // A refusal leaves the card as it is; onChanged runs only after a restore that worked.
  if (!answer.ok) return toastError(answer.error);
  toast('Restored — your personal account is back as it was');
  onChanged();
}

async function remove(mcId: number, name: string | undefined, onChanged: () => void): Promise<void> {
  const title = `Delete ${name || 'your personal account'}?`;
  if (!(await confirmSheet({ title, message: DELETION_WORDS, confirmLabel: 'Delete', danger: true }))) return;
  const answer = await deleteWithProof(mcId);
  if (!answer.ok) {
    // A refusal for want of proof is shown but not logged; other failures are both shown and
    // logged.
    if (answer.code !== PROOF_NEEDED) uiLog('personal', `delete — ${answer.error}`, mcId);
    return toastError(answer.error);
  }
  toast(deletionView(answer.data).line ?? 'Deleted — it can be restored for 30 days');
  // Runs before the next question, so the caller hears of the deletion even while that sheet is
  // open or if it is declined.
  onChanged();
  const wantsExport = await confirmSheet({
    title: 'Save the export now?',
    message:
      'Tolvik made an export of everything in it before the deletion. It can be saved until the account is gone for good.',
    confirmLabel: SAVE_EXPORT,
  });
  if (wantsExport) await saveExport(mcId);
}
