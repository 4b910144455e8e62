/** Every kind of block, on a page and in a sheet. */
import { el } from '#pages/kit/el';
import type { DrawContext, ScreenBlock, ScreenRecord } from '#pages/kit/screens/blocks';
import { drawPage, openBlockSheet } from '#pages/kit/screens/hosts';
import { toast } from '#pages/kit/toast';
import { typedMinor } from '#shared/typed-amount';

/**
 * The footer needs a cell for each of the four columns, so empty objects hold the places between
 * "Total" and the sum. That sum is the two costs above it: 18,400 + 2,150 = 20,550.
 */
const JOBS: ScreenBlock = {
  k: 'table',
  head: ['Job', 'Supplier', 'State', 'Cost'],
  num: [3],
  rows: [
    {
      cells: [
        { text: 'Main engines', sub: '2,000 hours', strong: true },
        { link: { text: 'Riviera Diesel', act: 'supplier:1' } },
        { chip: { text: 'Due', tone: 'warn' } },
        { text: '€18,400' },
      ],
      act: 'job:1',
      on: true,
    },
    {
      cells: [
        { text: 'Life rafts', sub: 'Every year', strong: true },
        { text: 'Azur Safety' },
        { chip: { text: 'Done', tone: 'good' } },
        { text: '€2,150', sub: 'Quoted' },
      ],
      act: 'job:2',
    },
  ],
  foot: [{ text: 'Total' }, {}, {}, { text: '€20,550' }],
};

/**
 * Amounts are in hundredths. The two `total` bars hold whole amounts and the bars between hold
 * signed steps, which must add up: 24,000,000 + 3,150,000 - 1,240,000 = 25,910,000.
 */
const FORECAST: ScreenBlock[] = [
  {
    k: 'bridge',
    bars: [
      { label: 'Plan', minor: 24_000_000, kind: 'total' },
      { label: 'Engines', minor: 3_150_000, kind: 'up' },
      { label: 'Paint', minor: -1_240_000, kind: 'down' },
      { label: 'Forecast', minor: 25_910_000, kind: 'total' },
    ],
  },
  { k: 'note', text: 'Prices are those of the last quotes.', links: [{ text: 'See the quotes', act: 'quotes' }] },
];

/**
 * The figures follow from the tiles in PAGE: 240,000 - 178,700 spent leaves 61,300, which is 26%
 * of the budget. The id `done` is the one that blocksSection answers with a sheet.
 */
const NEXT: ScreenBlock[] = [
  {
    k: 'kv',
    rows: [
      { k: 'Budget', sub: 'Approved v2', v: '€240,000' },
      { k: 'Left', v: '€61,300', vsub: '26% of the year', strong: true },
    ],
  },
  { k: 'sub', text: 'Coming up' },
  {
    k: 'rows',
    rows: [
      { title: 'Antifouling', sub: 'March', right: '€32,000', chip: { text: 'Planned', tone: 'mute' }, act: 'job:3' },
    ],
  },
  {
    k: 'acts',
    acts: [
      { id: 'lock', label: 'Lock', disabled: true, hint: 'Two jobs are open' },
      { id: 'done', label: 'Mark done…', primary: true },
    ],
  },
];

/**
 * The texts are finished, so nothing recalculates them. A change to FORECAST must be carried into
 * the tiles by hand: its last bar is the 259,100 shown, and 259,100 - 240,000 gives the 19,100
 * over plan.
 */
const PAGE: ScreenBlock[] = [
  { k: 'banner', tone: 'info', title: 'The plan is priced', text: 'From this year’s quotes.', chip: { text: '2026' } },
  {
    k: 'chips',
    chips: [{ text: '24 jobs' }, { text: '1 due', tone: 'warn' }, { text: 'Locked to June', tone: 'wine' }],
  },
  {
    k: 'tiles',
    tiles: [
      { label: 'Forecast', value: '€259,100', sub: 'For the year', tone: 'wine' },
      { label: 'Spent', value: '€178,700' },
      { label: 'Over plan', value: '€19,100', tone: 'warn' },
    ],
  },
  { k: 'card', title: 'Jobs', chip: { text: '2 shown', tone: 'mute' }, wide: true, body: [JOBS] },
  {
    k: 'cols',
    widths: '1.2fr 1fr',
    cols: [
      [{ k: 'card', title: 'From plan to forecast', body: FORECAST }],
      [{ k: 'card', title: 'The year', tone: 'wine', body: NEXT }],
    ],
  },
];

/**
 * Called anew for each repaint, so whether Save is enabled follows what has been typed so far.
 */
function doneSheet({ vals }: DrawContext): ScreenRecord {
  // The cost has no value at first, so an empty string is read in its place. Zero is allowed,
  // since a job may have cost nothing.
  const isPriced = typedMinor(vals.cost ?? '', 'EUR', { allowZero: true, allowSign: true }) !== null;
  const people = ['Tomasz', 'A contractor'].map((label) => ({ value: label, label }));
  return {
    label: 'Main engines',
    title: 'Mark the job done',
    blocks: [
      {
        k: 'fields',
        fields: [
          { id: 'cost', label: 'Cost', kind: 'money', half: true, hint: 'Without VAT.' },
          { id: 'day', label: 'Done on', kind: 'date', value: '2026-10-19', half: true },
          { id: 'hours', label: 'Engine hours', kind: 'number', value: '2014', half: true },
          { id: 'by', label: 'Done by', kind: 'select', options: people, half: true },
          { id: 'notes', label: 'Notes', kind: 'textarea', sub: 'The next engineer will read them.' },
          { id: 'photos', label: 'Photos', kind: 'text', sub: 'None yet' },
          { id: 'repeat', label: 'Plan the next one', kind: 'check', value: '1', sub: 'At 4,000 hours.' },
        ],
      },
    ],
    acts: [
      { id: 'cancel', label: 'Cancel' },
      { id: 'save', label: 'Mark done', primary: true, disabled: !isPriced, hint: 'Type the cost first' },
    ],
  };
}

function openDoneSheet(): void {
  // One context object serves the drawing and the events, so a redraw sees the values that the
  // fields have written into `vals`.
  const context: DrawContext = {
    vals: {},
    // `sheet` is declared further down. That works because this runs on a later change; a call
    // before openBlockSheet has returned would throw.
    changed: () => sheet.repaint(),
    // Shows the pressed id with all values as JSON, so the gallery reveals what a real page would
    // receive. From here only `save` closes the sheet.
    on(id) {
      toast(`${id} ${JSON.stringify(context.vals)}`);
      if (id === 'save') sheet.close();
    },
  };
  const sheet = openBlockSheet(() => doneSheet(context), context);
}

export function blocksSection(): HTMLElement {
  const host = el('div');
  // Ids other than `done` are just shown in a toast, which makes each clickable part of the page
  // visible without a real action behind it.
  const on = (id: string) => (id === 'done' ? openDoneSheet() : toast(id));
  drawPage(host, { blocks: PAGE }, { vals: {}, on }, 'Blocks hold finished texts.');
  return host;
}
