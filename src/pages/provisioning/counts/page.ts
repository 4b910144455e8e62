/** The stock counts: the one that waits for approval, or the one that was opened, and the places that are counted. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card, figure } from '#pages/kit/card';
import type { Content } from '#pages/kit/el';
import { grid, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { table } from '#pages/kit/table';
import { muted, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { nowIso } from '#shared/clock';
import { joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { dateLong } from '#shared/written-days';
import { timeIn, zoneCity } from '#shared/zones';
import type { ProvContext } from '../frame/context';
import { titleOf } from '../frame/words';
import { failed } from '../kit/answers';
import { twoLines } from '../kit/marks';
import { unreadCard } from '../kit/unread';
import { placesCard } from '../places/card';
import { personOf, roleWords } from '../words/time';
import { type CountPage, countPage, placeNoun } from './model';

/**
 * The role is checked on top of the permission flags, so a role from this list is not enough by
 * itself.
 */
const APPROVERS = ['captain', 'manager', 'owner'];

/** The core still asks whether the person's seat may approve. */
function mayApprove({ readOnly, st }: Pick<ProvContext, 'readOnly' | 'st'>): boolean {
  // All five conditions must hold: a captain with can.manage but without can.budget gets the
  // button that is off in waitingCard, and so does a manager while godmode is set.
  return !readOnly && !st.godmode && st.can.manage && st.can.budget && isOneOf(st.role, APPROVERS);
}

function leadLine(ctx: ProvContext, withTime: boolean): HTMLElement {
  // Without a home record the line is dated with the present moment, so there is a day to show
  // even when that read failed.
  const at = ctx.home?.as_of_at ?? nowIso();
  const zone = ctx.tz();
  const { name, role, dept, lead } = personOf(ctx.st);
  return muted(
    joinPresent([
      dateLong(at, zone),
      withTime && `${timeIn(at, zone)} ${zoneCity(zone)}`,
      name && `${name}, ${roleWords(role, dept, lead)}`,
    ]),
  );
}

type Difference = CountPage['rows'][number];

/**
 * Either layout has five columns. Before approval Counted stands second; afterwards it is gone and
 * On hand now comes last, while the fourth column turns from Goes to into Booked to.
 */
function diffTable({ rows, total, total_lines }: CountPage, isApproved: boolean): HTMLElement {
  const itemCell = ({ item, sub }: Difference) => twoLines(strong(item), sub && muted(sub));
  return table<Difference>({
    label: 'Differences',
    rows,
    columns: [
      { title: 'Item', cell: itemCell, wrap: true, total: total_lines },
      !isApproved && { title: 'Counted', cell: ({ counted }) => counted, numeric: true },
      { title: 'Difference', cell: ({ diff }) => diff, wrap: true },
      { title: 'Value', cell: ({ value }) => value, numeric: true, total },
      { title: isApproved ? 'Booked to' : 'Goes to', cell: ({ goes }) => goes, wrap: true },
      isApproved && { title: 'On hand now', cell: ({ on_hand }) => on_hand, numeric: true },
    ],
  });
}

function approveButton(ctx: ProvContext, count: string, { place, total }: CountPage): HTMLElement {
  const approve = async () => {
    const answer = await bridge.provCountApprove(ctx.mcId, count);
    // A failed approval ends here, so nothing is announced as booked and the count stays on the
    // page as it was.
    if (failed(answer, 'Not approved')) return;
    toast(`${place} count approved · ${total} booked`);
    // Pins the approved count before the reload. With openCount left null, countsView would look
    // for the next count that needs approval and the person would not see the result of this one.
    ctx.openCount = count;
    await ctx.reload();
  };
  return button('Approve', { kind: 'primary', busyLabel: 'Approving…', onClick: approve });
}

/**
 * The card is the same for everyone; only the footer differs. Whoever may not approve sees whose
 * step it is, and a null approver is worded as the captain.
 */
function waitingCard(ctx: ProvContext, count: string, approver: string | null, page: CountPage): HTMLElement {
  const action = mayApprove(ctx)
    ? approveButton(ctx, count, page)
    : button('Approve', { off: `${approver ?? 'The captain'}’s step` });
  return card(
    { title: 'Differences waiting for the captain', footer: action },
    stack({ gap: 1 }, strong(page.header), muted(page.sub)),
    diffTable(page, false),
    muted(page.after),
  );
}

function approvedCards(page: CountPage, story: NonNullable<CountPage['approved']>): Content {
  return [
    stack({ gap: 1 }, strong(story.title), muted(story.sub)),
    card(
      { title: `Differences booked · ${page.rows.length}`, flush: true, footer: muted(story.note) },
      diffTable(page, true),
    ),
    card(
      { title: `The ${placeNoun(page.place)} after it` },
      grid(
        { columns: 3, gap: 4 },
        story.tiles.map(({ label, value, line }) => figure({ label, value, note: line })),
      ),
    ),
    card(
      { title: 'What happened', flush: true },
      list(story.happened.map(({ what, at }) => listRow({ title: what, subtitle: at, wrap: true }))),
    ),
  ];
}

async function readCount({ mcId }: ProvContext, count: string | null) {
  // A count that cannot be read gives null, just as no count does, so the view still shows its
  // lead line and the places.
  return count ? bridge.provCount(mcId, count).catch(() => null) : null;
}

export async function countsView(ctx: ProvContext): Promise<Content> {
  // Each read catches its own failure, so one that fails does not take the other with it. Without
  // the counts the view ends in the unread card; without the places it goes on with an empty list.
  const [counts, places] = await Promise.all([
    bridge.provCounts(ctx.mcId).catch(() => null),
    bridge.provPlaces(ctx.mcId).catch(() => null),
  ]);
  if (!counts) {
    ctx.head(titleOf('counts'));
    return unreadCard(ctx, 'Counts are read on the Thistlecomb, from this Mac’s log.');
  }
  // A count the person opened wins over one that waits. With openCount null and two counts of
  // which only the second needs approval, the second is shown; if none needs it, open is null.
  const open = ctx.openCount ?? counts.counts.find((count) => count.needs_approval)?.count ?? null;
  const facts = await readCount(ctx, open);
  const page = facts && countPage(facts, { me: ctx.st.me, canApprove: mayApprove(ctx), tz: ctx.tz() });
  // Only a count that was opened on purpose gives the head its place. One that is shown because it
  // waits leaves the general title.
  ctx.head(ctx.openCount && page ? titleOf('count', { place: page.place }) : titleOf('counts'));

  // The order matters: a count that still needs approval gets the waiting card before its approved
  // story is looked at. What is neither gets a plain card, with a table only if there are
  // differences.
  const shown = () => {
    if (!facts || !page) return null;
    if (facts.needs) return waitingCard(ctx, facts.count.qzid, facts.approver, page);
    if (page.approved) return approvedCards(page, page.approved);
    const text = joinPresent([page.header, page.rows.length === 0 && 'no difference']);
    return card({ title: page.place }, muted(text), page.rows.length > 0 && diffTable(page, true));
  };
  const ofOpen = page && open ? { count: open, diffs: page.rows.length, approvedAt: facts?.approved?.at } : null;
  // The approved count comes as several cards in an array, and flat puts them on one level with
  // the lead line and the places.
  return [
    leadLine(ctx, Boolean(page?.approved)),
    shown(),
    placesCard(ctx, places?.places ?? [], counts, ofOpen),
  ].flat();
}
