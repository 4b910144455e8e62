/*
 * Reads the width of a drawn code from the SVG's view box, where one unit is one module.
 */
import { expect, test } from 'vitest';
import { renderQrSvg } from './qr';

const modules = (svg: string) => Number(/viewBox="0 0 (\d+)/.exec(svg)?.[1]);

test('draws the empty text, with no margin', async () => {
  expect(modules(await renderQrSvg())).toBe(21);
});

test('uses level H only when asked, and M otherwise', async () => {
  const link = 'https://example.org/p/a-long-enough-link';
  const plain = await renderQrSvg(link);
  expect(await renderQrSvg(link, { level: 'L' })).toBe(plain);
  expect(modules(await renderQrSvg(link, { level: 'H' }))).toBeGreaterThan(modules(plain));
});

test('a link too long for level M is still drawn', async () => {
  // Version v is 17 + 4v modules wide. At level M 2331 bytes fill version 40, 177 wide; one more
  // falls to level L, where version 36, 161 wide, suffices.
  expect(modules(await renderQrSvg('a'.repeat(2331)))).toBe(177);
  expect(modules(await renderQrSvg('a'.repeat(2332)))).toBe(161);
  await expect(renderQrSvg('a'.repeat(2954))).rejects.toThrow('too big');
});
