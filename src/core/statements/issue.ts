/** Issuing: a signed document goes into the company's own folder, and the archive keeps who issued it and where it is. */
import { join } from 'node:path';
import { ensureDir } from '#core/base/files';
import { host } from '#core/base/host';
import { assertCan } from '#core/identity/access';
import { primaryOf } from '#core/store/companies';
import { unique } from '#shared/collections';
import { collapseSpaces } from '#shared/text';
import { idOf, list, text, textOrNull } from '#shared/values';
import { buildStatementArtifacts } from './artifact';
import { type CompanyStatementInput, companyStatementRequest } from './company-statement';
import { EXPORT_FAILED, type ExportResult, exportHistory, type SavedDocument } from './export';
import { CANCELLED, type Outcome, outcomeOf } from './export/outcome';
import {
  archiveDocument,
  askWhereToSave,
  type BuiltDocument,
  buildDocument,
  certificateNotice,
  formatFor,
  isSigned,
  reportExport,
  verifyUrlOf,
  writeArtifact,
} from './export/steps';
import { readCompanyPeriod, readRequest } from './read-request';
import type { StatementFormat, StatementRequest } from './records';

const MAKER_FOLDER = 'Tolvik';

export interface IssueInput {
  req?: StatementRequest | null;
  /** In place of `req`, a statement over all of the company's banks. */
  company?: CompanyStatementInput | null;
  /** Further formats to write beside the main file. */
  also?: readonly StatementFormat[];
  /** What the list of issued documents calls it. */
  label?: string | null;
}

export interface IssuedStatement extends SavedDocument {
  /** The main file first. */
  files: string[];
  /** Null unless the main file is a PDF. */
  verifyUrl: string | null;
  rows: number;
}

export function companyFolder(clientLabel: string | null | undefined): string {
  const label = collapseSpaces(text(clientLabel).replace(/[/\\:*?"<>|]+/g, '-'));
  // One or two dots would name another folder.
  const folder = join(host().app.path('documents'), MAKER_FOLDER, /^\.{0,2}$/.test(label) ? MAKER_FOLDER : label);
  try {
    ensureDir(folder);
  } catch {
    // It is only where a dialog starts: the person can choose another.
  }
  return folder;
}

/** Records a document with all that the list of issued documents shows. */
export function archiveIssued(built: BuiltDocument, label: string | null, files: readonly string[]): Promise<void> {
  const { docType, from, to } = built.request;
  return archiveDocument(built, {
    docType: docType ?? 'bank',
    label,
    from,
    to,
    savedTo: files[0],
    files,
    verifyUrl: verifyUrlOf(built),
  });
}

function requestToIssue({ req, company }: IssueInput): StatementRequest {
  const asked = company ?? req;
  if (!asked) throw new Error('There is nothing to issue.');
  assertCan(primaryOf(idOf(asked.managedClientId)), 'docs.add');
  return req && !company ? readRequest(req) : companyStatementRequest(readCompanyPeriod(asked));
}

function furtherFormats(request: StatementRequest, also: unknown): StatementFormat[] {
  return unique(list(also).map((format) => formatFor(request, format))).filter((format) => format !== request.format);
}

/** Never the main file itself, even when the person gave that the ending of this format. */
function siblingPath(mainPath: string, format: StatementFormat): string {
  const base = mainPath.toLowerCase().endsWith(`.${format}`) ? mainPath : mainPath.replace(/\.(pdf|xlsx|csv)$/i, '');
  return `${base}.${format}`;
}

export function issueStatement(input: IssueInput): Promise<Outcome<IssuedStatement>> {
  return outcomeOf<IssuedStatement>('Issuing failed', async () => {
    const built = await buildDocument(requestToIssue(input));
    const { request, data, artifact } = built;
    const formats = furtherFormats(request, input.also);
    const savedTo = await askWhereToSave(request, companyFolder(request.clientLabel));
    if (!savedTo) return CANCELLED;

    await writeArtifact(savedTo, artifact);
    const files = [savedTo];
    for (const format of formats) {
      const path = siblingPath(savedTo, format);
      await writeArtifact(path, await buildStatementArtifacts({ ...request, format }, data));
      files.push(path);
    }

    const rows = request.transactions.length;
    await archiveIssued(built, textOrNull(input.label), files);
    reportExport(built, { rows });
    const seal = { ref: artifact.ref, hash: artifact.hash, verifyUrl: verifyUrlOf(built), signed: isSigned(built) };
    return { ok: true, savedTo, files, rows, ...seal, ...certificateNotice(built) };
  });
}

export function exportCompanyStatement(input: CompanyStatementInput): Promise<ExportResult> {
  return outcomeOf(EXPORT_FAILED, async (): Promise<ExportResult> => {
    const request = companyStatementRequest(readCompanyPeriod(input));
    if (request.transactions.length > 0) return exportHistory(request);
    return { ok: false, error: 'No transactions in this period across the company’s banks.' };
  });
}
