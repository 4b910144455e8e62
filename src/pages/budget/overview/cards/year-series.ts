import type { SeriesQuery } from '../../frame/context';

/** The one read that the donut, the curve and the months share. */
export const YEAR_BY_MONTH: SeriesQuery = { by: 'group', unit: 'month', days: true };
