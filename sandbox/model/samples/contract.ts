/** A sample employment contract, which carries what a careful reader would make of it. */

import { groupIban } from '#shared/iban';
import { longDayText } from '#shared/written-days';
import { formatAmount } from '#shared/written-money';
import { accountAt } from './banks';
import { markInside, markOf } from './marks';
import { BUYERS } from './parties';

/**
 * Builds a PDF contract from a default employee and reads its facts back from the bytes.
 * contractPdf lays the caller's facts over the defaults, prints them as clauses and embeds the
 * whole record as a mark, which contractInside decodes. Facts that no clause prints, such as the
 * employer's jurisdiction, therefore still reach the reader.
 */
const MARK = 'sample-contract:';
/**
 * The BIC follows from the IBAN: its HR picks Dalmatinska banka, so the BIC is DALBHR22.
 */
const { iban, bic } = accountAt('HR6024840083201457788');

const STEWARDESS = {
  employeeName: 'Ivana Kovač',
  role: 'Second stewardess',
  employeeIban: iban,
  employeeBic: bic,
  employeeAddress: 'Ulica Petra Kružića 14, 21000 Split, Croatia',
  nationality: 'Croatian',
  residenceCountry: 'HR',
  employerName: BUYERS.aurelia.name,
  employerJurisdiction: 'HR',
  basis: 'gross',
  monthlyAmount: 3000,
  currency: 'EUR',
  payDay: 15,
  startDate: '2026-01-01',
  leaveDaysPerYear: 30,
  socialSecurity: 'The employer withholds pension contributions and income tax under Croatian law.',
  isSeafarerAgreement: false,
  flags: ['The first three months are a probation period.', 'Either party may end the contract with 30 days’ notice.'],
};

/**
 * The defaults have no endDate, and without one the term reads "for an indefinite time".
 */
export type SampleContract = typeof STEWARDESS & { endDate?: string };

/**
 * The clauses are printed in the order of these keys. Numbering the further terms gives each flag
 * a key of its own, so that none overwrites another.
 */
function clausesOf(contract: SampleContract): Record<string, string> {
  const { startDate, endDate, monthlyAmount, currency, basis } = contract;
  return {
    Employer: contract.employerName,
    Employee: `${contract.employeeName}, ${contract.nationality}, of ${contract.employeeAddress}`,
    Position: contract.role,
    Term: `From ${longDayText(startDate)}, ${endDate ? `until ${longDayText(endDate)}` : 'for an indefinite time'}`,
    Salary: `${formatAmount(monthlyAmount, currency)} ${basis} a month, as a rule around day ${contract.payDay}`,
    Account: `${groupIban(contract.employeeIban)}, BIC ${contract.employeeBic}`,
    Leave: `${contract.leaveDaysPerYear} days of paid leave a year`,
    'Tax and social security': contract.socialSecurity,
    ...Object.fromEntries(contract.flags.map((flag, index) => [`Further term ${index + 1}`, flag])),
  };
}

export async function contractPdf(facts: Partial<SampleContract> = {}): Promise<Buffer> {
  const { FOOTER_TOP, LABEL, LEFT, MUTED, markedPdf, Sheet } = await import('./sheet');
  // A shallow merge: a caller who changes employeeIban must give the matching employeeBic too, and
  // a given list of flags replaces the default list whole.
  const contract = { ...STEWARDESS, ...facts };
  const title = contract.isSeafarerAgreement ? 'Seafarer employment agreement' : 'Contract of employment';
  return markedPdf(title, markOf(MARK, contract), (pdf) => {
    const sheet = new Sheet(pdf, '#1d4f7c');
    sheet.text(title, LEFT, 100, { size: 25, color: sheet.accent });
    // The loop advances before it draws, so this is the starting point above the first heading,
    // not the heading's own place.
    sheet.y = 110;
    for (const [heading, clause] of Object.entries(clausesOf(contract))) {
      sheet.advance(46);
      sheet.text(heading.toUpperCase(), LEFT, sheet.y, LABEL);
      sheet.text(clause, LEFT, sheet.y + 16);
    }
    sheet.text('Specimen. This contract is made up and binds nobody.', LEFT, FOOTER_TOP + 39, { color: MUTED });
  });
}

/** Null for a file that is no sample contract. */
export function contractInside(bytes: Buffer): SampleContract | null {
  return markInside(MARK, bytes);
}
