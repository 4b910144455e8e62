/** A lane is one bank connection's facts in the outbox. It is stopped while the bank's ownership is in doubt. */
import { sql } from '#core/store/db';
import { REQUEUE_SQL, tellQueued } from './rows';

export const BANK_FACT_TYPES = ['bank', 'account', 'card', 'txn'] as const;

/** The answer codes with which the service refuses a bank's facts for its ownership. */
export const BANK_STOP_CODES = [2280, 2281, 2290, 2291] as const;

export interface Lane {
  uid: string;
  conn: string | null;
}

const IN_LANE = `company_uid = ? AND type IN (${BANK_FACT_TYPES.map((type) => `'${type}'`).join(', ')})
  AND json_extract(body, '$.connection_uid') IS ?`;

/** Conditions to append to a WHERE clause. A stopped lane's deletions still go out. */
export function stoppedLanesSql(lanes: readonly Lane[]): { sql: string; args: (string | null)[] } {
  return {
    sql: ` AND NOT (op <> 'delete' AND ${IN_LANE})`.repeat(lanes.length),
    args: lanes.flatMap(({ uid, conn }) => [uid.toLowerCase(), conn]),
  };
}

/** Puts back the rows that were refused for the bank's ownership, and answers how many. */
export function requeueStoppedLane(uid: string, conn: string | null): number {
  const companyUid = uid.toLowerCase();
  const requeue = sql(`${REQUEUE_SQL} AND code IN (${BANK_STOP_CODES.join(', ')}) AND ${IN_LANE}`);
  const { changes } = requeue.run(companyUid, conn);
  if (changes > 0) tellQueued(companyUid);
  return changes;
}
