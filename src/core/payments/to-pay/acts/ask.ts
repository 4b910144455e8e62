/** Asking somebody about a bill: whom the service names, the supplier by e-mail, or a colleague. */
import { isOnline } from '#core/network/installation';
import { primaryOf } from '#core/store/companies';
import type { BillState } from '#shared/bills/vocabulary';
import { clippedOrNull, type JsonRecord } from '#shared/values';
import { actOnBill } from '../../bills/client';
import { failed, type Result } from '../../bills/client/transport';
import { offline } from './offline';

/**
 * A question is clipped, refused if nothing is left of it or there is no connection, then shaped
 * by the recipient's `via` and sent as an act on the bill under the company's primary id. A
 * refusal by the service goes back unchanged, while a success joins the bill's new state with the
 * title that the caller passed in.
 */
const LONGEST_QUESTION = 500;

/** `title` is what the page calls them. */
export type AskTarget = { title: string | null } & (
  | { via: 'ask' }
  | { via: 'supplier_email'; email: string }
  | { via: 'person'; person: string }
);

/**
 * The text goes as `question` in an "ask" but as `what` in an "info", where `from` holds either
 * the word "supplier" or the person.
 */
function requestTo(to: AskTarget, question: string): { action: 'ask' | 'info'; body: JsonRecord } {
  switch (to.via) {
    case 'ask':
      return { action: 'ask', body: { question } };
    case 'supplier_email':
      return { action: 'info', body: { what: question, from: 'supplier', email: to.email } };
    case 'person':
      return { action: 'info', body: { what: question, from: to.person } };
  }
}

export async function ask(
  mcId: number,
  bill: string,
  to: AskTarget,
  written: string,
): Promise<Result<{ state: BillState; to: string | null; linkSent: boolean }>> {
  const question = clippedOrNull(written, LONGEST_QUESTION);
  if (!question) return failed('Write your question first');
  if (!isOnline()) return offline('the question goes');
  const { action, body } = requestTo(to, question);
  const answer = await actOnBill(primaryOf(mcId), bill, action, body);
  if (!answer.ok) return answer;
  const { state, linkSent = false } = answer.moved;
  return { ok: true, state, to: to.title, linkSent };
}
