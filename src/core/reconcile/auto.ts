/** Links the documents whose payment is beyond doubt. The others stay queued for a person. */
import { emit } from '#bridge/events';
import { eachInSteps, mapInSteps, promptly, type Steps } from '#core/base/steps';
import { isReceivedAs } from '#core/documents/as-paid';
import { linkInvoice } from '#core/documents/ingest';
import { documentRow } from '#core/documents/rows';
import { fromSnapshot } from '#core/store/db';
import type { CompanyTransaction } from '#shared/bank-records';
import { minBy } from '#shared/collections';
import { daysBetween } from '#shared/days';
import { NEVER_PAID } from '#shared/document-kinds';
import { txnKey } from '#shared/txn-key';
import { isOneOf } from '#shared/values';
import { billingOf } from './billing';
import { composite, type MatchCandidate, type MatchReasons } from './candidates';
import { linkCombined } from './combined';
import type { Bounds } from './combined/party';
import { type DocumentToMatch, isStillOpen, slipsOf } from './documents';
import { makeWay } from './near-links';
import { isNamed, isOfTellingSum, tellsPayee } from './near-sums';
import { type Held, isFreeFor, lookAround, type QueueItem, stillUnlinked } from './queue';
import { hasNewer } from './strict/merchant';
import { distanceIn, seriesOf } from './timing';

const AUTO_THRESHOLD = 0.9;
const MARGIN = 0.15;
const DOCUMENTS_AT_ONCE = 20;
/** If one payment is nearer by this much than the next one of its series, it is the document's month. */
const CLEAR_LEAD_DAYS = 7;
/** Next month's bill is often of nearly this one's amount, so an amount that differs proves nothing later on. */
const UNEQUAL_WITHIN_DAYS = 14;
/** Scores are sums of binary fractions, which can fall just short of the figure they stand for. */
const SCORE_EPS = 1e-9;

/** What somebody has said of a document by marking its bill as paid. */
export interface MarkedPaid {
  /** Whether the payment can be its own. */
  mayBePaidBy(txn: CompanyTransaction): boolean;
  /** Whether it was made about when the bill was marked. */
  isOfThen(txn: CompanyTransaction): boolean;
}

/** What the automatic links of one run go by. */
interface Ledger extends Held, Bounds {
  distance(invoice: DocumentToMatch, txn: CompanyTransaction): number;
}

/**
 * Whether the model was asked about the document when the bank had already shown this payment, and so turned it down. It is never
 * asked about a pro forma.
 */
function wasJudged({ id, documentType }: DocumentToMatch, txn: CompanyTransaction): boolean {
  const checkedAt = documentType === 'proforma' ? null : documentRow(id)?.strict_checked_at;
  return Boolean(checkedAt && !hasNewer([txn], checkedAt));
}

function isClearlyNearer(rival: CompanyTransaction, nearest: CompanyTransaction, lead: number): boolean {
  return seriesOf(rival) === seriesOf(nearest) && lead >= CLEAR_LEAD_DAYS;
}

/**
 * Whether somebody has marked the invoice as paid, and the payment comes to just what it asks, but for the bank's fee or an
 * exchange.
 */
function isSumOfMarked(invoice: DocumentToMatch, txn: CompanyTransaction, { wasPaid }: Ledger): boolean {
  const { total, currency } = invoice;
  return wasPaid(invoice) && isReceivedAs(txn, { amount: total ?? 0, currency });
}

function scoreOfMarked(invoice: DocumentToMatch, txn: CompanyTransaction, reasons: MatchReasons): number {
  const isItsPayee = tellsPayee(invoice, txn) || isOfTellingSum(invoice, txn);
  const counterparty = isItsPayee ? 1 : reasons.counterparty;
  return composite({ ...reasons, amount: 1, counterparty });
}

/** What speaks for a payment that is free and of a day that fits; null for any other. */
function weigh(invoice: DocumentToMatch, { txn, score, reasons }: MatchCandidate<CompanyTransaction>, ledger: Ledger) {
  // A refund goes the other way, and says nothing against the payment.
  if (reasons.direction === 0) return null;
  const isExact = reasons.amount === 1;
  const isOfMarked = isSumOfMarked(invoice, txn, ledger);
  const days = ledger.distance(invoice, txn);
  const isTimely = days <= (isExact || isOfMarked ? Number.MAX_VALUE : UNEQUAL_WITHIN_DAYS);
  if (!isTimely || !ledger.mayBePaidBy(invoice, txn) || !isFreeFor(invoice, txn, isExact, ledger)) return null;
  const weight = (isOfMarked ? scoreOfMarked(invoice, txn, reasons) : score) + SCORE_EPS;
  const isItsPayee = isOfMarked && (reasons.counterparty === 1 || tellsPayee(invoice, txn));
  return { txn, isExact, isOfMarked, isItsPayee, days, score: weight };
}

/**
 * Where somebody has marked a bill as paid, and one payment is of its very sum, others of about that sum were for something else,
 * unless they name the bill.
 */
function withoutOtherSums(invoice: DocumentToMatch, possible: readonly NonNullable<ReturnType<typeof weigh>>[]) {
  const isSurelyPaid = possible.some(({ isOfMarked, score }) => isOfMarked && score >= AUTO_THRESHOLD);
  // If the payee got the sum, a payment of the same sum to somebody else says nothing against that.
  const hasItsPayee = possible.some(({ isItsPayee, score }) => isItsPayee && score >= AUTO_THRESHOLD);
  return possible.filter(
    ({ isOfMarked, isItsPayee, txn }) =>
      !isSurelyPaid || (isOfMarked && (isItsPayee || !hasItsPayee)) || isNamed(invoice, txn),
  );
}

/** The one payment that is beyond doubt the document's; null if there is none. */
function strongMatch({ invoice, candidates, flags }: QueueItem, ledger: Ledger) {
  if (flags.length > 0 || isOneOf(invoice.documentType, NEVER_PAID)) return null;
  const weighed = candidates.flatMap((candidate) => weigh(invoice, candidate, ledger) ?? []);
  const possible = withoutOtherSums(invoice, weighed);
  const [first] = possible;
  if (!first) return null;
  const alike = possible.filter(({ txn }) => seriesOf(txn) === seriesOf(first.txn));
  const best = minBy(alike, ({ days }) => days) ?? first;
  const rivals = possible.filter(
    (other) => other !== best && !isClearlyNearer(other.txn, best.txn, other.days - best.days),
  );
  const isBeyondDoubt = best.score >= AUTO_THRESHOLD && rivals.every(({ score }) => best.score - score >= MARGIN);
  return isBeyondDoubt && !(best.isExact && wasJudged(invoice, best.txn)) ? best : null;
}

function* linkStrongest(queue: readonly QueueItem[], ledger: Ledger): Steps<number> {
  // The nearest documents choose first. Otherwise an unpaid invoice could take the payment of the next one.
  const matches = yield* mapInSteps(queue, DOCUMENTS_AT_ONCE, (item) => ({
    item,
    days: strongMatch(item, ledger)?.days,
  }));
  const strongest = matches.flatMap(({ item, days }) => (days === undefined ? [] : { item, days }));
  let linked = 0;
  const nearestFirst = strongest.sort((one, other) => one.days - other.days);
  yield* eachInSteps(nearestFirst, DOCUMENTS_AT_ONCE, ({ item }) => {
    const match = strongMatch(item, ledger);
    if (!match || !isStillOpen(item.invoice.id)) return;
    const { txn, isExact } = match;
    const isProforma = item.invoice.documentType === 'proforma';
    if (ledger.isWanted(item.invoice)) {
      if (isExact && !isProforma) makeWay(txn.bankMc, String(txn.id));
      if (!linkInvoice(item.invoice.id, String(txn.id), 'auto', txn.bankMc).ok) return;
      linked++;
    }
    if (isProforma) return;
    for (const held of [ledger.claims, ledger.firm]) held.set(txnKey(txn.bankMc, txn.id), item.invoice.id);
  });
  return linked;
}

/** Where one sum is paid each month, the day on which somebody marked a bill as paid may tell which payment is its own. */
function linkByMark(queue: readonly QueueItem[], ledger: Ledger, only: ReadonlyMap<number, MarkedPaid>) {
  const distance: Ledger['distance'] = (invoice, txn) => {
    const days = ledger.distance(invoice, txn);
    if (Number.isFinite(days) || !only.get(invoice.id)?.isOfThen(txn)) return days;
    return Math.abs(daysBetween(invoice.issueDate ?? '', txn.date ?? ''));
  };
  const marked = queue.filter(({ invoice }) => only.has(invoice.id));
  return linkStrongest(marked, { ...ledger, distance });
}

/**
 * What the model has turned down is not linked after all. `only` has the documents to link, which somebody has marked as paid, and
 * what that tells of the payment of each. The other documents still choose their payments, so that these don't take them.
 */
export async function autoReconcile(
  mcId: number,
  { only }: { only?: ReadonlyMap<number, MarkedPaid> } = {},
): Promise<{ ok: true; linked: number; queued: number }> {
  const { transactions, held, queue } = await promptly(fromSnapshot(lookAround(mcId)));
  if (transactions.length === 0) return { ok: true, linked: 0, queued: 0 };
  const ledger: Ledger = {
    ...held,
    distance: distanceIn(transactions, billingOf(mcId, transactions)),
    isWanted: ({ id }) => !only || only.has(id),
    mayBePaidBy: ({ id }, txn) => only?.get(id)?.mayBePaidBy(txn) ?? true,
    wasPaid: ({ id }) => only?.has(id) ?? false,
  };
  // A slip would choose the same payment as the marked invoice that it belongs to, and so keep it from that.
  const slips = only ? slipsOf(await stillUnlinked(mcId), only) : new Set();
  const choosing = queue.filter(({ invoice }) => !slips.has(invoice.id));
  let linked = await promptly(linkStrongest(choosing, ledger));
  if (only) linked += await promptly(linkByMark(choosing, ledger, only));
  const open = (await stillUnlinked(mcId)).filter(({ id }) => !slips.has(id));
  linked += await promptly(linkCombined(mcId, open, transactions, ledger));
  emit('reconcileChanged', mcId);
  return { ok: true, linked, queued: queue.length - linked };
}
