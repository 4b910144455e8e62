/** A thistle on a 24-unit grid: the comb of its flower over its cup and two leaves. */
export const COMB = 'M12 7.4V1.6M10.3 7.6 8.8 2.1M13.7 7.6l1.5-5.5M8.7 8.1 5.8 3.4M15.3 8.1l2.9-4.7';
export const CUP =
  'M9.4 9.7h5.2c1.3 1.2 2 2.6 2 4.2a4.6 4.6 0 0 1-9.2 0c0-1.6.7-3 2-4.2ZM11.5 23C5.8 23 2.6 20 2.2 14.4 4.6 18.6 7.5 19.6 11.5 20.2ZM12.5 23c5.7 0 8.9-3 9.3-8.6-2.4 4.2-5.3 5.2-9.3 5.8Z';
