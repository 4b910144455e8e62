/** Look-ups in two public services, VIES and OpenStreetMap. Neither throws, and only definite answers are remembered. */
import { perRun } from '#core/base/lifecycle';
import { GEOCODER_URL, LOOKUP_USER_AGENT, VIES_URL } from '#shared/addresses';
import { SerialQueues, withAbortAfter } from '#shared/async';
import { nowIso, sleep } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { collapseSpaces, joinPresent } from '#shared/text';
import { isOneOf, isRecord, type JsonRecord, numberOrNull, record, text, trimmedOrNull } from '#shared/values';

export interface ViesResult {
  /** As VIES writes it: a Greek number begins with EL. */
  vatId: string;
  valid: boolean;
  name: string | null;
  address: string | null;
  checkedAt: string;
}

export interface GeoHit {
  lat: number;
  lon: number;
  label: string;
}

/** XI is Northern Ireland. */
const EU_VIES = 'AT BE BG CY CZ DE DK EE EL GR ES FI FR HR HU IE IT LT LU LV MT NL PL PT RO SE SI SK XI'.split(' ');

const TIMEOUT_MS = 12 * SECOND_MS;
const REVERSE_TIMEOUT_MS = 15 * SECOND_MS;
/** The geocoder's terms allow one request a second. */
const GEOCODE_PAUSE_MS = 1100;
const LABEL_PIECES = 3;

const state = perRun(() => ({
  viesCache: new Map<string, ViesResult | null>(),
  geoCache: new Map<string, GeoHit | null>(),
  geoChain: new SerialQueues<null>(),
}));

/** Null when no readable answer came. */
async function getJson(
  url: string,
  timeoutMs = TIMEOUT_MS,
): Promise<{ ok: boolean; status: number; body: unknown } | null> {
  const headers = { Accept: 'application/json', 'User-Agent': LOOKUP_USER_AGENT };
  try {
    return await withAbortAfter(timeoutMs, async (signal) => {
      const response = await fetch(url, { headers, signal });
      const body = await response.text();
      return { ok: response.ok, status: response.status, body: response.ok ? JSON.parse(body) : null };
    });
  } catch {
    return null;
  }
}

/** A registered name or address on one line. VIES writes "---" where a member state tells none. */
export function cleanViesText(value: unknown): string | null {
  const line = collapseSpaces(
    text(value)
      .trim()
      .replace(/\s*[\r\n]\s*/g, ', '),
  ).replace(/\s*,$/, '');
  return line && line !== '---' ? line : null;
}

/** The country code that VIES uses and the national number. Null for an id that VIES cannot know. */
export function splitVatId(
  written: string,
  fallbackCountry?: string | null,
): { country: string; number: string } | null {
  const compact = written.replace(/[\s.-]/g, '').toUpperCase();
  const hasPrefix = /^[A-Z]{2}/.test(compact);
  const code = hasPrefix ? compact.slice(0, 2) : text(fallbackCountry).toUpperCase();
  const number = hasPrefix ? compact.slice(2) : compact;
  return number && EU_VIES.includes(code) ? { country: code === 'GR' ? 'EL' : code, number } : null;
}

export async function viesLookup(vatIdRaw: string, fallbackCountry?: string | null): Promise<ViesResult | null> {
  const id = splitVatId(vatIdRaw, fallbackCountry);
  if (!id) return null;
  const vatId = id.country + id.number;
  const { viesCache } = state();
  const known = viesCache.get(vatId);
  if (known !== undefined) return known;

  const path = `/taxation_customs/vies/rest-api/ms/${id.country}/vat/${encodeURIComponent(id.number)}`;
  const answer = await getJson(VIES_URL + path);
  if (!answer) return null;
  const { isValid, name, address, userError } = record(answer.body);
  // A member state's service that is down or busy says nothing about the number.
  if (userError && !isOneOf(userError, ['VALID', 'INVALID'])) return null;
  if (answer.ok && typeof isValid !== 'boolean') return null;
  const found = { name: cleanViesText(name), address: cleanViesText(address), checkedAt: nowIso() };
  const result = answer.ok ? { vatId, valid: isValid === true, ...found } : null;
  viesCache.set(vatId, result);
  return result;
}

function labelOf(place: JsonRecord): string {
  const address = record(place.address);
  const first = (...parts: string[]) => parts.map((part) => trimmedOrNull(address[part])).find(Boolean);
  const lines = [
    joinPresent([first('road', 'pedestrian', 'square'), first('house_number')], ' '),
    joinPresent([first('postcode'), first('city', 'town', 'village', 'municipality', 'county')], ' '),
    first('country_code')?.toUpperCase() ?? first('country'),
  ];
  const pieces = text(place.display_name).split(',', LABEL_PIECES);
  return joinPresent(lines, ', ') || pieces.map((piece) => piece.trim()).join(', ');
}

function hitOf(place: unknown): GeoHit | null {
  if (!isRecord(place)) return null;
  const lat = numberOrNull(place.lat);
  const lon = numberOrNull(place.lon);
  return lat === null || lon === null ? null : { lat, lon, label: labelOf(place) };
}

export async function geocode(query: string): Promise<GeoHit | null> {
  const { geoCache, geoChain } = state();
  const key = query.toLowerCase();
  async function ask(): Promise<GeoHit | null> {
    // The same place may have been asked for just ahead in the queue.
    if (!geoCache.has(key)) {
      const search = `q=${encodeURIComponent(query)}&format=jsonv2&limit=1&addressdetails=1`;
      const answer = await getJson(`${GEOCODER_URL}/search?${search}`);
      if (Array.isArray(answer?.body)) geoCache.set(key, hitOf(answer.body[0]));
      await sleep(GEOCODE_PAUSE_MS);
    }
    return geoCache.get(key) ?? null;
  }
  return geoCache.has(key) ? ask() : geoChain.run(null, ask);
}

/** What lies at a point, as the geocoder answers it. It takes its turn with the searches, at their pace. */
export function reverseGeocode({ lat, lon }: { lat: number; lon: number }) {
  const search = `format=jsonv2&lat=${lat.toFixed(5)}&lon=${lon.toFixed(5)}&zoom=12&addressdetails=1&accept-language=en`;
  return state().geoChain.run(null, async () => {
    const answer = await getJson(`${GEOCODER_URL}/reverse?${search}`, REVERSE_TIMEOUT_MS);
    await sleep(GEOCODE_PAUSE_MS);
    return answer;
  });
}
