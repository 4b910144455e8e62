/** Paying a bill through a bank, and recording one that was paid another way. */
import type { Failure } from '#core/payments/bills/client/transport';
import { openSettingsModal } from '#pages/account/settings/window';
import { orRefusal } from '#pages/kit/answers';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { field, select } from '#pages/kit/field';
import { stack } from '#pages/kit/layout';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { sheetNote } from '#pages/kit/sheets/card';
import { formSheet, STAY_OPEN } from '#pages/kit/sheets/form';
import { toast } from '#pages/kit/toast';
import type { BillDetail } from '#shared/bills/detail';
import { CHANGED_AFTER_APPROVAL, payeeWaitOf } from '#shared/bills/words';
import { joinPresent } from '#shared/text';
import { cautionsOn, openOrdered, orderUnlessPaid, reopenOrdered } from '../bill-payments';
import { payreqAssurance } from '../lanes';
import { askHowPaid } from '../paid-otherwise';
import { payNoteWords, payRefusedWords, qrLimitRemedy } from '../words/offer';
import { rememberPayeeWait } from '../words/payee-waits';
import { type AccountChoice, accountChoices } from './model';
import { ivyMoney } from './parts';
import type { Screen } from './screen';

export async function payFlow(screen: Screen, bill: BillDetail): Promise<void> {
  // The two reads don't depend on each other, so they run together. Sources that can't be read
  // count as none, which for a bill not yet being paid ends in the message about connecting a
  // bank.
  const [cautions, sources] = await Promise.all([
    cautionsOn(screen.mcId, bill.bill),
    bridge.paymentSources(screen.mcId).catch(() => []),
  ]);
  if (screen.signal.aborted) return;
  // A bill in `paying` has been ordered before, so no account is asked for: the bank order is
  // requested again and reopened, together with the cautions.
  if (bill.state === 'paying') {
    return reopenOrdered(screen, bridge.billPay(screen.mcId, bill.bill, { method: 'bank' }), cautions);
  }
  const choices = accountChoices(sources, bill.money.currency);
  if (choices.length === 0) return toast('Connect a bank that can pay first.', { tone: 'error' });
  paySheet(screen, bill, choices, cautions);
}

function payeeLine(bill: BillDetail): HTMLElement {
  const verified = payreqAssurance(bill) === 'strong' && 'Tolvik-verified';
  return el('span', {}, joinPresent([`to ${bill.payee.name ?? 'the payee'}`, verified]));
}

function paySheet(screen: Screen, bill: BillDetail, choices: AccountChoice[], cautions: string[]): void {
  // An option's value is its place in `choices`, and `onSubmit` reads the account back by
  // `selectedIndex`. The options must therefore stay in the order of `choices`, with nothing put
  // before them.
  const from = select(choices.map(({ label }, index) => ({ value: String(index), label })));
  // Hidden until a refusal calls for it. Its click uses `form`, which is declared further down but
  // exists by the time anyone can click.
  const toSettings = button('Open Settings › QR limit', {
    attributes: { hidden: '' },
    onClick() {
      form.close();
      openSettingsModal('companies');
    },
  });
  const form = formSheet({
    title: bill.payreq ? 'Pay the request' : 'Pay the bill',
    width: 460,
    body: [
      stack({ gap: 0 }, ivyMoney(bill.money, 'medium'), payeeLine(bill)),
      ...cautions.map((text) => banner({ tone: 'warn', text })),
      field('From', from),
      sheetNote(payNoteWords(bill, screen.personal)),
    ],
    aside: toSettings,
    confirmLabel: 'Continue',
    busyLabel: 'Asking the bank…',
    async onSubmit() {
      const account = choices[from.selectedIndex];
      const order = { method: 'bank', fromAccount: account?.number, bankMc: account?.mc };
      // `told` holds the cautions that the user has been told of, and goes along with the order to
      // the service.
      const ordered = await orderUnlessPaid(screen.mcId, cautions, (told) =>
        bridge.billPay(screen.mcId, bill.bill, { ...order, told }),
      );
      // Two outcomes end without an answer from the bank: "rest" finishes the submit with nothing
      // to say, and "left" keeps the sheet open with the chosen account.
      if (ordered === 'rest') return null;
      if (ordered === 'left') return STAY_OPEN;
      const { answer, told } = ordered;
      if (!answer.ok) {
        // Worked out anew on each refusal, so a button shown after one try disappears when the
        // next try fails for another reason.
        toSettings.hidden = qrLimitRemedy(answer, screen.personal) !== 'settings';
        followRefusal(screen, bill, answer);
        return payRefusedWords(answer, screen.personal);
      }
      // The sheet closes first, then the board reloads without being waited for, so the ordered
      // payment opens at once.
      form.close();
      void screen.reload();
      openOrdered(screen.mcId, answer.payment, ordered.cautions, told);
      return null;
    },
  });
}

/** Some refusals change what the aside should offer. */
function followRefusal(screen: Screen, bill: BillDetail, refusal: Failure): void {
  const wait = payeeWaitOf(refusal);
  // The wait is noted before the bill is read again below, so that the new drawing can already
  // take it into account.
  if (wait) rememberPayeeWait(bill, wait.payableAt);
  const needsApproval =
    refusal.code === CHANGED_AFTER_APPROVAL || qrLimitRemedy(refusal, screen.personal) === 'approvers';
  // Other refusals leave the bill as it was, and their words in the sheet are enough.
  if (wait || needsApproval) void screen.rereadBill(bill);
}

/** The cash that paid it on the quay may be in the book already, with its order or its receipt. */
function isFromBox(doubt: string): Promise<boolean> {
  return confirmSheet({
    title: 'Look before you pay',
    message: `${doubt} This takes the whole sum from the cash box. If that was done before, choose “Already paid…” instead.`,
    confirmLabel: 'Take it from the box',
    danger: true,
  });
}

export async function payWithCash(screen: Screen, bill: BillDetail): Promise<void> {
  const cautions = await cautionsOn(screen.mcId, bill.bill);
  // Without cautions there is no question. With two, "A" and "B", the sheet opens with "A. B." and
  // goes on to its own warning. Declining records nothing.
  const isSure = cautions.length === 0 || (await isFromBox(`${cautions.join('. ')}.`));
  if (isSure) await payWith(screen, bill, 'cash');
}

async function payWith(
  screen: Screen,
  { bill }: BillDetail,
  method: 'cash' | 'card' | 'outside',
  proofPath: string | null = null,
): Promise<void> {
  // The first try names no cautions. If the service refuses and lists some in `told`, the user is
  // asked, and the second try sends that same list back as seen.
  const record = (told?: string[]) => orRefusal(bridge.billPay(screen.mcId, bill, { method, proofPath, told }));
  let answer = await record();
  // With a rest, the bill wasn't paid in cash as a whole.
  if (!answer.ok && 'told' in answer && !answer.rest) {
    // Declining ends here without a toast, since nothing was recorded. The question is put once: a
    // refusal of the second try goes straight to the error below.
    if (!(await isFromBox(answer.error))) return;
    answer = await record(answer.told);
  }
  if (!answer.ok) return toast(answer.error, { tone: 'error' });
  toast(method === 'cash' ? 'Paid with cash — it is in the cash book' : 'Marked as paid');
  await screen.reload();
}

export async function alreadyPaid(screen: Screen, bill: BillDetail): Promise<void> {
  const how = await askHowPaid(screen.mcId, bill.bill);
  // Closing the question without an answer leaves the bill untouched. Otherwise the payment is
  // recorded along the same path as cash, with the proof if one was given.
  if (how) await payWith(screen, bill, how.method, how.proofPath);
}
