import type { SyncLogCompany, SyncLogStatus } from '#core/sync/status/record';
import { SERVICE_NAME } from '#shared/addresses';
import { formatCount } from '#shared/written-money';
import { CHANGES, countOf } from '../status-words/names';

/** The status lists only the newest refused changes, and counts them all. */
export function refusedHeading({ refusedTotal, refusedEntries }: SyncLogStatus) {
  const listed = refusedEntries.length;
  const total = Math.max(refusedTotal, listed);
  const all = formatCount(total);
  return {
    total,
    title: `Kept here — ${SERVICE_NAME} did not accept · ${all}`,
    more:
      listed < total
        ? `The newest ${formatCount(listed)} of ${all} are listed — Try all again and Let all go act on all ${all}`
        : null,
  };
}

export function letGoQuestion(total: number): { title: string; message: string } {
  const [stays, is, it] = total === 1 ? ['It stays', 'is', 'it'] : ['They stay', 'are', 'them'];
  return {
    title: `Let ${countOf(total, CHANGES)} go?`,
    message: `${stays} on this Mac only and ${is} never shared with ${SERVICE_NAME} — your team will not see ${it}. Nothing else on this Mac changes.`,
  };
}

export function companyLine(company: SyncLogCompany): string[] {
  const { seq, headSeq, pending, refused, lastError } = company;
  const isBroken = company.brokenAt !== null;
  const phrases = [
    isBroken && 'can’t verify its changes — contact Tolvik',
    company.paused !== null && 'needs your authenticator code',
    company.denied !== null && `no longer yours on ${SERVICE_NAME}`,
    refused > 0 && `${countOf(refused, CHANGES)} not accepted — kept here`,
    pending > 0 && `sharing ${formatCount(pending)}`,
    headSeq > seq && !isBroken && `${countOf(headSeq - seq, CHANGES)} to bring`,
  ].filter((phrase) => phrase !== false);
  if (phrases.length === 0) phrases.push(seq === 0 ? 'nothing yet' : 'nothing waiting');
  return lastError && !isBroken ? [...phrases, lastError] : phrases;
}

export function hasProblem({ brokenAt, paused, refused }: SyncLogCompany): boolean {
  return brokenAt !== null || paused !== null || refused > 0;
}

export function problemsFirst(companies: readonly SyncLogCompany[]): SyncLogCompany[] {
  return companies.toSorted((a, b) => Number(hasProblem(b)) - Number(hasProblem(a)) || a.label.localeCompare(b.label));
}
