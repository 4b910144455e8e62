/** The words beside the code. */
import { button } from '#pages/kit/button';
import { type Child, el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { row, stack } from '#pages/kit/layout';
import { eyebrow, prose } from '#pages/kit/text';
import type { CompanyQr, Payreq } from '#shared/payment-requests/records';
import { joinPresent } from '#shared/text';
import { assuranceBadge, ivyAmount, requestProgress } from '../parts';
import { isLive, requestDay } from '../words';
import { openDocument } from './document';

const FUNDING_NOTE =
  'A funding request is not an invoice: the owner’s money is capital. It is cancelled from Budget › Cash › Requests, where what was received stays received.';

/**
 * The company it was sent to comes first. The payer is named only for a funding request without
 * one; for other requests `party` is false or undefined and the label is the kind alone.
 */
function requestLabel({ to, payer }: Payreq, isFunding: boolean): string {
  const party = to ? `sent to ${to.name}` : isFunding && payer && `with ${payer.name}`;
  return joinPresent([isFunding ? 'Funding request' : 'Payment request', party]);
}

/**
 * A fact without a value loses its row: "Payable until" is false once the request is no longer
 * live. The file row stays in every case, because an empty list of names falls back to a sentence.
 */
function requestFacts(request: Payreq, isFunding: boolean): HTMLElement {
  const files = request.docs.map(({ name }) => name ?? 'Attached').join(', ');
  const facts = [
    ['Reference', request.reference],
    ['Due', requestDay(request.due)],
    ['Payable until', isLive(request) && requestDay(request.expiresAt)],
    [isFunding ? 'Funding request' : 'Bill', files || 'No file — the payer sees the amount and reference'],
  ] as const;
  return keyValues(facts.filter(([, value]) => value));
}

/**
 * Parts that do not apply are left as false or undefined among the children. The payee's own name
 * wins over `companyName`, which only fills in when the request carries none. The confirmation
 * button needs a payment that has its document, so it can be absent on a paid request too.
 */
export function requestDetails(mcId: number, request: Payreq, companyName: string, isFunding: boolean): Child[] {
  const confirmation = request.paid?.confirmationDoc;
  const title = 'Payment confirmation';
  return [
    stack(
      { gap: 2 },
      eyebrow(requestLabel(request, isFunding)),
      ivyAmount(request.amount, request.currency),
      row({ wrap: true }, el('h3', {}, `to ${request.payee.name ?? companyName}`), assuranceBadge(request)),
    ),
    requestFacts(request, isFunding),
    isFunding && prose(FUNDING_NOTE),
    requestProgress(request),
    confirmation && row({}, button(title, { onClick: () => void openDocument(mcId, confirmation, title) })),
  ];
}

/**
 * A company's code carries no amount, due date or progress, since the payer types the amount and
 * the reference; only the name, the assurance and a hint are shown.
 */
export function companyDetails(qr: CompanyQr): Child[] {
  return [
    stack({ gap: 2, align: 'start' }, eyebrow('Pay by Tolvik'), el('h2', {}, qr.name), assuranceBadge(qr)),
    prose(
      'The payer scans it with Tolvik Quendrill, types the amount and the reference, and pays. You are told when their payment is sent.',
    ),
  ];
}
