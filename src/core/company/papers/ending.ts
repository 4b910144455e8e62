import { primaryOf } from '#core/store/companies';
import { unique } from '#shared/collections';
import { isRenewed } from '#shared/company/renewed-papers';
import { compareText } from '#shared/text';
import { datedPapers } from '../card/store/view';

export interface EndingPaper {
  /** Its name, or else its type. */
  name: string;
  docType: string | null;
  expiresOn: string;
}

/** The companies' papers that end in the period and were not renewed, the earliest first. */
export function endingPapers(
  mcIds: readonly number[],
  { from = '', to, atMost }: { from?: string; to: string; atMost: number },
): EndingPaper[] {
  const papers = unique(mcIds.map(primaryOf)).flatMap(datedPapers);
  return papers
    .flatMap((paper) => {
      const expiresOn = paper.expiryDate?.slice(0, 10);
      if (!expiresOn || expiresOn < from || expiresOn > to || isRenewed(paper, papers)) return [];
      return { name: paper.name || paper.docType || '', docType: paper.docType, expiresOn };
    })
    .sort((a, b) => compareText(a.expiresOn, b.expiresOn))
    .slice(0, atMost);
}
