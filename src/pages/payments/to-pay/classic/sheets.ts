/** The sheets that ask for what a step on a bill needs. */
import type { AskablePerson } from '#core/payments/bills/client/people';
import { bridge } from '#pages/kit/bridge';
import { chip } from '#pages/kit/chip';
import { checkbox } from '#pages/kit/choice';
import { field, select, textArea, textInput } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { sheetNote } from '#pages/kit/sheets/card';
import { formSheet } from '#pages/kit/sheets/form';
import { promptText } from '#pages/kit/sheets/prompt';
import { eyebrow } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { DECLINE_WORDS } from '#pages/payments/requests/words';
import type { BillDetail } from '#shared/bills/detail';
import { joinPresent } from '#shared/text';
import { billTitle, plainMoney } from '../words';
import { act } from './act';
import { adviceOf } from './model';
import type { Screen } from './screen';

/**
 * Spread first into the options of each form sheet here, so a sheet can still set its own value
 * after it. The prompts for rejecting and for advice do not use it.
 */
const SHEET = { width: 440, busyLabel: 'Sending…' };

/** In the payer's own words; the requester reads each in theirs. */
const DECLINE_CATEGORIES: Record<keyof typeof DECLINE_WORDS, string> = {
  not_ours: 'Not our bill',
  wrong_amount: 'The amount is wrong',
  already_paid: 'Already paid',
  duplicate: 'A duplicate',
  other: 'Another reason',
};

/**
 * The answer has two parts: the category, which the requester is told, and a free reason for the
 * company's own records.
 */
export function declineSheet(screen: Screen, bill: BillDetail): void {
  const category = select(Object.entries(DECLINE_CATEGORIES).map(([value, label]) => ({ value, label })));
  const why = textArea({ placeholder: 'For your company’s records' });
  formSheet({
    ...SHEET,
    title: 'Decline this request',
    body: [
      field('What the requester is told', category),
      field('Why (kept here)', why),
      sheetNote(`${bill.payee.name ?? 'The requester'} hears only the reason you pick above.`),
    ],
    confirmLabel: 'Decline',
    danger: true,
    async onSubmit() {
      // Text of spaces only counts as empty. The reason then falls back to the label of the picked
      // category: nothing typed with `duplicate` picked gives "A duplicate".
      const reason = why.value.trim() || category.selectedOptions[0]?.label || 'Declined';
      const body = { decision: 'deny', category: category.value, reason };
      const refusal = await act(screen, bill, { action: 'decide', body, done: 'Declined — the requester is told' });
      // Where act gives no refusal, its empty answer is passed on as it is; any other becomes this
      // short sentence, which points to the message for the details.
      return refusal && 'It was not declined — see the message.';
    },
  });
}

/**
 * Sends the same `deny` decision as declineSheet, but without a category, since here the reason
 * itself is what the person who added the bill is told.
 */
export function rejectSheet(screen: Screen, bill: BillDetail): void {
  void promptText({
    title: 'Reject this bill',
    label: 'Why',
    message: 'The person who added it is told, with your reason.',
    confirmLabel: 'Reject',
    required: true,
    multiline: true,
    async onSubmit(reason) {
      const body = { decision: 'deny', reason };
      const refusal = await act(screen, bill, { action: 'decide', body, done: 'Rejected' });
      return refusal && 'It was not rejected — see the message.';
    },
  });
}

export function adviceSheet(screen: Screen, bill: BillDetail): void {
  void promptText({
    title: 'Your advice',
    label: 'What you think',
    message: 'Advice is shown to the approvers. It is not an approval.',
    confirmLabel: 'Send',
    required: true,
    multiline: true,
    async onSubmit(note) {
      // The kind of advice is not asked for: adviceOf derives it from the note, and the note goes
      // along unchanged.
      const body = { advice: adviceOf(note), note };
      const refusal = await act(screen, bill, { action: 'advice', body, done: 'Your advice is sent' });
      return refusal && 'It was not sent.';
    },
  });
}

/**
 * The choice is not returned but written into the caller's `picked` set, which the caller reads on
 * submit. With nobody to list, a note takes the place of the boxes and the set stays empty.
 */
function peopleByRole(people: AskablePerson[], picked: Set<string>): HTMLElement {
  if (people.length === 0) {
    return sheetNote(
      'Ask someone outside the company by e-mail below — they sign in with Tolvik to see this one bill.',
    );
  }
  // The set holds uids, so ticking a box and unticking it again leaves nothing behind.
  const tick = ({ uid, name, canApprove }: AskablePerson) =>
    row(
      {},
      checkbox(name, { onChange: (isTicked) => void (isTicked ? picked.add(uid) : picked.delete(uid)) }),
      canApprove && chip('can approve', 'ok'),
    );
  // The groups stand in the order in which each role first appears: people with roles A, B, A give
  // A with two members, then B with one.
  const groups = Map.groupBy(people, ({ role }) => role);
  return stack(
    {},
    [...groups].map(([role, members]) => stack({ gap: 1 }, eyebrow(role), members.map(tick))),
  );
}

export async function askSheet(screen: Screen, bill: BillDetail): Promise<void> {
  // A failed read counts as an empty list, so the sheet still opens and a guest can be asked by
  // e-mail. The person who asks is taken out.
  const people = (await bridge.billPeople(screen.mcId).catch(() => [])).filter(({ isMe }) => !isMe);
  // The read may outlast the visit, and a sheet must not open over another screen.
  if (screen.signal.aborted) return;
  const picked = new Set<string>();
  const guest = textInput({ type: 'email' });
  const note = textArea({ rows: 2, placeholder: 'What should they look at?' });
  formSheet({
    ...SHEET,
    title: `Ask about ${billTitle({ payeeName: bill.payee.name, invoiceNumber: bill.money.invoiceNumber })}`,
    body: [peopleByRole(people, picked), field('Someone outside the company (e-mail)', guest), field('Note', note)],
    confirmLabel: 'Ask',
    onSubmit() {
      const email = guest.value.trim();
      // Either a ticked colleague or a guest is enough. With neither, the sentence is returned and
      // act is not called.
      if (picked.size === 0 && !email) return 'Pick someone, or write an e-mail address.';
      // There is at most one guest, as there is one address field. A blank note is sent as null,
      // not as an empty string.
      const body = { people: [...picked], guests: email ? [{ email }] : [], note: note.value.trim() || null };
      return act(screen, bill, { action: 'ask', body, done: 'Asked — they get a notification' });
    },
  });
}

/**
 * The address field belongs to the supplier choice only and is shown and hidden with it. What was
 * typed there stays when the choice goes back to the submitter, so onSubmit looks at the choice
 * before it reads the address.
 */
export function infoSheet(screen: Screen, bill: BillDetail): void {
  const { isMe, label } = bill.createdBy;
  const missing = textArea({ placeholder: 'The signed delivery note, the PO number…' });
  const address = textInput({ type: 'email' });
  const addressField = field('The supplier’s e-mail', address);
  const from = select(
    [
      { value: 'submitter', label: isMe ? 'Me (I added it)' : `${label} (added it)` },
      { value: 'supplier', label: 'The supplier (a one-time upload link by e-mail)' },
    ],
    { onChange: (value) => addressField.toggleAttribute('hidden', value !== 'supplier') },
  );
  // The select starts on the submitter, and its onChange runs only on a change, so the field has
  // to be hidden by hand at first.
  addressField.hidden = true;
  formSheet({
    ...SHEET,
    title: 'What is missing',
    body: [field('What', missing), field('From', from), addressField],
    confirmLabel: 'Ask for it',
    onSubmit() {
      const what = missing.value.trim();
      // Naming the field ties the error to the box that has to be filled in.
      if (!what) return { error: 'Say what is missing.', field: missing };
      const email = from.value === 'supplier' && address.value.trim();
      // The email key is there only for a supplier with an address written. For the submitter,
      // `email` is false and the body is just what and from.
      const body = { what, from: from.value, ...(email && { email }) };
      return act(screen, bill, { action: 'info', body, done: 'Asked — the bill waits for it' });
    },
  });
}

export function duplicateSheet(screen: Screen, bill: BillDetail): void {
  // The choice is limited to the rows loaded in the current list, without the bill itself. When
  // that leaves none, a toast says so and no sheet opens.
  const others = screen.bills.rows.filter((other) => other.bill !== bill.bill);
  if (others.length === 0) {
    toast('Open the other bill’s list first — no other bill is on screen.');
    return;
  }
  const original = select(
    others.map((other) => ({
      value: other.bill,
      label: joinPresent([billTitle(other), plainMoney(other.amount, other.currency), other.invoiceNumber]),
    })),
  );
  formSheet({
    ...SHEET,
    title: 'A duplicate of',
    body: field('The bill it repeats', original),
    confirmLabel: 'Mark as duplicate',
    // The step is taken on the bill the sheet was opened for, which is the repeat; the picked one
    // goes in the body as the original.
    onSubmit: () =>
      act(screen, bill, { action: 'duplicate-of', body: { bill: original.value }, done: 'Marked as a duplicate' }),
  });
}
