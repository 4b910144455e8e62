/** The statement's transactions, one table row each. */
import type { LinkRole } from '#core/documents/rows';
import { roleCaption } from '#shared/document-kinds';
import { joinPresent } from '#shared/text';
import { text } from '#shared/values';
import type { StatementRow, StatementTransaction } from '../../records';
import { DASH, directedAmount, signed } from '../../vocabulary';
import { block, type Content, type Html, html } from '../html';
import { numCell, table, wideRow } from '../tables';
import { categoryColor, section } from '../vocabulary';
import { hostedDocs, type Register } from './register';

const CODES_PER_ROW = 2;
const PILLS_PER_ROW = 3;
const NARRATIVE_MAX = 70;

/** Which of a row's documents get its codes. */
const ROLE_PRIORITY: Record<LinkRole, number> = {
  invoice: 0,
  receipt: 1,
  payslip: 1,
  credit_note: 2,
  proforma: 3,
  payment_proof: 4,
  other: 5,
};

/**
 * Maps a direction to the CSS class of the amount cell; neutral movements get no colour class.
 */
const DIRECTION_TONES = { in: 'good', out: 'bad', neutral: '' };

/**
 * Matches only at the start and only when white space follows, so "POS Green Shop" becomes "Green
 * Shop" while "Postal Office" stays whole.
 */
const CARD_PREFIX =
  /^(Purchases & Services|E-?commerce|ATM Withdrawal|Cash Withdrawal|Cash Advance|POS|Refund|Online Purchase)\s+/i;

const DOCUMENTED_MARK = html`<span class="good" title="Fully documented">●</span> `;
const OWN_TRANSFER_MARK = html`<span class="tag" title="Movement between the holder’s own accounts — not income or expense">OWN TRANSFER</span>`;

function withoutCardPrefix(words: string | null): string {
  return text(words).replace(CARD_PREFIX, '').trim();
}

function counterparty(txn: StatementTransaction): Content {
  if (txn.cardLast4) {
    // The narrative stands in only when the merchant is empty. The fallback words apply after
    // stripping, so text that was nothing but a prefix and a space also ends as "Card payment".
    const merchant = withoutCardPrefix(txn.merchant || txn.narrative) || 'Card payment';
    return [html`<b>${merchant}</b>`, block('sub', txn.merchantCountry)];
  }
  const narrative = withoutCardPrefix(txn.narrative);
  const title = txn.partnerName || narrative || DASH;
  const country = txn.partnerCountryCode && `(${txn.partnerCountryCode})`;
  // The narrative is repeated beneath the title only when it says something different, ignoring
  // case. Without a partner name the narrative is itself the title, so it is not printed twice.
  // The country is shown only beside a partner account.
  return [
    html`<b>${title}</b>`,
    block('sub', txn.partnerAccount && joinPresent([txn.partnerAccount, country], ' ')),
    block('sub', narrative.toLowerCase() !== title.toLowerCase() && narrative.slice(0, NARRATIVE_MAX)),
  ];
}

function category(name: string | null | undefined): Html {
  if (!name) return html`<span class="dim">${DASH}</span>`;
  return html`<i class="dot" style="background: ${categoryColor(name)}"></i>${name}`;
}

function feeWords({ feeName, fee }: StatementTransaction): string | null {
  // A named fee wins over its amount. A missing or zero fee gives null, so no "Fee 0" is printed.
  return feeName || (fee?.amount ? `Fee ${signed(fee.amount, fee.currency)} ${fee.currency}` : null);
}

function pill(words: string | null, { light }: { light: boolean }): Html | null {
  return words ? html`<span class="${light ? 'pill light' : 'pill'}">${words}</span>` : null;
}

function documentPills({ docs, invoiceNumber, attachments }: StatementRow): Content {
  // A document with neither number nor vendor gives a null pill, which the empty array removes, so
  // it does not use up one of the three places. Proformas and payment proofs are set lighter than
  // the rest.
  const pills = docs.flatMap(
    ({ docNumber, vendorName, role }) =>
      pill(docNumber || vendorName, { light: role === 'proforma' || role === 'payment_proof' }) ?? [],
  );
  if (pills.length > 0) return pills.slice(0, PILLS_PER_ROW);
  // Used only when no document gave a pill: first the row's own invoice number, then its
  // attachments in the lighter style.
  return pill(invoiceNumber, { light: false }) ?? pill(attachments, { light: true });
}

function ownMoneyMark({ internal, compliance }: StatementRow): Content {
  // An internal movement is marked as a transfer whatever its compliance value, so a row never
  // carries both marks.
  if (internal) return OWN_TRANSFER_MARK;
  return compliance === 'exempt_own_funds' && html`<span class="tag dim">OWN FUNDS</span>`;
}

function captionedCode(code: Html | null | undefined, caption?: string): Content {
  // Without a code the caption goes too, so no label is left standing alone.
  return code && html`<div>${block('row-qr', code)}${caption}</div>`;
}

function documentCodes(row: StatementRow, { entries, codes }: Register): Content {
  const hosted = hostedDocs(row);
  // A row without linked documents may still have a link of its own, and its code is then printed
  // without a caption.
  if (hosted.length === 0) return block('codes', row.capabilityUrl && captionedCode(codes.get(row.capabilityUrl)));
  // `toSorted` copies, so the row's own document order is untouched, and equal ranks keep that
  // order. A payment proof, an invoice and a receipt sort to invoice, receipt, payment proof, and
  // the first two get codes.
  const shown = hosted
    .toSorted((left, right) => ROLE_PRIORITY[left.role] - ROLE_PRIORITY[right.role])
    .slice(0, CODES_PER_ROW)
    .map((doc) => captionedCode(codes.get(doc.capabilityUrl), roleCaption(doc.role)));
  // Lists every linked document, including those whose codes are already shown. The lookup by
  // `invoiceId` relies on the register having been built from these same rows.
  const numbers = hosted.map((doc) => `№${entries.get(doc.invoiceId)?.number}`).join(', ');
  const more = hosted.length > CODES_PER_ROW && `all ${hosted.length} documents in the register: ${numbers}`;
  return [block('codes', shown), block('sub', more)];
}

function reference(row: StatementRow, register: Register): Content {
  const { txn } = row;
  // Puts the optional details of a payment under its reference: exchange rate, fee, pills and
  // marks, then the codes. The dot comes first and appears only for rows whose compliance is
  // complete.
  return [
    row.compliance === 'complete' && DOCUMENTED_MARK,
    txn.reference,
    block('sub', txn.rate ? `FX @ ${txn.rate}` : null),
    block('sub', feeWords(txn)),
    block('marks', [documentPills(row), ownMoneyMark(row)]),
    documentCodes(row, register),
  ];
}

function ledgerRow(row: StatementRow, register: Register, withBank: boolean): Html {
  const { txn } = row;
  // The currency goes beneath each amount because one ledger can mix currencies and has no
  // currency column.
  const amount = [html`<b>${signed(directedAmount(txn), txn.currency)}</b>`, block('sub', txn.currency)];
  return html`<tr>
    <td>${txn.date}${block('sub', withBank && txn.ownBankName)}</td>
    <td>${category(txn.category)}</td>
    <td>${counterparty(txn)}</td>
    <td>${reference(row, register)}</td>
    ${numCell(amount, DIRECTION_TONES[txn.direction])}
  </tr>`;
}

export function renderLedger(rows: readonly StatementRow[], register: Register, withBank: boolean): Html {
  const body = rows.map((row) => ledgerRow(row, register, withBank));
  // Four headings and one figure make the five columns that the empty row spans, so a statement
  // without transactions still prints its table.
  const ledger = table({
    className: 'ledger',
    heads: ['Date', 'Category', 'Counterparty', 'Reference'],
    figures: ['Amount'],
    rows: body.length > 0 ? body : wideRow('empty', 5, 'No transactions in this range.'),
  });
  return section('Transactions', null, ledger);
}
