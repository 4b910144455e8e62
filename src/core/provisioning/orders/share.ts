/** An order for its supplier. The service writes it; this Mac hands over the text, or opens the file. */

import { OWNER_ONLY, safeFileName, writeFileAtomic } from '#core/base/files';
import { host } from '#core/base/host';
import { refusal } from '#core/base/refusal';
import { temporaryPath } from '#core/base/temporary-files';
import { unreachable } from '#core/budget/network/transport';
import { SERVICE_NAME } from '#shared/addresses';
import type { DocumentLanguage } from '#shared/provisioning/document-languages';
import { share as askForOrder } from '../client/routes';
import { sendWaiting, storedOrder, whileOn } from '../workflow/guards';

export type ShareFormat = 'text' | 'pdf' | 'eml';

/** Whatever the service suggests, it stays in its folder and opens as what was asked for. */
function fileNameOf(suggested: string, format: ShareFormat): string {
  const name = safeFileName(suggested);
  return name.endsWith(`.${format}`) ? name : `${name}.${format}`;
}

/** Changes nothing: marking the order as sent is a step of its own. */
export function share(mcId: number, qzid: string, format: ShareFormat, language: DocumentLanguage) {
  return whileOn(mcId, async () => {
    const { kind, number } = storedOrder(mcId, qzid).body;
    if (kind === 'parts' && format === 'text') {
      return refusal('A parts order goes by e-mail or PDF, with its part numbers — not WhatsApp');
    }
    await sendWaiting(mcId, qzid);
    const answer = await askForOrder(mcId, qzid, format, language);
    if (!answer.ok) return answer;
    // The order may have changed since this was written.
    if (answer.stale_at) return unreachable();
    if (format === 'text') return { ok: true, text: answer.text, opened: null } as const;
    if (!answer.content_b64) return refusal(`${SERVICE_NAME} sent nothing to open`);

    const path = temporaryPath('tolvik-orders', fileNameOf(answer.filename || number || 'order', format));
    writeFileAtomic(path, Buffer.from(answer.content_b64, 'base64'), OWNER_ONLY);
    await host().shell.openPath(path);
    return { ok: true, text: null, opened: path } as const;
  });
}
