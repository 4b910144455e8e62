/** What the profile learns from papers, the register and the bank goes on to fill the card's empty fields. */
import { backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { primaryOf } from '#core/store/companies';
import type { Cancel } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { adoptLocalFacts } from '../store/mirror';
import { broadcast, cardCompany, cardMode, confirmedCard } from '../store/rows';
import { flush } from './sending';

const GAP_FILL_DELAY_MS = 2 * SECOND_MS;

const timers = perRun(() => new Map<number, Cancel>());

/**
 * Nothing is broadcast or sent when the company has no confirmed card, or when adoptLocalFacts
 * reports that it took nothing over.
 */
async function fillGaps(primary: number): Promise<void> {
  const company = cardCompany(primary);
  const card = company && confirmedCard(company.uid);
  if (!card || !adoptLocalFacts(company, card)) return;
  broadcast(primary);
  await flush(company.uid);
}

export function gapFillSoon(mcId: number): void {
  if (cardMode(mcId) !== 'live') return;
  const primary = primaryOf(mcId);
  const fill = () => fillGaps(primary);
  // Another call for the same company within the two seconds cancels the waiting fill and starts
  // the wait anew. Calls at 0 s and 1.5 s thus end in one fill at about 3.5 s.
  timers().get(primary)?.();
  timers().set(primary, backgroundAfter(GAP_FILL_DELAY_MS, '[company-card] filling gaps', fill));
}
