/** What the snapshot adds for a company with several banks: a block for the company, and one for each bank. */

import { type BankConnectionSummary, bankEntityOverview } from '#core/bank/entity';
import { getCapabilities } from '#core/bank/router';
import { networkTransferIds } from '#core/store/companies/connections';
import { crossBankOwnTransfers } from '#core/store/own-transfers';
import { splitNetworkId } from '#shared/connection-uid';
import type { ManagedClient } from '#shared/managed-client';
import { parseTxnKey } from '#shared/txn-key';
import { type BankView, persistedBankView } from './bank-view';
import type { ListedDocFile } from './files';
import { isLinkedTo, ledgerOf, type ViewDocument, withQrCodes } from './ledger';

/** What the snapshot has at its top. `invoices` still carry their links to every bank. */
interface Root extends BankView {
  invoices: ViewDocument[];
  documents: ListedDocFile[];
}

/** The owner only looks: no card is operated and nothing is paid. */
async function viewCapabilities({ mcId, beta }: BankConnectionSummary) {
  // A failed lookup becomes null instead of rejecting, because `companyLayout` awaits all banks in
  // one `Promise.all` and one rejection would lose the whole snapshot. With null the flags fall to
  // false and `beta` comes from the connection's own summary.
  const bank = await getCapabilities(mcId).catch(() => null);
  return {
    cards: bank?.cards ?? false,
    cardOps: false,
    attachments: bank?.attachments ?? false,
    transactionDetail: bank?.transactionDetail ?? false,
    holderIdentity: bank?.holderIdentity ?? false,
    fundingInstructions: bank?.fundingInstructions ?? false,
    paymentTypes: [],
    beta: bank ? bank.beta === true : beta,
  };
}

/**
 * A transfer id without a connection prefix belongs to the primary bank, a prefixed one to the
 * connection with that uid. So `t1` counts for the primary and `bc_x:t1` for the bank whose uid is
 * `bc_x`. A file without a transfer belongs to no bank's block and appears only in the top list.
 */
function isOfBank(bank: BankConnectionSummary, { transferId }: ListedDocFile): boolean {
  if (transferId === null) return false;
  const { connectionUid } = splitNetworkId(transferId);
  return connectionUid === null ? bank.primary : connectionUid === bank.connectionUid;
}

async function bankBlock(bank: BankConnectionSummary, client: ManagedClient, root: Root) {
  const { connectionUid, mcId, primary, kind, bankName, label, holder, source, ledgerAt, totals } = bank;
  const documentKeys = root.documents.filter((file) => isOfBank(bank, file)).map(({ docKey }) => docKey);
  // This needs the invoices with their links intact. After `invoiceFor` had cleared the links to
  // other banks, a secondary bank would find none of its own here.
  const invoices = root.invoices.filter((document) => isLinkedTo(mcId, document));
  // The primary shares the balances already read for the top, which may be live. The other banks
  // show what was last persisted, also during a live refresh.
  const { balances, funding } = primary ? root : persistedBankView(mcId);
  const block = {
    connectionUid,
    mcId,
    primary,
    kind,
    bankName,
    label,
    holder,
    source,
    ledgerAt,
    status: bank.state === 'disconnected' ? 'disconnected' : 'active',
    idPrefix: !primary && connectionUid ? `${connectionUid}:` : '',
    capabilities: await viewCapabilities(bank),
    totals,
    documentKeys,
    balances,
    fundingInstructions: funding,
  };
  // The primary's ledger already lies at the top, so it is not read a second time. For the others
  // `||` also passes over an empty holder or legal name, down to the client's label.
  const ledger = primary ? null : await ledgerOf(mcId, holder || client.legal_name || client.label);
  const counts = {
    transactions: ledger?.transactions.length ?? bank.transactions,
    invoices: invoices.length,
    links: ledger?.links.length ?? 0,
    docLinks: ledger?.docLinks.length ?? 0,
    documents: documentKeys.length,
  };
  // The primary's block holds counts but no rows: its transactions come from the connection
  // summary, and its links and docLinks stand at 0 here, their numbers being in the counts at the
  // top.
  if (!ledger) return { ...block, ledger: 'root', counts };
  return { ...block, ledger: 'inline', ...ledger, invoices: await withQrCodes(mcId, invoices), counts };
}

/**
 * Turns the stored keys into network ids, so that equal transfer ids of two banks stay apart. A
 * key that does not parse is dropped through the empty array, and sorting makes the order
 * independent of the set's.
 */
function ownTransfersOf(primaryId: number): string[] {
  const networkId = networkTransferIds(primaryId);
  return [...crossBankOwnTransfers(primaryId)]
    .flatMap((key) => parseTxnKey(key) ?? [])
    .map(({ mcId, transferId }) => networkId(mcId, transferId))
    .sort();
}

export async function companyLayout(primaryId: number, uid: string, client: ManagedClient, root: Root) {
  const { companyName, connections, totals, asOf } = await bankEntityOverview(primaryId);
  return {
    company: {
      uid,
      name: companyName || client.label,
      legalName: client.legal_name,
      primaryMcId: primaryId,
      bankCount: connections.length,
      totals,
      asOf,
      ownTransfers: ownTransfersOf(primaryId),
    },
    banks: await Promise.all(connections.map((bank) => bankBlock(bank, client, root))),
  };
}
