/** Every kind of node, as a screen that is drawn again after each keystroke. */
import { el } from '#pages/kit/el';
import { drawInto } from '#pages/kit/screens/hosts';
import {
  acts,
  btn,
  card,
  chip,
  type FieldInput,
  type Handlers,
  kv,
  link,
  money,
  type Nodes,
  p,
  type Screen,
  type ScreenNode,
  type Sheet,
  span,
} from '#pages/kit/screens/nodes';
import type { Surface } from '#pages/kit/surfaces';
import { toast } from '#pages/kit/toast';
import { typedMinor } from '#shared/typed-amount';

type Act = { a: 'pay' | 'close' | 'record' } | { a: 'say' | 'filter'; words: string };

interface State {
  filter: string;
  isPaying: boolean;
  values: Record<string, string | boolean>;
}

const say = (words: string): Act => ({ a: 'say', words });

function field(label: string, name: string, input: FieldInput, hint?: string): ScreenNode<Act> {
  return { k: 'field', label, name, input, hint: [hint] };
}

function overview({ filter }: State): Nodes<Act> {
  const filters = ['All', 'Open', 'Paid'].map((s) => ({
    s,
    on: s === filter,
    act: { a: 'filter', words: s } as const,
  }));
  return [
    { k: 'banner', tone: 'warn', c: ['One invoice is overdue. ', link('Send a reminder', say('Reminded'))] },
    {
      k: 'tiles',
      items: [
        { k: ['Open'], v: [money(6_161_920, 'EUR', true)], sub: ['2 invoices'], act: say('Open invoices') },
        { k: ['Overdue'], v: [money(161_920, 'EUR', true)], sub: ['Since 12 Oct'], tone: 'bad' },
        { k: ['Paid this year'], v: [money(48_250_000, 'EUR', true)], sub: ['13 invoices'] },
      ],
    },
    { k: 'seg', label: 'Show invoices', items: filters },
    card(null, [
      {
        k: 'table',
        head: [{ s: 'Number' }, { s: 'Client' }, { s: 'State' }, { s: 'Due', r: true }],
        rows: [
          {
            cells: [
              [span('2026-014', 'ref')],
              [span('Halcyon Charters', 'nm'), span('APA top-up', 'cd')],
              [chip('Sent', 'blue')],
              [money(6_000_000, 'EUR')],
            ],
            on: true,
          },
          {
            cells: [
              [span('2026-013', 'ref')],
              [link('Everdeen Holdings', say('The client'))],
              [chip('Overdue', 'error')],
              [money(161_920, 'EUR')],
            ],
            act: say('The row'),
          },
        ],
        foot: [['Total'], [], [], [money(6_161_920, 'EUR')]],
      },
    ]),
  ];
}

function form({ values }: State): ScreenNode<Act> {
  const text = (name: string) => String(values[name] ?? '');
  const terms = [
    ['', 'No terms'],
    ['14', '14 days'],
  ] as const;
  return card('New invoice', [
    {
      k: 'steps',
      items: [
        { n: '1', s: 'Client', state: 'done' },
        { n: '2', s: 'Lines', state: 'now' },
        { n: '3', s: 'Send', state: 'next' },
      ],
    },
    p('Choose what the invoice is made from.', 'lead'),
    { k: 'opt', title: 'From bills', sub: 'Invoice costs on, at cost.', act: say('From bills'), on: true },
    {
      k: 'opt',
      title: 'From an order',
      sub: 'Takes the order’s lines.',
      act: say('From an order'),
      off: 'No order has been received yet.',
    },
    { k: 'hr' },
    {
      k: 'fields',
      c: [
        field('Number', 'number', { t: 'text', value: '2026-015', readonly: true }),
        field('E-mail', 'email', { t: 'email', value: text('email'), placeholder: 'name@example.com' }),
        field('Terms', 'terms', { t: 'select', value: text('terms'), options: terms }),
      ],
    },
    field('Note', 'note', { t: 'textarea', value: text('note') }, `${text('note').length} characters`),
    field('Copy', 'copy', { t: 'check', value: values.copy === true, s: 'Send me a copy' }, 'To your own address.'),
    values.copy === true && !values.email && p('Type an e-mail address first.', 'warn'),
    acts([btn('Discard', say('Discarded'), { danger: true }), btn('Send', say('Sent'), { off: 'Add a line first' })]),
  ]);
}

function details(): Nodes<Act> {
  const facts = kv([
    { k: 'Net', v: money(134_933, 'EUR') },
    { k: 'VAT', v: money(26_987, 'EUR'), sub: ['20% · France'] },
    { k: 'Total', v: money(161_920, 'EUR'), tot: true },
  ]);
  return [
    card('Invoice 2026-013', [facts, p('Reference', 'lbl'), p('RF18 5390 0754 7034', 'mono')], {
      right: [chip('From bills', 'line')],
    }),
    card<Act>('Payments', [
      {
        k: 'list',
        rows: [
          {
            main: ['Bank transfer'],
            sub: ['2 Oct'],
            amt: [money(50_000, 'EUR')],
            end: [chip('Matched', 'ok')],
            act: say('The payment'),
          },
        ],
      },
    ]),
    {
      k: 'figs',
      items: [
        { k: ['Days open'], v: ['21'] },
        { k: ['Reminders'], v: ['1'], sub: ['On 14 Oct'] },
      ],
    },
    card('History', [
      {
        k: 'tl',
        items: [
          { when: ['28 Sep'], what: ['Sent by Marco'] },
          { when: ['29 Sep'], what: ['Opened by the client'] },
        ],
      },
    ]),
  ];
}

function paymentSheet({ values }: State): Sheet<Act> {
  const [amount, day] = [String(values.amount), String(values.day)];
  const minor = typedMinor(amount, 'EUR');
  const off = (minor === null && 'Type the amount first') || (!day && 'Choose the day') || null;
  return {
    eyebrow: 'Invoice 2026-013',
    title: ['Record a payment'],
    c: [
      minor !== null && minor > 161_920 && { k: 'banner', tone: 'info', c: ['This is more than is due.'] },
      {
        k: 'fields',
        c: [
          field('Amount', 'amount', { t: 'money', value: amount }),
          field('Paid on', 'day', { t: 'date', value: day }),
        ],
      },
      kv([{ k: 'Left to pay', v: money(161_920 - (minor ?? 0), 'EUR') }]),
    ],
    acts: [btn('Cancel', { a: 'close' }), btn('Record', { a: 'record' }, { primary: true, off })],
    close: { a: 'close' },
  };
}

function screenOf(state: State): Screen<Act> {
  const menu = span(['•••', link('Duplicate', say('Duplicated')), link('Download', say('Downloaded'))], 'menu');
  return {
    crumbs: ['Aurelia · Yacht', 'Money', 'Invoices'],
    title: 'Invoices',
    chips: ['15 this year', chip('1 overdue', 'warn')],
    actions: [menu, btn('Record a payment…', { a: 'pay' }, { primary: true })],
    status: 'Up to date · 10:42',
    body: [...overview(state), { k: 'grid', main: [form(state)], side: details() }],
    foot: 'Every text of a record is drawn as text.',
    sheet: state.isPaying ? paymentSheet(state) : null,
  };
}

export function screensSection({ signal }: Surface): HTMLElement {
  const host = el('div');
  const state: State = { filter: 'All', isPaying: false, values: { amount: '1250.50', day: '' } };
  const paint = () => drawInto(host, screenOf(state), handlers, signal);
  const handlers: Handlers<Act> = {
    input(name, value) {
      state.values[name] = value;
      paint();
    },
    act(act) {
      if (act.a === 'say') toast(act.words);
      if (act.a === 'filter') state.filter = act.words;
      if (act.a === 'record') toast(`Recorded ${state.values.amount} on ${state.values.day}`);
      state.isPaying = act.a === 'pay';
      paint();
    },
  };
  paint();
  return host;
}
