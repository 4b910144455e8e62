/** Documents from other devices. The row arrives here; its file is fetched later, and its reading has its own entry. */

import { defer } from '#core/base/background';
import { programIdsOf } from '#core/documents/consolidate/identity';
import { undoFoldOf } from '#core/documents/consolidate/separate';
import { archiveRequeued, unlessTaken } from '#core/documents/hosting';
import { type DocumentRow, documentRow, takeSharedUid, updateDocument } from '#core/documents/rows';
import type { LogEntry } from '#core/network/entry';
import { mayBeService } from '#core/network/registry';
import type { CompanyContext } from '#core/sharing/context';
import { priorState } from '#core/sharing/objects';
import { docKeyOf, docState, queueDoc } from '#core/sharing/outbox/hooks/documents';
import { rowNow } from '#core/sharing/outbox/overtaken';
import { lastOwnBody } from '#core/sharing/outbox/rows';
import { sql } from '#core/store/db';
import { uniqueBy } from '#shared/collections';
import { docQzid } from '#shared/doc-qzid';
import { isOneOf, type JsonRecord, records, text } from '#shared/values';
import type { EntryState } from '../../apply/result';
import { receiptDocArrived } from '../../consumers/filed-receipts';
import { serverFilesReceipts } from '../../consumers/filed-receipts/bodies';
import { bankAccountFor } from '../bank';
import { mayMatch, onlySendsReceipts } from '../signer';
import { addDocument, blobOnNetwork, capabilityIdOf, linkOf } from './add';
import { applyDocDecisions, isNamedSeparate } from './decisions';
import { addDocLinksOnly, applyDocLinks } from './links';
import { adoptEarlierReading } from './readings';
import { docKeyOfEntry, docRowOf, keeperOf } from './rows';

function markPublished(document: DocumentRow, state: JsonRecord): void {
  const published = capabilityIdOf(state);
  if (document.capability_id && published && document.capability_id !== published) {
    // This device has given the document another link, which may be printed, and opens once the file is published there too.
    if (document.host_status !== 'uploaded') archiveRequeued([document.id]);
    return;
  }
  const capabilityId = document.capability_id ?? unlessTaken(published);
  updateDocument(document.id, {
    host_status: 'uploaded',
    host_error: null,
    capability_id: capabilityId,
    capability_url: document.capability_url ?? linkOf(capabilityId),
  });
  if (!document.capability_id) return;
  sql(
    `UPDATE hosted_documents SET uploaded = 1, uploaded_at = coalesce(uploaded_at, CURRENT_TIMESTAMP), last_error = NULL
     WHERE invoice_id = ?`,
  ).run(document.id);
}

/** Whether a colleague's device has published the file under the very link that the document has here. */
function isServedAsHere({ capability_id }: DocumentRow, state: JsonRecord): boolean {
  return state.published === true && capability_id !== null && capability_id === capabilityIdOf(state);
}

/** What came by the vault looks like an own document, and a new device would send the company's whole archive up again. */
function noteOnNetwork(companyUid: string, key: string, object: string): void {
  sql(
    `INSERT OR IGNORE INTO sync_blobs (company_uid, sha256, object, kind, uploaded_at)
     VALUES (?, ?, ?, 'file', CURRENT_TIMESTAMP)`,
  ).run(companyUid, key, object);
}

function bankOfDocument(ctx: CompanyContext, state: JsonRecord): number | null {
  return isOneOf(state.managed_client_id, ctx.mcIds) ? state.managed_client_id : bankAccountFor(ctx, state);
}

/**
 * A document stands for the papers that were folded into it, and is linked to whatever the entry of any of them names. A
 * device that has not folded them yet may take one paper off a payment because another is there.
 */
function withOtherPapers(state: EntryState, others: readonly JsonRecord[]): EntryState {
  if (others.length === 0 || (state && !Array.isArray(state.links))) return state;
  const links = [state, ...others].flatMap((paper) => records(paper?.links));
  const ofOthers = others
    .flatMap((paper) => records(paper.decisions))
    .filter(({ decision }) => decision !== 'separate');
  const decisions = [...records(state?.decisions), ...ofOthers].filter(({ decision, transfer_id }) => {
    if (decision === 'dismissed') return links.length === 0;
    return decision === 'separate' || !links.some((link) => link.transfer_id === transfer_id);
  });
  return { ...state, links: uniqueBy(links, (link) => text(link.transfer_id)), decisions };
}

function applyMatches(
  ctx: CompanyContext,
  document: DocumentRow,
  { object }: Pick<LogEntry, 'object'>,
  state: JsonRecord,
  previous: EntryState,
): void {
  const others = programIdsOf([document.id]).flatMap(({ qzid }) => {
    const said = qzid === object ? null : rowNow(ctx.companyUid, qzid);
    // The document's own entry repeats the links of the folded papers.
    return said ? [qzid === document.qzid ? { decisions: said.decisions } : said] : [];
  });
  const [now, before] = [withOtherPapers(state, others), withOtherPapers(previous, others)];
  applyDocDecisions(ctx, document, now, before);
  applyDocLinks(ctx, document.id, now, before);
}

/** The entry is of a copy that this device has folded into the keeper. */
function applyToKeeper(ctx: CompanyContext, keeper: DocumentRow, entry: LogEntry, state: JsonRecord): void {
  applyMatches(ctx, keeper, entry, state, priorState(ctx.companyUid, entry.object));
  // What this device has said of the document, or is about to say, may still name a link that the copy has lost.
  if (lastOwnBody(ctx.companyUid, docQzid(docKeyOf(keeper))) === null) return;
  defer('[sync] a folded copy was changed', () => queueDoc(keeper.id));
}

/** The invoice had the link of a folded paper, which has it back. The invoice's own entry names another, or soon will. */
function leaveLink({ id }: DocumentRow, said: JsonRecord): void {
  const capabilityId = unlessTaken(capabilityIdOf(said));
  updateDocument(id, {
    host_status: capabilityId && said.published === true ? 'uploaded' : 'pending',
    capability_id: capabilityId,
    capability_url: linkOf(capabilityId),
  });
  sql('DELETE FROM hosted_documents WHERE invoice_id = ?').run(id);
}

/**
 * A device that joined the company after a fold has heard by the vault what the folded paper is called, and nothing more. Answers
 * the invoice.
 */
function forgetAlias(ctx: CompanyContext, key: string, state: JsonRecord): number[] {
  const keeper = docRowOf(ctx, key) ? null : keeperOf(ctx, key);
  if (!keeper) return [];
  sql('DELETE FROM document_aliases WHERE invoice_id = ? AND ref = ?').run(keeper.id, docQzid(key));
  const said = rowNow(ctx.companyUid, docQzid(docKeyOf(keeper)));
  if (keeper.capability_id && keeper.capability_id === capabilityIdOf(state)) leaveLink(keeper, said ?? {});
  return [keeper.id];
}

/**
 * A colleague has taken papers of an invoice apart. This device may have folded them when they had other links. So each has those
 * that its own entry names, and what the log does not know yet stays.
 */
function takeApart(ctx: CompanyContext, key: string, { object: separated }: LogEntry, state: JsonRecord): void {
  const { papers, keepers } = undoFoldOf(ctx.mcIds, key);
  for (const id of papers) adoptEarlierReading(ctx, docKeyOf(documentRow(id) ?? {}), id);
  const named = docRowOf(ctx, key);
  // Both devices may have folded it before the log knew of it.
  if (named && papers.includes(named.id)) takeSharedUid(named.id, named, state);
  const apart = [...papers, ...keepers, ...forgetAlias(ctx, key, state)].flatMap((id) => documentRow(id) ?? []);
  const objectOf = (document: DocumentRow) => docQzid(docKeyOf(document));
  const linksIn = (object: string) => records(rowNow(ctx.companyUid, object)?.links);
  const told = new Set([separated, ...apart.map(objectOf)].flatMap(linksIn).map(({ transfer_id }) => transfer_id));
  for (const document of apart) {
    const object = objectOf(document);
    const said = rowNow(ctx.companyUid, object);
    const links = docState(document.id)?.links.filter(({ transfer_id }) => told.has(transfer_id));
    if (said) applyMatches(ctx, document, { object }, said, { links });
  }
}

function applyHosting(
  { companyUid }: CompanyContext,
  document: DocumentRow,
  key: string,
  { object }: LogEntry,
  state: JsonRecord,
): void {
  if (document.source === 'network') blobOnNetwork(companyUid, key, object, null);
  else if (isServedAsHere(document, state)) noteOnNetwork(companyUid, key, object);
  if (state.published === true) markPublished(document, state);
}

/** Of a document that is here, only the hosting and the links follow the entry: never its reading or amounts. */
export function applyDoc(ctx: CompanyContext, entry: LogEntry, state: EntryState): null {
  const key = docKeyOfEntry(entry, state);
  if (ctx.primaryId === null || !state || !key) return null;
  const isReceiptOnly = onlySendsReceipts(ctx, entry);
  if (isNamedSeparate(state) && !isReceiptOnly) takeApart(ctx, key, entry, state);
  const existing = docRowOf(ctx, key);
  const keeper = existing || isReceiptOnly || mayBeService(entry) ? null : keeperOf(ctx, key);
  if (keeper) {
    applyToKeeper(ctx, keeper, entry, state);
    return null;
  }

  if (existing) applyHosting(ctx, existing, key, entry, state);
  const invoiceId = existing?.id ?? addDocument(ctx, bankOfDocument(ctx, state) ?? ctx.primaryId, key, entry, state);
  if (invoiceId === null) return null;
  const document = !isReceiptOnly && mayMatch(ctx, entry) ? documentRow(invoiceId) : null;
  if (isReceiptOnly) addDocLinksOnly(ctx, entry, state);
  else if (document) applyMatches(ctx, document, entry, state, existing && priorState(ctx.companyUid, entry.object));
  if (!existing) adoptEarlierReading(ctx, key, invoiceId);
  if (serverFilesReceipts() && (!existing || mayBeService(entry))) receiptDocArrived(ctx, key, state);
  return null;
}
