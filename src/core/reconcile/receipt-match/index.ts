/** Which transaction a receipt belongs to, or why a person has to say. */
import type { BankTransaction } from '#shared/bank-records';
import { DAY_MS, dayStart, daysBetween } from '#shared/days';
import { round6 } from '#shared/money';
import { HALF_ALIKE } from '#shared/supplier-names';
import { plural } from '#shared/text';
import { isOneOf, isPresent, oneOf, text } from '#shared/values';
import { nameScore } from '../candidates';
import { isoDate, last4, type PhoneReceipt } from './payload';

export const AMOUNT_EPS = 0.01;
export const DATE_WINDOW_DAYS = 12;
/** In days, how much earlier than the slip its payment may be dated, since a bank goes by its own clock. */
const SLIP_EARLY_DAYS = 1;
/** From this name score on, the supplier counts as confirmed: beside the same sum, tills may show half of a name. */
export const NAME_GOOD = HALF_ALIKE;
const NAME_MARGIN = 0.2;
const DAY_MARGIN = 5;
/** The days between two dates of which one is missing. */
export const UNKNOWN_GAP = 999;

const CASH_WORDS = ['cash', 'gotovina', 'barzahlung', 'especes', 'espèces', 'contanti'];

const DOCUMENTED = 'the matching transaction already has an invoice or receipt';

export interface ReceiptMatchSpec {
  /** Its sign is ignored. */
  amount: number | null;
  currency: string | null;
  direction: 'in' | 'out';
  date: string | null;
  supplier: string;
  cardLast4: string | null;
}

type CardFacts = Pick<BankTransaction, 'walletKind' | 'walletLabel' | 'accountType' | 'accountName' | 'cardLast4'>;

/** What the match reads of a transaction. The card's facts matter only to a receipt that names its card. */
type MatchedTransaction = Pick<
  BankTransaction,
  'id' | 'amount' | 'currency' | 'direction' | 'date' | 'partnerName' | 'merchant' | 'narrative'
> &
  Partial<CardFacts>;

export interface ReceiptCandidate<Txn = MatchedTransaction> {
  t: Txn;
  /** The name score, from 0 to 1. */
  name: number;
  /** In days. */
  gap: number;
}

export interface ReceiptMatch<Txn = MatchedTransaction> {
  status: 'no-match' | 'ready' | 'already-documented' | 'ambiguous';
  confidence: 'hint' | 'supplier+amount' | 'amount-only' | 'none';
  target: ReceiptCandidate<Txn> | null;
  scored: ReceiptCandidate<Txn>[];
  /** The candidates that are neither documented nor claimed. */
  free: ReceiptCandidate<Txn>[];
  reason: string;
}

interface MatchOptions<Txn> {
  /** The keys of the transactions that have an invoice or receipt. */
  documented: ReadonlySet<string>;
  /** The keys that other rows of the same run have taken. */
  claimed?: ReadonlySet<string>;
  keyOf?(txn: Txn): string;
  hint?: string | null;
}

export interface ReceiptLinkPlan {
  action: 'link' | 'review';
  /** The key of the transaction to link. */
  transferId: string | null;
  role: 'receipt' | 'invoice' | 'proforma' | null;
  /** Sure enough to count as having passed the strict check. */
  strict: boolean;
  code: ReceiptMatch['status'] | 'credit-note' | 'paid-with-cash' | 'not-linkable';
  confidence: ReceiptMatch['confidence'];
  reason: string;
}

export function dayGap(first: string | null | undefined, second: string | null | undefined): number {
  const gap = first && second ? Math.abs(dayStart(first) - dayStart(second)) / DAY_MS : Number.NaN;
  return Number.isNaN(gap) ? UNKNOWN_GAP : gap;
}

export function txnCardLast4(txn: Partial<CardFacts>): string | null {
  const isCard = txn.walletKind === 'card' || txn.accountType?.toUpperCase() === 'CARD';
  const label = isCard ? [txn.walletLabel, txn.accountName].join(' ') : '';
  return last4(txn.cardLast4) ?? /(\d{4})\D*$/.exec(label)?.[1] ?? null;
}

/** The transactions of that amount around that day. One on another card is never among them. */
export function exactCandidates<Txn extends MatchedTransaction>(spec: ReceiptMatchSpec, txns: readonly Txn[]): Txn[] {
  const target = Math.abs(spec.amount ?? 0);
  if (!(target > 0)) return [];
  const fitting = txns.filter(
    (txn) =>
      isPresent(txn.id) &&
      round6(Math.abs(Math.abs(txn.amount) - target)) <= AMOUNT_EPS &&
      (!spec.currency || !txn.currency || spec.currency.toUpperCase() === txn.currency.toUpperCase()) &&
      (txn.direction === spec.direction || txn.direction === 'neutral') &&
      dayGap(spec.date, txn.date) <= DATE_WINDOW_DAYS,
  );
  if (!spec.cardLast4) return fitting;
  const onCard = fitting.filter((txn) => txnCardLast4(txn) === spec.cardLast4);
  return onCard.length > 0 ? onCard : fitting.filter((txn) => txnCardLast4(txn) === null);
}

export function rankCandidates<Txn extends MatchedTransaction>(
  candidates: readonly Txn[],
  spec: ReceiptMatchSpec,
): ReceiptCandidate<Txn>[] {
  return candidates
    .map((txn) => ({ t: txn, name: nameScore(spec.supplier, txn), gap: dayGap(spec.date, txn.date) }))
    .sort((a, b) => b.name - a.name || a.gap - b.gap);
}

export function isClearMatch([best, second]: readonly ReceiptCandidate[]): boolean {
  if (!best || !second) return best !== undefined;
  const leads = round6(best.name - second.name) >= NAME_MARGIN || second.gap - best.gap >= DAY_MARGIN;
  return best.name >= NAME_GOOD && leads;
}

function clearReason(best: ReceiptCandidate, freeCount: number): string {
  if (freeCount > 1) return `best supplier match of ${freeCount} transactions with this amount`;
  if (best.name >= NAME_GOOD) return 'the only transaction with this amount, and the supplier matches';
  return `the only transaction with this amount, ${plural(Math.round(best.gap), 'day')} apart — supplier name not confirmed`;
}

export function matchReceipt<Txn extends MatchedTransaction>(
  spec: ReceiptMatchSpec,
  txns: readonly Txn[],
  { documented, claimed, keyOf = (txn) => String(txn.id), hint }: MatchOptions<Txn>,
): ReceiptMatch<Txn> {
  const scored = rankCandidates(exactCandidates(spec, txns), spec);
  const free = scored.filter(({ t }) => !documented.has(keyOf(t)) && !claimed?.has(keyOf(t)));
  const open = { confidence: 'none', target: null, scored, free } as const;
  const [best] = scored;
  if (!best) {
    const reason = spec.amount ? 'no transaction with this amount in the ledger' : 'no amount on this row';
    return { ...open, status: 'no-match', reason };
  }

  const named = scored.find(({ t }) => keyOf(t) === hint?.trim());
  if (named && free.includes(named)) {
    const reason = 'the transaction named with the receipt, and the amount matches';
    return { ...open, status: 'ready', confidence: 'hint', target: named, reason };
  }
  if (named) {
    const reason = 'the transaction named with the receipt already has an invoice or receipt';
    return { ...open, status: 'already-documented', target: named, reason };
  }

  const [bestFree] = free;
  if (!bestFree) {
    const reason = best.name >= NAME_GOOD ? DOCUMENTED : 'every transaction with this amount already has a document';
    return { ...open, status: 'already-documented', target: best, reason };
  }
  if (!isClearMatch(free)) {
    const reason = `${free.length} transactions share this amount — pick one or import it unlinked`;
    return { ...open, status: 'ambiguous', reason };
  }
  const confidence = bestFree.name >= NAME_GOOD ? 'supplier+amount' : 'amount-only';
  return { ...open, status: 'ready', confidence, target: bestFree, reason: clearReason(bestFree, free.length) };
}

export function matchSpecFor(receipt: PhoneReceipt): ReceiptMatchSpec {
  const { paid } = receipt;
  return {
    amount: paid.amount || receipt.total,
    currency: paid.amount ? (paid.currency ?? receipt.currency) : receipt.currency,
    direction: receipt.documentType === 'credit_note' ? 'in' : 'out',
    date: receipt.issueDate ?? isoDate(receipt.capturedAt),
    supplier: receipt.supplierName ?? '',
    cardLast4: paid.cardLast4,
  };
}

export function linkRoleFor(documentType: string | null | undefined): ReceiptLinkPlan['role'] {
  return oneOf(documentType, ['receipt', 'invoice', 'proforma']);
}

export function paidWithCash(method: string | null | undefined): boolean {
  return isOneOf(text(method).trim().toLowerCase(), CASH_WORDS);
}

/** Why a receipt has no payment. */
export const REVIEW_REASONS = {
  'credit-note': 'credit note — link it in the invoice library',
  'paid-with-cash': 'paid with cash — it is in the cash book, not on a bank line',
  'not-linkable': 'not a receipt or invoice — left in the library for review',
  'no-match': 'no bank transaction with this amount yet',
};

const LINKED_REASONS = {
  hint: 'linked to the transaction named with the receipt',
  'supplier+amount': 'linked — the amount and the supplier match',
  'amount-only': 'linked — the only transaction with this amount (supplier not confirmed)',
};

/** The receipt's `transferHint` must already be one of the keys that `keyOf` gives. */
export function planReceiptLink<Txn extends MatchedTransaction>(
  receipt: PhoneReceipt,
  txns: readonly Txn[],
  documented: ReadonlySet<string>,
  keyOf: (txn: Txn) => string = (txn) => String(txn.id),
): ReceiptLinkPlan {
  const role = linkRoleFor(receipt.documentType);
  function review(code: ReceiptLinkPlan['code'], reason: string): ReceiptLinkPlan {
    return { action: 'review', transferId: null, role, strict: false, code, confidence: 'none', reason };
  }
  const withoutPayment = (code: keyof typeof REVIEW_REASONS) => review(code, REVIEW_REASONS[code]);
  if (receipt.documentType === 'credit_note') return withoutPayment('credit-note');
  if (paidWithCash(receipt.paid.method)) return withoutPayment('paid-with-cash');
  if (!role) return withoutPayment('not-linkable');

  const spec = matchSpecFor(receipt);
  // A slip is printed when the card is charged. So an older payment of that sum was for another purchase, and this one's own is
  // still to come.
  const isOlder = ({ date }: Txn) => Boolean(spec.date && date && daysBetween(date, spec.date) > SLIP_EARLY_DAYS);
  const isNamed = (txn: Txn) => keyOf(txn) === receipt.transferHint?.trim();
  const possible = role === 'receipt' ? txns.filter((txn) => !isOlder(txn) || isNamed(txn)) : txns;
  const match = matchReceipt(spec, possible, { documented, keyOf, hint: receipt.transferHint });
  const { status, confidence, target } = match;
  if (status === 'no-match') {
    return (spec.amount ?? 0) > 0 ? withoutPayment(status) : review(status, 'no amount on the receipt');
  }
  if (status === 'ambiguous') {
    return review(status, `${match.free.length} transactions share this amount — pick one in the invoice library`);
  }
  if (!target || confidence === 'none') return review('already-documented', DOCUMENTED);
  if (confidence === 'amount-only' && match.scored.some(({ name }) => name >= NAME_GOOD)) {
    return review('already-documented', 'the supplier matches a transaction that already has an invoice or receipt');
  }
  const strict = confidence !== 'amount-only';
  const reason = LINKED_REASONS[confidence];
  return { action: 'link', transferId: keyOf(target.t), role, strict, code: 'ready', confidence, reason };
}
