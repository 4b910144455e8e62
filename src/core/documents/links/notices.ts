/** What follows a change of links. Nothing here can fail the change. */

import { background, backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { signals } from '#core/base/signals';
import { scheduleAllocation } from '#core/ledger/allocations';
import { markDirtyLazy } from '#core/sharing/changed';
import type { Cancel } from '#shared/clock';
import { unique } from '#shared/collections';
import { documentRow, type LinkRow } from '../rows';

type LinksChangedListener = (mcId: number, transferIds: string[]) => void;

/** The passes wait for this long a pause, so that a burst of links, as from an import, shares one round of them. */
const FOLLOW_UP_DELAY_MS = 250;

const state = perRun(() => ({
  listener: null as LinksChangedListener | null,
  cancelFollowUps: null as Cancel | null,
  documentBanks: new Set<number>(),
  transferBanks: new Set<number>(),
}));

export function setLinksChangedListener(listener: LinksChangedListener): void {
  state().listener = listener;
}

/** Tells of the changed links, once for each bank among them. */
export function announceLinks(links: readonly Pick<LinkRow, 'managed_client_id' | 'transfer_id'>[]): void {
  const { listener } = state();
  for (const [mcId, ofBank] of Map.groupBy(links, (link) => link.managed_client_id)) {
    const transferIds = unique(ofBank.map((link) => link.transfer_id));
    background('[documentLinks] listener', () => listener?.(mcId, transferIds));
    background('[documentLinks] allocation', () => scheduleAllocation(mcId, transferIds));
    if (listener) markDirtyLazy(mcId, 'documents');
  }
}

function runFollowUps(): void {
  const { documentBanks, transferBanks } = state();
  signals().linksSettled([...documentBanks], [...transferBanks]);
  documentBanks.clear();
  transferBanks.clear();
}

/** Asks for the passes that learn something from what documents are linked to. */
export function followUpLinks(links: readonly Pick<LinkRow, 'managed_client_id' | 'invoice_id'>[]): void {
  const waiting = state();
  for (const { invoice_id, managed_client_id } of links) {
    const document = documentRow(invoice_id);
    if (!document) continue;
    waiting.documentBanks.add(document.managed_client_id);
    waiting.transferBanks.add(managed_client_id);
  }
  waiting.cancelFollowUps?.();
  waiting.cancelFollowUps = backgroundAfter(FOLLOW_UP_DELAY_MS, '[documentLinks] follow-up', runFollowUps);
}
