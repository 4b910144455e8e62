/**
 * Requests that a stranger's link asks for. It may name this computer or the private network around it, as may the address
 * to which its host resolves, so the connection is made only to an address that was checked.
 */
import { lookup } from 'node:dns';
import http from 'node:http';
import https from 'node:https';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import { readAtMost } from '#core/base/guarded-fetch';

export const NOT_OUTSIDE = 'the link does not lead to the web';

/** As `fetch` sends them. Some servers refuse a request without. */
const HEADERS = { accept: '*/*', 'accept-encoding': 'identity', 'user-agent': 'node' };

interface Bounds {
  largest: number;
  signal: AbortSignal;
}

const INSIDE = new BlockList();
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['224.0.0.0', 3],
] as const)
  INSIDE.addSubnet(network, prefix);
for (const [network, prefix] of [
  ['::', 127],
  ['fc00::', 7],
  ['fe80::', 10],
  ['ff00::', 8],
] as const)
  INSIDE.addSubnet(network, prefix, 'ipv6');

function isInside(address: string): boolean {
  return INSIDE.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4');
}

/** Whether the address is one of the web, as far as its text tells. */
export function leadsOutside(address: string): boolean {
  const url = URL.parse(address);
  if (url?.protocol !== 'https:' && url?.protocol !== 'http:') return false;
  const name = url.hostname.replace(/^\[|\]$|\.$/g, '');
  return isIP(name) ? !isInside(name) : name !== 'localhost' && !name.endsWith('.localhost');
}

/** Answers like the system's own look-up, but for a name with an address inside. */
export const lookupOutside: LookupFunction = (name, options, callback) => {
  lookup(name, options, (error, found, family) => {
    const addresses = Array.isArray(found) ? found.map(({ address }) => address) : [found];
    const refusal = !error && addresses.some(isInside) ? new Error(NOT_OUTSIDE) : null;
    callback(error ?? refusal, found, family);
  });
};

async function responseOf(answer: http.IncomingMessage, largest: number): Promise<Response> {
  const headers = Object.entries(answer.headersDistinct).flatMap(([name, values = []]) =>
    values.map((value): [string, string] => [name, value]),
  );
  const isRedirect = answer.headers.location !== undefined;
  if (isRedirect) answer.destroy();
  const body = isRedirect ? null : new Uint8Array(await readAtMost(largest, answer));
  return new Response(body?.length ? body : null, { status: answer.statusCode, headers });
}

/** One request without redirects. Behind a proxy, the proxy looks the name up. */
export function getFromOutside(url: string, { largest, signal }: Bounds): Promise<Response> {
  const { get } = url.startsWith('https:') ? https : http;
  return new Promise((resolve, reject) => {
    get(url, { headers: HEADERS, lookup: lookupOutside, signal }, (answer) => {
      responseOf(answer, largest).then(resolve, reject);
    }).on('error', reject);
  });
}
