import { SYNC_TYPES } from '#shared/log-types';
import type { Connection } from '../db';
import { addColumns } from './guards';

/** Tables that hold the log's bodies as they came, by their object's id. */
const BODIES = ['prov_items', 'prov_locations', 'prov_suppliers', 'budget_v2_allocs', 'budget_v2_reserve'];

const EDITED = Object.entries(SYNC_TYPES)
  .filter(([, { conflict }]) => conflict === 'lww')
  .map(([type]) => `'${type}'`)
  .join(', ');

/** A row of another revision holds a change that the log does not have yet. */
function fillFrom(source: string): string {
  return `UPDATE sync_objects SET state = source.state FROM (${source}) AS source
    WHERE source.object = sync_objects.object AND source.rev = sync_objects.rev
      AND sync_objects.state IS NULL AND sync_objects.deleted = 0;`;
}

/**
 * What people edit is joined with what others wrote, by the last state that both had seen. Earlier releases did not keep
 * that, so it is taken once from the tables, or else the first conflict would have nothing to go by.
 */
const FILL = `
  UPDATE sync_objects SET state = sent.body FROM entries_outbox AS sent
  WHERE sent.company_uid = sync_objects.company_uid AND sent.object = sync_objects.object AND sent.evt = sync_objects.evt
    AND sync_objects.state IS NULL AND sync_objects.deleted = 0 AND sync_objects.type IN (${EDITED});
  ${BODIES.map((table) => fillFrom(`SELECT qzid AS object, rev, body AS state FROM ${table}`)).join('\n')}
  ${fillFrom(`SELECT 'qz:rec:' || lower(note_id) AS object, rev,
    json_object('record_id', note_id, 'body', body, 'deleted', json('false')) AS state FROM transaction_notes`)}
  ${fillFrom(`SELECT 'qz:rec:' || lower(record_id) AS object, rev,
    json_object('record_id', record_id, 'kind', kind, 'parent_id', parent_id, 'body', json(body)) AS state
    FROM records WHERE json_valid(body)`)}
  UPDATE entries_outbox SET (made_on, base) = (
    SELECT coalesce(max(rev), 0), max(iif(deleted, NULL, state)) FROM sync_objects AS logged
    WHERE logged.company_uid = entries_outbox.company_uid AND logged.object = entries_outbox.object
  ) WHERE status = 'queued' AND type IN (${EDITED});
`;

/** It reads the tables of several features, so it comes after them. */
export function migrateKeptStates(connection: Connection): void {
  addColumns(connection, 'entries_outbox', { made_on: 'INTEGER', base: 'TEXT' }, FILL);
}
