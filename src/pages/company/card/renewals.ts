/** The company's documents and the crew's certificates, by how soon they expire. */
import { card } from '#pages/kit/card';
import { wordsChip } from '#pages/kit/chip';
import { dayWord } from '#pages/kit/format';
import { table } from '#pages/kit/table';
import { muted } from '#pages/kit/text';
import type { Tone } from '#pages/kit/tone';
import { type DatedPaper, isRenewed } from '#shared/company/renewed-papers';
import { certLabel } from '#shared/crew';
import { daysBetween, isDay, localDay } from '#shared/days';
import { capitalize, plural } from '#shared/text';
import { isKeyOf } from '#shared/values';

export interface CrewRenewal {
  who: string;
  name: string | null;
  type: string | null;
  number: string | null;
  issuedOn: string | null;
  expiresOn: string | null;
}

/**
 * One shape for papers and certificates, so that they sort and show together. `type` holds the
 * words to show, in place of the paper's `docType`.
 */
interface RenewalRow extends Omit<DatedPaper, 'docType'> {
  name: string;
  type: string;
  /** Negative once expired; null without an expiry. */
  daysLeft: number | null;
}

/**
 * The last count that still warns: 60 days warn, 61 do not.
 */
const WARNING_DAYS = 60;
const DOC_TYPE = {
  incorporation: 'Incorporation',
  vat_tax: 'VAT / tax',
  ubo: 'UBO',
  banking: 'Banking',
  other: 'Other',
};

/**
 * A type outside the table is made readable, as 'flag_registry' becomes 'Flag registry'. Null and
 * an empty string become 'Other'.
 */
function typeWord(type: string | null): string {
  return isKeyOf(type, DOC_TYPE) ? DOC_TYPE[type] : capitalize(type?.replace(/[_-]/g, ' ') || 'Other');
}

/**
 * Only the first ten characters count, so a time after the day does no harm. What is not a day
 * gives null, the same as no expiry. With today 2026-06-15, an expiry of 2026-06-14 gives -1.
 */
function daysUntil(expiry: string | null, today: string): number | null {
  const day = expiry?.slice(0, 10);
  return isDay(day) ? daysBetween(today, day) : null;
}

export function renewalRows(
  documents: readonly DatedPaper[],
  crew: readonly CrewRenewal[],
  today: string,
): RenewalRow[] {
  // `isRenewed` gets the whole list, not the filtered one. A paper without a name goes by its
  // type.
  const papers = documents
    .filter((paper) => paper.docType !== 'vessel_photo' && !isRenewed(paper, documents))
    .map((paper) => ({ ...paper, name: paper.name || typeWord(paper.docType), type: typeWord(paper.docType) }));
  // Certificates take the papers' field names. Each is named with its holder, as 'ENG1 · Sofia',
  // since several people can hold the same kind.
  const certificates = crew.map(({ who, name, type, number, issuedOn, expiresOn }) => ({
    name: `${name || certLabel(type)} · ${who}`,
    type: `Crew · ${certLabel(type)}`,
    documentNumber: number,
    issueDate: issuedOn,
    expiryDate: expiresOn,
  }));
  // Rows without an expiry go last. Two of them differ by 0, as do two with equal days, and then
  // the name decides.
  const urgency = ({ daysLeft }: RenewalRow) => daysLeft ?? Number.MAX_SAFE_INTEGER;
  return [...papers, ...certificates]
    .map((row) => ({ ...row, daysLeft: daysUntil(row.expiryDate, today) }))
    .sort((a, b) => urgency(a) - urgency(b) || a.name.localeCompare(b.name));
}

/**
 * Null has to be settled before the comparisons, which need a number. After that, -1 reads
 * 'Expired 1 day ago', 0 'Expires today', 1 'Expires in 1 day' and 61 'Valid'.
 */
export function renewalStatus(daysLeft: number | null): { text: string; tone: Tone; title?: string } {
  if (daysLeft === null) {
    const title = 'No expiry date on file — add it on the company card if the document has one';
    return { text: 'No expiry on file', tone: 'neutral', title };
  }
  if (daysLeft < 0) return { text: `Expired ${plural(-daysLeft, 'day')} ago`, tone: 'bad' };
  if (daysLeft > WARNING_DAYS) return { text: 'Valid', tone: 'ok' };
  return { text: daysLeft === 0 ? 'Expires today' : `Expires in ${plural(daysLeft, 'day')}`, tone: 'warn' };
}

/**
 * The day is read once per drawing, so all rows are measured from the same day, and the counts
 * move on only with the next drawing. The note for an empty table also appears when every document
 * was filtered out and there are no certificates.
 */
export function renewalTable(documents: readonly DatedPaper[], crew: readonly CrewRenewal[]): HTMLElement {
  const rows = renewalRows(documents, crew, localDay());
  if (rows.length === 0) {
    const note = 'No company documents on file yet — add one on the company card above and its expiry shows here.';
    return card({ title: 'Renewals' }, muted(note));
  }
  const statusChip = ({ daysLeft }: RenewalRow) => wordsChip(renewalStatus(daysLeft));
  return card(
    { title: 'Renewals', flush: true },
    table({
      label: 'Renewals',
      rows,
      columns: [
        { title: 'Document', grow: true, cell: (row) => row.name },
        { title: 'Type', cell: (row) => row.type },
        { title: 'Number', cell: (row) => row.documentNumber || '—' },
        { title: 'Issued', cell: (row) => dayWord(row.issueDate) },
        { title: 'Expires', cell: (row) => dayWord(row.expiryDate) },
        { title: 'Status', cell: statusChip },
      ],
    }),
  );
}
