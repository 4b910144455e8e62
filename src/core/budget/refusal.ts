/** How the budget says no: as an answer that a page can show, never as a rejected call. */
import { errorText } from '#shared/errors';
import { record } from '#shared/values';

export interface BudgetRefusal {
  ok: false;
  error: string;
  code: number | null;
}

export class BudgetWriteError extends Error {
  override name = 'BudgetWriteError';
  readonly code: number | null;

  constructor(message: string, code: number | null = null) {
    super(message);
    this.code = code;
  }
}

export function refusal(error: string, code: number | null = null): BudgetRefusal {
  return { ok: false, error, code };
}

export function refuse(thrown: unknown): BudgetRefusal {
  const { code } = record(thrown);
  return refusal(errorText(thrown), typeof code === 'number' ? code : null);
}
