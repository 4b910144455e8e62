/** The guests' and the owner's preference sheets. No table holds them: they leave in the log and are read at the service. */

import { refusal } from '#core/base/refusal';
import { NO_UID } from '#core/network/company-calls';
import { isOnline } from '#core/network/installation';
import { savedFrom } from '#core/sharing/opened';
import { queueEntry } from '#core/sharing/outbox';
import { rowNow } from '#core/sharing/outbox/overtaken';
import { mintQzid } from '#core/sharing/program-ids';
import { transaction } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { indexBy, unique } from '#shared/collections';
import { ALLERGENS, LONGEST_LABEL, OWNER_PERIOD, SEVERITY } from '#shared/provisioning/vocabulary';
import {
  clippedOrNull,
  isOneOf,
  type JsonRecord,
  list,
  record,
  records,
  text,
  textOrNull,
  texts,
  trimmedOrNull,
} from '#shared/values';
import { provCodeSentence } from './client/refusals';
import { send } from './client/transport';
import { state } from './state';
import { waitingSheets } from './store/records';
import { CODES, demand, syncedOrLate, whileOn } from './workflow/guards';

/**
 * Reads and saves preference sheets. Reading asks the service for a period's sheets and lays those
 * still waiting on this Mac over them. Saving checks the form, merges it with what others have
 * changed since it was opened, and queues the result for the company's log before trying to sync.
 * Both run under `whileOn` and first make sure that the viewer may handle sheets.
 */
const LONGEST_ALLERGY_NOTE = 200;

export type PreferenceSheet = ReturnType<typeof sheetOf>;

/**
 * `read` sets how strictly the wishes are taken: trimmed when a sheet is shown, as typed when one
 * is saved.
 */
function wishesOf(sheet: JsonRecord, read: (value: unknown) => string | null) {
  return {
    likes: read(sheet.likes),
    dislikes: read(sheet.dislikes),
    beverages: read(sheet.beverages),
    flowers: read(sheet.flowers),
    brands: read(sheet.brands),
    amenities: read(sheet.amenities),
    notes: read(sheet.notes),
  };
}

function sheetOf(sheet: JsonRecord) {
  return {
    prefs: trimmedOrNull(sheet.prefs),
    guest: text(sheet.guest),
    diet: texts(sheet.diet),
    allergies: records(sheet.allergies).map(({ allergen, severity, note }) => ({
      allergen: text(allergen),
      severity: trimmedOrNull(severity),
      note: trimmedOrNull(note),
    })),
    ...wishesOf(sheet, trimmedOrNull),
    delete_after: trimmedOrNull(sheet.delete_after),
  };
}

function assertSheetReader(mcId: number): void {
  demand(state(mcId).can.prefs, provCodeSentence(CODES.sheetsNotYours), CODES.sheetsNotYours);
}

/** A sheet that is changed again before it was sent must not go back to what the service has of it. */
function withWaiting(served: readonly JsonRecord[], waiting: readonly JsonRecord[]): JsonRecord[] {
  // With A and B served and a changed B and a new C waiting, the result is A, the changed B, C.
  // The changed B is put in twice, in its old place and at the end, and `unique` keeps the first.
  const changed = indexBy(waiting, ({ prefs: id }) => id);
  return unique([...served.map((sheet) => changed.get(sheet.prefs) ?? sheet), ...changed.values()]);
}

export function prefs(mcId: number, period: string) {
  return whileOn(mcId, async () => {
    assertSheetReader(mcId);
    // Waiting sheets are merged in before `sheetOf`, so both sorts are cleaned alike and the
    // caller can't tell them apart by shape.
    const answer = await send(mcId, 'GET', `prov/prefs?period=${encodeURIComponent(period)}`, null, (data) => ({
      period: textOrNull(data.period) ?? period,
      sheets: withWaiting(records(data.sheets), waitingSheets(mcId, period)).map(sheetOf),
    }));
    return answer.ok ? { ...answer, stale_at: answer.stale_at ?? null } : answer;
  });
}

/**
 * A wrong allergen or severity stops the whole save instead of being left out. Severity and note
 * are optional, and are missing from the entry, not null, if not given.
 */
function allergyOf(given: unknown) {
  const { allergen, severity, note } = record(given);
  demand(isOneOf(allergen, ALLERGENS), 'Choose an allergen');
  demand(!severity || isOneOf(severity, SEVERITY), 'Choose a severity');
  const words = clippedOrNull(note, LONGEST_ALLERGY_NOTE);
  return { allergen, ...(severity ? { severity } : {}), ...(words && { note: words }) };
}

/**
 * Builds the body that is logged, and stops at the first thing wrong. The guest's label is
 * measured after trimming, so spaces around it don't count towards its length.
 */
function bodyOf(period: string, sheet: JsonRecord) {
  const guest = trimmedOrNull(sheet.guest);
  demand(guest, 'Fill in the guest first');
  demand(guest.length <= LONGEST_LABEL, `A label of up to ${LONGEST_LABEL} characters`);
  demand(period === OWNER_PERIOD || period.startsWith('qz:rec:'), 'Not a charter or the owner');
  // An allergy that is quietly dropped could harm somebody.
  demand(Array.isArray(sheet.allergies ?? []), 'Choose an allergen');
  return {
    v: 1,
    period,
    guest,
    diet: texts(sheet.diet).flatMap((diet) => trimmedOrNull(diet) ?? []),
    allergies: list(sheet.allergies).map(allergyOf),
    ...wishesOf(sheet, textOrNull),
    delete_after: period === OWNER_PERIOD ? null : textOrNull(sheet.delete_after),
    keep: null,
  };
}

/** `opened` is the sheet as the form showed it first: what others have added to it meanwhile stays. */
export function prefsSave(
  mcId: number,
  period: string,
  given: string | null,
  sheet: JsonRecord,
  opened: JsonRecord | null,
) {
  return whileOn(mcId, async () => {
    assertSheetReader(mcId);
    // Checked before an id is minted or anything is queued, so a bad form leaves nothing behind.
    const typed = bodyOf(period, sheet);
    const companyUid = companyUidOf(mcId);
    if (!companyUid) return refusal(NO_UID);
    // Without a given id the sheet is new and gets its own; with one, the entry changes that
    // sheet.
    const qzid = given ?? mintQzid('prov');
    const thing = { companyUid, kind: 'prov.prefs', object: qzid };
    const offline = !isOnline();
    // The present row is read and the entry queued in one transaction, so no other change can slip
    // in between and be lost in the merge.
    const queued = transaction(() => {
      // Put through the same `bodyOf` as the typed sheet. Otherwise a mere difference in form,
      // such as a trimmed space, would look like a change by the user.
      const asOpened = opened && bodyOf(period, opened);
      const state = savedFrom(thing, { opened: asOpened, typed, now: rowNow(companyUid, qzid) });
      return queueEntry({ mcId, object: qzid, type: 'prov.prefs', state, offline });
    });
    if (queued === null) {
      return refusal('The company’s log is off on this Mac — preference sheets travel through it');
    }
    // Comes after the transaction, when the entry is already stored, so a slow sync doesn't hold
    // the database.
    await syncedOrLate(mcId);
    return { ok: true, qzid, queued: offline } as const;
  });
}
