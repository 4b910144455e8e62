/** Drafting, sending and cancelling a funding request. The service decides whether a request is still at that step. */

import { background } from '#core/base/background';
import { type Refusal, refusal } from '#core/base/refusal';
import { type ConfirmationWay, confirm, type KeyStepWhy, onRefusal } from '#core/identity/payment-key';
import { act } from '#core/identity/payment-key/act';
import { serverNow } from '#core/identity/session-store';
import { SIGN_IN_FIRST } from '#core/identity/sign-in-words';
import { isOnline } from '#core/network/installation';
import { SERVICE_NAME } from '#shared/addresses';
import type { CashCall, CashTopUp } from '#shared/cash/forecast';
import { parseStamp } from '#shared/stamps';
import { record, textOrNull } from '#shared/values';
import { parseCashCall } from '../forecast/records';
import { seat } from '../forecast/seat';
import {
  announceChange,
  type CashCompany,
  callService,
  companyOf,
  OFFLINE,
  type Reply,
  UNREADABLE,
  WORDS,
  wordsOf,
} from '../forecast/service';
import { askedMeanwhile, askedSinceRefusal, cancelEarlierDrafts, pathOf } from './earlier-drafts';
import { cancelQueued, type DraftBasis, draftBody, needOf, QUEUED_PREFIX, queueDraft } from './queue';
import { cashcalls, storedCalls } from './requests';

const NOT_MANAGER = 'Funding requests are prepared and sent by the yacht’s manager.';
const SENT_ONLY_ONLINE = `Funding requests are sent only online (they get their QZ- reference from ${SERVICE_NAME}).`;
const STILL_QUEUED = `The draft is still waiting to reach ${SERVICE_NAME} — send it once it is there.`;
const REASON_MAX = 500;

export interface CallRefusal extends Refusal {
  /** The person dismissed the confirmation. */
  canceled?: true;
  why?: KeyStepWhy;
}

export type CallResult<More = unknown> = ({ ok: true; call: CashCall } & More) | CallRefusal;

export interface Payer {
  email: string;
  name?: string | null;
}

/**
 * Marks a refusal that comes from the connection, so that a caller can tell it from a decision of
 * the service.
 */
function unreachable(words = OFFLINE): Refusal {
  return { ...refusal(words), offline: true };
}

/**
 * Every act passes through here, so `work` can rely on a signed-in person, a company uid and the
 * right to prepare requests.
 */
async function asManager<More>(
  mcId: number,
  work: (company: CashCompany) => Promise<CallResult<More>>,
): Promise<CallResult<More>> {
  const company = companyOf(mcId);
  if (!company) return refusal(SIGN_IN_FIRST);
  return seat(mcId).prepare ? work(company) : refusal(NOT_MANAGER, 2095);
}

function resultOf(reply: Reply): CallResult {
  // Status 0 is not `ok` either, so it must be caught first or the offline mark would be lost.
  if (reply.status === 0) return unreachable();
  if (!reply.ok) return refusal(wordsOf(reply), reply.code);
  const call = parseCashCall(reply.data.cashcall);
  // The service accepted the act but its request could not be read. The caller gets a refusal
  // although the act may be done.
  return call ? { ok: true, call } : refusal(UNREADABLE);
}

/**
 * Reads first and announces afterwards, so that listeners find the new list.
 */
async function readAgain(mcId: number): Promise<void> {
  await cashcalls(mcId, true);
  announceChange(mcId);
}

/** An act without an answer may be done all the same, and one that was refused may have come too late. */
function readLater(mcId: number): void {
  background('[cash] funding requests', () => readAgain(mcId));
}

export function draft(mcId: number, topup: CashTopUp, basis: DraftBasis) {
  return asManager<{ queued?: true }>(mcId, async (company) => {
    const body = draftBody(topup, basis);
    if (!isOnline()) {
      // Null means the draft could not be kept on this Mac, and then nothing waits to be sent.
      const call = queueDraft(company, body, basis);
      announceChange(mcId);
      return call ? { ok: true, call, queued: true } : unreachable();
    }
    // Asks whether the owner was asked for these weeks after the forecast was made. When the
    // service does not say, the draft goes on, since a draft does not yet reach the owner; `send`
    // is stricter.
    const asked = await askedMeanwhile(company.uid, needOf(body), parseStamp(basis.as_of_at));
    if (asked) {
      readLater(mcId);
      return refusal(asked);
    }
    // Taken before the call, by the service's clock, as drafts are dated. Only drafts made up to
    // this moment are replaced: with 10:00:00 here, one that a colleague makes at 10:00:02 stays.
    const at = serverNow();
    const result = resultOf(await callService('POST', company.uid, 'budget/cashcalls', { body }));
    // Only after the new draft is there, so a refused one does not cost the earlier drafts.
    if (result.ok) await cancelEarlierDrafts(company.uid, result.call, at);
    readLater(mcId);
    return result;
  });
}

/**
 * The stored list is tried first. Only an id missing from it costs a fresh read.
 */
async function findCall(company: CashCompany, id: string): Promise<CashCall | undefined> {
  const isIt = (call: CashCall) => call.id === id;
  return storedCalls(company).find(isIt) ?? (await cashcalls(company.primary, true)).calls.find(isIt);
}

/** `to` is given for an owner who gets it by e-mail. `what` describes the act in the confirmation prompt. */
export function send(mcId: number, id: string, to: Payer | null, what: string) {
  return asManager<{ reference: string | null; payLink: string | null; via: ConfirmationWay }>(
    mcId,
    async (company) => {
      if (!isOnline()) return unreachable(SENT_ONLY_ONLINE);
      // A queued id exists only on this Mac, so the service could not find it.
      if (id.startsWith(QUEUED_PREFIX)) return refusal(STILL_QUEUED);
      const held = await findCall(company, id);
      if (!held) return refusal('There is no such funding request.');
      // Checked before the confirmation, so nobody confirms a request that is then held back. No
      // answer counts as a refusal here, because sending could ask the owner twice.
      const askedSince = await askedSinceRefusal(company.uid, held);
      if (askedSince) return refusal(askedSince);

      // Names the exact request, its forecast and its amount as held here, so the confirmation is
      // given for these and not for sending in general.
      const sending = act('cashcall.send', company.uid, id, held.forecast_sha, held.amount_minor, 'sent');
      const confirmed = await confirm(sending, what);
      // Nothing has been sent yet, so there is no code from the service.
      if (!confirmed.ok) return { ...confirmed, code: null };
      const email = to?.email.trim();
      // `to` is left out altogether when there is no e-mail or only spaces, and the name when it
      // is empty.
      const payer = email ? { to: { email, ...(to?.name && { name: to.name }) } } : {};
      const body = { notify: true, confirm: confirmed.confirm, ...payer };
      const reply = await callService('POST', company.uid, pathOf(id, 'send'), { body });
      // Looked at before the general result, because a refusal about the confirmation itself
      // carries a `why` that `resultOf` would drop.
      const keyStep = onRefusal(reply.code, reply.details);
      if (keyStep) return { ...refusal(keyStep.words, reply.code), why: keyStep.why };
      const result = resultOf(reply);
      if (!result.ok) {
        readLater(mcId);
        return result;
      }

      // Awaited, unlike after a failure, so the stored list has been read anew before the caller
      // hears of the success.
      await readAgain(mcId);
      const request = record(reply.data.request);
      const reference = textOrNull(request.reference) ?? result.call.reference;
      return { ...result, reference, payLink: textOrNull(request.pay_link), via: confirmed.via };
    },
  );
}

export function cancel(mcId: number, id: string, given: string): Promise<CallResult> {
  return asManager<unknown>(mcId, async ({ uid }) => {
    // Comes before the checks for reason and connection: a queued draft is removed on this Mac
    // alone and needs neither.
    if (id.startsWith(QUEUED_PREFIX)) {
      const call = cancelQueued(uid, id);
      announceChange(mcId);
      return call ? { ok: true, call } : refusal('There is no such draft.');
    }
    // Trimmed before it is cut, so leading spaces do not use up the limit: of 520 characters the
    // first 500 are sent. Spaces alone count as no reason.
    const reason = given.trim().slice(0, REASON_MAX);
    if (!reason) return refusal(WORDS[2873], 2873);
    if (!isOnline()) return unreachable();
    const result = resultOf(await callService('POST', uid, pathOf(id, 'cancel'), { body: { reason } }));
    if (result.ok) await readAgain(mcId);
    else readLater(mcId);
    return result;
  });
}
