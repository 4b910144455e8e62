/** The list of bills: its tabs, its groups and what stands around them. */

import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { copyButton } from '#pages/kit/copy-button';
import { type Content, el } from '#pages/kit/el';
import { row, spacer, stack } from '#pages/kit/layout';
import { list } from '#pages/kit/list';
import { repaint } from '#pages/kit/redraw/repaint';
import { emptyState } from '#pages/kit/states';
import { tabs } from '#pages/kit/tabs';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { joinPresent } from '#shared/text';
import { lwFundingAlone, lwFundingRow } from '../funding';
import { type ListModel, listModel } from '../models/list';
import { billRow, billsCard, factsEl, logLine, paintHead } from './parts';
import { allBills, billIn, type Live, type Screen } from './state';

/**
 * Draws the list page into the main slot. The groups, sums and texts come from `listModel`, and
 * the functions here turn them into elements. A press on a tab or on the link to every link state
 * only changes a field of the shared screen and calls `screen.paint()`, which draws anew from the
 * view already held, without another read. `paintList` also writes the tab and a first selection
 * back to the screen, so it has to run before `paintBill` draws the bill beside it.
 */
type Group = ListModel['groups'][number];

function tabBar(screen: Screen, { tabs: offered, tab, mail }: ListModel, mailAddress: string | null): HTMLElement {
  const choices = offered.map(({ id, label, n }) => ({ value: id, label, count: n }));
  const onChange = (chosen: typeof tab) => {
    screen.tab = chosen;
    screen.paint();
  };
  // What is copied is the seat's full address, while the words shown beside the button are the
  // model's `mail`. Without an address there is no button.
  const copy =
    mailAddress && copyButton(mailAddress, { what: 'the address', onCopied: () => toast('The address is copied') });
  if (copy) copy.title = 'Copy the address';
  return row(
    { wrap: true },
    tabs(choices, { label: 'Show', value: tab, onChange }),
    spacer(),
    mail && row({ gap: 1 }, muted(mail), copy),
  );
}

function contextLine(screen: Screen, live: Live, context: string): HTMLElement {
  const links = linkButton('Every link state', () => {
    screen.page = { kind: 'links' };
    // Reset on each press, so that the page of links chooses its first bill again instead of
    // taking an earlier visit's choice as made.
    screen.linksOpened = false;
    screen.paint();
  });
  // The link is offered once at least one bill has an order, whether the bill is open, paid or the
  // unlisted one.
  return muted(context, allBills(live).some(({ order }) => order) && [' · ', links]);
}

/** The view-only edition shows some bills as the yacht's requests for money. */
function asShown({ seat, ...live }: Live, group: Group): Group {
  if (!seat.lanternwick) return group;
  const rows = group.rows.map((listed) => {
    // A listed row has too little for a funding row, so the whole bill is looked up by its id. A
    // row whose bill isn't found stays as it was, and the model's own group is left unchanged.
    const bill = billIn({ seat, ...live }, listed.bill);
    return bill ? lwFundingRow(listed, bill, seat) : listed;
  });
  return { ...group, rows };
}

function groupCard(screen: Screen, { title, right, sub, rows }: Group): HTMLElement {
  const drawn = rows.map((listed) => billRow(listed, screen));
  return billsCard(title, { subtitle: sub, actions: right && muted(right) }, list(drawn));
}

function sideCard({ title, rows, note }: NonNullable<ListModel['side']>): HTMLElement {
  return card({ title }, stack({}, factsEl(rows), muted(note)));
}

export function paintList(screen: Screen, live: Live): void {
  const { open, paid, seat, more } = live;
  const model = listModel(open, paid, seat, screen.tab);
  const groups = model.groups.map((group) => asShown(live, group));
  screen.tab = model.tab;
  // This fills an empty choice only. `paintView` has already cleared a choice that is no longer in
  // the view, and the rows compare themselves with `selected` as they are drawn, so it must be set
  // before `groupCard` runs. With no groups it stays null.
  screen.selected ??= groups[0]?.rows[0]?.bill ?? null;
  const { upToDate, chip, dateChip, empty, foot, side } = model;
  paintHead(screen, seat, upToDate, chip, { text: dateChip, tone: 'line' });
  const alone = seat.lanternwick ? lwFundingAlone(open) : null;
  const content: Content[] = [
    tabBar(screen, model, seat.mailAddress),
    contextLine(screen, live, model.context),
    ...groups.map((group) => groupCard(screen, group)),
    empty && card({}, emptyState(empty)),
    alone && muted(alone),
    row({ justify: 'space-between' }, el('strong', {}, foot.total), muted(joinPresent(foot.parts))),
    side && sideCard(side),
    more && muted(`Some bills on ${SERVICE_NAME} are not listed here, and the sums leave them out.`),
    logLine(seat, model.log),
  ];
  repaint(screen.slots.main, ...content);
}
