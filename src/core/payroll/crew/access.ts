import { accessOf, mayRead, personModeFor } from '#core/identity/access';
import { sql } from '#core/store/db';
import { type CrewAccess, crewAccessFrom } from '#shared/crew';

export const NO_CREW_ACCESS = 'Your role here does not include the crew list.';

export function crewAccess(mcId: number): CrewAccess {
  // Whoever has no part in a company that a colleague works on here sees nothing of its crew.
  if (!mayRead(mcId, 'member')) return crewAccessFrom({ via: 'member', signedIn: false });
  const access = accessOf(mcId);
  return crewAccessFrom({ ...access, frozen: access?.state === 'frozen', signedIn: personModeFor(mcId) });
}

/** Otherwise the crew is shown as the service holds it. */
export function usesLocalPayroll(mcId: number, { pay, run }: CrewAccess): boolean {
  return pay || run || sql('SELECT 1 FROM payroll_employees WHERE managed_client_id = ?').get(mcId) !== undefined;
}
