/** Keeps one primary document on each transaction. Allocated links and the other roles never take part. */
import { log } from '#core/base/log';
import { isPaidTogether } from '#core/documents/as-paid';
import { demoteDuplicateBankPrimaries } from '#core/documents/bank-attachments/roles';
import { rowAsRead } from '#core/documents/ingest/stored';
import { unlinkDocument } from '#core/documents/links';
import { type DocumentRow, documentRow, type LinkCreator, type LinkRow } from '#core/documents/rows';
import { getStoredOne } from '#core/ledger/transaction-lists';
import { sql } from '#core/store/db';
import { errorText } from '#shared/errors';
import { isKeyOf } from '#shared/values';
import { findCandidates } from './candidates';

/**
 * Being linked by hand outweighs any other evidence. The three automatic origins tie at 1, so
 * between them the later parts of the rank key decide. An origin that is absent here counts as 0.
 */
const LINKED_BY_RANK: Partial<Record<LinkCreator, number>> = { manual: 2, auto: 1, migration: 1, tolvik: 1 };
const DOCTYPE_RANK = { invoice: 3, receipt: 2, credit_note: 1, proforma: 0.5 };
/**
 * Only affects the wording of the reason. It has no say in which link is kept.
 */
const STRONG_MATCH = 0.9;

/**
 * A migrated link has no entry, so its reason is taken from its confidence, score or document type
 * instead.
 */
const ORIGIN_REASONS: Partial<Record<LinkCreator, string>> = {
  manual: 'manual link (kept over auto)',
  auto: 'auto-linked match',
  tolvik: 'matched by Tolvik',
};

/**
 * Shared by the query that finds contested transactions and the one that ranks their links, so
 * that both mean the same links. It needs the alias `link`, and its one placeholder, the managed
 * client, comes first.
 */
const CONTENDING = `link.managed_client_id = ? AND link.status = 'active'
  AND link.role IN ('invoice', 'receipt') AND link.allocated_amount IS NULL`;

type Contender = Pick<LinkRow, 'id' | 'invoice_id' | 'created_by' | 'created_at'> &
  Pick<
    DocumentRow,
    'ai_confidence' | 'confidence' | 'document_type' | 'parsed_at' | 'vendor_name' | 'total' | 'currency'
  >;

type RankKey = (number | string)[];

export interface DedupeAction {
  transferId: string;
  keptInvoiceId: number;
  unlinkedInvoiceIds: number[];
  vendor: string | null;
  total: number | null;
  reason: string;
}

export interface DedupeReport {
  managedClientId: number;
  /**
   * Also counts transactions that were left as they are, so it can be greater than the number of
   * actions.
   */
  contestedTransfers: number;
  /**
   * In a run that only reports, these are the links that would be unlinked.
   */
  invoicesUnlinked: number;
  actions: DedupeAction[];
}

function typeRank({ document_type }: Contender): number {
  return isKeyOf(document_type, DOCTYPE_RANK) ? DOCTYPE_RANK[document_type] : 0;
}

/**
 * The order of the entries is the order of importance, and a later one matters only if all before
 * it are equal. A manual link without AI confidence, [2, -1, …], thus beats an automatic one at
 * 99%, [1, 0.99, …]. Missing values become -1 or an empty string, which sort below real ones and
 * keep each position of one type. The document's number comes last to settle full ties.
 */
function rankKey(link: Contender, score: number): RankKey {
  return [
    LINKED_BY_RANK[link.created_by] ?? 0,
    link.ai_confidence ?? -1,
    link.confidence ?? -1,
    score,
    typeRank(link),
    link.created_at ?? '',
    link.parsed_at ?? '',
    link.invoice_id,
  ];
}

/**
 * Positive if `one` ranks higher. The first position that differs decides.
 */
function cmpKey(one: RankKey, other: RankKey): number {
  for (const [index, mine] of one.entries()) {
    const theirs = other[index] ?? mine;
    if (mine !== theirs) return mine > theirs ? 1 : -1;
  }
  return 0;
}

/**
 * The first reason that applies is given, which needn't be the one that decided the ranking: an
 * automatically linked keeper is described by its origin even if its AI confidence won.
 */
function keeperReason(link: Contender, score: number): string {
  const byOrigin = ORIGIN_REASONS[link.created_by];
  if (byOrigin) return byOrigin;
  if (link.ai_confidence !== null) return `AI-verified (${Math.round(link.ai_confidence * 100)}%)`;
  if (score >= STRONG_MATCH) return `strong bank match (${Math.round(score * 100)}%)`;
  return typeRank(link) >= DOCTYPE_RANK.receipt ? `${link.document_type} over other documents` : 'most recently linked';
}

/**
 * The links that contend for the transaction, beginning with the one to keep. There are none if the payment is large enough for all
 * their documents.
 */
function rankedLinks(mcId: number, transferId: string): { link: Contender; score: number }[] {
  // May be missing from the ledger. Every score is then 0, and the payment's amount, currency and
  // date are null.
  const txn = getStoredOne(mcId, transferId);
  const payment = { paid: txn?.amount ?? null, paid_in: txn?.currency ?? null, paid_on: txn?.date ?? null };
  // Scores the document against this transaction alone, giving 0 if it yields no candidate.
  function scoreOf(link: Contender): number {
    const row = documentRow(link.invoice_id);
    return txn && row ? (findCandidates(rowAsRead(row), [txn], { minScore: 0, limit: 1 })[0]?.score ?? 0) : 0;
  }
  const links = sql<Contender>(`
    SELECT link.id, link.invoice_id, link.created_by, link.created_at,
      doc.ai_confidence, doc.confidence, doc.document_type, doc.parsed_at, doc.vendor_name, doc.total,
      doc.currency
    FROM document_links AS link JOIN parsed_invoices AS doc ON doc.id = link.invoice_id
    WHERE ${CONTENDING} AND link.transfer_id = ?
  `).all(mcId, transferId);
  if (isPaidTogether(links.map(({ total, currency }) => ({ total, currency, ...payment })))) return [];
  // Each score is worked out once, before sorting, and handed on for the reason. The comparison
  // takes its arguments in reverse to put the highest rank first.
  return links
    .map((link) => ({ link, score: scoreOf(link) }))
    .sort((one, other) => cmpKey(rankKey(other.link, other.score), rankKey(one.link, one.score)));
}

/**
 * A failure here is only logged, so that the duplicate links are still resolved.
 */
function demoteBankCopies(mcId: number): void {
  try {
    demoteDuplicateBankPrimaries(mcId);
  } catch (error) {
    log.warn(`[reconcileSync] mc=${mcId}: bank copies not demoted — ${errorText(error, 200)}`);
  }
}

/** Without `apply` it only reports, though the bank's copies of documents are demoted either way. */
export function resolveDuplicateLinks(managedClientId: number, { apply }: { apply: boolean }): DedupeReport {
  // Has to precede the query, which selects links by their role.
  demoteBankCopies(managedClientId);
  const contested = sql<string>(
    `SELECT transfer_id FROM document_links AS link WHERE ${CONTENDING} GROUP BY transfer_id HAVING count(*) > 1`,
  )
    .pluck()
    .all(managedClientId);

  const actions: DedupeAction[] = [];
  const losingLinkIds: number[] = [];
  for (const transferId of contested) {
    const [keeper, ...others] = rankedLinks(managedClientId, transferId);
    // A manual link is never unlinked, even if it loses. Of manual A, manual B and automatic C,
    // with A ranked first, only C goes and B stays beside A.
    const losers = others.filter(({ link }) => link.created_by !== 'manual');
    // There is no keeper if one payment covers all the documents, and no loser if the others were
    // all linked by hand.
    if (!keeper || losers.length === 0) continue;
    losingLinkIds.push(...losers.map(({ link }) => link.id));
    actions.push({
      transferId,
      keptInvoiceId: keeper.link.invoice_id,
      unlinkedInvoiceIds: losers.map(({ link }) => link.invoice_id),
      vendor: keeper.link.vendor_name,
      total: keeper.link.total,
      reason: keeperReason(keeper.link, keeper.score),
    });
  }

  // Unlinking waits until every transaction has been ranked, so the rankings all see the links as
  // they were.
  if (apply && losingLinkIds.length > 0) {
    for (const linkId of losingLinkIds) unlinkDocument(linkId, 'auto');
    log.info(
      `[reconcileSync] dedupe mc=${managedClientId}: unlinked ${losingLinkIds.length} link(s) across ${contested.length} transaction(s)`,
    );
  }
  return { managedClientId, contestedTransfers: contested.length, invoicesUnlinked: losingLinkIds.length, actions };
}
