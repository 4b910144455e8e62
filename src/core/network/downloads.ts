/** Where a restore may fetch documents from, and where it puts them. */

import { ensureDir } from '#core/base/files';
import { refuseWebPage } from '#core/base/stray-page';
import { clientFolder } from '#core/store/managed-clients';
import { SERVICE_NAME } from '#shared/addresses';
import { withAbortAfter } from '#shared/async';
import { SECOND_MS } from '#shared/days';
import { isNetworkUrl } from './installation';

export const DOWNLOAD_TIMEOUT_MS = 60 * SECOND_MS;

/** Downloads at a time. */
export const CONCURRENCY = 4;

/** The folder of a managed client's documents, made when missing. */
export function invoicesDir(mcId: number): string {
  const folder = clientFolder(mcId, 'invoices');
  ensureDir(folder);
  return folder;
}

/** The id in the address of a hosted document. */
export function capabilityIdOf(url: string): string | null {
  return /[?&]id=([\w-]{8,64})(?:[&#]|$)/.exec(url)?.[1] ?? null;
}

/** An address from another device is fetched only when it is the service's own, and then without redirects. */
export function isNetworkHost(url: string): boolean {
  return URL.parse(url)?.protocol === 'https:' && isNetworkUrl(url);
}

export async function download(url: string): Promise<{ bytes: Buffer; mime: string | null }> {
  if (!isNetworkHost(url)) throw new Error(`not a ${SERVICE_NAME} address`);
  return withAbortAfter(DOWNLOAD_TIMEOUT_MS, async (signal) => {
    const response = await fetch(url, { redirect: 'error', signal });
    const bytes = Buffer.from(await response.arrayBuffer());
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    refuseWebPage(response, bytes);
    if (bytes.length === 0) throw new Error('empty file');
    return { bytes, mime: response.headers.get('content-type') };
  });
}

const EXTENSION_BY_TYPE = [
  [/pdf/i, '.pdf'],
  [/png/i, '.png'],
  [/webp/i, '.webp'],
  [/heic/i, '.heic'],
  [/jpe?g/i, '.jpg'],
] as const;

/** With its dot. The name's own extension comes first. */
export function extensionFor(mime: string | null, name: string | null): string {
  const own = /\.[a-z0-9]{1,5}$/i.exec(name ?? '')?.[0];
  return own?.toLowerCase() ?? EXTENSION_BY_TYPE.find(([type]) => type.test(mime ?? ''))?.[1] ?? '.pdf';
}
