/** The links that the service makes between a filed receipt and its bank payment. */
import { log } from '#core/base/log';
import { linkDocument, linksOf, unlinkDocument } from '#core/documents/links';
import { isWagesPaper } from '#core/documents/rights';
import type { LinkRow } from '#core/documents/rows';
import type { CompanyContext } from '#core/sharing/context';
import { priorState } from '#core/sharing/objects';
import { type LocalTransfer, localTransfer } from '#core/store/companies/connections';
import { placeholders, sql, transaction } from '#core/store/db';
import { splitNetworkId } from '#shared/connection-uid';
import { docQzid } from '#shared/doc-qzid';
import { errorText } from '#shared/errors';
import { isOneOf, type JsonRecord, oneOf, parseJson, presentFields, record, text, trimmedOrNull } from '#shared/values';
import { bankOfEntry } from '../../appliers/bank';
import { docRowOf } from '../../appliers/documents/rows';
import { filedDocSha, isReceiptLink, NAMED_DOC_SQL } from './bodies';
import { type FiledDocument, isMarkedLinked, LINKED_REASON, markLinked, markUnlinked, setReview } from './rows';

const ROLES = ['receipt', 'invoice', 'proforma'] as const;
const CONFLICT = { code: 'conflict', reason: 'the matching transaction already has an invoice or receipt here' };

/** A link may name its payment only by the payment's object in the log. */
function storedPayment({ mcIds }: CompanyContext, link: JsonRecord): LocalTransfer | null {
  if (trimmedOrNull(link.transfer_id)) return null;
  const query = `SELECT managed_client_id AS mcId, transfer_id AS transferId FROM bank_transactions
    WHERE qzid = ? AND managed_client_id IN (${placeholders(mcIds)})`;
  return sql<LocalTransfer>(query).get(text(link.txn).trim().toLowerCase(), mcIds) ?? null;
}

/** Where the payment itself is not here, a kept state of its object says the rest. */
function withPaymentFacts(companyUid: string, link: JsonRecord): JsonRecord {
  const txn = trimmedOrNull(link.transfer_id) ? null : priorState(companyUid, text(link.txn).trim());
  if (!txn) return link;
  return { ...txn, ...presentFields(link), transfer_id: trimmedOrNull(txn.transfer_id) ?? txn.external_ref };
}

function onlyHolderOf({ mcIds }: CompanyContext, transferId: string): number | null {
  const [holder, another] = sql<number>(
    `SELECT managed_client_id FROM bank_transactions
     WHERE transfer_id = ? AND managed_client_id IN (${placeholders(mcIds)})`,
  )
    .pluck()
    .all(transferId, mcIds);
  return another === undefined ? (holder ?? null) : null;
}

/** Null when the link names no payment; "no-bank" when it names one of a bank that cannot be told here. */
function paymentOf(ctx: CompanyContext, link: JsonRecord): LocalTransfer | 'no-bank' | null {
  const stored = storedPayment(ctx, link);
  if (stored) return stored;
  const facts = withPaymentFacts(ctx.companyUid, link);
  const networkId = trimmedOrNull(facts.transfer_id);
  if (ctx.primaryId === null || !networkId) return null;
  const namesBank = Boolean(facts.bank_qzid || facts.bank || facts.connection_uid);
  const bank = namesBank ? bankOfEntry(ctx, facts) : null;
  if (bank !== null) return { mcId: bank, transferId: splitNetworkId(networkId).id };
  const local = localTransfer(ctx.primaryId, networkId);
  if (!namesBank) return local;
  const holder = onlyHolderOf(ctx, local.transferId);
  return holder === null ? 'no-bank' : { mcId: holder, transferId: local.transferId };
}

function filedDocument(ctx: CompanyContext, sha: string | null): FiledDocument | null {
  const row = sha && docRowOf(ctx, sha);
  return row && !isWagesPaper(row) && ctx.primaryId !== null
    ? { primaryId: ctx.primaryId, invoiceId: row.id, sha }
    : null;
}

function isLinkTo(link: LinkRow, payment: LocalTransfer): boolean {
  return link.managed_client_id === payment.mcId && link.transfer_id === payment.transferId;
}

function linkTo(document: FiledDocument, payment: LocalTransfer, role: (typeof ROLES)[number]): string | null {
  const active = linksOf(document.invoiceId).filter((link) => link.status === 'active');
  if (!active.some((link) => isLinkTo(link, payment))) {
    const other = active.find((link) => isOneOf(link.role, ['invoice', 'receipt']));
    if (other) {
      markLinked(document, { mcId: other.managed_client_id, transferId: other.transfer_id }, null);
      return 'the receipt documents another payment here already — kept';
    }
    // As when the final invoice has replaced a pro forma. Each entry of the document leads here again.
    if (isMarkedLinked(document, payment)) return 'the link was removed since — kept so';
    if (!linkDocument(document.invoiceId, payment.transferId, { by: 'tolvik', txnMc: payment.mcId, role }).ok) {
      setReview(document, CONFLICT);
      return 'the payment holds another document here — left for review';
    }
  }
  markLinked(document, payment, LINKED_REASON);
  return null;
}

/** Null when the link is in place, else the sentence that says why it is not. */
export function applyReceiptLink(ctx: CompanyContext, link: JsonRecord): string | null {
  const sha = filedDocSha(link);
  if (!sha) return 'no document named';
  const document = filedDocument(ctx, sha);
  if (!document) return 'its document is not here yet — linked when it arrives';
  const payment = paymentOf(ctx, link);
  if (payment === 'no-bank') return 'no bank here is the one the link names';
  return payment ? linkTo(document, payment, oneOf(link.role, ROLES) ?? 'receipt') : 'no payment named';
}

/** Takes the body that the link had before its delete. A link that a person made stays. */
export function receiptLinkGone(ctx: CompanyContext, prior: JsonRecord): string | null {
  const document = isReceiptLink(prior) ? filedDocument(ctx, filedDocSha(prior)) : null;
  const payment = document && paymentOf(ctx, prior);
  if (!document || !payment || payment === 'no-bank') return null;
  const made = linksOf(document.invoiceId).find((link) => isLinkTo(link, payment));
  if (made && made.created_by !== 'tolvik') return 'the link here is not Tolvik’s — kept';
  if (made) unlinkDocument(made.id, 'tolvik');
  markUnlinked(document, payment);
  return null;
}

/** Applies the stored links that came before their document. */
export function applyPendingLinks(ctx: CompanyContext, sha: string): void {
  const links = sql<string>(
    `SELECT body FROM records
     WHERE +managed_client_id = ? AND kind = 'link' AND deleted_at IS NULL AND ${NAMED_DOC_SQL} = ?`,
  )
    .pluck()
    .all(ctx.primaryId, docQzid(sha))
    .map((body) => record(parseJson(body)));
  for (const link of links.filter(isReceiptLink)) {
    try {
      transaction(() => applyReceiptLink(ctx, link));
    } catch (error) {
      log.warn(`[receipts] mc=${ctx.primaryId}: a receipt link not applied: ${errorText(error, 200)}`);
    }
  }
}
