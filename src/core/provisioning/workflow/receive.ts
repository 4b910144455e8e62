/** A delivery: its receipt, which is kept on this Mac when the service is out of reach, and its photos. */
import { sha256Hex } from '#core/base/hash';
import { isOnline } from '#core/network/installation';
import { mintQzid } from '#core/sharing/program-ids';
import { now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { assertStep, RECEIVED } from '#shared/provisioning/order/states';
import { type Difference, makeReceipt } from '#shared/provisioning/receiving';
import type { ReceiptBody } from '#shared/provisioning/records';
import { stampOf } from '#shared/provisioning/zoned-time';
import { isOneOf, isPresent, recordOrNull } from '#shared/values';
import { PHOTO_MAX_BYTES, PHOTO_TYPES, receive as postReceipt, putPhoto } from '../client/routes';
import { orderFingerprint } from '../orders/approval';
import { state, whoOf } from '../state';
import { applyAnswer } from '../store/appliers';
import { pendingProv, receiptsOf } from '../store/records';
import { writeReceipt } from '../store/writer';
import { CODES, demand, isMoment, sendWaiting, storedOrder, syncedOrLate, whileOn } from './guards';

export interface ReceiveOptions {
  /** Where the goods were put away. */
  location?: string | null;
  photos?: string[];
  /** When the rest is expected. */
  to_follow_at?: string | null;
  /** How many deliveries of the order the person knew of while noting this one. */
  known?: number | null;
  /** The fingerprint of the order that the person saw. */
  seen?: string | null;
}

export interface Photo {
  b64: string;
  mime: string;
  kind?: string | null;
}

/** Receipts count in the order of their times, so each is later than those it follows, also by a clock that is behind. */
function timeAfter(earlier: readonly ReceiptBody[]): string {
  const last = Date.parse(earlier.at(-1)?.at ?? '') || 0;
  return stampOf(Math.max(now(), last + SECOND_MS));
}

interface Delivery {
  order: ReturnType<typeof storedOrder>;
  receipts: readonly { body: ReceiptBody }[];
  /** It tells more of what counts as received. */
  isSecond: boolean;
}

/** The order, as long as what the person has noted of it can still stand. */
function orderToReceive(
  mcId: number,
  qzid: string,
  differences: readonly Difference[],
  { known, seen }: ReceiveOptions,
): Delivery {
  const order = storedOrder(mcId, qzid);
  // What came "as ordered" is what the person read, not what the supplier has changed since.
  const hasChanged = seen && seen !== orderFingerprint(order.body);
  demand(!hasChanged, 'The order has been changed meanwhile — close this and look again', CODES.changedSince);
  const receipts = receiptsOf(mcId, qzid);
  const isBehind = isPresent(known) && receipts.length > known;
  // A colleague received it while this person was still counting. What was only taken to be as ordered is open to them.
  const isSecond = isBehind && differences.length > 0 && isOneOf(order.body.state, RECEIVED);
  demand(
    !isBehind || isSecond,
    'A colleague has noted a delivery of it meanwhile — close this and look again',
    CODES.wrongState,
  );
  if (!isSecond) assertStep(order.body, 'receive');
  return { order, receipts, isSecond };
}

function receiptOf(
  mcId: number,
  { order, receipts, isSecond }: Delivery,
  differences: readonly Difference[],
  { location, photos, to_follow_at }: ReceiveOptions,
): ReceiptBody {
  const earlier = receipts.map(({ body }) => (isSecond ? { ...body, rest: null } : body));
  const receiver = { by: whoOf(mcId).uid ?? '', at: timeAfter(earlier), location, photos };
  const made = makeReceipt(order, differences, receiver, earlier);
  const isAwaited = isMoment(to_follow_at) && made.lines.some(({ outcome }) => outcome === 'to_follow');
  return isAwaited ? { ...made, to_follow_at } : made;
}

export function receive(mcId: number, qzid: string, differences: Difference[], options: ReceiveOptions) {
  return whileOn(mcId, async () => {
    await sendWaiting(mcId, qzid);
    const delivery = orderToReceive(mcId, qzid, differences, options);
    const receipt = receiptOf(mcId, delivery, differences, options);
    const { credit_minor, to_follow_minor, committed_after_minor } = receipt;
    const received = { ok: true, credit_minor, to_follow_minor, committed_after_minor } as const;

    // What a delivery adds depends on those before it. While one still waits here, this one follows it.
    const isNext = !delivery.isSecond && isOnline() && !pendingProv(mcId).orders.has(qzid);
    const answer = isNext ? await postReceipt(mcId, qzid, receipt) : null;
    if (answer?.ok) {
      applyAnswer(mcId, recordOrNull(answer.order.order) ?? answer.order);
      await syncedOrLate(mcId);
      return received;
    }
    if (answer && answer.code !== null) {
      // The next press finds what a colleague has done meanwhile.
      if (answer.code === CODES.wrongState) await syncedOrLate(mcId);
      return answer;
    }
    // The service may have taken it after all. Its order, receiver and time tell everyone that the two are one.
    writeReceipt(mcId, mintQzid('prov'), { ...receipt, offline: true });
    if (delivery.isSecond) await sendWaiting(mcId, qzid);
    return { ...received, queued: pendingProv(mcId).orders.has(qzid) };
  });
}

export function photo(mcId: number, order: string | null, { b64, mime, kind }: Photo) {
  return whileOn(mcId, async () => {
    const { can } = state(mcId);
    demand(can.receive || can.request || can.manage, 'Your role does not receive deliveries', CODES.roleRefused);
    const type = mime.toLowerCase();
    demand(isOneOf(type, PHOTO_TYPES), 'A photo is a JPEG, PNG or HEIC picture, or a PDF');
    const bytes = Buffer.from(b64, 'base64');
    demand(bytes.length > 0 && bytes.length <= PHOTO_MAX_BYTES, 'A photo is at most 25 MB');
    const answer = await putPhoto(mcId, sha256Hex(bytes), bytes, type, kind || 'delivery_note', order);
    return answer.ok ? ({ ok: true, doc: answer.doc } as const) : answer;
  });
}
