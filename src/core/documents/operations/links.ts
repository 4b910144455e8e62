/*
 * Turns link requests between documents, bank transfers and attached files into calls on the link
 * modules. Arguments arrive loosely typed, so handlers first convert them with helpers such as
 * `idOf` and `text`. Where a handler changes something, the id it acts on goes through a function
 * of `../rights`, whose result is what the link module receives. Nothing is kept here between
 * calls.
 */
import type { Operations, Sender } from '#bridge/operations';
import type { BankId } from '#core/bank/records';
import { ensureDir } from '#core/base/files';
import { host } from '#core/base/host';
import { clientFolder } from '#core/store/managed-clients';
import { errorText } from '#shared/errors';
import { clip } from '#shared/text';
import { idOf, isOneOf, isPresent, list, numberOrNull, oneOf, text, trimmedOrNull } from '#shared/values';
import { readPaper } from '../files';
import { type LinkOptions, linkDocument, setAllocation, setRole, supersedeProforma, unlinkDocument } from '../links';
import { listLinksForTransfer } from '../links/lists';
import {
  attachableBank,
  changeableAttachment,
  changeableLink,
  linkableDocument,
  NOT_SHOWN,
  openableBank,
  shownAttachment,
  withoutPayslipAddresses,
} from '../rights';
import { LINK_CREATORS, type LinkRole, ROLE_ORDER } from '../rows';
import {
  attachLocalFile,
  type BackOfficeInvoice,
  linkCrmInvoice,
  listLinks,
  openBankAttachmentInQuickLook,
  openLinkInQuickLook,
  removeLink,
  type TransactionLink,
} from '../transaction-links';

/**
 * Throws on an unknown role instead of falling back to a default. The message quotes the role
 * through `clip` with 60, as the value may be any text.
 */
function knownRole(role: unknown): LinkRole {
  if (!isOneOf(role, ROLE_ORDER)) throw new Error(`"${clip(text(role), 60)}" is not a role that a document can have.`);
  return role;
}

/**
 * Builds a new object from the named fields, so whatever else the caller sends is dropped. Without
 * options the role is null and `force` is false. A role that is given but unknown throws.
 */
function linkOptions(opts: LinkOptions | null | undefined): LinkOptions {
  return {
    by: oneOf(opts?.by, LINK_CREATORS),
    txnMc: numberOrNull(opts?.txnMc),
    role: isPresent(opts?.role) ? knownRole(opts.role) : null,
    force: Boolean(opts?.force),
    allocatedAmount: numberOrNull(opts?.allocatedAmount),
    allocatedCurrency: trimmedOrNull(opts?.allocatedCurrency),
  };
}

/** Opens the folder of the company's files in the file manager. */
async function revealClientFolder(mcId: number): Promise<void> {
  // `ensureDir` comes first, so that a company without files yet still has a folder to open.
  await host().shell.openPath(ensureDir(clientFolder(mcId, 'files')));
}

async function chooseAndAttach(
  sender: Sender,
  mcId: number,
  transferId: string,
): Promise<{ ok: true; link: TransactionLink } | { ok: false; error: string }> {
  // Only the first chosen path is used. An empty choice leaves `path` undefined, which is answered
  // as "cancelled" below.
  const [path] = await host().dialogs.openFiles({ parent: sender, title: 'Attach file to this transaction' });
  if (!path) return { ok: false, error: 'cancelled' };
  try {
    // The result is not used: the read is there to fail before a link is made, and the catch turns
    // that failure into an error result.
    await readPaper(path);
    return { ok: true, link: attachLocalFile(mcId, transferId, path) };
  } catch (error) {
    return { ok: false, error: errorText(error) };
  }
}

/**
 * `satisfies` checks the handlers against `Operations` but keeps their own, narrower types. Only
 * `linksAttachLocal` uses the sender, as the parent of its dialog.
 */
export const linkOperations = {
  docLinksForTransfer: (_sender: Sender, id: number, transferId: BankId) =>
    withoutPayslipAddresses(idOf(id), listLinksForTransfer(idOf(id), text(transferId))),
  docLinksCreate: (_sender: Sender, invoiceId: number, transferId: BankId, opts?: LinkOptions) =>
    linkDocument(linkableDocument(invoiceId), text(transferId), linkOptions(opts)),
  docLinksRemove: (_sender: Sender, linkId: number) => unlinkDocument(changeableLink(linkId)),
  docLinksSetAllocation: (_sender: Sender, linkId: number, amount: number | null, currency?: string | null) =>
    setAllocation(changeableLink(linkId), numberOrNull(amount), trimmedOrNull(currency)),
  docLinksSetRole: (_sender: Sender, linkId: number, role: LinkRole) =>
    setRole(changeableLink(linkId), knownRole(role)),
  // Omitted transfers stay undefined, while an empty list is passed on as an empty list.
  docLinksSupersede: (_sender: Sender, proformaId: number, finalId: number, transferIds?: string[]) =>
    supersedeProforma(linkableDocument(proformaId), idOf(finalId), transferIds && list(transferIds).map(text)),

  linksList: (_sender: Sender, id: number, transferId: BankId) => listLinks(idOf(id), text(transferId)),
  linksOpen: async (_sender: Sender, linkId: number) => {
    // A falsy result means that there is nothing to open, and is answered with `NOT_SHOWN` instead
    // of an exception.
    const shown = shownAttachment(linkId);
    return shown ? openLinkInQuickLook(shown) : ({ ok: false, error: NOT_SHOWN } as const);
  },
  linksOpenBankAttachment: (_sender: Sender, id: number, transferId: BankId, attachmentId: BankId, name?: string) =>
    openBankAttachmentInQuickLook(idOf(id), text(transferId), text(attachmentId), text(name)),
  linksAttachLocal: (sender: Sender, id: number, transferId: BankId) =>
    chooseAndAttach(sender, attachableBank(id), text(transferId)),
  // The invoice is rebuilt from four fields, so no others reach `linkCrmInvoice`.
  linksLinkInvoice: (_sender: Sender, id: number, transferId: BankId, invoice: BackOfficeInvoice) =>
    linkCrmInvoice(attachableBank(id), text(transferId), {
      id: text(invoice?.id),
      invoice_number: text(invoice?.invoice_number),
      total: numberOrNull(invoice?.total),
      currency: trimmedOrNull(invoice?.currency),
    }),
  linksRemove: (_sender: Sender, linkId: number) => removeLink(changeableAttachment(linkId)),
  linksRevealFolder: (_sender: Sender, id: number) => revealClientFolder(openableBank(id)),
} satisfies Operations;
