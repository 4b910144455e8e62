/** The documents that a period is closed with, saved in one step. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { savedFor } from '#core/archive/statements';
import { ensureDir, inChosenFolder, saveChosenFile } from '#core/base/files';
import { host } from '#core/base/host';
import { complianceExceptions } from '#core/documents/compliance/reports';
import { getOrThrow } from '#core/store/managed-clients';
import { BYTE_ORDER_MARK, csvEscape } from '#shared/csv';
import { collapseSpaces } from '#shared/text';
import { text } from '#shared/values';
import { CANCELLED, type Outcome, outcomeOf } from './export/outcome';
import { buildDocument, writeArtifact } from './export/steps';
import { archiveIssued, companyFolder } from './issue';
import { readRequest } from './read-request';
import type { DocType, StatementRequest } from './records';

/**
 * The bank statement must stay first: packFolder looks for the file named after DOCUMENTS[0] to
 * learn whose folder it has found. The array's order is also the order in which the documents are
 * built, saved and returned.
 */
const DOCUMENTS = [
  { name: 'Bank statement', docType: 'bank' },
  { name: 'VAT report', docType: 'vat' },
  { name: 'Account certificate', docType: 'account_certificate' },
] as const satisfies { name: string; docType: DocType }[];

const EXCEPTIONS_FILE = 'Reconciliation exceptions.csv';
/**
 * The heads stand in the order of the cells in exceptionsCsv. Nothing links the two, so a column
 * that is added or moved here has to change there too.
 */
const EXCEPTION_HEADS = ['Date', 'Counterparty', 'Amount', 'Currency', 'Status', 'Reason'];

export interface ClosePack {
  /** The pack's folder. */
  savedTo: string;
  files: string[];
}

/**
 * Drops what is not a letter, mark, digit, space or one of _ . - so that a label cannot add a
 * folder level: "Q1/2026" gives "Close pack Q12026". Different labels can therefore end up with
 * one name.
 */
function folderName(rangeLabel: string): string {
  return collapseSpaces(`Close pack ${text(rangeLabel).replace(/[^\p{L}\p{M}\p{N}_ .-]/gu, '')}`);
}

/** A pack that is made again replaces its files, but never another bank's, whose folder would have the same name. */
function packFolder(parent: string, { managedClientId, rangeLabel }: StatementRequest): string {
  const folder = join(parent, folderName(rangeLabel));
  // Banks may share the other documents' records: those of one company can have the same VAT report.
  const statement = join(folder, `${DOCUMENTS[0].name}.pdf`);
  // A statement that savedFor knows nothing of counts as this bank's own, so its folder is used
  // again. The bank's label joins the name when the record names another bank.
  const isOthers = existsSync(statement) && (savedFor(statement) ?? managedClientId) !== managedClientId;
  return isOthers ? join(parent, folderName(`${rangeLabel} ${getOrThrow(managedClientId).label}`)) : folder;
}

/**
 * Lines are joined with CRLF, with none after the last. A period without exceptions still gives a
 * file, with the heads alone.
 */
function exceptionsCsv({ managedClientId, from, to }: StatementRequest): string {
  const rows = complianceExceptions(managedClientId, from, to).map(
    ({ date, counterparty, amount, currency, status, reason }) => [
      date,
      counterparty,
      amount,
      currency,
      status,
      reason,
    ],
  );
  return BYTE_ORDER_MARK + [EXCEPTION_HEADS, ...rows].map((cells) => cells.map(csvEscape).join(',')).join('\r\n');
}

export function periodCloseBundle(sent: StatementRequest): Promise<Outcome<ClosePack>> {
  return outcomeOf<ClosePack>('Period-close pack failed', async () => {
    const request = readRequest(sent);
    const chosen = await host().dialogs.chooseFolder({
      parent: host().windows.pages()[0],
      title: 'Choose where to save the close pack',
      defaultPath: companyFolder(request.clientLabel),
    });
    if (!chosen) return CANCELLED;

    // The folder is made after the choice, so a cancelled dialog leaves nothing on disk.
    const folder = inChosenFolder(() => ensureDir(packFolder(chosen, request)));
    const files: string[] = [];
    // The documents are made one after another. If one is refused, the error ends the run: those
    // before it are already saved and archived, and the later ones and the exceptions are not
    // written.
    for (const { name, docType } of DOCUMENTS) {
      const path = join(folder, `${name}.pdf`);
      const built = await buildDocument({ ...request, docType, format: 'pdf' });
      await writeArtifact(path, built.artifact);
      // The record names the path, so it is made once the file has been written there.
      await archiveIssued(built, `Close pack ${request.rangeLabel} · ${name}`, [path]);
      files.push(path);
    }
    const exceptions = join(folder, EXCEPTIONS_FILE);
    await saveChosenFile(exceptions, exceptionsCsv(request));
    return { ok: true, savedTo: folder, files: [...files, exceptions] };
  });
}
