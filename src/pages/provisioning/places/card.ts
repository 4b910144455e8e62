/** The places that are counted, with the last count of each. */
import type { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { emptyState } from '#pages/kit/states';
import { table } from '#pages/kit/table';
import { strong } from '#pages/kit/text';
import { lastCountCell } from '../counts/model';
import type { ProvContext } from '../frame/context';
import { scheduleWords } from '../words/counts';
import { deptWord } from '../words/tables';

/**
 * Both types are derived from what the bridge answers, so a change to its answers shows up here
 * when types are checked.
 */
type Counts = Awaited<ReturnType<typeof bridge.provCounts>>;
type Place = Pick<
  Awaited<ReturnType<typeof bridge.provPlaces>>['places'][number],
  'location' | 'name' | 'dept' | 'bonded' | 'every' | 'blind'
>;

/**
 * `count` is the id that ties this to a place's last count; the rest is detail for that count's
 * cell.
 */
interface OpenCount {
  count: string;
  diffs: number;
  approvedAt?: string | null;
}

/**
 * Also used by the table on the places page, so a change here shows in both.
 */
export function nameCell({ name, bonded }: Pick<Place, 'name' | 'bonded'>): Content {
  return row({}, strong(name), bonded && chip('Bonded'));
}

/** Without the list of places, those that the counts name are shown. */
export function placesCard(
  ctx: ProvContext,
  listed: readonly Place[],
  counts: Counts,
  open: OpenCount | null,
): HTMLElement {
  // The counts don't say whether a place is bonded, so the fallback sets false and no chip is
  // shown.
  const places = listed.length > 0 ? listed : counts.places.map((place) => ({ ...place, bonded: false }));
  // Without a department in the context all places stay. `last` is the first count found for the
  // location, so it relies on the newest coming first in `counts.counts`.
  const rows = places
    .filter(({ dept }) => !ctx.dept || dept === ctx.dept)
    .map((place) => ({ ...place, last: counts.counts.find(({ location }) => location === place.location) ?? null }));
  type Row = (typeof rows)[number];
  // A place never counted, or with only its opening count, has nothing to open.
  const canOpen = ({ last }: Row) => last !== null && last.kind !== 'opening';
  // The open count is handed on only for the place whose last count it is; other cells are written
  // without it.
  const lastCell = ({ last }: Row) =>
    lastCountCell(last, ctx.tz(), last && last.count === open?.count ? open : undefined);
  // Counts the places left after the department filter, so the title agrees with the table.
  const head = { title: `Places on board · ${rows.length}`, actions: linkButton('Places', () => ctx.go('places')) };
  if (rows.length === 0) return card(head, emptyState({ text: 'No place here yet.', compact: true }));
  return card(
    { ...head, flush: true },
    table<Row>({
      label: 'Places on board',
      rows,
      columns: [
        { title: 'Place', cell: nameCell },
        { title: 'Department', cell: ({ dept }) => deptWord(dept) || '—' },
        { title: 'Schedule', cell: ({ every, blind }) => scheduleWords(every, blind), wrap: true },
        { title: 'Last count', cell: lastCell, wrap: true },
      ],
      canOpen,
      onOpen: ({ last }) => ctx.go('counts', { count: last?.count }),
      // Only a row that opens something is announced as doing so.
      rowAttributes: (place) => (canOpen(place) ? { 'aria-label': `${place.name}: open its last count` } : {}),
    }),
  );
}
