/*
 * Offers a button for each kind of layer that can lie over a screen: sheets, prompts, a drawer,
 * popovers, menus, an overlay and toasts. layersSection lays out the buttons, and the functions
 * below open one layer each and report the outcome with a toast. Work that would take time is
 * played by a fixed wait, and nothing is sent, renamed or deleted. Some layers open others from
 * inside, so stacking can be tried too.
 */
import { Copy, FileText, Pencil, Trash2 } from 'lucide';
import { amount } from '#pages/kit/amount';
import { button } from '#pages/kit/button';
import { card, figure } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { openDrawer } from '#pages/kit/drawer';
import type { Content } from '#pages/kit/el';
import { affixed, amountInput, field, fieldGrid, select, textInput } from '#pages/kit/field';
import { dayWord } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import { divider, row, stack } from '#pages/kit/layout';
import { delay } from '#pages/kit/lifetime';
import { type MenuEntry, menuButton } from '#pages/kit/menu';
import { openPopover } from '#pages/kit/popover';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { formSheet } from '#pages/kit/sheets/form';
import { promptSecret, promptText } from '#pages/kit/sheets/prompt';
import { emptyState } from '#pages/kit/states';
import { type Surface, sheetSurface, showProgressOverlay } from '#pages/kit/surfaces';
import { muted, prose } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { sleep } from '#shared/clock';
import { typedMinor } from '#shared/typed-amount';

/**
 * Shared by the progress overlay and the payment form, in milliseconds: long enough to see the
 * busy state.
 */
const PRETEND_WORK_MS = 1500;

export function layersSection(surface: Surface): Content {
  // Makes it visible when an Escape press gets as far as the screen itself.
  surface.onEscape(() => toast('Escape reached the screen'));
  // Drops whatever open returns, so the button sees neither the promise nor its failure, and open
  // gets no arguments. Handlers that need the clicked element, or whose rejection should reach the
  // button as in 'Failing action', are given to button directly.
  const opener = (label: string, open: () => unknown) => button(label, { onClick: () => void open() });
  const hold = () => {
    const overlay = showProgressOverlay('Matching documents to payments…');
    // The wait is tied to the signal of this surface and not left to a bare timer; the overlay is
    // taken away in its callback.
    delay(surface.signal, PRETEND_WORK_MS, () => overlay.remove());
  };
  // Needs the clicked button as its anchor, which is why it does not go through opener.
  const explain = (anchor: HTMLElement) =>
    openPopover(anchor, prose('A popover holds a few words or a few controls.'), { label: 'About popovers' });
  return stack(
    { gap: 4 },
    card(
      { title: 'Sheets' },
      row(
        { wrap: true },
        opener('Form', openPayment),
        opener('Question', askToRemove),
        opener('Text', askForName),
        opener('Secret', () =>
          promptSecret({ title: 'Unlock the vault', message: 'It stays on this Mac.', label: 'Passphrase' }),
        ),
        opener('Drawer', openDetails),
        opener('Sheet surface', openStatements),
        opener('Progress overlay', hold),
      ),
    ),
    card(
      { title: 'Menus and messages' },
      row(
        { wrap: true },
        menuButton('Menu', menuEntries),
        button('Form with a reason', { onClick: openSendBack }),
        button('Popover', { onClick: explain }),
        opener('Toast', () => toast('Payment sent to Port Vauban')),
        button('Failing action', { onClick: () => Promise.reject(new Error('The bank did not answer')) }),
      ),
    ),
  );
}

/**
 * Passed around as a function and not as a list, so the main menu and the one inside the payment
 * sheet can each build their own entries. The entries show the variants: disabled, with a hint,
 * checked and unchecked, under a heading, and marked as dangerous.
 */
function menuEntries(): MenuEntry[] {
  const item = (label: string) => ({ label, onSelect: () => toast(`Chose ${label}`) });
  return [
    { ...item('Rename…'), icon: Pencil },
    { ...item('Documents…'), icon: FileText, disabled: true },
    { ...item('Copy reference'), icon: Copy, hint: '⌘C' },
    'separator',
    { heading: 'Order' },
    { ...item('Newest first'), checked: true },
    { ...item('Largest first'), checked: false },
    'separator',
    { ...item('Remove…'), icon: Trash2, danger: true },
  ];
}

function openPayment(): void {
  // Held outside the form body because onSubmit reads its value and also names it as the field at
  // fault.
  const sum = amountInput({ placeholder: '0.00' });
  const send = async () => {
    await sleep(PRETEND_WORK_MS);
    toast('Payment sent');
  };
  formSheet({
    title: 'New payment',
    note: 'The owner approves it before it leaves.',
    body: fieldGrid(
      2,
      field('Pay to', textInput({ value: 'Port Vauban' })),
      field('From', select(['Operating', 'Reserve'].map((value) => ({ value, label: value })))),
      field('Amount', affixed(sum, { end: 'EUR' })),
      field('Reference', textInput({ placeholder: 'Optional' })),
    ),
    aside: [
      menuButton('More', menuEntries, { kind: 'quiet' }),
      button('Discard…', { kind: 'quiet', onClick: askToRemove }),
    ],
    confirmLabel: 'Send for approval',
    busyLabel: 'Sending…',
    // Returns either the promise of send or, at once, an object with the error and its field. The
    // test is for a falsy result, so an amount of zero is turned down just like text that yields
    // no amount.
    onSubmit: () => (typedMinor(sum.value, 'EUR') ? send() : { error: 'Type the amount to pay.', field: sum }),
  });
}

/**
 * Used from the section, from inside the payment form and from the statements sheet, so the
 * question can appear over another sheet. The answer picks the toast and does nothing else.
 */
async function askToRemove(): Promise<void> {
  const message = 'The draft is deleted from this Mac. Nothing has been sent to the bank.';
  const yes = await confirmSheet({ title: 'Discard this draft?', message, confirmLabel: 'Discard', danger: true });
  toast(yes ? 'Discarded' : 'Kept');
}

async function askForName(): Promise<void> {
  // The comparison is exact: "Aurora" is refused by a rejected promise, while "aurora" goes
  // through.
  const onSubmit = async (text: string) => {
    if (text === 'Aurora') throw new Error('Another company has this name.');
  };
  const name = await promptText({ title: 'Rename the company', label: 'Name', required: true, onSubmit });
  // Compared with null rather than tested for falsiness, so an empty string would not be mistaken
  // for a prompt that was left without an answer.
  toast(name === null ? 'Not renamed' : `Renamed to ${name}`);
}

function openDetails(): void {
  openDrawer({
    title: 'Port Vauban',
    subtitle: `Card payment · ${dayWord('2026-10-19')}`,
    body: [
      figure({ label: 'Paid', value: amount(-12_480, 'EUR'), large: true }),
      divider(),
      keyValues([
        ['Account', 'Operating · EUR'],
        ['Category', 'Berthing'],
        ['Documents', chip('Documented', 'ok')],
      ]),
    ],
    footer: button('Open the invoice', { icon: FileText }),
  });
}

/**
 * The surface comes back empty, and its actions, body and footer are filled afterwards through
 * three separate containers.
 */
function openStatements(): void {
  const surface = sheetSurface({
    title: 'Statements',
    chip: 'Beta',
    subtitle: 'Signed by this Mac',
    width: 820,
    height: 520,
  });
  // 'Another' calls this same function, so sheets can be piled up as deep as one likes.
  surface.actions.append(button('Another', { onClick: openStatements }), button('Ask', { onClick: askToRemove }));
  surface.root.append(
    emptyState({ icon: FileText, title: 'No statements yet', text: 'Issued statements are kept here.' }),
  );
  surface.footer.append(muted('Nothing issued in 2026'), button('Issue a statement', { kind: 'primary' }));
}

function openSendBack(): void {
  // Kept in a constant so that why can read the current text each time it is asked.
  const note = textInput();
  formSheet({
    eyebrow: 'Order 2026-041',
    title: 'Send it back',
    body: field('What should change', note),
    confirmLabel: 'Send back',
    // Gives null when there is nothing to object to, otherwise the words that say what is missing.
    // Spaces alone are trimmed away and count as empty.
    why: () => (note.value.trim() ? null : 'Say what should change'),
    onSubmit: () => null,
  });
}
