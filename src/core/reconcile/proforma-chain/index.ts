/** The model's second look at a pro forma beside a final document, and at a document spread over several payments. */
import { isConfigured } from '#core/ai/credentials';
import type { WaitReason } from '#core/ai/errors';
import { linkSubject } from '#core/ai/results/jobs';
import type { Origin } from '#core/ai/results/once';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { recomputeCompliance, scheduleComplianceRecompute } from '#core/documents/compliance';
import { linkDocument, supersedeProforma, unlinkDocument } from '#core/documents/links';
import { type DocumentLinkDto, listLinksForTransfer } from '#core/documents/links/lists';
import { documentRow, type LinkRow } from '#core/documents/rows';
import { getStoredOne } from '#core/ledger/transaction-lists';
import { networkTransferId } from '#core/store/companies/connections';
import { sql, transaction } from '#core/store/db';
import { mapConcurrently } from '#shared/async';
import { partyName } from '#shared/bank-records';
import { errorText } from '#shared/errors';
import { checkOnce, docShaFor, NO_API_KEY } from '../check-gate';
import { type PendingAllocation, type PendingPair, pendingAllocs, pendingPairs } from './pending';
import {
  clearVerify,
  type IdentifiedDocument,
  judgeAllocation,
  judgePair,
  readVerdict,
  restoreVerify,
  type SharedVerdict,
  setVerify,
  type Verdict,
} from './verdicts';

/**
 * Pairs and allocations share this limit, and pairs go first: after 30 pairs there is room for 10
 * allocations.
 */
const MAX_PER_RUN = 40;
const CONCURRENCY = 3;

export interface ChainOptions {
  /** Limits the run to one transaction. */
  transferId?: string;
  origin?: Origin;
  /**
   * Goes to the gate with each check. `recheckChain` sets it to have a payment judged anew.
   */
  force?: boolean;
}

export interface ChainResult {
  /**
   * False if the run was refused. Single items without a verdict do not change it, except in
   * `recheckChain`.
   */
  ok: boolean;
  /**
   * Items that were tried, with or without a verdict, so this can exceed the sum of the next
   * three.
   */
  checked: number;
  superseded: number;
  /**
   * Also counts pro formas that were found unrelated, as their status is 'ok' as well.
   */
  verified: number;
  flagged: number;
  /**
   * Counted for the whole bank, even if the run was limited to one transaction.
   */
  remaining: number;
  waiting?: WaitReason;
  error?: string;
}

/**
 * `result` is one shared object: `verdictFor` and `checkEach` write into it while the run goes on.
 */
interface Run extends ChainOptions {
  mcId: number;
  result: ChainResult;
}

/**
 * The banks with a check under way. `runChainCheck` enters a bank and takes it out again at the
 * end.
 */
const running = perRun(() => new Set<number>());

export function emptyChainResult(): ChainResult {
  return { ok: true, checked: 0, superseded: 0, verified: 0, flagged: 0, remaining: 0 };
}

export function pendingChainCheckCount(mcId: number): number {
  // Pairs are counted, not pro formas: one that shares its payment with two final documents counts
  // twice.
  return pendingPairs(mcId).length + pendingAllocs(mcId).length;
}

function identify(documentId: number): IdentifiedDocument | null {
  const row = documentRow(documentId);
  const sha = row && docShaFor(row);
  // Without a row or a hash there is nothing to judge. The item then gets no verdict and stays
  // pending.
  return sha ? { ...row, sha } : null;
}

/** Null when the check has to wait or fails, which leaves the link pending. */
async function verdictFor(
  { mcId, origin, force, result }: Run,
  fp: string,
  transferId: string,
  judge: (networkId: string) => Promise<SharedVerdict>,
): Promise<Verdict | null> {
  const networkId = networkTransferId(mcId, transferId);
  const subject = linkSubject(fp, networkId);
  try {
    const outcome = await checkOnce({ mcId, task: 'check.chain', subject, fp, origin, force }, () => judge(networkId));
    // A stored answer of an unknown kind reads as null, which has the same effect as a wait: the
    // link stays pending.
    if (outcome.status !== 'waiting') return readVerdict(outcome.out);
    result.waiting = outcome.why;
  } catch (error) {
    // Caught for each item, so that one failed question does not end the checks of the others.
    log.warn(`[chain] mc=${mcId}: no verdict on transfer ${transferId} — ${errorText(error, 200)}`);
  }
  return null;
}

async function checkPair(run: Run, pair: PendingPair): Promise<Verdict | null> {
  const proforma = identify(pair.proformaId);
  const final = identify(pair.finalId);
  if (!proforma || !final) return null;
  // The fingerprint joins both hashes with the pro forma's first, so a change in either file makes
  // it a new question.
  return verdictFor(run, `${proforma.sha}+${final.sha}`, pair.transferId, (id) => judgePair(proforma, final, id));
}

async function checkAllocation(run: Run, { documentId, transferId }: PendingAllocation): Promise<Verdict | null> {
  const document = identify(documentId);
  if (!document) return null;
  const txn = getStoredOne(run.mcId, transferId);
  // The name comes first, then the bank's narrative if there is no name. A transaction that is not
  // found gives an empty text.
  const counterparty = (txn && (partyName(txn) || txn.narrative)) ?? '';
  return verdictFor(run, document.sha, transferId, (id) => judgeAllocation(document, counterparty, id));
}

/**
 * Gives the pro forma's payments to the final document, each at its own bank. Links that the final document has already stay as
 * they are. If a person has taken it off one of the payments, that one keeps the pro forma.
 */
function takeOver({ proformaId, finalId }: PendingPair): void {
  // The final document's id is bound first because the subquery stands first in the text. Bank and
  // transfer are compared together, as the same transfer id at another bank is another payment.
  const payments = sql<Pick<LinkRow, 'managed_client_id' | 'transfer_id'> & { isTaken: number }>(`
    SELECT managed_client_id, transfer_id, (managed_client_id, transfer_id) IN (
      SELECT managed_client_id, transfer_id FROM document_links WHERE invoice_id = ? AND status = 'active'
    ) AS isTaken FROM document_links WHERE invoice_id = ? AND status = 'active'
  `).all(finalId, proformaId);
  transaction(() => {
    // This filter also does the linking. Say the pro forma is on payments A, B and C and the final
    // document is on A already. A passes untouched, B is linked, and if C is refused, only A and B
    // are handed to `supersedeProforma`.
    const taken = payments.filter(({ managed_client_id: txnMc, transfer_id, isTaken }) => {
      return isTaken || linkDocument(finalId, transfer_id, { role: 'invoice', by: 'auto', force: true, txnMc }).ok;
    });
    const transferIds = taken.map(({ transfer_id }) => transfer_id);
    supersedeProforma(proformaId, finalId, transferIds);
  });
}

function applyToPair(mcId: number, pair: PendingPair, verdict: Verdict): void {
  if (verdict.kind === 'superseded') {
    takeOver(pair);
    // With a status on its link, the final document is no longer picked up by `pendingAllocs`,
    // which is read after the pairs are done.
    setVerify({ linkId: pair.finalLinkId }, verdict);
  } else {
    // The verdict goes to the pro forma's own link, since `pendingPairs` looks for an empty status
    // there. Written elsewhere, the pair would come up again in the next run.
    setVerify({ invoiceId: pair.proformaId, mcId, transferId: pair.transferId }, verdict);
  }
}

/** Checks as many of the items as the run still has room for, and applies the verdicts in the items' order. */
async function checkEach<Item extends { transferId: string }>(
  run: Run,
  pending: Item[],
  check: (run: Run, item: Item) => Promise<Verdict | null>,
  apply: (item: Item, verdict: Verdict) => void,
): Promise<void> {
  const { result, transferId } = run;
  // Filtered before it is cut, so a wanted payment far down the list is not lost to the limit.
  const items = pending
    .filter((item) => !transferId || item.transferId === transferId)
    .slice(0, MAX_PER_RUN - result.checked);
  // Answers are collected first and applied afterwards one by one, so the order of the writes does
  // not depend on which answer came first.
  const verdicts = await mapConcurrently(items, CONCURRENCY, (item) => check(run, item));
  result.checked += items.length;
  for (const [index, item] of items.entries()) {
    const verdict = verdicts[index];
    if (!verdict) continue;
    apply(item, verdict);
    if (verdict.kind === 'superseded') result.superseded++;
    else result[verdict.status === 'ok' ? 'verified' : 'flagged']++;
  }
}

export async function runChainCheck(mcId: number, options: ChainOptions = {}): Promise<ChainResult> {
  const result = emptyChainResult();
  const refuse = (error: string) => ({ ...result, ok: false, remaining: pendingChainCheckCount(mcId), error });
  const runs = running();
  if (runs.has(mcId)) return refuse('A chain check is already running.');
  if (!isConfigured(mcId)) return refuse(NO_API_KEY);
  // No `await` lies between the test above and this line, so two calls for the same bank cannot
  // both get through.
  runs.add(mcId);
  try {
    const run = { ...options, mcId, result };
    await checkEach(run, pendingPairs(mcId), checkPair, (pair, verdict) => applyToPair(mcId, pair, verdict));
    // The allocations are queried only now, because the pairs may have changed links and statuses.
    await checkEach(run, pendingAllocs(mcId), checkAllocation, ({ linkId }, verdict) => setVerify({ linkId }, verdict));
    recomputeCompliance(mcId);
    scheduleComplianceRecompute(mcId);
    return { ...result, remaining: pendingChainCheckCount(mcId) };
  } finally {
    // Runs after an error too. Otherwise the bank would refuse each later check as already
    // running.
    runs.delete(mcId);
  }
}

/** Checks a payment's documents anew. A check that fails must not pass for one that found nothing wrong. */
export async function recheckChain(mcId: number, transferId: string): Promise<ChainResult> {
  // Only links without a status count as pending, so the old verdicts must go before the run can
  // find these links.
  const former = clearVerify(mcId, transferId);
  const result = await runChainCheck(mcId, { origin: 'user', force: true, transferId });
  const { checked, superseded, verified, flagged } = result;
  // If two items were checked and only one got a verdict, 2 is not 1 and the recheck counts as
  // failed. A refused run fails as well.
  if (result.ok && checked === superseded + verified + flagged) return result;
  // Touches only links that are still without a status, so verdicts from this run stay.
  restoreVerify(former);
  scheduleComplianceRecompute(mcId);
  return { ...result, ok: false };
}

/** The flagged links, which wait for a person. */
export function chainQueue(mcId: number): DocumentLinkDto[] {
  // DISTINCT keeps a payment with two flagged links from being listed twice. The final filter is
  // needed because the lookup by transfer is not limited to flagged links.
  return sql<string>(
    "SELECT DISTINCT transfer_id FROM document_links WHERE managed_client_id = ? AND verify_status = 'failed'",
  )
    .pluck()
    .all(mcId)
    .flatMap((transferId) => listLinksForTransfer(mcId, transferId))
    .filter((link) => link.verifyStatus === 'failed');
}

/** "accept" verifies the link by hand; any other action removes it. */
export function resolveChainItem(linkId: number, action: string): void {
  if (action !== 'accept') {
    unlinkDocument(linkId);
    return;
  }
  setVerify({ linkId }, { status: 'ok', confidence: 1, notes: { pass: 'manual-accept' } });
  // Finds the bank whose compliance is to be recomputed. There is none if the link does not exist.
  const mcId = sql<number>('SELECT managed_client_id FROM document_links WHERE id = ?').pluck().get(linkId);
  if (mcId !== undefined) scheduleComplianceRecompute(mcId);
}
