/** Everything outside itself that the engine asks. */

import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { readsBankHere } from '#core/ledger/wallets';
import { deviceId, isOnline } from '#core/network/installation';
import { serverDevice, updateGateOn } from '#core/network/registry';
import { companiesOnThisMac } from '#core/sharing/context';
import { identityIfReadable } from '#core/sharing/outbox/signing';
import { getOrCreate } from '#shared/collections';
import { bankAccountFor } from '../appliers/bank';
import type { ApplyHooks } from '../apply';
import { historyFirst } from '../pass/companions/history';
import { networkSyncTransport, type SyncTransport } from '../transport';

interface EngineDeps {
  transport: SyncTransport;
  windowsOpen(): boolean;
  focused(): boolean;
  online(): boolean;
  companies(): string[];
  /** Brings each company's history from its vault, before its log is first read. */
  history(uids: string[], done: (uid: string) => void): Promise<void>;
}

function defaults(): EngineDeps {
  return {
    transport: networkSyncTransport(),
    windowsOpen: () => host().windows.all().length > 0,
    focused: () => host().windows.focused() !== null,
    online: isOnline,
    companies: companiesOnThisMac,
    history: historyFirst,
  };
}

export const deps = perRun(defaults);

/** Lays replacements over the defaults. Null restores them. */
export function setEngineDeps(replacements: Partial<EngineDeps> | null): void {
  Object.assign(deps(), defaults(), replacements);
}

/** False while the service cannot be reached, or will not speak to this version. */
export function mayCallService(): boolean {
  return deps().online() && !updateGateOn();
}

/** What the appliers may ask about this Mac. Made for one batch, so that no entry reads the keys or a bank's lease again. */
export function applyHooks(): ApplyHooks {
  const own = identityIfReadable();
  const origins = [deviceId()];
  const service = serverDevice();
  const readHere = new Map<number, boolean>();
  return {
    leaseHeldHere(ctx, state) {
      const mcId = bankAccountFor(ctx, state);
      return mcId !== null && getOrCreate(readHere, mcId, () => readsBankHere(mcId));
    },
    ownDevice: () => own?.device ?? null,
    ownOrigins: () => origins,
    serviceDevice: () => service?.qzid ?? null,
    publicKeyOf(device) {
      if (device === own?.device) return own.publicKey;
      return device === service?.qzid ? service.pubkey : null;
    },
  };
}
