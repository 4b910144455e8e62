import { entityMcIds, lite, primaryIdForUid } from '#core/store/companies';
import { unique } from '#shared/collections';
import { companyUidOf } from '#shared/managed-client';
import { isPresent } from '#shared/values';

/** What every applier and consumer is told of the company whose log is being read. */
export interface CompanyContext {
  companyUid: string;
  /** Null when the company is not on this Mac. */
  primaryId: number | null;
  /** The primary first. */
  mcIds: number[];
}

export function ctxOf(uid: string): CompanyContext {
  const companyUid = uid.toLowerCase();
  const primaryId = primaryIdForUid(companyUid);
  return { companyUid, primaryId, mcIds: primaryId === null ? [] : entityMcIds(primaryId) };
}

export function companiesOnThisMac(): string[] {
  return unique(lite().map(companyUidOf).filter(isPresent));
}

/** A company as log lines name it. */
export function shortUid(uid: string): string {
  return uid.slice(0, 8);
}

export function shortUids(uids: readonly string[]): string {
  return uids.map(shortUid).join(', ');
}
