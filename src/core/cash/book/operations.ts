/** The service decides every right in the cash book, so none is checked here. */
import type { Operations, Sender } from '#bridge/operations';
import { allocsOf } from '#core/budget/store';
import { formerTxnIds, txnQzidOf } from '#core/ledger/bank-ids';
import type { AccountHolder } from '#core/statements/records';
import { listEntities, primaryOf } from '#core/store/companies';
import { orElse } from '#core/store/guarded';
import { SERVICE_NAME } from '#shared/addresses';
import type { BankLineKind } from '#shared/cash/move-kinds';
import { errorText } from '#shared/errors';
import { idOf, isRecord, record, text, textOrNull } from '#shared/values';
import { cashSwitches, probeCashBooks } from './background';
import { fleet } from './client/kept';
import { book, counts, moves, movesPage } from './client/reads';
import { type CashFailure, failure } from './client/request';
import * as writes from './client/writes';
import { cashLinkedLines } from './linked-lines';
import { cashBookPdf } from './statement';

const NO_PROGRAM_ID = `This bank line has no Tolvik ID yet — share the company with ${SERVICE_NAME} first`;
const RECORDED = 'This cash is on the budget’s lines already. Spent from a box as well, it would count twice';

/** Works on the company's primary managed client, and answers what is thrown as a failure. */
async function inBook<Result>(id: number, work: (mcId: number) => Promise<Result>): Promise<Result | CashFailure> {
  try {
    // The `await` keeps a rejected promise inside this `try`; returned bare, it would pass the
    // `catch` by. Resolving the id here as well turns a bad one into a failure too.
    return await work(primaryOf(idOf(id)));
  } catch (error) {
    return failure(errorText(error, 200));
  }
}

/**
 * Arguments arrive over the bridge, whatever their declared types say, so each is put through
 * `idOf`, `text`, `record` or a comparison before it is used. The writes then take their input as
 * partial.
 */
export const cashBookOperations = {
  cashSwitches: (_sender: Sender) => cashSwitches(),
  // The switches are read only after the forced probe has ended, so the answer includes what it
  // learned.
  cashProbe: (_sender: Sender) => probeCashBooks({ force: true }).then(cashSwitches),
  cashFleet: (_sender: Sender) => orElse([], () => fleet(listEntities().map(({ id, label }) => ({ mcId: id, label })))),
  // Like `cashFleet`, this answers from the copies kept on this Mac and has no `ok` in its result,
  // so it falls back on an empty value where the others answer a failure.
  cashLinkedLines: (_sender: Sender, id: number) => orElse({}, () => cashLinkedLines(primaryOf(idOf(id)))),

  // `inBook` passes only the managed client, so `fresh` stays false and callers that come together
  // share one read.
  cashBook: (_sender: Sender, id: number) => inBook(id, book),
  // With a cursor this is a single page as the service sent it, not kept. Without one, or with an
  // empty one, every page is read, the running balances are worked out, and the list is kept for
  // offline use.
  cashMoves: (_sender: Sender, id: number, box: string, cursor?: string | null) =>
    inBook(id, (mcId) => (cursor ? movesPage(mcId, text(box), text(cursor)) : moves(mcId, text(box)))),
  cashCounts: (_sender: Sender, id: number, box: string) => inBook(id, (mcId) => counts(mcId, text(box))),
  cashBookPdf: (_sender: Sender, id: number, box: string, month: string, holder?: AccountHolder | null) =>
    inBook(id, (mcId) => cashBookPdf(mcId, text(box), text(month), isRecord(holder) ? holder : null)),

  cashMoveAdd: (_sender: Sender, id: number, box: string, input: writes.MoveInput) =>
    inBook(id, (mcId) => writes.moveAdd(mcId, text(box), record(input))),
  cashExchange: (_sender: Sender, id: number, box: string, input: writes.ExchangeInput) =>
    inBook(id, (mcId) => writes.exchange(mcId, text(box), record(input))),
  cashMoveVoid: (_sender: Sender, id: number, box: string, move: string, reason: string) =>
    inBook(id, (mcId) => writes.moveVoid(mcId, text(box), text(move), text(reason))),
  // Only the exact word “approve” approves. Anything else that comes over the bridge is sent as a
  // decline.
  cashMoveDecide: (
    _sender: Sender,
    id: number,
    box: string,
    move: string,
    decision: 'approve' | 'decline',
    reason?: string,
  ) =>
    inBook(id, (mcId) =>
      writes.moveDecide(mcId, text(box), text(move), decision === 'approve' ? 'approve' : 'decline', text(reason)),
    ),
  cashCountAdd: (_sender: Sender, id: number, box: string, input: writes.CountInput) =>
    inBook(id, (mcId) => writes.countAdd(mcId, text(box), record(input))),
  // `id` names the company whose book is written, while `bankMc` is the managed client that holds
  // the bank line. The two can differ, so each is resolved by itself.
  cashBankLine: (_sender: Sender, id: number, box: string, bankMc: number, transferId: string, kind: BankLineKind) =>
    inBook(id, async (mcId) => {
      const txn = txnQzidOf(idOf(bankMc), text(transferId));
      if (!txn) return failure(NO_PROGRAM_ID);
      // A return goes out without the look at the budget that a top-up needs.
      if (kind === 'return') return writes.bankLine(mcId, text(box), txn, kind);
      // An allocation may still be stored under an id that the line had earlier, so those are
      // looked up along with the present one. A bank without former ids leaves just `txn`.
      const ids = [txn, ...(formerTxnIds(mcId).get(idOf(bankMc))?.(text(transferId)) ?? [])];
      const allocs = allocsOf(mcId);
      // One allocation under any of the ids is enough to refuse. Every kind but “return” gets
      // here, so the kind is written out as “top_up” and an unknown word is never passed on.
      return ids.some((id) => allocs[id]) ? failure(RECORDED) : writes.bankLine(mcId, text(box), txn, 'top_up');
    }),

  cashBoxCreate: (_sender: Sender, id: number, input: writes.BoxInput) =>
    inBook(id, (mcId) => writes.boxCreate(mcId, record(input))),
  // Without `opened` the rename skips its check for a colleague's newer name.
  cashBoxRename: (_sender: Sender, id: number, box: string, name: string, opened?: string | null) =>
    inBook(id, (mcId) => writes.boxRename(mcId, text(box), text(name), textOrNull(opened))),
  cashBoxClose: (_sender: Sender, id: number, box: string) => inBook(id, (mcId) => writes.boxClose(mcId, text(box))),
  cashBoxKeeper: (_sender: Sender, id: number, box: string, keeper: string) =>
    inBook(id, (mcId) => writes.boxKeeper(mcId, text(box), text(keeper))),
} satisfies Operations;
