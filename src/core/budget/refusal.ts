/** How the budget says no: as an answer that a page can show, never as a rejected call. */
import { type Refusal, refusal } from '#core/base/refusal';
import { errorText } from '#shared/errors';
import { record } from '#shared/values';

export class BudgetWriteError extends Error {
  override name = 'BudgetWriteError';
  readonly code: number | null;

  constructor(message: string, code: number | null = null) {
    super(message);
    this.code = code;
  }
}

export function refuse(thrown: unknown): Refusal {
  const { code } = record(thrown);
  return refusal(errorText(thrown), typeof code === 'number' ? code : null);
}
