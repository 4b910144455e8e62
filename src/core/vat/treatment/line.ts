/** A line while it is being judged, and the steps that sales and purchases share. */
import { minBy } from '#shared/collections';
import { round2, smallestUnit } from '#shared/money';
import { MOST_ROUNDED_OFF, rounderFor } from '../amounts';
import { type DeterminationInput, type DeterminationLine, isShareSet } from '../determinations';
import type { Citation } from '../law/citations';
import { AT_COST, EXEMPT_148, ONLY_AT_COST, REVERSE } from '../law/markers';
import { isRateValidOn, ratesOn } from '../law/rates';
import type { NaturedLine } from '../lines/nature';
import type { VatSystem } from '../parties';
import type { ActiveRegistration } from '../profile/registrations';

/** What holds for every line of a document. */
export interface LineContext {
  input: DeterminationInput;
  sign: 1 | -1;
  date: string | null;
  supplier: VatSystem;
  customer: VatSystem;
  establishment: string | null;
  /** Those valid on the document's date, by country, in the profile's order. */
  registrations: ReadonlyMap<string, ActiveRegistration>;
  /** All that the document says about being free of VAT. */
  exemptionWording: string;
  documentText: string;
}

export interface LineCase extends LineContext {
  /** Its amounts have no sign. */
  built: NaturedLine;
  /** It and those beside it. */
  lines: readonly NaturedLine[];
  hasVat: boolean;
  /** The answer so far. */
  line: DeterminationLine;
  /** The country whose VAT on a purchase may be deducted. */
  deductIn: string | null;
  /** The country where the company must account for the VAT of a purchase itself. */
  selfAssessIn: string | null;
  /** What is asked about how much VAT is on this line, if that matters. */
  ifDeductedApart: string | null;
}

type Ruling = Partial<Pick<DeterminationLine, 'placeOfSupply' | 'placeRule' | 'treatment' | 'liable' | 'vatCorrect'>>;

const RAW_TEXT_SEARCHED = 4000;

/** Rounded amounts put a computed rate a little off the legal one. */
const COMPUTED_RATE_TOLERANCE = 0.6;

export function openLine(built: NaturedLine, context: LineContext, lines: readonly NaturedLine[]): LineCase {
  const rounded = rounderFor(context.input.doc.currency);
  const line: DeterminationLine = {
    index: built.index,
    description: built.line.description ?? null,
    nature: built.nature,
    natureFrom: built.from,
    net: rounded(context.sign * built.net),
    vat: rounded(context.sign * built.vat),
    rate: built.rate,
    placeOfSupply: null,
    placeRule: '',
    treatment: 'unknown',
    liable: 'none',
    vatCorrect: 'unknown',
    deductiblePct: 0,
    recovery: 'none',
    recoveryCountry: null,
    recoverable: 0,
    selfAssessed: 0,
    selfAssessedRate: null,
    notes: [...built.notes],
    review: built.isGuess
      ? ['No VAT amount is printed, and the items do not come to the total — check the invoice, and type its VAT.']
      : [],
    cites: [...built.cites],
  };
  return {
    ...context,
    built,
    lines,
    hasVat: built.vat > 0,
    line,
    deductIn: null,
    selfAssessIn: null,
    ifDeductedApart: null,
  };
}

/** Records a finding with the provisions that it rests on. */
export function rule(line: DeterminationLine, ruling: Ruling, ...cites: Citation[]): void {
  Object.assign(line, ruling);
  line.cites.push(...cites);
}

/** What the line and its document say about being free of VAT. */
export function wordingOf({ built, exemptionWording }: LineCase): string {
  return `${built.line.exemptionReason ?? ''} ${exemptionWording}`;
}

/** The wording, and the opening of the document's own text. */
export function notesOf(judged: LineCase): string {
  return `${wordingOf(judged)} ${judged.input.doc.rawText?.slice(0, RAW_TEXT_SEARCHED) ?? ''}`;
}

/** In words, or by what the reader made of a language that the words lack. */
export function isReverseCharge(judged: LineCase): boolean {
  return judged.input.doc.vatScheme === 'reverse_charge' || REVERSE.test(notesOf(judged));
}

/**
 * By its own reason or name, unless a person has said what the line is. One under reverse charge is a price, and what a document
 * of one line says of that is of this line.
 */
export function isAtCost(judged: LineCase): boolean {
  const { line, built, hasVat, input } = judged;
  if (hasVat || line.natureFrom === 'override') return false;
  const { description, exemptionReason } = built.line;
  const grounds = input.doc.lineItems?.length === 1 ? wordingOf(judged) : exemptionReason;
  if (REVERSE.test(grounds) || EXEMPT_148.test(grounds)) return false;
  return AT_COST.test(exemptionReason) || ONLY_AT_COST.test(description);
}

export function isBesideTaxed({ lines }: LineCase): boolean {
  return lines.some(({ vat }) => vat > 0);
}

/** An invoice may list by how much its total is rounded. */
export function isRounding(judged: LineCase): boolean {
  const most = MOST_ROUNDED_OFF * smallestUnit(judged.input.doc.currency);
  return !judged.hasVat && isBesideTaxed(judged) && judged.built.net <= most;
}

/** Those of the VAT table. Of a sale, whose net is declared, too, also the one for the whole. */
function printedRates({ doc: { vatLines, vatRate }, issuedByCompany }: DeterminationInput): number[] {
  if (vatLines?.length) return vatLines.flatMap(({ rate }) => rate ?? []);
  return issuedByCompany && vatRate ? [vatRate] : [];
}

/** Where rates are printed, it is one of them: the average of several may lie near another. */
function rateNear(rate: number, country: string, { date, input }: LineCase): number | null {
  const printed = printedRates(input);
  const legal = ratesOn(country, date)?.all ?? [];
  const possible = printed.length > 0 ? printed.filter((other) => isRateValidOn(country, other, date)) : legal;
  const distance = (other: number) => round2(Math.abs(other - rate));
  const nearest = minBy(
    possible.filter((other) => other > 0),
    distance,
  );
  return nearest && distance(nearest) <= COMPUTED_RATE_TOLERANCE ? nearest : null;
}

/** Whether the line's rate is one of the country's on that day. A computed rate close to one becomes that one. */
export function checkRate(judged: LineCase, country: string | null, advice = 'check the invoice'): void {
  const { line, built, hasVat, date, input } = judged;
  if (!country || !hasVat || line.rate === null) return;
  if (!ratesOn(country, date)) {
    // What the company has charged it owes, whatever the rate.
    const isAsked = !input.issuedByCompany && !isShareSet(input);
    if (isAsked) line.review.push(`Tolvik does not know the VAT rates of ${country} — set what can be deducted.`);
    return;
  }
  const where = `${country} on ${date ?? 'its date'}`;
  if (!built.derived) {
    if (isRateValidOn(country, line.rate, date)) line.vatCorrect = 'yes';
    else if (!isShareSet(input)) line.review.push(`${line.rate}% is not a VAT rate of ${where} — ${advice}.`);
    return;
  }
  const rate = rateNear(line.rate, country, judged);
  if (rate !== null) {
    line.rate = rate;
    line.vatCorrect = 'yes';
  } else if (!isShareSet(input)) {
    // Once a person has set one share for all of the VAT, it matters no more how much of it is on which line.
    const hasRates = printedRates(input).length > 0;
    const whose = hasRates ? 'on the document' : `of ${where}`;
    const question = `The VAT on this line is ${line.rate}% of its amount (computed — no rate printed), which is no VAT rate ${whose} — ${advice}.`;
    if (hasRates && !input.issuedByCompany) judged.ifDeductedApart = question;
    else line.review.push(question);
  }
}
