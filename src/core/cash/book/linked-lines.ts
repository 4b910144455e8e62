/** Which bank lines the cash book mirrors, from the kept copies alone. */
import { entityMcIds } from '#core/store/companies';
import { sql } from '#core/store/db';
import { BANK_LINE_KINDS, type BankLineKind } from '#shared/cash/move-kinds';
import { txnKey } from '#shared/txn-key';
import { isOneOf } from '#shared/values';
import { bookUidOf, cachedBook, cachedMoves } from './client/kept';

/** The kind of the move that mirrors each line, by `txnKey`. */
export type LinkedLines = Partial<Record<string, BankLineKind>>;

function kindsByProgramId(uid: string): Map<string, BankLineKind> {
  const kinds = new Map<string, BankLineKind>();
  for (const box of cachedBook(uid)?.book.boxes ?? []) {
    for (const { txn, state, kind } of cachedMoves(uid, box.id)) {
      if (txn && state !== 'void' && isOneOf(kind, BANK_LINE_KINDS)) kinds.set(txn.toLowerCase(), kind);
    }
  }
  return kinds;
}

export function cashLinkedLines(mcId: number): LinkedLines {
  const uid = bookUidOf(mcId);
  const kinds = uid ? kindsByProgramId(uid) : null;
  if (!kinds?.size) return {};
  const lines = sql<{ bank: number; id: string; qzid: string }>(`
    SELECT managed_client_id AS bank, transfer_id AS id, qzid FROM bank_transactions
    WHERE qzid IN (SELECT value FROM json_each(?))
  `).all(JSON.stringify([...kinds.keys()]));
  const banks = entityMcIds(mcId);
  const own = lines.filter(({ bank }) => banks.includes(bank));
  return Object.fromEntries(own.map(({ bank, id, qzid }) => [txnKey(bank, id), kinds.get(qzid)]));
}
