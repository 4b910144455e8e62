/** How this installation names itself to the network service: on every request, and beside what it writes. */
import { randomUUID } from 'node:crypto';
import { hostname, userInfo } from 'node:os';
import { sha256Hex } from '#core/base/hash';
import { host } from '#core/base/host';
import { onStop, perRun } from '#core/base/lifecycle';
import { loadSession } from '#core/identity/session-store';
import { sql } from '#core/store/db';
import { canEncrypt, decryptOrEmpty, encryptText } from '#core/store/secret-files';
import { appMeta, textSetting } from '#core/store/settings';
import { NETWORK_DOMAIN } from '#shared/addresses';
import { type AppFlavor, appFlavor, appVersion } from '#shared/edition';
import { getEndpoint } from './endpoint';

const DEVICE_ID_KEY = 'device:id';
/**
 * The id's hash and the computer's own id, under the keychain. When the folder is copied to another computer, the keychain
 * either stays behind or, as with macOS's Migration Assistant, comes along.
 */
const DEVICE_SEAL = 'device:seal';

/** The service hides companies of these kinds from a client that does not name them. */
const KNOWN_EXTRA_KINDS = ['personal'];
const KINDS_HEADER = 'X-Tolvik-Kinds';

export interface ActorBlock {
  kind: AppFlavor;
  label: string;
  device: string;
}

const state = perRun(() => ({ deviceId: '', hookInstalled: false }));

/** Made once for the installation. Of two writers, the first to store an id wins. */
export function deviceId(): string {
  state().deviceId ||= idOfThisComputer();
  return state().deviceId;
}

/** Two computers under one id would both take a bank's lease for their own. */
function idOfThisComputer(): string {
  const stored = textSetting(DEVICE_ID_KEY);
  const known = stored.get();
  const sealed = appMeta(DEVICE_SEAL);
  const seal = canEncrypt() ? sealed.get() : null;
  const [idHash, sealedOn] = decryptOrEmpty(seal ?? '').split(' ');
  // Earlier releases sealed the hash alone.
  const here = host().system.computerId() || sealedOn || '';
  const isFromElsewhere = seal !== null && (idHash !== sha256Hex(known ?? '') || (sealedOn || here) !== here);
  if (isFromElsewhere) stored.clear();
  const id = (!isFromElsewhere && known) || storeNewDeviceId();
  if (canEncrypt() && (isFromElsewhere || sealedOn !== here)) sealed.set(encryptText(`${sha256Hex(id)} ${here}`));
  return id;
}

function storeNewDeviceId(): string {
  const id = randomUUID();
  sql('INSERT OR IGNORE INTO settings (key, value) VALUES (?, ?)').run(DEVICE_ID_KEY, id);
  return textSetting(DEVICE_ID_KEY).get() || id;
}

export function deviceLabel(): string {
  return hostname().replace(/\.local$/, '');
}

/** The operating system's name for the person. */
export function authorLabel(): string {
  try {
    return userInfo().username || 'Quendrill';
  } catch {
    return 'Quendrill';
  }
}

export function actorBlock(): ActorBlock {
  const session = loadSession();
  const name = session?.state === 'active' ? session.person.name : null;
  return { kind: appFlavor(), label: name || authorLabel(), device: deviceLabel() };
}

/** True when the host cannot tell: the request will then find out. */
export function isOnline(): boolean {
  try {
    return host().system.isOnline();
  } catch {
    return true;
  }
}

function asciiHeader(value: string, maxLength: number): string {
  return value.replace(/[^\x20-\x7e]/g, '?').slice(0, maxLength);
}

export function identityHeaders(): Record<string, string> {
  return {
    'X-Tolvik-App': appFlavor(),
    'X-Tolvik-App-Version': asciiHeader(appVersion(), 32),
    'X-Tolvik-Device': deviceId(),
    'X-Tolvik-Device-Label': asciiHeader(deviceLabel(), 64),
    [KINDS_HEADER]: KNOWN_EXTRA_KINDS.join(','),
  };
}

/** The company API base is cut from the endpoint, so the two share a host. */
function networkHosts(): string[] {
  const configured = URL.parse(getEndpoint())?.host;
  return configured ? [NETWORK_DOMAIN, configured] : [NETWORK_DOMAIN];
}

export function isNetworkUrl(url: string): boolean {
  const target = URL.parse(url)?.host;
  return !!target && networkHosts().some((known) => target === known || target.endsWith(`.${known}`));
}

/** The request's options with the identity headers that the caller has not set. It never fails a request. */
function withIdentity(input: RequestInfo | URL, init?: RequestInit): RequestInit | undefined {
  try {
    const request = input instanceof Request ? input : null;
    if (!isNetworkUrl(request?.url ?? String(input))) return init;
    const headers = new Headers(init?.headers ?? request?.headers);
    for (const [name, value] of Object.entries(identityHeaders())) {
      if (!headers.has(name)) headers.set(name, value);
    }
    return { ...init, headers };
  } catch {
    return init;
  }
}

/** From now on every `fetch` to the network service carries the identity headers, whoever builds the request. */
export function installNetworkIdentity(): void {
  if (state().hookInstalled) return;
  state().hookInstalled = true;
  const plainFetch = globalThis.fetch;
  globalThis.fetch = (input, init) => plainFetch(input, withIdentity(input, init));
  onStop(() => {
    globalThis.fetch = plainFetch;
  });
}
