/** The five figures of a periodic VAT return, each beside the box of the state's form where that is certain. */

import { EU, VAT_KB } from '#core/vat/law/countries';
import type { VatBucket, VatSummary } from '#core/vat/summary/compute';
import { sumBy, unique } from '#shared/collections';
import { joinPresent } from '#shared/text';
import { DASH, sealedAmount } from './vocabulary';

const CANON = [
  { kind: 'outputNet', label: 'Total net value of sales / supplies (excl. VAT)' },
  { kind: 'outputVat', label: 'Output VAT — VAT due on sales' },
  { kind: 'inputNet', label: 'Total net value of purchases (excl. VAT)' },
  { kind: 'deductible', label: 'Deductible input VAT — VAT reclaimable on purchases' },
  { kind: 'netDue', label: 'Net VAT payable (output − deductible)' },
] as const;

type LineKind = (typeof CANON)[number]['kind'];

const OVERRIDES: Record<string, { authority: string; boxes?: Partial<Record<LineKind, string>> }> = {
  MT: { authority: 'Commissioner for Revenue (Malta) — VAT return' },
  IE: { authority: 'Revenue (Ireland) — VAT3', boxes: { outputVat: 'T1', deductible: 'T2', netDue: 'T3 / T4' } },
  DE: { authority: 'Finanzamt — Umsatzsteuer-Voranmeldung', boxes: { deductible: 'Kz. 66', netDue: 'Kz. 83' } },
  FR: { authority: 'DGFiP — déclaration CA3' },
  IT: { authority: 'Agenzia delle Entrate — liquidazione periodica IVA (LIPE)' },
  ES: {
    authority: 'Agencia Tributaria — Modelo 303',
    boxes: { outputVat: 'Casilla 27', deductible: 'Casilla 45', netDue: 'Casilla 71' },
  },
  NL: { authority: 'Belastingdienst — btw-aangifte', boxes: { outputVat: '5a', deductible: '5b' } },
  BE: { authority: 'SPF Finances — déclaration TVA', boxes: { deductible: 'Grille 59', netDue: 'Grille 71 / 72' } },
  HR: { authority: 'Porezna uprava — obrazac PDV' },
  AT: { authority: 'BMF — Umsatzsteuervoranmeldung (U30)' },
  PT: { authority: 'Autoridade Tributária — declaração periódica de IVA' },
  LU: { authority: 'Administration de l’enregistrement (AED) — déclaration TVA' },
  PL: { authority: 'Krajowa Administracja Skarbowa — JPK_V7' },
  SE: { authority: 'Skatteverket — momsdeklaration' },
  DK: { authority: 'Skattestyrelsen — momsangivelse' },
  FI: { authority: 'Vero — arvonlisäveroilmoitus' },
  GR: { authority: 'AADE — δήλωση ΦΠΑ' },
};

export interface ReturnSchema {
  iso: string;
  name: string;
  authority: string;
  lines: { kind: LineKind; label: string; box: string }[];
}

/** Every figure is in `currency`, and none is rounded. */
export interface VatReturnWorksheet {
  country: string;
  countryName: string;
  authority: string;
  currency: string;
  from: string;
  to: string;
  lines: { box: string; label: string; amount: number }[];
  /** With what is self-assessed. */
  outputVat: number;
  selfAssessed: number;
  deductibleVat: number;
  netDue: number;
  /** Highest rate first. */
  outputByRate: { rate: number; taxable: number; vat: number }[];
  note: string;
}

export function returnSchema(code: string): ReturnSchema {
  const iso = code.toUpperCase();
  const name = (EU.has(iso) && VAT_KB[iso]?.name) || iso;
  const form = OVERRIDES[iso];
  return {
    iso,
    name,
    authority: form?.authority ?? `${name} tax authority — VAT return`,
    lines: CANON.map((line) => ({ ...line, box: form?.boxes?.[line.kind] ?? DASH })),
  };
}

/** In the order of their first appearance, sales before purchases. */
export function bucketCurrencies({ output, input }: VatSummary): string[] {
  return unique([...output.buckets, ...input.buckets].map((bucket) => bucket.currency));
}

/** Null when the period's claims cannot be told apart by currency. */
function deductibleIn(summary: VatSummary, currency: string): number | null {
  const claims = summary.claimableByCurrency[currency];
  if (claims) return claims.deductible;
  return bucketCurrencies(summary).length > 1 ? null : summary.claimableTotal;
}

function currenciesNote(summary: VatSummary, currency: string): string | null {
  const currencies = bucketCurrencies(summary);
  if (deductibleIn(summary, currency) === null) {
    return `⚠ This period spans multiple currencies (${currencies.join(', ')}); only the ${currency} portion is shown, and deductible input VAT could not be split per currency (shown as 0). Build a separate return per currency and confirm reclaimable VAT manually.`;
  }
  const left = currencies.filter((code) => code !== currency);
  return left.length > 0 ? `Documents in ${left.join(', ')} are not in these figures: add them by hand.` : null;
}

function noteOf(summary: VatSummary, country: string, currency: string): string {
  const refund = summary.claimableByCurrency[currency]?.refund ?? 0;
  const sentences = [
    `Return worksheet for ${country}, ${currency}. Figures are computed from documented, fiscally-verified invoices in the period; deductible input VAT is what Tolvik’s VAT engine found deductible in this state’s return, document by document, with the law it rests on. Box numbers are shown only where they are certain; map the other lines with the form’s instructions. Verify against your local filing rules before submission — this is a worksheet, not a certified electronic return.`,
    refund !== 0 &&
      `${refund.toFixed(2)} ${currency} of input VAT from other states is reclaimed by refund (Directive 2008/9/EC) and is not deducted here.`,
    currenciesNote(summary, currency),
  ];
  return joinPresent(sentences, ' ');
}

function selfAssessedNote(amount: number, currency: string): string | null {
  return amount === 0
    ? null
    : `Output VAT includes ${amount.toFixed(2)} ${currency} self-assessed on purchases under reverse charge.`;
}

/** `selfAssessed` is the VAT owed on purchases in that currency; its deduction is among the summary's claims. */
export function buildVatReturn(
  summary: VatSummary,
  code: string,
  currency = 'EUR',
  selfAssessed = 0,
): VatReturnWorksheet {
  const { iso, name, authority, lines } = returnSchema(code);
  const counts = (bucket: VatBucket) => bucket.currency === currency;
  const sales = summary.output.buckets.filter(counts);
  const outputVat = sumBy(sales, (bucket) => bucket.tax) + selfAssessed;
  const deductible = deductibleIn(summary, currency) ?? 0;
  const figures: Record<LineKind, number> = {
    outputNet: sumBy(sales, (bucket) => bucket.taxable),
    outputVat,
    inputNet: sumBy(summary.input.buckets.filter(counts), (bucket) => bucket.taxable),
    deductible,
    netDue: outputVat - deductible,
  };
  return {
    country: iso,
    countryName: name,
    authority,
    currency,
    from: summary.from,
    to: summary.to,
    lines: lines.map(({ kind, box, label }) => ({ box, label, amount: figures[kind] })),
    outputVat,
    selfAssessed,
    deductibleVat: deductible,
    netDue: figures.netDue,
    outputByRate: sales
      .toSorted((left, right) => right.rate - left.rate)
      .map(({ rate, taxable, tax }) => ({ rate, taxable, vat: tax })),
    note: joinPresent([noteOf(summary, name, currency), selfAssessedNote(selfAssessed, currency)], ' '),
  };
}

/** What the signature seals of a worksheet. Its fingerprint covers the same. */
export function sealedFigures(worksheet: VatReturnWorksheet) {
  return {
    ctry: worksheet.country,
    out: sealedAmount(worksheet.outputVat),
    ded: sealedAmount(worksheet.deductibleVat),
    net: sealedAmount(worksheet.netDue),
  };
}
