/** Everything that the yacht page draws. */
import { accountProfile } from '#core/company/account-profile';
import { seesBankAndPapers } from '#core/company/card/store/view';
import { editableParticulars, mayWriteParticulars } from '#core/company/papers/vessel';
import { canAct } from '#core/identity/access';
import { getSingleton } from '#core/sharing/records/local';
import type { AccountProfile, CompanyKind } from '#shared/company-kind';
import { type JsonRecord, record, textOrNull } from '#shared/values';
import {
  conflictsOf,
  FACT_KEYS,
  type FactConflict,
  type FactKey,
  type FactOrigin,
  factValue,
  originOf,
} from '#shared/vessel/facts';
import { listPapers, type VesselPaper } from './paper-list';
import { marineTrafficUrl, particulars } from './particulars';
import { licensedPhotoUrl, listPhotos, type VesselPhoto } from './photos';
import { type TrackHead, trackHead } from './track/head';

export interface VesselEntity {
  type: CompanyKind | null;
  /**
   * 'document' replaces 'set' when a paper's title is recorded with the account profile.
   */
  source: AccountProfile['source'] | 'document';
  /** The title of the paper that settled the kind. */
  provenBy: string | null;
}

export interface VesselFact {
  key: FactKey;
  value: string | null;
  /**
   * Read from the `sources` of the particulars, under the same key as the fact.
   */
  origin: FactOrigin | null;
  conflicts: FactConflict[];
}

export interface VesselProfile {
  mcId: number;
  entity: VesselEntity;
  /**
   * Comes from editableParticulars, whereas the facts are worked out from the body that
   * particulars() gives.
   */
  particulars: JsonRecord | null;
  facts: VesselFact[];
  photos: VesselPhoto[];
  /**
   * Empty also when the person may not see the papers, so an empty list does not prove that there
   * are none.
   */
  papers: VesselPaper[];
  marineTrafficUrl: string | null;
  licensedPhotoUrl: string | null;
  track: TrackHead;
  /** The person may add neither photos nor papers. */
  readOnly: boolean;
  mayTypeFacts: boolean;
}

export function vesselEntity(mcId: number): VesselEntity {
  const { entityType, source } = accountProfile(mcId);
  // A blank title becomes null here, so that it cannot turn the source into 'document' below.
  const provenBy = textOrNull(record(getSingleton(mcId, 'account_profile')?.body.provenBy).title) || null;
  // Any source other than 'set' passes through unchanged, even when a title is there.
  return { type: entityType, source: provenBy && source === 'set' ? 'document' : source, provenBy };
}

/**
 * Gives one entry for each of FACT_KEYS, in that order, whether or not a value is known. The
 * conflicts are worked out once for the whole body and then dealt out by field.
 */
function factEntries(body: JsonRecord | null): VesselFact[] {
  const conflicts = conflictsOf(body);
  return FACT_KEYS.map((key) => ({
    key,
    value: factValue(body, key),
    origin: originOf(record(body?.sources)[key]),
    conflicts: conflicts.filter(({ field }) => field === key),
  }));
}

/**
 * Put together afresh on each call from what is stored; the track part only reads its saved state
 * and starts no fetch. The two rights at the end are asked separately: a person may be able to add
 * documents and yet not type facts, or the reverse.
 */
export function vesselProfile(mcId: number): VesselProfile {
  const body = particulars(mcId);
  return {
    mcId,
    entity: vesselEntity(mcId),
    particulars: editableParticulars(mcId),
    facts: factEntries(body),
    photos: listPhotos(mcId),
    papers: seesBankAndPapers(mcId) ? listPapers(mcId) : [],
    marineTrafficUrl: marineTrafficUrl(body),
    licensedPhotoUrl: licensedPhotoUrl(body),
    track: trackHead(mcId),
    readOnly: !canAct(mcId, 'docs.add'),
    mayTypeFacts: mayWriteParticulars(mcId),
  };
}
