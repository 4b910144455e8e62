/** Before her AIS was recorded, the towns where the company's cards were used say roughly where she was. */
import { compareText } from '#shared/text';
import { trimmedOrNull } from '#shared/values';
import { meanPoint, type Point } from '#shared/vessel/track';
import { cachedByName, type PlacesByName, portByName } from '../places/ports';
import { counterpartyGeo, type LedgerRow } from './ledger-rows';

const TOWN_PART = /^(?:\d{3,6}\s+)?([A-Za-z\u00C0-\u017E' .-]{2,40})$/;

export interface Estimate extends Point {
  town: string;
  country: string | null;
}

type CardUse = Estimate & { time: string };

/** "Quai Laubeuf 3, 06400 Cannes, FR" names Cannes. */
function townOfLabel(label: string | null): string | undefined {
  const parts = (label ?? '').split(',').map((part) => part.trim());
  const towns = parts.slice(1).map((part) => TOWN_PART.exec(part)?.[1]?.trim());
  return towns.find((town) => town && !/^[A-Z]{2}$/.test(town));
}

function townOf({ data }: LedgerRow): { city: string | null; country: string | null } {
  const country = trimmedOrNull(data.merchantCountry)?.toUpperCase().slice(0, 2) ?? null;
  return { city: trimmedOrNull(data.merchantCity), country };
}

/** Where the merchant of a payment is: at its own address, or else in its town. */
export function merchantPlace(row: LedgerRow, places: PlacesByName): Estimate | null {
  const { city, country } = townOf(row);
  const merchant = trimmedOrNull(row.data.merchant) ?? trimmedOrNull(row.data.partnerName) ?? 'Card payment';
  const geo = counterpartyGeo(row.counterpartyUid);
  const port = portByName(city, country);
  // Card terminals write a town in capitals, so a port's own spelling is preferred.
  if (geo)
    return { lat: geo.lat, lon: geo.lon, town: port?.name ?? city ?? townOfLabel(geo.label) ?? merchant, country };
  if (port) return { lat: port.lat, lon: port.lon, town: port.name, country: port.country };
  const place = cachedByName(city, country, places);
  return place && { lat: place.lat, lon: place.lon, town: city ?? place.name, country };
}

function cardUses(rows: readonly LedgerRow[], places: PlacesByName): CardUse[] {
  return rows.flatMap((row) => {
    const isCardUse = (row.data.merchant || row.data.cardLast4) && row.direction !== 'in';
    const place = isCardUse ? merchantPlace(row, places) : null;
    return place ? { ...place, time: row.time ?? '' } : [];
  });
}

/** The town with the most card uses among one day's rows; of two, the one with the later use. */
export function approximateDay(rows: readonly LedgerRow[], places: PlacesByName): Estimate | null {
  const lastTime = (uses: CardUse[]) =>
    uses
      .map(({ time }) => time)
      .sort()
      .at(-1) ?? '';
  const towns = [...Map.groupBy(cardUses(rows, places), ({ town }) => town.toLowerCase()).values()];
  const [uses = []] = towns.sort((a, b) => b.length - a.length || compareText(lastTime(b), lastTime(a)));
  const [first] = uses;
  return first ? { ...meanPoint(uses), town: first.town, country: first.country } : null;
}
