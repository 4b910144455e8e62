/** The sheet that adds a document to a payment: read by the AI, attached as it is, or sent to the operator. */

import type { LinkRole } from '#core/documents/rows';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { checkbox } from '#pages/kit/choice';
import { fmtMoney, ipcErrorText } from '#pages/kit/format';
import { stack } from '#pages/kit/layout';
import { openSheet } from '#pages/kit/sheets';
import { errorLine, sheetCard } from '#pages/kit/sheets/card';
import { segmented } from '#pages/kit/tabs';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { partyName } from '#shared/bank-records';
import { roleCaption } from '#shared/document-kinds';
import { exceedsPayment } from '../allocation';
import { belongsTo } from '../belongs';
import { CANCELLED, readOrType } from '../figures';
import { linkByHand, maybeOfferProformaSuccession } from '../links';
import { type ChainContext, docWriteMode } from './context';

/** Only an edition that sends its documents to the operator serves this. */
interface UploadOperations {
  /**
   * A required member that the bridge has. With optional members alone, TypeScript would refuse to
   * assign a bridge that shares none of them.
   */
  capabilities: unknown;
  lanternwickUploadDocument?(id: number, transferId: string, role: LinkRole): Promise<{ ok: boolean; error?: string }>;
}

/**
 * What each of the three ways of adding returns to `submit`. They report failure by throwing, so a
 * returned value means the document was added or sent.
 */
interface Added {
  message: string;
  /** Set when the document can take a pro-forma's place. */
  finalId?: number;
}

const ROLE_CHOICES: readonly { value: LinkRole; label: string }[] = [
  { value: 'proforma', label: 'Pro-forma' },
  { value: 'invoice', label: 'Invoice' },
  { value: 'receipt', label: 'Receipt' },
  { value: 'payment_proof', label: 'Payment proof' },
  { value: 'payslip', label: 'Payslip' },
  { value: 'other', label: 'Other' },
];

/**
 * Links nothing itself; it passes on the payment and the role. A missing upload method and a
 * refused upload both throw, and the sheet shows their text.
 */
async function sendToOperator({ managedId, transferId }: ChainContext, role: LinkRole): Promise<Added> {
  const core: UploadOperations = bridge;
  if (!core.lanternwickUploadDocument) throw new Error('Uploads not available in this build');
  const answer = await core.lanternwickUploadDocument(managedId, transferId, role);
  if (!answer.ok) throw new Error(answer.error || 'Upload failed');
  return { message: 'Sent to Quendrill for verification' };
}

/**
 * Reads first, then compares with the payment, then links. The document is already stored when the
 * person is asked whether it belongs, so declining prevents the link, not the storing. Every
 * withdrawal leaves as `CANCELLED`, which the sheet does not show as an error.
 */
async function readAndLink({ managedId, transferId, txn }: ChainContext, role: LinkRole): Promise<Added> {
  const stored = await readOrType(managedId, '');
  if (!(await belongsTo(stored, txn))) throw new Error(CANCELLED);
  // Only a pro-forma can be settled in part. One for 1000 against a payment of −300 exceeds 300 +
  // 1.50, so 300 is allocated, in the payment's currency. One for 301 stays within the tolerance,
  // and no amount is set.
  const partPaid = role === 'proforma' && txn && exceedsPayment(stored, txn) ? txn : null;
  const answer = await linkByHand(stored, managedId, transferId, txn, () =>
    bridge.docLinksCreate(stored.id, transferId, {
      role,
      by: 'manual',
      // The document is the company's; the payment may be at any of its banks.
      txnMc: managedId,
      allocatedAmount: partPaid && Math.abs(partPaid.amount),
      allocatedCurrency: partPaid?.currency ?? null,
    }),
  );
  // No answer at all is a withdrawal and stays silent; an answer that is not `ok` is a failure to
  // be shown.
  if (!answer) throw new Error(CANCELLED);
  if (!answer.ok) throw new Error(answer.error || 'Could not link the parsed document');
  return {
    message: `Linked ${stored.vendor.name || 'document'} as ${roleCaption(role).toLowerCase()}`,
    finalId: role === 'invoice' || role === 'receipt' ? stored.id : undefined,
  };
}

/**
 * Takes no role, which is why the sheet hides the choice for it.
 */
async function attachAsItIs({ managedId, transferId }: ChainContext): Promise<Added> {
  const answer = await bridge.linksAttachLocal(managedId, transferId);
  if (!answer.ok) throw new Error(answer.error || 'Attach failed');
  return { message: 'File attached' };
}

/**
 * The transfer's id stands in for a payment that was not passed or has no party name.
 */
function paymentWords({ txn, transferId }: ChainContext): string {
  if (!txn) return transferId;
  return `${partyName(txn) || transferId} · ${fmtMoney(txn.amount, txn.currency)}`;
}

/**
 * The write mode is read once, on opening, and settles both the label of the button and the way
 * `add` takes. The role is kept in a variable that the closures below share, so `add` uses the
 * choice as it stands at the click.
 */
export function openAttachSheet(ctx: ChainContext, suggestedRole: LinkRole): void {
  const isOutbox = docWriteMode() === 'outbox';
  let role = suggestedRole;
  const roles = segmented(ROLE_CHOICES, {
    label: 'Role',
    value: role,
    onChange(chosen) {
      role = chosen;
    },
  });
  const hint = 'Reads the document and verifies amounts against this payment.';
  const reading = checkbox('Read with AI', { checked: true, hint });
  const roleField = stack({ gap: 1, align: 'start' }, muted('Role'), roles);
  // A file that is attached as it is has none.
  reading.input.addEventListener('change', () => {
    // An upload to the operator carries the role whatever the checkbox says, so there the field
    // stays.
    roleField.hidden = !isOutbox && !reading.input.checked;
  });
  const error = errorLine();

  function add(): Promise<Added> {
    if (isOutbox) return sendToOperator(ctx, role);
    return reading.input.checked ? readAndLink(ctx, role) : attachAsItIs(ctx);
  }

  // Recognises a withdrawal by its text, since the failure is reduced to a sentence first. It
  // returns nothing, and `submit` relies on that.
  function showFailure(failure: unknown): void {
    const sentence = ipcErrorText(failure);
    if (sentence !== CANCELLED) error.show(sentence);
  }

  // After a failure `added` is undefined: the sheet is no longer busy but stays open, with its
  // choices intact for another attempt.
  async function submit(): Promise<void> {
    error.show(null);
    sheet.setBusy(true);
    const added = await add().catch(showFailure);
    sheet.setBusy(false);
    if (!added) return;
    sheet.close();
    toast(added.message);
    // Comes before the repaint, so that a pro-forma replaced here is already drawn in its new
    // state.
    if (added.finalId) await maybeOfferProformaSuccession(ctx.managedId, added.finalId, ctx.transferId);
    await ctx.repaint();
  }

  const label = isOutbox ? 'Send to Quendrill for verification' : 'Choose file & attach';
  const confirm = button(label, { kind: 'primary', onClick: submit });
  const card = sheetCard({
    title: 'Add document',
    note: paymentWords(ctx),
    body: [roleField, reading, error],
    footer: [button('Cancel', { onClick: () => sheet.close() }), confirm],
    width: 520,
  });
  // Assigned last, though `submit` and the Cancel button refer to it: they run only on a click,
  // when it is set.
  const sheet = openSheet({ card, focus: confirm });
}
