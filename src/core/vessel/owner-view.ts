/** The vessel as the view-only edition gets her. */
import { log } from '#core/base/log';
import { inTurns } from '#core/base/steps';
import { fromSnapshot } from '#core/store/db';
import { now, nowIso } from '#shared/clock';
import { DAY_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { PHOTO_DOC_TYPE } from '#shared/vessel/papers';
import { listPapers } from './paper-list';
import { marineTrafficUrl, particulars } from './particulars';
import { listPhotos } from './photos';
import { placesAround } from './places/cache';
import { vesselEntity } from './profile';
import { isoOf, positionsInSteps, trackState } from './track/positions';
import { downsample } from './track/thinning';

const SCHEMA = 'tolvik-vessel-view/v1';
const VIEW_DAYS = 120;
const PLACE_SAMPLES = 40;

/**
 * The yield* passes the pauses of the long steps up to inTurns in vesselField, so a long track is
 * read and thinned in pieces. Places are looked up for the thinned positions, not for all that
 * were recorded.
 */
function* trackView(mcId: number) {
  const { mmsi, recordingSince, latest } = trackState(mcId);
  const positions = yield* downsample(yield* positionsInSteps(mcId, isoOf(now() - VIEW_DAYS * DAY_MS), nowIso()));
  const places = placesAround(positions, { samples: PLACE_SAMPLES });
  // Sorting by name, then from south to north for equal names, keeps the list from depending on
  // the order in which the places were found.
  places.sort((a, b) => a.name.localeCompare(b.name) || a.lat - b.lat);
  return { mmsi, recordingSince, latest, positions, places };
}

/** Null for a company that is no vessel and has no particulars. */
function* vesselView(mcId: number) {
  // Particulars alone are enough: a company of another type is still shown once it has them.
  const body = particulars(mcId);
  const entity = vesselEntity(mcId);
  if (entity.type !== 'vessel' && !body) return null;
  return {
    schema: SCHEMA,
    entity,
    particulars: body,
    photos: listPhotos(mcId).map(({ onThisMac: _onThisMac, ...photo }) => ({ ...photo, kind: PHOTO_DOC_TYPE })),
    papers: listPapers(mcId),
    marineTrafficUrl: marineTrafficUrl(body),
    track: yield* trackView(mcId),
  };
}

/** To be spread into the owner's view, which a broken vessel must not break. */
export async function vesselField(mcId: number) {
  try {
    // The await has to stay inside the try, or a failure in a later step would escape the catch
    // and take the owner's view down with it.
    const vessel = await inTurns(fromSnapshot(vesselView(mcId)));
    // An empty object adds no vessel key at all when it is spread.
    return vessel ? { vessel } : {};
  } catch (error) {
    log.warn(`[vessel] mc=${mcId}: left out of the owner's view — ${errorText(error, 160)}`);
    return {};
  }
}
