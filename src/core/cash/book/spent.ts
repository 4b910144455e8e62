/** What was spent from a company's cash boxes, and for which documents. */
import { programIdsOf } from '#core/documents/consolidate/identity';
import { primaryOf } from '#core/store/companies';
import { untilWritten } from '#core/store/until-written';
import { unique } from '#shared/collections';
import { text } from '#shared/values';
import { type LoggedMove, postedMoves } from './logged-moves';

export const expensesOf = untilWritten((primary: number) =>
  [...postedMoves(primary)].filter(({ kind }) => kind === 'expense'),
);

/** By document, each that has a program id. */
export function spentOn(documents: readonly { id: number; managedClientId: number }[]): Map<number, LoggedMove[]> {
  // If two clients have the same primary, its moves would otherwise be read twice and stand twice
  // under a document.
  const companies = unique(documents.map(({ managedClientId }) => primaryOf(managedClientId)));
  const spent = companies.flatMap((mcId) => expensesOf(mcId)).filter(({ doc }) => doc);
  const movesOf = Map.groupBy(spent, ({ doc }) => text(doc));
  // Program ids are not looked up when nothing was spent, and the map is then empty.
  const papers = Map.groupBy(spent.length > 0 ? programIdsOf(documents.map(({ id }) => id)) : [], ({ id }) => id);
  // A document with several program ids gets the moves of them all. One with an id but no moves
  // gets an empty list, and one without an id gets no entry.
  return new Map(
    [...papers].map(([document, names]) => [document, names.flatMap(({ qzid }) => movesOf.get(qzid) ?? [])]),
  );
}
