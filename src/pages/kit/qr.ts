/** QR codes, which the core draws. */
import { bridge } from './bridge';
import { el } from './el';

/** The drawing as a picture, so that it is never read as the page's own markup. */
export function svgPicture(drawing: string, alt: string): HTMLImageElement {
  return el('img', { alt, src: `data:image/svg+xml,${encodeURIComponent(drawing)}` });
}

/** For an element that says itself what the code is of. Null when it cannot be drawn. */
export async function qrPicture(content: string): Promise<HTMLImageElement | null> {
  const drawing = await bridge.qrSvg(content).catch(() => null);
  return drawing ? svgPicture(drawing, '') : null;
}
