/** One bill in full, beside the board. */
import { Check, OctagonX, TriangleAlert } from 'lucide';
import { orRefusal } from '#pages/kit/answers';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { ibanGrouped } from '#pages/kit/format';
import { icon } from '#pages/kit/icon';
import { row, stack } from '#pages/kit/layout';
import { repaint } from '#pages/kit/redraw/repaint';
import { failedState, loadingState } from '#pages/kit/states';
import { eyebrow, mono, muted, strong, toned } from '#pages/kit/text';
import type { BillCheck } from '#shared/bills/blocks';
import type { BillDetail } from '#shared/bills/detail';
import { payAgain } from '../bill-payments';
import { checkWords, dayWords, payreqBillChip, trustChip, VERDICT } from '../words';
import { payeeWaitOfBill } from '../words/payee-waits';
import { billActions } from './actions';
import { closeAside, refill, showInAside } from './aside';
import { paintBudget } from './budget';
import { approvalWords, billFacts, headWords, historyLines, requestNote, unreviewedWords } from './model';
import { paintOrder } from './orders';
import { asideHead, chipOf, factList, ivyMoney } from './parts';
import { preview } from './preview';
import { type OpenBill, type Screen, takeTurn } from './screen';

/**
 * Reads one bill from the service and draws it in the aside. `openBill` marks the row, takes a
 * turn and passes the answer to `paintBill`, while `layOut` builds the lasting frame of head,
 * preview and body when a bill is newly opened. That frame is kept in `screen.open`, which
 * `showInAside` clears, so a frame found there belongs to the bill being read and is used again.
 * Each later read then changes only the parts that differ.
 */
interface ShownBill {
  bill: BillDetail;
  moneyBack: string | null;
  /** Of an account that is wrong, or new for its payee. */
  accountCaution: string | null;
}

const VERDICT_ICONS = { fine: Check, check: TriangleAlert, stop: OctagonX };

/** A bill that is open already stays in view while it is read again. */
export async function openBill(screen: Screen, id: string, { scroll = true } = {}): Promise<void> {
  // `loadBills` and `rereadBill` come here after waiting, when the person may have changed to
  // another list or left the screen.
  if (screen.mode !== 'bills' || screen.signal.aborted) return;
  // A function, because the loading state and the failure each need a head of their own.
  const bareHead = () => asideHead('Bill', () => closeAside(screen));
  // Set before the board is painted, so the row is marked at once and not only when the service
  // has answered.
  screen.bills.selected = id;
  screen.paintMain();
  if (screen.open?.id !== id) showInAside(screen, bareHead(), loadingState('Opening the bill…'));
  // Taken after `showInAside`, which moves the same counter on; a turn taken before it would
  // already be outdated, and the answer would be dropped. Closing the aside or changing the mode
  // ends the turn in the same way.
  const isWanted = takeTurn(screen, 'bill');
  const answer = await orRefusal(bridge.billGet(screen.mcId, id));
  if (!isWanted()) return;
  // This also clears `screen.open`, so a failed read takes the place of a bill in view, and the
  // next good one lays out a new frame.
  if (!answer.ok) return showInAside(screen, bareHead(), failedState(answer.error));
  paintBill(screen, screen.open ?? layOut(screen, id, answer.bill), answer);
  if (scroll) screen.slots.aside.scrollTop = 0;
}

export async function rereadBill(screen: Screen, { bill }: BillDetail): Promise<void> {
  // When another bill has been selected meanwhile, a late refusal does not pull the aside back to
  // this one.
  if (screen.bills.selected === bill) await openBill(screen, bill, { scroll: false });
}

/** The preview is placed once: a frame that is moved loads its document again. */
function layOut(screen: Screen, id: string, bill: BillDetail): OpenBill {
  const block = () => el('div', { class: 'tp-budget' });
  const blocks = { budget: block(), budgetDrawn: null, order: block(), orderDrawn: null };
  // The empty `drawn` equals no JSON text, so the first paint always fills the body.
  const open = { id, head: el('div'), body: el('div', { class: 'tp-body' }), drawn: '', ...blocks };
  showInAside(screen, open.head, preview(screen, bill), open.body);
  // Must come after `showInAside`, which sets `screen.open` to null.
  screen.open = open;
  return open;
}

function paintBill(screen: Screen, open: OpenBill, { bill, moneyBack, accountCaution }: ShownBill): void {
  // Whether the person is asked stands in the listed row, not in the bill, so a bill that is not
  // among the loaded rows counts as not asked. It is not part of the comparison below either,
  // which is why the head is repainted each time.
  const askedOfMe = screen.bills.rows.some((listed) => listed.bill === bill.bill && listed.askedOfMe);
  repaint(
    open.head,
    asideHead(headWords(bill, askedOfMe), () => closeAside(screen)),
  );
  // Both blocks are painted on every read, even when the body stays as it is, and the rest does
  // not wait for them.
  void paintBudget(screen, open, bill);
  void paintOrder(screen, open, bill);
  const payableAt = bill.state === 'paying' ? null : payeeWaitOfBill(bill);
  // An unchanged body keeps its elements. A value missing from this key causes no redraw of its
  // own, so a new part of the body needs its input added here.
  const drawn = JSON.stringify([bill, payableAt, moneyBack, accountCaution]);
  if (drawn === open.drawn) return;
  open.drawn = drawn;
  // The budget and order blocks are put in again as the same elements, so what was painted into
  // them survives the refill. `refill` also keeps the keyboard in the aside when the pressed
  // button is gone.
  refill(
    screen,
    open.body,
    summary(bill),
    moneyBack &&
      banner({
        tone: 'warn',
        text: moneyBack,
        actions: button('Pay it again…', { onClick: () => void payAgain(screen.mcId, bill.bill) }),
      }),
    accountCaution && (bill.can.approve || bill.can.pay) && banner({ tone: 'warn', text: accountCaution }),
    bill.payreq && banner({ title: 'Tolvik payment request', text: requestNote(bill) }),
    review(bill),
    open.budget,
    open.order,
    decisions(bill),
    billActions(screen, bill, payableAt),
    factList(billFacts(bill)),
    history(bill),
  );
}

function summary(bill: BillDetail): HTMLElement {
  const { money, payee } = bill;
  // The chip of a payment request goes before the one on trust; a bill shows one of them at most.
  const trust = payreqBillChip(bill) ?? trustChip(bill);
  return stack(
    { gap: 2 },
    stack({ gap: 0 }, ivyMoney(money), payee.name ? strong(payee.name) : muted('The payee is not known yet')),
    row(
      { wrap: true },
      trust && chipOf(trust),
      money.due && chip(`Due ${dayWords(money.due)}`),
      payee.iban && chip(mono(ibanGrouped(payee.iban))),
    ),
  );
}

function review(bill: BillDetail): Content {
  const { ai } = bill;
  // A review with neither a summary nor a check counts as none, and the words for an unreviewed
  // bill are shown instead, if there are any.
  if (ai && (ai.summary || ai.checks.length > 0)) {
    const checks = el('ul', { class: 'tp-checks' }, ai.checks.map(checkLine));
    // A summary that merely says what one of the checks says is left out, so the sentence does not
    // stand there twice.
    const isRepeated = ai.checks.some((check) => checkWords(check) === ai.summary);
    return stack({ gap: 2 }, ai.summary && !isRepeated && el('p', {}, ai.summary), checks);
  }
  const text = unreviewedWords(bill);
  return text && banner({ text });
}

function checkLine(check: BillCheck): HTMLElement {
  const { text, tone } = VERDICT[check.verdict];
  const mark = icon(VERDICT_ICONS[check.verdict], { size: 14, label: text });
  return el('li', {}, toned(tone, mark), checkWords(check));
}

function decisions(bill: BillDetail): Content {
  const { infoNeeded, denied, payreq } = bill;
  const approved = approvalWords(bill);
  return [
    infoNeeded && banner({ tone: 'warn', title: 'Needs info', text: infoNeeded.what }),
    denied && banner({ tone: 'bad', title: payreq ? 'Declined' : 'Rejected', text: denied.reason }),
    approved && muted(approved),
  ];
}

function history(bill: BillDetail): Content {
  const lines = historyLines(bill).map((line) => muted(line));
  // Without lines the heading is left out as well.
  return lines.length > 0 && stack({ gap: 1 }, eyebrow('What happened'), lines);
}
