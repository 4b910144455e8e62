/** Takes in the crew's records from elsewhere: into the payroll kept here, or else into a cache that is only shown. */
import { randomUUID } from 'node:crypto';
import { log } from '#core/base/log';
import { uidOf } from '#core/network/company-calls';
import { recordIdFor } from '#core/network/keys';
import { markDirtyLazy } from '#core/sharing/changed';
import { adoptNetworkRecord } from '#core/sharing/records/adopt';
import { holderOf, type ReceivedRecord } from '#core/sharing/records/state';
import { sql, transaction } from '#core/store/db';
import { CERTIFICATE_STATUSES } from '#shared/crew';
import { errorText } from '#shared/errors';
import { idOf, isOneOf, isUuid, type JsonRecord, lowerOrNull, oneOf, trimmedOrNull } from '#shared/values';
import { insertRow, updateRow } from '../rows';
import { crewAccess, usesLocalPayroll } from './access';
import { certificateColumns, certificateFields, certificateRow, employeeRow, type Row } from './rows';

const TABLE = 'payroll_certificates';
const CERTIFICATE = 'crew_certificate';

export const CREW_KINDS = ['crew_profile', CERTIFICATE] as const;

/** Keeps a record's highest revision. A deletion stays as a row, so that a lower revision cannot bring it back. */
function cacheRecord(mcId: number, { record_id, kind, rev, body, deleted_at, updated_at }: ReceivedRecord): boolean {
  if (!record_id || !isOneOf(kind, CREW_KINDS)) return false;
  const { changes } = sql(
    `INSERT INTO crew_cache (record_id, managed_client_id, kind, body, rev, deleted_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (record_id) DO UPDATE
       SET body = excluded.body, rev = excluded.rev, deleted_at = excluded.deleted_at, updated_at = excluded.updated_at
       WHERE excluded.rev > crew_cache.rev`,
  ).run(record_id, mcId, kind, JSON.stringify(body), rev, deleted_at, updated_at);
  return changes > 0;
}

/** The id of the company's row that is shared under a record id, or 0. */
function rowIdBehind(mcId: number, kind: string, recordId: string | null): number {
  const holder = recordId ? holderOf(recordId) : null;
  return holder?.managed_client_id === mcId && holder.kind === kind ? idOf(holder.local_id) : 0;
}

function holderOfCertificate(mcId: number, body: JsonRecord): Row | undefined {
  const byPerson = sql<Row>('SELECT * FROM payroll_employees WHERE managed_client_id = ? AND lower(person_uid) = ?');
  const employeeId = rowIdBehind(mcId, 'payroll_employee', trimmedOrNull(body.employee_record_id));
  return employeeRow(mcId, employeeId) ?? byPerson.get(mcId, lowerOrNull(body.person_uid));
}

/** A row from before the vault is shared under its row id, which another Mac may have given to another certificate. */
function ownCertificateOfRecord(mcId: number, { record_id, body }: ReceivedRecord, employee?: Row): Row | undefined {
  const linked = certificateRow(mcId, rowIdBehind(mcId, CERTIFICATE, record_id));
  const companyUid = uidOf(mcId);
  if (linked || !companyUid || !employee) return linked;
  return sql<Row>(
    `SELECT * FROM payroll_certificates WHERE managed_client_id = ? AND employee_id = ? AND type = ?
       AND network_record_id IS NULL AND coalesce(vault_uid, '') = ''`,
  )
    .all(mcId, employee.id, certificateFields(body).type)
    .find(({ id }) => recordIdFor(companyUid, CERTIFICATE, String(id)) === record_id);
}

function knownCertificate(mcId: number, copy: ReceivedRecord, employee?: Row): Row | undefined {
  const named = sql<Row>(
    'SELECT * FROM payroll_certificates WHERE managed_client_id = ? AND (network_record_id = ? OR vault_uid = ?)',
  ).get(mcId, copy.record_id, trimmedOrNull(copy.body.uid));
  return named ?? ownCertificateOfRecord(mcId, copy, employee);
}

/**
 * A certificate that another Mac filed also comes by the vault, with its scan. The row made from its record only keeps
 * its place: were it the later of the two, it would win, and the scan would be lost on every device.
 */
function vaultIdentity({ uid }: JsonRecord): Record<string, string> {
  return isUuid(uid) ? { vault_uid: uid, updated_at: '1970-01-01 00:00:00' } : { vault_uid: randomUUID() };
}

function factsIn(body: JsonRecord) {
  return { ...certificateColumns(body), file_sha256: trimmedOrNull(body.file_sha256) };
}

function decisionIn({ confirmed_by, confirmed_at }: JsonRecord) {
  return { confirmed_by: trimmedOrNull(confirmed_by), confirmed_at: trimmedOrNull(confirmed_at) };
}

/**
 * Of a certificate that is known here, only the decision is taken. One that its owner has sent, and now changed, waits for a
 * decision again, which must be about what they say now.
 */
function decideKnown(mcId: number, known: Row, body: JsonRecord, isNews: boolean): number | null {
  const status = oneOf(body.status, CERTIFICATE_STATUSES);
  const isChangedByOwner = status === 'pending' && known.added_by === 'crew' && isNews;
  if (!status || (status === known.status && !isChangedByOwner)) return null;
  // `updated_at` stays: this is no edit, and must not win over one that another Mac has made and the vault still brings.
  updateRow(TABLE, mcId, known.id, { status, ...decisionIn(body), ...(isChangedByOwner && factsIn(body)) });
  return known.id;
}

function addUnknown(mcId: number, recordId: string, body: JsonRecord, employee: Row | undefined): number | null {
  // One that was removed here comes back with the vault, which tells the person.
  const isRemovedHere = isUuid(body.uid) && Boolean(holderOf(recordId)?.deleted_at);
  if (!employee || isRemovedHere) return null;
  return insertRow(TABLE, mcId, {
    ...vaultIdentity(body),
    employee_id: employee.id,
    ...factsIn(body),
    status: oneOf(body.status, CERTIFICATE_STATUSES) ?? 'pending',
    added_by: body.added_by === 'payroll' ? 'payroll' : 'crew',
    person_uid: trimmedOrNull(body.person_uid),
    ...decisionIn(body),
    network_record_id: recordId,
  });
}

function adoptCertificate(mcId: number, copy: ReceivedRecord): boolean {
  const { record_id, kind, rev, body } = copy;
  if (!record_id || kind !== CERTIFICATE || copy.deleted_at) return false;
  // Stored records are handed over again at each launch, and must not undo a decision or a removal that is still unsent.
  const knownRev = holderOf(record_id)?.rev ?? 0;
  if (rev < knownRev) return false;

  const employee = holderOfCertificate(mcId, body);
  const known = knownCertificate(mcId, copy, employee);
  const taken = known ? decideKnown(mcId, known, body, rev > knownRev) : addUnknown(mcId, record_id, body, employee);
  if (taken === null) return false;
  adoptNetworkRecord(mcId, TABLE, CERTIFICATE, taken, record_id, rev);
  return true;
}

/** All or none. Answers how many changed something here. */
export function takeIn(mcId: number, copies: readonly ReceivedRecord[], isLocal: boolean): number {
  const take = isLocal ? adoptCertificate : cacheRecord;
  const taken = transaction(() => copies.filter((copy) => take(mcId, copy)).length);
  if (isLocal && taken > 0) markDirtyLazy(mcId, 'payroll');
  return taken;
}

/** For the records that the sync log brings. It never fails. */
export function importCrewRecords(mcId: number, copies: readonly ReceivedRecord[]): number {
  try {
    const access = crewAccess(mcId);
    return access.crew ? takeIn(mcId, copies, usesLocalPayroll(mcId, access)) : 0;
  } catch (error) {
    log.warn(`[crew] mc=${mcId}: from the log — ${errorText(error, 200)}`);
    return 0;
  }
}
