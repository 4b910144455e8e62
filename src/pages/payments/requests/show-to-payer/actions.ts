/** What can be done with the request on screen. Each answers the request to show next, or null. */
import { bridge } from '#pages/kit/bridge';
import { field } from '#pages/kit/field';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { sheetNote } from '#pages/kit/sheets/card';
import { formSheet } from '#pages/kit/sheets/form';
import { toast } from '#pages/kit/toast';
import { minorAsDecimal } from '#shared/payment-requests/new-request';
import type { Payreq } from '#shared/payment-requests/records';
import { companyChoice, sentWords } from '../parts';

/**
 * Null covers both a person who kept the request and a refusal, which is told by toast; in either
 * case the caller leaves the screen as it is.
 */
export async function cancelRequest(mcId: number, { request, invoiceId }: Payreq): Promise<Payreq | null> {
  const stops = 'The QR and the link stop at once. A payer who opens it is told it was cancelled.';
  const isSure = await confirmSheet({
    title: 'Cancel this request?',
    message: invoiceId === null ? stops : `${stops} Its invoice stays due: cancel that in Invoices.`,
    confirmLabel: 'Cancel the request',
    cancelLabel: 'Keep it',
    danger: true,
  });
  if (!isSure) return null;
  const answer = await bridge.payreqCancel(mcId, request);
  if (answer.ok) return answer.payreq;
  toast(answer.error, { tone: 'error' });
  return null;
}

/** A request cannot be given a payer afterwards, so a like one is made and this one is cancelled. */
export async function sendTo(mcId: number, old: Payreq): Promise<Payreq | null> {
  // Without words for nobody there is no empty choice, so `offer` preselects the first company. If
  // the targets cannot be read, the typed uid is the only choice left.
  const payer = companyChoice();
  payer.offer(await bridge.payreqTargets(mcId).catch(() => []));

  let sent: Payreq | null = null;
  async function send(): Promise<string | null> {
    const currency = old.currency ?? 'EUR';
    // Copies the old request. Its amount is in minor units while a new one takes a decimal, hence
    // the conversion, and its files are named by their SHA-256 instead of being picked again.
    const answer = await bridge.payreqCreate(mcId, {
      amount: old.amount ? minorAsDecimal(old.amount, currency) : '0',
      currency,
      reference: old.ownReference,
      due: old.due,
      toUid: payer.uid(),
      files: old.docs.map(({ sha256, name, mime }) => ({ blob: sha256, name, mime })),
    });
    if (!answer.ok) return answer.error;
    sent = answer.payreq;
    // Cancelling comes second, so a refused creation leaves the old request standing. From here on
    // the new request exists: a failed cancel is only told by toast and null is still answered,
    // because reporting an error would invite a second try and so a second copy.
    const cancelled = await bridge.payreqCancel(mcId, old.request).catch(() => null);
    if (cancelled?.ok) {
      toast(sent.to ? sentWords(sent.to) : 'Sent');
    } else {
      // Whoever has scanned the first one may pay it too.
      toast('Sent, but the first request could not be cancelled — look at it in To Pay', { tone: 'error' });
    }
    return null;
  }

  await formSheet({
    title: 'Send to a Tolvik company',
    width: 440,
    body: [
      field('The company that pays', payer.element),
      sheetNote(
        'It lands in their To Pay at once, with your bill. The QR on screen is replaced by the one sent to them.',
      ),
    ],
    confirmLabel: 'Send',
    busyLabel: 'Sending…',
    onSubmit: () => payer.objection() ?? send(),
  }).done;
  // Null when the sheet was left, otherwise the new request, which the screen then follows in
  // place of the old one.
  return sent;
}
