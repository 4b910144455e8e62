/** Which bank lines the cash book mirrors, from the kept copies alone. */
import { formerTxnIds } from '#core/ledger/bank-ids';
import { entityMcIds } from '#core/store/companies';
import { sql } from '#core/store/db';
import { BANK_LINE_KINDS, type BankLineKind } from '#shared/cash/move-kinds';
import { txnKey } from '#shared/txn-key';
import { isOneOf } from '#shared/values';
import { bookUidOf, cachedBook, cachedMoves } from './client/kept';

/** The kind of the move that mirrors each line, by `txnKey`. */
export type LinkedLines = Partial<Record<string, BankLineKind>>;

interface LinkedMove {
  kind: BankLineKind;
  /** The bank line's day. */
  date: string;
}

/**
 * Collects the moves that name a bank line, keyed by that id in lower case. A box whose moves were
 * never kept on this Mac adds nothing, and of two moves that name the same line the later one in
 * the list wins.
 */
function movesByProgramId(uid: string): Map<string, LinkedMove> {
  const moves = new Map<string, LinkedMove>();
  for (const box of cachedBook(uid)?.book.boxes ?? []) {
    for (const { txn, state, kind, date } of cachedMoves(uid, box.id)) {
      if (txn && state !== 'void' && isOneOf(kind, BANK_LINE_KINDS)) moves.set(txn.toLowerCase(), { kind, date });
    }
  }
  return moves;
}

/** The lines that their moves name by an id from before their bank's connection uid was retired. */
function linkedByFormerIds(mcId: number, moves: Map<string, LinkedMove>): LinkedLines {
  // Former ids are worked out line by line through `idsOf`, so the query first narrows the lines
  // to the days of the moves. A line is found only if its date equals that of some move.
  const days = JSON.stringify([...moves.values()].map(({ date }) => date));
  const linked: LinkedLines = {};
  for (const [bank, idsOf] of formerTxnIds(mcId)) {
    const lines = sql<string>(`
      SELECT transfer_id FROM bank_transactions
      WHERE managed_client_id = ? AND date IN (SELECT value FROM json_each(?))
    `).pluck();
    for (const line of lines.all(bank, days)) {
      const id = idsOf(line).find((former) => moves.has(former));
      if (id) linked[txnKey(bank, line)] = moves.get(id)?.kind;
    }
  }
  return linked;
}

export function cashLinkedLines(mcId: number): LinkedLines {
  const uid = bookUidOf(mcId);
  const moves = uid ? movesByProgramId(uid) : null;
  // Covers both a company without a uid and a book without linked moves, and spares the queries.
  if (!moves?.size) return {};
  const lines = sql<{ bank: number; id: string; qzid: string }>(`
    SELECT managed_client_id AS bank, transfer_id AS id, qzid FROM bank_transactions
    WHERE qzid IN (SELECT value FROM json_each(?))
  `).all(JSON.stringify([...moves.keys()]));
  const banks = entityMcIds(mcId);
  // The query looks through the lines of every managed client, so those outside this company's
  // entities are dropped here.
  const own = lines.filter(({ bank }) => banks.includes(bank));
  const current = own.map(({ bank, id, qzid }) => [txnKey(bank, id), moves.get(qzid)?.kind]);
  // The current ids are spread last, so they win where a line is also found by a former id.
  return { ...linkedByFormerIds(mcId, moves), ...Object.fromEntries(current) };
}
