import { readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import type { Protocol } from 'puppeteer-core';
import { MAP_URL, SEAMARKS_URL } from '#shared/addresses';

/** Fixed, so that page storage survives a restart. Nothing listens there: the host answers inside the browser. */
export const PAGE_ORIGIN = 'https://thistlecomb.localhost';

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.map': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};

/** Only the build's scripts run, frames hold previews of local files, and no host is reached but those of the map. */
const CONTENT_SECURITY_POLICY = [
  "default-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  `img-src 'self' data: blob: ${MAP_URL} ${SEAMARKS_URL}`,
  "font-src 'self' data:",
  `connect-src 'self' data: blob: ${MAP_URL} ${SEAMARKS_URL}`,
  "worker-src 'self' blob:",
  'frame-src blob: data:',
  'object-src blob:',
  "base-uri 'none'",
  "form-action 'none'",
].join('; ');

/** The build names these files after their content, so a page that is loaded again need not fetch and compile them again. */
const NAMED_BY_CONTENT = /^\/(assets|chunks)\//;

export function pagePath(page: string): string {
  return `/${page}/index.html`;
}

/** A parsed address holds no dot segments and its path is not decoded, so it cannot lead out of the folder. */
export async function pageFile(
  folder: string,
  url: URL,
): Promise<Omit<Protocol.Fetch.FulfillRequestRequest, 'requestId'>> {
  const body = await readFile(join(folder, url.pathname), 'base64').catch(() => null);
  if (body === null) return { responseCode: 404, body: '' };
  const caching = NAMED_BY_CONTENT.test(url.pathname) ? 'max-age=31536000, immutable' : 'no-store';
  return {
    responseCode: 200,
    responseHeaders: [
      { name: 'Content-Type', value: CONTENT_TYPES[extname(url.pathname)] ?? 'application/octet-stream' },
      { name: 'Content-Security-Policy', value: CONTENT_SECURITY_POLICY },
      { name: 'X-Frame-Options', value: 'DENY' },
      { name: 'Cache-Control', value: caching },
    ],
    body,
  };
}
