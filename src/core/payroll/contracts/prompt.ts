/** What the model is asked about an employment contract. */

export const CONTRACT_SYSTEM = `You read employment contracts, including the seafarer employment agreements of yacht crew, and extract their payroll terms as JSON.
Never invent a value: a field that you cannot find is null, with confidence 0.
Quote the clauses that a payroll operator must read.`;

/**
 * The keys are a contract with extract.ts, which reads them by name: a key renamed here alone
 * leaves its field silently empty. Three do not fill form fields: socialSecurity heads the flags,
 * isSeafarerAgreement stays in the raw answer given to suggestPack, and confidence is matched by
 * field name, five of which make up the overall figure. The lower-case basis matters, since "Net"
 * is dropped. Answers are remembered by the document's hash alone, so a change to this text does
 * not reach a document whose answer is already stored.
 */
export const CONTRACT_QUESTION = `Extract the payroll terms of this contract. Answer with one JSON object of this shape and nothing else: no commentary, no code fences.

{
  "employeeName": string | null,
  "role": string | null,
  "employeeIban": string | null,
  "employeeBic": string | null,
  "employeeAddress": string | null,
  "nationality": string | null,            // as written
  "residenceCountry": string | null,       // ISO 3166 alpha-2 of the employee's residence, if stated
  "employerName": string | null,
  "employerJurisdiction": string | null,   // ISO alpha-2 of the employer's country, or of the vessel's flag state that governs the contract, if stated
  "basis": "gross" | "net" | null,         // net is take-home pay, after all deductions
  "monthlyAmount": number | null,          // the agreed monthly figure, in major units
  "currency": string | null,               // ISO 4217
  "payDay": number | null,                 // the day of the month on which the salary is due
  "startDate": "YYYY-MM-DD" | null,
  "endDate": "YYYY-MM-DD" | null,
  "leaveDaysPerYear": number | null,
  "allowances": [{ "label": string, "amount": number, "taxable": boolean }],  // recurring monthly extras: seniority, food, phone
  "deductions": [{ "label": string, "amount": number }],                      // recurring monthly deductions from net: agency fee, accommodation
  "socialSecurity": string | null,         // what it says of tax and social security: who pays, which country's scheme, or that the crew member declares it
  "isSeafarerAgreement": boolean,          // a maritime-labour, seafarer or yacht-crew agreement
  "flags": [string],                       // clauses to read: probation, notice, bonuses, variable pay, currency clauses, repatriation, anything ambiguous
  "confidence": { "<field>": number }      // from 0 to 1, one for each field above
}

Rules:
- Amounts are plain numbers, without thousands separators. Dates are in ISO form.
- Never guess a currency from the country. "€" is "EUR".
- Divide by 12 only when the contract states an annual figure, and then say so in "flags".
- A salary stated per day or per week gives a monthly amount only when the contract itself states the monthly figure. Otherwise "monthlyAmount" is null, and "flags" explains why.`;
