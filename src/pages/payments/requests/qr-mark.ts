import { roundTo } from '#shared/money';
import { COMB, CUP } from '#shared/thistle';

const SMALLEST_CODE = 21;
/** The plate hides about 5% of the modules; level H can restore 30%. */
const MARK_SHARE = 0.22;
const MARK_GRID = 24;

const PLATE = '#ffffff';
const TILE = '#7B2342';
const MARK = '#f2f1ed';

function square(start: number, side: number, radius: number, colour: string): string {
  return `<rect x="${start}" y="${start}" width="${side}" height="${side}" rx="${roundTo(radius, 3)}" fill="${colour}"/>`;
}

/** Lays the thistle over the middle of a QR code that is drawn one unit to a module. */
export function qrWithMark(svg: string): string {
  const modules = Number(/viewBox="0 0 (\d+) \1"/.exec(svg)?.[1]);
  const end = svg.lastIndexOf('</svg>');
  if (end < 0 || !(modules >= SMALLEST_CODE)) return svg;

  const share = Math.round(modules * MARK_SHARE);
  const plateSide = share + ((modules - share) % 2);
  const start = (modules - plateSide) / 2;
  const tileSide = plateSide - 2;
  const markSide = 0.64 * tileSide;
  const offset = roundTo((modules - markSide) / 2, 3);
  const drawing = [
    square(start, plateSide, 0, PLATE),
    square(start + 1, tileSide, 0.22 * tileSide, TILE),
    `<g transform="translate(${offset} ${offset}) scale(${roundTo(markSide / MARK_GRID, 6)})" shape-rendering="auto">`,
    `<path d="${COMB}" fill="none" stroke="${MARK}" stroke-width="1.4" stroke-linecap="round"/>`,
    `<path d="${CUP}" fill="${MARK}"/></g>`,
  ];
  return svg.slice(0, end) + drawing.join('') + svg.slice(end);
}
