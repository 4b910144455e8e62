import { UNFUNDED_STATE } from '#shared/bank-records';
import { get } from './managed-clients';

/**
 * A further condition on the transactions of some banks: that the money has left. What waits in Wise to be paid for has
 * not, although it is in the ledger. No other bank's rows are looked into, which would cost the queries their indexes.
 */
export function hasLeftSql(mcIds: readonly number[]): string {
  const atWise = mcIds.filter((id) => get(id)?.bank_kind === 'wise');
  if (atWise.length === 0) return '';
  return ` AND NOT (managed_client_id IN (${atWise.join(', ')}) AND instr(data, '"state":"${UNFUNDED_STATE}'))`;
}
