/** One stock count: its page, and the approval of its differences. */
import { perRun } from '#core/base/lifecycle';
import { canAct } from '#core/identity/access';
import { isOnline } from '#core/network/installation';
import { countNeedsApproval } from '#shared/provisioning/counts';
import { nowSeconds } from '#shared/provisioning/zoned-time';
import { records, textOrNull } from '#shared/values';
import { provCodeSentence } from '../client/refusals';
import { countApprove } from '../client/routes';
import { send } from '../client/transport';
import { dataOf, type StockData } from '../data-set';
import { everybodyOf, peopleOf } from '../members';
import { state } from '../state';
import { CODES, demand, syncedOrLate, whileOn } from '../workflow/guards';
import { counts } from './counts';
import { items } from './items';
import { stock } from './levels';

/**
 * `at` is null when only the counts view names the approver, and `count` takes that null as a
 * reason to ask the service.
 */
interface CountApproval {
  by: string | null;
  at: string | null;
}

/** By count. A count never changes, so the log brings only the moves of an approval, not who gave it. */
const approvals = perRun(() => new Map<string, CountApproval>());

/**
 * In godmode nobody approves, whatever rights they hold. A failed answer goes back as it came,
 * with nothing noted and no sync. After a good one the approval is noted before the sync, so that
 * `count` can already name the approver when the moves arrive.
 */
export function approveCount(mcId: number, qzid: string) {
  return whileOn(mcId, async () => {
    const { godmode, can } = state(mcId);
    const mayApprove = !godmode && can.manage && canAct(mcId, 'budget.edit');
    demand(mayApprove, provCodeSentence(CODES.countNotYours), CODES.countNotYours);
    const answer = await countApprove(mcId, qzid);
    if (!answer.ok) return answer;
    // The local clock stands in for a time that the service left out, since `count` treats an
    // approval without a time as incomplete.
    approvals().set(qzid, { by: answer.approved_by, at: answer.approved_at ?? nowSeconds() });
    await syncedOrLate(mcId);
    return { ok: true, moves: answer.moves } as const;
  });
}

/** Null when the service cannot be asked, or does not know the count. */
async function servedCount(mcId: number, qzid: string, location: string) {
  // Unencoded, an `&` or `#` in the location would cut the query short.
  const path = `prov/counts?location=${encodeURIComponent(location)}`;
  const answer = await send(mcId, 'GET', path, null, (data) => ({ counts: records(data.counts) }));
  const served = answer.ok && answer.counts.find((each) => each.count === qzid);
  if (!served) return null;
  // `approval` is false when the service names no approver. The facts are still returned then, and
  // `count` falls back on the approval it already knew.
  return {
    approval: typeof served.approved_by === 'string' && { by: served.approved_by, at: textOrNull(served.approved_at) },
    facts: {
      approved_by_label: textOrNull(served.approved_by_label),
      variance_minor: typeof served.variance_minor === 'number' ? served.variance_minor : null,
      lines: Array.isArray(served.lines) ? records(served.lines) : null,
    },
  };
}

/**
 * The defaults apply when the counts view has no such place. The value covers all the stock of the
 * place, not just the items of one count.
 */
function placeOf(data: StockData, location: string) {
  const [place] = counts(data, { location }).places;
  const { name = 'A place', every = 'none', blind = true, next_on = null } = place ?? {};
  return { name, every, blind, next_on, value_minor: stock(data, { location }).value_minor };
}

/**
 * Goes through the whole item list, so an item on two lines of a count appears once, and one that
 * the list lacks is left out.
 */
async function countedItems(data: StockData, counted: ReadonlySet<string>) {
  const views = (await items(data)).items.filter(({ item }) => counted.has(item));
  return views.map(({ item, name, unit, bin, high_value, budget_head, on_hand_milli }) => {
    return { item, name, unit, bin, high_value, budget_head, on_hand_milli };
  });
}

/**
 * Gathers the page from the synced data and asks the service only for an approval that this run
 * did not give itself. Null means that the synced data has no such count.
 */
export async function count(mcId: number, qzid: string) {
  const data = await dataOf(mcId);
  const row = data.counts.find((each) => each.qzid === qzid);
  if (!row) return null;
  const { location, lines } = row.body;
  const view = counts(data, { location }).counts.find((each) => each.count === qzid);
  const needs = view?.needs_approval ?? false;
  // An approval given in this run comes first, because it has a time. The view can supply only a
  // name.
  const known = approvals().get(qzid) ?? (view?.approved_by ? { by: view.approved_by, at: null } : null);
  // The count's own body calls for approval but the view no longer does, so somebody has approved
  // it. Without a time in `known`, that was not noted in this run, and the service is asked for
  // the details.
  const wasApprovedElsewhere = view && !needs && !known?.at && countNeedsApproval(row.body, data.item);
  const served = wasApprovedElsewhere && isOnline() ? await servedCount(mcId, qzid, location) : null;
  // While approval is still needed, `approved` stays null even if one is known. Otherwise the
  // service's answer goes before the local one.
  return {
    count: row,
    place: placeOf(data, location),
    items: await countedItems(data, new Set(lines.map(({ item }) => item))),
    lines: (data.lines ?? []).filter(({ bucket }) => bucket !== 'reserve').map(({ head, name }) => ({ head, name })),
    names: Object.fromEntries([...everybodyOf(mcId)].flatMap(([uid, { name }]) => (name ? [[uid, name]] : []))),
    approved: needs ? null : served?.approval || known,
    served: served?.facts ?? null,
    needs,
    approver: [...peopleOf(mcId).values()].find(({ role }) => role === 'captain')?.name ?? null,
    currency: data.currency,
  };
}
