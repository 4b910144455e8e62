import type { SyncAccount } from '#core/sync/overview/record';
import { bridge } from '#pages/kit/bridge';
import { el } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { strong, toned } from '#pages/kit/text';
import { sumBy } from '#shared/collections';
import { unsentWords } from './rules';

/** What a question before a removal says, with a warning of the changes that would be lost because only this Mac has them. */
export async function removalMessage(
  words: string,
  isRemoved: (account: SyncAccount) => boolean,
): Promise<HTMLElement> {
  const overview = await bridge.syncOverview().catch(() => null);
  const unsent = sumBy(overview?.accounts.filter(isRemoved) ?? [], ({ network }) => network.waiting);
  return stack({ gap: 2 }, el('p', {}, words), unsent > 0 && toned('warn', strong(unsentWords(unsent))));
}
