/** The lookups that help to get the payee and the amount right. An answer for an older value is dropped. */
import type { PayDirectoryAnswer } from '#core/payments/directory';
import { can } from '#pages/companies/access';
import { bridge } from '#pages/kit/bridge';
import { chip } from '#pages/kit/chip';
import { fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { debounced } from '#pages/kit/lifetime';
import { compactIban } from '#shared/iban';
import { isUuid, text } from '#shared/values';
import { NO_COUNTRY } from '../form/controls';
import type { PaymentForm } from '../form/payment-form';
import {
  type BankFields,
  bankNote,
  countryWords,
  directoryReading,
  ibanLookupFills,
  type Note,
  quoteWords,
  recipientNote,
  withoutFills,
} from './words';

const SHORTEST_IBAN = 8;
const QUOTE_AFTER_MS = 350;

export interface Lookups {
  /** `afresh` also looks up the IBAN that was looked up last. */
  lookupIban(options?: { afresh: boolean }): Promise<void>;
  /** Takes the payee's account in the currency that the payment has now, where the directory named the payee. */
  followCurrency(): void;
  scheduleQuote(): void;
}

interface IbanLookup extends Pick<Lookups, 'lookupIban'> {
  /** Takes back what belongs to the IBAN that is being replaced. Else the next one would go out with its bank. */
  forgetBank(): void;
  /** Takes back the bank's city, where the payee's street is typed over the bank's. */
  forgetCity(): void;
}

function show(line: HTMLElement, note: Note | null): void {
  fill(line, note?.tone ? chip(note.text, note.tone) : note?.text);
}

export function startLookups(form: PaymentForm, signal: AbortSignal): Lookups {
  const { texts, payee, type, from, into } = form.controls;
  const ofIban = ibanLookup(form);
  const { lookupIban, forgetBank, forgetCity } = ofIban;
  const { resolveUid, forgetAnswer, followCurrency } = uidLookup(form, ofIban);
  const scheduleQuote = quoteLookup(form, signal);
  for (const event of ['change', 'blur']) {
    texts.iban.addEventListener(event, () => void lookupIban());
    texts.uid.addEventListener(event, resolveUid);
  }
  texts.iban.addEventListener('input', () => {
    forgetBank();
    forgetAnswer();
  });
  texts.address.addEventListener('input', forgetCity);
  texts.currency.addEventListener('change', followCurrency);
  texts.recipient.addEventListener('blur', recipientLookup(form));
  texts.amount.addEventListener('input', scheduleQuote);
  for (const list of [type, from, into]) list.addEventListener('change', scheduleQuote);
  payee.addEventListener('change', () => {
    const saved = form.opening.payees.find(({ id }) => String(id) === payee.value);
    if (!saved) return;
    const { name, iban, bic, bank, tolvikUid } = saved;
    forgetBank();
    forgetAnswer();
    form.write({ name, iban, bic: text(bic), bank: text(bank), uid: text(tolvikUid) });
    void lookupIban();
  });
  return {
    lookupIban(options) {
      if (options?.afresh) forgetAnswer();
      return lookupIban(options);
    },
    followCurrency,
    scheduleQuote,
  };
}

function ibanLookup(form: PaymentForm): IbanLookup {
  const { lines } = form.controls;
  let last = '';
  let fills: Partial<BankFields> = {};

  function forgetBank(): void {
    if (form.isLocked) return;
    form.write(withoutFills(form.read(), fills));
    // A SEPA transfer does not show its BIC, so nobody could correct one that came with a payee or an invoice.
    if (form.type === 'sepa') form.write({ bic: '' });
    last = '';
    fills = {};
    show(lines.lookup, null);
    show(lines.country, { text: NO_COUNTRY });
  }

  async function lookupIban(options?: { afresh: boolean }): Promise<void> {
    if (options?.afresh) last = '';
    const iban = compactIban(form.read().iban);
    if (iban.length < SHORTEST_IBAN || iban === last) return;
    last = iban;
    show(lines.lookup, { text: 'Looking up bank…' });
    try {
      const info = await bridge.paymentBeneficiaryLookup(form.opening.payMc, iban);
      if (iban !== last) return;
      fills = ibanLookupFills(form.read(), info, form.isLocked);
      form.write(fills);
      show(lines.country, { text: countryWords(info) });
      show(lines.lookup, bankNote(info));
    } catch (error) {
      if (iban !== last) return;
      const failure = `Could not look up the bank (${ipcErrorText(error)}). You can enter it manually.`;
      // An invoice has brought its bank, and a stored payment takes nothing more, so nothing is left to enter. Whoever only asks
      // the owner never signs in to the bank.
      const isSilent = form.isLocked || form.read().bank.trim() || !can(form.opening.payMc, 'payments.execute');
      show(lines.lookup, isSilent ? null : { text: failure, tone: 'bad' });
    }
  }

  function forgetCity(): void {
    form.write(withoutFills(form.read(), { city: fills.city, zip: fills.zip }));
  }

  return { lookupIban, forgetBank, forgetCity };
}

interface UidLookup extends Pick<Lookups, 'followCurrency'> {
  resolveUid(): Promise<void>;
  /** The payee now comes from elsewhere, so what the directory says, or is about to say, is of somebody else. */
  forgetAnswer(): void;
}

function uidLookup(form: PaymentForm, { lookupIban, forgetBank }: IbanLookup): UidLookup {
  const { uid: field } = form.controls.texts;
  const line = form.controls.lines.uid;
  let turn = 0;
  /** One that came with a saved payee is left alone: that payee's account was chosen, and the directory may name another. */
  let isTyped = false;
  let taken: PayDirectoryAnswer | null = null;
  field.addEventListener('input', () => {
    isTyped = true;
  });

  function forgetAnswer(): void {
    turn += 1;
    taken = null;
    show(line, null);
  }

  function take(answer: PayDirectoryAnswer): void {
    const { note, fills } = directoryReading(answer, form.read().currency.trim().toUpperCase());
    show(line, note);
    const isSame = answer === taken && fills?.iban === compactIban(form.read().iban);
    taken = answer;
    if (!fills || isSame) return;
    forgetBank();
    form.write(fills);
    void lookupIban();
  }

  async function resolveUid(): Promise<void> {
    if (!isTyped) return;
    isTyped = false;
    forgetAnswer();
    const asked = turn;
    const uid = form.read().uid.trim().toLowerCase();
    if (!uid) return;
    if (!isUuid(uid)) return show(line, { text: 'Enter a full Tolvik UID (UUID) to resolve.', tone: 'warn' });
    show(line, { text: 'Resolving Tolvik directory…' });
    try {
      const answer = await bridge.payDirectoryResolve(form.opening.payMc, uid);
      if (asked === turn) take(answer);
    } catch (error) {
      if (asked === turn) show(line, { text: `Could not resolve (${ipcErrorText(error)}).`, tone: 'bad' });
    }
  }

  function followCurrency(): void {
    if (taken) take(taken);
  }

  return { resolveUid, forgetAnswer, followCurrency };
}

function recipientLookup(form: PaymentForm): () => Promise<void> {
  const line = form.controls.lines.recipient;
  let last = '';
  return async function resolveInternalRecipient() {
    const number = form.read().recipient.replace(/\s/g, '');
    if (!number || number === last) return;
    last = number;
    show(line, { text: 'Checking recipient…' });
    const note = await bridge
      .paymentInternalRecipientLookup(form.opening.payMc, form.fromAccount?.number ?? '', number)
      .then(recipientNote, () => null);
    if (number !== last) return;
    show(line, note);
    // Nobody knows yet, so the bank is asked again when the field is left again.
    if (!note) last = '';
  };
}

function quoteLookup(form: PaymentForm, signal: AbortSignal): () => void {
  const line = form.controls.lines.quote;
  let changes = 0;

  async function refreshQuote(): Promise<void> {
    const asked = changes;
    const draft = form.collect();
    if (!(draft.amount > 0)) return show(line, null);
    show(line, { text: 'Checking fee…' });
    const quote = await bridge.paymentQuote(form.opening.payMc, draft).catch(() => null);
    if (asked !== changes) return;
    form.quote = quote;
    show(line, { text: quote ? quoteWords(quote, draft) : 'Fee shown by the bank at authorisation.' });
  }

  const refreshSoon = debounced(signal, QUOTE_AFTER_MS, refreshQuote);
  return () => {
    changes += 1;
    // A quote for another amount must not go out with a payment that is sent before the new one is here.
    form.quote = null;
    refreshSoon();
  };
}
