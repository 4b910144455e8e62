/*
 * Gathers the document operations of the bridge into one map, with those for links, banks,
 * compliance and hosting spread in at the end. Each entry normalises its raw arguments, applies
 * the check that fits, and delegates. Papers are added under a role of the company, while work on
 * a stored paper first passes its id through a function of `rights`, which differs for showing,
 * linking and deleting. Lists are read whole and then narrowed by `papersShown`.
 */
import type { Operations, Sender } from '#bridge/operations';
import type { BankId } from '#core/bank/records';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { assertRole } from '#core/identity/access';
import { markDirtyLazy } from '#core/sharing/changed';
import { perCompany } from '#core/store/per-company';
import { SerialQueues } from '#shared/async';
import { steadyNow } from '#shared/clock';
import { idOf, text } from '#shared/values';
import { liftPutAside } from '../consolidate/fold';
import { paidCopyOf } from '../consolidate/identity';
import { foldedPapers, undoFold } from '../consolidate/separate';
import { countInInbox, leftInInbox, settleInInbox, takeGiven } from '../inbox-watcher';
import { deleteInvoice, linkInvoice, parseAndStore, unlinkInvoice } from '../ingest';
import { setFigures, storeWithFigures } from '../ingest/by-hand';
import type { TypedFigures } from '../ingest/figures';
import { getInvoice } from '../ingest/stored';
import { listBriefs, listInvoicesCompany, newestBriefs } from '../lists';
import { previewDocument, previewFile } from '../preview';
import { repeatedPapers } from '../repeated-papers';
import { putAside } from '../repeated-papers/answers';
import { deletableDocument, linkableDocument, NOT_SHOWN, papersShown, shownDocument } from '../rights';
import { documentRow, updateDocument } from '../rows';
import { openInQuickLook } from '../transaction-links';
import { keptMeanwhile } from '../unfinished';
import { bankDocumentOperations } from './bank';
import { complianceOperations } from './compliance';
import { hostingOperations } from './hosting';
import { linkOperations } from './links';

async function chooseDocument(sender: Sender): Promise<string> {
  const [path] = await host().dialogs.openFiles({
    parent: sender,
    title: 'Choose invoice or receipt',
    filters: [{ name: 'Invoice / receipt', extensions: ['pdf', 'png', 'jpg', 'jpeg', 'webp', 'heic'] }],
  });
  // Closing the dialog gives no path. It is thrown as `cancelled`, so nothing after the choice
  // runs.
  if (!path) throw new Error('cancelled');
  return path;
}

/** Of two papers of a purchase people may have put the other one aside. It counts again, unless a third stands for it. */
function deletePaper(invoiceId: number): void {
  // Read before the deletion, because the row is still needed afterwards to lift the others and to
  // find the company.
  const row = documentRow(invoiceId);
  // Also taken beforehand: once the paper is gone, its repeats can no longer be found from its id.
  const aside = putAside(repeatedPapers([invoiceId]));
  deleteInvoice(invoiceId);
  if (!row || aside.size === 0) return;
  // Asks again about the papers that were aside and keeps those no longer so. If 2 and 3 were
  // aside and 3 still is because of another paper, only 2 is lifted.
  for (const id of aside.difference(putAside(repeatedPapers([...aside])))) {
    liftPutAside({ id }, row);
    // The next run judges it anew, whatever its day.
    updateDocument(id, { vat_claim_computed_at: null });
  }
  // Reached whenever some paper was aside before, even if none of them was lifted.
  markDirtyLazy(row.managed_client_id, 'vat');
}

/**
 * Keyed by managed client, so files given to one client wait for each other.
 */
const turns = perRun(() => new SerialQueues<number>());

export const documentOperations = {
  invoiceParse: perCompany(async (sender: Sender, id: number, filePath?: string | null) => {
    const mcId = idOf(id);
    // Checked before the dialog, so that someone without the role is not asked to choose a file
    // first.
    assertRole(mcId, 'receipts.add');
    const path = text(filePath) || (await chooseDocument(sender));
    return keptMeanwhile(mcId, 'documents', [path], () => parseAndStore(mcId, path));
  }),
  /** For files that are given at once. They are read in turn, and all are kept from the first moment. */
  invoiceAdd: perCompany((_sender: Sender, id: number, filePath: string) => {
    const mcId = idOf(id);
    assertRole(mcId, 'receipts.add');
    // Taken before the file joins the queue, so it tells when the file was given and not when its
    // turn came.
    const givenAt = steadyNow();
    const read = () => takeGiven(mcId, text(filePath), givenAt);
    // `keptMeanwhile` encloses the queue and not just the reading. The other way round, a waiting
    // file would not be registered until its turn.
    return keptMeanwhile(mcId, 'documents', [text(filePath)], () => turns().run(mcId, read));
  }),
  invoiceStoreTyped: perCompany((_sender: Sender, id: number, filePath: string, figures: TypedFigures) => {
    assertRole(idOf(id), 'receipts.add');
    return storeWithFigures(idOf(id), text(filePath), figures);
  }),
  invoiceSetFigures: (_sender: Sender, invoiceId: number, figures: TypedFigures) =>
    setFigures(linkableDocument(invoiceId), figures),
  // Whoever may clear this computer of the company is told what goes with it.
  inboxFolderCount: perCompany((_sender: Sender, id: number) => countInInbox(idOf(id))),
  inboxFolderLeft: perCompany((_sender: Sender, id: number) => {
    assertRole(idOf(id), 'docs.add');
    return leftInInbox(idOf(id));
  }),
  inboxFolderSettle: perCompany((_sender: Sender, id: number, path: string) => {
    assertRole(idOf(id), 'docs.add');
    settleInInbox(idOf(id), text(path));
  }),
  // Options count only when they are exactly `true`, so another truthy value such as 1 leaves them
  // off.
  invoiceList: (_sender: Sender, id: number, opts?: { unlinkedOnly?: boolean; records?: boolean }) =>
    papersShown(
      idOf(id),
      listInvoicesCompany(idOf(id), { unlinkedOnly: opts?.unlinkedOnly === true, records: opts?.records === true }),
    ),
  invoiceBriefs: async (_sender: Sender, id: number, opts?: { records?: boolean }) =>
    papersShown(idOf(id), await listBriefs(idOf(id), { records: opts?.records === true })),
  invoiceNewestBriefs: (_sender: Sender, id: number, opts?: { records?: boolean }) => {
    const newest = newestBriefs(idOf(id), { records: opts?.records === true });
    // Null passes through unchanged, since it says that the list is short and has no separate
    // head. An empty array would say something else.
    return newest && papersShown(idOf(id), newest);
  },
  invoiceGet: (_sender: Sender, invoiceId: number) => getInvoice(shownDocument(invoiceId)),
  // The check runs twice, because being shown a paper does not settle whether its paid copy may be
  // shown. Where there is no copy, 0 is looked up instead.
  invoicePaidCopy: (_sender: Sender, invoiceId: number) =>
    getInvoice(shownDocument(paidCopyOf(shownDocument(invoiceId)) ?? 0)),
  // The client of the transaction is passed on only as a number. Null becomes undefined, as if it
  // had not been given.
  invoiceLink: (_sender: Sender, invoiceId: number, transferId: BankId, txnMc?: number | null) =>
    linkInvoice(linkableDocument(invoiceId), text(transferId), 'manual', typeof txnMc === 'number' ? txnMc : undefined),
  invoiceUnlink: (_sender: Sender, invoiceId: number) => unlinkInvoice(linkableDocument(invoiceId)),
  invoiceFolded: (_sender: Sender, invoiceId: number) => foldedPapers(shownDocument(invoiceId)),
  invoiceSeparate: (_sender: Sender, invoiceId: number, foldId: number) =>
    undoFold(linkableDocument(invoiceId), idOf(foldId)),
  invoiceDelete: (_sender: Sender, invoiceId: number) => deletePaper(deletableDocument(invoiceId)),
  invoiceOpenInQuickLook: async (_sender: Sender, invoiceId: number) => {
    const shown = shownDocument(invoiceId);
    const stored = getInvoice(shown);
    if (stored) return openInQuickLook(stored.filePath);
    // Tells two failures apart: a falsy id from `shownDocument` gives the `NOT_SHOWN` text, while
    // an id that passed but has no stored document gives `not found`.
    return { ok: false, error: shown ? 'not found' : NOT_SHOWN } as const;
  },
  docPreview: (_sender: Sender, invoiceId: number) => previewDocument(shownDocument(invoiceId)),
  docPreviewPath: (_sender: Sender, filePath: string) => previewFile(text(filePath)),
  ...linkOperations,
  ...bankDocumentOperations,
  ...complianceOperations,
  ...hostingOperations,
} satisfies Operations;
