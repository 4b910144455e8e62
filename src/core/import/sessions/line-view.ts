/** One line of an import with all that was found for it. */
import { scopeIds } from '#core/store/companies';
import { sql } from '#core/store/db';
import type { BillRow } from '#shared/bills/row';
import { uniqueBy } from '#shared/collections';
import type { ImportLine } from '#shared/import/lines';
import {
  type Duplicate,
  type ImportAction,
  isFree,
  type LineDecision,
  type LineView,
  type PaymentCandidate,
} from '#shared/import/sessions';
import { typedInAnyMarks } from '#shared/typed-amount';
import { clamp, idOf, isPresent, text } from '#shared/values';
import { isSameAmount } from '../candidates/amounts';
import { billCandidates } from '../candidates/bills';
import type { DuplicateFinder } from '../candidates/duplicates';
import {
  type CandidateOptions,
  clearCandidate,
  describePayment,
  isPaidEarly,
  orderCandidates,
} from '../candidates/payments';
import { documentedKeys, type LedgerPayment } from './company-records';
import { awaitFirstBills, billsSoFar, heldFor, type Ledger, ledgerFor, memoOf } from './memo';
import { lineAt, linesOf, type SessionRow, sessionRow } from './session';
import { decisionOf, filesOf, type LineRow, lineRows, wantedLinks } from './tables';

/**
 * A search stops at 400 matches, taken in the ledger's order, and only then sorts them and keeps
 * 40. A match beyond the 400th is not shown, however well it would fit.
 */
const MOST_SEARCHED = 400;
const MOST_FOUND = 40;

/** What the lines of a session are looked at with. */
export interface Surroundings {
  session: SessionRow;
  lines: ImportLine[];
  /**
   * By the line's index. A line that has no row is undecided.
   */
  rows: ReadonlyMap<number, LineRow>;
  ledger: Ledger;
  findDuplicates: DuplicateFinder;
  bills: readonly BillRow[];
  /**
   * Its claims are a snapshot. Whoever writes decisions while going through the lines must add
   * each new claim, or two lines could get one payment.
   */
  options: CandidateOptions<LedgerPayment>;
}

/** The payments that lines have chosen, with the index of the line. */
export function claimedKeys(rows: ReadonlyMap<number, LineRow>): Map<string, number> {
  const claims = [...rows.values()].flatMap((row): [string, number][] => {
    const decision = decisionOf(row);
    // A line that enriches a held document may bring a payment along. A key left on any other
    // decision claims nothing.
    const mayClaim = decision?.action === 'match' || decision?.action === 'enrich';
    return mayClaim && decision.transferKey ? [[decision.transferKey, row.line_index]] : [];
  });
  return new Map(claims);
}

/**
 * Reads the decisions and the claims at one moment, without waiting. The bills are those loaded so
 * far, so a caller that depends on them must wait for them first. A caller that comes back for
 * every few lines passes `documented`, which saves reading it each time.
 */
export function surroundingsOf(session: SessionRow, ledger: Ledger, documented?: ReadonlySet<string>): Surroundings {
  const { id, managed_client_id: mcId } = session;
  const rows = lineRows(id);
  const hasSeveralBanks = scopeIds(mcId).length > 1;
  return {
    session,
    lines: linesOf(session),
    rows,
    ledger,
    findDuplicates: heldFor(session),
    bills: billsSoFar(session),
    options: {
      keyOf: ({ key }) => key,
      documented: documented ?? documentedKeys(mcId),
      claimed: claimedKeys(rows),
      // With a single bank its name would tell nothing, so it is left out.
      bankNameOf: ({ ownBankName }) => (hasSeveralBanks ? ownBankName : null),
    },
  };
}

/**
 * The order decides. A document held already comes before everything, or it would be imported
 * twice; a bill comes before cash and payments, since it is still to be paid. A held document that
 * would gain something from the line is enriched, otherwise the line is a duplicate.
 */
function suggest(line: ImportLine, { duplicates, bills, candidates }: Found): ImportAction {
  const held = duplicates.find(({ strength }) => strength === 'same');
  if (held) return held.adds.length > 0 ? 'enrich' : 'duplicate';
  if (bills.length > 0) return 'bill';
  if (line.paidWith === 'cash') return 'cash';
  return candidates.some(isFreeAndExact) || isPaidByOnly(line, candidates) ? 'match' : 'no-payment';
}

/**
 * Some invoices are paid in advance, and many exports don't say when one was due. The best payment is then its own where it is
 * of the very sum, and no other free one is: among rents and other regular payments it may be another invoice's.
 */
function isPaidByOnly(line: ImportLine, candidates: readonly PaymentCandidate[]): boolean {
  const [best] = candidates;
  // Two rents of 900, both free, give `another`, so neither is suggested on the sum alone. If the
  // best candidate is taken or of another sum, `only` is not `best`, and the answer is no as well.
  const [only, another] = candidates.filter((each) => isFree(each) && isSameAmount(line.total, each.amount));
  if (!only || another || only !== best || only.strength !== 'strong') return false;
  // Without a due date nothing speaks against an early payment; with one, the payment's day must
  // pass as early.
  return !line.dueDate || isPaidEarly(line, only.date);
}

type Found = Pick<LineView, 'duplicates' | 'bills' | 'candidates'>;

function isFreeAndExact(candidate: PaymentCandidate): boolean {
  return candidate.exact && isFree(candidate);
}

/** The payment decided on leads where a search brought it, or the line would seem to have another. */
function withDecided(
  line: ImportLine,
  candidates: PaymentCandidate[],
  decision: LineDecision | null,
  { ledger, options }: Surroundings,
): PaymentCandidate[] {
  // A payment that the search for the line found keeps its place in the list. One that the ledger
  // no longer has is left out, though the decision still names it.
  const decided = decision?.transferKey;
  if (!decided || candidates.some(({ key }) => key === decided)) return candidates;
  const payment = ledger.payments.find(({ key }) => key === decided);
  return payment ? [describeSearched(line, payment, options), ...candidates] : candidates;
}

/**
 * Works from what it is given and waits for nothing, so automatic acceptance can call it for
 * several lines within one transaction.
 */
export function viewOf(line: ImportLine, around: Surroundings): LineView {
  const { session, lines, rows, ledger, findDuplicates, bills, options } = around;
  const row = rows.get(line.index);
  const decision = decisionOf(row);
  const files = filesOf(row);
  const [file = null, ...furtherFiles] = files;
  const { fetching, fetchErrors } = memoOf(session.id);
  const fetchError = fetchErrors.get(line.index) ?? null;

  const wantedFiles = wantedLinks(line, row).length;
  const candidates = ledger.find(line, options);
  // A link still to be fetched counts as a file already, but a payment counts only if it is free
  // and exact.
  const has = { file: file !== null || wantedFiles > 0, payment: candidates.some(isFreeAndExact) };
  // Each file is looked up by its own hash, as any of them may be the one held. The same document
  // can therefore come up more than once, and is listed once below.
  const duplicates: Duplicate[] = [
    ...findDuplicates(line, file?.sha256, has),
    ...furtherFiles.flatMap(({ sha256 }) => findDuplicates(line, sha256, { ...has, file: true })),
  ];
  // Holds the candidates before the decided payment is added, so a payment picked by hand changes
  // neither the suggestion nor the clear match.
  const found = {
    duplicates: uniqueBy(duplicates, ({ invoiceId }) => invoiceId),
    bills: billCandidates(line, bills),
    candidates,
  };
  // A new attempt under way hides the error of the last one in the state, though `fileError` still
  // carries it.
  const withoutFile = fetching.has(line.index) ? 'fetching' : fetchError ? 'failed' : 'none';
  return {
    sessionId: session.id,
    index: line.index,
    total: lines.length,
    line,
    decision,
    file,
    files,
    fileState: file ? 'ok' : withoutFile,
    fileError: fetchError,
    wantedFiles,
    ...found,
    candidates: withDecided(line, candidates, decision, around),
    clear: clearCandidate(candidates),
    suggested: suggest(line, found),
  };
}

/** Remembers the line last shown. A page may name any. */
export function setCursor(sessionId: string, index: number): void {
  // An index below zero becomes 0. One past the end is stored as it is, and `lineView` brings it
  // back to the last line.
  const cursor = Math.max(0, idOf(index));
  const { id } = sessionRow(sessionId);
  sql('UPDATE import_sessions SET cursor = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?').run(cursor, id);
}

/** The line at the index, or the nearest there is. */
export async function lineView(sessionId: string, index: number): Promise<LineView> {
  const session = sessionRow(sessionId);
  const lines = linesOf(session);
  // Without lines the upper bound is -1, no line is found, and the error below is thrown.
  const line = lines[clamp(idOf(index), 0, lines.length - 1)];
  if (!line) throw new Error('This import has no lines.');
  if (session.status === 'open') setCursor(session.id, line.index);
  // The decisions are read only after both waits, so what was decided meanwhile is in the view.
  const [ledger] = await Promise.all([ledgerFor(session), awaitFirstBills(session)]);
  return viewOf(line, surroundingsOf(session, ledger));
}

/** The amount that a query names: "12,50" is 12.5, and "1,260.00" is 1260. Null for a text without one. */
function queriedAmount(query: string): number | null {
  // Letters, spaces and currency signs go first: "eur 12,50" leaves "12,50", which is 1250 cents.
  // The euro stands for two decimals, whatever the payment's currency.
  const cents = typedInAnyMarks(query.replace(/[^\d.,-]+/g, ''), 'EUR');
  return cents === null ? null : cents / 100;
}

function matchesQuery(payment: LedgerPayment, query: string, amount: number | null): boolean {
  // The sign is ignored, and the sum may be off by a thousandth, or by a cent up to 10: 1260 finds
  // about 1258.74 to 1261.26. The query must be in lower case already for the text below.
  if (amount !== null && Math.abs(Math.abs(payment.amount) - amount) <= Math.max(0.01, amount * 0.001)) return true;
  const { partnerName, merchant, narrative, reference, date } = payment;
  return [partnerName, merchant, narrative, reference, date].join(' ').toLowerCase().includes(query);
}

function searchWords(line: ImportLine, { direction }: LedgerPayment): string {
  if (direction === line.direction) return 'the expected direction';
  return direction === 'neutral' ? 'direction not stated' : 'the other direction';
}

/** A payment that was not found for the line, but looked for by the person. */
function describeSearched(
  line: ImportLine,
  payment: LedgerPayment,
  options: CandidateOptions<LedgerPayment>,
): PaymentCandidate {
  // A payment with a document is shown and marked, not hidden. Score and strength are set to the
  // lowest, so that looking for a payment never makes it seem a good match; `exact` compares the
  // sums alone.
  const described = describePayment(line, payment, options);
  const words = [searchWords(line, payment), described.documented ? 'already has an invoice or receipt' : null];
  const exact = isSameAmount(line.total, payment.amount);
  return { ...described, score: 0, exact, strength: 'weak', words: words.filter(isPresent) };
}

/** Any of the company's payments, by a name or an amount. */
export async function searchPayments(sessionId: string, index: number, query: string): Promise<PaymentCandidate[]> {
  const session = sessionRow(sessionId);
  const line = lineAt(session, index);
  if (!line) return [];
  const { ledger, options } = surroundingsOf(session, await ledgerFor(session));
  const wanted = text(query).trim().toLowerCase();
  const amount = queriedAmount(wanted);
  const found: PaymentCandidate[] = [];
  for (const payment of ledger.payments) {
    // An empty query lets every payment through, up to the limit.
    if (wanted && !matchesQuery(payment, wanted, amount)) continue;
    found.push(describeSearched(line, payment, options));
    if (found.length >= MOST_SEARCHED) break;
  }
  return orderCandidates(found, line.date).slice(0, MOST_FOUND);
}
