/** What stands in the way of deducting a purchase's VAT, though its lines would allow it. */
import { sumBy } from '#shared/collections';
import { isOneOf } from '#shared/values';
import { isCustomsDeclaration, vatPaperType } from './customs-paper';
import { type DeterminationInput, type DeterminationLine, isShareSet, type VatDetermination } from './determinations';
import { SIMPLIFIED_TYPES } from './fiscal-rules';
import { C, type Citation } from './law/citations';
import { CUSTOMS, takesAllTaxes } from './law/markers';
import { standardRateOn } from './law/rates';
import { isSmallPaper, receiptAboveLimit, simplifiedInvoiceLimit } from './law/simplified-invoices';
import { EXEMPT_NATURES, GOODS_NATURES, type Nature, OUTSIDE_NATURES } from './natures';
import { baseDeduction } from './recovery';
import type { LineContext } from './treatment/line';

/** Percentage points, for the cents of small sums. */
const RATE_ROUNDING = 1;

export type Validity = VatDetermination['documentValid'];

/** Something about the document as a whole that blocks its deduction. */
interface Obstacle {
  reason: string;
  citation?: Citation;
  /** Only another paper can help. Of small ones nobody is asked: the run names them together. */
  isMinor?: boolean;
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

function sellerObstacles({ issuedByCompany }: DeterminationInput): Obstacle[] {
  if (issuedByCompany !== null) return [];
  const reason =
    'Names the company as the seller, but the money went the other way. If the company bought this, set what can be deducted here. If it sold this, unlink that payment.';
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

/** Of a purchase whose lines are judged. A person sees the first. */
export function obstaclesOf(context: LineContext, validity: Validity, lines: DeterminationLine[]): Obstacle[] {
  const { input } = context;
  // Once a person has decided that nothing is deducted, nothing about the document can stand in the way of it.
  const isGivenUp = input.overrides?.deductiblePct === 0;
  if (isGivenUp || hasNothingToClaim(lines, input)) return [];
  const natures = lines.map(({ nature }) => nature);
  const ofValidity = isLookedAt(context, validity, lines) ? [] : validityObstacles(context, validity, natures);
  const mayRepeat = !isShareSet(input) && lines.some(({ recoverable }) => recoverable !== 0);
  const ofOthers = mayRepeat
    ? [...sellerObstacles(input), ...depositObstacles(input), ...customsObstacles(input, lines)]
    : [];
  // A deposit is why sums don't add up, so it comes before what is wrong with them.
  return [...ofOthers, ...ofValidity, ...addresseeObstacles(input)];
}
