/** The links to payments that a document's entry names. */

import { syncAliasColumns } from '#core/documents/links';
import { isKeptOff } from '#core/documents/links/decisions';
import { otherPrimaryOn } from '#core/documents/links/lists';
import { announceLinks, followUpLinks } from '#core/documents/links/notices';
import { documentRow, type LinkRow } from '#core/documents/rows';
import type { LogEntry } from '#core/network/entry';
import { guessedLinks } from '#core/reconcile/near-links';
import type { CompanyContext } from '#core/sharing/context';
import { loggedObject } from '#core/sharing/objects';
import { docKeyOf, linksOfCopies } from '#core/sharing/outbox/hooks/documents';
import { newestRow } from '#core/sharing/outbox/rows';
import { type LocalTransfer, transferResolver } from '#core/store/companies/connections';
import { sql, transaction } from '#core/store/db';
import { indexBy, unique } from '#shared/collections';
import { docQzid } from '#shared/doc-qzid';
import { txnKey } from '#shared/txn-key';
import { isOneOf, type JsonRecord, numberOrNull, parseJson, recordOrNull, records, text } from '#shared/values';
import type { EntryState } from '../../apply/result';
import { mayMatch } from '../signer';
import { docKeyOfEntry, docRowOf } from './rows';

/** What a person has made of a link gives way only to another person. */
const TAKE_OVER = `UPDATE SET role = @role, allocated_amount = @amount, allocated_currency = @currency,
    status = 'active', superseded_by_invoice_id = NULL, created_by = iif(@by = 'manual', @by, created_by)
  WHERE (role, allocated_amount, allocated_currency, status, created_by = 'manual')
      IS NOT (@role, @amount, @currency, 'active', @by = 'manual')
    AND (@by = 'manual' OR status <> 'active' OR created_by <> 'manual')`;

type NamedLink = LocalTransfer & { link: JsonRecord };

/** By the `txnKey` of their payments. */
function namedLinks(primaryId: number, state: EntryState): Map<string, NamedLink> {
  const resolve = transferResolver(primaryId);
  const named = records(state?.links)
    .filter((link) => text(link.transfer_id))
    .map((link) => ({ ...resolve(text(link.transfer_id)), link }));
  return indexBy(named, ({ mcId, transferId }) => txnKey(mcId, transferId));
}

function makerOf(link: JsonRecord): string {
  return text(link.by) || 'network';
}

function paymentOf(link: LinkRow): string {
  return txnKey(link.managed_client_id, link.transfer_id);
}

function columnsOf(invoiceId: number, { mcId, transferId, link }: NamedLink) {
  return {
    mcId,
    invoiceId,
    transferId,
    role: text(link.role) || 'invoice',
    amount: numberOrNull(link.allocated_amount),
    currency: text(link.allocated_currency) || null,
    by: makerOf(link),
  };
}

/** Answers the links that were added or changed. */
function writeDocLinks(invoiceId: number, links: NamedLink[], overwrite: boolean): LinkRow[] {
  const write = sql<LinkRow>(
    `INSERT INTO document_links
       (managed_client_id, invoice_id, transfer_id, role, allocated_amount, allocated_currency, status, created_by)
     VALUES (@mcId, @invoiceId, @transferId, @role, @amount, @currency, 'active', @by)
     ON CONFLICT (invoice_id, managed_client_id, transfer_id) DO ${overwrite ? TAKE_OVER : 'NOTHING'}
     RETURNING *`,
  );
  const allowed = links.filter(
    ({ mcId, transferId, link }) => makerOf(link) === 'manual' || !isKeptOff(invoiceId, mcId, transferId),
  );
  return allowed.flatMap((named) => write.all(columnsOf(invoiceId, named)));
}

/**
 * A person has linked the document on one device while a pass on another, which had not heard of it, guessed a payment. Answers
 * such guesses, made here or there. What waits to be sent, or was refused as stale just now, is all that others cannot have known.
 */
function guessesBesidePersons(
  { primaryId, companyUid }: CompanyContext,
  invoiceId: number,
  named: ReadonlyMap<string, NamedLink>,
  namedBefore: ReadonlyMap<string, NamedLink>,
): LinkRow[] {
  const mine = newestRow(companyUid, docQzid(docKeyOf(documentRow(invoiceId) ?? {})));
  if (!mine || !isOneOf(mine.status, ['queued', 'stale']) || primaryId === null) return [];
  const own = namedLinks(primaryId, recordOrNull(parseJson(mine.body)));
  const newsIn = (links: ReadonlyMap<string, NamedLink>, known: ReadonlyMap<string, NamedLink>[]) =>
    new Map([...links].filter(([key]) => !known.some((others) => others.has(key))));
  const [theirs, ours] = [newsIn(named, [namedBefore, own]), newsIn(own, [named, namedBefore])];
  const isChosen = ({ link }: NamedLink) =>
    makerOf(link) === 'manual' && !isOneOf(link.role, ['payment_proof', 'other']);
  const [theyChose, weChose] = [theirs, ours].map((links) => links.values().some(isChosen));
  return guessedLinks(invoiceId).filter(
    (link) => (theyChose && ours.has(paymentOf(link))) || (weChose && theirs.has(paymentOf(link))),
  );
}

/** The document's short-cut, its fiscal verdict and its payments' statuses are derived on each device, so no entry brings them. */
function linksChanged(links: LinkRow[]): void {
  if (links.length === 0) return;
  for (const invoiceId of unique(links.map((link) => link.invoice_id))) syncAliasColumns(invoiceId);
  announceLinks(links);
  followUpLinks(links);
}

/** Without a note of what its invoice has taken over, a pro forma would be owed again. */
function writeTakenOver(invoiceId: number, links: Iterable<NamedLink>): void {
  const write = sql(`
    INSERT INTO document_links
      (managed_client_id, invoice_id, transfer_id, role, allocated_amount, allocated_currency, status, created_by,
       superseded_by_invoice_id)
    VALUES (@mcId, @invoiceId, @transferId, @role, @amount, @currency, 'superseded', @by, @final)
    ON CONFLICT (invoice_id, managed_client_id, transfer_id) DO NOTHING
  `);
  for (const named of links) {
    const { mcId, transferId } = named;
    if (isKeptOff(invoiceId, mcId, transferId)) continue;
    write.run({ ...columnsOf(invoiceId, named), final: otherPrimaryOn(mcId, transferId, invoiceId) });
  }
}

/**
 * Makes the change from the log's `previous` body to this one here too. So a link that was made here and is not yet in
 * the log stays, and one that was removed here does not come back.
 */
export function applyDocLinks(ctx: CompanyContext, invoiceId: number, state: EntryState, previous: EntryState): void {
  if (ctx.primaryId === null || !Array.isArray(state?.links)) return;
  const named = namedLinks(ctx.primaryId, state);
  const namedBefore = namedLinks(ctx.primaryId, previous);
  const active = linksOfCopies(invoiceId);
  const onCopies = new Set(active.filter((link) => link.invoice_id !== invoiceId).map(paymentOf));
  const onThisRow = new Set(active.filter((link) => link.invoice_id === invoiceId).map(paymentOf));

  const wanted = [...named].filter(([key]) => onThisRow.has(key) || !(namedBefore.has(key) || onCopies.has(key)));
  const written = writeDocLinks(
    invoiceId,
    wanted.map(([, link]) => link),
    true,
  );
  const dropped = active.filter(
    (link) => !named.has(paymentOf(link)) && (namedBefore.has(paymentOf(link)) || link.created_by === 'network'),
  );
  const remove = (links: LinkRow[]) => {
    for (const { id } of links) sql('DELETE FROM document_links WHERE id = ?').run(id);
  };
  remove(dropped);
  writeTakenOver(invoiceId, namedLinks(ctx.primaryId, { links: state.taken_over }).values());
  const guesses = guessesBesidePersons(ctx, invoiceId, named, namedBefore);
  remove(guesses);
  linksChanged([...written, ...dropped, ...guesses]);
}

/** Adds the links that the company's document lacks, leaves the others as they are, and answers how many it added. */
export function addDocLinksOnly(ctx: CompanyContext, entry: LogEntry, state: EntryState): number {
  const { primaryId } = ctx;
  const key = docKeyOfEntry(entry, state);
  const document = key && docRowOf(ctx, key);
  if (primaryId === null || !document || !mayMatch(ctx, entry)) return 0;
  // Whoever wrote the later revision knew the links that people had made, and may have removed them.
  const isOvertaken = entry.rev < (loggedObject(ctx.companyUid, entry.object)?.rev ?? 0);
  const links = [...namedLinks(primaryId, state).values()].filter(
    ({ link }) => !isOvertaken || makerOf(link) === 'network',
  );
  return transaction(() => {
    const written = writeDocLinks(document.id, links, false);
    linksChanged(written);
    return written.length;
  });
}
