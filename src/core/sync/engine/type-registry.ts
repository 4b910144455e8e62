/** Reads the service's type registry and signing device: once a launch, and again when it refuses ours. */
import { fromBase64url } from '#core/base/hash';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { NotSignedIn } from '#core/network/errors';
import { registryBehind, rememberRegistry, rememberServerDevice, serverDevice } from '#core/network/registry';
import { deviceQzid } from '#core/sharing/program-ids';
import { SERVICE_NAME } from '#shared/addresses';
import { errorText } from '#shared/errors';
import { deps } from './deps';
import { unexpectedStatus } from './failures';

const state = perRun<{ reading: Promise<void> | null }>(() => ({ reading: null }));

async function readRegistry(reason: string): Promise<void> {
  const reply = await deps().transport.registry();
  if (reply.status === 401) throw new NotSignedIn('registry: HTTP 401');
  // An older service has none.
  if (reply.status === 404) {
    state().reading = null;
    return;
  }
  if (reply.status !== 200) throw unexpectedStatus('registry', reply);
  const { version, sha256, serverDevice: device } = reply;
  // With another key, none of the service's entries would count from here on.
  if (device && deviceQzid(fromBase64url(device.pubkey)) !== device.qzid) throw new Error('registry: damaged answer');
  rememberServerDevice(device);
  if (version === null || sha256 === null) return;
  rememberRegistry({ registry: { version, sha256 } });
  if (!registryBehind()) return;
  log.warn(
    `[sync] ${SERVICE_NAME}'s registry v${version} ${sha256.slice(0, 12)}… is not this app's — ` +
      `unknown types wait for an update (${reason})`,
  );
}

/** Asks whatever is known already. When it fails, a later heads check asks again. */
export function fetchRegistry(reason: string): Promise<void> {
  const reading = readRegistry(reason).catch((error: unknown) => {
    state().reading = null;
    log.warn(`[sync] registry not read: ${errorText(error, 120)}`);
    // Nobody's word could be told from the service's.
    if (!serverDevice()) throw error;
  });
  state().reading = reading;
  return reading;
}

/** Whoever comes during the first reading waits for it too. */
export async function fetchRegistryOnce(reason: string): Promise<void> {
  if (!state().reading && serverDevice() && !registryBehind()) return;
  await (state().reading ?? fetchRegistry(reason));
}
