/** What a run says of documents that belong to other periods' returns, or are in them. */
import { unique } from '#shared/collections';
import { joinWords } from '#shared/text';
import { longMonthText } from '#shared/written-days';
import { isWithin, type RunDocument } from '../record';
import { counted } from './sentences';

const PREPARE_AGAIN = 'prepare that period again, keep it and correct its return.';

/** For each reason why a document belongs to another period's return, or is in one already, the words that say so. */
const LATE_GAPS: Partial<
  Record<NonNullable<RunDocument['late']>, [one: string, many: string, what: string, way: string]>
> = {
  'to-correct': [
    'document with VAT to pay',
    'documents with VAT to pay',
    'came after the run of an earlier period was kept',
    PREPARE_AGAIN,
  ],
  'to-decide': [
    'document of an earlier period is',
    'documents of an earlier period are',
    'to be decided',
    'what VAT is to pay is not known before: open that period, decide it there, keep the run and correct its return.',
  ],
  corrected: [
    'document has',
    'documents have',
    'other VAT than in the kept run of an earlier period, or must be checked again',
    PREPARE_AGAIN,
  ],
  reclaimed: [
    'purchase was',
    'purchases were',
    'claimed back as a refund, though the VAT profile has a registration in that state',
    `${PREPARE_AGAIN} If the company was registered there only later, enter since when in the VAT profile.`,
  ],
  removed: ['document was', 'documents were', 'removed since the run of an earlier period was kept', PREPARE_AGAIN],
  unkept: [
    'document is',
    'documents are',
    'invoiced or supplied in these days, but part of earlier ones',
    'no run of that time was kept, and this one does not count that VAT. If no return has it, prepare that period, keep it and correct its return.',
  ],
  'counted-elsewhere': [
    'document is',
    'documents are',
    'in the kept run of another period, and not counted twice',
    `if the date it has now is right, ${PREPARE_AGAIN}`,
  ],
};

/** A day by which people find the return that has to be prepared again. */
function dayToOpen(document: RunDocument): string | null {
  const { date, filedIn } = document;
  return filedIn && !isWithin(document, filedIn) ? filedIn.from : date;
}

/** "3 documents were removed … (March 2026 and May 2026) — prepare …": the months tell which period to open. */
export function lateGaps(late: readonly RunDocument[]): string[] {
  return Object.entries(LATE_GAPS).flatMap(([kind, [one, many, what, way]]) => {
    const documents = late.filter((document) => document.late === kind);
    const days = documents.flatMap((document) => dayToOpen(document) ?? []).sort();
    return counted(documents.length, one, many, `${what} (${joinWords(unique(days.map(longMonthText)))}) — ${way}`);
  });
}
