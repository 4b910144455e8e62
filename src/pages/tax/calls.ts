/** Calls to the core that more than one tax screen makes. */
import type { FrozenRunSummary } from '#core/vat/frozen-runs';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { toast, toastError } from '#pages/kit/toast';
import { plural } from '#shared/text';

/** Says why a save failed; a dialog that the person closed needs no word. */
export function tellUnlessCancelled(lead: string, error: string): void {
  if (error !== 'cancelled') toastError(`${lead}: ${error || 'unknown error'}`);
}

export function keptRuns(mcId: number): Promise<FrozenRunSummary[]> {
  return bridge.vatRuns(mcId).catch(() => []);
}

/** Null, after saying why, when the run was not kept. */
export async function freezeRun(mcId: number, inputsHash: string): Promise<FrozenRunSummary | null> {
  const answer = await orRefusal(bridge.vatRunFreeze(mcId, inputsHash));
  if (answer.ok) return answer.run;
  toastError(answer.error, 'The run could not be kept');
  return null;
}

export async function saveFiles(runId: string): Promise<void> {
  const answer = await orRefusal(bridge.vatRunExport(runId));
  if (answer.ok) toast(`Saved ${plural(answer.paths.length, 'file')} for the accountant`);
  else tellUnlessCancelled('Could not save', answer.error);
}
