/** Revisions of a card that arrive through the sync log. */
import { defer } from '#core/base/background';
import { signals } from '#core/base/signals';
import type { LogEntry } from '#core/network/entry';
import type { CompanyContext } from '#core/sharing/context';
import { cardFromEntry } from '#shared/company/card/reading';
import { localDay } from '#shared/days';
import type { JsonRecord } from '#shared/values';
import { takeCard } from './mirror';
import { mayReadCard, refreshCard } from './reading';
import { broadcast, type CardCompany, cardCompany, confirmedCard, markPresent } from './rows';

/** The read brings what the log leaves out, and sends what is queued. */
async function followArrival({ primary, uid }: CardCompany): Promise<void> {
  broadcast(primary);
  if (mayReadCard(primary)) await refreshCard(primary, { force: true });
  else signals().cardEditsWaiting(uid);
}

/** Runs inside the log's transaction. Answers what became of the entry, for its note. */
export function entityEntryArrived({ primaryId }: CompanyContext, entry: LogEntry, state: JsonRecord | null): string {
  const company = primaryId === null ? null : cardCompany(primaryId);
  if (!company) return 'the company is not on this Mac';
  if (entry.op === 'delete' || !state) return 'the company card';
  const held = confirmedCard(company.uid);
  if (held && held.rev >= entry.rev) return `the card here is rev ${held.rev}`;
  const card = cardFromEntry(held, state);
  if (!card) return 'not a company card';
  markPresent();
  takeCard(
    company,
    { ...card, rev: entry.rev },
    { etag: null, full: false, changedOn: localDay(Date.parse(entry.at)) },
  );
  defer('[company-card] following a new revision', () => followArrival(company));
  return `the company card (rev ${entry.rev})`;
}
