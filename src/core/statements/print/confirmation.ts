/** Confirms one payment as it is recorded on the account, with its status at the time of issue. */
import { partyName } from '#shared/bank-records';
import { joinPresent } from '#shared/text';
import { numberOr, text } from '#shared/values';
import { MINUS } from '#shared/written-money';
import { issueDate } from '../fingerprint';
import type { StatementData, StatementMeta, StatementRequest, StatementTransaction, VerifyLink } from '../records';
import { DASH, issuerName, upTo } from '../vocabulary';
import { renderClosingPage } from './closing-page';
import { block, type Content, type Html, html } from './html';
import { footerTemplate, renderCover, renderHolder, renderMasthead, renderPage } from './page';
import { section, unsigned } from './vocabulary';

type Payment = Partial<StatementTransaction>;

const CONFIRMATION_CSS = `
.pay-head { display: flex; justify-content: space-between; align-items: center; margin: 8px 0 12px; padding: 18px 20px;
  background: var(--wash); border-radius: 8px; }
.pay-amount { font-size: 30px; font-weight: 600; line-height: 1.1; }
.pay-amount .unit { font-size: 13px; }
.pay-status { padding: 3px 12px; border-radius: 12px; color: var(--dim); background: var(--rule); font-size: 10px;
  font-weight: 600; }
.pay-status.done { color: var(--good); background: #e3f4ea; }
.pay-status.pending { color: var(--warn); background: #fdf3dd; }
.pay-facts { grid-template-columns: 130px minmax(0, 1fr); gap: 0; margin-bottom: 14px; font-size: 10.5px; }
.pay-facts > * { padding: 7px 0; border-bottom: 0.5px solid var(--rule); }
`;

const DIRECTIONS = {
  out: { label: 'Outgoing payment', party: 'Beneficiary', sign: MINUS, preposition: 'to' },
  in: { label: 'Incoming payment', party: 'Payer', sign: '+', preposition: 'from' },
  neutral: { label: 'Transfer', party: 'Payer', sign: '+', preposition: 'from' },
};

const DONE = /execut|complet|settl|book|success|done|paid/;
const DENIED = new RegExp(
  `(?<![a-z])(un|in|non|not|partly|partially)[ _-]?(${DONE.source})|fail|reject|cancel|revers|return|abandon`,
);
const WAITING = /pending|await|hold|progress|queue/;

/** A state that only holds a word of completion, as "unpaid" and "awaiting settlement" do, is not certified as one. */
function statusOf({ state }: Payment): { words: string; tone: 'done' | 'pending' | 'other' } {
  const lower = text(state).toLowerCase();
  if (!DENIED.test(lower)) {
    if (DONE.test(lower) && !WAITING.test(lower)) return { words: 'Completed', tone: 'done' };
    if (WAITING.test(lower) || lower.includes('process')) return { words: 'Pending', tone: 'pending' };
  }
  return { words: state || 'Recorded', tone: 'other' };
}

function directionOf({ direction }: Payment) {
  return DIRECTIONS[direction === 'out' || direction === 'in' ? direction : 'neutral'];
}

function amountOf(payment: Payment): string {
  return directionOf(payment).sign + unsigned(numberOr(payment.amount, 0), payment.currency);
}

function fact(label: string, value: Content): Html {
  return html`<dt>${label}</dt><dd>${value}</dd>`;
}

function paymentSection(payment: Payment, { dataUntil }: StatementRequest): Html {
  const { label, party } = directionOf(payment);
  const { words, tone } = statusOf(payment);
  const { fee } = payment;
  const facts = [
    fact('Direction', label),
    fact('Date', joinPresent([payment.date || DASH, payment.time])),
    fact(party, [partyName(payment) || DASH, block('mono dim', payment.partnerAccount)]),
    fact('Reference', payment.reference ?? payment.narrative ?? DASH),
    fact('Bank reference', block('mono', payment.bankReference || DASH)),
    fee && fact('Fee', joinPresent([unsigned(fee.amount, fee.currency), fee.currency], ' ')),
    fact('Type', payment.typeLabel || DASH),
  ];
  return section('Payment confirmation', null, [
    html`<div class="pay-head">
      <div class="pay-amount">${amountOf(payment)} <span class="unit">${payment.currency}</span></div>
      <span class="pay-status ${tone}">${words}</span>
    </div>
    <dl class="kv pay-facts">${facts}</dl>`,
    block(
      'note',
      `This document confirms the payment above as recorded on the account. The status shown ${dataUntil ? `is from bank data ${upTo(dataUntil)}` : "reflects the payment's state at the time of issue"} and may change until the transfer is fully settled.`,
    ),
  ]);
}

function closingPage(
  payment: Payment,
  { dataUntil }: StatementRequest,
  meta: StatementMeta,
  data: StatementData,
  verify: VerifyLink,
): Promise<Html> {
  const issuer = issuerName(meta.issuer);
  const named = partyName(payment);
  const party = named && `${directionOf(payment).preposition} ${named}`;
  const summary = joinPresent([amountOf(payment), payment.currency, party], ' ');
  return renderClosingPage(meta, data, verify, {
    title: 'Payment confirmation',
    lead: `Official payment confirmation issued by ${issuer}`,
    paragraphs: [
      `This confirmation was issued on ${meta.issuedAt} from ${issuer}’s system of record. ${issuer} confirms the payment set out above — ${summary} — as recorded on the account, with the status shown ${dataUntil ? `from bank data ${upTo(dataUntil)}` : 'as at the issue time'}.`,
      verify.signed
        ? `This confirmation is digitally signed with ${issuer}’s Ed25519 key (id ${verify.keyId}). Scanning the code verifies the signature against ${issuer}’s published public key and shows the sealed payment details — amount, currency, date, counterparty, reference and status — for you to confirm against this document. The fingerprint below is a digest of those attested details, which ${issuer} can confirm on request, quoting the reference.`
        : `A digital signature could not be generated for this confirmation, so verification is limited to the fingerprint below — a digest of the attested payment details that ${issuer} can confirm on request, quoting the reference. This is not a cryptographic signature.`,
    ],
    fingerprintLabel: 'Confirmation fingerprint',
    refLabel: 'Confirmation no.',
  });
}

export async function buildPaymentConfirmationPdfHtml(
  request: StatementRequest,
  meta: StatementMeta,
  data: StatementData,
  verify: VerifyLink,
): Promise<string> {
  const payment: Payment = request.transactions[0] ?? {};
  const { name, address } = request.accountHolder ?? { name: request.clientLabel || 'Tolvik' };
  const cover = renderCover({
    holderLabel: 'Account holder',
    holderHtml: renderHolder({ name, address }, []),
    detailsLabel: 'Confirmation details',
    coverRows: [
      ['Issued', issueDate(meta.issuedAt)],
      ['Payment date', payment.date || DASH],
      ['Status', statusOf(payment).words],
    ],
  });
  return renderPage('Tolvik payment confirmation', CONFIRMATION_CSS, [
    renderMasthead(meta, data.logoB64, 'Payment confirmation'),
    cover,
    paymentSection(payment, request),
    await closingPage(payment, request, meta, data, verify),
  ]);
}

export function payConfFooterTemplate(meta: StatementMeta): string {
  return footerTemplate(meta, 'Official payment confirmation');
}
