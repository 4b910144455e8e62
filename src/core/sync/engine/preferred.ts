/** The company on screen. Its entries, history and files travel first, and the status line speaks of it. */
import { log } from '#core/base/log';
import { memory } from '#core/sharing/memory';
import { syncState } from '#core/sharing/state';
import { uncounted } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { errorText } from '#shared/errors';
import { companyUidOf } from '#shared/managed-client';

const PREFER_KEY = 'sync:prefer';

/** Null prefers no company for now; the next launch still starts with the last one that was. */
export function setPreferred(mcId: number | null): void {
  const uid = mcId === null ? null : companyUidOf(managed.get(mcId));
  memory().prefer = uid;
  try {
    // Each look at a company's tab comes here, and the next tab shares what this one has read.
    if (uid) uncounted(() => syncState(PREFER_KEY).set(uid));
  } catch (error) {
    log.debug(`[sync] preferred company not kept: ${errorText(error, 160)}`);
  }
}

export function rememberedPrefer(): string | null {
  return syncState(PREFER_KEY).get();
}
