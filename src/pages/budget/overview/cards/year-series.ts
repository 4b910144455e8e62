import type { SeriesQuery } from '../../frame/context';

/** The one read that the donut, the curve and the months share. A year's day rows can be thousands, so it asks for none. */
export const YEAR_BY_MONTH: SeriesQuery = { by: 'group', unit: 'month' };
