/** Employment contracts: who is paid how much, from when, and under which rule pack. */
import { sql, transaction } from '#core/store/db';
import { hasDayShape, monthOf } from '#shared/days';
import { round2 } from '#shared/money';
import { contractStatus } from '#shared/payroll/people';
import type { Contract, ContractInput } from '#shared/payroll/records';
import { clamp, idOf, numberOr, numberOrNull, oneOf, parseJson, text } from '#shared/values';
import { bringBack, ensureEmployeeForContract } from '../employees';
import {
  accountOf,
  allowancesOf,
  assertAccount,
  countryOf,
  namedAmountsOf,
  numbersOf,
  textOf,
  upperOf,
} from '../fields';
import { isPayrollFile } from '../files';
import { getProvider } from '../providers';
import { type Columns, deleteRow, formColumns, isNamedIn, saveRow } from '../rows';
import { getRulePack, ownFigures } from '../rules/packs';
import { packNamed } from '../rules/verification';

const TABLE = 'payroll_contracts';

/**
 * These are kept as JSON text, so a row holds strings where the contract has lists and figures.
 */
type JsonField = 'allowances' | 'deductions' | 'ruleParams';

/** By name, the ended ones last. */
export function listContracts(mcId: number): Contract[] {
  // Any stored basis other than 'net' reads as gross. The comparison with 'ended' sorts as 0 or 1,
  // which puts ended contracts last, and the id settles equal names. The JSON columns pass through
  // the same cleaning functions as typed input.
  return sql<Omit<Contract, JsonField> & Record<JsonField, string | null>>(
    `SELECT id, managed_client_id AS managedClientId, employee_id AS employeeId, provider_id AS providerId,
       employee_name AS employeeName, role, employee_iban AS employeeIban, employee_bic AS employeeBic,
       employee_address AS employeeAddress, nationality, residence_country AS residenceCountry,
       employer_name AS employerName, employer_jurisdiction AS employerJurisdiction,
       iif(basis = 'net', basis, 'gross') AS basis, monthly_amount AS monthlyAmount, currency, pay_day AS payDay,
       start_date AS startDate, end_date AS endDate, leave_days_per_year AS leaveDaysPerYear,
       allowances_json AS allowances, deductions_json AS deductions, rule_pack AS rulePack, rule_version AS ruleVersion,
       rule_params_json AS ruleParams, contract_file_path AS contractFilePath,
       extraction_confidence AS extractionConfidence, status, notes, created_at AS createdAt, updated_at AS updatedAt
     FROM payroll_contracts WHERE managed_client_id = ? ORDER BY status = 'ended', employee_name COLLATE NOCASE, id`,
  )
    .all(mcId)
    .map((row) => ({
      ...row,
      allowances: allowancesOf(parseJson(row.allowances)),
      deductions: namedAmountsOf(parseJson(row.deductions)),
      ruleParams: ownFigures(row, numbersOf(parseJson(row.ruleParams))),
    }));
}

/**
 * Searches the company's own list, so the id of another company's contract gives null.
 */
export function getContract(mcId: number, id: number): Contract | null {
  return listContracts(mcId).find((contract) => contract.id === id) ?? null;
}

export function requireContract(mcId: number, id: number): Contract {
  const contract = getContract(mcId, id);
  if (!contract) throw new Error('Contract not found');
  return contract;
}

/** An ended contract still counts up to the month of its last day. */
export function activeInPeriod({ status, startDate, endDate }: Contract, period: string): boolean {
  // Days are compared as text, so the 31st serves as the upper bound of every month: 2026-02-28
  // sorts before 2026-02-31, and 2026-03-01 after it. A contract that ended without an end date is
  // not paid, since nothing tells up to when.
  const isPaid = status === 'active' || (status === 'ended' && Boolean(endDate));
  return isPaid && startDate <= `${period}-31` && (!endDate || endDate >= `${period}-01`);
}

/**
 * An open-ended contract has no final month.
 */
export function isFinalPeriod({ endDate }: Pick<Contract, 'endDate'>, period: string): boolean {
  return endDate !== null && monthOf(endDate) === period;
}

/**
 * The contract's own columns and the search for its employee both use this, so the two work from
 * the same cleaned name and account.
 */
function personOf(input: ContractInput) {
  return {
    employeeName: textOf(input.employeeName) ?? '',
    role: textOf(input.role),
    employeeIban: accountOf(input.employeeIban),
    employeeBic: upperOf(input.employeeBic),
    employeeAddress: textOf(input.employeeAddress),
    nationality: textOf(input.nationality),
    residenceCountry: countryOf(input.residenceCountry),
  };
}

/**
 * Repairs what it can and leaves the refusing to assertSound: a missing amount becomes 0 and a
 * missing currency or start date an empty text, which are turned down there. A pay day is rounded
 * and held to 1 to 31, so 40 is stored as 31.
 */
function payColumns(input: ContractInput) {
  const payDay = numberOrNull(input.payDay);
  return {
    basis: input.basis === 'net' ? 'net' : 'gross',
    monthly_amount: round2(numberOr(input.monthlyAmount, 0)),
    currency: upperOf(input.currency) ?? '',
    pay_day: payDay === null ? null : clamp(Math.round(payDay), 1, 31),
    start_date: input.startDate ?? '',
    end_date: input.endDate || null,
    leave_days_per_year: numberOrNull(input.leaveDaysPerYear),
    allowances_json: JSON.stringify(allowancesOf(input.allowances)),
    deductions_json: JSON.stringify(namedAmountsOf(input.deductions)),
  };
}

/**
 * A pack named in the form goes before the provider's, and without either the contract has none.
 * The version is the named one if the company's lookup finds it, otherwise the pack's own. A
 * status other than active or ended becomes a draft.
 */
function schemeColumns(mcId: number, input: ContractInput) {
  const providerId = input.providerId ? idOf(input.providerId) : null;
  const packId = textOf(input.rulePack) ?? getProvider(mcId, providerId ?? 0)?.rulePack ?? null;
  const pack = getRulePack(packId);
  return {
    provider_id: providerId,
    rule_pack: packId,
    // The one whose figures the person saw, and changed for this contract.
    rule_version: (pack && packNamed(mcId, pack.id, text(input.ruleVersion))?.version) ?? pack?.version ?? null,
    rule_params_json: JSON.stringify(numbersOf(input.ruleParams)),
    status: oneOf(input.status, ['active', 'ended']) ?? 'draft',
  };
}

/**
 * The keys are the table's column names. The document and the employee are not among them:
 * saveContract adds those, as they depend on the stored contract.
 */
function columnsOf(mcId: number, input: ContractInput) {
  const person = personOf(input);
  return {
    ...payColumns(input),
    ...schemeColumns(mcId, input),
    employee_name: person.employeeName,
    role: person.role,
    employee_iban: person.employeeIban,
    employee_bic: person.employeeBic,
    employee_address: person.employeeAddress,
    nationality: person.nationality,
    residence_country: person.residenceCountry,
    employer_name: textOf(input.employerName),
    employer_jurisdiction: countryOf(input.employerJurisdiction),
    notes: textOf(input.notes),
  };
}

/**
 * Checks the cleaned columns and not the input, so an amount of 0.004 has already been rounded to
 * 0 and is refused. The first check that fails gives the sentence.
 */
function assertSound(mcId: number, columns: Columns): void {
  const { monthly_amount, currency, start_date, end_date, provider_id, rule_pack, status } = columns;
  if (!columns.employee_name) throw new Error('Employee name is required');
  const amount = numberOr(monthly_amount, 0);
  if (amount <= 0) throw new Error('Monthly amount must be a positive number');
  if (!/^[A-Z]{3}$/.test(text(currency))) throw new Error('Currency must be a 3-letter code');
  if (!hasDayShape(start_date)) throw new Error('Start date must be YYYY-MM-DD');
  if (end_date && !hasDayShape(end_date)) throw new Error('End date must be YYYY-MM-DD');
  // Both have the YYYY-MM-DD shape by now, so comparing them as text compares the days. A contract
  // that ends on its first day passes.
  if (end_date && end_date < start_date) throw new Error('End date is before the start date');
  // The provider is looked up within the company, so one of another company is unknown here.
  if (provider_id !== null && !getProvider(mcId, idOf(provider_id))) throw new Error('Unknown payroll provider');
  if (rule_pack !== null && !getRulePack(text(rule_pack))) throw new Error(`Unknown rule pack ${rule_pack}`);
  // Drafts and ended contracts may lack a pack.
  if (status === 'active' && rule_pack === null) {
    throw new Error('An active contract needs a rule pack (or choose the gross-only seafarer scheme)');
  }
}

/** An edit that names no document keeps the one that was read. */
function documentColumns(mcId: number, input: ContractInput, stored: Contract | null) {
  const path = textOf(input.contractFilePath);
  // A path that equals the stored one is not tested again. Any other must lie in this company's
  // payroll folder.
  if (path && path !== stored?.contractFilePath && !isPayrollFile(mcId, path)) {
    throw new Error('The contract’s document is not in the company’s payroll folder — read it again');
  }
  return {
    contract_file_path: path ?? stored?.contractFilePath ?? null,
    extraction_confidence: numberOrNull(input.extractionConfidence) ?? stored?.extractionConfidence ?? null,
  };
}

/**
 * A contract not yet stored counts as not running, so one that is saved as active from the start
 * is seen as having just begun.
 */
const isRunning = (contract: Contract | null) => contract !== null && contractStatus(contract) === 'active';

/**
 * Everything happens in one transaction, because a save can touch the employee as well as the
 * contract: a refusal at any step undoes both.
 */
export function saveContract(mcId: number, input: ContractInput): Contract {
  return transaction(() => {
    const stored = input.id ? requireContract(mcId, idOf(input.id)) : null;
    const columns = formColumns(TABLE, mcId, { input, stored, columnsOf: (form) => columnsOf(mcId, form) });
    assertSound(mcId, columns);
    // A draft may keep what was read from a bad scan.
    const known = stored?.status === 'draft' ? null : stored;
    // An account that an active or ended contract already has may stay, even mistyped, so other
    // changes can be saved. A draft's account is not excused: activating the draft checks it in
    // full.
    if (columns.status !== 'draft')
      assertAccount({ iban: columns.employee_iban, opened: { iban: known?.employeeIban } });
    // The employee comes last, after documentColumns has had its chance to refuse the path. An
    // edit keeps the employee that the form names; a new contract, or an edit naming none, has one
    // found or created from the cleaned person.
    const id = saveRow(TABLE, mcId, input.id, {
      ...columns,
      ...documentColumns(mcId, input, stored),
      employee_id: (stored && idOf(input.employeeId)) || ensureEmployeeForContract(mcId, personOf(input), input),
    });
    // Read back, so the caller gets the contract as listings show it.
    const saved = requireContract(mcId, id);
    // Acts only on the change to running. Saving a contract that was already running leaves the
    // employee's standing alone.
    if (isRunning(saved) && !isRunning(stored)) bringBack(mcId, saved.employeeId ?? 0);
    return saved;
  });
}

export function removeContract(mcId: number, id: number): void {
  // Payslips refer to the contract by its id and would lose it.
  if (isNamedIn('payroll_payslips', 'contract_id', mcId, id)) {
    throw new Error('This contract has payslips — end it instead of deleting it');
  }
  deleteRow(TABLE, mcId, id);
}
