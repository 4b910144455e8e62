/** What pressing an act of the cash models does. */

import type { BudgetContext } from '#pages/budget/frame/context';
import { bridge } from '#pages/kit/bridge';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import type { CashCall } from '#shared/cash/forecast';
import { go, heldOf, load } from '../forecast/state';
import type { RunAct } from '../parts';
import { openRules } from '../rules/sheet';
import { openCancel, openDraft, openPdf, openSend } from './sheets';

export function runnerOf(ctx: BudgetContext): RunAct {
  return ({ kind, ref }) => {
    // For 'prepare' the ref is a due day, so no request is looked for in earnest here; `prepare`
    // finds the top-up itself.
    const call = heldCall(ctx, ref);
    const held = heldOf(ctx);
    // What is held is read at the press and not when the button was built, so an act works on the
    // latest read and does nothing before there is one.
    if (!held) return;
    switch (kind) {
      case 'rules':
        return openRules(ctx, held);
      case 'requests':
        return go(ctx, { kind: 'requests' });
      case 'prepare':
        return prepare(ctx, ref);
      case 'open':
        return call && openDraft(ctx, held, call);
      case 'send':
        return call && openSend(ctx, held, call);
      case 'cancel':
        return call && openCancel(ctx, held, call);
      case 'pdf':
        return openPdf(ctx, call);
      default:
        return;
    }
  };
}

function heldCall(ctx: BudgetContext, id: string | undefined): CashCall | undefined {
  return heldOf(ctx)?.calls.find((call) => call.id === id);
}

/** The budgets in which a draft is on its way. A repaint replaces the busy button, and the page has three for one top-up. */
const preparing = new WeakSet<BudgetContext>();

async function prepare(ctx: BudgetContext, due: string | undefined): Promise<void> {
  const held = heldOf(ctx);
  const topUp = held?.answer.topups.find(({ due_on }) => due_on === due);
  // A second press while a draft is on its way ends here, as does one for a top-up that the
  // forecast no longer proposes.
  if (!held || !topUp || preparing.has(ctx)) return;
  preparing.add(ctx);
  try {
    // The draft goes out with the figures of the very answer that proposed the top-up, taken
    // before anything is awaited.
    const { inputs_sha, floor_minor, as_of, as_of_at, series, currency } = held.answer;
    const basis = { inputs_sha, floor_minor, as_of, as_of_at, series, currency };
    const drafted = await bridge.cashcallDraft(ctx.mcId, topUp, basis);
    if (!drafted.ok) throw new Error(drafted.error);
    if (drafted.queued) toast(`Saved on this Mac — it reaches ${SERVICE_NAME} when you are online`);
    // Forced, so that the new draft is among the requests held when its sheet opens.
    await load(ctx, true);
    // The budget may have been closed during the waits. If the reload did not bring the draft, the
    // sheet opens on what was held before and on the service's own reply.
    if (!ctx.s.signal.aborted) openDraft(ctx, heldOf(ctx) ?? held, heldCall(ctx, drafted.call.id) ?? drafted.call);
  } finally {
    // Also runs when drafting fails; otherwise this budget could not prepare a top-up again while
    // it is open.
    preparing.delete(ctx);
  }
}
