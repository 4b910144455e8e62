/*
 * Carries a payment from its seed through the editable fields to the draft that is quoted,
 * reviewed or sent. The constructor fills the controls, `take` overwrites them when another draft
 * arrives, and `collect` turns them back into a draft. The quote, the document path and the
 * invoice id are plain fields that the lookups and the document pane set from outside. While a
 * lock is held, `write` does nothing and `collect` answers with the locked draft, so each fill has
 * to happen before the lock is set.
 */
import type { PaymentQuote } from '#core/bank/records';
import type { PayeeAccount } from '#core/payments/payee-accounts';
import { fill } from '#pages/kit/el';
import { compactIban } from '#shared/iban';
import type { PaymentDraft, PaymentType } from '#shared/payment-draft';
import { isKeyOf, oneOf, text } from '#shared/values';
import { lockForm } from '../confirm';
import { type Controls, layOut, makeControls } from './controls';
import {
  acctKey,
  buyingAccount,
  draftOf,
  type FormTexts,
  FREQ_LABELS,
  findAcct,
  type PayAccount,
  paysSame,
  type SheetDraft,
  textsOfDraft,
} from './model';
import type { Opening } from './opening';
import { accountQuestion } from './payee-accounts';

/** The form of one payment sheet: what it holds, and whether that may still change. */
export class PaymentForm {
  readonly opening: Opening;
  readonly controls: Controls;
  readonly element: HTMLElement;
  documentPath: string | null;
  sourceInvoiceId: number | null;
  quote: PaymentQuote | null = null;
  /**
   * The accounts of the draft taken last, kept so that `collect` can hand them on. Each `take`
   * replaces them, with an empty list if its draft brings none.
   */
  #accounts: readonly PayeeAccount[] = [];
  readonly #showType: (type: PaymentType) => void;
  #lock: { draft: SheetDraft; release: () => void } | null = null;

  constructor(opening: Opening) {
    const { seed } = opening;
    this.opening = opening;
    this.controls = makeControls(opening);
    const { element, showType } = layOut(this.controls);
    this.element = element;
    this.#showType = showType;
    this.documentPath = seed.documentPath ?? null;
    this.sourceInvoiceId = seed.sourceInvoiceId ?? null;

    // A select starts on its first option. With nothing selected, a seed whose account is not in
    // the list leaves `fromAccount` undefined instead of seeming to pay from the first account.
    this.controls.from.selectedIndex = -1;
    // `textsOfDraft` covers neither of these fields, so `take` would leave them empty. `toAccount`
    // is a recipient only for an internal transfer; for a conversion it names the buying account.
    this.write({
      uid: text(seed.beneficiaryTolvikUid),
      recipient: seed.type === 'internal' ? text(seed.toAccount) : '',
    });
    if (opening.isRecorded) this.#takeRoute(seed);
    this.take(seed);
    // Has to come last, because `write` ignores everything once the lock is set.
    if (opening.options.locked) this.lock(seed);
  }

  get isLocked(): boolean {
    return this.#lock !== null;
  }

  get type(): PaymentType {
    return oneOf(this.controls.type.value, this.opening.types) ?? 'sepa';
  }

  get fromAccount(): PayAccount | undefined {
    return this.#accountOf(this.controls.from);
  }

  /** Fills fields, unless the form is locked. */
  write(values: Partial<FormTexts>): void {
    if (this.isLocked) return;
    const { texts } = this.controls;
    for (const [name, value] of Object.entries(values)) {
      // Undefined leaves a field as it stands, while an empty string clears it.
      if (isKeyOf(name, texts) && value !== undefined) texts[name].value = value;
    }
  }

  read(): FormTexts {
    const { uid, name, iban, bic, bank, address, city, zip, recipient, start, end, amount, currency, reference } =
      this.controls.texts;
    return {
      uid: uid.value,
      name: name.value,
      iban: iban.value,
      bic: bic.value,
      bank: bank.value,
      address: address.value,
      city: city.value,
      zip: zip.value,
      recipient: recipient.value,
      start: start.value,
      end: end.value,
      amount: amount.value,
      currency: currency.value,
      reference: reference.value,
    };
  }

  /** Takes a draft's type, account, payee and amount. */
  take(draft: SheetDraft): void {
    // A type that is not offered, or an account that is not found, leaves the present choice
    // alone. An invoice's draft that names no account thus keeps the one the person has chosen.
    const { types, accounts } = this.opening;
    const account = findAcct(accounts, draft);
    if (types.includes(draft.type)) this.controls.type.value = draft.type;
    if (account) this.controls.from.value = acctKey(account);
    this.write(textsOfDraft(draft));
    // Reads the IBAN field to mark the current choice, so the texts have to be written first.
    this.#askForAccount(draft.accounts ?? []);
    this.applyVisibility();
  }

  applyVisibility(): void {
    const isConversion = this.type === 'fx';
    this.#showType(this.type);
    this.controls.texts.currency.disabled = isConversion;
    if (isConversion) this.write({ currency: this.fromAccount?.currency || undefined });
  }

  collect(): SheetDraft {
    if (this.#lock) return this.#lock.draft;
    const { into, card, frequency } = this.controls;
    const { seed } = this.opening;
    const { sourceInvoiceId } = this;
    // The seed's payslip and settlement go out only while the form still pays the seed's document;
    // two missing ids count as the same. If the seed had invoice 7 and a scan sets 9, both become
    // null. The bill also needs the same payee: with invoice 7 kept but both name and IBAN
    // changed, `billId` is dropped and the other two stay.
    const isSameDocument = sourceInvoiceId === (seed.sourceInvoiceId ?? null);
    const draft = draftOf({
      ...this.read(),
      type: this.type,
      from: this.fromAccount,
      into: this.#accountOf(into),
      card: card.value,
      frequency: isKeyOf(frequency.value, FREQ_LABELS) ? frequency.value : 'monthly',
    });
    return {
      ...draft,
      quoteId: this.quote?.quoteId ?? null,
      rate: this.quote?.rate ?? null,
      sourceInvoiceId,
      documentPath: this.documentPath,
      billId: (paysSame({ ...draft, sourceInvoiceId }, seed) && seed.billId) || null,
      payslipId: (isSameDocument && seed.payslipId) || null,
      settlementId: (isSameDocument && seed.settlementId) || null,
      accounts: this.#accounts,
    };
  }

  /** From now on the form shows and answers this very draft: the core resumes a payment only as it was recorded. */
  lock(draft: SheetDraft): void {
    if (this.#lock) return;
    // A lookup that answered during the review may have written another payee into the fields.
    this.take(draft);
    // Set only after `take`, whose writes would otherwise be refused. A second call returns above,
    // so the first draft stays the locked one.
    this.#lock = { draft, release: lockForm(this.element) };
  }

  /**
   * The fields keep what the locked draft wrote into them, and `collect` reads them again from
   * here on.
   */
  unlock(): void {
    this.#lock?.release();
    this.#lock = null;
  }

  #askForAccount(accounts: readonly PayeeAccount[]): void {
    const { texts, accounts: place } = this.controls;
    this.#accounts = accounts;
    // The order of the events matters: `input` forgets the old bank and `change` starts the new
    // lookup. The other way round, `input` would reset the lookup's last IBAN, and the answer
    // would be dropped as outdated.
    const choose = (iban: string) => {
      this.write({ iban });
      // As if it had been typed, so that its bank is looked up.
      for (const event of ['input', 'change']) texts.iban.dispatchEvent(new Event(event));
    };
    fill(place, accounts.length > 0 && accountQuestion(accounts, compactIban(texts.iban.value), choose));
  }

  /**
   * Undefined when nothing is selected: the value is then empty, whereas a key holds an id or at
   * least the `|` between number and currency.
   */
  #accountOf(list: HTMLSelectElement): PayAccount | undefined {
    return this.opening.accounts.find((account) => acctKey(account) === list.value);
  }

  /** A recorded payment also keeps its schedule, its buying account and its card. */
  #takeRoute(seed: PaymentDraft): void {
    const { into, card, frequency } = this.controls;
    const buying = buyingAccount(this.opening.accounts, seed);
    // An empty value deselects the list, so a buying account that is not found is not replaced by
    // the first option.
    if (seed.type === 'fx') into.value = buying ? acctKey(buying) : '';
    if (seed.toCardId) card.value = seed.toCardId;
    if (seed.scheduleFrequency) frequency.value = seed.scheduleFrequency;
    this.write({ start: text(seed.scheduleStart), end: text(seed.scheduleEnd) });
  }
}
