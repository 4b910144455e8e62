/** What a managed client's rows say about the need for a pass. */
import { sha256Hex } from '#core/base/hash';
import { sql } from '#core/store/db';
import { orElse } from '#core/store/guarded';
import { sumBy } from '#shared/collections';
import { text } from '#shared/values';

/**
 * Each query binds the client under this one name, so the fragment can also stand inside a
 * subquery.
 */
const OF_CLIENT = 'managed_client_id = @mcId';
const LAST_ID = 'coalesce(max(id), 0)';
const LAST_REV = 'coalesce(max(rev), 0)';
const LAST_UPDATE = 'max(updated_at)';
/**
 * Lets a changed status show in tables whose figures hold no update time: a status going from 5
 * letters to 8 moves the sum by 3.
 */
const STATUS_LENGTH = 'coalesce(sum(length(status)), 0)';

/** Each is a table, the figures that move when it is edited, and the rows that count. */
const SUMMARIES: [table: string, figures: string, rows?: string][] = [
  ['bank_transactions', `count(*), ${LAST_UPDATE}, coalesce(sum(length(category)), 0)`],
  ['document_links', `count(*), ${LAST_ID}, count(*) FILTER (WHERE status = 'active')`],
  ['parsed_invoices', 'count(*), max(parsed_at), max(vision_parsed_at)'],
  ['transaction_notes', `count(*), ${LAST_UPDATE}`],
  ['budget_plans', `${LAST_REV}, ${LAST_UPDATE}`],
  [
    'counterparties',
    'count(*), max(enriched_at)',
    `tolvik_uid IN (SELECT counterparty_uid FROM bank_transactions WHERE ${OF_CLIENT})`,
  ],
  ['company_profile', `${LAST_REV}, ${LAST_UPDATE}`],
  ['company_documents', `count(*), ${LAST_UPDATE}, count(hosted_url)`],
  ['payroll_employees', `count(*), ${LAST_UPDATE}`],
  ['payroll_contracts', `count(*), ${LAST_UPDATE}, ${STATUS_LENGTH}`],
  ['payroll_runs', `count(*), ${LAST_ID}, max(approved_at), ${STATUS_LENGTH}`],
  ['payroll_payslips', `count(*), ${LAST_ID}, ${STATUS_LENGTH}, count(document_id)`],
  ['payroll_settlements', `count(*), ${LAST_ID}, ${STATUS_LENGTH}`],
  ['payroll_providers', `count(*), ${LAST_UPDATE}`],
  ['outgoing_payments', `count(*), ${LAST_ID}, ${STATUS_LENGTH}, max(executed_at)`],
  ['records', 'count(*), coalesce(sum(rev), 0), count(*) FILTER (WHERE synced_rev < rev)'],
];

/**
 * Each query must yield a single number. The outbox is counted by distinct entity, so five queued
 * edits of one record count as one change.
 */
const WAITING = [
  `SELECT count(*) FROM hosted_documents WHERE ${OF_CLIENT} AND uploaded = 0`,
  `SELECT count(*) FROM records WHERE ${OF_CLIENT} AND synced_rev < rev`,
  `SELECT count(*) FROM (SELECT DISTINCT entity, entity_id FROM sync_outbox WHERE ${OF_CLIENT})`,
  `SELECT count(*) FROM access_event_outbox WHERE ${OF_CLIENT}`,
];

/** One text for each table, "x" where it cannot be read. */
export function summaries(mcId: number): string[] {
  // Tables without a clause of their own are narrowed by client. Each is read under its own guard,
  // so one unreadable table does not spoil the others.
  return SUMMARIES.map(([table, figures, rows = OF_CLIENT]) =>
    orElse('x', () => {
      // Raw mode gives the figures as a plain array in the order of the select, which the join
      // below relies on.
      const values = sql<unknown[]>(`SELECT ${figures} FROM ${table} WHERE ${rows}`).raw().get({ mcId }) ?? [];
      return values.map((value) => text(value)).join(':');
    }),
  );
}

/**
 * The order of SUMMARIES is part of the result, so reordering or adding a table changes the
 * fingerprint although no row did. So does a table that turns from unreadable to readable, since
 * its "x" gives way to figures.
 */
export function fingerprint(mcId: number): string {
  return sha256Hex(summaries(mcId).join('|')).slice(0, 24);
}

/** How many changes wait on this Mac. */
export function keptHere(mcId: number): number {
  // A queue that cannot be read adds 0. With 2 documents, 3 records, 1 outbox entity and an
  // unreadable register, the answer is 6.
  return sumBy(WAITING, (query) => orElse(0, () => sql<number>(query).pluck().get({ mcId }) ?? 0));
}
