/** Where she was when a payment was made. */
import { atOnce } from '#core/base/steps';
import { accountProfile } from '#core/company/account-profile';
import { primaryOf } from '#core/store/companies';
import { minBy } from '#shared/collections';
import { countryName } from '#shared/countries';
import { HOUR_MS, isDay } from '#shared/days';
import { joinPresent } from '#shared/text';
import { haversineNm, type VesselPosition } from '#shared/vessel/track';
import { placesAround } from '../places/cache';
import { indexByName } from '../places/ports';
import { nameFix } from '../places/words';
import { trackHead, zoneOf } from '../track/head';
import { isoOf, positionsBetween } from '../track/positions';
import { clockIn, wallToUtc } from '../zones';
import { bankInstant } from './bank-clock';
import { approximateDay, type Estimate, merchantPlace } from './card-uses';
import { type PlaceSource, recordingDay } from './days';
import { type LedgerRow, ledgerRow, ledgerRows } from './ledger-rows';

/**
 * Wider than either limit below, since the same positions also decide which cached places are at
 * hand for naming.
 */
const READ_AROUND_MS = 36 * HOUR_MS;
const NEAR_MOMENT_MS = 3 * HOUR_MS;
/**
 * With only a date to go by, twelve hours on each side of her noon span that whole day.
 */
const NEAR_NOON_MS = 12 * HOUR_MS;

interface Where {
  source: PlaceSource;
  lat: number | null;
  lon: number | null;
  place: string;
  detail: string;
}

export interface WhereAt extends Where {
  isVessel: boolean;
  /** The payment's day. */
  date: string;
}

function nowhere(place: string, detail: string): Where {
  return { source: 'none', lat: null, lon: null, place, detail };
}

/**
 * One decimal below ten, none from there on: 5.46 gives "5.5 nm" and 12.4 gives "12 nm".
 */
function fmtNm(nm: number): string {
  return `${nm.toFixed(nm < 10 ? 1 : 0)} nm`;
}

/**
 * The positions need not be in order, and one exactly at the limit still counts. The nearest can
 * lie before or after the moment.
 */
function positionAt(positions: readonly VesselPosition[], moment: number, withinMs: number): VesselPosition | null {
  const gap = ({ ts }: VesselPosition) => Math.abs(Date.parse(ts) - moment);
  const nearest = minBy(positions, gap);
  return nearest && gap(nearest) <= withinMs ? nearest : null;
}

function estimated(estimate: Estimate | null): Where {
  if (!estimate) return nowhere('Not recorded', 'No AIS position that day, and no card payment to place her');
  const { lat, lon, town, country } = estimate;
  const place = `${joinPresent([town, country && countryName(country)], ', ')} (approx.)`;
  const detail = `approximately in ${town} — from where the cards were used, not AIS`;
  return { source: 'approx', lat, lon, place, detail };
}

/**
 * The order of the answers matters. A position near the moment wins; failing that, a day within
 * the recorded period is reported as silent; only a day before recording began is estimated from
 * card payments.
 */
function whereAtPayment(mcId: number, row: LedgerRow): Where {
  const head = trackHead(mcId);
  const zone = zoneOf(head);
  const at = bankInstant(row);
  // Without a bank time, noon in her zone stands in. In Paris in June that is 10:00 UTC, and
  // twelve hours each way run from local midnight to local midnight.
  const moment = at ?? wallToUtc(row.date, '12:00', zone);
  const positions = positionsBetween(mcId, isoOf(moment - READ_AROUND_MS), isoOf(moment + READ_AROUND_MS));
  const places = placesAround(positions);
  const fix = positionAt(positions, moment, at === null ? NEAR_NOON_MS : NEAR_MOMENT_MS);
  if (fix) {
    const { place, state } = nameFix(fix, places);
    const merchant = merchantPlace(row, indexByName(places));
    const detail = joinPresent([
      `AIS ${clockIn(fix.ts, zone)}${zone ? ' her time' : ''}`,
      merchant && `${fmtNm(haversineNm(fix, merchant))} from the merchant`,
    ]);
    return { source: 'ais', lat: fix.lat, lon: fix.lon, place: `${place} — ${state}`, detail };
  }
  const recordedFrom = recordingDay(head, zone);
  // ISO days compare correctly as text. The day on which recording began counts as recorded.
  if (recordedFrom && row.date >= recordedFrom) {
    return nowhere('No AIS position near that moment', 'She was out of AIS coverage — never a guess');
  }
  return estimated(approximateDay(atOnce(ledgerRows(mcId, row.date, row.date)), indexByName(places)));
}

function isVessel(mcId: number): boolean {
  return accountProfile(mcId).entityType === 'vessel';
}

/** `bankMc` is the bank of the payment, which need not be the company's primary. */
export function whereAt(bankMc: number, transferId: string): WhereAt | null {
  // Her profile and track are read under the primary company, but the payment under its own bank,
  // so the two ids must not be swapped.
  const mcId = primaryOf(bankMc);
  if (!isVessel(mcId)) return { ...nowhere('', ''), isVessel: false, date: '' };
  const row = ledgerRow(bankMc, transferId);
  // Null means that the payment was not found or has no valid day. An account that is no vessel
  // gets an answer with isVessel false instead.
  return row && isDay(row.date) ? { ...whereAtPayment(mcId, row), isVessel: true, date: row.date } : null;
}
