/*
 * Awaits up to three steps in a fixed order, look-up, papers, then push, each in an attempt of its
 * own; a caller that passes enrich as false skips only the look-up.
 */
import { attempt } from '#core/base/background';
import { hostPendingCompanyDocuments } from '../papers/documents';
import { lookUpWhenDue } from './look-up';
import { pushCompanyProfile } from './push';

/** The company's share of a sync pass. It never fails. */
export async function refreshCompanyProfile(mcId: number, { enrich = true } = {}): Promise<void> {
  if (enrich) await attempt('[company-profile] look-up', () => lookUpWhenDue(mcId));
  await attempt('[company-profile] hosting papers', () => hostPendingCompanyDocuments(mcId));
  await attempt('[company-profile] push', () => pushCompanyProfile(mcId));
}
