/*
 * Draws the data gaps of one country: a verdict when there are none, otherwise a table with pills
 * that filter it by kind. A click changes the filter or the length of the list and repaints the
 * same block in place. The chosen kind lives in the caller's map under the country, so it can
 * outlast the block, while the choice to show all rows is lost with the next change of filter.
 */
import type { IssueCode, TaxPackCountry } from '#core/statements/tax-pack/records';
import { linkButton } from '#pages/kit/button';
import { chip, choicePill } from '#pages/kit/chip';
import { type Child, el } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { repaint } from '#pages/kit/redraw/repaint';
import { table } from '#pages/kit/table';
import { mono, muted, strong, truncated } from '#pages/kit/text';
import { subhead } from '../parts';
import { type GapRow, gapKinds, gapRows, hasVatToCheck } from './model';
import { ISSUE_FIX, ISSUE_LABEL } from './words';

/**
 * With 12 passing rows there is no button; with 13 the table stops at 12 and "Show all 13"
 * appears.
 */
const ROWS_SHOWN = 12;

/** By country, the one kind of gap that is listed. */
export type GapFilters = Map<string, IssueCode | null>;

function gapTable(rows: GapRow[]): HTMLElement {
  return table({
    label: 'Data gaps',
    dense: true,
    rows,
    columns: [
      { title: 'Reference', width: 132, cell: ({ reference }) => mono(muted(truncated(reference))) },
      { title: 'Counterparty', width: 240, cell: ({ party }) => party },
      { title: 'Amount', width: 128, numeric: true, cell: ({ amount }) => amount },
      { title: 'Gap', wrap: true, cell: ({ kinds }) => muted(kinds.map((kind) => ISSUE_LABEL[kind]).join(', ')) },
    ],
  });
}

export function gapsBlock(entry: TaxPackCountry, filters: GapFilters): HTMLElement {
  const rows = gapRows(entry);
  if (rows.length === 0) {
    // Having no gaps is not enough for the "ok" chip: VAT that is still to be checked turns it
    // into a warning.
    const standing = hasVatToCheck(entry)
      ? [chip('None, but VAT to check', 'warn'), muted('“VAT report…” shows what it waits for.')]
      : chip('None — accountant-ready', 'ok');
    return row({ class: 'tax-ruled' }, subhead('Data gaps'), standing);
  }
  const block = stack({ gap: 2, class: 'tax-ruled tax-gaps' });
  // Read from the map afresh on each call, so a repaint sees the latest click. A missing entry and
  // null both mean all kinds.
  const activeKind = () => filters.get(entry.country) ?? null;

  function filterPill(kind: IssueCode | null, count: number): HTMLElement {
    const onClick = () => {
      // A click on the pressed kind clears the filter; the "all" pill sets null either way.
      filters.set(entry.country, kind === activeKind() ? null : kind);
      paint(false);
    };
    const title = kind ? ISSUE_FIX[kind] : undefined;
    return choicePill([strong(String(count)), ' ', kind ? ISSUE_LABEL[kind] : 'all'], {
      key: kind ?? 'all',
      pressed: kind === activeKind(),
      title,
      onClick,
    });
  }

  function listed(showsAll: boolean): Child[] {
    const kind = activeKind();
    // A row may have several kinds and is listed under each of them.
    const passing = kind ? rows.filter(({ kinds }) => kinds.includes(kind)) : rows;
    const fix = kind && ISSUE_FIX[kind];
    return [
      gapTable(showsAll ? passing : passing.slice(0, ROWS_SHOWN)),
      passing.length > ROWS_SHOWN &&
        linkButton(showsAll ? 'Show fewer' : `Show all ${passing.length}`, () => paint(!showsAll), {
          attributes: { 'data-key': 'more' },
        }),
      fix && muted(`To fix: ${fix}`),
    ];
  }

  // The heading and the pills count all rows, whichever filter is on; only the list below them
  // narrows.
  function paint(showsAll: boolean): void {
    repaint(
      block,
      row(
        { wrap: true, align: 'baseline' },
        subhead(`Data gaps · ${rows.length}`),
        muted('Click a kind to filter. Every gap is marked in the pack, not papered over.'),
      ),
      el(
        'div',
        { class: 'k-row', 'data-wrap': '', role: 'group', 'aria-label': 'Filter gaps by kind' },
        filterPill(null, rows.length),
        gapKinds(rows).map(([kind, count]) => filterPill(kind, count)),
      ),
      listed(showsAll),
    );
  }

  // The first paint already follows a kind that the map holds for this country.
  paint(false);
  return block;
}
