/** The money that a company has asked others for, as a supplier's board shows it beside its own bills. */
import { primaryOf } from '#core/store/companies';
import { errorText } from '#shared/errors';
import { toCents } from '#shared/money';
import { minorAsDecimal } from '#shared/payment-requests/new-request';
import type { Payreq } from '#shared/payment-requests/records';
import { failed, type Result } from '../../bills/client/transport';
import { listPayreqs } from '../../requests';
import type { IncomingMoney } from '../records';

const LONGEST_REASON = 120;

function incomingOf(request: Payreq): IncomingMoney {
  const { ownReference, to, payer, createdAt, due, qzRef, amount, state, paid } = request;
  const currency = request.currency ?? 'EUR';
  return {
    request: request.request,
    invoice: ownReference,
    client: to?.name ?? payer?.name ?? null,
    order: null,
    orderFor: null,
    approvedAt: null,
    issued: createdAt?.slice(0, 10) ?? null,
    due,
    qzRef: qzRef || null,
    // A request counts the currency's own smallest unit, but a bill hundredths.
    amountMinor: amount === null ? 0 : toCents(Number(minorAsDecimal(amount, currency))),
    currency,
    state,
    paidAt: paid?.at ?? null,
  };
}

export async function incoming(mcId: number): Promise<Result<{ incoming: IncomingMoney[] }>> {
  try {
    const listed = await listPayreqs(primaryOf(mcId));
    return listed.ok ? { ok: true, incoming: listed.payreqs.map(incomingOf) } : listed;
  } catch (error) {
    return failed(errorText(error, LONGEST_REASON));
  }
}
