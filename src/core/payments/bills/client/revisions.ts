/** The latest revision heard of each bill, for whoever keeps something of one. */
import { perRun } from '#core/base/lifecycle';

const heard = perRun(() => new Map<string, number>());

export function revisionHeard({ bill, rev }: { bill: string; rev: number }): void {
  heard().set(bill, Math.max(rev, latestRevision(bill)));
}

export function latestRevision(bill: string): number {
  return heard().get(bill) ?? 0;
}
