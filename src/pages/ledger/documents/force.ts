import type { ForceInput } from '#core/ai-jobs/background-reader/force';
import { bridge } from '#pages/kit/bridge';
import { ipcErrorText } from '#pages/kit/format';
import { toastError } from '#pages/kit/toast';

/** Has the AI do a task once more, and answers whether it did. The person is told why it did not. */
export async function askAgain(input: ForceInput, fallback: string): Promise<boolean> {
  const answer = await bridge.aiForce(input).catch((error) => ({ ok: false, message: ipcErrorText(error, '') }));
  if (!answer.ok) toastError(answer.message || fallback);
  return answer.ok;
}
