/** An order while it is its author's own: saving it, throwing it away, submitting it. */
import { isOnline } from '#core/network/installation';
import { mintQzid } from '#core/sharing/program-ids';
import { SERVICE_NAME } from '#shared/addresses';
import { isAuthor } from '#shared/provisioning/order/access';
import { check } from '#shared/provisioning/order/check';
import { priced, validateOrder } from '#shared/provisioning/order/rules';
import { assertStep, UNSUBMITTED } from '#shared/provisioning/order/states';
import type { OrderBody, OrderLine } from '#shared/provisioning/records';
import { nowSeconds } from '#shared/provisioning/zoned-time';
import { isOneOf, list, numberOr, record, recordOrNull, text, textOrNull, texts } from '#shared/values';
import { orderStep } from '../client/routes';
import { orderDataOf } from '../data-set';
import { orderFingerprint } from '../orders/approval';
import { state, whoOf } from '../state';
import { applyAnswer } from '../store/appliers';
import { orderOf, pendingProv, suppliersOf } from '../store/records';
import { writeOrder } from '../store/writer';
import { CODES, demand, demandComingDelivery, orRefusal, storedOrder, synced, whileOn } from './guards';

const CHANGED_ELSEWHERE =
  'This order was changed on another device while it was open here. Press again to replace that with what you see';
const NOT_AS_SEEN = `${SERVICE_NAME} has this order otherwise than it was shown here — look at it again, then submit it`;

/**
 * What a form does not set: lineOf opens every line anew, and the amounts are worked out by
 * `priced` from the quantities and prices.
 */
type DraftLine = Omit<OrderLine, 'n' | 'est_minor' | 'status' | 'received_milli' | 'maint'>;

export type Draft = Pick<OrderBody, 'dept' | 'kind' | 'funding'> &
  Partial<
    Pick<
      OrderBody,
      'for' | 'supplier' | 'language' | 'currency' | 'deliver' | 'pay_by' | 'fees_minor' | 'send_on_approve'
    >
  > & { lines: DraftLine[] };

function assertAuthor(mcId: number, body: OrderBody): void {
  demand(isAuthor(body, whoOf(mcId)), 'Only its author changes or submits a draft — you can read it', CODES.notFound);
}

/**
 * Tidies one line without refusing it; validateOrder judges the whole order later. A quantity of
 * 1500.9 becomes 1500, and −3 or something that is no number becomes 0. A missing price stays
 * null, which is not the same as a price of 0.
 */
function lineOf(line: Partial<DraftLine>) {
  return {
    item: textOrNull(line.item),
    text: text(line.text).trim(),
    qty_milli: Math.max(0, Math.trunc(numberOr(line.qty_milli, 0))),
    unit: textOrNull(line.unit),
    price_minor: line.price_minor ?? null,
    price_to_confirm: line.price_to_confirm === true,
    line: textOrNull(line.line),
    use: line.use ?? null,
    allergens: texts(line.allergens),
    status: 'open',
  };
}

/**
 * The stored body lies underneath, so what a form does not carry survives an edit, such as the
 * number, the state and who made it. The lines are replaced as a whole, not merged.
 */
function bodyOf(mcId: number, draft: Partial<Draft>, stored: OrderBody | undefined): OrderBody {
  if (!Array.isArray(draft.lines)) throw new Error('An order has lines');
  // Undefined when no supplier is chosen or the id is not known. Language, currency and terms of
  // payment then come from the form or from the fixed defaults: 'en', 'EUR' and null.
  const supplier = suppliersOf(mcId).find(({ qzid }) => qzid === draft.supplier)?.body;
  const fees_minor = draft.fees_minor ?? 0;
  return {
    ...stored,
    v: 1,
    number: stored?.number ?? null,
    state: stored?.state ?? 'draft',
    dept: text(draft.dept),
    kind: text(draft.kind),
    funding: text(draft.funding),
    for: recordOrNull(draft.for),
    supplier: textOrNull(draft.supplier),
    language: text(draft.language) || supplier?.language || 'en',
    currency: (text(draft.currency) || supplier?.currency || 'EUR').toUpperCase(),
    deliver: recordOrNull(draft.deliver),
    ...priced({ lines: list(draft.lines).map((line) => lineOf(record(line))), fees_minor }),
    fees_minor,
    pay_by: draft.pay_by ?? (supplier?.terms === 'on_account' ? 'on_account' : null),
    send_on_approve: draft.send_on_approve ?? stored?.send_on_approve,
    // It was of the lines as they were submitted.
    check: null,
    made: stored?.made ?? { by: stored?.by ?? whoOf(mcId).uid, at: stored?.created_at ?? nowSeconds() },
  };
}

/** An id that is not stored makes a new draft, under a new id. `seen` is the fingerprint of the order as its form was opened. */
export function saveDraft(mcId: number, given: string | null, draft: Partial<Draft>, seen: string | null = null) {
  return whileOn(mcId, () => {
    const { can } = state(mcId);
    demand(can.request || can.manage, 'Your role does not order for this yacht', CODES.notFound);
    const stored = given ? orderOf(mcId, given) : null;
    if (stored) {
      assertStep(stored.body, 'edit');
      assertAuthor(mcId, stored.body);
      // Checked after the step and the author, so somebody who may not edit the order hears that
      // first. Without `seen` the check is passed over, and the save replaces what is stored.
      demand(!seen || seen === orderFingerprint(stored.body), CHANGED_ELSEWHERE, CODES.changedSince);
    }
    const body = bodyOf(mcId, draft, stored?.body);
    // Validated before an id is minted or anything is written, so a refused draft leaves the
    // stored one, and its fingerprint, as they were.
    validateOrder(body);
    const qzid = stored?.qzid ?? mintQzid('prov');
    writeOrder(mcId, qzid, body);
    return { ok: true, qzid } as const;
  });
}

/** Also while provisioning is off. */
export function discardDraft(mcId: number, qzid: string) {
  return orRefusal(() => {
    const { body } = storedOrder(mcId, qzid);
    // An order that was sent back is still 'submitted', so it is not thrown away here, though its
    // author may edit it.
    demand(body.state === 'draft', 'Only a draft is thrown away — cancel an order instead', CODES.wrongState);
    assertAuthor(mcId, body);
    writeOrder(mcId, qzid, null);
    return { ok: true } as const;
  });
}

/**
 * Both submit and submitHere go through this, before and after the waiting. Authorship is asked in
 * the unsubmitted states; in another state assertStep answers, so the person hears about the state
 * and not about whose order it is.
 */
function submittable(mcId: number, qzid: string): OrderBody {
  const { body } = storedOrder(mcId, qzid);
  if (isOneOf(body.state, UNSUBMITTED)) assertAuthor(mcId, body);
  assertStep(body, 'submit');
  validateOrder(body);
  return body;
}

/**
 * The data is awaited first. From the second reading of the order to the write there is no further
 * await, so nothing can change the order in between. Clearing `review` is what ends a sending
 * back.
 */
async function submitHere(mcId: number, qzid: string, send_when_approved: boolean): Promise<void> {
  const data = await orderDataOf(mcId);
  const submitted = { by: whoOf(mcId).uid ?? '', at: nowSeconds(), send_when_approved };
  // Read again: the log may have brought a newer order while the service was being tried.
  const body = { ...submittable(mcId, qzid), state: 'submitted', review: null, submitted };
  const checked = check(data, body, qzid);
  writeOrder(mcId, qzid, checked ? { ...body, check: checked } : body);
}

/**
 * Tries the service first and falls back to this Mac. The draft is checked here, waiting changes
 * are sent, and the order is compared with what it was. Then either the service takes the step, or
 * it is written here to follow through the log, which `queued` tells the caller.
 */
export function submit(mcId: number, qzid: string, send_when_approved: boolean) {
  return whileOn(mcId, async () => {
    const draft = submittable(mcId, qzid);
    if (send_when_approved)
      demandComingDelivery(mcId, draft, 'change it, or don’t have the order sent once it is approved');
    if (isOnline()) await synced(mcId);
    // A change that was refused, or that came after somebody else's, counts no more. Nobody submits what is left unseen.
    const { body: standing } = storedOrder(mcId, qzid);
    // `draft` was read before the sync and `standing` after it. If the sync undid a change made
    // here or brought a newer one, the fingerprints differ, and the person has to look again.
    demand(orderFingerprint(standing) === orderFingerprint(draft), NOT_AS_SEEN, CODES.changedSince);
    // The service submits the draft as it has it. While a change to it still waits here, the submission follows that.
    if (isOnline() && !pendingProv(mcId).orders.has(qzid)) {
      const answer = await orderStep(mcId, qzid, 'submit', { send_when_approved });
      if (answer.ok) {
        applyAnswer(mcId, answer.order);
        return { ok: true, queued: false } as const;
      }
      // A code means that the service has decided, and its refusal is final. A null code means
      // that no decision came, for instance because the connection failed, so the step is taken
      // here instead.
      if (answer.code !== null) return answer;
    }
    await submitHere(mcId, qzid, send_when_approved);
    return { ok: true, queued: true } as const;
  });
}
