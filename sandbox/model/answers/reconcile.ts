/** The checks of documents against payments, judged from what the attached samples say. */
import { maxBy } from '#shared/collections';
import { isOneSupplier, mayBeOneSupplier } from '#shared/supplier-names';
import type { ModelAnswer } from '../prompt';
import type { SampleReading } from '../samples/reading';

const SURE = 0.95;
const UNREADABLE = 0.2;

/** Money for a sale comes from its buyer, and tells one sale from the next by quoting the number. */
function isSaleTo(parties: string, { buyer, invoiceNumber }: SampleReading): boolean {
  return Boolean(buyer && invoiceNumber && mayBeOneSupplier(parties, buyer.name) && parties.includes(invoiceNumber));
}

const merchantMatch: ModelAnswer = {
  name: 'merchant match',
  matches: ({ system }) => system.includes('the exact bank transaction that paid it'),
  answer({ text, files }) {
    const reading = files[0]?.reading;
    if (!reading) return { merchant: '', match: null, confidence: UNREADABLE };
    const merchant = reading.vendor.name;
    const candidates = [...text.matchAll(/^\[(\d+)\] (.*) date="(.*)"$/gm)].map(
      ([, index, parties = '', date = '']) => ({
        index: Number(index),
        parties,
        distance: Math.abs(Date.parse(date) - Date.parse(reading.issueDate)),
      }),
    );
    const named = candidates.filter(({ parties }) => mayBeOneSupplier(parties, merchant) || isSaleTo(parties, reading));
    return { merchant, match: maxBy(named, ({ distance }) => -distance)?.index ?? null, confidence: SURE };
  },
};

const proformaPair: ModelAnswer = {
  name: 'pro-forma pair',
  matches: ({ system }) => system.includes('for a bookkeeping chain'),
  answer({ files }) {
    const [proforma, final] = files.map((file) => file.reading);
    if (!proforma || !final)
      return { coversProforma: false, confidence: UNREADABLE, note: 'A document is unreadable.' };
    const sameSupplier = isOneSupplier(proforma.vendor.name, final.vendor.name);
    const sameSubject = proforma.lineItems[0]?.description === final.lineItems[0]?.description;
    const coversProforma = sameSupplier && sameSubject;
    const note = coversProforma ? 'Both are for the same supply.' : 'They are for different supplies.';
    return { sameSupplier, sameSubject, coversProforma, confidence: SURE, note };
  },
};

const allocation: ModelAnswer = {
  name: 'allocation',
  matches: ({ system }) => system.includes('a document belongs to a bank payment'),
  answer({ text, files }) {
    const reading = files[0]?.reading;
    if (!reading) return { matches: false, confidence: UNREADABLE, supplier: '' };
    const counterparty = /counterparty is "(.*?)"\./.exec(text)?.[1] ?? '';
    const matches = [reading.vendor, reading.buyer].some(
      (party) => party && mayBeOneSupplier(counterparty, party.name),
    );
    return { matches, confidence: SURE, supplier: reading.vendor.name };
  },
};

const documentCheck: ModelAnswer = {
  name: 'document check',
  matches: ({ system }) => system.includes('meticulous accounting verifier'),
  answer({ text, files }) {
    const reading = files[0]?.reading;
    if (!reading) return { discrepancies: [], confidence: UNREADABLE };
    const discrepancies = [
      { field: 'supplier', observed: reading.vendor.name, severity: 'high' },
      { field: 'total', observed: reading.total, severity: 'high' },
      { field: 'date', observed: reading.issueDate, severity: 'medium' },
      { field: 'currency', observed: reading.currency, severity: 'medium' },
      { field: 'invoiceNumber', observed: reading.invoiceNumber, severity: 'low' },
    ].flatMap((fact) => {
      const recorded = new RegExp(`^- ${fact.field}[^:]*: (.*)$`, 'm').exec(text)?.[1] ?? 'null';
      const agrees =
        fact.field === 'supplier'
          ? mayBeOneSupplier(recorded, reading.vendor.name)
          : recorded === String(fact.observed);
      return agrees || recorded === 'null' ? [] : { ...fact, recorded };
    });
    return { discrepancies, confidence: discrepancies.some(({ severity }) => severity === 'high') ? 0.3 : SURE };
  },
};

export const reconcileAnswers = [merchantMatch, proformaPair, allocation, documentCheck];
