/** What a device may not write into a budget, because only the service's own steps change it. */
import type { PlanBody } from '#shared/budget/plan/records';
import { isOneOf, type JsonRecord, text } from '#shared/values';
import { type SignedEntry, sortedJson } from '../log/format';
import type { EntryRefusal, Sent } from '../log/logs';
import { type Budgets, CODES } from './budgets';
import { lockRefusal } from './locks';

const STANDING = ['status', 'version', 'approved_version'];
const MONEY = ['plan', 'head', 'bucket', 'method', 'annual_minor', 'monthly_minor', 'dated', 'driver', 'pct'];
const NEW_PLAN = { status: 'draft', version: 0 };

const NOT_A_STEP = { code: CODES.wrongStep, message: 'Only the service proposes, approves and revises a budget.' };
const OLD_FORMAT = { code: CODES.wrongStep, message: 'This year’s budget has been made v2.' };
const FIXED = { code: CODES.moneyIsFixed, message: 'Money on an approved budget moves only by a move or a revision.' };

/**
 * A missing field equals null, and sortedJson makes the order of keys irrelevant, so only a real
 * change of value counts.
 */
function differ(one: JsonRecord, other: JsonRecord, fields: string[]): boolean {
  return fields.some((field) => sortedJson(one[field] ?? null) !== sortedJson(other[field] ?? null));
}

function planRefusal(held: JsonRecord | null, { entry, state }: Sent<SignedEntry>): EntryRefusal | null {
  // A held plan that is not v2 is treated as if there were none, so its v2 successor has to begin
  // as a new draft.
  const before = held?.v === 2 ? held : null;
  // A plan may be deleted only while it still stands as a new draft, at version 0 and never
  // approved.
  if (entry.op === 'delete') return before && differ(before, NEW_PLAN, STANDING) ? NOT_A_STEP : null;
  // Once a plan is v2, an older format cannot overwrite it; without a v2 plan the older format
  // passes.
  if (state.v !== 2) return before && OLD_FORMAT;
  return differ(before ?? NEW_PLAN, state, STANDING) ? NOT_A_STEP : null;
}

function lineRefusal(budgets: Budgets, held: JsonRecord | null, { state, call }: Sent<SignedEntry>) {
  // Both the plan that holds the line and the one named in the edit are checked, so a line can be
  // moved neither out of a fixed plan nor into one.
  const plans = [held?.plan, state.plan].map((id) => budgets.row<PlanBody>(call.company.uid, 'rec.budget', text(id)));
  const isFixed = plans.some((plan) => isOneOf(plan?.body.status, ['proposed', 'approved']));
  // Edits that leave the money fields alone still pass on a proposed or approved plan.
  return isFixed && differ(held ?? {}, state, MONEY) ? FIXED : null;
}

export function guardBudgets(budgets: Budgets): void {
  budgets.network.log.guards.push((sent) => {
    const { entry, state, call } = sent;
    if (entry.type === 'rec.budget_version' || entry.type === 'rec.budget_move') return NOT_A_STEP;
    if (entry.type === 'rec.alloc') {
      // An entry that names no target is judged by the target of the row already held.
      const target = state.target ?? budgets.row<JsonRecord>(call.company.uid, entry.type, entry.object)?.body.target;
      return lockRefusal(budgets.network, call.company.uid, text(target));
    }
    if (entry.type !== 'rec.budget' && entry.type !== 'rec.budget_line') return null;
    const held = budgets.row<JsonRecord>(call.company.uid, entry.type, entry.object);
    // An edit that another has overtaken is answered as stale, so that its device takes the newer one.
    if (held && entry.rev <= held.rev && state.v === held.body.v) return null;
    const before = held?.body ?? null;
    // Null lets the entry through; a refusal stops it.
    return entry.type === 'rec.budget' ? planRefusal(before, sent) : lineRefusal(budgets, before, sent);
  });
}
