/**
 * A ledger is as old as its last reading, and somebody may have paid since in the bank's own app. So each bank is read before
 * anybody pays, and Revolut and Wise whenever a person looks at payments. Portals allow only so many requests.
 */
import { isPortalBank } from '#core/bank/capabilities';
import { bankAnsweredAt } from '#core/bank/entity/answered';
import { canBeAsked, getAccounts, syncBankHistory } from '#core/bank/router';
import { attempt, background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { scopeIds } from '#core/store/companies';
import { isDisconnected } from '#core/store/companies/disconnected';
import { withTimeout } from '#shared/async';
import { steadyNow } from '#shared/clock';
import { MINUTE_MS, SECOND_MS, utcDay } from '#shared/days';
import { joinWords } from '#shared/text';
import { nearTime, shortDayText } from '#shared/written-days';
import { payingBankName } from '../intents';

/** Nobody who pays waits longer for a bank, however often it is looked at meanwhile. */
const WAIT_MS = 10 * SECOND_MS;
/** A bill is looked at when it is ordered, and again when it is sent. */
const NEW_TO_PAYERS_MS = MINUTE_MS;
const NEW_TO_READERS_MS = 5 * MINUTE_MS;

interface Read {
  startedAt: number;
  done: Promise<void>;
  /** Whether the bank has told what is new, or can't be asked. */
  hasAnswered: boolean;
}

const reads = perRun(() => new Map<number, Read>());

async function readBank(mcId: number): Promise<void> {
  if (await canBeAsked(mcId)) {
    await syncBankHistory(mcId, { latest: true });
    // By their day, colleagues see how far the bank was read. A portal's are read after each payment.
    if (!isPortalBank(mcId)) background('[payments] the accounts after the history', () => getAccounts(mcId));
  }
  // Whoever has to sign in to the bank first is told what is new there by then.
  if (!(await canBeAsked(mcId))) reads().delete(mcId);
}

function latestRead(mcId: number, newForMs: number): Read {
  const known = reads().get(mcId);
  if (known && steadyNow() - known.startedAt < newForMs) return known;
  const done = attempt('[payments] reading the bank first', async () => {
    await readBank(mcId);
    read.hasAnswered = true;
  });
  const read: Read = { startedAt: steadyNow(), done, hasAnswered: false };
  reads().set(mcId, read);
  return read;
}

async function waitFor({ startedAt, done }: Read): Promise<void> {
  await withTimeout(done, Math.max(0, startedAt + WAIT_MS - steadyNow()), () => undefined);
}

/** For a person who has opened a screen. Nobody waits for it, and colleagues hear of what it brings. */
export function readBanksAside(mcId: number): void {
  for (const id of scopeIds(mcId)) if (!isPortalBank(id)) latestRead(id, NEW_TO_READERS_MS);
}

export async function readBanks(mcId: number): Promise<void> {
  await Promise.all(scopeIds(mcId).map((id) => waitFor(latestRead(id, NEW_TO_PAYERS_MS))));
}

/** The day on which a bank was last read, if that is not today. Colleagues' banks are known by the day, and that in UTC. */
export function unreadSince(mcId: number): string | null {
  const day = bankAnsweredAt(mcId)?.slice(0, 10);
  return day !== undefined && day < utcDay() && !isDisconnected(mcId) ? day : null;
}

/** What whoever pays can't know: what was paid at banks that don't answer now, or were last read before today, such as a colleague's. */
export async function unreadWords(mcId: number): Promise<string | null> {
  await readBanks(mcId);
  const unread = scopeIds(mcId).flatMap((id) => {
    const day = unreadSince(id);
    if (day) return `${payingBankName(id)} was last read on ${shortDayText(day)}`;
    const at = reads().get(id)?.hasAnswered === false && bankAnsweredAt(id);
    return at ? `${payingBankName(id)} doesn’t answer now and was last read at ${nearTime(at)}` : [];
  });
  return unread.length > 0 ? `${joinWords(unread)}. What was paid there since isn’t known here.` : null;
}
