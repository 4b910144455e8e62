/** The controls of the payment form, and where they stand. */
import { Paperclip } from 'lucide';
import { button } from '#pages/kit/button';
import { checkbox } from '#pages/kit/choice';
import { el, flag } from '#pages/kit/el';
import { amountInput, field, fieldGrid, select, textInput } from '#pages/kit/field';
import { part, row, stack } from '#pages/kit/layout';
import type { PaymentType } from '#shared/payment-draft';
import { joinPresent } from '#shared/text';
import {
  accountWords,
  acctKey,
  type FormTexts,
  FREQ_LABELS,
  otherBankKey,
  ownAccountWords,
  payBlock,
  paysToIban,
  TYPE_LABELS,
} from './model';
import type { Opening } from './opening';

/**
 * Taken from what `makeControls` returns, so a control added there is known here without a second
 * list.
 */
export type Controls = ReturnType<typeof makeControls>;

export const NO_COUNTRY = 'Country: — (set from the IBAN)';

/**
 * Keyed by the fields of `FormTexts`: a text added to the form's model does not compile until it
 * has an input here.
 */
function textInputs(): Record<keyof FormTexts, HTMLInputElement> {
  return {
    uid: textInput({ placeholder: 'Tolvik UID — optional' }),
    name: textInput({ placeholder: 'Beneficiary name' }),
    iban: textInput({ placeholder: 'Beneficiary IBAN', mono: true }),
    bic: textInput({ placeholder: 'BIC / SWIFT (auto-filled from IBAN)' }),
    bank: textInput({ placeholder: 'Beneficiary bank (auto-filled from IBAN)' }),
    address: textInput({ placeholder: 'Beneficiary address' }),
    city: textInput({ placeholder: 'City' }),
    zip: textInput({ placeholder: 'Postcode' }),
    recipient: textInput({ placeholder: 'Recipient Tolvik account number', mono: true }),
    start: textInput({ type: 'date' }),
    end: textInput({ type: 'date' }),
    amount: amountInput({ placeholder: 'Amount' }),
    currency: textInput({ placeholder: 'Currency' }),
    reference: textInput({ placeholder: 'Reference / narrative' }),
  };
}

function option(value: string, label: string, disabled = false): HTMLOptionElement {
  return el('option', { value, disabled: flag(disabled) }, label);
}

/**
 * Lists the accounts to pay from. Accounts of the paying bank have `acctKey` values and those of
 * other banks have `otherBankKey` values; the sheet tells from the value that another bank was
 * chosen. Both kinds must keep their form for that to work.
 */
function fromList({ sources, accounts, payMc, isRecorded }: Opening): HTMLSelectElement {
  const own = accounts.map((account) => option(acctKey(account), ownAccountWords(account)));
  // At another bank a recorded payment would become a second one, under a new key.
  if (sources.length < 2 || isRecorded) return el('select', {}, own);
  const groups = sources.map((source) => {
    const label = source.bankName;
    // The group of the bank that the sheet is open for. Its accounts come from the opening and not
    // from the source, so they carry the keys that the form reads.
    if (source.mcId === payMc) {
      // Without accounts the group still appears, with one disabled line that says what to do,
      // rather than leaving the bank out unexplained.
      return el(
        'optgroup',
        { label },
        own.length > 0 ? own : option('', `No accounts yet — connect ${label} first`, true),
      );
    }
    // Null when the bank can be paid from. Otherwise it holds words that are added to the group's
    // label, and the accounts under it are shown but cannot be chosen.
    const block = payBlock(source);
    const theirs = source.accounts.map((each) =>
      option(otherBankKey(source, each), accountWords(each), block !== null),
    );
    // Another bank without accounts gives false here, and so no group.
    return theirs.length > 0 && el('optgroup', { label: joinPresent([label, block], ' — ') }, theirs);
  });
  return el('select', {}, groups);
}

/**
 * The status role makes a screen reader announce words that are put in later, so a line is made at
 * the start even when it is still empty.
 */
function noteLine(words?: string): HTMLElement {
  return el('div', { class: 'pay-note', role: 'status' }, words);
}

/**
 * Makes the controls without placing them; `layOut` puts them in the form. Values of options are
 * strings, so the number of a card or payee is turned into text here and has to be matched as text
 * when it is read back.
 */
export function makeControls(opening: Opening) {
  const { types, accounts, cards, payees } = opening;
  return {
    texts: textInputs(),
    type: select(types.map((value) => ({ value, label: TYPE_LABELS[value] }))),
    from: fromList(opening),
    into: select(accounts.map((account) => ({ value: acctKey(account), label: accountWords(account) }))),
    card: select(cards.map(({ id, name }) => ({ value: String(id), label: name || String(id) }))),
    frequency: select(
      Object.entries(FREQ_LABELS).map(([value, label]) => ({ value, label })),
      { value: 'monthly' },
    ),
    payee: select([
      { value: '', label: payees.length > 0 ? 'Saved payee…' : 'No saved payees' },
      ...payees.map(({ id, name, iban }) => ({ value: String(id), label: `${name} · ${iban.slice(0, 12)}…` })),
    ]),
    savePayee: checkbox('Save this payee for next time'),
    /** Holds the question which account the payee has. */
    accounts: el('div', { class: 'pay-accounts' }),
    attach: button('Attach invoice', { icon: Paperclip }),
    documentName: el('span', { class: 'k-truncate k-muted' }),
    lines: {
      uid: noteLine(),
      lookup: noteLine(),
      country: noteLine(NO_COUNTRY),
      recipient: noteLine(),
      quote: noteLine(),
    },
  };
}

/**
 * `bic` comes in as a finished field, label included, because `layOut` keeps hold of it to hide it
 * on its own while the rest of the part stays in view.
 */
function beneficiaryPart(controls: Controls, bic: HTMLElement): HTMLElement {
  const { texts, lines, payee, savePayee, accounts } = controls;
  return part(
    'Beneficiary',
    accounts,
    fieldGrid(
      2,
      el('div', { class: 'pay-choice' }, field('Saved payee', payee)),
      field('Pay by Tolvik UID', texts.uid),
      field('Beneficiary name', texts.name),
      field('Beneficiary IBAN', texts.iban),
    ),
    row({ gap: 3, class: 'pay-shared-row' }, bic, field('Beneficiary bank', texts.bank)),
    lines.uid,
    lines.lookup,
    el(
      'div',
      { class: 'pay-wide-first' },
      field('Address', texts.address),
      field('City', texts.city),
      field('Postcode', texts.zip),
    ),
    row({ justify: 'space-between', wrap: true }, lines.country, savePayee),
  );
}

/** Lays the controls out. `showType` leaves in view the parts that a type of payment has. */
export function layOut(controls: Controls): { element: HTMLElement; showType(type: PaymentType): void } {
  const { texts, lines } = controls;
  const bic = field('BIC / SWIFT', texts.bic);
  const beneficiary = beneficiaryPart(controls, bic);
  // Each key must be the name of the payment type that the part belongs to, since `showType`
  // compares the two. A type without a key here, such as `sepa`, shows none of these parts.
  const ownParts = {
    internal: part('To Tolvik account', field('Recipient Tolvik account number', texts.recipient), lines.recipient),
    fx: field('Convert into (buy account)', controls.into),
    card_topup: field('To card', controls.card),
    standing_order: part(
      'Schedule',
      fieldGrid(
        3,
        field('Frequency', controls.frequency),
        field('First payment', texts.start),
        field('End (optional)', texts.end),
      ),
    ),
  };
  // These three are outside the parts that `showType` hides, so they stay in view for each type of
  // payment.
  const money = [field('Amount', texts.amount), field('Currency', texts.currency), field('Reference', texts.reference)];
  const element = stack(
    { gap: 4, class: 'pay-form' },
    part('Payment', fieldGrid(2, field('Payment type', controls.type), field('From account', controls.from))),
    beneficiary,
    Object.values(ownParts),
    part('Amount', el('div', { class: 'pay-wide-last' }, money), lines.quote),
    part('Supporting document', row({ justify: 'space-between' }, controls.documentName, controls.attach)),
  );
  return {
    element,
    // Until this is called for the first time, the parts of the different types are in view
    // together. Hiding changes no values, so what was typed into a part is still there when its
    // type is chosen again.
    showType(type) {
      beneficiary.hidden = !paysToIban(type);
      // Concerns the BIC field alone; the part around it follows the line above.
      bic.hidden = type === 'sepa';
      // For `fx` this leaves the buy account in view and hides the account number, the card and
      // the schedule.
      for (const [owner, ownPart] of Object.entries(ownParts)) ownPart.hidden = owner !== type;
    },
  };
}
