/** Reads the service's type registry and signing device: once a launch, and again when it refuses ours. */
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { registryBehind, rememberRegistry, rememberServerDevice, serverDevice } from '#core/network/registry';
import { SERVICE_NAME } from '#shared/addresses';
import { errorText } from '#shared/errors';
import { deps } from './deps';

const state = perRun(() => ({ registryFetched: false }));

/** Asks whatever is known already. When it fails, a later heads check asks again. */
export async function fetchRegistry(reason: string): Promise<void> {
  const held = state();
  held.registryFetched = true;
  try {
    const { status, version, sha256, serverDevice: device } = await deps().transport.registry();
    held.registryFetched = status === 200;
    if (status !== 200) return;
    rememberServerDevice(device);
    if (version === null || sha256 === null) return;
    rememberRegistry({ registry: { version, sha256 } });
    if (!registryBehind()) return;
    log.warn(
      `[sync] ${SERVICE_NAME}'s registry v${version} ${sha256.slice(0, 12)}… is not this app's — ` +
        `unknown types wait for an update (${reason})`,
    );
  } catch (error) {
    held.registryFetched = false;
    log.warn(`[sync] registry not read: ${errorText(error, 120)}`);
  }
}

export async function fetchRegistryOnce(reason: string): Promise<void> {
  if (state().registryFetched) return;
  if (serverDevice() && !registryBehind()) state().registryFetched = true;
  else await fetchRegistry(reason);
}
