/** The five figures of a periodic VAT return, each beside the box of the state's form where that is certain. */

import { EU, lookupVatCountry, VAT_KB } from '#core/vat/law/countries';
import type { VatFiling } from '#core/vat/profile/record';
import { type Filings, positionsOf, type VatPosition } from '#core/vat/runs/filings';
import { sumBy } from '#shared/collections';
import { joinPresent, plural, pluralWord } from '#shared/text';
import { FILED } from '#shared/vat-words';
import { DASH, fmtNum, sealedAmount } from './vocabulary';

/**
 * The order here is the order of the lines on the worksheet. `as const` keeps the kinds as literal
 * types, from which LineKind is derived.
 */
const CANON = [
  { kind: 'outputNet', label: 'Total net value of sales / supplies (excl. VAT)' },
  { kind: 'outputVat', label: 'Output VAT — VAT due on sales' },
  { kind: 'inputNet', label: 'Total net value of purchases (excl. VAT)' },
  { kind: 'deductible', label: 'Deductible input VAT — VAT reclaimable on purchases' },
  { kind: 'netDue', label: 'Net VAT payable (output − deductible)' },
] as const;

/**
 * A new kind in CANON widens this union, and the full record of figures in buildVatReturn then
 * fails to compile until it has a value for it.
 */
type LineKind = (typeof CANON)[number]['kind'];

/**
 * Keys are upper-case codes, as returnSchema looks them up. A box that is left out prints as a
 * dash, so a form may name just some of its boxes, or none.
 */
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

/** Every figure is in `currency`. */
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
  /**
   * Negative where more is deductible than due, which means a refund.
   */
  netDue: number;
  /** Highest rate first. */
  outputByRate: { rate: number; taxable: number; vat: number }[];
  note: string;
  /** Set where these days are no return of this state. */
  otherFiling?: VatFiling;
}

export function returnSchema(code: string): ReturnSchema {
  const iso = code.toUpperCase();
  // Outside the EU the code itself serves as the name, even if VAT_KB has an entry: `GB` gives "GB
  // tax authority — VAT return".
  const name = (EU.has(iso) && VAT_KB[iso]?.name) || iso;
  const form = OVERRIDES[iso];
  // The lines are new objects made from CANON, in its order and with its labels; the form supplies
  // only the authority and the boxes.
  return {
    iso,
    name,
    authority: form?.authority ?? `${name} tax authority — VAT return`,
    lines: CANON.map((line) => ({ ...line, box: form?.boxes?.[line.kind] ?? DASH })),
  };
}

/** Null where the state isn't known. */
const ownCurrencyOf = (iso: string) => lookupVatCountry(iso)?.currency ?? null;

/**
 * The first draft of the state decides, whatever its currency. Without a draft the result is
 * undefined, and the note then has no sentence on another filing period.
 */
function otherFilingOf({ returns }: Filings, iso: string): VatFiling | undefined {
  return returns.find(({ country }) => country === iso)?.otherFiling;
}

/** It ends with all that the figures leave out. */
function noteOf(
  filings: Filings,
  { iso, name }: ReturnSchema,
  { currency, selfAssessed }: Pick<VatPosition, 'currency' | 'selfAssessed'>,
): string {
  const { refunds, returns, undecided, inNextRun } = filings;
  // Only claims in the worksheet's own currency are summed, since the sentence states one amount
  // in one currency.
  const elsewhere = refunds.filter((claim) => claim.country !== iso && claim.currency === currency);
  const refund = sumBy(elsewhere, ({ vat }) => vat);
  const late = inNextRun.filter((draft) => draft.country === iso && draft.currency === currency);
  // The late drafts go through positionsOf so that their purchase VAT is counted in the same way
  // as that of the return itself. A late draft for Malta with 18.00 on domestic purchases gives
  // 18.00 here.
  const lateVat = sumBy(positionsOf(late), ({ purchases }) => purchases.vat);
  const others = returns.filter((draft) => draft.country === iso && draft.currency !== currency);
  const filing = otherFilingOf(filings, iso);
  const own = ownCurrencyOf(iso);
  const money = (amount: number) => `${fmtNum(amount, currency)} ${currency}`;
  // A condition that fails leaves false, null, undefined or an empty string in the list, and
  // joinPresent has to skip these. The tests on amounts are `!== 0` and not `> 0`, so that a
  // negative amount from corrections is reported too.
  const sentences = [
    `Return worksheet for ${name}, ${currency}. Figures are computed from documented, fiscally-verified invoices in the period; deductible input VAT is what Tolvik’s VAT engine found deductible in this state’s return, document by document, with the law it rests on. Box numbers are shown only where they are certain; map the other lines with the form’s instructions. Verify against your local filing rules before submission — this is a worksheet, not a certified electronic return.`,
    filing &&
      `The return of ${name} is ${FILED[filing]}: these figures are for comparison, and not to be filed for this period.`,
    own && currency !== own && `The return is in ${own}: convert these figures at the rate that ${name} prescribes.`,
    'Purchases are those whose VAT this return deducts.',
    refund !== 0 &&
      `${money(refund)} of input VAT from other states is reclaimed by refund (Directive 2008/9/EC) and is not deducted here.`,
    others.length > 0 &&
      `Documents in ${others.map((draft) => draft.currency).join(', ')} are not in these figures: add them by hand.`,
    undecided > 0 &&
      `${plural(undecided, 'document')} of the period ${pluralWord(undecided, 'is', 'are')} still to be read or checked and not in these figures.`,
    lateVat !== 0 &&
      `${money(lateVat)} of the input VAT is of purchases that came after this period’s run was kept. The next run deducts it too: keep this period’s run again before you file these figures, or leave that VAT to the next return.`,
    selfAssessed !== 0 && `Output VAT includes ${money(selfAssessed)} self-assessed on purchases under reverse charge.`,
  ];
  return joinPresent(sentences, ' ');
}

/** In the state's own currency, whichever the period's first sale was in, unless there are only others. */
function positionIn(filings: Filings, iso: string): Omit<VatPosition, 'returns'> {
  // There can be several positions, one for instance in euros and one in dollars, but the
  // worksheet shows a single currency. noteOf names the others.
  const positions = positionsOf(filings.returns.filter(({ country }) => country === iso));
  // Null for an unknown state. No position matches null, so the first one is taken.
  const own = ownCurrencyOf(iso);
  const nothing = { net: 0, vat: 0 };
  // Malta with drafts in USD and EUR gets the euro position, wherever it stands in the list.
  // Poland with a euro draft alone gets that one. A state without drafts gets zeros in its own
  // currency, or in euros if that is unknown, so the caller has a position to work with in every
  // case.
  return (
    positions.find(({ currency }) => currency === own) ??
    positions[0] ?? {
      currency: own ?? 'EUR',
      sales: nothing,
      selfAssessed: 0,
      purchases: nothing,
      output: 0,
      netDue: 0,
    }
  );
}

/** The return of one state as the period's run has it. */
export function buildVatReturn(filings: Filings, code: string): VatReturnWorksheet {
  // The schema's upper-case code is used from here on, not the argument: drafts are matched by
  // exact comparison, and `mt` would find none.
  const schema = returnSchema(code);
  const { iso, name, authority, lines } = schema;
  const position = positionIn(filings, iso);
  const { currency, sales, selfAssessed, purchases, output, netDue } = position;
  // `output` already contains the self-assessed VAT, so adding `selfAssessed` here would count it
  // twice. For Malta it is 248, of which 180 is self-assessed.
  const figures: Record<LineKind, number> = {
    outputNet: sales.net,
    outputVat: output,
    inputNet: purchases.net,
    deductible: purchases.vat,
    netDue,
  };
  // Output, deductible and net appear twice: as printed lines, and as named fields that
  // sealedFigures reads. Both must come from the same position, or the page would differ from what
  // is signed. The sales are filtered before they are sorted; filter makes a new array, so the
  // sort leaves the filings in their order.
  return {
    country: iso,
    countryName: name,
    authority,
    currency,
    from: filings.from,
    to: filings.to,
    lines: lines.map(({ kind, box, label }) => ({ box, label, amount: figures[kind] })),
    outputVat: output,
    selfAssessed,
    deductibleVat: purchases.vat,
    netDue,
    outputByRate: filings.salesByRate
      .filter((sold) => sold.country === iso && sold.currency === currency)
      .sort((left, right) => right.rate - left.rate)
      .map(({ rate, net, vat }) => ({ rate, taxable: net, vat })),
    note: noteOf(filings, schema, position),
    otherFiling: otherFilingOf(filings, iso),
  };
}

/** What the signature seals of a worksheet. Its fingerprint covers the same. */
export function sealedFigures({ country, currency, outputVat, deductibleVat, netDue }: VatReturnWorksheet) {
  // verifyPayload spreads these keys into the signed JSON, so their names are part of what the
  // verification page reads. The net values of sales and purchases are not among them.
  return {
    ctry: country,
    out: sealedAmount(outputVat, currency),
    ded: sealedAmount(deductibleVat, currency),
    net: sealedAmount(netDue, currency),
  };
}
