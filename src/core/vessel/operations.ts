/*
 * Answers the page's requests about a vessel: her profile, photos, papers, typed particulars and
 * voyages. The operations turn untyped arguments into ids and text and hand them to the functions
 * above them or to the neighbouring modules. Adding and saving check the person's right first and
 * throw if it is missing, while the track requests answer an unusable range with an empty result.
 * After a photo or paper is added, a vesselChanged event tells the page to catch up.
 */
import { emit } from '#bridge/events';
import type { Operations, Sender } from '#bridge/operations';
import { background } from '#core/base/background';
import { addCompanyDocument } from '#core/company/papers/documents';
import { choosePaper } from '#core/company/papers/files';
import { mayWriteParticulars, saveTypedParticulars } from '#core/company/papers/vessel';
import { backfillVesselPapers } from '#core/company/papers/vessel-backfill';
import { assertCan, canAct } from '#core/identity/access';
import * as managed from '#core/store/managed-clients';
import { perCompany } from '#core/store/per-company';
import { type NeededAbility, recordWriteAbility } from '#shared/abilities';
import { idOf, isRecord, record, text } from '#shared/values';
import type { FactKey } from '#shared/vessel/facts';
import { PARTICULARS_KIND } from './particulars';
import { addPhoto, photoBytes } from './photos';
import { vesselProfile } from './profile';
import { NOTHING_NEW, refreshTrack, type TrackRange } from './track/refresh';
import { type DayRange, voyageDay, voyageTrack } from './voyage';
import { whereAt } from './voyage/where-at';

type TypedFacts = Partial<Record<FactKey, string>>;

/**
 * A longer typed value is cut to this many characters, not refused.
 */
const LONGEST_TYPED = 200;
const PHOTO_FILTER = { name: 'Photos', extensions: ['jpg', 'jpeg', 'png', 'webp', 'heic'] };

/**
 * The company is looked up before the right is checked, so an unknown id gets its own error.
 */
function assertMayChange(mcId: number, ability: NeededAbility): void {
  if (!managed.get(mcId)) throw new Error('Unknown managed client');
  assertCan(mcId, ability);
}

/** What the pass over her papers changes reaches the page later, as an event. */
function openProfile(mcId: number) {
  // The profile is built before the pass begins, so this answer shows the state before it. A
  // read-only profile starts no pass.
  const profile = vesselProfile(mcId);
  if (!profile.readOnly) background('[vessel] papers', () => backfillVesselPapers(mcId));
  return profile;
}

/**
 * The right is checked before the file dialog opens, so nobody picks a file in vain. Null means
 * that nothing was chosen, and the event goes out only once addPhoto has succeeded.
 */
async function addChosenPhoto(sender: Sender, mcId: number) {
  assertMayChange(mcId, 'docs.add');
  const path = await choosePaper(sender, 'Add a photo of her', PHOTO_FILTER);
  if (!path) return null;
  const photo = await addPhoto(mcId, path);
  emit('vesselChanged', mcId);
  return photo;
}

/**
 * Adds the paper as a company document and reports what it did to the particulars. A parseError
 * comes back beside the title, since the document may be added although its reading failed.
 */
async function addChosenPaper(sender: Sender, mcId: number) {
  assertMayChange(mcId, 'docs.add');
  const path = await choosePaper(sender, 'Add one of her papers');
  if (!path) return null;
  const { document, changed, vessel, parseError } = await addCompanyDocument(mcId, path);
  emit('vesselChanged', mcId);
  // The paper had something to say about the vessel, but this person may not write her
  // particulars.
  const awaitsManager = vessel !== undefined && !mayWriteParticulars(mcId);
  // The outcome for the vessel goes before that for the document; with no vessel outcome, nothing
  // counts as flagged.
  const outcome = { changed: vessel?.changed ?? changed, flagged: vessel?.flagged ?? 0, awaitsManager };
  return { title: document.name, ...outcome, parseError };
}

/**
 * Input from the page is not trusted to match its type: a value that is not a string is dropped
 * with its key. An empty string stays, because a blank is how a typed fact is cleared.
 */
function typedFacts(given: unknown): Record<string, string> {
  const entries = Object.entries(record(given)).flatMap(([key, value]) =>
    typeof value === 'string' ? [[key, value.slice(0, LONGEST_TYPED)]] : [],
  );
  return Object.fromEntries(entries);
}

/**
 * Null for opened says that the page did not send the values it started from, which differs from
 * an empty set of them.
 */
function saveTyped(mcId: number, typed: unknown, opened: unknown) {
  assertMayChange(mcId, recordWriteAbility(PARTICULARS_KIND));
  return saveTypedParticulars(mcId, typedFacts(typed), { opened: isRecord(opened) ? typedFacts(opened) : null });
}

/**
 * Checks only that both ends are strings, not that they are days or in order.
 */
function isRange(value: unknown): boolean {
  const { from, to } = record(value);
  return typeof from === 'string' && typeof to === 'string';
}

/** Screens poll with this, so whoever may not read the track is refused quietly. */
function refresh(mcId: number, range: TrackRange) {
  if (!isRange(range) || !managed.get(mcId) || !canAct(mcId, 'txn.read')) return NOTHING_NEW;
  return refreshTrack(mcId, range);
}

export const vesselOperations = {
  vesselProfile: perCompany((_sender: Sender, id: number) => openProfile(idOf(id))),
  vesselPhoto: perCompany((_sender: Sender, id: number, ref: string) => photoBytes(idOf(id), text(ref))),
  vesselAddPhoto: perCompany((sender: Sender, id: number) => addChosenPhoto(sender, idOf(id))),
  vesselAddPaper: perCompany((sender: Sender, id: number) => addChosenPaper(sender, idOf(id))),
  vesselSaveTyped: perCompany((_sender: Sender, id: number, typed: TypedFacts, opened?: TypedFacts) =>
    saveTyped(idOf(id), typed, opened),
  ),
  vesselTrack: perCompany((_sender: Sender, id: number, range: DayRange) =>
    isRange(range) ? voyageTrack(idOf(id), range) : null,
  ),
  vesselRefresh: perCompany((_sender: Sender, id: number, range: TrackRange) => refresh(idOf(id), range)),
  vesselDay: perCompany((_sender: Sender, id: number, date: string) => voyageDay(idOf(id), text(date))),
  // This one is not wrapped in perCompany, so it checks the id's type and the company itself, and
  // answers null when either fails.
  vesselWhereAt: (_sender: Sender, id: number, transferId: string) =>
    typeof id === 'number' && managed.get(idOf(id)) ? whereAt(id, text(transferId)) : null,
} satisfies Operations;
