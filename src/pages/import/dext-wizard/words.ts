/** What the sheet says of a Dext export, and what each choice makes of its rows. */
import type { DextDecision, DextOutcome } from '#core/import/dext/apply';
import type { DextScan, DextScanRow } from '#core/import/dext/scan';
import type { DextPreview } from '#core/import/dext/wizard';
import { fmtMoney } from '#pages/kit/format';
import type { Tone } from '#pages/kit/tone';
import { joinPresent, plural } from '#shared/text';
import { formatNumber } from '#shared/written-money';

type Status = DextScanRow['status'];

/**
 * The record is keyed by the status type, so a new status does not compile until it has a label
 * here and a tone below.
 */
export const STATUS_LABEL: Record<Status, string> = {
  ready: 'Ready',
  ambiguous: 'Needs a choice',
  'already-documented': 'Already documented',
  'no-match': 'No match',
  duplicate: 'Already imported',
  'no-image': 'No document',
};

export const STATUS_TONE: Record<Status, Tone> = {
  ready: 'ok',
  ambiguous: 'warn',
  'already-documented': 'neutral',
  'no-match': 'warn',
  duplicate: 'neutral',
  'no-image': 'bad',
};

interface PreviewFact {
  name: string;
  value: string;
  /**
   * Set when the fact calls for attention; the preview page then colours its value.
   */
  warns?: boolean;
}

function valueWords({ totalAbs, currencies }: DextPreview): string {
  // With no second entry the sum is in one currency and can be written as money. With two or more,
  // `totalAbs` adds up unlike amounts, so it is given as a bare number with the count of
  // currencies.
  const [only, another] = currencies;
  if (only && !another) return fmtMoney(totalAbs, only.code);
  return `${formatNumber(totalAbs)} across ${currencies.length} currencies`;
}

export function previewFacts(preview: DextPreview): PreviewFact[] {
  const { rows, firstDate, lastDate, currencies, duplicates, missingImage, unreadable } = preview;
  // A count of 0 reads "none" and carries no warning. With 2 duplicates in 3 rows the value begins
  // "2 of 3" and is flagged.
  const warning = (name: string, count: number, words: string): PreviewFact =>
    count > 0 ? { name, value: words, warns: true } : { name, value: 'none' };
  return [
    { name: 'Rows', value: String(rows) },
    { name: 'Period', value: firstDate && lastDate ? `${firstDate} → ${lastDate}` : '—' },
    { name: 'Value', value: valueWords(preview) },
    { name: 'Currencies', value: joinPresent(currencies.map(({ code, count }) => `${code} ${count}`)) },
    warning('Already imported', duplicates, `${duplicates} of ${rows} — they will be skipped`),
    warning('Without a document', missingImage, `${plural(missingImage, 'row has', 'rows have')} no image link`),
    warning('Unreadable', unreadable, `${plural(unreadable, 'row')} could not be parsed`),
  ];
}

interface SummaryChip {
  words: string;
  tone: Tone;
  title: string;
}

export function summaryChips(scan: DextScan): SummaryChip[] {
  const { ready, readySupplierConfirmed, readyAmountOnly, ambiguous, alreadyDocumented, noMatch } = scan;
  // For the counts that ask something of the user: amber from 1 upwards, neutral at 0.
  const warnIf = (count: number): Tone => (count > 0 ? 'warn' : 'neutral');
  const chips: SummaryChip[] = [
    {
      words: `${ready} ready`,
      tone: 'ok',
      title: `${readySupplierConfirmed} confirmed by supplier name · ${readyAmountOnly} matched on the amount alone`,
    },
    {
      words: `${ambiguous} need a choice`,
      tone: warnIf(ambiguous),
      title: 'Several transactions share the amount',
    },
    {
      words: `${alreadyDocumented} already documented`,
      tone: 'neutral',
      title: 'The matching transaction already has an invoice or receipt',
    },
    { words: `${noMatch} no match`, tone: warnIf(noMatch), title: 'No transaction in the ledger has this amount' },
    {
      words: `${scan.duplicates} already imported`,
      tone: 'neutral',
      title: 'Same Dext Receipt ID as a document already here',
    },
  ];
  // The chips above show even at 0; this one is added only when there are such rows.
  if (scan.noImage > 0) {
    const title = 'The export has no image link for these rows';
    chips.push({ words: `${scan.noImage} without a document`, tone: 'bad', title });
  }
  return chips;
}

/** A row that is here already, or has nothing to fetch, can only be skipped. */
export function mayImport({ status }: DextScanRow): boolean {
  return status !== 'duplicate' && status !== 'no-image';
}

function firstFree({ candidates }: DextScanRow): string | null {
  // Takes the first candidate without a document, so the order of the list decides which payment
  // is preferred. An empty list, or one where each has a document, gives null.
  return candidates.find(({ documented }) => !documented)?.transferId ?? null;
}

export function mayLink(row: DextScanRow): boolean {
  // Follows the same fallback as `decided`, so a row whose Link button is enabled ends up with a
  // payment and not with null.
  return mayImport(row) && (row.transferId ?? firstFree(row)) !== null;
}

export function proposalOf({ index, action, transferId }: DextScanRow): DextDecision {
  // A new object each time, because a row on the sheet writes a picked payment into its decision.
  // The scan's own answer stays unchanged and can be proposed again.
  return { index, action, transferId };
}

/** The row's decision after one of its three buttons. */
export function decided(row: DextScanRow, decision: DextDecision, action: DextDecision['action']): DextDecision {
  // The payment stays on the decision while the row is imported or skipped, so that going back to
  // Link finds it again.
  if (action !== 'link') return { ...decision, action };
  // The payment already on the decision comes first, then the one the scan proposed, then the
  // first candidate without a document.
  return { ...decision, action, transferId: decision.transferId ?? row.transferId ?? firstFree(row) };
}

/** One choice for many rows, by their status. The others keep theirs. */
export const QUICK_SETS: {
  label: string;
  of: readonly Status[];
  /**
   * Starts from the scan's proposal and not from the present decision, so a payment picked by hand
   * in one of these rows is replaced by the proposed one.
   */
  decide(row: DextScanRow): DextDecision;
}[] = [
  { label: 'Link all ready', of: ['ready'], decide: (row) => ({ ...proposalOf(row), action: 'link' }) },
  {
    label: 'Import unmatched too',
    of: ['no-match', 'ambiguous'],
    // Ambiguous rows go in unlinked too, even though they have payments to choose from. What makes
    // them unlinked is the action; the proposal's `transferId` is carried along.
    decide: (row) => ({ ...proposalOf(row), action: 'import' }),
  },
  {
    label: 'Skip unmatched',
    of: ['no-match', 'ambiguous'],
    // Covers the same statuses as the set before it, so of these two the one pressed last holds.
    decide: (row) => ({ ...proposalOf(row), action: 'skip' }),
  },
];

export function choiceWords(decisions: readonly DextDecision[]): { button: string; line: string; count: number } {
  const countOf = (wanted: DextDecision['action']) => decisions.filter(({ action }) => action === wanted).length;
  const [links, imports, skips] = [countOf('link'), countOf('import'), countOf('skip')];
  // Skipped rows are left out of the total. Two links, one import and four skips give 3, and the
  // button reads "Import 3 documents"; a total of 0 is what the sheet uses to disable it.
  const count = links + imports;
  return {
    count,
    button: count === 0 ? 'Nothing to import' : `Import ${plural(count, 'document')}`,
    line: `${links} will attach to a transaction · ${imports} will import unlinked · ${skips} skipped`,
  };
}

export function outcomeToast({ imported, linked, failed }: DextOutcome): string {
  // Failures are mentioned only when there are some, while the other two counts appear even at 0.
  return `Dext: ${joinPresent([`${imported} imported`, `${linked} attached`, failed > 0 && `${failed} failed`])}`;
}
