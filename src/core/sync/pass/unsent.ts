/**
 * Which companies have tables here that only the vault carries and that it lacks. It is kept, so that what was changed
 * offline or just before a quit goes out soon after the next launch.
 */
import { AREAS, type Area, hasAreaRole, mayWriteArea, vaultCtx } from '#core/network/vault/state';
import { syncState } from '#core/sharing/state';
import { isPrimary } from '#core/store/companies';
import { uncounted } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';

/** Nobody typed it, so no person waits for it to be shared. Otherwise the mark names the areas in which people did. */
const DERIVED = 'derived';

const markOf = (primaryId: number) => syncState(`vault:unsent:${companyUidOf(primaryId)}`);

export function isUnsent(primaryId: number): boolean {
  return markOf(primaryId).get() !== null;
}

export function typedAreas(primaryId: number): Area[] {
  const named = markOf(primaryId).get()?.split(' ') ?? [];
  return AREAS.filter((area) => named.includes(area));
}

/** Of the areas in which people typed, those that wait for somebody else to sign in: this person's role sends none of them. */
function areasLeft(primaryId: number): Area[] {
  return typedAreas(primaryId).filter((area) => !hasAreaRole(primaryId, area));
}

/** All that was typed in these tables counts as one change, on the company's first bank. */
export function tablesWaiting(mcId: number): number {
  return Number(isPrimary(mcId) && typedAreas(mcId).length > areasLeft(mcId).length);
}

export function tablesLeft(mcId: number): number {
  return Number(isPrimary(mcId) && areasLeft(mcId).length > 0);
}

/** Whether the person may send what was typed only once the service has confirmed their access again, as after days offline. */
export function awaitsAccess(primaryId: number): boolean {
  const ctx = vaultCtx(primaryId, false);
  return ctx !== null && typedAreas(primaryId).some((area) => hasAreaRole(primaryId, area) && !mayWriteArea(ctx, area));
}

/** `area` is where a person typed. */
export function noteUnsent(primaryId: number, area?: Area): void {
  const typed = typedAreas(primaryId);
  if (area ? typed.includes(area) : isUnsent(primaryId)) return;
  uncounted(() => markOf(primaryId).set(area ? [...typed, area].join(' ') : DERIVED));
}

export function noteSent(primaryId: number): void {
  const typed = typedAreas(primaryId);
  const ctx = typed.length > 0 ? vaultCtx(primaryId, false) : null;
  const unsent = ctx ? typed.filter((area) => !mayWriteArea(ctx, area)).join(' ') : '';
  uncounted(() => (unsent ? markOf(primaryId).set(unsent) : markOf(primaryId).clear()));
}
