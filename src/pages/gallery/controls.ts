/*
 * Builds the controls page as two columns of cards, where one function makes one card from fixed
 * sample values and hands back a finished element. controlsSection calls them in reading order and
 * decides which column a card falls in. No state is shared between the cards: what a callback does
 * is raise a toast, so a click or a drop shows that it arrived and changes no data. The values
 * that preselect an option are plain strings and have to match the value of an option, not its
 * label.
 */
import { Building2, Download, Layers, Pencil, Plus, RefreshCw, Ship, Trash2 } from 'lucide';
import { appIcon, wordMark } from '#pages/kit/brand';
import { button, iconButton, linkButton, markBusy } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip, countBadge, statusDot } from '#pages/kit/chip';
import { checkbox, radioGroup, toggle } from '#pages/kit/choice';
import { copyButton } from '#pages/kit/copy-button';
import { dropZone } from '#pages/kit/drop-zone';
import type { Content } from '#pages/kit/el';
import { affixed, amountInput, codeInput, field, fieldGrid, select, textArea, textInput } from '#pages/kit/field';
import { divider, grid, row, stack } from '#pages/kit/layout';
import { segmented, tabs } from '#pages/kit/tabs';
import { keyCap, muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';

/**
 * Takes no parameters although the section list calls draw with a surface; TypeScript accepts a
 * function that ignores trailing arguments. A card that needs the abort signal or the Escape key
 * would need that parameter added here.
 */
export function controlsSection(): Content {
  return grid(
    { columns: 2, align: 'start' },
    stack({ gap: 4 }, buttons(), fields(), entries()),
    stack({ gap: 4 }, choices(), views(), chips(), brand()),
  );
}

function buttons(): HTMLElement {
  // The button is built first and then passed to markBusy, whose result is not used, so the
  // element kept here is the one that goes into the second row.
  const busy = button('Send');
  markBusy(busy, 'Sending…');
  return card(
    { title: 'Buttons' },
    row(
      { wrap: true },
      button('New payment', { kind: 'primary', icon: Plus }),
      button('Export', { icon: Download }),
      button('Cancel'),
      button('Refresh', { kind: 'quiet', icon: RefreshCw }),
      button('Remove…', { kind: 'caution' }),
      button('Remove', { kind: 'danger' }),
    ),
    row(
      { wrap: true },
      busy,
      button('Approve', { disabled: true }),
      button('Small', { size: 'small' }),
      iconButton(Pencil, 'Edit'),
      iconButton(Trash2, 'Delete'),
      copyButton('MT84MALT011000012345MTLCAST001S', { what: 'IBAN' }),
      linkButton('Open the company card', () => toast('A link is a button that reads as text')),
      keyCap('⌘K'),
    ),
  );
}

function fields(): HTMLElement {
  // The select below starts on 'berth', which is the value of the second option, so it opens on
  // "Berthing and port fees" and not on the first entry.
  const categories = [
    { value: 'fuel', label: 'Fuel' },
    { value: 'berth', label: 'Berthing and port fees' },
  ];
  return card(
    { title: 'Fields' },
    fieldGrid(
      2,
      field('Pay to', textInput({ placeholder: 'e.g. Port Vauban' }), { hint: 'The name on the account.' }),
      field('IBAN', textInput({ value: 'MT84 MALT 0110 0001', mono: true, attributes: { 'aria-invalid': 'true' } })),
      field('Amount', affixed(amountInput({ value: '12,480.00' }), { end: 'EUR' })),
      field('Due', textInput({ type: 'date', value: '2026-10-19' })),
      field('Category', select(categories, { value: 'berth' })),
      field('Reference', textInput({ value: 'INV-2026-0412', readOnly: true })),
      field('Note', textArea({ placeholder: 'What is it for?', rows: 2 }), { wide: true }),
    ),
  );
}

/**
 * The code field starts with three of its six characters, so it shows a half-typed code rather
 * than an empty or a finished one.
 */
function entries(): HTMLElement {
  return card(
    { title: 'Codes and files' },
    field('One-time code', codeInput({ value: '481', maxLength: 6 })),
    dropZone({
      title: 'Drop invoices or receipts',
      hint: 'PDF or pictures, or click to choose',
      // Names are joined with a comma, so dropping a.pdf and b.png gives "Dropped a.pdf, b.png".
      // The files are not read or kept.
      onFiles: (files) => toast(`Dropped ${files.map((file) => file.name).join(', ')}`),
      onChoose: () => toast('The file dialog opens here'),
    }),
  );
}

function choices(): HTMLElement {
  // Plain options for the compact radio group; its preselected 'week' refers to the value here, so
  // renaming one means renaming the other.
  const periods = [
    { value: 'week', label: 'Weekly' },
    { value: 'month', label: 'Monthly' },
  ];
  // These options carry a hint and an icon as well, which is what the second radio group, drawn
  // with cards set, has to show beyond a label.
  const kinds = [
    { value: 'vessel', label: 'Vessel', hint: 'Owns or runs a yacht.', icon: Ship },
    { value: 'shore', label: 'Shore-based', hint: 'Works from an office.', icon: Building2 },
    { value: 'holding', label: 'Holding', hint: 'Owns other companies.', icon: Layers },
  ];
  return card(
    { title: 'Choices' },
    grid(
      { columns: 3 },
      stack({ gap: 2 }, checkbox('Receipts', { checked: true }), checkbox('Invoices')),
      radioGroup(periods, { label: 'How often', value: 'week' }),
      stack({ gap: 2 }, toggle('Approvals', { checked: true }), toggle('Reminders')),
    ),
    divider(),
    radioGroup(kinds, { label: 'Kind of company', value: 'vessel', cards: true }),
  );
}

function views(): HTMLElement {
  // One handler serves both the tabs and the segments. It repeats the value it is given, so the
  // lower-case 'quarter' may appear in the toast where the control reads "Quarter".
  const onChange = (value: string) => toast(`Showing ${value}`);
  // The last lane has no count on purpose of contrast: two tabs carry a number, and 'Paid' shows
  // how a tab looks beside them without one.
  const lanes = [
    { value: 'open', label: 'To pay', count: 12 },
    { value: 'waiting', label: 'Waiting', count: 3 },
    { value: 'paid', label: 'Paid' },
  ];
  // Values come from the labels in lower case, 'Quarter' becoming 'quarter', and so the segments
  // below preselect with the lower-case word.
  const spans = ['Month', 'Quarter', 'Year'].map((label) => ({ value: label.toLowerCase(), label }));
  return card(
    { title: 'Tabs and segments' },
    tabs(lanes, { label: 'Bills', value: 'open', onChange }),
    segmented(spans, { label: 'Period', value: 'quarter', onChange }),
  );
}

function chips(): HTMLElement {
  return card(
    { title: 'Chips, counts and dots' },
    row(
      { wrap: true },
      chip('Draft'),
      chip('Documented', 'ok'),
      chip('Partial', 'warn'),
      chip('Missing', 'bad'),
      chip('Sending', 'busy', { dot: true }),
      chip('Needs you', 'accent'),
      countBadge(4, 'accent'),
      countBadge(28),
      statusDot('ok', 'Up to date'),
      statusDot('warn', 'Needs attention'),
    ),
  );
}

function brand(): HTMLElement {
  // The words are stacked first so that the row below treats the mark and its caption as one item
  // beside the icon.
  const words = stack(
    { gap: 1 },
    wordMark({ edition: 'Thistlecomb', size: 22 }),
    muted('The word mark and the app icon'),
  );
  return card({}, row({ gap: 4 }, appIcon(56), words));
}
