import type { ComplianceSummary } from '#core/documents/compliance/reports';
import type { ComplianceStatus } from '#shared/bank-records';
import { sumBy } from '#shared/collections';
import { joinPresent } from '#shared/text';

/** Empty when no transaction needs a document. A bank whose summary could not be read is left out. */
export function documentationWords(summaries: readonly (Pick<ComplianceSummary, 'byStatus'> | null)[]): string {
  const count = (...statuses: ComplianceStatus[]) =>
    sumBy(summaries, (summary) => sumBy(statuses, (status) => summary?.byStatus[status]?.count ?? 0));
  const documented = count('complete');
  const pending = count('missing', 'partial', 'unverified');
  const exempt = count('exempt_own_funds', 'exempt_fee');
  if (documented + pending === 0) return '';
  return joinPresent([
    `${documented} of ${documented + pending} documented`,
    pending > 0 && `${pending} pending`,
    exempt > 0 && `${exempt} exempt`,
  ]);
}
