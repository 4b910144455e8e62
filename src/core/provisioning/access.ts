/** Who may look at a company's provisioning. */
import { assertCan, canAct, mayStillRead } from '#core/identity/access';

const PROV_READ = [
  'prov.request',
  'prov.receive',
  'prov.manage',
  'budget.read',
  'txn.read',
  'purchases.approve',
] as const;

export function mayReadProv(mcId: number): boolean {
  return PROV_READ.some((ability) => canAct(mcId, ability));
}

/** `mayReadProv` for what this Mac also shows offline and after the sign-in has expired. */
export function mayStillReadProv(mcId: number): boolean {
  return PROV_READ.some((ability) => mayStillRead(mcId, ability));
}

export function assertProvReader(mcId: number): void {
  if (!mayReadProv(mcId)) assertCan(mcId, 'prov.request');
}
