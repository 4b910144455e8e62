/** An import as its window shows it: how far the person has come, and what came of it. */
import { mayStillRead } from '#core/identity/access';
import { uidOf } from '#core/network/company-calls';
import { toPayOn } from '#core/payments/bills/client/remembered';
import { companyNameOf } from '#core/store/companies';
import { addDays, utcDay } from '#shared/days';
import type { ImportLine } from '#shared/import/lines';
import { platformLabel } from '#shared/import/platforms';
import type { CommitResult, ImportAction, ImportCounts, ImportSummary, LineDecision } from '#shared/import/sessions';
import { clamp, isRecord, parseJson } from '#shared/values';
import { linkedBefore, takeBackable, writtenLines } from '../commit/takeable';
import { countPayments, firstPaymentDay } from './company-records';
import { memoOf } from './memo';
import { linesOf, sessionRow } from './session';
import { decisionOf, filesOf, type LineRow, lineRows, wantedLinks } from './tables';

/** An invoice that fell due longer ago, or is from before then and doesn't say when it was due, was paid in some other way. */
const UNPAID_WITHIN_DAYS = 60;

const COUNTERS = {
  match: 'match',
  'no-payment': 'noPayment',
  cash: 'cash',
  skip: 'skip',
  'not-ours': 'notOurs',
  duplicate: 'duplicate',
  enrich: 'enrich',
  bill: 'bill',
} as const satisfies Record<ImportAction, keyof ImportCounts>;

/**
 * Whether the line is an invoice that still has to be paid, of which the export doesn't say that it was. With its file it can go
 * to To Pay.
 */
export function isUnpaidInvoice(
  { side, docType, date, dueDate, paidWith }: ImportLine,
  decision: LineDecision | null,
  today: string,
): boolean {
  const isInvoice = side === 'purchase' && (docType === 'invoice' || docType === 'proforma');
  const day = dueDate ?? date;
  const isRecent = !day || day >= addDays(today, -UNPAID_WITHIN_DAYS);
  return decision?.action === 'no-payment' && isInvoice && isRecent && !paidWith;
}

/** What an interrupted commit has written stays where it is. */
function isLeftUnpaid(line: ImportLine, row: LineRow | undefined, decision = decisionOf(row)): boolean {
  return !row?.bill_uid && !row?.invoice_id && isUnpaidInvoice(line, decision, utcDay());
}

function countsOf(lines: readonly ImportLine[], rows: ReadonlyMap<number, LineRow>): ImportCounts {
  const counts: ImportCounts = {
    match: 0,
    noPayment: 0,
    skip: 0,
    notOurs: 0,
    duplicate: 0,
    bill: 0,
    cash: 0,
    enrich: 0,
    undecided: 0,
    withFile: 0,
    auto: 0,
    unpaid: 0,
    unpaidWithoutFile: 0,
  };
  for (const line of lines) {
    const row = rows.get(line.index);
    const decision = decisionOf(row);
    const fileCount = filesOf(row).length;
    if (fileCount > 0) counts.withFile++;
    // Sync fetches what the export links to, and by then the person must have been asked.
    const hasFileAtSync = fileCount + wantedLinks(line, row).length > 0;
    if (isLeftUnpaid(line, row, decision)) counts[hasFileAtSync ? 'unpaid' : 'unpaidWithoutFile']++;
    if (decision?.auto) counts.auto++;
    counts[decision ? COUNTERS[decision.action] : 'undecided']++;
  }
  return counts;
}

/** The day with which the known payments begin, if an unpaid invoice is older. */
function paymentsSince(mcId: number, lines: readonly ImportLine[], rows: ReadonlyMap<number, LineRow>): string | null {
  const since = firstPaymentDay(mcId);
  if (!since) return null;
  const isOlder = (line: ImportLine) =>
    line.date !== null && line.date < since && isLeftUnpaid(line, rows.get(line.index));
  return lines.some(isOlder) ? since : null;
}

function companyLabel(mcId: number): string {
  return companyNameOf(mcId) || `Company ${mcId}`;
}

export function resultOf(json: string | null): CommitResult | null {
  const result = parseJson(json);
  return isRecord(result) ? (result as unknown as CommitResult) : null;
}

export function summaryOf(sessionId: string): ImportSummary {
  const session = sessionRow(sessionId);
  const lines = linesOf(session);
  const rows = lineRows(session.id);
  const { managed_client_id: mcId, unpaid_to_pay: unpaid } = session;
  return {
    id: session.id,
    mcId,
    companyLabel: companyLabel(mcId),
    platform: session.platform,
    platformLabel: platformLabel(session.platform),
    fileName: session.file_name || 'export',
    lines: lines.length,
    cursor: clamp(session.cursor, 0, Math.max(0, lines.length - 1)),
    status: session.status,
    counts: countsOf(lines, rows),
    isBankRead: countPayments(mcId) > 0,
    paymentsSince: paymentsSince(mcId, lines, rows),
    seesPayments: mayStillRead(mcId, 'txn.read'),
    hasToPay: uidOf(mcId) !== null && toPayOn(mcId) !== false,
    isWriting: memoOf(session.id).committing,
    written: writtenLines(session.id).size,
    stillLinked: linkedBefore(session.id),
    autoAccept: session.auto_accept === 1,
    unpaidToPay: unpaid === null ? null : unpaid === 1,
    createdAt: session.created_at,
    updatedAt: session.updated_at,
    result: resultOf(session.result_json),
    notSentYet: session.status === 'committed' ? takeBackable(session.id).length : null,
  };
}
