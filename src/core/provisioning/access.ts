/** Who may look at a company's provisioning. */
import { assertRole, mayStillRead } from '#core/identity/access';

const PROV_READ = [
  'prov.request',
  'prov.receive',
  'prov.manage',
  'budget.read',
  'txn.read',
  'purchases.approve',
] as const;

export function mayReadProv(mcId: number): boolean {
  return PROV_READ.some((ability) => mayStillRead(mcId, ability));
}

/**
 * Holding any one of the listed abilities is enough. The check falls to assertRole, for
 * prov.request, just when none of them holds.
 */
export function assertProvReader(mcId: number): void {
  if (!mayReadProv(mcId)) assertRole(mcId, 'prov.request');
}
