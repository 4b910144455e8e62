/** What a person may do with a book, a box and a move. */
import type { CashMove } from '#core/cash/book/records';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import type { Child } from '#pages/kit/el';
import { type MenuItem, menuButton } from '#pages/kit/menu';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { promptText } from '#pages/kit/sheets/prompt';
import { toast } from '#pages/kit/toast';
import { joinPresent } from '#shared/text';
import { answerOf } from './answers';
import { bankLineSheet } from './sheets/bank-line';
import { closeBox, keeperSheet, openBoxSheet, pdfSheet, renameSheet } from './sheets/box';
import { countSheet } from './sheets/count';
import { exchangeSheet } from './sheets/exchange';
import { type BookDesk, type BoxDesk, send } from './sheets/form';
import { advanceSheet, spendSheet } from './sheets/moves';
import { doubleWords, doubtOf, mayWrite, voidNote } from './words';

/**
 * The key is the label on screen, and the order of the entries is the order in which they are
 * shown. Each act needs a desk with a box.
 */
type Acts = Record<string, (desk: BoxDesk) => unknown>;

const EVERYDAY: Acts = {
  'Top up': (desk) => bankLineSheet(desk, 'top_up'),
  Spend: (desk) => spendSheet(desk, 'expense'),
  Count: countSheet,
  Exchange: exchangeSheet,
};

const RARER: Acts = {
  'Advance to crew…': (desk) => advanceSheet(desk, 'advance'),
  'Advance returned…': (desk) => advanceSheet(desk, 'advance_back'),
  'Return to the bank…': (desk) => bankLineSheet(desk, 'return'),
  'Refund in…': (desk) => spendSheet(desk, 'refund_in'),
};

const OF_THE_BOX: Acts = { 'Rename the box…': renameSheet, 'Hand over to…': keeperSheet, 'Close the box…': closeBox };

/**
 * Without a box on the desk the one possible entry is opening one. With a box that the person may
 * not write in, the PDF remains, and opening another is added for whoever may create.
 */
function moreEntries(desk: BookDesk | BoxDesk): MenuItem[] {
  const opening = { label: 'Open a box in another currency…', onSelect: () => openBoxSheet(desk) };
  const ofBook = desk.book.can.create ? [opening] : [];
  if (!('box' in desk)) return ofBook;
  const writes = mayWrite(desk.box);
  // Spreading false adds nothing. The rest keeps its order: the rarer moves, the PDF, then what
  // changes the box itself.
  const acts: Acts = { ...(writes && RARER), 'Month-end PDF…': pdfSheet, ...(writes && OF_THE_BOX) };
  return [...Object.entries(acts).map(([label, act]) => ({ label, onSelect: () => act(desk) })), ...ofBook];
}

/** A button that looks the same outlives a repaint, so each asks for the desk only when it is pressed. */
export function headerActions(current: () => BookDesk | BoxDesk): Child[] {
  const desk = current();
  const keyed = (key: string) => ({ attributes: { 'data-key': key } });
  // The current desk decides which buttons are drawn; the label doubles as the key that tells them
  // apart.
  const everyday = Object.entries('box' in desk && mayWrite(desk.box) ? EVERYDAY : {}).map(([label, act]) =>
    button(label, {
      ...keyed(label),
      onClick() {
        // By the time of the press the desk may have no box any more, and then nothing happens.
        const pressed = current();
        return 'box' in pressed && act(pressed);
      },
    }),
  );
  // On a desk without a box opening one is the main thing to do, so it gets a button of its own
  // besides its entry under More.
  const isFirstBox = !('box' in desk) && desk.book.can.create;
  return [
    ...everyday,
    moreEntries(desk).length > 0 && menuButton('More', () => moreEntries(current()), keyed('More')),
    isFirstBox && button('Open a box', { kind: 'primary', onClick: () => openBoxSheet(current()) }),
  ];
}

/**
 * Asks once more if the entries cast doubt on the difference, then approves it and tells the
 * outcome. Closing the question without a yes leaves the move undecided.
 */
export async function approveDifference({ mcId, box, moves, reload }: BoxDesk, move: CashMove): Promise<void> {
  // A message when other entries may explain the difference, for example an expense entered after
  // the count; null goes straight to the approval.
  const message = doubtOf(move, moves);
  const isSure =
    !message ||
    (await confirmSheet({
      title: 'Post the difference all the same?',
      message,
      confirmLabel: 'Post it',
      danger: true,
    }));
  if (!isSure) return;
  const answer = await answerOf(bridge.cashMoveDecide(mcId, box.id, move.id, 'approve'));
  if (answer.ok) toast('Approved — the difference is posted');
  else toast(answer.error, { tone: 'error' });
  // Runs after a refusal too, so that the page shows how the book stands now and not the state the
  // person acted on.
  await reload();
}

/**
 * Takes the same call as an approval but with a required reason, and hands the sending to send(),
 * whose result is what the prompt gets back.
 */
export async function declineDifference(desk: BoxDesk, move: CashMove): Promise<void> {
  const { mcId, box } = desk;
  await promptText({
    title: 'Decline the difference',
    label: 'Why',
    confirmLabel: 'Decline',
    required: true,
    // The reason reaches the bridge as it comes from the prompt, and the toast is passed as a
    // callback to send().
    onSubmit: (reason) =>
      send(desk, bridge.cashMoveDecide(mcId, box.id, move.id, 'decline', reason), () => toast('Declined')),
  });
}

export async function voidMove(desk: BoxDesk, move: CashMove): Promise<void> {
  const { mcId, book, box, moves } = desk;
  // The words about a possible double come first, when there are any, because they help to tell
  // which of two like entries should go; the note on voiding follows.
  await promptText({
    title: 'Void this entry',
    message: joinPresent([doubleWords(move, moves, box, book.approveOver), voidNote(move, box.currency)], ' '),
    label: 'Why',
    confirmLabel: 'Void',
    required: true,
    onSubmit: (reason) => send(desk, bridge.cashMoveVoid(mcId, box.id, move.id, reason)),
  });
}
