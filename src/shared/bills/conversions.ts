import { sumBy } from '#shared/collections';
import { compactIban } from '#shared/iban';
import { round2 } from '#shared/money';
import { numberOrNull, oneOf } from '#shared/values';
import type { BillVat } from './blocks';
import type { BillDetail } from './detail';

export type BillPaymentDraft = {
  type: 'sepa' | 'swift';
  beneficiaryName: string;
  beneficiaryIban: string;
  beneficiaryBic: string | null;
  amount: number;
  currency: string;
  reference: string | null;
};

export type BillVatLine = { rate: number | null; taxable: number | null; tax: number | null };
export type BillReading = ReturnType<typeof billAsReading>;

/** The service counts a bill in hundredths whatever its currency, and fingerprints its payment the same way. */
export function majorOf(minor: string | null): number | null {
  return minor === null ? null : Number(minor) / 100;
}

/** The payment that settles a bill; null while its amount, currency or account is missing. */
export function billPaymentDraft({ payee, money }: BillDetail): BillPaymentDraft | null {
  const amount = majorOf(money.amount);
  const account = payee.iban ? compactIban(payee.iban) : payee.accountNumber;
  if (amount === null || !money.currency || !account) return null;
  return {
    type: payee.iban ? 'sepa' : 'swift',
    beneficiaryName: payee.name ?? '',
    beneficiaryIban: account,
    beneficiaryBic: payee.bic,
    amount,
    currency: money.currency,
    reference: money.reference ?? money.invoiceNumber,
  };
}

export function billVatLines(vat: BillVat | null): BillVatLine[] | null {
  if (!vat || vat.lines.length === 0) return null;
  return vat.lines.map((line) => ({
    rate: numberOrNull(line.rate),
    taxable: majorOf(line.base),
    tax: majorOf(line.vat),
  }));
}

/** The scheme in the words of a document's reading, which are those that the VAT rules look for. */
export function billVatScheme(scheme: string | null | undefined) {
  return scheme === 'margin' ? 'margin_scheme' : oneOf(scheme, ['reverse_charge', 'exempt', 'standard']);
}

/** What a bill's paper comes to, as far as its VAT was read. People may have corrected the bill's amount since. */
export function printedTotal(vat: BillVat | null): number | null {
  const lines = billVatLines(vat);
  return lines && round2(sumBy(lines, ({ taxable, tax }) => (taxable ?? 0) + (tax ?? 0)));
}

/** The VAT that was read goes with the amount that was read. Once somebody has corrected that, only the file tells it. */
function isOutdated({ history, money, vat }: BillDetail): boolean {
  const printed = printedTotal(vat);
  if (printed === null || !history.some(({ action }) => action === 'edit')) return false;
  return Math.abs(printed - (majorOf(money.amount) ?? 0)) > 1;
}

/** What its paper is, in the words of a document's reading. */
export function paperTypeOf({ kind }: { kind: string | null }) {
  return oneOf(kind, ['proforma', 'receipt', 'credit_note', 'statement', 'delivery_note']) ?? 'invoice';
}

/** The reading that the document store keeps for a bill, taken from the bill so that its file need not be read again. */
export function billAsReading(detail: BillDetail) {
  const { bill, payee, money, vat: read } = detail;
  const total = majorOf(money.amount);
  const vat = isOutdated(detail) ? null : read;
  const vatLines = billVatLines(vat);
  const sumOfLines = vatLines && round2(vatLines.reduce((sum, line) => sum + (line.tax ?? 0), 0));
  const vatAmount = majorOf(vat?.total ?? null) ?? sumOfLines;
  return {
    documentType: paperTypeOf(detail),
    invoiceNumber: money.invoiceNumber,
    issueDate: money.issueDate,
    supplyDate: null,
    dueDate: money.due,
    currency: money.currency,
    subtotal: total === null || vatAmount === null ? null : round2(total - vatAmount),
    vatAmount,
    vatRate: vatLines?.length === 1 ? (vatLines[0]?.rate ?? null) : null,
    total,
    vatScheme: billVatScheme(vat?.scheme),
    vendor: { name: payee.name, vatId: read?.supplierVatId ?? null, countryCode: payee.country, iban: payee.iban },
    buyer: null,
    vatLines: vatLines ?? [],
    lineItems: [],
    source: 'bill',
    bill,
  } as const;
}
