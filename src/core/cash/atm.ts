/** Cash drawn at an ATM is in no budget line until someone says, with receipts, what it paid for. */

import { statSync } from 'node:fs';
import { log } from '#core/base/log';
import { type Refusal, refusal } from '#core/base/refusal';
import { closedBooks } from '#core/budget/service-reports/lock';
import { allocsOf, lineOf } from '#core/budget/store';
import { placeByHand } from '#core/budget/store/writers';
import { attachLocalFile } from '#core/documents/transaction-links';
import { formerTxnIds } from '#core/ledger/bank-ids';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { sumBy } from '#shared/collections';
import { errorText } from '#shared/errors';
import { toCents } from '#shared/money';
import { joinPresent } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { isPositiveInteger, parseJson, record, text } from '#shared/values';
import { plainHundredths } from '#shared/written-money';
import { cashLinkedLines } from './book/linked-lines';
import { postedMoves } from './book/logged-moves';
import { announceChange } from './forecast/service';

/**
 * The limit is applied before settled withdrawals are left out, so the list can be shorter than
 * this.
 */
const NEWEST_LINES = 200;

export interface AtmLine {
  /** The bank line's program id. */
  target: string;
  /** "<managed client id>:<transfer id>" */
  transferId: string;
  on: string;
  /** In hundredths, whatever the currency. */
  minor: number;
  currency: string;
  what: string;
}

export interface AtmPart {
  line: string;
  amount_minor: number;
  /** A path on this Mac. */
  receipt: string;
}

interface WithdrawalRow {
  managed_client_id: number;
  transfer_id: string;
  qzid: string | null;
  date: string | null;
  amount: number | null;
  currency: string | null;
  data: string | null;
}

function newestWithdrawals(mcId: number): WithdrawalRow[] {
  const scope = scopeSql(mcId);
  return sql<WithdrawalRow>(`
    SELECT managed_client_id, transfer_id, qzid, date, amount, currency, data FROM bank_transactions
    WHERE ${scope.sql} AND direction = 'out' AND category = 'Cash & ATM' ORDER BY date DESC LIMIT ${NEWEST_LINES}
  `).all(...scope.args);
}

/** The withdrawals of which the log told that they went into a box, also where the cash book was never read. */
function boxedElsewhere(mcId: number): Set<string> {
  const topUps = postedMoves(mcId).filter(({ kind, txn }) => kind === 'top_up' && txn);
  return new Set(topUps.map(({ txn }) => text(txn).toLowerCase()));
}

/** Those that still wait, the newest first. What went into a cash box is accounted for there. */
export function atmLines(mcId: number): AtmLine[] {
  try {
    // Gathers first what already accounts for cash: lines placed by hand, links of the cash book,
    // and top-ups told by the log. A row is dropped when one of them knows it. A failed read is
    // logged and gives an empty list.
    const allocs = allocsOf(mcId);
    const boxed = cashLinkedLines(mcId);
    const boxedIds = boxedElsewhere(mcId);
    const formerIds = formerTxnIds(mcId);
    return newestWithdrawals(mcId).flatMap(({ qzid, date, ...row }) => {
      const isBoxed = boxed[txnKey(row.managed_client_id, row.transfer_id)];
      if (!qzid || !date || isBoxed) return [];
      // A bank line may have been placed under an id it had before, so its former ids are checked
      // too; otherwise the same cash would be offered a second time.
      const ids = [qzid, ...(formerIds.get(row.managed_client_id)?.(row.transfer_id) ?? [])];
      if (ids.some((id) => Object.hasOwn(allocs, id) || boxedIds.has(id))) return [];
      const { partnerName, reference, narrative } = record(parseJson(row.data));
      return {
        target: qzid,
        transferId: `${row.managed_client_id}:${row.transfer_id}`,
        on: date.slice(0, 10),
        minor: toCents(Math.abs(row.amount ?? 0)),
        currency: (row.currency || 'EUR').toUpperCase(),
        what: joinPresent([text(partnerName), text(reference) || text(narrative)]) || 'ATM withdrawal',
      };
    });
  } catch (error) {
    log.warn(`[cash] ATM lines: ${errorText(error, 120)}`);
    return [];
  }
}

/**
 * Null means that the parts may be recorded. Completeness is checked first, so the sum is taken
 * over whole positive amounts and no negative part can balance another. For a withdrawal of
 * 15,000, parts of 9,000 and 5,000 are refused, since 14,000 is not the full amount.
 */
function refusalOfParts(mcId: number, { minor }: AtmLine, parts: readonly AtmPart[]): Refusal | null {
  const isComplete = ({ line, amount_minor, receipt }: AtmPart) => line && receipt && isPositiveInteger(amount_minor);
  if (parts.length === 0 || !parts.every(isComplete))
    return refusal('Each line needs a budget line, an amount and its receipt.');
  const split = sumBy(parts, ({ amount_minor }) => amount_minor);
  if (split !== minor)
    return refusal(`The lines add up to ${plainHundredths(split)}, the withdrawal is ${plainHundredths(minor)}.`, 2889);
  // The plan may have changed since the person chose, so each line is looked up again.
  if (!parts.every(({ line }) => lineOf(mcId, line)))
    return refusal('A budget line of this list is not in the plan any more — choose it again.');
  return null;
}

function attachReceipts({ transferId }: AtmLine, parts: readonly AtmPart[]): void {
  // Cut at the first colon, so a transfer id that holds colons itself stays whole.
  const colon = transferId.indexOf(':');
  // A file that has gone is found before any is attached, so that trying again attaches none twice.
  for (const { receipt } of parts) statSync(receipt);
  for (const { receipt } of parts) {
    attachLocalFile(Number(transferId.slice(0, colon)), transferId.slice(colon + 1), receipt);
  }
}

/**
 * Records one withdrawal, split over budget lines. The wait for the closed books comes first:
 * after it nothing is awaited, so no other call can slip in between reading what still waits and
 * starting to place it. Once a withdrawal is placed, a second try for it no longer finds it in the
 * list and is refused.
 */
export async function atmRecord(
  mcId: number,
  target: string,
  parts: readonly AtmPart[],
): Promise<{ ok: true; recorded: number } | Refusal> {
  const refusalOn = await closedBooks(mcId);
  // Date, amount and currency are taken from the stored bank line and not from the caller.
  const withdrawal = atmLines(mcId).find((line) => line.target === target);
  if (!withdrawal) return refusal('This ATM cash is recorded already, or it is not this yacht’s.');
  const refused = refusalOn(withdrawal.on) ?? refusalOfParts(mcId, withdrawal, parts);
  if (refused) return refused;
  try {
    // Receipts go before the placing. If one cannot be attached, the catch answers with a refusal,
    // nothing is placed, and the cash still waits in the list.
    attachReceipts(withdrawal, parts);
    placeByHand(
      mcId,
      { target, currency: withdrawal.currency, amount_minor: withdrawal.minor },
      parts.map(({ line, amount_minor }) => {
        return { line, head: lineOf(mcId, line)?.body.head ?? null, funding: 'owner', amount_minor };
      }),
    );
  } catch (error) {
    return refusal(`Not recorded — ${errorText(error, 120)}`);
  }
  // Reached after success alone, since each refusal above returns first.
  announceChange(mcId);
  return { ok: true, recorded: parts.length };
}
