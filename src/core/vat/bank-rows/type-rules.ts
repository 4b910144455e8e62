/*
 * Gives each VAT type of a bank row its fixed answer: the scope, the reason shown, the evidence to
 * ask for and the provision that backs it. The citations come first, then four makers that each
 * fix a scope and a usual citation, and the table is built from these. Since it is built as the
 * module loads, the makers and shared texts must stand above it. Nothing here looks at a row: the
 * type has to be chosen before the table can answer.
 */
import type { VatScope, VatType } from '#shared/vat-words';
import { C, type Citation, cite, DIR } from '../law/citations';

/**
 * Absent parts are undefined here, while `TxnVatReading` has null for its `evidenceNeeded` and
 * `cite`, so a rule's values need converting on the way.
 */
interface TypeRule {
  scope: VatScope;
  /** What the type means for VAT. */
  reason: string;
  /** Completes "Needs …". */
  evidence?: string;
  cite?: Citation;
}

/**
 * The same article serves both sides: what is paid for a supply falls under it, and a dividend or
 * a loan's principal falls outside for want of one.
 */
const SUPPLY = cite(`${DIR} art. 2(1)`, 'VAT is due only on goods and services supplied for consideration.');
/**
 * Covers refunds both ways, which keep the scope `supply` because they correct the VAT of an
 * earlier one.
 */
const REDUCTION = cite(
  `${DIR} arts. 90, 184–185`,
  'A price that is reduced afterwards reduces the VAT due and the VAT deducted.',
);
const EMPLOYMENT = cite(`${DIR} art. 10`, 'Employees do not act independently, so their work is no supply.');

/**
 * Binds a scope and its usual citation, and returns the maker of single rules. Thus `public_fee`
 * gets scope `outside` with `C.art13` in place of `SUPPLY`, while `own_transfer`, given a reason
 * alone, keeps `SUPPLY` and has no evidence.
 */
function typeRule(scope: VatScope, defaultCite?: Citation) {
  // The arguments go by position, so a citation of one's own must follow the evidence, or an
  // explicit undefined. An undefined citation brings back the default and does not remove it.
  return (reason: string, evidence?: string, citation = defaultCite): TypeRule => ({
    scope,
    reason,
    evidence,
    cite: citation,
  });
}

const supply = typeRule('supply', SUPPLY);
const outside = typeRule('outside', SUPPLY);
/**
 * Unlike `outside`, this is for real supplies that the law frees from VAT.
 */
const exempt = typeRule('exempt', C.art135);
/**
 * For types that cannot settle the scope by themselves: a person has to say whether a supply was
 * paid for.
 */
const review = typeRule('review', SUPPLY);

/**
 * Completes "Needs …", hence the small letter and no full stop.
 */
const LOAN_AGREEMENT = 'the loan agreement';

/**
 * The `Record` over `VatType` makes the compiler demand a rule for each new type. `Readonly` only
 * bars replacing an entry at compile time: the rule objects are shared, so a change to one's
 * fields would reach every reader.
 */
export const TYPE_RULES: Readonly<Record<VatType, TypeRule>> = {
  purchase: supply(
    'A payment for goods or services: its VAT is assessed from the supplier’s invoice.',
    'the supplier’s invoice or receipt',
    C.art178a,
  ),
  sale: supply(
    'Payment for a supply the company made: its issued invoice carries the VAT.',
    'the invoice the company issued',
  ),
  refund_received: supply(
    'Money back from a supplier: the VAT deducted on the purchase is corrected.',
    'the supplier’s credit note',
    REDUCTION,
  ),
  refund_paid: supply(
    'Money back to a customer: the VAT charged on the sale is corrected.',
    'the credit note the company issued',
    REDUCTION,
  ),
  own_transfer: outside('A move between the company’s own accounts: nothing is supplied.'),
  own_funds: outside(
    'The company’s or its owners’ own money: nothing is supplied.',
    'a record of where the money comes from',
  ),
  intra_group: review(
    'Money between group companies: funding is outside VAT, a recharge is a supply — say which.',
    'the intercompany agreement or invoice',
  ),
  capital_contribution: outside(
    'Capital paid in for shares is not payment for a supply.',
    'the resolution on the capital',
  ),
  owner_funding: outside(
    'Money the owner puts into the company is not payment for a supply.',
    'the funding request or agreement',
  ),
  owner_withdrawal: outside(
    'Money paid out to the owner is not payment for a supply.',
    'the resolution or agreement behind it',
  ),
  dividend: outside('A dividend follows from owning shares, not from a supply.', 'the resolution on the dividend'),
  shareholder_loan: outside('The principal of a shareholder’s loan is not payment for a supply.', LOAN_AGREEMENT),
  director_loan: outside('The principal of a director’s loan is not payment for a supply.', LOAN_AGREEMENT),
  intercompany_loan: outside('The principal of a loan within the group is not payment for a supply.', LOAN_AGREEMENT),
  loan: outside('The principal of a loan is not payment for a supply.', LOAN_AGREEMENT),
  interest: exempt('Interest pays for credit, which is exempt.', 'the loan agreement or bank statement'),
  payroll: outside('Wages are paid under employment, which is outside VAT.', 'the payslip', EMPLOYMENT),
  payroll_settlement: outside(
    'Wages and contributions passed through a payroll provider are outside VAT; only its own fee is a supply.',
    'the settlement, and the provider’s invoice for its fee',
    EMPLOYMENT,
  ),
  tax_payment: outside('Taxes and social security are not payment for a supply.', 'the assessment or return'),
  vat_payment: outside('VAT paid to the tax authority settles a return: it is not itself a supply.', 'the VAT return'),
  vat_refund: outside(
    'VAT paid back by the tax authority settles a return or claim: it is not a supply.',
    'the VAT return or refund decision',
  ),
  customs: supply(
    'Duty and import VAT: the VAT is deducted from the import document.',
    'the customs declaration',
    C.art168e,
  ),
  public_fee: outside('A public authority’s dues carry no VAT.', 'the authority’s receipt', C.art13),
  bank_fee: exempt('The bank’s charges are exempt financial services.'),
  fx: exempt('Exchanging currency is an exempt financial service.'),
  cash_withdrawal: outside(
    'Drawing cash supplies nothing: VAT arises on what the cash then buys.',
    'the receipts for the cash spent',
  ),
  deposit: outside(
    'A returnable deposit is a security, not payment for a supply.',
    'the agreement that asks for the deposit',
  ),
  apa: outside(
    'The charterer’s advance is held for the charter’s expenses: VAT arises on those.',
    'the charter agreement and the APA account',
  ),
  insurance_premium: exempt('Insurance is exempt: the premium carries no VAT.', 'the policy or premium invoice'),
  insurance_claim: outside(
    'An insurer’s payout makes good a loss: it is not payment for a supply.',
    'the insurer’s settlement letter',
  ),
  unknown: review(
    'What this movement is for is not known: say whether it pays for a supply.',
    'an invoice or agreement',
  ),
};
