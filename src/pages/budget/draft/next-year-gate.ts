import { bridge } from '#pages/kit/bridge';
import { addMonths, makeDay } from '#shared/days';
import { keptRead } from '../frame/kept-reads';

/** The day from which a coming year's draft may be made: the service's, else three months before the year starts. */
export const nextYearGate = keptRead(async ({ mcId, fy, st }) => {
  if (fy <= st.currentFy) return null;
  const answer = await bridge.b0250Facts(mcId, fy - 1).catch(() => null);
  const served = answer?.ok ? answer.facts.next_year : null;
  if (served?.fiscal_year === fy) return served;
  const before = await bridge.budget2Plan(mcId, fy - 1).catch(() => null);
  const start = makeDay(fy, before?.plan.body.start_month ?? 1, 1);
  return { fiscal_year: fy, opens_on: addMonths(start, -3) };
});
