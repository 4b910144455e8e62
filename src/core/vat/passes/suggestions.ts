/** Proposes what a document's unclear lines pay for, with the answer that the engine would then give. */
import { sql } from '#core/store/db';
import { isOneSupplier, supplierKey } from '#shared/supplier-names';
import { joinPresent } from '#shared/text';
import { parseJson, record, textOrNull } from '#shared/values';
import { NATURE_WORDS } from '#shared/vat-words';
import { assessedRow, assessmentContext, inputFor } from '../assess/input';
import type { DeterminationInput, DeterminationLine, VatDetermination } from '../determinations';
import { determineVat } from '../determine';
import { profileConfirmed } from '../law/activities';
import type { NatureSource } from '../lines/nature';
import { type KnownNature, natureByCategory, natureByWords } from '../natures';
import type { SupplierRule } from '../profile/record';
import { UNNAMED_SUPPLIER } from '../profile/supplier-rules';

type OutcomeLine = Pick<
  DeterminationLine,
  'index' | 'description' | 'nature' | 'treatment' | 'placeOfSupply' | 'placeRule' | 'liable'
>;

/**
 * An offer and nothing more: the outcome is calculated for display, and no override or rule is
 * written here.
 */
export interface VatProposal {
  nature: KnownNature;
  label: string;
  why: string;
  /** The indexes of the lines that it changes. */
  lines: number[];
  /**
   * What the engine answers if the proposed nature is accepted, for the whole document and not
   * just the changed lines.
   */
  outcome: Pick<VatDetermination, 'status' | 'summary' | 'cites'> & { lines: OutcomeLine[] };
}

export interface VatSuggestion {
  invoiceId: number;
  supplier: { name: string; vat: string | null };
  current: Pick<VatDetermination, 'status' | 'summary' | 'review'>;
  inDoubt: boolean;
  /** The doubt lies in the company's unconfirmed profile rather than in the document. */
  profileNeeded: boolean;
  /**
   * The rule already in force for this supplier at the company, if there is one.
   */
  rule: SupplierRule | null;
  proposal: VatProposal | null;
  /** Without a proposal: the lines of which a person has to say what they are, or that the rule told. */
  toSay: number[];
}

/**
 * Origins of a line's nature that a proposal may replace. A line whose nature comes from elsewhere
 * is left alone, unless that nature is unknown.
 */
const WEAK_SOURCES: NatureSource[] = ['reader-category', 'document', 'none'];
const CITES_SHOWN = 5;

/** The default category in the profile of the counterparty that bears this name. */
export function counterpartyCategory(vendorName: string | null | undefined): string | null {
  // A name that gives no key could match nothing, so the table is not read for it.
  if (!supplierKey(vendorName)) return null;
  const counterparties = sql<{ name: string | null; enrichment: string | null }>(
    'SELECT name, enrichment FROM counterparties',
  ).all();
  for (const { name, enrichment } of counterparties) {
    const { legalName, tradingName, defaultCategory } = record(parseJson(enrichment));
    const bearsName = [name, legalName, tradingName].some((known) => isOneSupplier(textOrNull(known), vendorName));
    // The first counterparty that bears the name settles it, even when it has no category; later
    // ones of the same name are not tried.
    if (bearsName) return textOrNull(defaultCategory);
  }
  return null;
}

/**
 * Tries the sources from the strongest to the weakest and stops at the first hit: the company's
 * rule, the category of the payment, the counterparty's profile, then the words. A payment filed
 * under a known category thus outweighs a profile that says otherwise.
 */
function likeliestNature(
  input: DeterminationInput,
  lines: DeterminationLine[],
  supplier: string,
): { nature: KnownNature; why: string } | null {
  const vendorName = input.doc.vendor?.name;
  if (input.supplierRule) return { nature: input.supplierRule.nature, why: `as set for ${supplier} at this company` };
  const filed = natureByCategory(input.paymentCategory);
  if (filed) return { nature: filed, why: `the payment is filed under “${input.paymentCategory}”` };
  const profiled = natureByCategory(counterpartyCategory(vendorName));
  if (profiled) return { nature: profiled, why: `${supplier}’s profile says it is ${NATURE_WORDS[profiled]}` };
  // Takes the descriptions of all lines, not just the weak ones, so clear lines help to explain
  // the unclear ones.
  const worded = natureByWords(joinPresent([vendorName, ...lines.map((line) => line.description)], ' '));
  return worded && { nature: worded, why: 'the words on the invoice' };
}

function outcomeWith(input: DeterminationInput, indexes: number[], nature: KnownNature): VatProposal['outcome'] {
  const lineNature = { ...input.overrides?.lineNature, ...Object.fromEntries(indexes.map((index) => [index, nature])) };
  // The order of the spreads matters: empty defaults first, then the document's own overrides,
  // then the merged natures, which must come last to take effect.
  const overrides = { deductiblePct: null, reason: null, ...input.overrides, lineNature };
  // Works on a copy, so the input still describes the present state for the caller.
  const { status, summary, lines, cites } = determineVat({ ...input, overrides });
  return {
    status,
    summary,
    lines: lines.map(({ index, description, nature, treatment, placeOfSupply, placeRule, liable }) => ({
      index,
      description,
      nature,
      treatment,
      placeOfSupply,
      placeRule,
      liable,
    })),
    cites: cites.slice(0, CITES_SHOWN),
  };
}

function proposalFor(input: DeterminationInput, lines: DeterminationLine[], supplier: string): VatProposal | null {
  // With no weak line there is nothing to propose, and the search for a nature is skipped.
  const weak = lines.filter((line) => line.nature === 'unknown' || WEAK_SOURCES.includes(line.natureFrom));
  const likeliest = weak.length > 0 ? likeliestNature(input, lines, supplier) : null;
  if (!likeliest) return null;
  const { nature, why } = likeliest;
  const changed = weak.filter((line) => line.nature !== nature).map((line) => line.index);
  if (changed.length === 0) return null;
  return {
    nature,
    label: NATURE_WORDS[nature],
    why: `${why}.`,
    lines: changed,
    outcome: outcomeWith(input, changed, nature),
  };
}

export function suggestVat(invoiceId: number): VatSuggestion | null {
  const row = assessedRow(invoiceId);
  if (!row) return null;
  const input = inputFor(row, assessmentContext(row.managed_client_id));
  // Judged afresh from the present input, so the proposal's outcome is compared with an answer
  // made by the same engine and data.
  const { status, summary, review, lines, direction, supplierVat } = determineVat(input);
  const name = input.doc.vendor?.name ?? UNNAMED_SUPPLIER;
  // An unknown line counts when it carries money: net 0 with VAT 5 raises doubt, while a line with
  // zero for both does not.
  const inDoubt =
    status === 'review' || lines.some((line) => line.nature === 'unknown' && (line.vat !== 0 || line.net !== 0));
  // The nature is known and VAT was charged, yet no treatment followed. If the profile is
  // unconfirmed as well, the gap is put down to the profile.
  const untreated = lines.some((line) => line.nature !== 'unknown' && line.vat !== 0 && line.treatment === 'unknown');
  const proposal = inDoubt && direction === 'purchase' ? proposalFor(input, lines, name) : null;
  // Two kinds of line are listed: those that a supplier rule decided, so that a person can still
  // say otherwise, and those with VAT and a known place but no treatment.
  const isToSay = ({ treatment, placeOfSupply, vat, natureFrom }: DeterminationLine) =>
    natureFrom === 'supplier' || (treatment === 'unknown' && placeOfSupply !== null && vat !== 0);
  return {
    invoiceId,
    supplier: { name, vat: supplierVat },
    current: { status, summary, review },
    inDoubt,
    profileNeeded: untreated && !profileConfirmed(input.profile),
    rule: input.supplierRule,
    proposal,
    toSay: proposal ? [] : lines.filter(isToSay).map(({ index }) => index),
  };
}
