/** From a count on a home to just what it has counted. */
import type { CrewReceipt, TodayCompanyFacts } from '#core/homes/records';
import { quarterOf } from '#pages/kit/periods';
import { type LedgerFilter, ledgerParams } from '#pages/navigation/ledger-link';
import { navigate } from '#pages/navigation/routes';
import { localDay } from '#shared/days';

function openPayments(mcId: number, filter: LedgerFilter): void {
  navigate({ mcId, module: 'documents', params: { tab: 'reconcile', ...ledgerParams(filter) } });
}

/** This quarter's payments whose documents are to be checked. */
export function openToCheck(mcId: number, now: number): void {
  const { from, to } = quarterOf(localDay(now));
  openPayments(mcId, { dateFrom: from, dateTo: to, compliance: 'undocumented' });
}

/** The payments of any time that have no receipt. */
export function openMissing(mcId: number): void {
  openPayments(mcId, { direction: 'out', compliance: 'without_document' });
}

/** The crew's receipts that have no payment yet, of the first company that has some. */
export function openReceiptsToMatch(companies: readonly Pick<TodayCompanyFacts, 'mcId' | 'crew'>[]): void {
  const waiting = companies.map(({ mcId, crew }) => ({ mcId, crew: crew.filter(({ matched }) => !matched) }));
  const next = waiting.find(({ crew }) => crew.length > 0);
  if (next) openReceipts(next.mcId, next.crew);
}

export function openReceipts(mcId: number, receipts: readonly Pick<CrewReceipt, 'invoiceId'>[]): void {
  const docs = receipts.flatMap(({ invoiceId }) => invoiceId ?? []).join(',');
  navigate({ mcId, module: 'documents', params: { tab: 'library', docs } });
}
