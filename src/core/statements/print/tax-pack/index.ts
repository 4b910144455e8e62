/** One company's taxes in one jurisdiction over one period, with every data gap disclosed and counted. */
import { joinPresent } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { issueDate } from '../../fingerprint';
import type { StatementData, StatementMeta, StatementRequest, VerifyLink } from '../../records';
import type { MovementRow, StatutoryLine, TaxPackPayroll, TaxPackQuality } from '../../tax-pack/records';
import { DASH, issuerName, signed } from '../../vocabulary';
import { renderOfficialDoc } from '../frame';
import { block, type Content, type Html, html } from '../html';
import { renderHolder } from '../page';
import { netTone, numCell, table } from '../tables';
import { ISSUE_LABEL, issueChips, partyKv, section } from '../vocabulary';
import { registerSection } from './register';
import { vatSection } from './vat';

/**
 * Printed above the section even when nothing is missing.
 */
const MISSING_NOTE =
  'Bank transactions assigned to this jurisdiction whose supporting documents are missing, partial or unverified. These are disclosed, not assumed: no VAT has been claimed on what lacks its document. Where the country was inferred from a card narrative (which often names the card processor’s city rather than the merchant’s), the row says so — confirm before relying on it.';
const PAYROLL_NOTE =
  'From issued payslips whose rule pack is this jurisdiction. Withheld amounts are the employees’ contributions and income tax; employer contributions are on top of gross pay.';

/**
 * Tables here can mix currencies, so the code stands beside each figure; a null currency relies on
 * `joinPresent` to leave it out.
 */
function money(amount: number, currency: string | null): string {
  return joinPresent([signed(amount, currency), currency], ' ');
}

/**
 * The class `keep` holds the whole list on one page.
 */
function pairs(entries: readonly (readonly [label: string, value: Content])[]): Html {
  return html`<dl class="kv keep">${entries.map(([label, value]) => html`<dt>${label}</dt><dd>${value}</dd>`)}</dl>`;
}

/**
 * Shared by the missing documents and the other taxes. Its five cells must match the heads both
 * callers pass: date, party, amount, documents, transaction. `||` lets an empty counterparty, not
 * just a null one, fall back to the narrative and then to a dash.
 */
function movementRow(row: MovementRow, underParty: Content, documents: Content): Html {
  return html`<tr>
    <td class="dim nowrap">${row.date || DASH}</td>
    <td>${row.counterparty || row.narrative || DASH}${block('sub', underParty)}</td>
    ${numCell(money(row.amount, row.currency), netTone(row.amount))}
    <td>${documents}</td>
    <td class="mono sub">${row.transferId}</td>
  </tr>`;
}

/**
 * The title counts the same list that fills the rows, so the two cannot differ.
 */
function missingSection(missing: readonly MovementRow[]): Html {
  const rows = missing.map((row) => {
    // A document with role "invoice" and label "A-7" reads "invoice: A-7", below the chips of the
    // issues.
    const linked = joinPresent(row.docs.map(({ role, label }) => `${role}: ${label}`));
    return movementRow(row, row.category, [issueChips(row.issues), block('sub', linked)]);
  });
  // An empty list gets a sentence instead of a table with bare heads; the title then ends in 0.
  const body =
    rows.length > 0
      ? table({ heads: ['Date', 'Counterparty'], figures: ['Amount'], lastHeads: ['Gap', 'Txn'], rows })
      : block('note', 'None — every transaction in this jurisdiction is documented.');
  return section(`Transactions still lacking documentation · ${missing.length}`, MISSING_NOTE, body);
}

/**
 * Anything but `employee` reads as an employer contribution, so a third kind of side would need
 * its own words here.
 */
function statutoryRow({ label, ref, side, amount, currency }: StatutoryLine): Html {
  return html`<tr>
    <td>${label}${block('sub', ref)}</td>
    <td class="dim">${side === 'employee' ? 'withheld from pay' : 'employer contribution'}</td>
    ${numCell(money(amount, currency))}
  </tr>`;
}

/**
 * Ends in one of three ways: left out, no payslips, or the figures with their statutory lines.
 */
function payrollSection({ withheld, payslips, byCurrency, lines }: TaxPackPayroll): Html {
  const title = 'Payroll · statutory lines';
  // This test must precede the count. With payroll withheld and no payslips, the pack says only
  // that payroll was left out; the other order would disclose that there were none.
  if (withheld) return section(title, 'Left out: the person who issued this pack may not see the company’s payroll.');
  if (payslips === 0) return section(title, 'No payslips issued under this jurisdiction’s rules in the period.');
  // Gives one line per currency, in the same order for gross, net and employer cost, so that the
  // lines can be read across. Nothing is added up between currencies.
  const perCurrency = (figure: 'gross' | 'net' | 'employerCost') =>
    byCurrency.map((totals) => html`<div>${money(totals[figure], totals.currency)}</div>`);
  return section(title, null, [
    pairs([
      ['Payslips', payslips],
      ['Gross pay', perCurrency('gross')],
      ['Net pay', perCurrency('net')],
      ['Employer cost', perCurrency('employerCost')],
    ]),
    table({ heads: ['Line', 'Side'], figures: ['Amount'], rows: lines.map(statutoryRow) }),
    block('note', PAYROLL_NOTE),
  ]);
}

/**
 * Uses the same rows as the missing documents, but with labels alone and no category under the
 * party.
 */
function otherTaxesSection(payments: readonly MovementRow[]): Html {
  const title = `Other taxes & duties paid · ${payments.length}`;
  if (payments.length === 0) {
    return section(title, 'No transactions categorised as taxes & duties in this jurisdiction for the period.');
  }
  const rows = payments.map((row) => {
    const linked = joinPresent(row.docs.map((doc) => doc.label));
    // With no documents the joined labels are an empty string, and the chip takes their place.
    return movementRow(row, null, linked || html`<span class="chip">no document</span>`);
  });
  const heads = ['Date', 'Authority / counterparty'];
  return section(title, null, table({ heads, figures: ['Amount'], lastHeads: ['Document', 'Txn'], rows }));
}

function qualitySection({ invoices, clean, withIssues, issuesByKind, missingTransactions }: TaxPackQuality): Html {
  // A code without an entry in `ISSUE_LABEL` is printed as it is, so a new kind of issue still
  // shows up with its count.
  const issues = Object.entries(issuesByKind).map(
    ([code, count]) => [isKeyOf(code, ISSUE_LABEL) ? ISSUE_LABEL[code].label : code, count] as const,
  );
  // The two fixed rows come first, then a row per kind of issue. Ten invoices with three
  // incomplete read "10 — 7 clean, 3 with gaps".
  const counts = pairs([
    ['Invoices', `${invoices} — ${clean} clean, ${withIssues} with gaps`],
    ['Undocumented txns', missingTransactions],
    ...issues,
  ]);
  return section('Data quality', null, counts);
}

/**
 * Builds the whole pack as HTML: the cover rows, the sections in their printed order, and the
 * words of the verification page go to `renderOfficialDoc`. It is async because the register waits
 * for the code of each invoice.
 */
export async function buildTaxPackPdfHtml(
  request: StatementRequest,
  meta: StatementMeta,
  data: StatementData,
  verify: VerifyLink,
): Promise<string> {
  const pack = request.taxPack;
  // Stops before any section is built, since each of them reads from the pack.
  if (!pack) throw new Error('tax_pack export requires req.taxPack');
  // Without an account holder only a name is known, so the VAT and registration numbers have no
  // value on the cover. `||` also passes over an empty client label.
  const holder = request.accountHolder ?? { name: request.clientLabel || 'Tolvik' };
  // The cover's data gaps add incomplete invoices to undocumented transactions: 3 and 2 give 5.
  // The counts per kind of issue are not added in.
  return renderOfficialDoc(meta, data, verify, {
    eyebrow: 'Tax pack',
    title: 'Tax pack',
    htmlTitle: 'Tolvik tax pack',
    holderLabel: 'Taxable person',
    holderHtml: [renderHolder(holder, ['vatNumber']), partyKv('Reg. no.', holder.registrationNumber)],
    detailsLabel: 'Pack details',
    coverRows: [
      ['Jurisdiction', joinPresent([`${pack.countryName} (${pack.country})`, pack.isHome && 'home'])],
      ['Period', `${request.from} – ${request.to}`],
      ['Issued', issueDate(meta.issuedAt)],
      ['Invoices in register', pack.register.length],
      ['Data gaps', pack.quality.withIssues + pack.quality.missingTransactions],
      ['VAT rates as of', pack.kbAsOf],
    ],
    body: [
      vatSection(pack),
      await registerSection(pack.register),
      missingSection(pack.missing),
      payrollSection(pack.payroll),
      otherTaxesSection(pack.otherTaxes),
      qualitySection(pack.quality),
    ],
    verifyLead: `Official tax pack for ${pack.countryName} · ${request.rangeLabel}`,
    verifyParas: [
      `This pack was issued on ${meta.issuedAt} from ${issuerName(meta.issuer)}’s system of record. It consolidates, for ${pack.countryName}, the period’s VAT by flow and rate, the register of every supporting invoice with a link to its hosted copy, the transactions that still lack documentation, payroll statutory lines and other taxes paid. Data gaps are disclosed in the pack and counted in the sealed summary; nothing is estimated.`,
    ],
    sealedWhat:
      'jurisdiction, period, output and input VAT, reclaimable VAT, the size of the invoice register and the number of undocumented transactions',
    fingerprintLabel: 'Pack fingerprint',
    refLabel: 'Pack no.',
  });
}
