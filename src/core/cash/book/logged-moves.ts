/** The cash moves of which the company's log has told. Every device has them, also one that never read the cash book. */
import { keptStates } from '#core/sharing/objects';
import { primaryOf } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';
import { minorToHundredths } from '#shared/money';
import { trimmedOrNull } from '#shared/values';
import { type CashMove, parseMove } from './records';

export interface LoggedMove extends CashMove {
  /** The provisioning order that the move pays. */
  order: string | null;
}

/** In hundredths, what a move itself has paid of its order. One that names a bill pays that, which stands for the order. */
export function paidOfOrder({ order, bill, amountMinor, currency, date }: LoggedMove) {
  if (!order || bill || amountMinor >= 0) return null;
  return { order, amount_minor: minorToHundredths(-amountMinor, currency), currency, cash_on: date };
}

/** Those that changed a box: none that is void, or that still waits for an approval. */
export function* postedMoves(mcId: number): Generator<LoggedMove> {
  for (const { object, state } of keptStates(companyUidOf(primaryOf(mcId)), 'cash.move')) {
    const move = parseMove({ ...state, id: object });
    if (move?.state === 'posted') yield { ...move, order: trimmedOrNull(state.order) };
  }
}
