/*
 * Exposes payment requests to the bridge. Each operation turns the given id into the company's
 * primary one, brings loosely typed arguments into shape and hands over to the functions that call
 * the service. Creation first asks whether the person's role allows it. What the person may do,
 * and which companies can be asked, is worked out here from roles, features and the stored
 * companies.
 */
import type { Operations, Sender } from '#bridge/operations';
import { canAct, denyReason, mayStillRead } from '#core/identity/access';
import { uidOf } from '#core/network/company-calls';
import { companyNameOf, listEntities, primaryOf } from '#core/store/companies';
import { uniqueBy } from '#shared/collections';
import type { PayreqInput } from '#shared/payment-requests/new-request';
import { PAYREQ_CODES } from '#shared/payment-requests/words';
import { idOf, text, textOrNull } from '#shared/values';
import { failed } from '../bills/client/transport';
import { cancelPayreq, companyQr, createPayreq, getPayreq, listPayreqs, type PayreqsQuery, setQrLimit } from '.';
import { payreqAttachables, payreqDocument } from './attachments';
import { payreqsOn } from './send';

function company(id: unknown): number {
  return primaryOf(idOf(id));
}

async function create(mcId: number, input: Partial<PayreqInput>) {
  // Asked before the input is checked or a file is read, so a refused role causes no work.
  const denied = denyReason(mcId, 'payments.request');
  return denied ? failed(denied, PAYREQ_CODES.roleRefused) : createPayreq(mcId, input);
}

/** What the person may do with QR pay in the company. */
function payreqCan(mcId: number): { on: boolean; request: boolean; rotate: boolean; limit: boolean } {
  const on = payreqsOn(mcId);
  // Who may approve payments may set the limit and also rotate the code; `people.admin` alone
  // gives only rotation. With QR pay off, all four are false.
  const limit = on && canAct(mcId, 'payments.approve');
  return {
    on,
    request: on && canAct(mcId, 'payments.request'),
    rotate: limit || (on && canAct(mcId, 'people.admin')),
    limit,
  };
}

/** The person's other companies, into whose To Pay a request can be sent. */
function payreqTargets(mcId: number): { uid: string; name: string }[] {
  const ownUid = uidOf(mcId)?.toLowerCase();
  const others = listEntities().flatMap(({ id }) => {
    const uid = uidOf(id)?.toLowerCase();
    // An entry without a uid cannot be addressed and is skipped. Both uids are in lower case, so
    // spelling cannot make the own company a target.
    return uid && uid !== ownUid && mayStillRead(id, 'member') ? { uid, name: companyNameOf(id) } : [];
  });
  return uniqueBy(others, ({ uid }) => uid).sort((one, other) => one.name.localeCompare(other.name));
}

export const payreqOperations = {
  // A default parameter does not catch null, so `??` does.
  payreqsList: (_sender: Sender, id: number, query?: PayreqsQuery) => listPayreqs(company(id), query ?? {}),
  payreqGet: (_sender: Sender, id: number, request: string) => getPayreq(company(id), text(request)),
  payreqCreate: (_sender: Sender, id: number, input: PayreqInput) => create(company(id), input ?? {}),
  payreqCancel: (_sender: Sender, id: number, request: string) => cancelPayreq(company(id), text(request)),
  // Only a literal true rotates, because that ends the old code. Other values just read it.
  payreqCompanyQr: (_sender: Sender, id: number, rotate?: boolean) => companyQr(company(id), rotate === true),
  payreqSetLimit: (_sender: Sender, id: number, amountMinor: string, currency: string) =>
    setQrLimit(company(id), text(amountMinor), text(currency)),
  payreqDocument: (_sender: Sender, id: number, digest: string, mime?: string | null) =>
    payreqDocument(company(id), text(digest), textOrNull(mime)),
  payreqCan: (_sender: Sender, id: number) => payreqCan(company(id)),
  payreqTargets: (_sender: Sender, id: number) => payreqTargets(company(id)),
  payreqAttachables: (_sender: Sender, id: number) => payreqAttachables(company(id)),
} satisfies Operations;
