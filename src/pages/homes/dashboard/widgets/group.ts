/** The widgets of the companies that this one owns or manages. */

import { KIND_SHORT } from '#pages/company/kind/words';
import { share } from '#pages/company/structure/model';
import { amountText } from '#pages/kit/amount';
import { type Child, type Content, el } from '#pages/kit/el';
import { muted, truncated } from '#pages/kit/text';
import type { LinkKind } from '#shared/company/relations';
import { joinPresent } from '#shared/text';
import { pct, pctDone, roleText } from '../figures';
import type { DashboardView, WidgetSize } from '../view';
import { bar, cashLine, childRow, docPct, line, managed, owned, ph, placesFor, plainRow } from './pieces';

/**
 * Said of a company known from a link alone, which has no figures to show here.
 */
const NOT_HERE = 'not an account on this Mac';

/** The companies that are known by name only. */
export function elsewhere({ d }: DashboardView, relation: LinkKind) {
  // One list holds the links of both relations, so each caller names the one it wants.
  return d.external.filter((link) => link.relation === relation);
}

function leftOut(count: number): Child {
  // Answers false at zero, which draws nothing.
  return count > 0 && line(`+ ${count} more — all in Structure`);
}

function budgetGauge(used: number, expected: number | null, label: string): HTMLElement {
  // A missing expectation reaches the bar as null, but the spoken label reads it as 0%.
  return bar(used, expected, `${label}, ${pct(expected ?? 0)} expected`);
}

/**
 * Managed companies with an account here come first, with their roles, documents, sync state and
 * budget. Those known by name only fill the places that remain, and a last line counts what did
 * not fit. ownedList() below is built the same way.
 */
export function fleetBody(view: DashboardView, size: WidgetSize): Content {
  const here = managed(view);
  const named = elsewhere(view, 'manages');
  const count = here.length + named.length;
  if (count === 0) {
    const how = 'Add the vessels this company manages in Structure — each one opens its own dashboard from here.';
    return [ph('No managed vessels yet'), line(how)];
  }
  const large = size === 'l';
  const places = placesFor(count, size, 4);
  const shown = here.slice(0, places).map((child) => {
    const { roles, undocumented, documentedTotal, syncLevel, syncReason, budgetUsed, budgetExpected } = child;
    const documented = docPct(undocumented, documentedTotal);
    const words = joinPresent([
      roleText(roles) || 'role not set',
      documented !== null && `${pctDone(documented)} documented`,
    ]);
    // A company without a sync level counts as well. Only the large size has this extra line: the
    // cash when the sync is well, and the reason when it is not.
    const isWell = !syncLevel || syncLevel === 'ok';
    const state = large && (isWell ? cashLine(child.cashByCurrency) : syncReason);
    // Null means that no budget is set. A budget of which nothing is used yet is 0 and still gets
    // its gauge.
    const budget =
      budgetUsed === null
        ? muted('no budget set')
        : el(
            'span',
            { class: 'db-gauge' },
            budgetGauge(budgetUsed, budgetExpected, `${pct(budgetUsed)} of budget used`),
            large && muted(`${pct(budgetUsed)} of budget`),
          );
    return childRow(view, child, state ? [words, state] : [words], budget, !large);
  });
  // With 4 places, 3 companies here and 2 known by name, one of the two is shown and leftOut()
  // gets 5 - 3 - 1 = 1. The first list never exceeds the places, so the end of this slice does not
  // fall below zero, where it would count from the back.
  const rest = named
    .slice(0, places - shown.length)
    .map(({ toLabel, roles }) =>
      plainRow(toLabel ?? 'Unnamed vessel', `${roleText(roles) || 'role not set'} · ${NOT_HERE}`),
    );
  return [el('div', { class: 'db-children' }, shown, rest), leftOut(count - shown.length - rest.length)];
}

/**
 * Lists the budgets of the owned companies and then this company's own. As its own comes last, it
 * is the first to be cut when places run short.
 */
export function budgetsBody(view: DashboardView, size: WidgetSize): Content {
  const { company, label, budget } = view.d;
  // A budget without a plan is treated as no budget. The shares below then stay null instead of
  // being divided, and the row offers to add one.
  const planned = budget?.hasPlan ? budget : null;
  const entities = [
    ...owned(view).map((child) => ({
      mcId: child.mcId,
      name: child.label,
      used: child.budgetUsed,
      expected: child.budgetExpected,
    })),
    {
      mcId: view.mcId,
      name: company.legalName || label,
      used: planned && planned.spentCents / planned.budgetCents,
      expected: planned && planned.expectedCents / planned.budgetCents,
    },
  ];
  const shown = entities.slice(0, placesFor(entities.length, size, 7));
  const rows = shown.map(({ mcId, name, used, expected }) => {
    const gauge = used === null ? muted('no budget set — add') : usedGauge(used, expected);
    const attributes = { type: 'button', class: 'db-child', 'aria-label': `Open the budget of ${name}` };
    // The whole row is one button, and its label names the company because the visible text is
    // mostly figures. The click passes the row's own id, so an owned company's budget opens and
    // not this one's.
    const row = el('button', attributes, truncated(name), gauge);
    row.addEventListener('click', () => view.go('budget', mcId));
    return row;
  });
  const more = entities.length - shown.length;
  return [el('div', { class: 'db-children' }, rows), more > 0 && line(`+ ${more} more`)];
}

/**
 * Says the expected share in visible words too, since in this list the gauge has no other line
 * beside it.
 */
function usedGauge(used: number, expected: number | null): HTMLElement {
  return el(
    'span',
    { class: 'db-gauge' },
    budgetGauge(used, expected, `${pct(used)} used`),
    muted(`${pct(used)} · ${pct(expected ?? 0)} expected`),
  );
}

/** The companies that this one owns, each with its share. */
export function ownedList(view: DashboardView, size: WidgetSize): Content {
  // Filled like fleetBody(): companies with an account first, then names from the links. With 6
  // places, 4 here and 3 by name, two names are shown and one is counted as left out.
  const here = owned(view);
  const named = elsewhere(view, 'owns');
  const count = here.length + named.length;
  if (count === 0) {
    return [ph('Nothing owned yet'), line('Add the companies this one owns in Structure, with each share.')];
  }
  const places = placesFor(count, size, 6);
  const shown = here.slice(0, places).map((child) => {
    const { entityType, vessel, shareBp } = child;
    // The vessel's name is added only for a company that has one. A company whose type is unknown
    // says so instead of leaving a gap.
    const words = joinPresent([entityType ? KIND_SHORT[entityType] : 'type not set', vessel?.name]);
    return childRow(view, child, [words], amountText(share(shareBp)), size !== 'l');
  });
  // A company known by name only still shows its share, because the share belongs to the link and
  // not to the account.
  const rest = named
    .slice(0, places - shown.length)
    .map(({ toLabel, shareBp }) => plainRow(toLabel ?? 'Unnamed company', NOT_HERE, amountText(share(shareBp))));
  return [el('div', { class: 'db-children' }, shown, rest), leftOut(count - shown.length - rest.length)];
}
