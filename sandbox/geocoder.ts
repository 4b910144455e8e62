/** OpenStreetMap, as far as it knows the harbour towns of the demo: by name, by postcode, or nearest to a point. */
import { Hono } from 'hono';
import { GEOCODER_URL } from '#shared/addresses';
import { minBy } from '#shared/collections';
import { stripAccents } from '#shared/text';
import { haversineNm } from '#shared/vessel/track';

/**
 * The farthest that a point may lie from a town, in nautical miles, and still be given its
 * address.
 */
const REACH_NM = 12;

/**
 * The postcode is text, since some begin with a zero or contain letters.
 */
type Town = [city: string, postcode: string, countryCode: string, lat: number, lon: number];

const TOWNS: Town[] = [
  ['Antibes', '06600', 'fr', 43.5869, 7.1284],
  ['Cannes', '06400', 'fr', 43.5495, 7.0146],
  ['Agay', '83530', 'fr', 43.4318, 6.8635],
  ['Saint-Tropez', '83990', 'fr', 43.2727, 6.6394],
  ['Bonifacio', '20169', 'fr', 41.3889, 9.1631],
  ['Monaco', '98000', 'mc', 43.7347, 7.4246],
  ['Sanremo', '18038', 'it', 43.8145, 7.7839],
  ['Genoa', '16128', 'it', 44.4085, 8.9261],
  ['Portofino', '16034', 'it', 44.3032, 9.2098],
  ['Olbia', '07026', 'it', 40.9233, 9.5027],
  ['Valletta', 'VLT 1212', 'mt', 35.8989, 14.5146],
  ['Kalkara', 'KKR 1522', 'mt', 35.8891, 14.5294],
  ['Palma', '07012', 'es', 39.5669, 2.6421],
  ['Barcelona', '08039', 'es', 41.3771, 2.1853],
  ['Split', '21000', 'hr', 43.5061, 16.4392],
  ['Hvar', '21450', 'hr', 43.1725, 16.4414],
  ['Dubrovnik', '20000', 'hr', 42.6587, 18.0858],
  ['Tivat', '85320', 'me', 42.4337, 18.6928],
  ['Piraeus', '18536', 'gr', 37.9364, 23.6489],
  ['Hamburg', '20457', 'de', 53.5428, 9.9917],
];

/**
 * Puts one space around and between the words, so that `includes` compares whole words only:
 * "Saint-Tropez" becomes " saint tropez ", and "Splitska" does not contain " split ".
 */
function wordsOf(written: string): string {
  return ` ${stripAccents(written).toLowerCase().replace(/\W+/g, ' ').trim()} `;
}

function placeOf([city, postcode, countryCode, lat, lon]: Town, withAddress: boolean) {
  return {
    lat: String(lat),
    lon: String(lon),
    display_name: `${city}, ${postcode}, ${countryCode.toUpperCase()}`,
    address: withAddress ? { city, postcode, country_code: countryCode } : undefined,
  };
}

export function geocoderStandIn() {
  const towns = [...TOWNS];
  const routes = new Hono();
  // Its terms of use ask every application to name itself.
  routes.use(async (c, next) => (c.req.header('user-agent')?.includes('@') ? next() : c.text('Access denied.', 403)));
  routes.get('/reverse', (c) => {
    const asked = { lat: Number(c.req.query('lat')), lon: Number(c.req.query('lon')) };
    const distance = ([, , , lat, lon]: Town) => haversineNm(asked, { lat, lon });
    const town = minBy(towns, distance);
    // Written as a negated `<=` so that a distance that is not a number, as from a missing
    // coordinate, also counts as out of reach. The error goes out with status 200.
    if (!town || !(distance(town) <= REACH_NM)) return c.json({ error: 'Unable to geocode' });
    return c.json(placeOf(town, c.req.query('addressdetails') === '1'));
  });
  routes.get('/search', (c) => {
    const { q, format, limit = '10', addressdetails } = c.req.query();
    if (!q || !format?.startsWith('json'))
      return c.json({ error: { code: 400, message: 'Nothing to search for.' } }, 400);
    // The question must contain the town, not the reverse: "Port Hercule, Monaco" finds Monaco,
    // but "Saint" alone does not find Saint-Tropez.
    const found = towns.filter(([city, postcode]) =>
      [city, postcode].some((name) => wordsOf(q).includes(wordsOf(name))),
    );
    // Matches keep the order of the table, and the limit cuts from its end.
    return c.json(found.slice(0, Number(limit)).map((town) => placeOf(town, addressdetails === '1')));
  });
  return { hosts: [new URL(GEOCODER_URL).host], routes, handle: { towns } };
}
