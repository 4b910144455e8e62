/** Where the money goes by group: as a ring with its list, and as sorted bars against each group's budget. */
import './charts.css';
import { colorKey, h, paint, s, svgText } from '#pages/charts/elements';
import { donutArcs } from '#pages/charts/geometry/paths';
import { roving } from '#pages/charts/keys';
import { sized, stopSizing } from '#pages/charts/sizing';
import { COLORS } from '#pages/charts/slots';
import { cardOf, onPointer, posIn, type TooltipRow, tooltip } from '#pages/charts/tooltip';
import { share1 } from '#pages/charts/words';
import { rate } from '#shared/budget/words/formats';
import { sumBy } from '#shared/collections';
import { clip, joinPresent } from '#shared/text';
import { money0 } from '#shared/written-money';
import { colorOf, type GroupRow } from './words';

interface GroupChart {
  rows: readonly GroupRow[];
  ccy: string;
  label: string;
  onPick?(key: string): void;
  canOpen?(key: string): boolean;
}

interface DonutChart extends GroupChart {
  centre: { label: string; value: string; sub: string };
  selected?: string | null;
}

const RING = { cx: 120, cy: 120, r: 104, ratio: 0.618, gap: 1.5 };

/** What a click on a group does; null for one that does not open. */
function openerOf({ onPick, canOpen }: GroupChart, key: string): (() => void) | null {
  return onPick && (canOpen?.(key) ?? true) ? () => onPick(key) : null;
}

export function donut(host: HTMLElement, chart: DonutChart): void {
  const { rows, ccy, label, centre, selected } = chart;
  const total = sumBy(rows, (row) => Math.max(0, row.minor));
  const parts = rows.filter((row) => row.minor > 0).map((row) => `${row.name} ${rate(row.minor, ccy)}`);
  const name = `${label}: ${parts.join('; ')}`;
  const svg = s('svg', { class: 'qzc-svg', viewBox: '0 0 240 240', role: 'img', 'aria-label': name });
  if (total <= 0) s('path', { class: 'b2-ring-empty', d: donutArcs([1], RING)[0]?.d }, svg);

  const card = cardOf(host);
  const amounts = rows.map((row) => row.minor);
  const arcs = donutArcs(amounts, RING);
  const buttons = rows.map((row, index) => {
    const open = openerOf(chart, row.key);
    const share = share1(Math.max(0, row.minor), total);
    const button = listButton(row, share, ccy, open !== null);
    const d = arcs[index]?.d;
    const sector = d ? paint(s('path', { class: 'b2-sector', d }, svg), { color: colorOf(row.slot) }) : null;
    sector?.classList.toggle('qzc-faded', Boolean(selected) && selected !== row.key);
    if (sector) {
      onPointer(sector, (event) => {
        const { x, y } = posIn(card, event);
        tooltip(card).show(x, y, row.name, sectorTip(row, share, ccy));
      });
      sector.addEventListener('pointerleave', () => tooltip(card).hide());
    }
    const twins = sector ? [sector, button] : [button];
    for (const twin of twins) {
      twin.classList.toggle('qzc-selected', selected === row.key);
      twin.classList.toggle('b2-pickable', open !== null);
      if (open) twin.addEventListener('click', open);
    }
    lightTogether(twins);
    return button;
  });

  svgText(svg, RING.cx, RING.cy - 16, centre.label, 'qzc-strong', 'middle');
  svgText(svg, RING.cx, RING.cy + 12, centre.value, 'b2-ring-value', 'middle');
  svgText(svg, RING.cx, RING.cy + 32, centre.sub, 'qzc-ax', 'middle');
  roving(buttons);
  const list = h('ul', { class: 'qzc-bars', 'aria-label': label }, ...buttons.map((button) => h('li', {}, button)));
  stopSizing(host);
  host.replaceChildren(h('div', { class: 'b2-donut' }, svg, list));
}

function listButton(
  { key, name, minor, budget, slot }: GroupRow,
  share: string,
  ccy: string,
  opens: boolean,
): HTMLElement {
  const facts = joinPresent([
    `${name}: ${rate(minor, ccy)}, ${share}`,
    budget !== null && `budget ${rate(budget, ccy)}`,
  ]);
  return h(
    'button',
    {
      type: 'button',
      class: 'qzc-row',
      'data-key': key,
      'aria-label': opens ? `${facts}. Press to open its lines.` : facts,
      'aria-disabled': !opens && 'true',
    },
    h(
      'span',
      { class: 'qzc-row-name' },
      colorKey('bar', colorOf(slot)),
      h('span', { class: 'qzc-row-label', title: name, text: name }),
    ),
    h('span', { class: 'qzc-row-value', text: money0(minor, ccy) }),
    h('span', { class: 'qzc-row-value k-muted', text: share }),
  );
}

function sectorTip({ minor, budget, slot }: GroupRow, share: string, ccy: string): TooltipRow[] {
  const amount = { value: rate(minor, ccy), label: share, color: colorOf(slot), bar: true };
  return budget === null ? [amount] : [amount, { value: rate(budget, ccy), label: 'Budget', color: COLORS.ink }];
}

/** Pointing at a sector or its row, or focusing the row, lights both. */
function lightTogether(twins: readonly Element[]): void {
  const light = (isOn: boolean) => () => {
    for (const twin of twins) twin.classList.toggle('b2-lit', isOn);
  };
  for (const twin of twins) {
    for (const type of ['pointerenter', 'focus']) twin.addEventListener(type, light(true));
    for (const type of ['pointerleave', 'blur']) twin.addEventListener(type, light(false));
  }
}

const ROW_HEIGHT = 26;
const VALUE_WIDTH = 96;
const LETTER_WIDTH = 5.6;

export function groupBars(host: HTMLElement, chart: GroupChart): void {
  const rows = chart.rows
    .filter(({ minor, budget }) => minor > 0 || (budget ?? 0) > 0)
    .sort((first, second) => second.minor - first.minor || first.name.localeCompare(second.name));
  sized(host, (width) => host.replaceChildren(drawGroupBars({ ...chart, rows }, Math.max(280, width))));
}

function drawGroupBars(chart: GroupChart, width: number): SVGSVGElement {
  const { rows, ccy, label } = chart;
  const isOver = ({ minor, budget }: GroupRow) => Boolean(budget) && minor > (budget ?? 0);
  const spoken = rows.map((row) => {
    const budget = row.budget ? `budget ${rate(row.budget, ccy)}` : null;
    return joinPresent([`${row.name} ${rate(row.minor, ccy)}`, budget, isOver(row) && 'over'], ', ');
  });
  const height = rows.length * ROW_HEIGHT + 4;
  const box = { viewBox: `0 0 ${width} ${height}`, width, height };
  const svg = s('svg', { class: 'qzc-svg', ...box, role: 'img', 'aria-label': `${label}: ${spoken.join('; ')}` });
  const left = Math.min(168, Math.round(width * 0.3));
  const most = Math.max(1, ...rows.flatMap(({ minor, budget }) => [minor, budget ?? 0]));
  const lengthOf = (minor: number) => (minor / most) * (width - VALUE_WIDTH - left);

  for (const [index, row] of rows.entries()) {
    const top = index * ROW_HEIGHT + 2;
    const open = openerOf(chart, row.key);
    const group = s('g', { class: open ? 'qzc-slot b2-pickable' : 'qzc-slot' }, svg);
    if (open) group.addEventListener('click', open);
    s('title', { text: row.name }, group);
    s('rect', { class: 'qzc-slot-ground', y: top, width, height: ROW_HEIGHT }, group);
    svgText(group, 0, top + 17, clip(row.name, Math.floor(left / LETTER_WIDTH)), 'qzc-ax b2-ax-name');
    const bar = { x: left, y: top + 7, width: Math.max(2, lengthOf(row.minor)), height: 12, rx: 3 };
    paint(s('rect', { class: 'qzc-bar', ...bar }, group), { color: colorOf(row.slot) });
    if (row.budget) {
      const x = left + lengthOf(row.budget);
      s('line', { class: 'qzc-net', x1: x, x2: x, y1: top + 4, y2: top + 22 }, group);
    }
    svgText(
      group,
      width - 4,
      top + 17,
      `${money0(row.minor, ccy)}${isOver(row) ? ' ▲' : ''}`,
      'qzc-ax b2-ax-name',
      'end',
    );
  }
  return svg;
}
