/** What the order would do to the budget, and whether it is sent once it is approved. */
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { checkbox } from '#pages/kit/choice';
import { el, fill } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { type ProvContext, runningYear } from '../frame/context';
import { checkLine } from '../kit/marks';
import { limitWords } from '../order/line-words';
import { checkOrder } from './check';
import { type Choices, useOf } from './draft';
import { type BuilderFacts, budgetLineOf } from './facts';
import type { BuilderLine } from './lines';

/**
 * The card stays empty until `show` is first called, and it does not follow the fields by itself:
 * the caller passes the choices, lines and estimate again after a change.
 */
export function checkCard(ctx: ProvContext, facts: BuilderFacts) {
  const { st, home } = ctx;
  const checked = el('div');
  const limit = muted();
  const sends = checkbox('Send as soon as it is approved', { checked: facts.cur?.answer.send_on_approve ?? true });

  // Without a readable day, the start of the trip stands in for it; a job or the crew mess has
  // neither and counts in this year. ISO days compare as text, and the last day still belongs to
  // the year: if it ends on 2027-03-31, then 2027-04-01 is the first later day.
  function isForLater(day: string | null, purpose: string): boolean {
    const wanted = day ?? facts.trips.find(({ qzid }) => qzid === purpose)?.starts_on;
    return Boolean(wanted && home && wanted > home.year_ends_on);
  }

  function show(choices: Choices, lines: readonly BuilderLine[], estimate: number, currency: string): void {
    const { dept, advance, purpose, day } = choices;
    // The whole order is checked against the line of its first goods.
    const [first] = lines;
    const line = first ? budgetLineOf(facts, first, { dept, use: useOf(purpose, facts.trips) }) : null;
    const order = {
      estimate,
      currency,
      planCurrency: ctx.ccy(),
      headsDepartment: st.lead && st.role === 'crew',
      next: home?.next_trip ?? null,
      advance,
      // To whoever reads one department's lines, another's is not missing.
      seesBudget: st.can.budget || line !== null,
      line,
      laterYear: isForLater(day, purpose) ? runningYear(ctx) + 1 : null,
    };
    const { label, level, note, limit: ownLimit } = checkOrder(order, first !== undefined);
    // A null level means that nothing was measured, so a plain chip is shown in place of a
    // verdict.
    fill(checked, level ? checkLine(label, level, note) : row({ wrap: true }, chip(label), muted(note)));
    limit.textContent = ownLimit ?? limitWords(st.role, dept, home?.rules ?? null);
  }

  return {
    element: card({ title: 'Check' }, checked, limit, sends),
    show,
    // Read from the box at the time of the call, so ask when the order is sent and not before.
    sendsWhenApproved: () => sends.input.checked,
  };
}
