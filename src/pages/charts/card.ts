import { colorKey, h, type KeyKind, nextId } from './elements';
import { stopSizing } from './sizing';
import { tooltip } from './tooltip';

export type LegendItem = { label: string; color: string; kind?: KeyKind };
type TwinMode = 'chart' | 'table';
type Draw = (host: HTMLElement) => void;

export type ChartCardOptions = {
  /** Cards with the same key share the choice between chart and table. */
  key: string;
  title?: string | null;
  sub?: string | null;
  tools?: readonly (HTMLElement | null)[];
  className?: string;
  /** An element to turn into the card, in place of a new section. */
  wrap?: HTMLElement;
  tableButton?: boolean;
};

export type ChartCard = {
  card: HTMLElement;
  /** Where the chart is drawn. */
  body: HTMLElement;
  setTitle(text: string): void;
  /** The paragraph that a screen reader gives as the chart's description. */
  setSummary(text: string): void;
  setSub(text?: string | null): void;
  setNote(text?: string | null): void;
  setLegend(items: readonly LegendItem[]): void;
  /** Paints the body as a chart or as its table, as last chosen, and lets the card's button swap them. */
  twin(drawChart: Draw, drawTable: Draw): { repaint(): void; mode(): TwinMode };
};

const twinModes = new Map<string, TwinMode>();

/** The frame of one chart: its title, tools, legend, note and summary. */
export function chartCard(options: ChartCardOptions): ChartCard {
  const { key, title, sub, tools = [], className = '', wrap, tableButton = true } = options;
  const heading = title ? h('h3', { class: 'qzc-title', text: title }) : null;
  const subLine = h('p', { class: 'qzc-sub' });
  const button = tableButton ? h('button', { type: 'button', class: 'qzc-btn qzc-twin', text: 'Show as table' }) : null;
  const legend = h('div', { class: 'qzc-legend', hidden: '' });
  const summary = h('p', { class: 'qzc-sr sr-only', id: nextId('qzcsum') });
  const body = h('div', { class: 'qzc-body', 'aria-describedby': summary.id });
  const note = h('p', { class: 'qzc-note', hidden: '' });
  const head = h(
    'div',
    { class: 'qzc-head' },
    h('div', { class: 'qzc-titles' }, heading, subLine),
    h('div', { class: 'qzc-tools' }, ...tools, button),
  );

  const card = wrap ?? h('section', { class: 'k-card qzc-framed', 'aria-label': title });
  card.classList.add('qzc-card', ...className.split(' ').filter(Boolean));
  card.append(head, legend, body, note, summary);
  setLine(subLine, sub);

  const mode = (): TwinMode => (button ? (twinModes.get(key) ?? 'chart') : 'chart');
  let drawers: Record<TwinMode, Draw> | null = null;
  const repaint = () => {
    if (!drawers) return;
    const asTable = mode() === 'table';
    button?.replaceChildren(asTable ? 'Show as chart' : 'Show as table');
    button?.setAttribute('aria-pressed', String(asTable));
    stopSizing(body);
    tooltip(card).hide();
    drawers[mode()](body);
  };
  button?.addEventListener('click', (event) => {
    event.stopPropagation();
    if (drawers) twinModes.set(key, mode() === 'table' ? 'chart' : 'table');
    repaint();
  });

  return {
    card,
    body,
    setTitle(text) {
      heading?.replaceChildren(text);
      if (heading && !wrap) card.setAttribute('aria-label', text);
    },
    setSummary: (text) => summary.replaceChildren(text),
    setSub: (text) => setLine(subLine, text),
    setNote: (text) => setLine(note, text),
    setLegend(items) {
      legend.replaceChildren(
        ...items.map(({ label, color, kind = 'line' }) => h('span', {}, colorKey(kind, color), label)),
      );
      legend.hidden = items.length === 0;
    },
    twin(drawChart, drawTable) {
      drawers = { chart: drawChart, table: drawTable };
      repaint();
      return { repaint, mode };
    },
  };
}

function setLine(line: HTMLElement, text: string | null | undefined): void {
  line.textContent = text ?? '';
  line.hidden = !text;
}

/** Stands in the host in place of a chart that has nothing to draw. */
export function empty(host: HTMLElement, title: string, line?: string | null): void {
  stopSizing(host);
  host.replaceChildren(h('div', { class: 'qzc-empty' }, h('b', { text: title }), line && h('span', { text: line })));
}
