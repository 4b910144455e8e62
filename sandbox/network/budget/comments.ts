/** The thread of each line. It is kept at the service, not in the log. */
import { randomUUID } from 'node:crypto';
import { type Actor, type Budgets, type Comment, lineIn, requiredReason, type Year } from './budgets';
import { isSameLine } from './facts';

function commentsOn(budgets: Budgets, year: Year, line: string): Comment[] {
  return budgets.historyOf(year).comments.filter((comment) => comment.line === line);
}

/**
 * Gives the line's own comments and, apart from them, those on matching lines in the company's
 * other years. Years whose matching lines have no comments are left out.
 */
export function threadOf(budgets: Budgets, year: Year, line: string) {
  const asked = lineIn(year, line).body;
  const others = budgets.years(year.companyUid).filter(({ plan }) => plan.qzid !== year.plan.qzid);
  const other_years = others.flatMap((other) =>
    other.lines.flatMap(({ qzid, body }) => {
      const comments = isSameLine(body, asked) ? commentsOn(budgets, other, qzid) : [];
      const { fiscal_year, name } = body;
      return comments.length > 0 ? { fiscal_year, line: qzid, name, count: comments.length, comments } : [];
    }),
  );
  return { line, comments: commentsOn(budgets, year, line), other_years };
}

/** A comment that is sent again under its id is kept once. */
export function addComment(
  budgets: Budgets,
  year: Year,
  author: Actor,
  line: string,
  words: unknown,
  id: string = randomUUID(),
): Comment {
  const { comments } = budgets.historyOf(year);
  const known = comments.find((comment) => comment.id === id);
  // The known comment is returned before the words are checked, so sending it again with other
  // words changes nothing.
  if (known) return known;
  const { by, at } = budgets.stamp(author);
  const { name, role } = author;
  const comment = { id, line: lineIn(year, line).qzid, by, name, role, text: requiredReason(words), at };
  // The list belongs to the history and is extended in place, which is how commentsOn finds the
  // comment later. Pushing to a copy would lose it.
  comments.push(comment);
  return comment;
}
