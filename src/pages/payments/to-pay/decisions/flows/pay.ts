/** Paying a bill. The payment is only prepared here; the payment sheet sends it. */

import type { PayFromAccount } from '#core/payments/to-pay/records';
import { openSettingsModal } from '#pages/account/settings/window';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
import { field, select } from '#pages/kit/field';
import { toned } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { cautionsOf } from '#shared/bills/cautions';
import { payeeWaitOf } from '#shared/bills/words';
import { openOrdered, orderUnlessPaid, payAgain, reopenOrdered } from '../../bill-payments';
import { askHowPaid } from '../../paid-otherwise';
import type { Bill, Seat } from '../models/records';
import { accountsFor, paySheet } from '../models/sheets';
import { amountOf } from '../models/words';
import { factsEl } from '../screen/parts';
import type { Live, Screen } from '../screen/state';
import { refusedStep } from './decide';
import { openStep } from './sheet';

/**
 * Money back is looked at first, whatever the state. A bill that is already being paid gets its
 * payment opened again; any other state starts with the pay sheet.
 */
export function payFlow(screen: Screen, bill: Bill, { seat, accounts }: Live): unknown {
  if (bill.moneyBack) return payAgain(screen.mcId, bill.bill);
  if (bill.state !== 'paying') return openPaySheet(screen, bill, seat, accounts);
  const order = bridge.toPayPay(screen.mcId, bill.bill, { method: 'bank', what: 'open the payment' });
  return reopenOrdered(screen, order, cautionsOf(bill));
}

export async function alreadyPaidFlow(screen: Screen, bill: Bill): Promise<void> {
  const how = await askHowPaid(screen.mcId, bill.bill);
  // Leaving the question unanswered changes nothing.
  if (!how) return;
  const what = `mark the bill of ${bill.payee || 'this payee'} for ${amountOf(bill)} as paid`;
  // Sent through the same call as a payment, with the answer on how it was paid in place of the
  // bank method. The fingerprint says which version of the bill the person saw.
  const answer = await orRefusal(bridge.toPayPay(screen.mcId, bill.bill, { ...how, what, seen: bill.fingerprint }));
  if (!answer.ok) return void refusedStep(screen, answer);
  toast('Marked as paid');
  screen.done = null;
  await screen.reload();
}

function openPaySheet(screen: Screen, bill: Bill, seat: Seat, all: readonly PayFromAccount[]): void {
  const accounts = accountsFor(bill, all);
  // The first fitting account is picked beforehand. With none it is null, and `go` then gives
  // false without ordering a payment.
  let account = accounts[0] ?? null;
  const facts = el('div');
  // The rows depend on the account, so they are drawn into an element of their own that can be
  // filled again. That is why the model given to openStep has its rows emptied; they would
  // otherwise stand there twice.
  const paintFacts = () => fill(facts, factsEl(paySheet(bill, seat, account).rows));
  // The option values are positions in `accounts` written as text, which onChange turns back into
  // an account.
  const from = select(
    accounts.map(({ label }, index) => ({ value: String(index), label })),
    {
      onChange(index) {
        account = accounts[Number(index)] ?? null;
        paintFacts();
      },
    },
  );
  paintFacts();
  openStep(
    screen,
    { ...paySheet(bill, seat, account), rows: [] },
    {
      extra: [
        facts,
        accounts.length > 1 && field('Pay from', from),
        accounts.length === 0 && toned('warn', 'Connect a bank that can pay in this currency first.'),
      ],
      // This and `why` read `account` when they are called, so they follow a change made in the
      // select.
      withKeyOf: (newSeat) => paySheet(bill, newSeat, account),
      why: () => paySheet(bill, seat, account).hint,
      go: async () => account !== null && pay(screen, bill, account),
    },
  );
}

async function pay(screen: Screen, bill: Bill, { number, mc }: PayFromAccount): Promise<boolean> {
  const what = `pay ${amountOf(bill)} to ${bill.payee || 'the payee'}`;
  const order = { method: 'bank', fromAccount: number, bankMc: mc, what, seen: bill.fingerprint } as const;
  const ordered = await orderUnlessPaid(screen.mcId, cautionsOf(bill), (told) =>
    bridge.toPayPay(screen.mcId, bill.bill, { ...order, told }),
  );
  // These two outcomes carry no answer to handle: `rest` ends the step with true, `left` gives
  // false.
  if (ordered === 'rest' || ordered === 'left') return ordered === 'rest';
  const { answer, cautions, told } = ordered;
  if (!answer.ok) {
    // The bill then says from when its new payee can be paid.
    if (payeeWaitOf(answer)) void screen.reload();
    // For this refusal the company settings open as well, and the message is still shown by
    // refusedStep.
    if ('settings' in answer && answer.settings === 'qr_limit') openSettingsModal('companies');
    return refusedStep(screen, answer);
  }
  // The banner of its approval says that it is still to pay.
  screen.done = null;
  // The screen is brought up to date before the prepared payment is opened over it.
  await screen.reload();
  openOrdered(screen.mcId, answer.payment, cautions, told);
  return true;
}
