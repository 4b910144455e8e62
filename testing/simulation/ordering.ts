/** Ordering for the galley: an order is drafted, changed, submitted and received, perhaps on several devices. */
import { flourDraft, succeeded } from '#testing/fixtures/provisioning';
import { change } from './change';
import type { Mac } from './mac';
import { type Action, NOTHING_AT_HAND, type Office } from './office';
import { nth } from './random';

interface ListedOrder {
  id: string;
  /** Its only line's text names it on every device. */
  name: string;
  state: string;
}

/**
 * Reads the device's own table, so two devices may offer different orders. The name has the same
 * form as the fact name that saveOrder gives the model, so callers can use it as a key there.
 * Names sort as text, Flour 10 before Flour 9.
 */
function ordersOn(mac: Mac, ...states: string[]): ListedOrder[] {
  const orders = mac.rows<ListedOrder>(`
    SELECT qzid AS id, 'order ' || (body ->> '$.lines[0].text') AS name, state
    FROM prov_orders WHERE deleted_at IS NULL ORDER BY name`);
  return orders.filter(({ state }) => states.includes(state));
}

/** Each step gives the order a total of its own. */
function saveOrder(office: Office, mac: Mac, id: string | null, text: string, step: number) {
  // Step 7 gives 1070, so the total found later tells which step's write stands.
  const total = 1000 + 10 * step;
  const draft = flourDraft(office.galley, total);
  const lines = draft.lines.map((line) => ({ ...line, text }));
  return change(office, mac, `order ${text}`, String(total), async () => {
    succeeded(await mac.bridge.provSaveDraft(mac.mcId, id, { ...draft, lines }));
  });
}

export const draftOrder: Action = (office, mac, { number }) => saveOrder(office, mac, null, `Flour ${number}`, number);

export const changeOrder: Action = async (office, mac, { number, picks }) => {
  const order = nth(ordersOn(mac, 'draft'), picks[0]);
  if (!order) return NOTHING_AT_HAND;
  // The prefix comes off because saveOrder puts it on again; otherwise the change would be noted
  // under "order order Flour 3".
  return saveOrder(office, mac, order.id, order.name.replace(/^order /, ''), number);
};

export const submitOrder: Action = async ({ clock, model }, mac, { picks }) => {
  const order = nth(ordersOn(mac, 'draft'), picks[0]);
  if (!order) return NOTHING_AT_HAND;
  // Told before the call, so that even if the call fails, the model already allows a total that
  // had been replaced.
  model.leavesHands(order.name);
  const answer = await clock.run(mac.bridge.provSubmit(mac.mcId, order.id, { send_when_approved: true }));
  if (!answer.ok) return `${order.name}: ${answer.error}`;
  // A queued order still waits on the device, so it does not yet count as submitted.
  if (!answer.queued) model.orders.submitted.add(order.name);
  return `${order.name}: ${answer.queued ? 'waits' : 'submitted'}`;
};

/** The supplier asks for more than was approved, or for as much as before. */
export const supplierReplies: Action = async (office, mac, { number, picks }) => {
  const order = nth(ordersOn(mac, 'sent'), picks[0]);
  if (!order) return NOTHING_AT_HAND;
  // At step 7 an odd second pick gives 107 and so a total of 1070; an even one gives 100 and 1000.
  const price_minor = 100 + number * (picks[1] % 2);
  office.model.leavesHands(order.name);
  // In doubt, because the reply may fail. Unlike an acknowledged write, it replaces nothing, so
  // the model allows the earlier total as well as this one.
  office.model.inDoubt(order.name, { value: String(10 * price_minor), by: mac.name });
  const lines = [{ n: 1, price_minor }];
  const answer = await office.clock.run(mac.bridge.provStep(mac.mcId, order.id, 'supplier-reply', { lines }));
  return `${order.name}: ${answer.ok ? `now ${10 * price_minor}` : answer.error}`;
};

/** One that its supplier made dearer. */
export const approveAgain: Action = async ({ clock }, mac, { picks }) => {
  const dearer = (await mac.bridge.provOrders(mac.mcId, { group: 'to_approve' })).map(({ order }) => order);
  const order = nth(dearer, picks[0]);
  const page = order ? await clock.run(mac.bridge.provOrder(mac.mcId, order)) : null;
  if (!order || !page) return NOTHING_AT_HAND;
  // The fingerprint comes from the page just read, so the approval names the version that this
  // device was shown.
  const choice = { seen: page.answer.fingerprint, reason: 'The supplier is dearer' };
  const answer = await clock.run(mac.bridge.provApprove(mac.mcId, order, choice));
  return `order ${page.answer.order.lines[0]?.text}: ${answer.ok ? 'approved' : answer.error}`;
};

/** All that is still to come, or four kilos of it. */
export const receiveOrder: Action = async ({ clock, model }, mac, { picks }) => {
  const order = nth(ordersOn(mac, 'sent', 'part_received'), picks[0]);
  if (!order) return NOTHING_AT_HAND;
  // Counted before the answer, so refused and queued attempts count too.
  model.orders.deliveries.set(order.name, (model.orders.deliveries.get(order.name) ?? 0) + 1);
  const differences = picks[1] % 2 ? [{ n: 1, outcome: 'to_follow', received_milli: 4000 }] : [];
  const answer = await clock.run(mac.bridge.provReceive(mac.mcId, order.id, differences));
  if (!answer.ok) return `${order.name}: ${answer.error}`;
  // Here the key's presence decides, not its value as in submitOrder.
  const isQueued = 'queued' in answer;
  // A part delivery also lands here; adding the same name again for the rest changes nothing.
  if (!isQueued) model.orders.received.add(order.name);
  return `${order.name}: ${isQueued ? 'waits' : 'received'}`;
};
