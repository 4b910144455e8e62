/** A box's own life: opening, renaming, handing over and closing it, and saving one of its months. */
import { bridge } from '#pages/kit/bridge';
import { field, select, textInput } from '#pages/kit/field';
import { cashMoney } from '#pages/kit/format';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { promptText } from '#pages/kit/sheets/prompt';
import { toast } from '#pages/kit/toast';
import { storedHolder } from '#pages/navigation/stored';
import { SERVICE_NAME } from '#shared/addresses';
import { range } from '#shared/collections';
import { addMonths, dayParts, localDay, monthOf } from '#shared/days';
import { plural } from '#shared/text';
import { longMonthText } from '#shared/written-days';
import { answerOf } from '../answers';
import { typedCurrency } from '../exchange-rate';
import { peopleOf } from '../people';
import { type BookDesk, type BoxDesk, cashSheet, send } from './form';

/** This one and a year of them before it. */
const MONTHS_OFFERED = 13;
/** Before this day of a month, the one just ended is the one that people want. */
const MONTH_TURNS_ON = 10;

export function openBoxSheet(desk: BookDesk): void {
  const { mcId, book } = desk;
  // EUR is filled in only for the first box. With a box already there the field starts empty,
  // since each currency has one box.
  const code = textInput({ placeholder: 'EUR', maxLength: 3, value: book.boxes.length === 0 ? 'EUR' : '' });
  const name = textInput({ placeholder: book.name });
  cashSheet({
    title: 'Open a cash box',
    note: 'One box per currency. It starts at zero; a top-up from the bank or a count fills it.',
    confirmLabel: 'Open the box',
    body: [field('Currency', code), field('Name (optional)', name)],
    onSubmit() {
      // Checks the form only: " usd " becomes "USD" and "US" gives null, but any three letters
      // pass.
      const currency = typedCurrency(code.value);
      if (!currency) return { error: 'Type the currency, e.g. EUR', field: code };
      const write = bridge.cashBoxCreate(mcId, { currency, name: name.value.trim() });
      // Makes the new box the wanted one, so that the next read shows it instead of the box from
      // which the sheet was opened.
      return send(desk, write, ({ id }) => id && desk.choose(id));
    },
  });
}

/**
 * Gives undefined both for a failed read and for a box that is no longer in the book.
 */
async function nameNow({ mcId, box }: BoxDesk): Promise<string | undefined> {
  const read = await answerOf(bridge.cashBook(mcId));
  return read.ok ? read.book.boxes.find(({ id }) => id === box.id)?.name : undefined;
}

export async function renameSheet(desk: BoxDesk): Promise<void> {
  // The name that the person was looking at. It is sent along with the new one, so the service can
  // tell which name the change started from.
  let opened = desk.box.name;
  await promptText({
    title: 'Rename the box',
    label: 'Name',
    value: desk.box.name,
    placeholder: 'Safe — bridge',
    required: true,
    async onSubmit(name) {
      const problem = await send(desk, bridge.cashBoxRename(desk.mcId, desk.box.id, name, opened));
      // After a problem the next try starts from the name as it is now. If the sheet opened on
      // "Safe" and the box has become "Bridge" since, the second try sends "Bridge". When the name
      // cannot be read, the earlier one stays.
      if (problem) opened = (await nameNow(desk)) ?? opened;
      return problem;
    },
  });
}

/**
 * Reads the people before opening, since without somebody else to choose there is no use in a
 * sheet.
 */
export async function keeperSheet(desk: BoxDesk): Promise<void> {
  const { mcId, box } = desk;
  const members = await peopleOf(mcId);
  if (members.error) return toast(members.error, { tone: 'error' });
  // The present keeper stays in the list even without the ability to keep a box, so that the
  // select has an option for its starting value.
  const keepers = members.people.filter(({ isKeeper, uid }) => isKeeper || uid === box.keeper);
  const people = keepers.map(({ uid, name }) => ({ value: uid, label: name }));
  // `every` is also true for an empty list, so this covers both nobody at all and nobody but the
  // present keeper.
  if (people.every(({ value }) => value === box.keeper)) {
    return toast('Nobody to hand over to — ask a manager to let the person keep the cash book in People', {
      tone: 'error',
    });
  }
  const keeper = select(people, { value: box.keeper, placeholder: 'Choose…' });
  cashSheet({
    title: `Hand ${box.name} over`,
    note: 'One keeper at a time. The hand-over is recorded.',
    confirmLabel: 'Hand over',
    body: field('New keeper', keeper),
    // The select starts on the present keeper, so the sheet asks for a choice until another person
    // is picked.
    why: () => (!keeper.value || keeper.value === box.keeper ? 'Choose the new keeper' : null),
    onSubmit: () => send(desk, bridge.cashBoxKeeper(mcId, box.id, keeper.value)),
  });
}

/**
 * Money left in the box does not prevent closing; it only changes the question. Declining the
 * question leaves everything as it was.
 */
export async function closeBox({ mcId, box, reload }: BoxDesk): Promise<void> {
  const message =
    box.balanceMinor === 0
      ? 'Its entries stay readable. Nothing more can be written in it.'
      : `It still holds ${cashMoney(box.balanceMinor, box.currency)}. Count it and return the cash to the bank first, or close it as it is — its entries stay readable.`;
  if (!(await confirmSheet({ title: `Close ${box.name}?`, message, confirmLabel: 'Close the box', danger: true })))
    return;
  const answer = await answerOf(bridge.cashBoxClose(mcId, box.id));
  if (!answer.ok) toast(answer.error, { tone: 'error' });
  // Runs after a refusal too, as the box may have changed since it was drawn.
  await reload();
}

/**
 * Place 0 is the current month and place 1 the one before. On 9 March the choice starts at
 * February, on 10 March at March.
 */
function monthSelect(today: string): HTMLSelectElement {
  const months = range(MONTHS_OFFERED).map((back) => {
    const day = addMonths(today, -back);
    return { value: monthOf(day), label: longMonthText(day) };
  });
  return select(months, { value: months[dayParts(today).date < MONTH_TURNS_ON ? 1 : 0]?.value });
}

/**
 * The sheet stays open with the sentence when saving fails, and the month is read at the moment of
 * saving.
 */
export function pdfSheet({ mcId, box }: BoxDesk): void {
  const month = monthSelect(localDay());
  cashSheet({
    title: 'Month-end cash book',
    note: 'A signed PDF in the statement format: the month’s entries, the opening and closing balance, a QR to verify it.',
    confirmLabel: 'Save the PDF',
    body: field('Month', month),
    async onSubmit() {
      const answer = await answerOf(bridge.cashBookPdf(mcId, box.id, month.value, await storedHolder(mcId)));
      // A cancelled save is no failure: it ends like a success, but without a toast.
      if (!answer.ok) return answer.error === 'cancelled' ? null : answer.error;
      const { lines, notCertified: why } = answer;
      // A missing certificate does not undo the save, so the toast says "Saved" either way and
      // adds the reason when there is one.
      toast(why ? `Saved — not certified by ${SERVICE_NAME}: ${why}` : `Saved · ${plural(lines, 'entry', 'entries')}`);
      return null;
    },
  });
}
