import type { SyncAccount } from '#core/sync/overview/record';
import { bridge } from '#pages/kit/bridge';
import { el } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { strong, toned } from '#pages/kit/text';
import { sumBy } from '#shared/collections';

/** What a question before a removal says, with a warning of the changes that would be lost because only this Mac has them. */
export async function removalMessage(
  words: string,
  isRemoved: (account: SyncAccount) => boolean,
): Promise<HTMLElement> {
  const overview = await bridge.syncOverview().catch(() => null);
  const removed = overview?.accounts.filter(isRemoved) ?? [];
  const warnings = [
    unsentWords(
      sumBy(removed, ({ network }) => network.waiting),
      'Sync first (bottom bar → Sync).',
    ),
    unsentWords(
      sumBy(removed, ({ network }) => network.left),
      'The colleague who typed this has to sign in on this Mac first.',
    ),
  ];
  return stack(
    { gap: 2 },
    el('p', {}, words),
    warnings.map((warning) => warning && toned('warn', strong(warning))),
  );
}

function unsentWords(count: number, remedy: string): string | null {
  if (count === 0) return null;
  const changes = count === 1 ? '1 change has' : `${count} changes have`;
  return `${changes} not reached the network service yet and would be lost. ${remedy}`;
}
