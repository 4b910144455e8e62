/** Devices that share one company's vault. They take turns in this process, so a test can look into each one's tables. */
import { cpSync, readdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { ensureDir } from '#core/base/files';
import { closeDb } from '#core/store/db';
import { pullVault } from '#core/sync/vault/pull';
import { type PushOptions, pushVault } from '#core/sync/vault/push';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import type { ManagedClient } from '#shared/managed-client';
import { temporaryFolder } from './folder';
import { startSignedIn } from './sign-in';

type DeviceName = 'A' | 'B' | 'C';

function moveContents(from: string, to: string): void {
  for (const name of readdirSync(from).filter((entry) => entry !== 'logs')) {
    renameSync(join(from, name), join(ensureDir(to), name));
  }
}

/** The manager is signed in on each, and none holds anything yet. The test begins on A. */
export async function startVaultDevices() {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const shelf = temporaryFolder();
  closeDb();
  for (const other of ['B', 'C']) cpSync(core.userData, join(shelf, other), { recursive: true });
  let current: DeviceName = 'A';

  return {
    core,
    mcId: core.mcId,
    uid: DEMO_COMPANIES.aurelia.uid,
    vault: core.sandbox.network.vault,
    push: (options?: PushOptions) => core.clock.run(pushVault(core.mcId, null, options)),
    pull: () => core.clock.run(pullVault(core.mcId)),

    /** Has the service list a bank, as it does once somebody has connected it. */
    async listBank({ connection_uid, bank_kind }: ManagedClient): Promise<void> {
      const { bankConnections } = core.sandbox.network.directory.company(DEMO_COMPANIES.aurelia.uid);
      bankConnections.push({
        connection_uid: connection_uid ?? '',
        bank_kind,
        status: 'active',
        is_legacy_alias: false,
      });
      await core.bridge.companiesRefresh();
    },

    /** Puts one device's database and files on the shelf and another's in their place. */
    on(device: DeviceName): void {
      closeDb();
      moveContents(core.userData, join(shelf, current));
      moveContents(join(shelf, device), core.userData);
      current = device;
    },
  };
}
