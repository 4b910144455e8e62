/** A company's payment requests, its QR pay code and its QR limit. Every `mcId` is the company's primary one. */
import { perRun } from '#core/base/lifecycle';
import { serverNow } from '#core/identity/session-store';
import { uidOf } from '#core/network/company-calls';
import { bestEffort, jsonSetting } from '#core/store/settings';
import { SingleFlights } from '#shared/async';
import { DAY_MS, MINUTE_MS } from '#shared/days';
import { type PayreqBody, type PayreqInput, payreqBody } from '#shared/payment-requests/new-request';
import {
  type CompanyQr,
  companyQrOf,
  isCurrencyCode,
  type Payreq,
  type PayreqKind,
  type PayreqsPage,
  payreqOf,
  payreqsPageOf,
  type QrLimit,
  qrLimitOf,
} from '#shared/payment-requests/records';
import { PAYREQ_CODES } from '#shared/payment-requests/words';
import { isOneOf, list } from '#shared/values';
import { failed, type Result, unreadable } from '../bills/client/transport';
import { payreqsChanged } from '../change-notices';
import { docsFor } from './attachments';
import { heardOn, refusedWith, send } from './send';

/**
 * Bounds the search in `getPayreq` to three list calls. A request further back is answered as
 * unknown, like one that does not exist.
 */
const PAGES_SEARCHED = 3;

export interface PayreqsQuery {
  /** One state, "active", or by default "all". */
  state?: string;
  kind?: PayreqKind;
  cursor?: string | null;
}

/**
 * Keyed by company and query string, so listings of two companies or two pages do not share an
 * answer.
 */
const listings = perRun(() => new SingleFlights<string, Result<PayreqsPage>>());

/** Equal calls that overlap share one request. */
export function listPayreqs(mcId: number, { state, kind, cursor }: PayreqsQuery = {}): Promise<Result<PayreqsPage>> {
  // An empty `state` counts as "all", and an empty `kind` or `cursor` is left out. The fixed order
  // makes equal queries equal text: `{}` and `{ state: 'all' }` both give `state=all`, and so one
  // key.
  const query = new URLSearchParams({ state: state || 'all', ...(kind && { kind }), ...(cursor && { cursor }) });
  return listings().run(`${mcId}|${query}`, async () => {
    const sent = await send(mcId, { method: 'GET', path: `payreqs?${query}` });
    if (!sent.ok) return sent;
    // Runs inside the shared flight and only after a success, so it clears the mark that `send`
    // sets when QR pay is off.
    heardOn(mcId);
    return { ok: true, ...payreqsPageOf(sent.data) };
  });
}

/** The service has no route for one request, so it is looked for among the newest. */
export async function getPayreq(mcId: number, request: string): Promise<Result<{ payreq: Payreq }>> {
  let cursor: string | null = null;
  for (let pages = 0; pages < PAGES_SEARCHED; pages++) {
    const page = await listPayreqs(mcId, { cursor });
    if (!page.ok) return page;
    // The caller may write the id in capitals. The listed ids are matched as they stand.
    const payreq = page.payreqs.find((each) => each.request === request.toLowerCase());
    if (payreq) return { ok: true, payreq };
    cursor = page.cursor;
    if (!cursor) break;
  }
  return refusedWith(PAYREQ_CODES.unknownRequest);
}

type Created = Result<{ payreq: Payreq; created: boolean }>;

/** When a request of this content was sent to which no answer has come. It may have been made, also if the app ended meanwhile. */
function unanswered(mcId: number, content: string) {
  const setting = bestEffort(jsonSetting<Record<string, number>>(`payreq:unanswered:${mcId}`));
  // Entries of a day or older no longer count, and the next `note` or `end` drops them from the
  // setting too.
  const all = () => Object.entries(setting.get() ?? {}).filter(([, at]) => serverNow() - at < DAY_MS);
  // Leaving this content out lets `note` replace its time and `end` remove it, while notes on
  // other contents stay.
  const others = () => all().filter(([each]) => each !== content);
  return {
    since: () => Object.fromEntries(all())[content],
    note: () => setting.set(Object.fromEntries([...others(), [content, serverNow()]])),
    end: () => setting.set(Object.fromEntries(others())),
  };
}

/** The person's own live request of the same content. The service's clock is known to the second, and answers take a while. */
function isMade(payreq: Payreq, { amount, currency, reference, due, to_uid }: PayreqBody, since: number): boolean {
  // The order must be that of `made`, as the two are compared by position. The body may lack a
  // reference or due date where the record has null, hence `?? null`. `to?.companyUid` is
  // undefined without a payee and so equals a missing `to_uid`.
  const asked = [amount, currency, reference ?? null, due ?? null, to_uid];
  const made = [payreq.amount, payreq.currency, payreq.ownReference, payreq.due, payreq.to?.companyUid];
  // With `since` at 12:00:30, a request made from 11:59:30 on counts. A missing `createdAt` parses
  // to NaN, and the comparison is then false.
  const isRecent = Date.parse(payreq.createdAt ?? '') >= since - MINUTE_MS;
  const isLive = !isOneOf(payreq.state, ['expired', 'cancelled', 'declined']);
  return payreq.createdBy.isMe && isRecent && isLive && made.every((value, index) => value === asked[index]);
}

async function sendNew(mcId: number, payload: object): Promise<Created> {
  const sent = await send(mcId, { method: 'POST', path: 'payreqs', payload }, [200, 201]);
  if (!sent.ok) return sent;
  const payreq = payreqOf(sent.data.payreq);
  if (!payreq) return unreadable();
  heardOn(mcId);
  payreqsChanged(mcId);
  // Only an explicit false means that the service gave back an existing request. An answer without
  // the flag counts as created.
  return { ok: true, payreq, created: sent.data.created !== false };
}

export async function createPayreq(mcId: number, input: Partial<PayreqInput>): Promise<Created> {
  const checked = payreqBody(input, uidOf(mcId));
  if (!checked.ok) return failed(checked.error, PAYREQ_CODES.invalid);
  const attached = await docsFor(mcId, list(input.files));
  if (!attached.ok) return failed(attached.error, PAYREQ_CODES.invalid);

  // This text is also the key of the note, so `docs` is left out when nothing is attached, and the
  // attachments are resolved before it.
  const payload = { ...checked.body, ...(attached.docs.length > 0 && { docs: attached.docs }) };
  const asked = unanswered(mcId, JSON.stringify(payload));
  // Read before `note`, which would overwrite the time.
  const since = asked.since();
  if (since !== undefined) {
    // Sent again unseen, two requests would ask for the same money.
    const listed = await listPayreqs(mcId);
    // Returns with the note still in place, so the next press looks again instead of sending
    // blindly.
    if (!listed.ok) return listed;
    const payreq = listed.payreqs.find((each) => isMade(each, checked.body, since));
    // Ended whether or not a match was found. After a match, the next press makes a new request;
    // without one, the note is written anew below.
    asked.end();
    if (payreq) {
      payreqsChanged(mcId);
      return { ok: true, payreq, created: false };
    }
  }
  // Written before the call, so that it is there if the app ends while waiting.
  asked.note();
  const answer = await sendNew(mcId, payload);
  // A code is an answer, so the matter is closed. A failure without one leaves open whether the
  // request was made, and the note stays.
  if (answer.ok || answer.code !== null) asked.end();
  return answer;
}

export async function cancelPayreq(mcId: number, request: string): Promise<Result<{ payreq: Payreq }>> {
  const id = request.toLowerCase();
  // The id becomes part of the path, so anything but 36 hex digits and hyphens is refused without
  // a call.
  if (!/^[0-9a-f-]{36}$/.test(id)) return refusedWith(PAYREQ_CODES.unknownRequest);
  const sent = await send(mcId, { method: 'POST', path: `payreqs/${id}/cancel` });
  if (!sent.ok) return sent;
  const payreq = payreqOf(sent.data.payreq);
  if (!payreq) return unreadable();
  payreqsChanged(mcId);
  return { ok: true, payreq };
}

/** `rotate` replaces the code, and the old one stops working at once. */
export async function companyQr(mcId: number, rotate = false): Promise<Result<{ qr: CompanyQr }>> {
  const sent = await send(
    mcId,
    rotate ? { method: 'POST', path: 'company-qr/rotate' } : { method: 'GET', path: 'company-qr' },
  );
  if (!sent.ok) return sent;
  const qr = companyQrOf(sent.data);
  if (!qr) return unreadable();
  heardOn(mcId);
  // Reading the code changes nothing, so only a rotation is announced here.
  if (rotate) payreqsChanged(mcId);
  return { ok: true, qr };
}

export async function setQrLimit(
  mcId: number,
  amountMinor: string,
  currency: string,
): Promise<Result<{ qrLimit: QrLimit }>> {
  // In hundredths for euros: "125050" is 1250.50. Twelve digits stay far below 2^53, so `Number`
  // is exact. A sign, a decimal point or empty text is refused.
  if (!/^\d{1,12}$/.test(amountMinor) || !isCurrencyCode(currency)) {
    return failed('The QR limit is a whole amount and a currency', PAYREQ_CODES.invalid);
  }
  const payload = { amount_minor: Number(amountMinor), currency };
  const sent = await send(mcId, { method: 'POST', path: 'qr-limit', payload });
  if (!sent.ok) return sent;
  payreqsChanged(mcId);
  return { ok: true, qrLimit: qrLimitOf(sent.data.qr_limit) };
}
