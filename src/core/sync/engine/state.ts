/*
 * Builds a fresh object from the shared memory at each call, folding a running pull and push into
 * one flag and asking `deps()` whether the network is there.
 */
import { memory } from '#core/sharing/memory';
import { deps } from './deps';

/** What may be seen of the engine from outside. */
export function engineState() {
  const { pulling, pushing, lastError, needsSignIn, bringing, prefer, lastHeads, registryRefused, answeredAt } =
    memory();
  return {
    running: pulling !== null || pushing !== null,
    lastError,
    needsSignIn,
    bringing: bringing && { ...bringing },
    prefer,
    heads: lastHeads,
    online: deps().online(),
    registryRefused,
    answeredAt,
  };
}
