/** The people whom a company pays. Their link to a person at the service is the crew's to write. */
import { withRecordEntries } from '#core/sharing/records';
import { databaseNow, sql } from '#core/store/db';
import { employeeNamed } from '#shared/payroll/people';
import type { Contract, ContractInput, Employee, EmployeeInput } from '#shared/payroll/records';
import { idOf, type JsonRecord } from '#shared/values';
import { removeCertificatesOf } from './crew/certificates';
import { accountOf, assertAccount, textOf, upperOf } from './fields';
import { type Columns, deleteRow, isNamedIn, saveForm, updateRow } from './rows';

const TABLE = 'payroll_employees';

type ContractPerson = Pick<
  Contract,
  'employeeName' | 'role' | 'employeeIban' | 'employeeBic' | 'employeeAddress' | 'nationality' | 'residenceCountry'
>;

/** The active ones first, by name. */
export function listEmployees(mcId: number): Employee[] {
  // One query for the whole company in place of one for each employee. Grouping keeps the order of
  // the rows, so each person's contracts stay with the latest start first.
  const contracts = sql<Employee['contracts'][number] & Pick<Contract, 'employeeId'>>(
    `SELECT id, status, start_date AS startDate, end_date AS endDate, provider_id AS providerId, employee_id AS employeeId
     FROM payroll_contracts WHERE managed_client_id = ? ORDER BY start_date DESC, id DESC`,
  ).all(mcId);
  const byEmployee = Map.groupBy(contracts, (contract) => contract.employeeId);
  // Whatever is stored as status, the answer is inactive or active: iif gives active for null and
  // for any other value. Someone without contracts gets an empty list, and the employee id used
  // for grouping is taken off each contract again.
  return sql<Omit<Employee, 'contracts'>>(
    `SELECT id, managed_client_id AS managedClientId, full_name AS fullName, role, email, phone,
       date_of_birth AS dateOfBirth, nationality, residence_country AS residenceCountry, address, iban, bic,
       id_document AS idDocument, tax_id AS taxId, social_security_no AS socialSecurityNo, notes,
       iif(status = 'inactive', status, 'active') AS status, created_at AS createdAt, updated_at AS updatedAt
     FROM payroll_employees WHERE managed_client_id = ? ORDER BY status = 'inactive', full_name COLLATE NOCASE, id`,
  )
    .all(mcId)
    .map((employee) => ({
      ...employee,
      contracts: (byEmployee.get(employee.id) ?? []).map(({ employeeId: _employeeId, ...contract }) => contract),
    }));
}

/**
 * Goes through the list so that one employee has the same shape as many, contracts included, at
 * the cost of reading them all.
 */
export function getEmployee(mcId: number, id: number): Employee | null {
  return listEmployees(mcId).find((employee) => employee.id === id) ?? null;
}

/**
 * Turns the form's names into the table's columns. Blank fields become null, codes are put in
 * capitals, and any status but inactive is saved as active.
 */
function columnsOf(input: EmployeeInput): Columns {
  return {
    full_name: textOf(input.fullName),
    role: textOf(input.role),
    email: textOf(input.email),
    phone: textOf(input.phone),
    date_of_birth: textOf(input.dateOfBirth),
    nationality: textOf(input.nationality),
    residence_country: upperOf(input.residenceCountry),
    address: textOf(input.address),
    iban: accountOf(input.iban),
    bic: upperOf(input.bic),
    id_document: textOf(input.idDocument),
    tax_id: textOf(input.taxId),
    social_security_no: textOf(input.socialSecurityNo),
    notes: textOf(input.notes),
    status: input.status === 'inactive' ? 'inactive' : 'active',
  };
}

function writeEmployee(mcId: number, input: EmployeeInput): number {
  // Tested here and not in saveEmployee, so that a person added from a contract needs a name too.
  // A name of spaces alone is refused, since textOf trims it to nothing.
  if (!textOf(input.fullName)) throw new Error('Full name is required');
  return saveForm(TABLE, mcId, { input, stored: getEmployee(mcId, idOf(input.id)), columnsOf });
}

/**
 * The changes this module makes to the employees table go through here, so that withRecordEntries
 * wraps them with the table's name. A write added outside it would miss that wrapping.
 */
function shared<Result>(mcId: number, write: () => Result): Result {
  return withRecordEntries(mcId, write, TABLE);
}

type Account = Pick<Employee, 'id' | 'iban' | 'bic'>;

/** Salaries go to the contract's account. One that was the employee's too must not stay behind when theirs changes. */
export function followAccount(mcId: number, { id, iban: old, bic: oldBic }: Account, { iban, bic }: Account): void {
  // A BIC counts as corrected only when there is a new one. With the same IBAN, going from no BIC
  // to one updates the contracts, while clearing it leaves them as they are.
  const isCorrected = iban !== old || (bic !== null && bic !== oldBic);
  // An IBAN that was taken away does not empty the contracts, which keep the account they had.
  if (!iban || !isCorrected) return;
  // IS also matches null, where = would not: if the employee had no IBAN, contracts without one
  // receive the new one. A contract paid to a different account does not match and keeps it.
  sql(
    `UPDATE payroll_contracts SET employee_iban = @iban, employee_bic = @bic, updated_at = CURRENT_TIMESTAMP
     WHERE managed_client_id = @mcId AND employee_id = @id AND employee_iban IS @old`,
  ).run({ mcId, id, old, iban, bic });
}

/** Null when the id names no employee of the company. */
export function saveEmployee(mcId: number, input: EmployeeInput): Employee | null {
  return shared(mcId, () => {
    assertAccount(input);
    // Must be read before the write; afterwards the old and new accounts would be equal and
    // followAccount would change nothing.
    const before = getEmployee(mcId, idOf(input.id));
    const saved = getEmployee(mcId, writeEmployee(mcId, input));
    if (before && saved) followAccount(mcId, before, saved);
    return saved;
  });
}

/** Their certificates go too: without the profile nobody could see or remove them. The scans stay in the payroll folder. */
export function removeEmployee(mcId: number, id: number): void {
  // Contracts refer to the employee by id, and payslips are reached through the contracts, so
  // deleting the person would leave both without a name. Marking them inactive can be undone by
  // bringBack.
  if (isNamedIn('payroll_contracts', 'employee_id', mcId, id)) {
    throw new Error('This employee has contracts — mark the profile inactive instead');
  }
  shared(mcId, () => {
    removeCertificatesOf(mcId, id);
    deleteRow(TABLE, mcId, id);
  });
}

/** A contract only fills what is empty. */
export function ensureEmployeeForContract(
  mcId: number,
  terms: ContractPerson,
  { employeeId, isForNewPerson }: Pick<ContractInput, 'employeeId' | 'isForNewPerson'>,
): number {
  const { employeeName: fullName, role, employeeAddress: address, nationality, residenceCountry } = terms;
  const { employeeIban: iban, employeeBic: bic } = terms;
  // A person said to be new is not matched by name and IBAN, so a namesake gets a profile of their
  // own.
  const named = isForNewPerson === true ? undefined : employeeNamed(listEmployees(mcId), fullName, iban);
  // An id that names an employee goes before the match by name, and it counts even for a person
  // said to be new.
  const found = getEmployee(mcId, idOf(employeeId)) ?? named;

  return shared(mcId, () => {
    if (!found) return writeEmployee(mcId, { fullName, role, iban, bic, address, nationality, residenceCountry });
    // What the profile holds wins: a role of Deckhand stays when the contract says Bosun. The ||
    // treats empty text like null, so both are filled in from the contract.
    updateRow(TABLE, mcId, found.id, {
      role: found.role || role,
      iban: found.iban || iban,
      bic: found.bic || bic,
      address: found.address || address,
      nationality: found.nationality || nationality,
      residence_country: found.residenceCountry || residenceCountry,
      updated_at: databaseNow(),
    });
    return found.id;
  });
}

/** Whoever was marked as gone for the winter works here again, and has certificates to renew. */
export function bringBack(mcId: number, id: number): void {
  // An unknown id and an active employee both stop here, so updated_at moves only when the status
  // really changes.
  if (getEmployee(mcId, id)?.status !== 'inactive') return;
  shared(mcId, () => updateRow(TABLE, mcId, id, { status: 'active', updated_at: databaseNow() }));
}

/** As the ledger push sends them: never with the identity document or the notes. */
export function employeesForSync(mcId: number): JsonRecord[] {
  // The fields are named one by one, so a field added to Employee is not sent until it is added
  // here. References carry a prefix, so employee 12 is emp:12 and contract 12 is contract:12, and
  // the two cannot be confused. A contract without a provider sends null and not a reference to
  // nothing.
  return listEmployees(mcId).map((employee) => ({
    external_ref: `emp:${employee.id}`,
    full_name: employee.fullName,
    role: employee.role,
    email: employee.email,
    phone: employee.phone,
    date_of_birth: employee.dateOfBirth,
    nationality: employee.nationality,
    residence_country: employee.residenceCountry,
    address: employee.address,
    iban: employee.iban,
    bic: employee.bic,
    tax_id: employee.taxId,
    social_security_no: employee.socialSecurityNo,
    status: employee.status,
    contracts: employee.contracts.map(({ id, status, startDate, endDate, providerId }) => ({
      external_ref: `contract:${id}`,
      status,
      start_date: startDate,
      end_date: endDate,
      provider_ref: providerId ? `provider:${providerId}` : null,
    })),
  }));
}
