/** QR pay: payment requests, each company's standing code, and its limit for paying with one press. */
import { randomInt } from 'node:crypto';
import { SITE } from '#shared/addresses';
import { getOrCreate, range } from '#shared/collections';
import type { PayreqBody } from '#shared/payment-requests/new-request';
import { type JsonRecord, records, text, textOrNull } from '#shared/values';
import type { Bills } from '../bills/bills';
import { fileInVault } from '../bills/files';
import { qrLimitOf, qrLimits } from '../bills/paying';
import type { CompanyCall, Network } from '../network';
import { pageOf } from '../paging';
import { refuse } from '../refusals';
import type { Vaults } from '../vault/routes';
import { ACTIVE, epcOf, type PaymentRequest, PaymentRequests, payeeOf } from './requests';

/**
 * Exactly 32 characters, without 0, 1, 8 and 9. Ten of them make 32^10, or 2^50, possible codes.
 */
const BASE32 = 'abcdefghijklmnopqrstuvwxyz234567';
/**
 * Cancelled and declined requests get no count, although the list can show them.
 */
const COUNTED = ['open', 'claimed', 'paid', 'settled'];

/**
 * The request's own id, state and rev come after the spread, so they win over fields of the same
 * name. `is_me` depends on who asks.
 */
function answerOf({ id, state, rev, createdBy, fields }: PaymentRequest, { person }: CompanyCall): JsonRecord {
  return {
    ...fields,
    request: id,
    state,
    rev,
    created_by: { label: createdBy.name, is_me: createdBy.uid === person.uid },
  };
}

function readBody({ amount, currency, reference, due, to_uid }: JsonRecord): PayreqBody {
  // A string of digits in the currency's minor unit, without a leading zero: "1250" passes, while
  // "0", "012", "12.50" and the number 1250 are refused.
  if (typeof amount !== 'string' || !/^[1-9]\d*$/.test(amount)) refuse(422, 2705, 'No amount.');
  if (!/^[A-Z]{3}$/.test(text(currency))) refuse(422, 2712, '');
  const optional = (value: unknown) => textOrNull(value) ?? undefined;
  return {
    amount,
    currency: text(currency),
    reference: optional(reference),
    due: optional(due),
    to_uid: optional(to_uid),
  };
}

function isListed({ state, fields }: PaymentRequest, { query }: CompanyCall): boolean {
  // "active" stands for two states; another value has to equal the state. Without a filter, or
  // with "all", the second element matches and every state passes.
  const isInState = query.state === 'active' ? ACTIVE.includes(state) : [state, 'all'].includes(query.state ?? 'all');
  return isInState && (!query.kind || query.kind === fields.kind);
}

export function payreqRoutes(network: Network, vaults: Vaults, bills: Bills) {
  const requests = new PaymentRequests(network, vaults, bills);
  const codes = network.keep('network.company-codes', () => new Map<string, { short: string; rotated_at: string }>());
  // Read anew at each call, so changing these on the returned handle works at once.
  const settings = { pageSize: 50, off: new Set<string>() };
  network.features.add('qr_pay');

  // Registers a route for members that answers 404 as long as QR pay is off for their company.
  // This comes before the handler, and so before its own check of permissions.
  function route(method: 'GET' | 'POST', path: string, handler: (call: CompanyCall) => unknown): void {
    network.companyRoute(method, path, 'member', (call) =>
      settings.off.has(call.company.uid) ? refuse(404, 2700, 'Not found.') : handler(call),
    );
  }

  function companyCode({ company: { uid, name } }: CompanyCall): JsonRecord {
    // The first call makes the code and later ones find it, so it stays the same until it is
    // rotated.
    const code = getOrCreate(codes, uid, () => ({
      short: range(10)
        .map(() => BASE32[randomInt(BASE32.length)])
        .join(''),
      rotated_at: network.nowIso(),
    }));
    // Null until the company has published an account. The code is answered all the same, but as
    // not payable, with assurance "none" and no QR content.
    const payee = payeeOf(network, uid);
    return {
      ...code,
      url: `${SITE}p/c/${code.short}`,
      company_uid: uid,
      name,
      payee,
      assurance: payee?.assurance ?? 'none',
      payable: payee !== null,
      epc: payee && epcOf(payee),
      qr_limit: qrLimitOf(network, uid),
    };
  }

  route('GET', 'payreqs', (call) => {
    // The counts below are taken from this full list and not from the filtered one, so they stay
    // the same whichever filter is chosen.
    const all = requests.of(call.company.uid);
    const listed = all.filter((request) => isListed(request, call));
    const { items, cursor } = pageOf(listed, call.query.cursor, settings.pageSize);
    return {
      payreqs: items.map((request) => answerOf(request, call)),
      cursor,
      counts: Object.fromEntries(
        COUNTED.map((counted) => [counted, all.filter(({ state }) => state === counted).length]),
      ),
      qr_limit: qrLimitOf(network, call.company.uid),
    };
  });

  route('POST', 'payreqs', (call) => {
    const { company, person, body, can } = call;
    if (!can('payments.request')) refuse(403, 2709, '');
    // The documents are looked up in the company's own vault before a request exists, since
    // `create` later copies them from there.
    const docs = records(body.docs).map((sent) => fileInVault(vaults, company.uid, sent));
    const request = requests.create(company.uid, readBody(body), { uid: person.uid, name: person.name }, docs);
    // Builds the whole response itself in order to answer 201; the other handlers return just
    // their data.
    return Response.json({ message: 'OK', data: { payreq: answerOf(request, call), created: true } }, { status: 201 });
  });

  route('POST', 'payreqs/:id/cancel', (call) => {
    if (!call.can('payments.request')) refuse(403, 2709, '');
    // Searches the caller's own company alone, so another company's request is as unknown as one
    // that does not exist.
    const request =
      requests.of(call.company.uid).find(({ id }) => id === call.param('id')) ?? refuse(404, 2713, 'Not found.');
    requests.cancel(request);
    return { payreq: answerOf(request, call) };
  });

  route('GET', 'company-qr', companyCode);

  route('POST', 'company-qr/rotate', (call) => {
    // Deleting is all that rotating takes: `companyCode` finds none and makes a new one with a new
    // `rotated_at`. The old code is no longer kept.
    codes.delete(network.inCompany(call, call.company.uid, ['payments.approve', 'people.admin']).company.uid);
    return companyCode(call);
  });

  route('POST', 'qr-limit', ({ company, can, body: { amount_minor, currency } }) => {
    if (!can('payments.approve')) refuse(403, 2714, 'Not allowed.');
    if (typeof amount_minor !== 'number' || typeof currency !== 'string') refuse(422, 2712, '');
    // Replaces the company's former limit. The answer is then read back through `qrLimitOf`, as
    // the other routes do.
    qrLimits(network).set(company.uid, { amount_minor, currency });
    return { qr_limit: qrLimitOf(network, company.uid) };
  });

  // Adds the settings to the instance itself. A spread copy would lose the class's methods, which
  // live on its prototype.
  return Object.assign(requests, { settings });
}
