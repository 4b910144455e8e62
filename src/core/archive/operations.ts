/*
 * Maps bridge calls to the archive, to the publishing of the owner view and to its uploads. Ids,
 * passphrases and patches are converted here before they go on, because the declared parameter
 * types are not checked at run time.
 */
import type { Operations, Sender } from '#bridge/operations';
import { idOf, record, text, textOrNull } from '#shared/values';
import { stageLanternwickRotation } from './encrypted-store/passphrases';
import { getLanternwickPublishStatus, setLanternwickPublishConfig } from './encrypted-store/status';
import { type PublishOptions, publishLanternwickSnapshot } from './owner-view/publish';
import { listLanternwickUploads, pollLanternwickUploads } from './owner-view/uploads';
import type { EndpointPatch } from './statements/config';
import { flushArchive, getArchiveStatus, setArchiveConfig } from './statements/flush';

/**
 * Builds a new patch from the two known fields, so anything else that was sent is dropped.
 */
function endpointPatch(sent: unknown): EndpointPatch {
  const { endpoint, token } = record(sent);
  return { endpoint: textOrNull(endpoint), token: textOrNull(token) };
}

export const archiveOperations = {
  archiveStatus: () => getArchiveStatus(),
  archiveConfigSet: (_sender: Sender, patch: EndpointPatch) => setArchiveConfig(endpointPatch(patch)),
  // Answers with the status read after the flush, not with the flush's own result; if the flush
  // rejects, no status is read.
  archiveFlush: () => flushArchive().then(getArchiveStatus),

  lanternwickPublishStatus: () => getLanternwickPublishStatus(),
  lanternwickPublishConfigSet: (_sender: Sender, patch: EndpointPatch) =>
    setLanternwickPublishConfig(endpointPatch(patch)),
  lanternwickPublishRotateFrom: (_sender: Sender, id: number, previous?: string | null) =>
    stageLanternwickRotation(idOf(id), text(previous)),
  // The bank is asked on each run started here. Only a literal true makes it silent, and a null
  // passphrase falls back to the company's own.
  lanternwickPublishRun: (_sender: Sender, id: number, options?: Omit<PublishOptions, 'liveRefresh'> | null) =>
    publishLanternwickSnapshot(idOf(id), {
      passphrase: textOrNull(options?.passphrase),
      silent: options?.silent === true,
      liveRefresh: true,
    }),

  uploadsPoll: (_sender: Sender, id: number) => pollLanternwickUploads(idOf(id)),
  uploadsList: (_sender: Sender, id: number) => listLanternwickUploads(idOf(id)),
} satisfies Operations;
