/** A core that works the older way: nobody signs in, and the company is reached with its sync passphrase. */
import { setLanternwickPassphrase } from '#core/archive/encrypted-store/passphrases';
import { setReconcileSyncConfig } from '#core/network/endpoint';
import { type CoreOptions, startCore } from './core';
import { addBank, COMPANY_UID } from './fixtures/store';

export const PASSPHRASE = 'harbour light';

/** The company is `COMPANY_UID`. The service knows it, and the ingest key and the passphrase are set. */
export async function startWithOlderKeys({ env, ...options }: CoreOptions = {}) {
  const core = await startCore({ ...options, env: { QUENDRILL_LEGACY_KEYS: '1', ...env } });
  const { network } = core.sandbox;
  network.directory.addCompany({ uid: COMPANY_UID, name: 'Aurora Yachting Ltd' });
  setReconcileSyncConfig({ token: network.ledger.ingestKey });
  const mcId = addBank();
  setLanternwickPassphrase(mcId, PASSPHRASE);
  const owner = (passphrase = PASSPHRASE) => network.owner.withPassphrase(COMPANY_UID, passphrase);
  return Object.assign(core, { mcId, owner });
}
