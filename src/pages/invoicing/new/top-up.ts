/** Asking a charterer for more money, from the invoice screens and from the charter's own page. */
import { bridge } from '#pages/kit/bridge';
import { copyAndSay } from '#pages/kit/copy-button';
import { ipcErrorText } from '#pages/kit/format';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import type { SalesInvoice } from '#shared/invoicing/records';
import { joinPresent } from '#shared/text';
import { hasAddress } from '../derived-facts';

/**
 * `invoice` is the one that was made and sent. A company that makes none gets a `text` to send to the broker instead,
 * which by then lies on the clipboard.
 */
export type TopupOutcome =
  { ok: true; invoice: SalesInvoice | null; text: string | null } | { ok: false; error: string };

/** Asks for the top-up of a charter's period and says what came of it. A refusal is the caller's to show. */
export async function invTopup(mcId: number, period: string, amountMinor: number): Promise<TopupOutcome> {
  try {
    let answer = await bridge.invTopup(mcId, period, amountMinor);
    if (!answer.ok && answer.told) {
      const question = {
        title: 'Ask for more?',
        message: answer.error,
        confirmLabel: 'Ask all the same',
        danger: true,
      };
      if (await confirmSheet(question)) answer = await bridge.invTopup(mcId, period, amountMinor, answer.told);
    }
    if (!answer.ok) return { ok: false, error: answer.error };
    const { invoice, text } = answer;
    if (invoice) {
      const how = invoice.request ? 'sent with its pay request' : 'sent — the pay request did not go yet';
      const unsent = !hasAddress(invoice) && 'no e-mail address is known, so pass its PDF on yourself';
      toast(joinPresent([`${invoice.number} ${how}`, invoice.request?.qz_ref, unsent]));
    } else if (text) {
      const done = 'The top-up request is copied to send to the broker.';
      await copyAndSay(text, done, 'Could not copy the top-up request');
    }
    return { ok: true, invoice, text };
  } catch (error) {
    return { ok: false, error: ipcErrorText(error) };
  }
}
