import { defer } from '#core/base/background';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import { assertCan } from '#core/identity/access';
import type { Ability } from '#shared/abilities';
import { errorText } from '#shared/errors';
import { queueRecordRows } from './records';

/** Why a company's shared data changed. */
type ChangeReason = 'payroll' | 'payments' | 'own funds';

const WRITE_ABILITY: Partial<Record<ChangeReason, Ability>> = {
  payroll: 'payroll.run',
  payments: 'payments.draft',
};

/** Asks for the company to be synced soon. It never fails its caller, and may be called inside a transaction. */
export function markDirtyLazy(mcId: number, reason: string): void {
  defer('[netsync] noting a change', () => signals().dataChanged(mcId, reason));
}

/** Asks for the operator keyring to be published again soon. It never fails its caller. */
export function markKeyringDirtyLazy(reason: string): void {
  defer('[netsync] noting a keyring change', () => signals().keyringChanged(reason));
}

/** The write has happened, so a failure here must not fail the call: the next sync stages the rows again. */
function stageRecordRows(mcId: number): void {
  try {
    queueRecordRows(mcId, 'payroll_');
  } catch (error) {
    log.warn(`[records] mc=${mcId}: not staged — ${errorText(error, 160)}`);
  }
}

/** Has a change of the payroll tables synced. It never fails its caller. */
export function sharePayrollChange(mcId: number): void {
  stageRecordRows(mcId);
  markDirtyLazy(mcId, 'payroll');
}

/** Runs one write that other devices share, for a person who may make it, and then has it synced. */
export async function changed<Result>(
  mcId: number,
  reason: ChangeReason,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  const ability = WRITE_ABILITY[reason];
  if (ability) assertCan(mcId, ability);
  const result = await work();
  if (reason === 'payroll') sharePayrollChange(mcId);
  else markDirtyLazy(mcId, reason);
  return result;
}
