/** By what suppliers are known again, however people, papers and banks write their names. */
import { nameKey } from './budget/rules/default-placement';
import { getOrCreate } from './collections';
import { oneSpelling, stripAccents } from './text';
import { text } from './values';

/** What some leave out of a company's name. Lithuania's "MB" is missing, as many firms are called by such initials. */
export const LEGAL_FORMS: readonly string[] =
  `ltd limited llc inc plc llp lp co company corp corporation doo dd jdoo ood eood srl spa sas sarl sa sl slu gmbh ag kg bv nv
  oy ab as aps pty pte kft lda se ehf ae epe ike oe ee uab sia ou sasu eurl unipessoal unipersonale`.split(/\s+/);

/** Legal forms, and what some write as a sign or leave out. */
const NAME_NOISE = new Set([...LEGAL_FORMS, 'the', 'and', 'und'].map((word) => word.toUpperCase()));

/** "ACME" of "Acmé d.o.o.", in the spelling of whoever wrote it. */
export function plainVendor(value: unknown): string {
  return stripAccents(text(value).normalize('NFKD'))
    .toUpperCase()
    .replace(/\b([A-Z])\.(?=[A-Z]\.)/g, '$1')
    .split(/[^A-Z0-9]+/)
    .filter((word) => !/^[A-Z]?$/.test(word) && !NAME_NOISE.has(word))
    .join(' ');
}

/** The same for "Müller GmbH" and "Mueller". */
export function normVendor(value: unknown): string {
  return oneSpelling(plainVendor(value));
}

/** People write a supplier's name without the accents and the "S.r.l." of its bills. A name in other letters stays whole. */
export function supplierKey(name: string | null | undefined): string {
  return normVendor(name) || nameKey(name ?? '');
}

/** The fewest characters of a name that may match inside a longer one. */
const NAME_MIN = 4;

/** Takes two keys. */
export function namesMatch(one: string, other: string): boolean {
  const [shorter, longer] = one.length <= other.length ? [one, other] : [other, one];
  return shorter === longer || (longer.includes(shorter) && [...shorter].length >= NAME_MIN);
}

/** Whether who was paid, or asks to be, is an order's supplier. */
export function isSupplier(payee: string | null | undefined, supplier: string | null | undefined): boolean {
  return Boolean(payee && supplier) && namesMatch(supplierKey(supplier), supplierKey(payee));
}

/** `supplierKey` for a whole ledger, in which each name stands many times. */
export function supplierKeyReader(): typeof supplierKey {
  const keys = new Map<string, string>();
  return (name) => getOrCreate(keys, name ?? '', () => supplierKey(name));
}
