/*
 * Gives the network sync its list of primary companies and the short names that its log lines use.
 */
import { isPrimary, lite } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';

export function primaryIds(): number[] {
  return lite()
    .map(({ id }) => id)
    .filter(isPrimary);
}

/** How a log line about the company begins. */
export function tagOfUid(uid: string): string {
  // Twelve characters or fewer stay whole; a longer uid keeps its first eight and last four.
  return `[netsync] ${uid.length <= 12 ? uid : `${uid.slice(0, 8)}…${uid.slice(-4)}`}:`;
}

export function tagOf(mcId: number): string {
  return tagOfUid(companyUidOf(mcId) ?? `mc=${mcId}`);
}

export function shortVersion(versionId: string): string {
  return versionId.slice(0, 8);
}
