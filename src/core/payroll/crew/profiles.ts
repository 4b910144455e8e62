/** One profile for each of the crew: from the payroll kept here, or else from the service's records, which hold no pay. */
import { recordAccessEvent } from '#core/bank/access-events';
import { sql } from '#core/store/db';
import { SERVICE_NAME } from '#shared/addresses';
import {
  type ContractSummary,
  type CrewAccess,
  type CrewOverview,
  type CrewProfile,
  type PayslipSummary,
  type RenewalRow,
  withoutRenewed,
} from '#shared/crew';
import { localDay } from '#shared/days';
import { maskIban } from '#shared/iban';
import { compareText } from '#shared/text';
import { type JsonRecord, oneOf, parseJson, record, text, trimmedOrNull } from '#shared/values';
import { listContracts } from '../contracts';
import { crewAccess, NO_CREW_ACCESS, usesLocalPayroll } from './access';
import { listCertificates } from './certificates';
import { certificateFacts, dayOrNull, isOnThisMac, type Row } from './rows';

/**
 * Serves an employee's row and a cached record's body alike, because both use the same snake_case
 * names. Blank text comes out as null, so the two sources look the same to whoever reads the
 * profile.
 */
function personFacts(source: JsonRecord) {
  return {
    role: trimmedOrNull(source.role),
    nationality: trimmedOrNull(source.nationality),
    email: trimmedOrNull(source.email),
    phone: trimmedOrNull(source.phone),
    dateOfBirth: dayOrNull(source.date_of_birth),
    personUid: trimmedOrNull(source.person_uid),
    invitedEmail: trimmedOrNull(source.invited_email),
    invitedAt: trimmedOrNull(source.invited_at),
  };
}

/** The latest start first. */
function contractsOf(mcId: number, employeeId: number): ContractSummary[] {
  // The company's contracts are all read and then narrowed to one employee. Handing the other
  // contract's start to compareText first is what turns the order round. The file's path stays
  // behind: hasFile tells only whether it exists on disk now, so a contract whose file was moved
  // away shows none.
  return listContracts(mcId)
    .filter((contract) => contract.employeeId === employeeId)
    .sort((one, other) => compareText(other.startDate, one.startDate))
    .map(({ id, role, startDate, endDate, status, monthlyAmount, currency, basis, contractFilePath }) => ({
      id,
      role,
      startDate,
      endDate,
      status,
      monthlyAmount,
      currency,
      basis,
      hasFile: isOnThisMac(contractFilePath),
    }));
}

/** The last twelve. */
function payslipsOf(mcId: number, employeeId: number): PayslipSummary[] {
  // A payslip is tied to the employee through its contract, which is also where the company is
  // checked. Dividing by 100.0 keeps the cents: 123456 gives 1234.56, where SQLite's whole-number
  // division by 100 would give 1234. The slip's id settles the order within one period, and a
  // status other than issued or paid reads as computed.
  return sql<Omit<PayslipSummary, 'hasPdf'> & { pdfPath: string | null }>(
    `SELECT slip.id, period, net_cents / 100.0 AS net, slip.currency, slip.status, ref, pdf_path AS pdfPath
     FROM payroll_payslips AS slip JOIN payroll_contracts AS contract ON contract.id = slip.contract_id
     WHERE contract.managed_client_id = ? AND contract.employee_id = ? ORDER BY period DESC, slip.id DESC LIMIT 12`,
  )
    .all(mcId, employeeId)
    .map(({ pdfPath, status, ...payslip }) => ({
      ...payslip,
      status: oneOf(status, ['issued', 'paid']) ?? 'computed',
      hasPdf: isOnThisMac(pdfPath),
    }));
}

/**
 * Needs a row from employees(), which works out has_left; without that value the person would
 * count as active. The masked IBAN asks for pay access alone, contracts and payslips also for an
 * opened profile, which spares the overview two queries for each person. Null there means they
 * were not given, an empty list that there are none.
 */
function profileFromEmployee(mcId: number, employee: Row, { pay }: CrewAccess, isOpened: boolean): CrewProfile {
  const { id } = employee;
  return {
    key: `emp:${id}`,
    employeeId: id,
    name: text(employee.full_name),
    ...personFacts(employee),
    ibanMasked: pay ? maskIban(text(employee.iban)) : null,
    linkedAt: trimmedOrNull(employee.linked_at),
    status: employee.has_left ? 'inactive' : 'active',
    certificates: listCertificates(mcId, id),
    contracts: pay && isOpened ? contractsOf(mcId, id) : null,
    payslips: pay && isOpened ? payslipsOf(mcId, id) : null,
    source: 'payroll',
  };
}

/**
 * Deleted records keep their row with deleted_at set, so the query has to leave them out. The body
 * is stored as JSON text and is parsed here, once for each call.
 */
function cached(mcId: number, kind: string): { recordId: string; body: JsonRecord }[] {
  return sql<{ recordId: string; body: string }>(
    `SELECT record_id AS recordId, body FROM crew_cache WHERE managed_client_id = ? AND kind = ? AND deleted_at IS NULL`,
  )
    .all(mcId, kind)
    .map(({ recordId, body }) => ({ recordId, body: record(parseJson(body)) }));
}

/**
 * One shared identifier is enough. The person's value must be filled in first: without that test,
 * a person and a certificate that both lack person_uid would match, undefined being equal to
 * undefined, and people would be shown certificates that are not theirs.
 */
function isHeldBy(certificate: JsonRecord, person: JsonRecord): boolean {
  return ['employee_record_id', 'person_uid'].some((name) => person[name] && person[name] === certificate[name]);
}

function profilesFromCache(mcId: number): CrewProfile[] {
  // Read once and matched to the people in memory. A rejected certificate is dropped here, before
  // the matching, so it appears on no cached profile.
  const certificates = cached(mcId, 'crew_certificate').filter(({ body }) => body.status !== 'rejected');
  // The cache says nothing of leaving, so everyone from it is active and crewRenewals leaves none
  // of them out. The rec: prefix keeps these keys apart from the emp: keys of payroll, and
  // profileByKey finds a profile again by the same key.
  return cached(mcId, 'crew_profile')
    .map(
      ({ recordId: profileId, body: person }): CrewProfile => ({
        key: `rec:${profileId}`,
        employeeId: null,
        name: trimmedOrNull(person.name) ?? '—',
        ...personFacts(person),
        ibanMasked: null,
        linkedAt: null,
        status: 'active',
        certificates: certificates
          .filter(({ body }) => isHeldBy(body, person))
          .map(({ recordId, body }) => ({ id: null, recordId, hasFile: false, ...certificateFacts(body) })),
        contracts: null,
        payslips: null,
        source: 'network',
      }),
    )
    .sort((one, other) => one.name.localeCompare(other.name));
}

/** Whoever has left comes last: they are marked so, or their last contract has ended. */
function employees(mcId: number): Row[] {
  // Days are compared as text. A contract without an end counts as '~', which sorts after every
  // digit, so it wins the max and is never before today. With ends last year and yesterday the max
  // is yesterday, and the person has left; an end of today still counts as here. Without contracts
  // the max is NULL and ifnull makes it FALSE, so only the status decides. The day is bound before
  // the company because its placeholder comes first in the statement.
  return sql<Row>(
    `SELECT *, status = 'inactive' OR ifnull((
       SELECT max(ifnull(nullif(end_date, ''), '~')) FROM payroll_contracts WHERE employee_id = person.id
     ) < ?, FALSE) AS has_left
     FROM payroll_employees AS person WHERE managed_client_id = ? ORDER BY has_left, full_name COLLATE NOCASE`,
  ).all(localDay(), mcId);
}

export function crewOverview(mcId: number): CrewOverview {
  const access = crewAccess(mcId);
  // Nothing is read without crew access. The empty list also reaches crewRenewals, which builds on
  // this function and then has no rows.
  if (!access.crew) return { access, profiles: [], note: NO_CREW_ACCESS };
  if (usesLocalPayroll(mcId, access)) {
    // The last argument is false, so contracts and payslips are null in the overview even for
    // someone who may see pay.
    const profiles = employees(mcId).map((row) => profileFromEmployee(mcId, row, access, false));
    return { access, profiles, note: null };
  }
  const profiles = profilesFromCache(mcId);
  const note =
    profiles.length > 0
      ? `As ${SERVICE_NAME} holds the crew — certificates, never pay.`
      : `The crew list comes from ${SERVICE_NAME} once the payroll office has added its people.`;
  return { access, profiles, note };
}

function profileByKey(mcId: number, key: string, access: CrewAccess): CrewProfile | undefined {
  // The digits of an emp: key, so emp:12 gives 12; any other key gives undefined and is looked up
  // among the cached profiles.
  const employeeId = /^emp:(\d+)$/.exec(key)?.[1];
  if (!employeeId) return profilesFromCache(mcId).find((profile) => profile.key === key);
  // Searching the company's own list means that another company's employee id finds nobody, and
  // the row found carries has_left.
  const employee = employees(mcId).find(({ id }) => id === Number(employeeId));
  return employee && profileFromEmployee(mcId, employee, access, true);
}

/** Opening a profile is written to the company's access register. */
export function crewProfile(mcId: number, key: string): CrewProfile | null {
  const access = crewAccess(mcId);
  // Without crew access this is false, for an unknown key undefined. Both end as null for the
  // caller, and neither leaves an entry in the register.
  const profile = access.crew && profileByKey(mcId, key, access);
  if (!profile) return null;
  // Recorded before the profile is returned, so if this throws the profile is not handed out. The
  // key emp:12 is written as employee:12, a cached profile under its rec: key. An empty list of
  // payslips still counts as pay shown, since only null means it was withheld.
  recordAccessEvent(mcId, 'crew.profile_opened', {
    profile: profile.employeeId === null ? key : `employee:${profile.employeeId}`,
    pay: profile.payslips !== null,
  });
  return profile;
}

/** The confirmed certificates of the crew, however far off their expiry, without what was renewed since. */
export function crewRenewals(mcId: number): RenewalRow[] {
  // Renewals are worked out for one person at a time, so one person's newer certificate cannot
  // hide another's. withoutRenewed is given certificates of every status, and the unconfirmed ones
  // are dropped only afterwards. The person's name becomes who, because a certificate has a name
  // of its own.
  return crewOverview(mcId)
    .profiles.filter((profile) => profile.status !== 'inactive')
    .flatMap(({ name: who, certificates }) =>
      withoutRenewed(certificates, localDay())
        .filter((certificate) => certificate.status === 'confirmed')
        .map(({ name, type, number, issuedOn, expiresOn }) => ({ who, name, type, number, issuedOn, expiresOn })),
    );
}
