/** Writes one statement or official document, where the person says or where the caller does. */
import type { IssueDetails } from '#core/archive/statements';
import { host } from '#core/base/host';
import { mayStillRead } from '#core/identity/access';
import { buildStatementArtifacts } from '../artifact';
import { readRequest } from '../read-request';
import type { StatementRequest } from '../records';
import { asBooked, gatherExportData } from './gather';
import { CANCELLED, type Outcome, outcomeOf } from './outcome';
import {
  archiveDocument,
  askWhereToSave,
  assertSeesTransactions,
  buildDocument,
  certificateNotice,
  isSigned,
  reportExport,
  verifyUrlOf,
  writeArtifact,
} from './steps';

export const EXPORT_FAILED = 'Export failed';

export interface SavedDocument {
  savedTo: string;
  ref: string;
  hash: string;
  signed: boolean;
  /** Why the document went out without the service's certificate. */
  notCertified?: string;
}

export type ExportResult = Outcome<Pick<SavedDocument, 'savedTo' | 'notCertified'> & { rowsExported: number }>;

export function exportHistory(sent: StatementRequest): Promise<ExportResult> {
  return outcomeOf(EXPORT_FAILED, async (): Promise<ExportResult> => {
    const request = readRequest(sent);
    // A signed certificate or confirmation speaks of the company's accounts and payments too.
    if (!mayStillRead(request.managedClientId, 'bank.read')) assertSeesTransactions(request.managedClientId);
    const built = await buildDocument(request);
    const savedTo = await askWhereToSave(built.request, host().app.path('downloads'));
    if (!savedTo) return CANCELLED;
    await writeArtifact(savedTo, built.artifact);

    const { docType, transactions } = built.request;
    const rows = transactions.length;
    await archiveDocument(built, { docType, savedTo, files: [savedTo], verifyUrl: verifyUrlOf(built) });
    reportExport(built, { rows });
    return { ok: true, savedTo, rowsExported: rows, ...certificateNotice(built) };
  });
}

/** Prints a PDF without asking. The folder must exist. The list of issued documents shows what `details` tell of it. */
export function exportToPath(
  request: StatementRequest,
  filePath: string,
  details?: IssueDetails,
): Promise<Outcome<SavedDocument>> {
  return outcomeOf<SavedDocument>(EXPORT_FAILED, async () => {
    const built = await buildDocument(request);
    const { kind, ref, hash } = built.artifact;
    if (kind !== 'pdf-html') throw new Error('exportToPath expects a PDF document type');
    await writeArtifact(filePath, built.artifact);

    await archiveDocument(built, details);
    reportExport(built);
    return { ok: true, savedTo: filePath, ref, hash, signed: isSigned(built), ...certificateNotice(built) };
  });
}

/** The page that the request's PDF is printed from. Nothing is written or recorded. */
export async function renderStatementHtml(asked: StatementRequest): Promise<string> {
  const request = asBooked({ ...asked, format: 'pdf' });
  const artifact = await buildStatementArtifacts(request, await gatherExportData(request));
  if (artifact.kind !== 'pdf-html') throw new Error('expected pdf-html artifact');
  return artifact.html;
}
