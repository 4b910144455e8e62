/** Employment contracts: who is paid how much, from when, and under which rule pack. */
import { sql, transaction } from '#core/store/db';
import { hasDayShape, monthOf } from '#shared/days';
import { round2 } from '#shared/money';
import type { Contract, ContractInput } from '#shared/payroll/records';
import { clamp, idOf, numberOr, numberOrNull, oneOf, parseJson } from '#shared/values';
import { ensureEmployeeForContract } from '../employees';
import { accountOf, allowancesOf, countryOf, namedAmountsOf, numbersOf, textOf, upperOf } from '../fields';
import { isPayrollFile } from '../files';
import { getProvider } from '../providers';
import { deleteRow, isNamedIn, saveRow } from '../rows';
import { RULE_PACKS } from '../rules/packs';

const TABLE = 'payroll_contracts';

type JsonField = 'allowances' | 'deductions' | 'ruleParams';

/** By name, the ended ones last. */
export function listContracts(mcId: number): Contract[] {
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
      ruleParams: numbersOf(parseJson(row.ruleParams)),
    }));
}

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
  const isPaid = status === 'active' || (status === 'ended' && Boolean(endDate));
  return isPaid && startDate <= `${period}-31` && (!endDate || endDate >= `${period}-01`);
}

export function isFinalPeriod({ endDate }: Pick<Contract, 'endDate'>, period: string): boolean {
  return endDate !== null && monthOf(endDate) === period;
}

function personOf(input: ContractInput) {
  const employeeName = textOf(input.employeeName);
  if (!employeeName) throw new Error('Employee name is required');
  return {
    employeeName,
    role: textOf(input.role),
    employeeIban: accountOf(input.employeeIban),
    employeeBic: upperOf(input.employeeBic),
    employeeAddress: textOf(input.employeeAddress),
    nationality: textOf(input.nationality),
    residenceCountry: countryOf(input.residenceCountry),
  };
}

function payColumns(input: ContractInput) {
  const { startDate, endDate } = input;
  const monthlyAmount = round2(numberOr(input.monthlyAmount, 0));
  const currency = upperOf(input.currency) ?? '';
  const payDay = numberOrNull(input.payDay);
  if (monthlyAmount <= 0 || monthlyAmount === Infinity) throw new Error('Monthly amount must be a positive number');
  if (!/^[A-Z]{3}$/.test(currency)) throw new Error('Currency must be a 3-letter code');
  if (!hasDayShape(startDate)) throw new Error('Start date must be YYYY-MM-DD');
  if (endDate && !hasDayShape(endDate)) throw new Error('End date must be YYYY-MM-DD');
  if (endDate && endDate < startDate) throw new Error('End date is before the start date');
  return {
    basis: input.basis === 'net' ? 'net' : 'gross',
    monthly_amount: monthlyAmount,
    currency,
    pay_day: payDay === null ? null : clamp(Math.round(payDay), 1, 31),
    start_date: startDate,
    end_date: endDate || null,
    leave_days_per_year: numberOrNull(input.leaveDaysPerYear),
    allowances_json: JSON.stringify(allowancesOf(input.allowances)),
    deductions_json: JSON.stringify(namedAmountsOf(input.deductions)),
  };
}

function schemeColumns(mcId: number, input: ContractInput) {
  const provider = input.providerId ? getProvider(mcId, idOf(input.providerId)) : null;
  if (input.providerId && !provider) throw new Error('Unknown payroll provider');
  const packId = textOf(input.rulePack) ?? provider?.rulePack;
  const pack = RULE_PACKS.find(({ id }) => id === packId);
  if (packId && !pack) throw new Error(`Unknown rule pack ${packId}`);
  const status = oneOf(input.status, ['active', 'ended']) ?? 'draft';
  if (status === 'active' && !pack) {
    throw new Error('An active contract needs a rule pack (or choose the gross-only seafarer scheme)');
  }
  return {
    provider_id: provider?.id ?? null,
    rule_pack: pack?.id ?? null,
    rule_version: pack?.version ?? null,
    rule_params_json: JSON.stringify(numbersOf(input.ruleParams)),
    status,
  };
}

/** An edit that names no document keeps the one that was read. */
function documentColumns(mcId: number, input: ContractInput) {
  const stored = input.id ? requireContract(mcId, idOf(input.id)) : null;
  const path = textOf(input.contractFilePath);
  if (path && path !== stored?.contractFilePath && !isPayrollFile(mcId, path)) {
    throw new Error('The contract’s document is not in the company’s payroll folder — read it again');
  }
  return {
    contract_file_path: path ?? stored?.contractFilePath ?? null,
    extraction_confidence: numberOrNull(input.extractionConfidence) ?? stored?.extractionConfidence ?? null,
  };
}

export function saveContract(mcId: number, input: ContractInput): Contract {
  const person = personOf(input);
  const checked = { ...payColumns(input), ...schemeColumns(mcId, input), ...documentColumns(mcId, input) };
  return transaction(() => {
    const id = saveRow(TABLE, mcId, input.id, {
      ...checked,
      employee_id: idOf(input.employeeId) || ensureEmployeeForContract(mcId, person),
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
    });
    return requireContract(mcId, id);
  });
}

export function removeContract(mcId: number, id: number): void {
  if (isNamedIn('payroll_payslips', 'contract_id', mcId, id)) {
    throw new Error('This contract has payslips — end it instead of deleting it');
  }
  deleteRow(TABLE, mcId, id);
}
