/*
 * Puts a variance note in the captain's name on budget lines of this year's report that ask for
 * one. The report chooses the lines, and each note is written to the sandbox network's budget, not
 * through the app. A log sync runs before the report is read and another after the last note.
 */
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { dayParts, localDay } from '#shared/days';
import { AURELIA } from '../sync-log';
import type { Visit } from './visit';

const LEFT_TO_NOTE = 2;

/** The captain has explained the lines that end far from their plan, but for the two that went furthest over it. */
export async function explainLines({ bridge, sandbox: { network } }: Visit): Promise<void> {
  await bridge.syncLogNow(null);
  const { year } = dayParts(localDay());
  const needing = (network.budget.reportOf(AURELIA, year, { basis: 'incurred' })?.lines ?? [])
    .filter((line) => line.needs_note)
    .sort((one, other) => other.delta_minor - one.delta_minor);
  // With deltas of 900, 400, 50 and -300, the last two get notes. With two lines or fewer, nothing
  // is written.
  for (const { qzid, delta_minor } of needing.slice(LEFT_TO_NOTE)) {
    const line = network.budget.year(AURELIA, year).lines.find((each) => each.qzid === qzid);
    const text =
      delta_minor > 0 ? 'Prices rose after the plan was approved.' : 'We have needed less of it than planned.';
    const variance_note = { text, by: DEMO_PEOPLE.captain.uid, at: network.nowIso(), spoken: false };
    network.budget.write(AURELIA, 'rec.budget_line', qzid, { ...line?.body, variance_note });
  }
  await bridge.syncLogNow(null);
}
