/** Whether a document is a valid VAT invoice, without which its VAT can be neither deducted nor reclaimed. */
import { addDays, hasDayShape, isDay, localDay } from '#shared/days';
import { compactTaxNumber } from '#shared/papers/tax-numbers';
import { type JsonRecord, text, trimmedOrNull } from '#shared/values';
import { isFigure } from '../amounts';
import { type CompanyIdentity, type CompanyMatch, isCompany, nameTokens } from '../company-names';
import { chargesVat, isCustomsPaper, vatPaperType } from '../customs-paper';
import type { FiscalDocument, VatParty } from '../document';
import { FULL_TYPES, SIMPLIFIED_TYPES, statedExemption } from '../fiscal-rules';
import { isRecognizedVatRate, normalizeCountryCode } from '../law/countries';
import { isRateValidOn, ratesOn } from '../law/rates';
import { isEuVatArea, vatCountryOf } from '../law/territories';
import { checkTaxId, type SupplierTaxNumber, supplierTaxNumber, type TaxIdCheck } from '../tax-numbers';
import { FISCAL_RULES_VERSION } from '../versions';
import {
  check,
  type FiscalAssessment,
  type FiscalCheck,
  type FiscalCheckCode,
  type FiscalContext,
  type FiscalVerdict,
  type KnownViesAnswer,
} from './record';
import { checkSums, type Sums, statedTiers } from './sums';

/**
 * Days are compared as strings in year-month-day form. The query for invoices whose day has come
 * uses the same bound, so changing it moves both.
 */
export const EARLIEST_PLAUSIBLE_DAY = '2000-01-01';
/**
 * Any of these schemes is enough to ask for a stated exemption, even if no tier or line shows a
 * part without VAT.
 */
const SCHEMES_WITHOUT_VAT = new Set(['exempt', 'zero_rated', 'reverse_charge', 'not_subject']);
/** They tax food at 0%, which an invoice lists like any other rate. */
const ZERO_RATING_STATES = new Set(['GB', 'IE', 'MT']);

/** What the invoice of a supplier outside the EU need not show while it charges no VAT: such a supplier may have no VAT number. */
export const OF_EU_INVOICES: ReadonlySet<string> = new Set([
  'supplier-tax-number',
  'supplier-tax-number-valid',
  'rates-of-country',
  'exemption-stated',
  'customer-vat-number',
] satisfies FiscalCheckCode[]);

/** All that customs' own paper has of what an invoice shows. */
const OF_CUSTOMS: ReadonlySet<FiscalCheckCode> = new Set([
  'tax-document',
  'issue-date',
  'issue-date-plausible',
  'supplier-name',
  'customer-named',
  'customer-is-company',
]);

/** Every document gets a verdict: a missing or malformed fact becomes a failed check. */
export function assessFiscalInvoice(document: FiscalDocument, context: FiscalContext = {}): FiscalAssessment {
  const type = vatPaperType(document);
  const vendorCountry = normalizeCountryCode(document.vendor?.countryCode);
  // Only an explicit false stops here; a context that says nothing means a read document. The
  // single check made then leads to 'review', never to 'invalid'.
  if (context.read === false) {
    const detail = 'not read from its file yet — the VAT checks run once it is read';
    return assessment(type, [check('not-read', 'review', false, detail)], null, vendorCountry);
  }

  const source = supplierTaxNumber(document.vendor);
  const number = checkTaxId(source.raw, vendorCountry);
  // Only a number that passed its check is handed on as the supplier's. One that cannot be judged
  // gives null here, though it does not fail the check on validity.
  const supplierVatId = number.valid ? number.normalized : null;
  // The country of the number goes before that of the address, so a supplier is held to the rates
  // of the state whose VAT number it uses.
  const supplierCountry = vatCountryOf(number.country ?? vendorCountry);
  // Worked out once, as both the check of the amounts and that of the exemption depend on it.
  const sums = checkSums(document, supplierCountry);
  // This order is the one in which checks and flags are returned. A check that does not apply
  // gives null and is dropped, which is not the same as passing.
  const made = [
    typeCheck(type),
    invoiceNumberCheck(type, document.invoiceNumber),
    ...dateChecks(document.issueDate, context.today ?? localDay()),
    ...supplierChecks(document.vendor, source, number),
    viesCheck(document, supplierVatId, context),
    customerNamedCheck(type, document.buyer),
    addresseeCheck(document, context.company),
    amountsCheck(document, sums),
    ratesCheck(document, supplierCountry),
    exemptionCheck(type, document, sums, supplierCountry),
    customerNumberCheck(document),
  ].filter((check) => check !== null);
  // Checks are sorted out before the verdict is formed, so one that does not apply to this kind of
  // supplier cannot spoil it.
  return assessment(type, checksFor(document, supplierCountry, made), supplierVatId, supplierCountry);
}

function checksFor(document: FiscalDocument, supplierCountry: string | null, made: FiscalCheck[]): FiscalCheck[] {
  // Tested first, so customs' own paper keeps this short list whatever its country and even though
  // it charges VAT.
  if (isCustomsPaper(document)) return made.filter(({ code }) => OF_CUSTOMS.has(code));
  // An unknown country counts as bound by the EU rules, so a missing address does not excuse a
  // missing number. A supplier abroad who does charge VAT is bound too.
  const isBound = !supplierCountry || isEuVatArea(supplierCountry) || chargesVat(document);
  return isBound ? made : made.filter(({ code }) => !OF_EU_INVOICES.has(code));
}

function assessment(
  type: string,
  checks: FiscalCheck[],
  supplierVatId: string | null,
  supplierCountry: string | null,
): FiscalAssessment {
  // Informative checks stay in the list for the reader but never reach the flags or the verdict.
  const failed = checks.filter(({ ok, severity }) => !ok && severity !== 'info');
  return {
    verdict: verdictOf(failed),
    checks,
    flags: failed.map(({ code }) => code),
    supplierVatId,
    supplierCountry,
    simplified: SIMPLIFIED_TYPES.has(type),
    rulesVersion: FISCAL_RULES_VERSION,
  };
}

function verdictOf(failed: readonly FiscalCheck[]): FiscalVerdict {
  if (failed.length === 0) return 'valid';
  // One failure of the severe kind decides, however many milder ones stand beside it.
  return failed.some(({ severity }) => severity === 'invalid') ? 'invalid' : 'review';
}

function typeCheck(type: string): FiscalCheck {
  const name = type.replace('_', ' ');
  if (FULL_TYPES.has(type) || SIMPLIFIED_TYPES.has(type)) return check('tax-document', 'invalid', true, name);
  const detail =
    type === 'proforma' ? 'a pro-forma is a payment request, not a VAT invoice' : `a ${name} is not a VAT invoice`;
  return check('tax-document', 'invalid', false, detail);
}

function invoiceNumberCheck(type: string, printed: string | null | undefined): FiscalCheck {
  const number = trimmedOrNull(printed);
  // A receipt passes without a number, and its detail then still says that there is none. On an
  // invoice or a credit note a missing number is 'invalid'.
  return check(
    'invoice-number',
    FULL_TYPES.has(type) ? 'invalid' : 'review',
    number !== null || SIMPLIFIED_TYPES.has(type),
    number ? `number ${number}` : 'no invoice number',
  );
}

function dateChecks(issueDate: string | null | undefined, today: string): FiscalCheck[] {
  // A date such as 10.5.2024 counts as missing, and its plausibility is not checked, as there is
  // no day to compare.
  if (!hasDayShape(issueDate)) return [check('issue-date', 'invalid', false, 'no issue date')];
  const problem = dateProblem(issueDate, today);
  return [
    check('issue-date', 'invalid', true, `dated ${issueDate}`),
    check('issue-date-plausible', 'review', problem === null, problem ?? 'date plausible'),
  ];
}

function dateProblem(day: string, today: string): string | null {
  // A supplier some time zones ahead may already write tomorrow's date.
  const nextDay = isDay(today) ? addDays(today, 1) : today;
  // If today is 2024-05-10, an invoice of the 11th passes and one of the 12th is flagged. The flag
  // is what later brings the document back for a new check once its day has come.
  if (day > nextDay) return `dated in the future (${day})`;
  return day < EARLIEST_PLAUSIBLE_DAY ? `implausible date ${day}` : null;
}

/** A German invoice may bear it in place of the VAT number. */
function steuernummerOf(vendor: VatParty | null | undefined): string | null {
  if (normalizeCountryCode(vendor?.countryCode) !== 'DE') return null;
  // Both places are searched, as the number may have been read into the field for the VAT number
  // or among the other tax numbers.
  const printed = [vendor?.vatId, ...(vendor?.taxIds ?? []).map(({ value }) => value)];
  // Tested without its separators but returned as printed, so the detail shows what stands on the
  // paper.
  return printed.find((number) => /^\d{10,13}$/.test(compactTaxNumber(number))) ?? null;
}

function supplierChecks(
  vendor: VatParty | null | undefined,
  source: SupplierTaxNumber,
  number: TaxIdCheck,
): FiscalCheck[] {
  const name = trimmedOrNull(vendor?.name);
  const nameCheck = check('supplier-name', 'invalid', name !== null, name ?? 'no supplier name');
  const numberCheck = (isPresent: boolean, detail: string) =>
    check('supplier-tax-number', 'invalid', isPresent, detail);
  // Looked for only if there is no valid VAT number, which always goes first.
  const steuernummer = number.valid ? null : steuernummerOf(vendor);
  // Returns without a check on validity. Otherwise the same digits, tested as a VAT number, could
  // bring a proper German invoice to 'review'.
  if (steuernummer) return [nameCheck, numberCheck(true, `Steuernummer ${steuernummer}`)];
  if (!number.present) return [nameCheck, numberCheck(false, 'no supplier VAT / tax number')];
  const checks = [nameCheck, numberCheck(true, number.detail)];
  // A number derived from another one is accepted, but the detail says where it came from, so that
  // a reader can compare it with the paper.
  if (source.from !== 'vat') {
    const origin = source.from === 'eori' ? 'the EORI number' : 'the tax number';
    const detail = `VAT number ${number.normalized} taken from ${origin} ${source.printed} printed on the invoice`;
    checks.push(check('supplier-tax-number-source', 'info', true, detail));
  }
  // Only a definite false fails. A number whose form cannot be judged passes here, but is not
  // handed on as the supplier's VAT number.
  return [...checks, check('supplier-tax-number-valid', 'review', number.valid !== false, number.detail)];
}

/** Spain, Italy and others list only who trades with other states, so most suppliers at home are rightly missing. */
function viesCheck({ vatScheme }: FiscalDocument, vatId: string | null, context: FiscalContext): FiscalCheck | null {
  if (!vatId) return null;
  // An answer given for this very document goes before the lookup.
  const answer = context.vies ?? context.viesOf?.(vatId);
  // Without a clear yes or no there is no check at all, so an unanswered question is never taken
  // for a missing registration.
  if (typeof answer?.valid !== 'boolean') return null;
  // Only the day is kept: 2024-04-01 08:00:00 becomes 2024-04-01. `viesAnswerIn` reads it back
  // from this wording, so the two have to change together.
  const on = answer.checkedAt ? ` (checked ${answer.checkedAt.slice(0, 10)})` : '';
  const detail = answer.valid ? `${vatId} registered in VIES${on}` : `${vatId} not registered in VIES${on}`;
  return check('supplier-vies', vatScheme === 'reverse_charge' ? 'review' : 'info', answer.valid, detail);
}

/** What a document's stored checks say of the number, in the words above. */
export function viesAnswerIn(checks: readonly JsonRecord[], vatId: string): KnownViesAnswer | null {
  const told = checks.find(({ code }) => code === 'supplier-vies');
  const detail = text(told?.detail);
  // The blank after the number keeps a longer one with the same beginning from matching. If the
  // supplier's number has changed since, the stored answer is not used.
  if (!detail.startsWith(`${vatId} `)) return null;
  // The day comes back without its time, and is null if the detail names none.
  return { valid: told?.ok === true, checkedAt: /\(checked (\S+)\)/.exec(detail)?.[1] ?? null };
}

function customerNamedCheck(type: string, buyer: VatParty | null | undefined): FiscalCheck | null {
  // A receipt need not name its customer, so it gets no check instead of a passed one.
  if (!FULL_TYPES.has(type)) return null;
  const name = trimmedOrNull(buyer?.name);
  return check('customer-named', 'review', name !== null, name ?? 'the customer is not named');
}

/** Not made on a document that the company issued itself, nor for a company that nothing identifies. */
function addresseeCheck(
  { vendor, buyer }: FiscalDocument,
  company: CompanyIdentity | null | undefined,
): FiscalCheck | null {
  if (!company || !buyer?.name?.trim()) return null;
  // A name that yields no words to compare is passed over. The first VAT number then stands for
  // the company in the message, and with neither the check is not made.
  const companyName = company.names.find((name) => nameTokens(name).length > 0) ?? company.vatIds[0];
  // Any kind of match with the supplier will do, even one with a differing VAT number, since the
  // customer of the company's own invoice is rightly somebody else.
  if (!companyName || isCompany(vendor, company)) return null;
  const match = isCompany(buyer, company);
  // A fitting name with another VAT number fails, and the detail asks for the profile to be
  // corrected if the number is the company's.
  return check(
    'customer-is-company',
    'review',
    match === 'vat' || match === 'name',
    addresseeDetail(match, buyer, companyName),
  );
}

function addresseeDetail(match: CompanyMatch, buyer: VatParty, companyName: string): string {
  switch (match) {
    case 'vat':
      return `addressed to the company (VAT ${buyer.vatId})`;
    case 'name':
      return `addressed to ${buyer.name}`;
    case 'vat-differs':
      return `addressed to ${buyer.name} with VAT number ${buyer.vatId}, which is not in the company’s VAT profile: if it is the company’s, correct it there`;
    case false:
      return `addressed to “${buyer.name}”, not ${companyName}`;
  }
}

function amountsCheck(document: FiscalDocument, { problems }: Sums): FiscalCheck {
  // Comes before the problems found in the sums, as these say little without a total to compare
  // them with.
  if (!isFigure(document.total)) return check('amounts-add-up', 'review', false, 'no total');
  return check('amounts-add-up', 'review', problems.length === 0, problems.join('; ') || 'amounts add up');
}

function ratesCheck(document: FiscalDocument, country: string | null): FiscalCheck | null {
  // The rate of the document often repeats that of a tier, so each is kept once and missing ones
  // are dropped.
  const stated = [...new Set([...statedTiers(document).map(({ rate }) => rate), document.vatRate])].filter(isFigure);
  if (stated.length === 0 || !country) return null;
  // The day of the supply decides which rates applied: an invoice of 2024-05-10 for a supply of
  // 2024-04-30 is held to the rates of April.
  const date = document.supplyDate || document.issueDate;
  // With a date, the rate must have been in force on that day. Without one, it is enough that the
  // country is known to have it.
  const foreign = stated.filter(
    (rate) => !(date ? isRateValidOn(country, rate, date) : isRecognizedVatRate(country, rate)),
  );
  if (foreign.length === 0) return check('rates-of-country', 'review', true, `${stated.join('%, ')}% (${country})`);
  const on = date ? ` on ${date}` : '';
  // Separates a wrong rate from a country without known rates, such as AU. Both fail, but only the
  // first says something against the invoice.
  const detail = ratesOn(country)
    ? `${foreign.join('%, ')}% is not a ${country} VAT rate${on}`
    : `the VAT rates of ${country} are not known`;
  return check('rates-of-country', 'review', false, detail);
}

/** A receipt need not say why a part has no VAT, as the deposits on bottles or food in Malta. */
function exemptionCheck(
  type: string,
  document: FiscalDocument,
  sums: Sums,
  supplierCountry: string | null,
): FiscalCheck | null {
  // A part at 0% is ordinary in these states and needs no reason, but reverse charge has to be
  // stated there too.
  const mayBeZeroRated = ZERO_RATING_STATES.has(supplierCountry ?? '') && document.vatScheme !== 'reverse_charge';
  if (SIMPLIFIED_TYPES.has(type) || mayBeZeroRated) return null;
  // Either a remainder that the sums leave untaxed or a part shown without VAT asks for a reason.
  // With 100 taxed in a subtotal of 128, the other 28 need one.
  if (!sums.untaxedRemainder && !showsPartWithoutVat(document)) return null;
  const texts = [
    ...(document.exemptionNotes ?? []),
    ...(document.lineItems ?? []).flatMap((item) => [item.description, item.exemptionReason]),
    document.rawText,
  ];
  // The reader also knows reverse charge in languages that the words lack.
  const wording =
    statedExemption(texts.filter(Boolean).join(' \n ')) ??
    (document.vatScheme === 'reverse_charge' ? 'reverse charge' : null);
  const detail = wording ? `exemption stated (“${wording}”)` : 'a 0% / exempt part with no stated exemption';
  return check('exemption-stated', 'review', wording !== null, detail);
}

function showsPartWithoutVat(document: FiscalDocument): boolean {
  // A tier without a rate counts like one at 0%, but only with a positive base, so an empty tier
  // or a credited one does not ask for a reason.
  return (
    statedTiers(document).some(({ rate, taxable }) => !rate && isFigure(taxable) && taxable > 0) ||
    (document.lineItems ?? []).some((item) => item.exempt === true) ||
    SCHEMES_WITHOUT_VAT.has(document.vatScheme ?? '')
  );
}

function customerNumberCheck({ vatScheme, buyer }: FiscalDocument): FiscalCheck | null {
  // Under reverse charge the customer owes the VAT, so the invoice has to show the customer's
  // number. Only its presence is checked here, not its form.
  if (vatScheme !== 'reverse_charge') return null;
  const vatId = trimmedOrNull(buyer?.vatId);
  const detail = vatId ? `customer ${vatId}` : 'reverse charge without the customer’s VAT number';
  return check('customer-vat-number', 'review', vatId !== null, detail);
}
