/** The vessel's papers among the company's documents. */
import { type CompanyDocument, listCompanyDocuments } from '#core/company/papers/documents';
import { uniqueBy } from '#shared/collections';
import { isDay } from '#shared/days';
import { compareText, uncapitalize } from '#shared/text';
import { record, text } from '#shared/values';
import { PAPER_TITLE, paperKindOf } from '#shared/vessel/papers';
import { dueSince, shortMonthText } from '#shared/written-days';

export interface VesselPaper {
  ref: string;
  sha256: string | null;
  title: string;
  docType: string;
  issueDate: string | null;
  expiryDate: string | null;
  /** "survey due Mar 2027", or "survey overdue since 3 Mar" once that day has passed. */
  dueNote: string | null;
  hostedUrl: string | null;
}

/**
 * Words that do not begin with a day, such as "spring 2027", are quoted as they stand. For
 * 2027-03-14 the text is "survey due Mar 2027" until dueSince has something to say about the day.
 */
function surveyWords(date: string): string {
  if (!isDay(date.slice(0, 10))) return `survey due ${date}`;
  return `survey ${uncapitalize(dueSince(date) ?? `due ${shortMonthText(date)}`)}`;
}

/**
 * Returns an empty list for a photo or a document of no known paper kind, which flatMap in
 * listPapers then drops.
 */
function paperOf(document: CompanyDocument): VesselPaper | [] {
  const { externalRef: ref, fileHash: sha256, docType, issueDate, expiryDate, hostedUrl } = document;
  const kind = paperKindOf(docType);
  if (!kind || kind === 'photo') return [];
  const nextSurvey = text(record(document.facts?.vessel).nextSurvey);
  // A survey that falls on the expiry date gets no note, since that date is already listed.
  const dueNote = nextSurvey && nextSurvey !== expiryDate ? surveyWords(nextSurvey) : null;
  const title = document.name || PAPER_TITLE[kind];
  return { ref, sha256, title, docType, issueDate, expiryDate, dueNote, hostedUrl };
}

/** Newest first. A paper that was renewed under the same title is listed once. */
export function listPapers(mcId: number): VesselPaper[] {
  // A paper without an issue date is placed by the time it was added. Sorting the documents comes
  // first, because addedAt is not carried over into VesselPaper.
  const papers = listCompanyDocuments(mcId)
    .sort((a, b) => compareText(b.issueDate ?? b.addedAt, a.issueDate ?? a.addedAt))
    .flatMap(paperOf);
  return uniqueBy(papers, ({ docType, title }) => `${docType}|${title.toLowerCase()}`);
}
