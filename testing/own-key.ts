import { startCore } from './core';
import { addLocalBank } from './fixtures/store';

/** A core with its own key to the model and a company that is kept on this device alone, so AI work waits for nothing. */
export async function startWithOwnKey() {
  const core = await startCore();
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  return Object.assign(core, { mcId: addLocalBank('Boreas') });
}
