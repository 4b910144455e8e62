/** Asks the vendor which models the credential may use. */
import { isBusyStatus } from '#core/ai/errors';
import { MODELS_URL, type RequestCredential, vendorHeaders } from '#core/ai/vendor';
import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { withAbortAfter } from '#shared/async';
import { nowIso } from '#shared/clock';
import { DAY_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { type JsonRecord, record, records, texts } from '#shared/values';
import { doorState, isWithin, updateDoor } from './state';

/**
 * Only checkModelsSoon looks at this age. A failed check also stamps checkedAt, so after an error
 * ordinary sends wait out the full day too.
 */
const CHECK_MS = DAY_MS;
/**
 * Bounds the paging loop: at 1000 models a page, at most 5000 ids are gathered.
 */
const MAX_PAGES = 5;
const PAGE_TIMEOUT_MS = 15 * SECOND_MS;

/**
 * Shared by the calls of checkModelsSoon alone; checkModels called directly neither reads nor sets
 * it.
 */
const state = perRun(() => ({ checking: false }));

function fetchPage(credential: RequestCredential, afterId: string | null): Promise<JsonRecord> {
  const url = `${MODELS_URL}?limit=1000${afterId === null ? '' : `&after_id=${encodeURIComponent(afterId)}`}`;
  return withAbortAfter(PAGE_TIMEOUT_MS, async (signal) => {
    const response = await fetch(url, { headers: vendorHeaders(credential), signal });
    // Read inside the callback, so that the time limit covers the body as well as the headers.
    const body = await response.text();
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    return record(JSON.parse(body));
  });
}

async function fetchModelIds(credential: RequestCredential): Promise<string[]> {
  const ids: string[] = [];
  let afterId: string | null = null;
  for (let count = 0; count < MAX_PAGES; count++) {
    const page = await fetchPage(credential, afterId);
    ids.push(...texts(records(page.data).map((model) => model.id)));
    // Another page needs both the flag and a string id to continue after.
    if (page.has_more !== true || typeof page.last_id !== 'string') break;
    afterId = page.last_id;
  }
  return ids.map((id) => id.toLowerCase());
}

/** Also one that refuses the credential is there. */
export function isAnswering(credential: RequestCredential): Promise<boolean> {
  return withAbortAfter(PAGE_TIMEOUT_MS, (signal) =>
    fetch(`${MODELS_URL}?limit=1`, { headers: vendorHeaders(credential), signal }),
  ).then(
    ({ status }) => !isBusyStatus(status),
    () => false,
  );
}

/** A failed check keeps the earlier list, and counts as a check. */
export async function checkModels(credential: RequestCredential): Promise<void> {
  // An empty answer replaces the earlier ids, whereas a failure keeps them.
  const { ids, error } = await fetchModelIds(credential).then(
    (found) => ({ ids: found, error: found.length > 0 ? null : 'empty list' }),
    (failure) => ({ ids: doorState().available.ids, error: errorText(failure, 120) }),
  );
  // `ok` says that there are ids to use, not that this check succeeded: a failure with 12 ids kept
  // gives ok true beside an error text.
  updateDoor({ available: { ids, checkedAt: nowIso(), ok: ids.length > 0, error } });
}

/** Called with every send, so that ordinary use refreshes the list about once a day. */
export function checkModelsSoon(credential: RequestCredential): void {
  const held = state();
  if (held.checking || isWithin(CHECK_MS, doorState().available.checkedAt)) return;
  // Set before the work starts, so that a second send meanwhile returns early.
  held.checking = true;
  background('[ai] check of the models', () =>
    checkModels(credential).finally(() => {
      // Runs after a failure too; otherwise no later send could start a check in this run.
      held.checking = false;
    }),
  );
}
