/** Invites a person on the payroll to the crew's phone app, and finds them again once they have signed in there. */
import { assertCan, personModeFor } from '#core/identity/access';
import { type Answer, personCall } from '#core/network/client';
import { uidOf } from '#core/network/company-calls';
import { companyUrl } from '#core/network/endpoint';
import { isOnline } from '#core/network/installation';
import { markDirtyLazy, sharePayrollChange } from '#core/sharing/changed';
import { queueRecordRows } from '#core/sharing/records';
import { sql, transaction } from '#core/store/db';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { NO_INTERNET } from '#shared/errors';
import { hasEmailShape } from '#shared/text';
import { type JsonRecord, lowerOrNull, record, records, trimmedOrNull } from '#shared/values';
import { updateRow } from '../rows';
import { crewAccess } from './access';
import { employeeRow, NOT_ON_PAYROLL, type Row } from './rows';

const TABLE = 'payroll_employees';

/**
 * `personUid` is null when the service accepted the invitation but named no person.
 */
type Invited = { ok: true; personUid: string | null } | { ok: false; error: string };

/** Null unless the company is worked as a signed-in person. */
function signedInUid(mcId: number): string | null {
  return personModeFor(mcId) ? lowerOrNull(uidOf(mcId)) : null;
}

/** Null when the request could not be made. */
function ask(uid: string, path: string, payload?: JsonRecord): Promise<Answer | null> {
  // A payload makes it a POST. Only a request that fails outright becomes null; an error status
  // still comes back as an answer for the caller to judge.
  return personCall(payload ? 'POST' : 'GET', companyUrl(uid, path), uid, payload).catch(() => null);
}

/**
 * A missing payroll right throws, while the other refusals come back as text to show. They are all
 * checked before the request, so none of them sends an invitation.
 */
export async function inviteToVarnholt(mcId: number, employeeId: number, givenEmail: unknown): Promise<Invited> {
  const refused = (error: string): Invited => ({ ok: false, error });
  assertCan(mcId, 'payroll.run');
  const employee = employeeRow(mcId, employeeId);
  if (!employee) return refused(NOT_ON_PAYROLL);
  // A typed address goes before the one on file. With neither, the empty text fails the shape
  // check.
  const email = lowerOrNull(givenEmail) ?? lowerOrNull(employee.email) ?? '';
  if (!hasEmailShape(email)) return refused('Their e-mail address first — Tolvik sends the invitation there.');
  const uid = signedInUid(mcId);
  if (!uid) return refused('Sign in to Tolvik to invite people to Mossbinder.');
  // The right to run payroll is not enough here, so somebody can pass `assertCan` and still be
  // refused.
  if (!crewAccess(mcId).admin) {
    return refused('Inviting people is for the company’s Owners and Managers — ask one of them to invite them.');
  }

  const answer = await ask(uid, 'people/invite', { email, role: 'crew', title: trimmedOrNull(employee.role) });
  if (!answer) return refused(NO_INTERNET);
  const { status, message, data } = answer;
  if (status < 200 || status > 299) return refused(message || `${SERVICE_NAME} answered ${status}`);

  const personUid = lowerOrNull(record(data).person_uid);
  // `email` is filled only where it was empty, and a null `personUid` keeps the uid on file. The
  // company is not in the condition because `employeeRow` has already looked the employee up
  // within it.
  sql(
    `UPDATE payroll_employees SET invited_email = @email, invited_at = @at, person_uid = coalesce(@personUid, person_uid),
       email = coalesce(nullif(email, ''), @email), updated_at = CURRENT_TIMESTAMP
     WHERE id = @employeeId`,
  ).run({ email, at: nowIso(), personUid, employeeId });
  sharePayrollChange(mcId);
  return { ok: true, personUid };
}

function activeEmployees(mcId: number): Row[] {
  return sql<Row>(`SELECT * FROM payroll_employees WHERE managed_client_id = ? AND status = 'active'`).all(mcId);
}

/** Finds an employee among the company's active members: by an address of theirs, else by the uid on file. */
function memberFinder(members: JsonRecord[]): (employee: Row) => string | undefined {
  const byEmail = new Map<string | null, string>();
  const byUid = new Map<string | null, string>();
  for (const member of members) {
    const person = record(member.person);
    const uid = lowerOrNull(person.uid);
    // Invited or former members are passed over, so a link means that the person is active in the
    // company.
    if (member.status !== 'active' || !uid) continue;
    byUid.set(uid, uid);
    for (const { email } of records(person.emails)) {
      const address = lowerOrNull(email);
      if (address) byEmail.set(address, uid);
    }
  }
  // Addresses come first, so if an employee's address now belongs to another member, that member's
  // uid replaces the one on file. A missing address is looked up as null, which is not a key in
  // either map.
  return ({ email, invited_email, person_uid }) =>
    byEmail.get(lowerOrNull(email)) ?? byEmail.get(lowerOrNull(invited_email)) ?? byUid.get(lowerOrNull(person_uid));
}

/** Answers how many people it linked. A link is never removed. */
export async function linkCrewPeople(mcId: number): Promise<number> {
  const uid = signedInUid(mcId);
  // With nobody to link, no request is made.
  if (!uid || !isOnline() || activeEmployees(mcId).length === 0) return 0;
  const answer = await ask(uid, 'people');
  if (answer?.status !== 200) return 0;

  const memberOf = memberFinder(records(record(answer.data).members));
  // The employees are read again, because rows may have changed while the request was under way.
  const links = activeEmployees(mcId).flatMap((employee) => {
    const person_uid = memberOf(employee);
    const linkedAt = trimmedOrNull(employee.linked_at);
    // A uid stored by the invitation is not a link yet: without `linked_at` the employee still
    // gets one here. If the uid changes later, the first link time is kept.
    if (!person_uid || (linkedAt && person_uid === lowerOrNull(employee.person_uid))) return [];
    return [{ id: employee.id, person_uid, linked_at: linkedAt ?? nowIso() }];
  });
  if (links.length === 0) return 0;
  // The links and their queued records are stored together, so a failure cannot leave a link that
  // the other devices are not told of.
  transaction(() => {
    // `updated_at` stays: a link is no edit, and must not win over one of another Mac that the vault still brings.
    for (const { id, ...link } of links) updateRow(TABLE, mcId, id, link);
    queueRecordRows(mcId, 'payroll_');
  });
  markDirtyLazy(mcId, 'payroll');
  return links.length;
}
