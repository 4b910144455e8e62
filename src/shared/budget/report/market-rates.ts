/** The market's unit rates that bear on a line, which a yacht's report shows beside it. */
import { isKeyOf, isOneOf, record } from '#shared/values';

/** Straight from a source, derived from one, or an estimate. */
export type MarketTag = 'S' | 'D' | 'E';

export interface UnitRate {
  /** Its last part names a variant: a food tier, an engine size, a base. */
  key: string;
  unit: string;
  /** Null, like `max`, where the source gives a single figure. */
  min: number | null;
  typ: number | null;
  max: number | null;
  tag: MarketTag;
  /** The tag of the range, where it is not that of `typ`. */
  range_tag?: MarketTag;
  src: readonly string[];
  note: string;
}

export interface MarketRate extends UnitRate {
  label: string;
}

/** What stands in braces is filled from the yacht's profile. */
export const RATE_KEYS = {
  O01: [
    { key: 'fuel.mgo_med_duty_paid', label: 'Marine gasoil, Med, duty-paid' },
    { key: 'main_engines_lph.{engine}', label: 'Main engines at cruise' },
    { key: 'generator_lph', label: 'A generator running' },
  ],
  O02: [{ key: 'transient_berth.metre_night', label: 'Transient berths' }],
  O03: [
    { key: 'guest_food.{tier}', label: 'Guest food' },
    { key: 'guest_bar.{tier}', label: 'Bar and wine' },
  ],
  O06: [
    { key: 'interior_stores.base', label: 'Interior base' },
    { key: 'interior_stores.per_guest_day', label: 'Amenities and flowers' },
  ],
  O08: [{ key: 'unplanned_repairs', label: 'Unplanned repairs' }],
  P12: [{ key: 'crew_mess.{mess}', label: 'Crew mess' }],
  P01: [{ key: 'crew_on_costs', label: 'On-costs on crew salaries' }],
};

/** The row of main-engine consumption that suits each size band. */
export const ENGINE_LPH: Readonly<Partial<Record<string, string>>> = {
  '30-40': '40m',
  '40-50': '45m',
  '50-60': '50m',
  '60-80': '60m',
  '80+': '60m',
};

export function foodTier(band: unknown): 'standard' | 'premium' | 'uhnw' {
  if (isOneOf(band, ['20-24', '24-30'])) return 'standard';
  return isOneOf(band, ['60-80', '80+']) ? 'uhnw' : 'premium';
}

export function marketRatesOf<Rate extends Pick<UnitRate, 'key'>>(
  head: string | null | undefined,
  plan: object | null,
  rates: readonly Rate[],
): (Rate & { label: string })[] {
  if (!isKeyOf(head, RATE_KEYS)) return [];
  const { band, programme, area } = record(record(plan).profile);
  const engine = (isKeyOf(band, ENGINE_LPH) && ENGINE_LPH[band]) || '40m';
  const mess = programme === 'caribbean' || area === 'remote' ? 'remote' : 'med';
  return RATE_KEYS[head].flatMap(({ key: template, label }) => {
    const key = template.replace('{engine}', engine).replace('{tier}', foodTier(band)).replace('{mess}', mess);
    const found = rates.find((rate) => rate.key === key);
    return found ? { ...found, label } : [];
  });
}
