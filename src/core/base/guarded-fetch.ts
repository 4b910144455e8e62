/**
 * What holds for every `fetch` of the core, whoever builds the request: a secret stays with the origin that it was
 * meant for, and no answer fills the memory. Who streams `response.body` sets a bound of their own.
 */
import { onStop } from './lifecycle';

const MEGABYTE = 1024 * 1024;

/** Both count what is left after decompression. */
export const LARGEST_TEXT_ANSWER = 64 * MEGABYTE;
export const LARGEST_FILE_ANSWER = 256 * MEGABYTE;

const MAX_REDIRECTS = 20;
export const REDIRECT_STATUSES: readonly number[] = [301, 302, 303, 307, 308];
const METHOD_KEEPING_STATUSES = [307, 308];

/** Any other header, like any body, counts as a secret. */
const PUBLIC_HEADERS = ['accept', 'accept-language', 'range', 'user-agent'];

/** Stops reading, and throws, as soon as more than `limit` bytes have come. */
export async function readAtMost(limit: number, pieces: AsyncIterable<Uint8Array> | null): Promise<Buffer> {
  const read: Uint8Array[] = [];
  let size = 0;
  for await (const piece of pieces ?? []) {
    size += piece.length;
    if (size > limit) throw new Error(`the answer is too large (over ${limit / MEGABYTE} MB)`);
    read.push(piece);
  }
  return Buffer.concat(read, size);
}

function bounded(response: Response): Response {
  const bytes = async () => new Uint8Array(await readAtMost(LARGEST_FILE_ANSWER, response.body));
  const text = async () => new TextDecoder().decode(await readAtMost(LARGEST_TEXT_ANSWER, response.body));
  return Object.assign(response, {
    bytes,
    text,
    arrayBuffer: async () => (await bytes()).buffer,
    json: async () => JSON.parse(await text()),
  });
}

function carriesSecret({ body, headers }: RequestInit): boolean {
  return Boolean(body) || [...new Headers(headers).keys()].some((name) => !PUBLIC_HEADERS.includes(name));
}

async function withinOrigin(send: typeof fetch, first: URL, init: RequestInit): Promise<Response> {
  let url = first;
  let request: RequestInit = { ...init, redirect: 'manual' };
  for (let hop = 0; hop <= MAX_REDIRECTS; hop++) {
    const response = await send(url.href, request);
    const location = response.headers.get('location');
    if (!location || !REDIRECT_STATUSES.includes(response.status)) return response;
    await response.body?.cancel();
    url = new URL(location, url);
    if (url.origin !== first.origin) throw new Error(`redirected to ${url.host}, which may not see this request`);
    const keepsMethod = METHOD_KEEPING_STATUSES.includes(response.status) || request.method === 'HEAD';
    if (!keepsMethod) request = { ...request, method: 'GET', body: null };
  }
  throw new Error('redirected too many times');
}

export function installFetchGuard(): void {
  const send = globalThis.fetch;
  globalThis.fetch = async (input, init = {}) => {
    if (input instanceof Request) return bounded(await send(input, { ...init, redirect: 'error' }));
    const isGuarded = (init.redirect ?? 'follow') === 'follow' && carriesSecret(init);
    return bounded(await (isGuarded ? withinOrigin(send, new URL(input), init) : send(input, init)));
  };
  onStop(() => {
    globalThis.fetch = send;
  });
}
