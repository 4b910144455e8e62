import type { BitMatrix } from 'qrcode';
import { range } from '#shared/collections';

const DARK = '#1c1c1e';
const LIGHT = '#ffffff';

/** The largest code at level M. A certificate of many accounts has a longer link, which level L still holds. */
const MOST_BYTES_AT_M = 2331;

/**
 * One filled rectangle for each run of dark modules in a row. The library's own drawing strokes them instead, and
 * Chromium prints a stroke thinner than a point as a hairline, which leaves a dense or small code unreadable.
 */
function darkRuns({ size, data }: BitMatrix): string {
  const rectangles = range(size).flatMap((row) => {
    const modules = data.subarray(row * size, (row + 1) * size).join('');
    return [...modules.matchAll(/1+/g)].map(({ index, 0: run }) => `M${index} ${row}h${run.length}v1H${index}z`);
  });
  return rectangles.join('');
}

function levelFor(text: string, asked: string | undefined): 'L' | 'M' | 'H' {
  if (asked === 'H') return 'H';
  return Buffer.byteLength(text) > MOST_BYTES_AT_M ? 'L' : 'M';
}

/** The text as an SVG QR code with no quiet margin. Level "H" survives a logo laid over the code. */
export async function renderQrSvg(text?: string | null, opts?: { level?: string } | null): Promise<string> {
  const { default: qrcode } = await import('qrcode');
  // The library refuses an empty text, but takes one that is given as an empty segment.
  const content = text || [{ mode: 'byte' as const, data: new Uint8Array() }];
  const { modules } = qrcode.create(content, { errorCorrectionLevel: levelFor(text ?? '', opts?.level) });
  const { size } = modules;
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${size} ${size}" shape-rendering="crispEdges">`,
    `<path fill="${LIGHT}" d="M0 0h${size}v${size}H0z"/>`,
    `<path fill="${DARK}" d="${darkRuns(modules)}"/>`,
    '</svg>',
  ].join('');
}
