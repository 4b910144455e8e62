import { bridge } from '#pages/kit/bridge';
import { makeDay } from '#shared/days';
import { keptRead } from '../frame/kept-reads';

/** The day from which a coming year's draft may be made: the service's, else three months before the year starts. */
export const nextYearGate = keptRead(async ({ mcId, fy, st }) => {
  if (fy <= st.currentFy) return null;
  const answer = await bridge.b0250Facts(mcId, fy - 1).catch(() => null);
  const served = answer?.ok ? answer.facts.next_year : null;
  return served?.fiscal_year === fy ? served : { fiscal_year: fy, opens_on: makeDay(fy - 1, 10, 1) };
});
