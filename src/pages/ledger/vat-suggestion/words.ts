/** What the VAT suggestion says, and when it has something to say. */
import type { Treatment } from '#core/vat/determinations';
import type { KnownNature } from '#core/vat/natures';
import type { VatProposal, VatSuggestion } from '#core/vat/passes/suggestions';
import type { SupplierRule } from '#core/vat/profile/record';
import type { Choice } from '#pages/kit/field';
import { unique } from '#shared/collections';
import { joinPresent } from '#shared/text';

/**
 * Serves twice: as the options of the chooser, in this order, and as the source of the words in
 * ruleWords. A changed label therefore changes both places, and there it appears in lower case in
 * mid-sentence.
 */
export const CHOICES: readonly Choice<KnownNature>[] = [
  { value: 'wages', label: 'Wages passed through (crew pay)' },
  { value: 'crew', label: 'Crew services (agency, payroll bureau fees)' },
  { value: 'agency', label: 'Agency / management services' },
  { value: 'professional', label: 'Professional services' },
  { value: 'service', label: 'Another service' },
  { value: 'repair', label: 'Repairs and maintenance' },
  { value: 'goods', label: 'Goods' },
  { value: 'fuel', label: 'Fuel' },
  { value: 'provisions', label: 'Provisions' },
  { value: 'berth', label: 'Berth / mooring' },
  { value: 'port_fee', label: 'Port dues' },
  { value: 'accommodation', label: 'Accommodation' },
  { value: 'restaurant', label: 'Restaurant' },
  { value: 'passenger_transport', label: 'Passenger transport' },
  { value: 'insurance', label: 'Insurance' },
  { value: 'financial', label: 'Financial services' },
  { value: 'telecom', label: 'Telecoms' },
  { value: 'software', label: 'Software' },
  { value: 'tax', label: 'Taxes and duties' },
  { value: 'public_fee', label: 'A public authority’s fee' },
];

/**
 * Phrases that outcomeWords joins into a sentence, hence the small initials. The Record type makes
 * the compiler ask for words whenever a treatment is added.
 */
const TREATMENT: Record<Treatment, string> = {
  taxable: 'VAT charged by the supplier',
  reverse_charge: 'reverse charge — the company accounts for the VAT',
  intra_eu_acquisition: 'an intra-EU acquisition — the company accounts for the VAT',
  import: 'import VAT',
  exempt: 'exempt',
  exempt_with_credit: 'exempt, with the right to deduct',
  outside_scope: 'outside the scope of VAT — no VAT',
  unknown: 'not decided',
};

/**
 * Two tests in turn. With onlyWithProposal, a suggestion that offers no proposal, rule or lines to
 * name is refused first, even if it is in doubt or needs the profile. What passes must still be in
 * doubt, need the profile or have a rule.
 */
export function isWorthShowing(suggestion: VatSuggestion, onlyWithProposal: boolean): boolean {
  const { inDoubt, rule, profileNeeded, proposal, toSay } = suggestion;
  if (onlyWithProposal && !proposal && !rule && toSay.length === 0) return false;
  return inDoubt || profileNeeded || rule !== null;
}

/**
 * A nature missing from CHOICES appears as its raw value. For example, 'repair' set by "Ann" reads
 * "… are read as repairs and maintenance at this company (Ann)."; without setBy the brackets go
 * too.
 */
export function ruleWords(supplier: string, { nature, setBy }: Pick<SupplierRule, 'nature' | 'setBy'>): string {
  const words = CHOICES.find(({ value }) => value === nature)?.label.toLowerCase() ?? nature;
  return `${supplier}’s invoices are read as ${words} at this company${setBy ? ` (${setBy})` : ''}.`;
}

/**
 * One line gives "the line is …", three give "3 lines are …".
 */
export function proposalWords({ lines, label, why }: VatProposal): string {
  return `${lines.length === 1 ? 'the line is' : `${lines.length} lines are`} ${label} — ${why}`;
}

/** The treatments that would follow, each named once. */
export function outcomeWords({ lines, outcome }: VatProposal): string {
  // Only the lines the proposal covers are named, matched by index. Duplicates are removed on the
  // finished text, so one treatment in two places of supply is listed twice. If no line matches,
  // the outcome's summary stands in.
  const treatments = outcome.lines
    .filter(({ index }) => lines.includes(index))
    .map(({ treatment, placeOfSupply, placeRule }) =>
      placeOfSupply
        ? `${TREATMENT[treatment]} (${joinPresent([placeOfSupply, placeRule], ', ')})`
        : TREATMENT[treatment],
    );
  return unique(treatments).join('; ') || outcome.summary;
}
