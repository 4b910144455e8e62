/** Reads a contract's terms from its document. They are only proposed: a person confirms the form before it is saved. */
import { neededObjectIn } from '#core/ai/answers';
import { isConfigured } from '#core/ai/credentials';
import { runMessage } from '#core/ai/messages';
import { host } from '#core/base/host';
import { withCompany } from '#core/identity/company-context';
import { textSetting } from '#core/store/settings';
import { sumBy } from '#shared/collections';
import { hasDayShape, SECOND_MS } from '#shared/days';
import { READING_NOT_SET_UP } from '#shared/errors';
import { round2 } from '#shared/money';
import type { ContractExtraction } from '#shared/payroll/records';
import {
  clamp,
  isPresent,
  type JsonRecord,
  list,
  numberOr,
  numberOrNull,
  oneOf,
  record,
  trimmedOrNull,
} from '#shared/values';
import { accountOf, allowancesOf, countryOf, namedAmountsOf, textOf, upperOf } from '../fields';
import { keepInPayrollFolder } from '../files';
import { suggestPack } from '../rules/suggest-pack';
import { CONTRACT_QUESTION, CONTRACT_SYSTEM } from './prompt';

/**
 * The overall confidence is the mean over these five. A field without a confidence counts as 0 and
 * still divides: four at 1 and one missing give 0.8.
 */
const CORE_FIELDS = ['employeeName', 'monthlyAmount', 'currency', 'startDate', 'basis'];
const MOST_FLAGS = 20;
/**
 * In characters. A longer answer is still used, but not stored, so the same document is put to the
 * model again next time.
 */
const LONGEST_REMEMBERED = 20_000;

type Fields = ContractExtraction['fields'];

const termsIn = (answer: string) => neededObjectIn(answer, 'The model returned no JSON');

/** An answer is remembered for good, so only one that parses. */
async function readOnce(path: string, sha256: string): Promise<JsonRecord> {
  // The key is the hash of the content, so the same document chosen under another name or from
  // another folder needs no second call.
  const remembered = textSetting(`payroll_extract:${sha256}`);
  const known = remembered.get();
  if (known) return termsIn(known);
  const answer = await runMessage({
    task: 'reader',
    system: CONTRACT_SYSTEM,
    userText: CONTRACT_QUESTION,
    documents: [{ filePath: path }],
    maxTokens: 3000,
    timeoutMs: 120 * SECOND_MS,
  });
  // Parsed before it is stored: termsIn throws on an answer without JSON, and the next attempt
  // then asks afresh.
  const read = termsIn(answer);
  if (answer.length <= LONGEST_REMEMBERED) remembered.set(answer);
  return read;
}

function fieldsOf(read: JsonRecord): Fields {
  // The type makes each field of the form required here, so one that is added to the extraction
  // cannot be forgotten. Null marks what was not found or could not be used.
  const fields: { [Name in keyof Fields]-?: Fields[Name] | null } = {
    employeeName: textOf(read.employeeName),
    role: textOf(read.role),
    employeeIban: accountOf(read.employeeIban),
    employeeBic: upperOf(read.employeeBic),
    employeeAddress: textOf(read.employeeAddress),
    nationality: textOf(read.nationality),
    residenceCountry: countryOf(read.residenceCountry),
    employerName: textOf(read.employerName),
    employerJurisdiction: countryOf(read.employerJurisdiction),
    basis: oneOf(read.basis, ['gross', 'net']),
    monthlyAmount: numberOrNull(read.monthlyAmount),
    currency: upperOf(read.currency),
    payDay: numberOrNull(read.payDay),
    startDate: hasDayShape(read.startDate) ? read.startDate : null,
    endDate: hasDayShape(read.endDate) ? read.endDate : null,
    leaveDaysPerYear: numberOrNull(read.leaveDaysPerYear),
    allowances: Array.isArray(read.allowances) ? allowancesOf(read.allowances, true) : null,
    deductions: Array.isArray(read.deductions) ? namedAmountsOf(read.deductions) : null,
  };
  // Drops the nulls alone: a 0 or an empty list of allowances is an answer and stays.
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null));
}

function flagsOf(read: JsonRecord): string[] {
  // The limit applies to the model's flags before the clause is put in front, so a full list can
  // hold 21 entries.
  const flags = list(read.flags).map(trimmedOrNull).filter(isPresent).slice(0, MOST_FLAGS);
  const clause = textOf(read.socialSecurity);
  return clause ? [`Tax / social security clause: ${clause}`, ...flags] : flags;
}

/** Null when the person cancels. */
export async function pickAndExtractContract(mcId: number): Promise<ContractExtraction | null> {
  // Checked before the dialog opens, so nobody chooses a file that could not be read.
  if (!isConfigured(mcId)) throw new Error(READING_NOT_SET_UP);
  const [chosen] = await host().dialogs.openFiles({
    parent: host().windows.pages()[0],
    title: 'Choose the employment contract',
    filters: [{ name: 'Contract (PDF or image)', extensions: ['pdf', 'png', 'jpg', 'jpeg', 'webp'] }],
  });
  if (!chosen) return null;

  // The document is kept first, and the model reads the kept copy. Its path goes back with the
  // terms, and saving accepts a new path only inside the payroll folder.
  const { path, sha256 } = await keepInPayrollFolder(mcId, chosen, 'contract');
  const read = await withCompany(mcId, () => readOnce(path, sha256));
  // The model's figures are forced into 0 to 1: 1.4 becomes 1, and one that is not a number
  // becomes 0.
  const confidence = Object.fromEntries(
    Object.entries(record(read.confidence)).map(([field, sure]) => [field, clamp(numberOr(sure, 0), 0, 1)]),
  );
  // Takes the raw answer and not the cleaned fields, which lack the social security clause and the
  // seafarer mark.
  const suggestion = suggestPack(read);
  return {
    fields: fieldsOf(read),
    confidence,
    suggestedRulePack: suggestion.id,
    suggestionReason: suggestion.reason,
    flags: flagsOf(read),
    overallConfidence: round2(sumBy(CORE_FIELDS, (field) => confidence[field] ?? 0) / CORE_FIELDS.length),
    contractFilePath: path,
    contractFileHash: sha256,
  };
}
