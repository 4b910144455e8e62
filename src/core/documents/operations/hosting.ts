/*
 * Connects the bridge to the hosting of documents: its settings, its queue, and the state and
 * integrity of what is hosted. Calls about a single document go through `shownDocument` first,
 * while those about the host as a whole take no document id.
 */
import type { Operations, Sender } from '#bridge/operations';
import { flushDocHost, setDocHostConfig } from '#core/archive/hosting';
import { numberOrNull, textOrNull } from '#shared/values';
import { docIntegrityStatus, verifyHostedDocuments } from '../hosted-check';
import { docQrSvg, getDocHostStatus, hostStateOf } from '../hosting';
import type { DocHostPatch } from '../hosting/config';
import { shownDocument } from '../rights';

export const hostingOperations = {
  docHostStatus: () => getDocHostStatus(),
  // Passes all three fields each time, so one left out of the patch still arrives, as `textOrNull`
  // of undefined.
  docHostConfigSet: (_sender: Sender, patch: DocHostPatch) =>
    setDocHostConfig({
      endpoint: textOrNull(patch?.endpoint),
      serveBase: textOrNull(patch?.serveBase),
      token: textOrNull(patch?.token),
    }),
  // The status is read only once the flush has resolved, so it reflects the result. If the flush
  // rejects, the caller gets that error and no status.
  docHostFlush: () => flushDocHost().then(getDocHostStatus),
  docQrSvg: (_sender: Sender, invoiceId: number) => docQrSvg(shownDocument(invoiceId)),
  docHostStateOf: (_sender: Sender, invoiceId: number) => hostStateOf(shownDocument(invoiceId)),
  docIntegrityStatus: (_sender: Sender, id?: number) => docIntegrityStatus(numberOrNull(id)),
  // The id is optional here, hence `numberOrNull` instead of `idOf`.
  docIntegrityVerify: (_sender: Sender, id?: number, force?: boolean) =>
    verifyHostedDocuments({ mcId: numberOrNull(id), force: Boolean(force) }),
} satisfies Operations;
