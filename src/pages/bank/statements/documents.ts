/** The documents that a company can issue. */
import { CreditCard, FileText, Folder, Percent, ShieldCheck } from 'lucide';

/**
 * `DocumentKind` is read off this tuple and `DOCUMENTS` must have a key for each kind, so adding a
 * kind here fails to compile until it is described there.
 */
export const DOCUMENT_KINDS = ['bank', 'pack', 'vat', 'cert', 'card'] as const;

export type DocumentKind = (typeof DOCUMENT_KINDS)[number];

/**
 * The `satisfies` clause checks only that each kind has an object; a field left out of one entry
 * is not reported here. `bank` and `pack` share the `docType` 'bank', so a kind cannot be found
 * back from its `docType`.
 */
export const DOCUMENTS = {
  bank: {
    title: 'Bank statement',
    what: 'Every movement on your accounts for a period.',
    who: 'For a bank, a charterer or your files',
    out: 'Signed PDF · Excel or CSV too',
    sign: 'Sign & issue the statement',
    docType: 'bank',
    icon: FileText,
  },
  pack: {
    title: 'Close pack',
    what: 'What your accountant needs for a month or a quarter, in one folder.',
    who: 'For your accountant',
    out: 'Statement · VAT report · certificate · what is missing',
    sign: 'Sign & make the pack',
    docType: 'bank',
    icon: Folder,
  },
  vat: {
    title: 'VAT statement',
    what: 'The VAT you paid and charged, country by country.',
    who: 'For the VAT return',
    out: 'Signed PDF · from the invoices Tolvik read',
    sign: 'Sign & issue the VAT statement',
    docType: 'vat',
    icon: Percent,
  },
  cert: {
    title: 'Account certificate',
    what: 'Proves who holds these accounts, signed for Tolvik.',
    who: 'For a bank, a marina, a charter broker',
    out: 'Signed PDF · no period',
    sign: 'Sign & issue the certificate',
    docType: 'account_certificate',
    icon: ShieldCheck,
  },
  card: {
    title: 'Account card',
    what: 'Your Tolvik UID and IBANs with a QR, so people can pay you.',
    who: 'For anyone who pays you',
    out: 'Signed PDF · QR',
    sign: 'Sign & issue the card',
    docType: 'account_card',
    icon: CreditCard,
  },
} as const satisfies Record<DocumentKind, object>;

/**
 * Written as an exclusion, so a kind added later counts as having a period unless it is named
 * here.
 */
export function hasPeriod(kind: DocumentKind): boolean {
  return kind !== 'cert' && kind !== 'card';
}

/**
 * Names the kinds that qualify, the other way round from `hasPeriod`, so a new kind does not list
 * movements until it is added. `vat` has a period and yet answers false.
 */
export function listsMovements(kind: DocumentKind): boolean {
  return kind === 'bank' || kind === 'pack';
}
