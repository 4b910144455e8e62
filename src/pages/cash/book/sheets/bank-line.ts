/** Topping a box up from a withdrawal, and returning its cash to the bank. */
import type { LinkedLines } from '#core/cash/book/linked-lines';
import { bridge } from '#pages/kit/bridge';
import { radioGroup } from '#pages/kit/choice';
import { el } from '#pages/kit/el';
import { fmtMoney } from '#pages/kit/format';
import { emptyState } from '#pages/kit/states';
import type { StoredTransaction } from '#shared/bank-records';
import type { BankLineKind } from '#shared/cash/move-kinds';
import { txnKey } from '#shared/txn-key';
import { bankLineOffer } from '../bank-line-offer';
import { dayLabel } from '../words';
import { type BoxDesk, cashSheet, send } from './form';

/**
 * Far more lines are read than offered, because the filters below run only after the answer has
 * come and may drop many of them.
 */
const LINES_READ = 400;
const LINES_OFFERED = 40;

/**
 * `none` is the text for an empty list; the other words go to the sheet as they are, which is why
 * the caller splits `none` off.
 */
function wordsOf({ book, box }: BoxDesk, kind: BankLineKind) {
  if (kind === 'top_up') {
    return {
      title: `Top up ${box.name}`,
      note: 'Pick the cash withdrawal. The bank line then shows that the cash went into the box.',
      confirmLabel: 'Move into the box',
      none: `No cash withdrawal in ${box.currency} waits in the bank lines. A Cash & ATM line from the bank offers “Move into ${book.name}” in its ⋯ menu too.`,
    };
  }
  return {
    title: 'Return cash to the bank',
    note: 'Pick the deposit at the bank. The box goes down by its amount.',
    confirmLabel: 'Came from the box',
    none: `No cash paid into the bank in ${box.currency} waits in the bank lines.`,
  };
}

/** Newest first. */
async function waitingLines({ mcId, box }: BoxDesk, kind: BankLineKind): Promise<StoredTransaction[]> {
  // Among all that is paid in a season, a withdrawal of last month would be too far down.
  const filter = kind === 'top_up' ? { direction: 'out', category: 'Cash & ATM' } : { direction: 'in' };
  // Neither read needs the other, so they run side by side. Each has its own `catch`, so one
  // failing does not reject the pair.
  const [stored, linked] = await Promise.all([
    bridge.bankStoredTransactions(mcId, { page: 1, limit: LINES_READ, scope: 'company', filter }).catch(() => null),
    bridge.cashLinkedLines(mcId).catch((): LinkedLines => ({})),
  ]);
  // A line needs an id to be booked and must not be linked already. The key uses the line's own
  // company where it has one, else the current one. The cut to 40 comes last, so that only lines
  // fit for this box count towards it.
  return (stored?.transfers ?? [])
    .filter((line) => line.id !== null && !linked[txnKey(line.bankMc ?? mcId, line.id)])
    .filter((line) => bankLineOffer(line, [box])?.kind === kind)
    .slice(0, LINES_OFFERED);
}

/**
 * The value is the place in the list, as a radio button can only hold text. The sign of the amount
 * is dropped because the sheet's title already tells the direction.
 */
function choiceOf({ date, merchant, partnerName, typeLabel, amount, currency }: StoredTransaction, place: number) {
  const label = `${dayLabel(date)} · ${merchant || partnerName || typeLabel || 'Bank line'}`;
  return { value: String(place), label, hint: fmtMoney(Math.abs(amount), currency) };
}

/**
 * Waits for the lines before opening, so the sheet has either its choices or the empty text from
 * the start.
 */
export async function bankLineSheet(desk: BoxDesk, kind: BankLineKind): Promise<void> {
  const { mcId, box } = desk;
  const { none, ...words } = wordsOf(desk, kind);
  const lines = await waitingLines(desk, kind);
  let chosen: StoredTransaction | undefined;
  const choices = radioGroup(lines.map(choiceOf), {
    label: 'Bank lines',
    cards: true,
    onChange(place) {
      // Turns the place back into its line: "2" gives `lines[2]`, which is right only because the
      // choices were made from this same list in the same order.
      chosen = lines[Number(place)];
    },
  });

  cashSheet({
    ...words,
    body: lines.length > 0 ? el('div', { class: 'cb-lines' }, choices) : emptyState({ text: none, compact: true }),
    onSubmit() {
      // A returned sentence is the problem to show. With an empty list nothing could have been
      // picked, so it reads differently.
      if (!chosen) return lines.length > 0 ? 'Pick the bank line' : 'Nothing to pick yet';
      // The company falls back in the same way as in the key above, so the line is booked under
      // the identity by which it was checked.
      return send(desk, bridge.cashBankLine(mcId, box.id, chosen.bankMc ?? mcId, String(chosen.id), kind));
    },
  });
}
