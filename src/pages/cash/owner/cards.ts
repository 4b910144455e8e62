/** The cards of the owner's edition. None has an act. */

import { labelled, note, plainTable } from '#pages/budget/parts/text';
import { headlineAmount } from '#pages/kit/amount';
import { card } from '#pages/kit/card';
import { type Child, el } from '#pages/kit/el';
import { section } from '#pages/kit/layout';
import { eyebrow, strong } from '#pages/kit/text';
import type { CashAnswer, CashCall } from '#shared/cash/forecast';
import { chipEl, figs, historyEl, kvRows, stepsEl } from '../parts';
import { operatingNowView } from './card-models';
import { type MoneyOut, moneyOutView } from './money-out';
import { type OwnerCard, type OwnerReading, ownerRequestsView } from './requests';

/** The last row is the total. */
function totalled({ head, rows }: { head: string[]; rows: string[][] }): HTMLElement {
  // The index of the last row is passed to mark it as the total, so callers must put the total at
  // the end and never pass an empty list.
  return el('div', { class: 'cf-totalled' }, plainTable(head, rows, [rows.length - 1]));
}

export function lwRequestsParts(calls: readonly CashCall[], reading: OwnerReading, inCash: boolean): Child[] {
  // An empty yacht name is replaced as well as a missing one, so that the sentences still have a
  // subject.
  const { intro, summary, cards, banner } = ownerRequestsView(calls, {
    ...reading,
    yacht: reading.yacht || 'the yacht',
  });
  const requests = [figs(summary), el('div', { class: 'cf-requests' }, cards.map(lwCardEl))];
  // On its own the list opens with the intro and has no banner. Inside the cash page it is the
  // other way round: the banner comes first, the intro is left out, and a labelled section holds
  // the same figures and cards.
  if (!inCash) return [note(intro), ...requests];
  const heading = {
    title: 'Funding requests · asked and received',
    subtitle: 'Requests sent, part paid and received, each with its QZ- reference',
  };
  return [
    banner && note(strong(banner.title), ' ', banner.body),
    labelled('Funding requests', section(heading, requests)),
  ];
}

function lwCardEl({ title, chip, amount, steps, facts, line, timeline, notes }: OwnerCard): HTMLElement {
  const element = card(
    { title, chips: chipEl(chip) },
    headlineAmount(amount),
    stepsEl(steps),
    kvRows(facts),
    line && note(line),
    historyEl(timeline),
    notes.map((words) => note(words)),
  );
  return labelled(`Funding request · ${title}`, element);
}

export function lwOperatingCard(answer: CashAnswer, now: string): HTMLElement | null {
  // Covers both a missing `operating_now` and one without movements, so there is no card until
  // something has moved since the read.
  if (!answer.operating_now?.movements.length) return null;
  // The floor of the forecast goes before the one in the rules. `read_on` is cut from the
  // timestamp as written, without converting it to the yacht's zone.
  const view = operatingNowView(answer.operating_now, {
    tz: answer.time_zone,
    now,
    ccy: answer.currency,
    floor_minor: answer.floor_minor ?? answer.rules.floor_minor,
    read_on: answer.opening.at?.slice(0, 10) ?? null,
  });
  return card(
    { title: view.title, chips: chipEl(view.chip) },
    headlineAmount(view.balance),
    note(view.sub),
    totalled({ head: view.head, rows: [...view.rows, view.total].map(({ k, v }) => [k, v]) }),
    note(view.note),
  );
}

/** No operation of this edition lists the bills, so they are the caller's to bring. */
export function lwMoneyOutCard(bills: MoneyOut, answer: CashAnswer): HTMLElement | null {
  const view = moneyOutView(bills, answer);
  // There is no view when no bill is paid or open, or when the starting day cannot be read.
  // Otherwise either table may be null on its own, and its heading then goes with it.
  if (!view) return null;
  const element = card(
    { title: view.title },
    view.paid && [note('Paid from To Pay'), totalled(view.paid), view.note && note(view.note)],
    view.still && [eyebrow('Still in To Pay'), totalled(view.still)],
  );
  return labelled('Money out from To Pay', element);
}
