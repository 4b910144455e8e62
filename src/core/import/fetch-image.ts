/** Fetches the file of a document that came as a link. */
import { REDIRECT_STATUSES } from '#core/base/guarded-fetch';
import { sniffDocMime } from '#core/base/media-types';
import { readWatched } from '#core/network/slow-lines';
import { withAbortAfter } from '#shared/async';
import { SECOND_MS } from '#shared/days';
import { getFromOutside, leadsOutside, NOT_OUTSIDE } from './outside';

const DOWNLOAD_TIMEOUT_MS = 30 * SECOND_MS;
const LARGEST_FILE = 60 * 1024 * 1024;
const MAX_REDIRECTS = 20;
const LONGEST_STEM = 40;

const EXTENSIONS = new Map([
  ['image/jpeg', '.jpg'],
  ['image/jpg', '.jpg'],
  ['image/png', '.png'],
  ['image/heic', '.heic'],
  ['image/webp', '.webp'],
  ['application/pdf', '.pdf'],
]);

export interface FetchedFile {
  buf: Buffer;
  /** With its point. */
  ext: string;
  mime: string;
}

interface FetchOptions {
  /** Accepted from the bytes themselves when the server names no type that we know. */
  expectMime?: string | null;
  /** Asked before each redirect is followed. The first address is the caller's to test. */
  allowRedirect?(url: string): boolean;
  /** What moves is not cut off. Not for strangers' servers, which could hold us up for good. */
  isPatient?: boolean;
  /** Sends one request, and follows no redirect. */
  send?(url: string, signal: AbortSignal): Promise<Response>;
}

export function extFromMime(mime: string): string | null {
  return EXTENSIONS.get(mime) ?? (mime.startsWith('image/') ? '.img' : null);
}

/** An outside id made fit to be part of a file's name. */
export function safeStem(id: string): string {
  return id.replace(/[^\w.-]+/g, '_').slice(0, LONGEST_STEM);
}

const sendByFetch = (url: string, signal: AbortSignal) => fetch(url, { signal, redirect: 'manual' });

async function follow(
  link: string,
  signal: AbortSignal,
  { allowRedirect, send = sendByFetch }: FetchOptions,
): Promise<Response> {
  if (!allowRedirect) return fetch(link, { signal });
  let url = link;
  for (let hops = 0; hops <= MAX_REDIRECTS; hops++) {
    const response = await send(url, signal);
    const location = response.headers.get('location');
    if (!location || !REDIRECT_STATUSES.includes(response.status)) return response;
    await response.body?.cancel();
    url = new URL(location, url).href;
    if (!allowRedirect(url)) throw new Error(`redirected to ${new URL(url).host}, which is not allowed`);
  }
  throw new Error('too many redirects');
}

function typeOf(response: Response, bytes: Buffer, expectMime: string | null | undefined): string {
  const declared = (response.headers.get('content-type') ?? '').replace(/;.*/s, '').trim().toLowerCase();
  if (extFromMime(declared) || !expectMime) return declared;
  const expected = expectMime.trim().toLowerCase().replace('image/jpg', 'image/jpeg');
  return sniffDocMime(bytes) === expected ? expected : declared;
}

export function fetchImage(link: string, options: FetchOptions = {}): Promise<FetchedFile> {
  return withAbortAfter(DOWNLOAD_TIMEOUT_MS, async (signal, moved) => {
    const response = await follow(link, signal, options);
    if (!response.ok) {
      await response.body?.cancel();
      throw new Error(`HTTP ${response.status}`);
    }
    const buf = await readWatched(response, () => options.isPatient && moved(), LARGEST_FILE);
    if (buf.length === 0) throw new Error('Empty document body');
    const mime = typeOf(response, buf, options.expectMime);
    const ext = extFromMime(mime);
    if (!ext) throw new Error(`Unsupported document type: ${mime || 'unknown'}`);
    return { buf, ext, mime };
  });
}

/** Fetches what an export links to. Anyone may have written the export, so its links reach no computer but the web's. */
export async function fetchExported(link: string): Promise<FetchedFile> {
  if (!leadsOutside(link)) throw new Error(NOT_OUTSIDE);
  const send = (url: string, signal: AbortSignal) => getFromOutside(url, { largest: LARGEST_FILE, signal });
  return fetchImage(link, { allowRedirect: leadsOutside, send });
}
