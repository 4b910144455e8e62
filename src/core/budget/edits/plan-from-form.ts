import { savedFields } from '#core/sharing/opened';
import { companyUidOf } from '#core/store/managed-clients';
import type { Keyed, PlanBody } from '#shared/budget/plan/records';

/** The plan with what a form changed of it. `opened` is what the form was opened with; without it all of `typed` is taken. */
export function planFromForm(
  mcId: number,
  { qzid, body }: Keyed<PlanBody>,
  typed: Partial<PlanBody>,
  opened: Partial<PlanBody> | null,
): PlanBody {
  const thing = { companyUid: companyUidOf(mcId), kind: 'rec.budget', object: qzid };
  return { ...body, ...savedFields(thing, { opened: opened && { ...opened }, typed: { ...typed }, now: { ...body } }) };
}
