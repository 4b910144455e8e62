/** Which of a company's papers have given way to a newer one. */
import { daysBetween } from '#shared/days';

export interface DatedPaper {
  name: string | null;
  docType: string | null;
  documentNumber: string | null;
  issueDate: string | null;
  expiryDate: string | null;
}

/** Days. The next paper is issued no sooner before the old one ends. */
const RENEWED_WITHIN = 92;
/** The share of its time that a paper may have left by then. A passport is often renewed half a year early. */
const RENEWED_IN_LAST = 1 / 4;

/**
 * Whether a paper of its type and name that ends later has taken its place. A yacht's two policies, or her registration and her
 * tender's, often bear one name, too, but they have numbers of their own and were issued at any time.
 */
export function isRenewed(
  { name, docType, documentNumber, issueDate, expiryDate }: DatedPaper,
  papers: readonly DatedPaper[],
): boolean {
  if (!name || !expiryDate) return false;
  const later = papers.filter(
    (other) => other.name === name && other.docType === docType && (other.expiryDate ?? '') > expiryDate,
  );
  const validDays = daysBetween(issueDate ?? '', expiryDate) || 0;
  const soonest = Math.max(RENEWED_WITHIN, validDays * RENEWED_IN_LAST);
  return later.some((other) => {
    const isOfItsNumber = documentNumber && other.documentNumber === documentNumber;
    // Of a paper without a day of issue nothing says that it is another.
    return isOfItsNumber || !(daysBetween(other.issueDate ?? '', expiryDate) > soonest);
  });
}
