import type { CashFailure } from '#core/cash/book/client/request';
import { toast } from '#pages/kit/toast';
import { NO_ANSWER } from '#shared/cash/book-refusals';

/** A call's answer, with a call that failed as one more refusal, and every refusal with a sentence. */
export async function answerOf<Done extends { ok: true }>(
  call: Promise<Done | CashFailure>,
  unanswered = NO_ANSWER,
): Promise<Done | CashFailure> {
  const answer = await call.catch((): CashFailure => ({ ok: false, code: null, error: unanswered }));
  return answer.ok ? answer : { ...answer, error: answer.error || 'Not done' };
}

export function warned({ warning }: { warning: string | null }): void {
  if (warning) toast(warning, { tone: 'error' });
}
