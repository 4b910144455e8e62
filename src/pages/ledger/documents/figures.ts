/** The one form in which a person types what a document says: one that the reader refuses, or has read wrongly. */
import type { TypedFigures } from '#core/documents/ingest/figures';
import type { StoredDocument } from '#core/documents/ingest/stored';
import { bridge } from '#pages/kit/bridge';
import { amountInput, field, fieldGrid, select, textInput } from '#pages/kit/field';
import { ipcErrorText } from '#pages/kit/format';
import { sinceOpened } from '#pages/kit/opened';
import { formSheet } from '#pages/kit/sheets/form';
import { toast } from '#pages/kit/toast';
import { CURRENCIES } from '#pages/payments/requests/words';
import { unique } from '#shared/collections';
import { currencyDecimals, fromMinor } from '#shared/money';
import { typedMinor } from '#shared/typed-amount';

type Known = Pick<StoredDocument, 'vendor' | 'invoiceNumber' | 'issueDate' | 'total' | 'currency' | 'vatAmount'>;

interface Figures {
  title: string;
  /** Why they are asked for. */
  note: string;
  known?: Known;
  save(figures: TypedFigures): Promise<StoredDocument | null>;
}

export const CANCELLED = 'cancelled';

/** Null when the person leaves the form. */
async function figuresSheet({ title, note, known, save }: Figures): Promise<StoredDocument | null> {
  const money = known?.currency ?? 'EUR';
  const written = (amount: number | null | undefined) => amount?.toFixed(currencyDecimals(money)) ?? '';
  const vendor = textInput({ value: known?.vendor.name ?? '' });
  const number = textInput({ value: known?.invoiceNumber ?? '' });
  const day = textInput({ type: 'date', value: known?.issueDate ?? '' });
  const total = amountInput({ value: written(known?.total) });
  const vat = amountInput({ value: written(known?.vatAmount) });
  const currency = select(
    unique([money, ...CURRENCIES]).map((value) => ({ value, label: value })),
    { value: money },
  );
  const amountIn = (input: HTMLInputElement) => {
    const size = input.value.replace(/^\s*[-−]/, '');
    const minor = typedMinor(size, currency.value, { allowSign: true, allowZero: input === vat });
    return minor === null ? null : fromMinor(size === input.value ? minor : 0 - minor, currency.value);
  };
  const values = sinceOpened(known ? { ...known, vendor: known.vendor.name } : null, () => ({
    vendor: vendor.value.trim(),
    invoiceNumber: number.value.trim() || null,
    issueDate: day.value,
    total: amountIn(total),
    currency: currency.value,
    vatAmount: amountIn(vat),
  }));
  let saved: StoredDocument | null = null;
  const sheet = formSheet({
    width: 440,
    title,
    note,
    body: [
      field('From', vendor, { hint: 'Who issued it' }),
      fieldGrid(2, field('Number', number), field('Date', day)),
      fieldGrid(
        2,
        field('Amount', total, { hint: 'VAT included, below zero for a credit note' }),
        field('Currency', currency),
      ),
      field('VAT', vat, { hint: 'Empty if it shows none' }),
    ],
    async onSubmit() {
      const [amount, vatAmount] = [amountIn(total), amountIn(vat)];
      if (!vendor.value.trim()) return { error: 'Say who the document is from.', field: vendor };
      if (!day.value) return { error: 'Say which day the document is dated.', field: day };
      if (amount === null) return { error: 'Type the amount like 1,250.00.', field: total };
      if (vat.value.trim() && vatAmount === null) return { error: 'Type the VAT like 250.00.', field: vat };
      if (Math.abs(vatAmount ?? 0) > Math.abs(amount)) return { error: 'The VAT is a part of the total.', field: vat };
      saved = await save({ ...values(), total: amount });
      return null;
    },
  });
  await sheet.done;
  return saved;
}

/** Answers whether the figures were changed. */
export async function correctFigures(doc: StoredDocument): Promise<boolean> {
  const saved = await figuresSheet({
    title: doc.total === null ? 'Add its figures' : 'Correct its figures',
    note: 'What you type here stands on every device, and no later reading changes it by itself.',
    known: doc,
    save: (figures) => bridge.invoiceSetFigures(doc.id, figures),
  });
  if (saved) toast('The figures are saved');
  return saved !== null;
}

/** Where a person can go on without the reader, its sentence says so. A large scan takes too long whenever it is tried. */
export function isForHands(failure: string): boolean {
  return /by hand|took too long/.test(failure);
}

/**
 * Stores a file that the reader has refused, with the figures that the person types. A failure that is not the file's own
 * is thrown again, and so is `CANCELLED` when the form is left.
 */
export async function typeInstead(mcId: number, path: string, failure: unknown): Promise<StoredDocument> {
  const note = ipcErrorText(failure);
  if (!isForHands(note)) throw failure;
  const name = path.split(/[/\\]/).at(-1) ?? path;
  const save = (figures: TypedFigures) => bridge.invoiceStoreTyped(mcId, path, figures);
  const stored = await figuresSheet({ title: `Add the figures of ${name}`, note, save });
  if (!stored) throw new Error(CANCELLED);
  return stored;
}

/** Reads a file into the company's documents. Without a path the person chooses one first. */
export async function readOrType(
  mcId: number,
  path: string,
  whileReading: (work: Promise<StoredDocument>) => Promise<StoredDocument> = (work) => work,
): Promise<StoredDocument> {
  const chosen = path || (await bridge.importChooseDoc());
  if (!chosen) throw new Error(CANCELLED);
  return whileReading(bridge.invoiceParse(mcId, chosen)).catch((failure) => typeInstead(mcId, chosen, failure));
}
