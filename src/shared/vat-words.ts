/** What a bank row can be for VAT, and the words in which the core and the pages say it. */

export const VAT_TYPE_LABELS = {
  purchase: 'Purchase (a supply)',
  sale: 'Sale (a supply)',
  refund_received: 'Refund from a supplier',
  refund_paid: 'Refund to a customer',
  own_transfer: 'Own transfer',
  own_funds: 'Own funds',
  intra_group: 'Group company',
  capital_contribution: 'Share capital',
  owner_funding: 'Owner funding',
  owner_withdrawal: 'Paid to the owner',
  dividend: 'Dividend',
  shareholder_loan: 'Shareholder loan',
  director_loan: 'Director’s loan',
  intercompany_loan: 'Intercompany loan',
  loan: 'Loan (bank / third party)',
  interest: 'Interest',
  payroll: 'Wages',
  payroll_settlement: 'Payroll provider',
  tax_payment: 'Tax / social security',
  vat_payment: 'VAT paid',
  vat_refund: 'VAT refunded',
  customs: 'Customs / import VAT',
  public_fee: 'Public fee',
  bank_fee: 'Bank charges',
  fx: 'Currency exchange',
  cash_withdrawal: 'Cash withdrawal',
  deposit: 'Deposit',
  apa: 'Charter APA',
  insurance_premium: 'Insurance premium',
  insurance_claim: 'Insurance payout',
  unknown: 'Not known',
} as const;

/**
 * The union of the keys above, from "purchase" to "unknown". It is derived from the table, so a
 * key added there joins the type, and renaming one makes the compiler point at typed code that
 * still writes the old literal. It exists only at compile time: a code that arrives as plain text
 * has to be tested against the table's keys before it counts as a `VatType`.
 */
export type VatType = keyof typeof VAT_TYPE_LABELS;

/**
 * The keys are the codes that code compares, the texts are what a reader sees, so a wording can
 * change without touching a key: "review" reads "To type". `as const` keeps each label a literal
 * type and read-only to the compiler.
 */
export const VAT_SCOPE_LABELS = {
  supply: 'VAT assessed',
  exempt: 'Exempt',
  outside: 'Outside VAT',
  review: 'To type',
} as const;

/**
 * One of the four keys, not of the labels: "outside" fits, "Outside VAT" does not.
 */
export type VatScope = keyof typeof VAT_SCOPE_LABELS;

/** What a line of a document pays for. */
export const NATURE_WORDS = {
  goods: 'goods',
  fuel: 'fuel',
  provisions: 'provisions',
  berth: 'berth / mooring',
  port_fee: 'port dues',
  service: 'a service',
  repair: 'repairs and maintenance',
  agency: 'agency / management services',
  professional: 'professional services',
  crew: 'crew services (agency, payroll bureau fees)',
  restaurant: 'restaurant',
  accommodation: 'accommodation',
  event: 'admission to an event',
  passenger_transport: 'passenger transport',
  goods_transport: 'transport of goods',
  vessel_hire: 'hire of a vessel',
  car_hire: 'car hire',
  passenger_car: 'a passenger car',
  insurance: 'insurance',
  financial: 'financial services',
  telecom: 'telecoms',
  software: 'software',
  entertainment: 'entertainment',
  gift: 'gifts',
  public_fee: 'a public authority’s fee',
  tax: 'taxes and duties',
  wages: 'wages passed through (crew pay)',
  unknown: 'not known',
} as const;

/** How often a state takes returns. */
export const FILED = { monthly: 'filed monthly', quarterly: 'filed quarterly', annual: 'filed annually' };

/** What the accountant gets for a period. */
export const BUNDLE_KIND = {
  tax_pack: 'Tax pack',
  vat_statement: 'VAT statement',
  vat_return: 'VAT return worksheet',
  bank_statement: 'Bank statement',
  vat_run: 'VAT run (signed)',
};
