/** Stores what a vessel's paper, or a person, says of her particulars. */
import { emit } from '#bridge/events';
import { mayWriteRecord } from '#core/identity/access';
import { recordAuthorLabel } from '#core/sharing/records/kinds';
import { saveRecord } from '#core/sharing/records/local';
import { sql } from '#core/store/db';
import {
  applyDocumentFacts,
  applyTypedFacts,
  isKnownConflict,
  isOfTender,
  PARTICULARS_KIND,
  particulars,
  provesVessel,
} from '#core/vessel/particulars';
import { nowIso } from '#shared/clock';
import { type JsonRecord, record } from '#shared/values';
import { FACT_KEYS, type FactKey, originOf, type PaperOrigin, type RawFacts } from '#shared/vessel/facts';
import { PAPER_TITLE, paperKindOf } from '#shared/vessel/papers';
import { accountProfile } from '../account-profile';
import type { CompanyDocument } from './documents';
import type { CompanyDocReading, VesselReading } from './reading';

/**
 * A paper that is not applied gives this same shape with no changes, zero flagged and `typed`
 * false, so a caller cannot tell it from a paper that brought nothing new.
 */
export interface PaperOutcome {
  changed: FactKey[];
  /** How many facts the paper disagrees on. */
  flagged: number;
  /** Whether the paper settled that the company is a vessel. */
  typed: boolean;
}

/**
 * Only the names of the fields change here. The values pass on exactly as they were read, and
 * comparing them with what is held is left to `applyDocumentFacts`.
 */
function factsFromParsed(vessel: VesselReading): RawFacts {
  return {
    type: vessel.type,
    name: vessel.name,
    flag: vessel.flag,
    port: vessel.portOfRegistry,
    imo: vessel.imo,
    officialNo: vessel.officialNumber,
    mmsi: vessel.mmsi,
    callSign: vessel.callSign,
    loa: vessel.lengthOverall,
    beam: vessel.beam,
    draft: vessel.draft,
    gt: vessel.grossTonnage,
    nt: vessel.netTonnage,
    yearBuilt: vessel.yearBuilt,
    builder: vessel.builder,
    buildPlace: vessel.buildPlace,
    hullNo: vessel.hullNumber,
    class: vessel.classSociety,
    classNotation: vessel.classNotation,
    owner: vessel.owner,
    guests: vessel.guests,
    crew: vessel.crew,
    cabins: vessel.cabins,
    commercial: vessel.commercialUse,
    use: vessel.use,
  };
}

export function mayWriteParticulars(mcId: number): boolean {
  return mayWriteRecord(mcId, PARTICULARS_KIND);
}

/** A kind that a person chose, here or on the network service, is left alone. */
function proveVessel(mcId: number, { sha256, title, ref }: PaperOrigin): boolean {
  const { source, role } = accountProfile(mcId);
  // The account profile has its own write permission, apart from the one for the particulars. A
  // paper can therefore update her particulars and still leave the kind of the company as it was.
  if (source === 'set' || source === 'network' || !mayWriteRecord(mcId, 'account_profile')) return false;
  const provenBy = { sha256, title, ref: ref ?? null };
  // The present role is written back with the new type, so that proving a vessel does not change
  // the role.
  saveRecord(mcId, 'account_profile', { body: { entityType: 'vessel', role, provenBy } });
  return true;
}

export function applyVesselPaper(
  mcId: number,
  document: Pick<CompanyDocument, 'externalRef' | 'fileHash' | 'name' | 'issueDate'>,
  parsed: Pick<CompanyDocReading, 'docType' | 'title' | 'issueDate' | 'vessel'>,
  now = nowIso(),
): PaperOutcome {
  const kind = paperKindOf(parsed.docType);
  const nothing = { changed: [], flagged: 0, typed: false };
  // The file hash is required because it ties each fact to its paper: `editableParticulars` later
  // looks it up to see whether that paper is still held.
  if (!kind || kind === 'photo' || !parsed.vessel || !document.fileHash || !mayWriteParticulars(mcId)) return nothing;
  const facts = factsFromParsed(parsed.vessel);
  const held = particulars(mcId);
  // This has to come before anything is applied, since a match must leave no facts, no flags and
  // no proof of the kind behind.
  if (isOfTender(held, facts)) return nothing;
  // The hash is put in lower case to match the form in which `editableParticulars` compares it. A
  // title of blanks counts as none: "  " on a document named "scan.pdf" gives "scan.pdf".
  const origin: PaperOrigin = {
    kind: 'document',
    sha256: document.fileHash.toLowerCase(),
    title: parsed.title?.trim() || document.name || PAPER_TITLE[kind],
    date: parsed.issueDate ?? document.issueDate,
    readAt: now,
    ref: document.externalRef,
  };
  const { body, changed, flagged } = applyDocumentFacts(held, facts, origin, now);
  // Papers are applied again and again. A disagreement that she shows already is no reason to send all devices her record.
  const isNews = changed.length > 0 || flagged.some((conflict) => !isKnownConflict(held, conflict));
  // With nothing changed and one disagreement that is already known, no record is saved, yet the
  // outcome still reports `flagged` as 1.
  if (isNews) saveRecord(mcId, PARTICULARS_KIND, { body });
  // `proveVessel` writes, so it must stay behind the check of the paper. It does not depend on
  // `isNews`: a paper with no new facts can still settle the kind.
  const typed = provesVessel(kind, facts) && proveVessel(mcId, origin);
  // One event covers both writes and comes after them, so that whoever listens reads the finished
  // state.
  if (isNews || typed) emit('vesselChanged', mcId);
  return { changed, flagged: flagged.length, typed };
}

/** Her particulars for the person who edits them. What a paper said can be corrected once the paper has been removed. */
export function editableParticulars(mcId: number, edited: readonly string[] = FACT_KEYS): JsonRecord | null {
  const body = particulars(mcId);
  if (!body || !mayWriteParticulars(mcId)) return body;
  const hashes = sql<string | null>('SELECT lower(file_hash) FROM company_documents WHERE managed_client_id = ?');
  const kept = new Set(hashes.pluck().all(mcId));
  // A source is dropped only if it is a document, its hash is no longer among the company's
  // documents, and its key is being edited. If the paper behind `flag` was removed and `flag` is
  // edited, its source goes and its value stays in the body.
  const sources = Object.entries(record(body.sources)).filter(([key, source]) => {
    const origin = originOf(source);
    return origin?.kind !== 'document' || kept.has(origin.sha256.toLowerCase()) || !edited.includes(key);
  });
  return { ...body, sources: Object.fromEntries(sources) };
}

/** `opened` are the facts with which the form was opened. */
export function saveTypedParticulars(
  mcId: number,
  typed: RawFacts,
  { opened = null, by = recordAuthorLabel() }: { opened?: RawFacts | null; by?: string } = {},
): { changed: FactKey[]; refused: FactKey[] } {
  // Only the typed keys are passed, because the result gets saved: facts that nobody touched must
  // keep their source even when their paper is gone.
  const held = editableParticulars(mcId, Object.keys(typed));
  const { body, changed, refused } = applyTypedFacts(held, typed, by, nowIso());
  // If every typed fact was refused or equal to what is held, nothing is saved and no event goes
  // out.
  if (changed.length > 0) {
    // The opened facts go through the same function on the same held record, so that `saveRecord`
    // gets two bodies of one shape to compare. Without opened facts it gets null.
    const seen = opened && applyTypedFacts(held, opened, by, nowIso()).body;
    saveRecord(mcId, PARTICULARS_KIND, { body, opened: seen });
    emit('vesselChanged', mcId);
  }
  return { changed, refused };
}
