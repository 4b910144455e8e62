import { attempt } from '#core/base/background';
import { isPrimary } from '#core/store/companies';
import { list } from '#core/store/managed-clients';
import { syncNow } from '#core/sync/engine';
import { vaultEligible } from '#core/sync/pass/capabilities';
import { writesReaders } from '#core/sync/pass/companions/readers';
import { pushVault } from '#core/sync/vault/push';

/** Sends the log, and the vault, which by itself waits up to ten minutes. A new computer begins with the vault. */
export async function shareEverything(): Promise<void> {
  await attempt('[demo] the log', () => syncNow(null));
  for (const { id } of list().filter((client) => isPrimary(client.id) && vaultEligible(client.id))) {
    await attempt('[demo] the vault', () => pushVault(id, undefined, { vaultAreasOnly: !writesReaders(id) }));
  }
}
