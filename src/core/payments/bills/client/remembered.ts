/** What the last answers said of a company's To Pay, kept so that the sidebar and the homes need no call. */
import { hasFeature } from '#core/identity/features';
import { currentPersonUid } from '#core/identity/session-store';
import { bestEffort, textSetting } from '#core/store/settings';
import { countsOf } from '#shared/bills/row';
import type { BillCounts } from '#shared/bills/vocabulary';
import { parseJson, record } from '#shared/values';
import { billsChanged } from '../../change-notices';

function setting(name: 'on' | 'counts', mcId: number) {
  return bestEffort(textSetting(`topay:${name}:${mcId}`));
}

function remember(name: 'on' | 'counts', mcId: number, value: string): void {
  const stored = setting(name, mcId);
  if (stored.get() === value) return;
  stored.set(value);
  billsChanged(mcId);
}

/** Null until the service has said. */
export function toPayOn(mcId: number): boolean | null {
  if (!hasFeature('to_pay')) return false;
  const stored = setting('on', mcId).get();
  return stored === '1' || stored === '0' ? stored === '1' : null;
}

export function rememberOn(mcId: number, on: boolean): void {
  remember('on', mcId, on ? '1' : '0');
}

/** Some are of what waits for the person, so they are told to nobody else. Null until the service has told this one. */
export function lastCounts(mcId: number): BillCounts | null {
  const { person, ...counts } = record(parseJson(setting('counts', mcId).get()));
  return person && person === currentPersonUid() ? countsOf(counts) : null;
}

export function rememberCounts(mcId: number, counts: BillCounts): void {
  remember('counts', mcId, JSON.stringify({ person: currentPersonUid(), ...counts }));
}
