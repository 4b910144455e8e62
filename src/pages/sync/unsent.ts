/*
 * Builds the body of a question asked before a removal: the caller's words, then a toned warning
 * for each kind of data that would be lost. The caller's predicate picks accounts from the sync
 * overview, and from those follow the companies that lose their last bank. Each sum goes through
 * `unsentWords`, where a zero gives null and so no warning.
 */
import type { SyncAccount } from '#core/sync/overview/record';
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { el } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { strong, toned } from '#pages/kit/text';
import { sumBy } from '#shared/collections';
import { plural } from '#shared/text';

const SYNC_FIRST = 'Sync first (bottom bar → Sync).';
const ACCESS_FIRST = 'A manager has to give you access again first.';

/** What a question before a removal says, with a warning of the changes that would be lost because only this Mac has them. */
export async function removalMessage(
  words: string,
  isRemoved: (account: SyncAccount) => boolean,
): Promise<HTMLElement> {
  const overview = await orNull(bridge.syncOverview());
  const removed = overview?.accounts.filter(isRemoved) ?? [];
  // One open account among the removed is enough for the sync remedy; the access remedy needs all
  // of them to be closed.
  const way = removed.every(({ closed }) => closed) ? ACCESS_FIRST : SYNC_FIRST;
  const ids = removed.map(({ managedClientId }) => managedClientId);
  // Those of a company go on while one of its banks stays.
  const leaving = overview?.companies.filter(({ banks }) => banks.every((id) => ids.includes(id))) ?? [];
  // With banks 1 and 2 removed, a company with just these two is in the list, and one with banks 2
  // and 3 is not.
  const companies = leaving.map(({ companyId }) => companyId);
  // A bridge without one of these calls yields an empty list, and a null for one company counts as
  // 0 below.
  const [droppedFiles, imports] = await Promise.all([
    Promise.all('inboxFolderCount' in bridge ? companies.map((id) => orNull(bridge.inboxFolderCount(id))) : []),
    Promise.all('importsOnlyHere' in bridge ? companies.map((id) => orNull(bridge.importsOnlyHere(id))) : []),
  ]);
  const warnings = [
    unsentWords(
      sumBy(removed, ({ network }) => network.waiting),
      'change',
      way,
    ),
    unsentWords(
      sumBy(removed, ({ documents }) => documents.onlyHere),
      'document file',
      way,
    ),
    unsentWords(
      sumBy(removed, ({ network }) => network.left),
      'change',
      'Whoever typed this has to sign in on this Mac, with access to the company, first.',
    ),
    unsentWords(
      sumBy(imports, (left) => left?.receipts ?? 0),
      'imported receipt',
      'Send first (Import…).',
    ),
    unsentWords(
      sumBy(imports, (left) => left?.unfinished ?? 0),
      'unfinished import',
      'Finish it first (Import…).',
    ),
    unsentWords(
      sumBy(droppedFiles, (count) => count ?? 0),
      'dropped file',
      'Look into the drop folder first (Settings › Documents & AI).',
    ),
  ];
  return stack(
    { gap: 2 },
    el('p', {}, words),
    warnings.map((warning) => warning && toned('warn', strong(warning))),
  );
}

/**
 * Noun and verb go to `plural` together, since both change with the count.
 */
function unsentWords(count: number, what: string, remedy: string): string | null {
  if (count === 0) return null;
  return `${plural(count, `${what} has`, `${what}s have`)} not reached the network service yet and would be lost. ${remedy}`;
}
