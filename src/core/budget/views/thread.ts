/** The comments on a line, with those on the same line in other years. They are always read afresh. */
import { numberOr, record, records, textOrNull } from '#shared/values';
import { commentsOf, type LineComment, threadRoute } from '../network/client';
import { type CallResult, getEtag } from '../network/transport';

export interface Thread {
  line: string;
  comments: LineComment[];
  other_years: { fiscal_year: number; line: string; name: string; count: number; comments: LineComment[] }[];
}

/**
 * A failed answer goes back just as it came. In a good one, a missing number becomes 0 and a
 * missing name an empty string, so a fiscal_year of 0 stands for no year at all.
 */
export async function thread(mcId: number, fy: number, line: string): Promise<CallResult<{ thread: Thread }>> {
  const answer = await getEtag(mcId, threadRoute(fy, line), null);
  if (!answer.ok) return answer;
  const data = record(answer.data);
  const other_years = records(data.other_years).map((year) => ({
    fiscal_year: numberOr(year.fiscal_year, 0),
    line: textOrNull(year.line) ?? '',
    name: textOrNull(year.name) ?? '',
    count: numberOr(year.count, 0),
    comments: commentsOf(year.comments, line),
  }));
  // The line that was asked for goes along here as it did for the other years, and it names the
  // thread when the answer names none.
  const comments = commentsOf(data.comments, line);
  return { ok: true, thread: { line: textOrNull(data.line) ?? line, comments, other_years } };
}
