/** The VAT engine. It reads nothing but its input, so the same input always gives the same answer. */
import { sumBy, unique, uniqueBy } from '#shared/collections';
import { hasDayShape } from '#shared/days';
import { currencyDecimals } from '#shared/money';
import { joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { moneyWord, plainAmount } from '#shared/written-money';
import { rounderFor } from './amounts';
import { isCustomsDeclaration, vatPaperType } from './customs-paper';
import {
  type DeterminationInput,
  type DeterminationLine,
  type EcSale,
  inputsHash,
  isShareSet,
  REFUND_ROUTES,
  type VatDetermination,
  type VatStatus,
  type VatTotals,
} from './determinations';
import { FULL_TYPES, SIMPLIFIED_TYPES } from './fiscal-rules';
import { isBusiness } from './law/activities';
import { C, type Citation } from './law/citations';
import { VAT_KB_VERSION } from './law/countries';
import { CUSTOMS, takesAllTaxes } from './law/markers';
import { standardRateOn } from './law/rates';
import { isSmallPaper, receiptAboveLimit, simplifiedInvoiceLimit } from './law/simplified-invoices';
import { isEuVatArea, vatCountryOf } from './law/territories';
import { buildLines } from './lines/build';
import { documentTextOf, withNatures } from './lines/nature';
import { EXEMPT_NATURES, GOODS_NATURES, type Nature, OUTSIDE_NATURES } from './natures';
import { vatSystemOf } from './parties';
import type { VatProfile, VatRegistration } from './profile/record';
import { baseDeduction, deduct } from './recovery';
import { checkTaxId } from './tax-numbers';
import { type ActiveRegistration, type LineCase, type LineContext, openLine } from './treatment/line';
import { treatPurchase } from './treatment/purchase';
import { treatSale } from './treatment/sale';
import { VAT_ENGINE_VERSION, VAT_LAW_VERSION } from './versions';

/** Percentage points, for the cents of small sums. */
const RATE_ROUNDING = 1;

type Direction = VatDetermination['direction'];
type Validity = VatDetermination['documentValid'];

/** Something about the document as a whole that blocks its deduction. */
interface Obstacle {
  reason: string;
  citation?: Citation;
  /** Only another paper can help. Of small ones nobody is asked: the run names them together. */
  isMinor?: boolean;
}

/** The registrations valid on a day, by country; of two in one country the first. Without a day, all count. */
export function activeRegistrations(profile: VatProfile, date: string | null): Map<string, ActiveRegistration> {
  const active = new Map<string, ActiveRegistration>();
  for (const { country: given, vatNumber, validFrom, validTo } of profile.registrations) {
    const country = vatCountryOf(given);
    const lapsed = date && ((validFrom && date < validFrom) || (validTo && date > validTo));
    if (country && !lapsed && !active.has(country)) active.set(country, { country, vatNumber });
  }
  return active;
}

/**
 * That of the supply, but a credit note counts once it is issued. A sale is placed by its invoice if that comes before, as VAT is
 * due with what is paid ahead, unless the company was registered in some state only in between.
 */
function taxDayOf(input: DeterminationInput, type: string): string | null {
  const { issuedByCompany, profile } = input;
  const { supplyDate, issueDate } = input.doc;
  if (!hasDayShape(supplyDate) || type === 'credit_note') return issueDate;
  if (!issuedByCompany || !hasDayShape(issueDate) || issueDate > supplyDate) return supplyDate;
  const isNewlyRegistered =
    activeRegistrations(profile, issueDate).size < activeRegistrations(profile, supplyDate).size;
  return isNewlyRegistered ? supplyDate : issueDate;
}

/** It takes the VAT of one member state under the number of another, whatever kind of registration a person took it for. */
function isOneStopShop({ kind, country, vatNumber }: VatRegistration): boolean {
  const number = checkTaxId(vatNumber, country);
  const isOfOtherState = number.valid === true && vatCountryOf(number.country) !== vatCountryOf(country);
  return kind === 'oss' || (isOfOtherState && isEuVatArea(number.country) && isEuVatArea(country));
}

/** A one-stop shop takes the VAT of sales to other states, but what was paid there is reclaimed. */
function registrationsFor({ profile, issuedByCompany }: DeterminationInput, date: string | null) {
  const home = vatCountryOf(profile.establishment);
  const registrations = profile.registrations.filter(
    (each) => issuedByCompany || !isOneStopShop(each) || vatCountryOf(each.country) === home,
  );
  return activeRegistrations({ ...profile, registrations }, date);
}

function contextOf(input: DeterminationInput, type: string): LineContext {
  const { doc, profile } = input;
  const date = taxDayOf(input, type);
  const registrations = registrationsFor(input, date);
  const lineReasons = (doc.lineItems ?? []).map((item) => item.exemptionReason);
  return {
    input,
    sign: type === 'credit_note' ? -1 : 1,
    date,
    supplier: vatSystemOf(doc.vendor, [...registrations.keys()]),
    customer: vatSystemOf(doc.buyer),
    establishment: vatCountryOf(profile.establishment),
    registrations,
    exemptionWording: joinPresent([...(doc.exemptionNotes ?? []), ...lineReasons, doc.vatScheme], ' '),
    documentText: documentTextOf(doc),
  };
}

function directionOf(input: DeterminationInput, type: string): Direction {
  if (!FULL_TYPES.has(type) && !SIMPLIFIED_TYPES.has(type)) return 'none';
  if (input.issuedByCompany) return 'sale';
  const isOurs = input.bankDirection === 'out' || input.addressedToCompany !== false || type === 'credit_note';
  return isOurs ? 'purchase' : 'none';
}

function validityOf({ fiscal }: DeterminationInput, type: string): Validity {
  if (fiscal.notRead) return 'not-read';
  if (fiscal.verdict === 'invalid' || fiscal.verdict === 'review') return fiscal.verdict;
  if (SIMPLIFIED_TYPES.has(type)) return 'simplified';
  return fiscal.verdict ?? 'review';
}

/** Where VAT was charged, all that is asked of a line is whether it can be deducted. */
function withoutClaim(line: DeterminationLine): DeterminationLine {
  return line.vat === 0 ? line : { ...line, notes: [...line.notes, ...line.review], review: [] };
}

/** A till prints its rates in one table for all items. How much VAT is on which matters only if they aren't all deducted alike. */
function askWhereDeductedApart(purchases: LineCase[]): void {
  const taxed = purchases.filter(({ hasVat }) => hasVat);
  const ways = taxed.map(({ line }) => `${line.recovery} ${line.recoveryCountry} ${line.deductiblePct}`);
  if (unique(ways).length < 2) return;
  for (const { line, ifDeductedApart } of purchases) if (ifDeductedApart) line.review.push(ifDeductedApart);
}

function judgedLines(context: LineContext, direction: Direction): DeterminationLine[] {
  const { doc, fiscal, overrides, supplierRule, paymentCategory, profile } = context.input;
  if (direction === 'none' || fiscal.notRead) return [];
  const natures = {
    overrides: overrides?.lineNature,
    supplierRule,
    documentText: context.documentText,
    paymentCategory,
  };
  const judged = withNatures(buildLines(doc), natures).map((built, _index, lines) => openLine(built, context, lines));
  if (direction === 'sale') {
    judged.forEach(treatSale);
    return judged.map(({ line }) => line);
  }
  for (const purchase of judged) {
    treatPurchase(purchase);
    deduct(purchase);
  }
  askWhereDeductedApart(judged);
  const share = overrides?.deductiblePct ?? null;
  const isUnclaimed = share === 0 || (share === null && !isBusiness(profile));
  return judged.map(({ line }) => (isUnclaimed ? withoutClaim(line) : line));
}

/** More VAT than the country's rate comes to was misread. Import VAT is of goods that the paper itself does not sell. */
function isVatMisread(lines: DeterminationLine[], { supplier, date }: LineContext): boolean {
  const sold = lines.filter(({ treatment }) => treatment !== 'import');
  const net = Math.abs(sumBy(sold, (line) => line.net));
  const vat = Math.abs(sumBy(sold, (line) => line.vat));
  const rate = supplier.country && standardRateOn(supplier.country, date);
  return typeof rate === 'number' && vat > (net * (rate + RATE_ROUNDING)) / 100;
}

/** Whoever says how much can be deducted has looked at the paper. Only VAT that was charged takes a valid invoice all the same. */
function isLookedAt(context: LineContext, validity: Validity, lines: DeterminationLine[]): boolean {
  if (!isShareSet(context.input)) return false;
  // Where the state's own limit for receipts isn't known, only a person can tell whether one will do.
  const isReceiptOpen = validity === 'simplified' && !simplifiedInvoiceLimit(context.supplier.country)?.confirmed;
  const isOpen = validity === 'review' || isReceiptOpen;
  return lines.every(({ vat }) => vat === 0) || (isOpen && !isVatMisread(lines, context));
}

function isSmallSlip(doc: DeterminationInput['doc']): boolean {
  return SIMPLIFIED_TYPES.has(vatPaperType(doc)) && isSmallPaper(doc);
}

/** Often free of VAT. */
const FREE_NATURES = new Set<Nature>(['passenger_transport', 'port_fee', ...OUTSIDE_NATURES, ...EXEMPT_NATURES]);

/**
 * Whose name a flight or a hotel bears, or whether a registry's receipt is a VAT invoice, matters to no return if nothing of it
 * would come back. Where the company deducts nothing, none does, nor of a small till receipt without VAT, nor of an invoice that is
 * free of VAT as a whole, such as a small business's. Of customs' paper the VAT may not have been read.
 */
function hasNothingToClaim(lines: DeterminationLine[], { doc, profile }: DeterminationInput): boolean {
  if (lines.some((line) => line.recoverable !== 0 || line.selfAssessed !== 0)) return false;
  if (baseDeduction(profile).pct === 0) return true;
  const isOfCustoms = lines.some(({ description }) => CUSTOMS.test(`${description ?? ''} ${doc.vendor?.name ?? ''}`));
  const isWhollyFree = isSmallSlip(doc) || isOneOf(doc.vatScheme, ['exempt', 'not_subject']);
  const isFree = ({ nature }: DeterminationLine) => isWhollyFree || FREE_NATURES.has(nature);
  return !isOfCustoms && lines.every((line) => (line.vat ? !line.review.length : isFree(line)));
}

function validityObstacles(context: LineContext, validity: Validity, natures: Nature[]): Obstacle[] {
  const { doc, fiscal, addressedToCompany } = context.input;
  if (validity === 'invalid') {
    const reasons = fiscal.reasons.length > 0 ? ` (${fiscal.reasons.join('; ')})` : '';
    const reason = `Not a valid VAT invoice${reasons}: its VAT cannot be deducted until a proper invoice is obtained.`;
    return [{ reason, citation: C.art178a, isMinor: isSmallSlip(doc) }];
  }
  if (validity === 'review') {
    // Whom it is addressed to has a sentence of its own.
    const isTold = fiscal.reasons.length > 0 || addressedToCompany === false;
    const reasons = isTold ? fiscal.reasons : ['The invoice’s VAT checks need a look.'];
    return reasons.map((reason) => ({ reason }));
  }
  const insufficient = validity === 'simplified' && needsInvoice(context, natures);
  return insufficient ? [{ ...insufficient, isMinor: isSmallPaper(doc) }] : [];
}

/** Why only an invoice would deduct anything. A till's small slip that names the company is one. */
function needsInvoice({ input, supplier: { country }, customer }: LineContext, natures: Nature[]): Obstacle | null {
  if (!country) return null;
  const { doc, addressedToCompany } = input;
  const lacksNumber = simplifiedInvoiceLimit(country)?.namesCustomer && !customer.vatId;
  const isInvoice = isSmallPaper(doc) && addressedToCompany && doc.invoiceNumber && !lacksNumber;
  const aboveLimit = isInvoice ? null : receiptAboveLimit(country, doc, natures);
  // Whoever sets a share has seen the number on it.
  if (aboveLimit || !lacksNumber || isShareSet(input)) return aboveLimit;
  return { reason: `${country} allows no deduction by a receipt that lacks the company’s VAT number.` };
}

function addresseeObstacles({ doc, addressedToCompany, addressedToGroup }: DeterminationInput): Obstacle[] {
  if (addressedToCompany !== false) return [];
  const reason = addressedToGroup
    ? `Addressed to ${addressedToGroup}, another company of the group: its VAT is that company’s to deduct — not this one’s (paid on its behalf?).`
    : 'The invoice is not addressed to the company.';
  return [{ reason, isMinor: !addressedToGroup && isSmallPaper(doc) }];
}

/** A final invoice may charge VAT on the whole, of which the invoice of its deposit has a part. */
function depositObstacles({ depositInvoice }: DeterminationInput): Obstacle[] {
  if (!depositInvoice) return [];
  const reason = `Lists as paid what invoice ${depositInvoice} had asked for, whose VAT is deducted by itself. If this one charges VAT on the whole, correct its total and VAT in Documents to what was left, or set that none can be deducted if nothing was. If not, set what can be deducted here.`;
  return [{ reason }];
}

function customsObstacles({ doc }: DeterminationInput, lines: DeterminationLine[]): Obstacle[] {
  // A receipt for a return may also list interest.
  const isOfImport = lines.some(({ nature, description }) => GOODS_NATURES.has(nature) || CUSTOMS.test(description));
  if (takesAllTaxes(doc.vendor?.name) && !isOfImport) {
    const reason =
      'From an office that takes both import VAT and the VAT of the company’s own returns. Set what can be deducted here: none if it is of a return.';
    return [{ reason }];
  }
  if (!isCustomsDeclaration(doc)) return [];
  const reason =
    'A customs declaration: its VAT is deducted once. Set what can be deducted here: none if another paper of this import is counted, such as customs’ receipt.';
  return [{ reason }];
}

function totalsOf(
  lines: DeterminationLine[],
  { direction, blocked, currency }: { direction: Direction; blocked: boolean; currency: string | null },
): VatTotals {
  const rounded = rounderFor(currency);
  const total = (amountOf: (line: DeterminationLine) => number) => rounded(sumBy(lines, amountOf));
  const vat = total((line) => line.vat);
  const sale = direction === 'sale';
  // Nothing is recoverable or self-assessed on a sale, nor recoverable on a blocked purchase: those sums come out as 0.
  return {
    vat,
    deductibleInReturn: total((line) => (line.recovery === 'return' ? line.recoverable : 0)),
    refundable: total((line) => (isOneOf(line.recovery, REFUND_ROUTES) ? line.recoverable : 0)),
    notRecoverable:
      sale || blocked ? 0 : total((line) => (line.vat && !line.selfAssessed ? line.vat - line.recoverable : 0)),
    selfAssessedOutput: total((line) => line.selfAssessed),
    selfAssessedInput: total((line) => (line.selfAssessed ? line.recoverable : 0)),
    outputVat: sale ? vat : 0,
    outputNet: sale ? total((line) => line.net) : 0,
  };
}

function statusOf(direction: Direction, review: string[], totals: VatTotals): VatStatus {
  if (direction === 'none') return 'none';
  if (review.length > 0) return 'review';
  if (direction === 'sale') return 'output';
  if (totals.deductibleInReturn !== 0) return 'claimable';
  if (totals.refundable !== 0) return 'refund';
  if (totals.selfAssessedOutput !== 0) return 'claimable';
  return totals.vat !== 0 ? 'not-recoverable' : 'none';
}

function registrationOf(lines: DeterminationLine[], { registrations }: LineContext): ActiveRegistration | null {
  const country = lines.find((line) => line.recovery === 'return')?.recoveryCountry;
  return country ? (registrations.get(country) ?? { country, vatNumber: null }) : null;
}

function whyNotRecoverable(lines: DeterminationLine[]): string {
  const note = lines.flatMap((line) => line.notes).find(Boolean);
  return note ?? lines.flatMap((line) => line.cites).at(-1)?.text ?? 'no route';
}

type Findings = Pick<VatDetermination, 'registration' | 'lines' | 'totals' | 'status'>;

function summaryOf(
  { status, totals, lines, registration }: Findings,
  review: string[],
  currency: string | null,
): string {
  const figure = (value: number) => value.toFixed(currencyDecimals(currency));
  const amount = (value: number) => plainAmount(value, currency);
  switch (status) {
    case 'not-read':
      return 'Not read from its file yet — determined once it is read.';
    case 'review':
      return `To check: ${review[0]}`;
    case 'output':
      return `Output VAT ${amount(totals.outputVat)}${registration ? ` in the ${registration.country} return` : ''}.`;
    case 'claimable': {
      const selfAssessed = totals.selfAssessedOutput;
      const reverseCharge = selfAssessed ? ` (reverse charge: ${figure(selfAssessed)} self-assessed)` : '';
      return `${amount(totals.deductibleInReturn)} deductible in the ${registration?.country ?? ''} return${reverseCharge}.`;
    }
    case 'refund': {
      const country = lines.find((line) => line.recoverable !== 0)?.recoveryCountry ?? 'the member state';
      return `${amount(totals.refundable)} recoverable by refund from ${country}.`;
    }
    case 'not-recoverable':
      return `${moneyWord(totals.vat, currency)} of VAT cannot be recovered: ${whyNotRecoverable(lines)}`;
    case 'none':
      return 'No VAT.';
  }
}

function ecSaleOf(lines: DeterminationLine[], { customer, establishment, input }: LineContext): EcSale | null {
  const { vatId, country, area } = customer;
  if (!vatId || !country || country === establishment || area !== 'EU') return null;
  const isGoods = (line: DeterminationLine) => line.placeRule === 'art. 138';
  const listed = lines.filter((line) => line.treatment === 'reverse_charge' || isGoods(line));
  if (listed.length === 0) return null;
  const net = rounderFor(input.doc.currency)(sumBy(listed, (line) => line.net));
  return { customerVat: vatId, country, net, kind: listed.some(isGoods) ? 'goods' : 'services' };
}

/** `hash` spares a caller who already has the input's fingerprint from computing it twice. */
export function determineVat(input: DeterminationInput, hash = inputsHash(input)): VatDetermination {
  const type = vatPaperType(input.doc);
  const context = contextOf(input, type);
  const direction = directionOf(input, type);
  const documentValid = validityOf(input, type);

  const judged = judgedLines(context, direction);
  const natures = judged.map(({ nature }) => nature);
  // Once a person has decided that nothing is deducted, nothing about the document can stand in the way of it.
  const isGivenUp = input.overrides?.deductiblePct === 0;
  const isClaimed = direction === 'purchase' && !isGivenUp && !hasNothingToClaim(judged, input);
  const isSettled = isLookedAt(context, documentValid, judged);
  const ofValidity = isSettled ? [] : validityObstacles(context, documentValid, natures);
  const mayRepeat = !isShareSet(input) && judged.some(({ recoverable }) => recoverable !== 0);
  const ofOthers = mayRepeat ? [...depositObstacles(input), ...customsObstacles(input, judged)] : [];
  // The first is what a person sees, and a deposit is why sums don't add up.
  const obstacles = isClaimed ? [...ofOthers, ...ofValidity, ...addresseeObstacles(input)] : [];
  const blocked = obstacles.some(({ isMinor }) => !isMinor);
  const reasons = obstacles.map(({ reason }) => reason);
  const lines = judged.map((line) => {
    if (blocked) return { ...line, recoverable: 0 };
    // What the company owes for it under reverse charge is deducted by its own return.
    if (obstacles.length === 0 || line.vat === 0) return line;
    return withoutClaim({ ...line, recoverable: 0, notes: [...reasons, ...line.notes] });
  });
  const review = unique([...(blocked ? reasons : []), ...lines.flatMap((line) => line.review)].filter(Boolean));
  const totals = totalsOf(lines, { direction, blocked, currency: input.doc.currency });
  const status = input.fiscal.notRead && type !== 'payslip' ? 'not-read' : statusOf(direction, review, totals);
  const findings: Findings = { registration: registrationOf(lines, context), lines, totals, status };

  const ecSale = direction === 'sale' ? ecSaleOf(lines, context) : null;
  const cites = [
    ...obstacles.flatMap(({ citation }) => citation ?? []),
    ...(ecSale ? [C.art262] : []),
    ...lines.flatMap((line) => line.cites),
  ];
  return {
    invoiceId: input.invoiceId,
    mcId: input.mcId,
    direction,
    sign: context.sign,
    documentValid,
    currency: input.doc.currency,
    date: context.date,
    supplierCountry: context.supplier.country,
    supplierVat: context.supplier.vatId,
    customerCountry: context.customer.country,
    customerVat: context.customer.vatId,
    ...findings,
    summary: summaryOf(findings, review, input.doc.currency),
    review,
    cites: uniqueBy(cites, ({ ref, text }) => `${ref}\n${text ?? ''}`),
    ecSale,
    depositInvoice: status === 'output' ? input.depositInvoice : null,
    engineVersion: VAT_ENGINE_VERSION,
    lawVersion: VAT_LAW_VERSION,
    kbVersion: VAT_KB_VERSION,
    inputsHash: hash,
  };
}
