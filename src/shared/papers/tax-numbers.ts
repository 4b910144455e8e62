/** Whether two tax numbers are one, however they are printed. */

/** The letters and digits of a number, in upper case. */
export function compactTaxNumber(raw: string | null | undefined): string {
  return (raw ?? '').replace(/[^A-Za-z0-9]/g, '').toUpperCase();
}

/** The form in which two VAT numbers are compared. */
export function vatKey(raw: string | null | undefined): string {
  return compactTaxNumber(raw).replace(/^EL/, 'GR');
}

/** What Norwegians and the Swiss add to a company's number where it is the one for VAT. */
export const FOR_VAT = /(MVA|MWST|TVA|IVA)$/;

/** A key without what tells its country and that it is for VAT. */
function vatNational(key: string): string {
  return key.replace(/^[A-Z]{2}/, '').replace(FOR_VAT, '');
}

/** At home Hungarians write "12345678-2-41" for what is HU12345678 abroad. */
export const HUNGARIAN_AT_HOME = /^(\d{8})[1-5]\d{2}$/;

/** Papers write one number as "ESB57314684" and "B-57314684", or with "MVA" and without. */
export function isOneTaxNumber(one: string | null, other: string | null): boolean {
  const [first = '', second = ''] = [one, other].map((number) => vatNational(vatKey(number)));
  return (
    first === second || HUNGARIAN_AT_HOME.exec(first)?.[1] === second || HUNGARIAN_AT_HOME.exec(second)?.[1] === first
  );
}

/** A VAT number gives the same key with and without its country letters. */
export function normTaxId(raw: string | null | undefined): string {
  const compact = compactTaxNumber(raw);
  return /^[A-Z]{2}\d[A-Z0-9]{5,}$/.test(compact) ? compact.slice(2) : compact;
}
