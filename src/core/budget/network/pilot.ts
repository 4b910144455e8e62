/** Whether a company is on the service's pilot list for budget v2. */

import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import type { Refusal } from '#core/base/refusal';
import { budgetParts } from '#core/identity/features';
import { pilotList } from './pilot-list';
import { BUDGET_CODES, refusalOfCode } from './refusals';

type Asker = (mcId: number, fiscalYear: number) => Promise<{ ok: true } | Refusal>;

const pilots = pilotList({ setting: 'budget2:pilot', tag: '[budget]', feature: 'budget v2' });
const registered = perRun<{ asker?: Asker }>(() => ({}));

export const { isStale: pilotStale, remember: rememberPilot } = pilots;

export function pilotOn(mcId: number): boolean {
  return budgetParts().budgetV2 && pilots.answerOf(mcId)?.on === true;
}

/** The refusal of a change while budget v2 is off for the company; null while it is on. */
export function offList(mcId: number): Refusal | null {
  return pilotOn(mcId) ? null : refusalOfCode(BUDGET_CODES.off);
}

export function setPilotAsker(asker: Asker): void {
  registered().asker = asker;
}

/** Null when the service gave no answer to the question; the old answer then stays. */
export async function askPilot(mcId: number, fiscalYear: number): Promise<boolean | null> {
  const { asker } = registered();
  if (!budgetParts().budgetV2 || !asker) return null;
  return pilots.ask(mcId, async () => {
    const reply = await asker(mcId, fiscalYear).catch(() => null);
    if (!reply) return null;
    // Only a company on the list is told that it has no plan for the year.
    const on = reply.ok || reply.code === BUDGET_CODES.notInBudget;
    if (!on && reply.code !== BUDGET_CODES.off) return null;
    rememberPilot(mcId, on);
    return on;
  });
}

/** What is known now. A stale answer is asked for again, without waiting. */
export function pilotOnSoon(mcId: number, fiscalYear: number): boolean {
  if (budgetParts().budgetV2 && pilotStale(mcId))
    background('[budget] pilot question', () => askPilot(mcId, fiscalYear));
  return pilotOn(mcId);
}

/** The same, but on a new Mac, which knows nothing yet, the first to ask waits for the answer. */
export async function pilotOnFirst(mcId: number, fiscalYear: number): Promise<boolean> {
  const isNew = budgetParts().budgetV2 && pilots.answerOf(mcId) === null;
  return isNew ? (await askPilot(mcId, fiscalYear)) === true : pilotOnSoon(mcId, fiscalYear);
}
