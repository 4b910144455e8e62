/*
 * Checks the chart geometry by calling its functions with small inputs and comparing the numbers
 * and SVG path strings they return. Axis scales come first, then paths, budget figures and
 * keyboard steps. The gapped paths are built with the identity scale `same`, so the coordinates in
 * the expected strings are the input indexes and values themselves. Those strings also fix the
 * number of decimals, so a change in rounding fails here even if the picture looks alike.
 */
import { describe, expect, test } from 'vitest';
import { stepIndex } from '#pages/charts/keys';
import { dayRange } from '#shared/days';
import { heatLevel, nowFraction, ribbonPlace, stackParts } from './budget';
import { barPath, donutArcs, gappedArea, gappedPath, sparkGeometry } from './paths';
import { dayTicks, flowScale, moneyScale } from './scales';

const same = (value: number) => value;

describe('an axis', () => {
  test('covers its values in round steps', () => {
    // Null and NaN are dropped, and headroom of 4% lifts 123.45 to about 128.39. A quarter of that
    // is 32.1, so the step becomes 50 and the axis ends at 150.
    expect(moneyScale([0, null, 123.45, Number.NaN], 'EUR').labels).toEqual(['0', '€50', '€100', '€150']);
    expect(moneyScale([0], 'EUR').ticks).toEqual([0, 0.5, 1, 1.5]);
    // Equal values have no span, so the top becomes 200, then 208 with headroom. Steps of 50 from
    // 100 therefore end at 250.
    expect(moneyScale([100, 100], 'EUR', 4, { fromZero: false }).ticks).toEqual([100, 150, 200, 250]);
    expect(moneyScale([-30, 90], 'EUR')).toMatchObject({ lo: -50, hi: 100 });
  });

  test('of money in and out has no signs and is never empty', () => {
    expect(flowScale(1500, 900, 'EUR').labels).toEqual(['€1k', '0', '€1k', '€2k']);
    expect(flowScale(0, 0, 'EUR')).toMatchObject({ lo: -1, hi: 1, labels: ['€1', '', '0', '', '€1'] });
  });

  test('of days names days when short, and months that have room when long', () => {
    expect(dayTicks(dayRange('2026-09-01', '2026-09-30'), 280).map(({ i }) => i)).toEqual([0, 6, 12, 18, 24]);
    // August 1 lies about 19 pixels after the first label, short of the 40 required, so Aug is
    // left out.
    expect(dayTicks(dayRange('2026-07-29', '2026-10-26'), 560).map(({ text }) => text)).toEqual(['Jul', 'Sep', 'Oct']);
  });
});

describe('a path', () => {
  test('breaks at what is not known', () => {
    const values = [1, 2, null, 5];
    expect(gappedPath(values, same, same)).toBe('M0.0,1.0L1.0,2.0M3.0,5.0');
    expect(gappedArea(values, same, same, 9)).toBe('M0.0,9.0L0.0,1.0L1.0,2.0L1.0,9.0ZM3.0,9.0L3.0,5.0L3.0,9.0Z');
    expect(sparkGeometry([null, 4], 100, 30)).toBeNull();
    // A flat line sits at mid-height, and the dot marks index 1, the last known value, not the gap
    // after it.
    expect(sparkGeometry([4, 4, null], 100, 30)?.end).toEqual({ x: 50, y: 15 });
  });

  test('rounds a bar at its data end, by no more than its length', () => {
    // The bar is 2 long, so its corner radius drops from 4 to 2.
    expect(barPath(0, 10, 20, 18)).toBe(
      'M0.00,20.00L0.00,20.00Q0.00,18.00 2.00,18.00L8.00,18.00Q10.00,18.00 10.00,20.00L10.00,20.00Z',
    );
    expect(barPath(0, 10, 0, 30)).toContain('L0.00,26.00Q0.00,30.00 4.00,30.00');
  });

  test('makes a whole ring of one value and slices of several', () => {
    const ring = { cx: 50, cy: 50, r: 40, ratio: 0.5, gap: 0 };
    expect(donutArcs([0, -1], ring).map(({ d }) => d)).toEqual(['', '']);
    expect(donutArcs([0, 3], ring)[1]?.d.match(/A/g)).toHaveLength(4);
    expect(donutArcs([3, 1], ring)[0]?.d).toBe(
      'M50.00,10.00A40.00,40.00 0 1 1 10.00,50.00L30.00,50.00A20.00,20.00 0 1 0 50.00,30.00Z',
    );
  });
});

describe('budget geometry', () => {
  test('stacks all that is paid below all that is committed', () => {
    const series = [
      { key: 'a', slot: 2, paid_minor: [5], committed_minor: [2] },
      { key: 'b', paid_minor: [3], committed_minor: [-1], forecast_minor: [null] },
    ];
    // The negative commitment and the null forecast yield no part.
    expect(stackParts(series, 0).map(({ name, kind, y0, y1 }) => `${name} ${kind} ${y0}-${y1}`)).toEqual([
      'a paid 0-5',
      'b paid 5-8',
      'a committed 8-10',
    ]);
  });

  test.each([
    [null, 1000, 'fut'],
    [0, null, 'none'],
    [1, 0, 4],
    [0, 1000, 0],
    [1054, 1000, 1],
    [1055, 1000, 2],
    [3000, 1000, 3],
    [3005, 1000, 4],
  ])('gives %j paid of %j the heat %j', (paid, plan, level) => {
    expect(heatLevel(paid, plan).level).toBe(level);
  });

  test('counts whole days in a bucket and on the ribbon', () => {
    expect(nowFraction({ from: '2026-10-01', to: '2026-10-10', days: 10 }, '2026-10-01')).toBe(0.1);
    const bands = [
      { kind: 'regatta', from: '2026-10-10', to: '2026-10-10' },
      { kind: 'yard', from: '2026-09-20', to: '2026-10-02' },
      { kind: 'charter', from: '2026-09-20', to: '2026-09-30' },
      { kind: 'charter', from: '2026-10-03', to: '2026-10-04', status: 'cancelled' },
    ];
    // The array length must match too, so the finished charter and the cancelled one have to be
    // absent. The yard band keeps October 1 and 2, two days of ten, hence 0.2.
    expect(ribbonPlace(bands, '2026-10-01', '2026-10-10')).toMatchObject([
      { lane: 3, x0: 0, x1: 0.2, clipped: true },
      { lane: 6, x0: 0.9, x1: 1, clipped: false },
    ]);
  });
});

test.each([
  ['ArrowRight', -1, false, 39],
  ['ArrowLeft', -1, false, 38],
  ['ArrowRight', 3, true, 10],
  ['PageUp', 20, false, 0],
  ['End', 0, false, 39],
  ['Tab', 3, false, null],
])('%s from point %d (Alt: %s) of forty moves to %j', (key, current, alt, next) => {
  expect(stepIndex(key, current, 40, alt)).toBe(next);
});
