/*
 * Checks the geometry and the written amounts of the bars as plain numbers, without drawing any
 * SVG.
 */
import { expect, test } from 'vitest';
import { type BridgeBar, waterfallBars } from './waterfall-bars';

const bar = (kind: BridgeBar['kind'], minor: number): BridgeBar => ({ label: kind, kind, minor });

test('a step hangs between the levels before and after it', () => {
  const [plan, up, down, end] = waterfallBars(
    [bar('total', 100_000), bar('up', 25_000), bar('down', -250), bar('total', 124_750)],
    'GBP',
  );
  expect([plan, up, down, end].map((drawn) => drawn?.amount)).toEqual(['£1,000', '+£250', '−£3', '£1,248']);
  // The levels 100,000 to 125,000 give a scale from 88,000 to 130,000, so the plan's height is
  // 12,000 / 42,000 × 110 = 31.43.
  expect(plan).toMatchObject({ x: 21, width: 63, y: expect.closeTo(96.57), height: expect.closeTo(31.43) });
  expect(up).toMatchObject({ y: expect.closeTo(31.1), height: expect.closeTo(65.48) });
  // A step of 250 would be 0.65 high, so the least height of 2 applies.
  expect(down).toMatchObject({ y: up?.y, height: 2 });
});

test('zero and negative levels stay on the canvas', () => {
  // Equal levels leave no range, so the divisor falls back to 1.
  expect(waterfallBars([bar('total', 0), bar('up', 0)], 'EUR')).toMatchObject([{ height: 2 }, { amount: '+€0' }]);
  for (const { y, height } of waterfallBars([bar('total', -5000), bar('down', -5000), bar('total', -10_000)], 'EUR')) {
    expect(y).toBeGreaterThan(0);
    expect(y + height).toBeLessThanOrEqual(128);
  }
});
