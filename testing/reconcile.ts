/*
 * Scores each transaction against one document on five counts and returns the best matches,
 * highest score first, as a plain reference for the faster search.
 */
import {
  composite,
  type MatchCandidate,
  type MatchDocument,
  type MatchOptions,
  scoreAmount,
  scoreCounterparty,
  scoreCurrency,
  scoreDate,
  scoreDirection,
} from '#core/reconcile/candidates';
import type { BankTransaction } from '#shared/bank-records';

/** The ranking without any short cut, which `findCandidates` has to equal. */
export function scoreEveryPair(
  document: MatchDocument,
  transactions: BankTransaction[],
  { minScore, limit }: Required<MatchOptions>,
): MatchCandidate[] {
  // `map` makes a new array, so sorting leaves the caller's order alone. Equal scores keep the
  // order of `transactions`, and a currency score of 0 excludes a pair whatever its total.
  return transactions
    .map((txn) => {
      const reasons = {
        amount: scoreAmount(document, txn),
        currency: scoreCurrency(document, txn),
        direction: scoreDirection(document, txn),
        date: scoreDate(document, txn),
        counterparty: scoreCounterparty(document, txn),
      };
      return { txn, score: composite(reasons), reasons };
    })
    .filter(({ score, reasons }) => reasons.currency > 0 && score >= minScore)
    .sort((one, other) => other.score - one.score)
    .slice(0, limit);
}
