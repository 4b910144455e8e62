/*
 * Ties a bill to an order, or records that it comes from none. A known answer goes straight
 * through linkTo, which sends it as one step with its own words. Otherwise chooserFlow reads the
 * possible orders, lets the person pick one in a sheet and hands the pick to that same linkTo. A
 * null order means "from no order" all the way through.
 */
import { bridge } from '#pages/kit/bridge';
import { radioGroup } from '#pages/kit/choice';
import { el } from '#pages/kit/el';
import { chooserModel, type OrderChoice } from '../models/order-links';
import type { Bill, Seat } from '../models/records';
import { chipEl } from '../screen/parts';
import type { Screen } from '../screen/state';
import { openStep, takeStep } from './sheet';

/**
 * Radio values are strings, so the choice without an order needs one of its own. optionOf and
 * onChange must map null to it alike, or that choice could not be found again.
 */
const NONE = '-';

/** Null for a bill that is from no order. */
export function linkTo(screen: Screen, { bill }: Bill, order: string | null, words: string): Promise<void> {
  return takeStep(screen, bridge.toPayLink(screen.mcId, bill, order), words);
}

export async function chooserFlow(screen: Screen, bill: Bill, seat: Seat): Promise<void> {
  // A failed read leaves no orders, but the sheet still offers the choice of none.
  const orders = await bridge.toPayOrders(screen.mcId, bill.bill).catch(() => []);
  if (screen.signal.aborted) return;
  const { label, title, groups, none, note, linked, cancel, go } = chooserModel(bill, seat, orders);
  const all = [...groups.flatMap(({ choices }) => choices), none];
  // Undefined, not null, when nothing is proposed: null would match a choice without an order and
  // pick it unasked.
  const proposed = bill.order?.link === 'proposed' ? bill.order.order : undefined;
  let chosen = all.find(({ order }) => order === proposed) ?? null;
  const optionOf = ({ order, title: words, sub, chip }: OrderChoice) => ({
    value: order ?? NONE,
    label: words,
    hint: sub,
    end: chip && chipEl({ text: chip, tone: 'rose' }),
  });
  const choices = radioGroup(all.map(optionOf), {
    label: 'Orders',
    value: chosen?.order,
    cards: true,
    onChange(value) {
      chosen = all.find(({ order }) => (order ?? NONE) === value) ?? null;
    },
  });
  // The groups' titles stand over their first choice.
  let index = 0;
  for (const { title: words, choices: listed } of groups) {
    choices.children[index]?.before(el('div', { class: 'k-eyebrow' }, words));
    // The extra one counts the title just inserted. With groups of 2 and 3 choices, the first
    // title goes in at 0 and the index becomes 3, where the second group's first choice now
    // stands.
    index += listed.length + 1;
  }
  const model = { label, title, sub: null, rows: [], chip: null, notes: [note], key: null, cancel, go, hint: null };
  openStep(screen, model, {
    extra: choices,
    why: () => (chosen ? null : 'Pick an order'),
    async go() {
      if (!chosen) return false;
      await linkTo(screen, bill, chosen.order, chosen.order ? linked : 'Not from an order');
      return true;
    },
  });
}
