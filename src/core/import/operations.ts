/** What the import's window calls. None of these takes the place of a company's other banks: a session has its own. */
import { emit } from '#bridge/events';
import type { Operations, Sender } from '#bridge/operations';
import { host } from '#core/base/host';
import { hasRole } from '#core/identity/access';
import { companyNameOf, listEntities } from '#core/store/companies';
import type { FileFilter } from '#host/host';
import type { ReadOverride, TypedFacts } from '#shared/import/lines';
import type { ColumnMapping, Platform, ReadOptions } from '#shared/import/platforms';
import type { ImportSummary, LineDecision } from '#shared/import/sessions';
import { idOf, isPresent, text } from '#shared/values';
import { commitSession, sendLeftReceipts } from './commit';
import { dropReceipts, undoSession } from './commit/take-back';
import { folderLeft, folderMatch, readFolderFiles } from './files/folder';
import { fetchLineFiles } from './files/links';
import { heldDocPreview } from './files/previews';
import { attachFile, detachFile, lineFilePreview } from './files/staging';
import { decide, fillInLine, setAutoAccept, setUnpaidToPay } from './sessions/decisions';
import { lineView, searchPayments, setCursor } from './sessions/line-view';
import { discardSession, importsOnlyHere, listSessions, readImportFile, startSession } from './sessions/start';
import { summaryOf } from './sessions/summary';
import { openImportWindow, showRecords } from './window';

const EXPORTS: FileFilter[] = [
  { name: 'Exports (CSV, TSV, Excel)', extensions: ['csv', 'tsv', 'txt', 'xlsx', 'xls'] },
  { name: 'All files', extensions: [] },
];
/**
 * The same six endings that attachFile accepts by its own table. One added here alone could be
 * chosen, but would then be refused.
 */
const PAPERS: FileFilter[] = [{ name: 'PDF or photo', extensions: ['pdf', 'jpg', 'jpeg', 'png', 'heic', 'webp'] }];

/**
 * Only the first path counts. A dialog that gives none, as when it is cancelled, results in null.
 */
async function chooseFile(parent: Sender, title: string, filters: FileFilter[]): Promise<string | null> {
  const [path] = await host().dialogs.openFiles({ parent, title, filters });
  return path ?? null;
}

/** Each company into which the person may import, as the managed client that stands for it. */
function companies(): { id: number; label: string }[] {
  // Filters by role first, so the window is not offered a company where the person may not add
  // documents. The stored label serves where no company name is found.
  const open = listEntities().filter(({ id }) => hasRole(id, 'docs.add'));
  return open.map(({ id, label }) => ({ id, label: companyNameOf(id) || label }));
}

/** Tells the windows when the work has ended, in a failure too: one may have been opened since, and waits. */
async function telling(sessionId: string, work: (id: string) => Promise<ImportSummary>): Promise<ImportSummary> {
  // Read before the work starts, so the company is known even if the work fails. If the summary
  // itself cannot be had, the work does not start and no event is sent.
  const { mcId } = summaryOf(sessionId);
  try {
    // The await matters: without it, the finally block would run as soon as the work had begun,
    // and the windows would hear of an end too early.
    return await work(sessionId);
  } finally {
    emit('importDone', mcId);
  }
}

/**
 * Each entry takes the calling window first, and only those that open a dialog or show records use
 * it. The rest pass their arguments on, so checks on the session lie in the functions called. The
 * usual path is importRead, which needs no session, then importStart, whose session the later
 * calls name by its id.
 */
export const importOperations = {
  importOpenWindow: (_sender: Sender, id: number | null) => openImportWindow(idOf(id) || null),
  importCompanies: companies,
  importChooseFile: (sender: Sender) => chooseFile(sender, 'Choose the export', EXPORTS),
  importChooseFolder: (parent: Sender) =>
    host().dialogs.chooseFolder({ parent, title: 'The folder with the receipts and invoices' }),
  importChooseDoc: (sender: Sender) => chooseFile(sender, 'The receipt or invoice', PAPERS),
  importRead: (_sender: Sender, path: string, override?: ReadOverride) => readImportFile(path, override),
  importStart: (
    _sender: Sender,
    path: string,
    id: number,
    platform: Platform,
    mapping: ColumnMapping,
    options: ReadOptions,
  ) => startSession(path, id, platform, mapping, options),
  // Null is passed on as it is, and only a number that is present goes through idOf.
  importSessions: (_sender: Sender, id: number | null) => listSessions(isPresent(id) ? idOf(id) : null),
  importsOnlyHere: (_sender: Sender, id: number) => importsOnlyHere(idOf(id)),
  importSummary: (_sender: Sender, sessionId: string) => summaryOf(sessionId),
  importLine: (_sender: Sender, sessionId: string, lineIndex: number) => lineView(sessionId, lineIndex),
  importCursor: (_sender: Sender, sessionId: string, lineIndex: number) => setCursor(sessionId, lineIndex),
  importDecide: (_sender: Sender, sessionId: string, lineIndex: number, decision: LineDecision | null) =>
    decide(sessionId, lineIndex, decision),
  importFillIn: (_sender: Sender, sessionId: string, lineIndex: number, facts: TypedFacts) =>
    fillInLine(sessionId, lineIndex, facts),
  importSearch: (_sender: Sender, sessionId: string, lineIndex: number, query: string) =>
    searchPayments(sessionId, lineIndex, query),
  importAuto: (_sender: Sender, sessionId: string, on: boolean) => setAutoAccept(sessionId, on),
  importUnpaidToPay: (_sender: Sender, sessionId: string, yes: boolean) => setUnpaidToPay(sessionId, yes),
  // Leaves out origin and reason, so attachFile records the file as a "drop" with no reason; those
  // from a folder come through importFolder and importReadFiles instead.
  importAttach: (_sender: Sender, sessionId: string, lineIndex: number, path: string) =>
    attachFile(sessionId, lineIndex, path),
  // A missing or empty hash becomes null, which detachFile takes as all files of the line. A
  // window that means one file must therefore send its hash.
  importDetach: (_sender: Sender, sessionId: string, lineIndex: number, sha256?: string | null) =>
    detachFile(sessionId, lineIndex, text(sha256) || null),
  importFetch: (_sender: Sender, sessionId: string, lineIndex: number) => fetchLineFiles(sessionId, lineIndex),
  // Without a place, the line's first file is shown; places count from 0.
  importFilePreview: (_sender: Sender, sessionId: string, lineIndex: number, place?: number) =>
    lineFilePreview(sessionId, lineIndex, place),
  importHeldPreview: (_sender: Sender, sessionId: string, documentId: number) => heldDocPreview(sessionId, documentId),
  // Must come before importReadFiles and importFolderLeft, which work on the list of unmatched
  // files that this call stores. Calling it again with another folder replaces that list.
  importFolder: (_sender: Sender, sessionId: string, folder: string) => folderMatch(sessionId, folder),
  importReadFiles: (_sender: Sender, sessionId: string) => readFolderFiles(sessionId),
  importFolderLeft: (_sender: Sender, sessionId: string) => folderLeft(sessionId),
  // Goes through telling, as does importSendReceipts, because both run for a while and other
  // windows may be waiting for the end.
  importCommit: (_sender: Sender, sessionId: string) => telling(sessionId, commitSession),
  importSendReceipts: (_sender: Sender, sessionId: string) => telling(sessionId, sendLeftReceipts),
  importDropReceipts: (_sender: Sender, sessionId: string) => dropReceipts(sessionId),
  // Sends the event itself rather than through telling: only when something was taken back, and
  // not when undoSession throws.
  importUndo: (_sender: Sender, sessionId: string) => {
    const answer = undoSession(sessionId);
    if (answer.takenBack > 0) emit('importDone', answer.summary.mcId);
    return answer;
  },
  importDiscard: (_sender: Sender, sessionId: string) => discardSession(sessionId),
  importShowRecords: (sender: Sender, id: number) => showRecords(idOf(id), sender),
} satisfies Operations;
