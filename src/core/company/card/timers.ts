/** Keeps the queued changes and this Mac's papers moving to the network service. */
import { attempt, background, backgroundAfter, backgroundEvery } from '#core/base/background';
import { host } from '#core/base/host';
import { onStop } from '#core/base/lifecycle';
import { isOnline } from '#core/network/installation';
import { primaryIdForUid } from '#core/store/companies';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { flushAll } from './edits/sending';
import { syncCardDocuments } from './files/uploads';
import { uidsWithCard } from './store/rows';

const FIRST_SEND_MS = 20 * SECOND_MS;
/**
 * Counts ticks on which this Mac was online, so documents go out after about ten minutes online,
 * not ten minutes by the clock.
 */
const TICKS_PER_DOCUMENT_SYNC = 10;
const SENDING = '[company-card] sending';

async function syncEveryCardsDocuments(): Promise<void> {
  // Companies take their turn one after another, each in its own `attempt`. A uid without a
  // primary bank here is passed over.
  for (const primary of uidsWithCard().flatMap((uid) => primaryIdForUid(uid) ?? [])) {
    await attempt('[company-card] sending documents', () => syncCardDocuments(primary));
  }
}

export function installCompanyCard(): void {
  const sendNow = () => flushAll({ now: true });
  let onlineTicks = 0;
  backgroundEvery(MINUTE_MS, SENDING, async () => {
    if (!isOnline()) return;
    onlineTicks += 1;
    // Worked out before the wait for `flushAll`, so the count belongs to this tick. Queued changes
    // go first, and documents follow on every tenth online tick.
    const documentsAreDue = onlineTicks % TICKS_PER_DOCUMENT_SYNC === 0;
    await flushAll();
    if (documentsAreDue) await syncEveryCardsDocuments();
  });
  onStop(host().on('resume', () => background(SENDING, sendNow)));
  backgroundAfter(FIRST_SEND_MS, SENDING, sendNow);
}
