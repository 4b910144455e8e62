/** What the law says of one document, in words. */
import type { DeterminationLine, VatDetermination } from '#core/vat/determinations';
import type { KnownNature } from '#core/vat/natures';
import { dayWord } from '#pages/kit/format';
import { sumBy } from '#shared/collections';
import { round2 } from '#shared/money';
import { joinPresent, oneFullStop } from '#shared/text';
import { countryName, money } from '../words';

/** What a person may say that a line is. */
export const NATURES = {
  service: 'A service',
  goods: 'Goods',
  fuel: 'Fuel / bunkers',
  provisions: 'Provisions',
  berth: 'Berth / marina',
  port_fee: 'Port dues',
  repair: 'Repair work',
  agency: 'Agency / clearance',
  professional: 'Professional services',
  crew: 'Crew services',
  restaurant: 'Restaurant',
  accommodation: 'Hotel',
  vessel_hire: 'Vessel hire',
  insurance: 'Insurance',
  financial: 'Financial',
  telecom: 'Telecom',
  software: 'Software',
  entertainment: 'Entertainment',
  public_fee: 'Public fee',
  tax: 'Tax / duty',
} satisfies Partial<Record<KnownNature, string>>;

interface LawFact {
  name: string;
  text: string;
  isWarning?: boolean;
}

/** The line that speaks for the document. A person's answer is for the one in question. */
export function leadingLine({ lines }: VatDetermination): DeterminationLine | undefined {
  return (
    lines.find(({ review }) => review.length > 0) ?? lines.find(({ vat, net }) => vat !== 0 || net !== 0) ?? lines[0]
  );
}

/** The leading line, and those filed like it about which the same is asked: a chandler's invoice has a dozen. */
export function linesAsked(answer: VatDetermination): DeterminationLine[] {
  const leading = leadingLine(answer);
  const isLikewise = ({ nature, natureFrom, review: [question] }: DeterminationLine) =>
    natureFrom === 'reader-category' && nature === leading?.nature && question && question === leading.review[0];
  return answer.lines.filter((line) => line === leading || isLikewise(line));
}

/**
 * The lines with VAT that is not due. One can also be wrong for having none, and that no supplier is asked to correct, nor a
 * credit note that takes such VAT back.
 */
function wronglyCharged({ lines }: VatDetermination): DeterminationLine[] {
  return lines.filter(({ vatCorrect, vat }) => vatCorrect === 'no' && vat > 0);
}

export function chargesWrongVat(answer: VatDetermination): boolean {
  return wronglyCharged(answer).length > 0;
}

/** The run can ask about a paper whose own answer is clear, as when it seems to repeat another. Until then it counts nothing of it. */
export function askedAbout<Answer extends VatDetermination>(answer: Answer, questions: readonly string[] = []): Answer {
  return questions.length > 0 ? { ...answer, status: 'review', review: [...questions] } : answer;
}

function vatOf(lines: readonly DeterminationLine[]): number {
  return round2(sumBy(lines, ({ vat }) => vat));
}

function chargedWords(answer: VatDetermination): string {
  const { totals, currency, status, summary } = answer;
  if (chargesWrongVat(answer))
    return `Not due: ${money(vatOf(wronglyCharged(answer)), currency)} cannot be deducted or reclaimed anywhere`;
  if (status === 'review') return 'Not counted until it is decided';
  if (status === 'refund') return `${money(totals.refundable, currency)} comes back by refund`;
  return status === 'claimable' ? `${money(totals.deductibleInReturn, currency)} is deducted in the return` : summary;
}

export function lawFacts(answer: VatDetermination, companyLabel: string): LawFact[] {
  const line = leadingLine(answer);
  const liable = {
    // On a sale it is the other party that accounts for the VAT.
    customer: `${answer.direction === 'sale' ? 'The customer' : companyLabel}, under reverse charge`,
    supplier: 'The supplier, on its invoice',
    importer: 'The importer, at customs',
    none: 'No VAT is owed',
  };
  const place = line?.placeOfSupply
    ? joinPresent([countryName(line.placeOfSupply), line.placeRule], ' — ')
    : 'Not decided yet';
  const facts: LawFact[] = [
    { name: 'Taxed in', text: place },
    { name: 'Who owes it', text: liable[line?.liable ?? 'none'] },
  ];
  if (answer.totals.vat !== 0)
    facts.push({ name: 'The VAT charged', text: chargedWords(answer), isWarning: chargesWrongVat(answer) });
  const advice = answer.review[0] ?? line?.review[0] ?? line?.notes[0];
  if (advice) facts.push({ name: 'What to do', text: advice });
  return facts;
}

export function correctionRequest(
  answer: VatDetermination,
  names: { vendor?: string | null; number?: string | null; addressee: string },
): string {
  const wrong = wronglyCharged(answer);
  const [line] = wrong;
  const charged = vatOf(wrong);
  const rule = line?.placeRule ? ` (${line.placeRule})` : '';
  const references = answer.cites.length > 0 ? ` (${answer.cites.map(({ ref }) => ref).join(', ')})` : '';
  return [
    `Dear ${names.vendor || 'Sir or Madam'},`,
    `Your invoice ${names.number ?? ''} of ${dayWord(answer.date)} charges ${countryName(answer.supplierCountry)} VAT of ${money(charged, answer.currency)}. The supply is taxed in ${countryName(line?.placeOfSupply)}${rule} and the VAT is due from us under the reverse charge${references}.`,
    oneFullStop(
      `Please send us a corrected invoice without ${charged === answer.totals.vat ? 'VAT' : 'this VAT'}, stating “Reverse charge”, addressed to ${names.addressee}.`,
    ),
    'Thank you.',
  ].join('\n\n');
}

/** The core replaces a document's natures as a whole, so those that a person set on other lines are sent again. */
export function naturesWith(
  lines: readonly Pick<DeterminationLine, 'index' | 'nature' | 'natureFrom'>[],
  indexes: readonly number[],
  nature: KnownNature,
): Record<number, KnownNature> {
  const natures: Record<number, KnownNature> = {};
  for (const line of lines) {
    if (line.natureFrom === 'override' && line.nature !== 'unknown') natures[line.index] = line.nature;
  }
  for (const index of indexes) natures[index] = nature;
  return natures;
}
