/** Sales invoices, for a member of the company. */
import type { Operations, Sender } from '#bridge/operations';
import { background } from '#core/base/background';
import { memberCompany, NOT_MEMBER } from '#core/company/rules/source';
import { runVatPass } from '#core/vat/passes';
import { INVOICE_FORMS, type InvoiceForm, type InvoiceRefusal, type SalesInvoice } from '#shared/invoicing/records';
import { typedHundredths } from '#shared/typed-amount';
import {
  clippedOrNull,
  isPositiveInteger,
  isRecord,
  type JsonRecord,
  oneOf,
  record,
  text,
  textOrNull,
  texts,
} from '#shared/values';
import { cancel, create, payment, type ReceivedPayment, send } from './acts';
import { fileInvoices } from './documents';
import { newData } from './form-data';
import { leftToRecord } from './money-received';
import { openEdit, openPdf } from './open';
import { read, readLast, showOne } from './read';
import { CODES, fail } from './refusals';
import { topup } from './top-up/ask';
import { topupData } from './top-up/screen';

/**
 * These limits count UTF-16 units, because the text is cut with slice, and a longer text is
 * shortened without a refusal.
 */
const LONGEST_SAID = 200;
const LONGEST_REASON = 191;
const LONGEST_REFERENCE = 140;

/**
 * The id arrives as unknown and is resolved through memberCompany before any work starts. The work
 * gets the id that came back, not the one that was passed in, and a null there ends the call with
 * NOT_MEMBER.
 */
async function asMember<Answer>(
  id: unknown,
  work: (primary: number) => Promise<Answer>,
): Promise<Answer | InvoiceRefusal> {
  const primary = memberCompany(id);
  return primary === null ? NOT_MEMBER : work(primary);
}

function withInvoice<Answer>(
  id: unknown,
  invoice: unknown,
  work: (primary: number, invoice: number) => Promise<Answer>,
) {
  // The invoice number is checked inside asMember, so someone who is not a member gets NOT_MEMBER
  // whether or not the number is valid.
  return asMember<Answer | InvoiceRefusal>(id, async (primary) =>
    isPositiveInteger(invoice) ? work(primary, invoice) : fail('No such invoice'),
  );
}

function withCharter<Answer>(id: unknown, period: unknown, work: (primary: number, period: string) => Promise<Answer>) {
  // Membership comes first here too. An empty string counts as no charter and is refused before
  // topup or topupData is called.
  return asMember<Answer | InvoiceRefusal>(id, async (primary) =>
    typeof period === 'string' && period ? work(primary, text(period)) : fail('No charter chosen'),
  );
}

/** An amount may come as it was typed. One that cannot be read is 0, which is refused. */
function paymentOf({ amount_minor, paid_on, method, reference }: JsonRecord): ReceivedPayment {
  // A number is taken as it is, already in hundredths. Anything else is turned into text and
  // parsed as a typed euro amount, in which a sign is allowed.
  const amount =
    typeof amount_minor === 'number' ? amount_minor : typedHundredths(text(amount_minor), 'EUR', { allowSign: true });
  // A missing method becomes bank, while a missing reference does not stop the payment. The amount
  // falls back to 0 only when parsing gave null or undefined, so a parsed negative amount is
  // passed on.
  return {
    amount_minor: amount ?? 0,
    paid_on: text(paid_on),
    method: textOrNull(method) ?? 'bank',
    reference: clippedOrNull(reference, LONGEST_REFERENCE),
  };
}

/** What was just read counts wherever the company's VAT is shown. */
async function countVat(primary: number, details: Record<string, SalesInvoice>): Promise<void> {
  // The VAT pass runs only when fileInvoices reports something, so a read that files nothing does
  // not start one.
  if (await fileInvoices(primary, Object.values(details))) await runVatPass(primary);
}

export const invoicingOperations = {
  invRead: (_sender: Sender, id: number, force?: boolean) =>
    asMember(id, async (primary) => {
      // Arguments come over the bridge, where their declared types are not enforced, so only a
      // literal true forces a read.
      const answer = await read(primary, force === true);
      // The VAT work goes on in the background, so the page gets its invoices without waiting for
      // it. An offline answer is left out, as it brings only copies kept from before.
      if (answer.ok && !answer.offline) background('[invoices] VAT', () => countVat(primary, answer.details));
      return answer;
    }),
  invReadLast: (_sender: Sender, id: number) => asMember(id, readLast),
  invShow: (_sender: Sender, id: number, invoice: number, force?: boolean) =>
    withInvoice(id, invoice, async (primary, named) => {
      const shown = await showOne(primary, named, force === true);
      // The amount left to record is worked out from the invoice just shown and added to a copy of
      // the answer. A refusal passes through unchanged.
      return shown.ok ? { ...shown, to_record_minor: leftToRecord(primary, shown.invoice) } : shown;
    }),
  // A form that is not in INVOICE_FORMS is treated as manual instead of being refused.
  invNewData: (_sender: Sender, id: number, type: InvoiceForm) =>
    asMember(id, (primary) => newData(primary, oneOf(type, INVOICE_FORMS) ?? 'manual')),

  invCreate: (_sender: Sender, id: number, formKind: string, body: object, said?: string | null, told?: string[]) =>
    asMember(id, async (primary) => {
      // The form kind and body are checked before create sees them, and a failure carries the same
      // unusable code that topup uses for a bad amount.
      if (typeof formKind !== 'string' || !formKind || !isRecord(body)) return fail('Not a draft', CODES.unusable);
      return create(primary, formKind, body, textOrNull(said)?.slice(0, LONGEST_SAID) ?? null, texts(told));
    }),
  invSend: (_sender: Sender, id: number, invoice: number, notify?: boolean) =>
    withInvoice(id, invoice, (primary, named) => send(primary, named, notify === true)),
  invPayment: (
    _sender: Sender,
    id: number,
    invoice: number,
    received: Partial<Omit<ReceivedPayment, 'amount_minor'>> & { amount_minor: number | string },
  ) => withInvoice(id, invoice, (primary, named) => payment(primary, named, paymentOf(record(received)))),
  invCancel: (_sender: Sender, id: number, invoice: number, reason?: string | null) =>
    withInvoice(id, invoice, (primary, named) =>
      cancel(primary, named, textOrNull(reason)?.slice(0, LONGEST_REASON) ?? null),
    ),
  invPdf: (_sender: Sender, id: number, invoice: number) => withInvoice(id, invoice, openPdf),
  invEdit: (_sender: Sender, id: number, invoice: number) =>
    withInvoice(id, invoice, (_primary, named) => openEdit(named)),

  invTopupData: (_sender: Sender, id: number, period: string) => withCharter(id, period, topupData),
  // The amount is passed on unchecked, since topup itself refuses what is not a positive integer.
  // The numbers in told are the invoices that the person has already been told of.
  invTopup: (_sender: Sender, id: number, period: string, amount: number, told?: string[]) =>
    withCharter(id, period, (primary, named) => topup(primary, named, amount, texts(told))),
} satisfies Operations;
