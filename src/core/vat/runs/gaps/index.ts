/** The sentences that say why a run is not ready to be filed, by what is in the run. */
import { lookupVatCountry } from '../../law/countries';
import type { RunInput } from '../build';
import { filedByOtherRuns } from '../filings';
import { countedIn, type ReturnDraft, type VatRunSummary } from '../record';
import { documentGaps, invoiceGaps, placeGaps } from './documents';
import { lateGaps } from './late';
import { natureGaps, undocumentedGap } from './movements';
import { blockedYachtGap, mixedUseGaps, noDeductionGap, oldShareGap, profileGaps } from './profile';
import { counted } from './sentences';

/** Names the documents that are in no figure of this run. */
function openGaps(byStatus: VatRunSummary['byStatus'], input: RunInput): string[] {
  const { documents, profile } = input;
  const undated = documents.filter(({ date, direction }) => !date && direction !== 'none');
  // Takes in documents with any reason in `late`. Those that `filedByOtherRuns` returns are left
  // out of `lateGaps`, so the run asks nothing about them.
  const late = documents.filter((document) => document.late);
  const ofOtherRuns = filedByOtherRuns(late, profile, input);
  return [
    ...counted(
      byStatus['not-read'],
      'document is',
      'documents are',
      'not read from the file yet — their VAT is not determined.',
    ),
    ...counted(
      byStatus.review,
      'document needs',
      'documents need',
      'a decision (listed under “To check”) — their VAT is not counted until then.',
    ),
    ...counted(undated.length, 'document has', 'documents have', 'no date — they cannot be placed in a period.'),
    ...lateGaps(late.filter(({ invoiceId }) => !ofOtherRuns.has(invoiceId))),
  ];
}

/**
 * Silent when the country is not found, or when its currency is the draft's own. If the lookup
 * gives PLN and the draft is in EUR, one sentence asks for the conversion to PLN. `gapsOf` passes
 * this function straight to `flatMap`, so a second parameter added here would receive the index.
 */
function conversionGap({ country, currency }: ReturnDraft): string[] {
  const national = lookupVatCountry(country)?.currency;
  if (!national || national === currency) return [];
  return [
    `Documents in ${currency} go to the ${country} return: convert them to ${national} at the rate ${country} prescribes (art. 91).`,
  ];
}

/**
 * Needs just three parts of the summary, so those must be worked out first, while the list of gaps
 * itself can still be missing.
 */
export function gapsOf(input: RunInput, run: Pick<VatRunSummary, 'byStatus' | 'returns' | 'transactions'>): string[] {
  // The checks on figures look at these documents alone. `openGaps` gets the whole input instead,
  // because what it names would be missing from this list.
  const counting = countedIn(input.documents, input);
  // A helper with nothing to say returns an empty array and leaves no trace. The order here is the
  // order in which the sentences appear.
  return [
    ...profileGaps(input),
    ...oldShareGap(input),
    ...noDeductionGap(counting, input),
    ...openGaps(run.byStatus, input),
    ...documentGaps(counting, input),
    ...placeGaps(counting, input),
    ...invoiceGaps(counting, input),
    ...mixedUseGaps(counting, input),
    ...blockedYachtGap(counting, input),
    ...run.transactions.undocumentedSupplies.flatMap(undocumentedGap),
    ...natureGaps(input.transactions),
    ...run.returns.flatMap(conversionGap),
    ...input.extraGaps,
  ];
}
