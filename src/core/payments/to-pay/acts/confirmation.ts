/** Confirming an act on a bill with the person's payment key, where the company asks for that or this Mac has one. */
import { pilotOn } from '#core/budget/network/pilot';
import {
  type Confirmation,
  type ConfirmationWay,
  confirm,
  KEY_STEP_CODE,
  type KeyStepWhy,
  onRefusal,
  status,
} from '#core/identity/payment-key';
import type { Act } from '#core/identity/payment-key/act';
import { isOneOf } from '#shared/values';
import type { Failure, Result } from '../../bills/client/transport';

/** Both are null when no confirmation was asked for. */
interface Confirmed {
  confirm: Confirmation | null;
  via: ConfirmationWay | null;
}

export type ToPayRefusal = Failure & { canceled?: true; why?: KeyStepWhy };

/** A fresh confirmation cures these. The others need the person to set something right first. */
const CURABLE: readonly KeyStepWhy[] = ['missing', 'stale', 'clock', 'no_key'];

function hasKey(): boolean {
  try {
    return status().key !== null;
  } catch {
    return false;
  }
}

function refusedStep(error: string, more: Pick<ToPayRefusal, 'canceled' | 'why'>): ToPayRefusal {
  return { ok: false, error, code: KEY_STEP_CODE, ...more };
}

async function stepFor(
  primary: number,
  act: Act,
  what: string,
  { isForced }: { isForced: boolean },
): Promise<({ ok: true } & Confirmed) | ToPayRefusal> {
  if (!isForced && !hasKey() && !pilotOn(primary)) return { ok: true, confirm: null, via: null };
  const confirmed = await confirm(act, what);
  if (confirmed.ok) return confirmed;
  const { error, canceled, why } = confirmed;
  return refusedStep(error, { ...(canceled && { canceled }), ...(why && { why }) });
}

/** Makes the call with a confirmation, and once more with another if the service asks for one. */
export async function keyed<Data extends object>(
  primary: number,
  act: Act,
  what: string,
  call: (confirm: Confirmation | null) => Promise<Result<Data>>,
): Promise<({ ok: true; via: ConfirmationWay | null } & Data) | ToPayRefusal> {
  let step = await stepFor(primary, act, what, { isForced: false });
  if (!step.ok) return step;
  let answer = await call(step.confirm);
  let refused = answer.ok ? null : onRefusal(answer.code, answer.details);
  if (refused && isOneOf(refused.why, CURABLE) && !(refused.why === 'no_key' && step.confirm)) {
    step = await stepFor(primary, act, what, { isForced: true });
    if (!step.ok) return step;
    answer = await call(step.confirm);
    refused = answer.ok ? null : onRefusal(answer.code, answer.details);
  }
  if (refused) return refusedStep(refused.words, { why: refused.why });
  return answer.ok ? { ...answer, via: step.via } : answer;
}
