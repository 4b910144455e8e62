/**
 * A screen as a plain record: texts, nodes of a closed set of kinds, and acts. An act is whatever the screen's owner
 * wants to hear when a control is pressed; the kit never looks inside it.
 */

export type ScreenNode<Act> =
  | string
  | MoneyNode
  | ChipNode
  | { k: 'span'; c: Nodes<Act>; cls?: SpanLook }
  | { k: 'p'; c: Nodes<Act>; cls?: ParagraphLook }
  | ({ k: 'card'; title?: Nodes<Act>; c: Nodes<Act> } & CardOptions<Act>)
  | { k: 'kv'; rows: readonly KvRow<Act>[] }
  | TableNode<Act>
  | { k: 'list'; rows: readonly ListRow<Act>[] }
  | { k: 'tl'; items: readonly TimelineItem<Act>[] }
  | ({ k: 'btn'; s: string; act: Act } & ButtonLook)
  | { k: 'link'; s: string; act: Act }
  | { k: 'acts'; c: Nodes<Act>; end?: boolean }
  | { k: 'seg'; label: string; items: readonly { s: string; on?: boolean; act: Act }[] }
  | { k: 'tiles'; items: readonly (FigureItem<Act> & { act?: Act })[] }
  | { k: 'opt'; title: string; sub: string; act: Act; on?: boolean; off?: string | null }
  | FieldNode<Act>
  | { k: 'fields'; c: Nodes<Act> }
  | { k: 'grid'; main: Nodes<Act>; side: Nodes<Act> }
  | { k: 'cols'; cols: readonly Nodes<Act>[]; widths?: string }
  | { k: 'banner'; tone: string; title?: string; c: Nodes<Act>; right?: Nodes<Act> }
  | { k: 'steps'; items: readonly { n: string; s: string; state: 'done' | 'now' | 'next' }[] }
  | { k: 'figs'; items: readonly FigureItem<Act>[] }
  | { k: 'hr' }
  | { k: 'el'; el: Element };

/** `null`, `undefined` and `false` stand for a node that is left out. */
export type Nodes<Act> = readonly (ScreenNode<Act> | null | undefined | false)[];

export type NodeOf<Kind extends string, Act> = Extract<ScreenNode<Act>, { k: Kind }>;

type MoneyNode = { k: 'money'; minor: number; ccy: string; big?: boolean };

/** Every `tone` is a word that `toneOf` knows. */
type ChipNode = { k: 'chip'; s: string; tone?: string };

/**
 * "ref" is a number, "cd" a small detail and "nm" a name. "left" and "right" set a cell against its column.
 * A "menu" is a button whose items are the links after its first child.
 */
type SpanLook = 'ref' | 'cd' | 'nm' | 'strong' | 'left' | 'right' | 'menu';

/** "lbl" is a small heading and "warn" an error under a form. */
type ParagraphLook = 'note' | 'lead' | 'lbl' | 'muted' | 'sub' | 'warn' | 'big' | 'mono';

interface CardOptions<Act> {
  right?: Nodes<Act>;
  /** Its spoken name; the title's first text unless given. */
  label?: string;
  cls?: string;
  tone?: string;
  /** Its `data-card`. */
  id?: string;
}

export interface KvRow<Act> {
  k: Nodes<Act>;
  v: Nodes<Act>;
  /** A small line under the value. */
  sub?: Nodes<Act>;
  /** A total. */
  tot?: boolean;
}

interface TableNode<Act> {
  k: 'table';
  /** `r` aligns the column to the right. */
  head: readonly { s: string; r?: boolean }[];
  /** `on` marks the selected row. */
  rows: readonly { cells: readonly Nodes<Act>[]; act?: Act; on?: boolean }[];
  foot?: readonly Nodes<Act>[];
}

interface ListRow<Act> {
  main: Nodes<Act>;
  sub?: Nodes<Act>;
  amt?: Nodes<Act>;
  end?: Nodes<Act>;
  act?: Act;
  /** Marks the selected row. */
  on?: boolean;
}

interface TimelineItem<Act> {
  when: Nodes<Act>;
  what: Nodes<Act>;
  /** It has not happened yet. */
  ahead?: boolean;
}

export interface FigureItem<Act> {
  k: Nodes<Act>;
  v: Nodes<Act>;
  sub?: Nodes<Act>;
  tone?: string;
}

interface ButtonLook {
  primary?: boolean;
  danger?: boolean;
  disabled?: boolean;
  /** Disables the button and says why. */
  off?: string | null;
}

export interface FieldNode<Act> {
  k: 'field';
  label: string;
  /** Unique within a screen and its sheet: a redraw finds the field again by it. */
  name: string;
  input: FieldInput;
  /** A small line between the label and the input. */
  sub?: string;
  hint?: Nodes<Act>;
  /** Its share of a row of `fields`. Without one, the fields share the row evenly. */
  width?: 'half' | 'full';
}

export type FieldInput =
  | { t: 'select'; value: string; options: readonly (readonly [value: string, label: string])[] }
  | { t: 'check'; value: boolean; s: string; disabled?: boolean }
  | { t: 'textarea'; value: string; placeholder?: string; rows?: number; max?: number }
  | {
      t: 'text' | 'date' | 'email' | 'money' | 'qty';
      value: string;
      placeholder?: string;
      readonly?: boolean;
      /** The longest text accepted. */
      max?: number;
    };

export interface Screen<Act> {
  /** The first is the company's name, " · " and its kind. */
  crumbs: readonly string[];
  title: string;
  chips: Nodes<Act>;
  actions: Nodes<Act>;
  /** How fresh the data are. */
  status: string;
  body: Nodes<Act>;
  foot: string;
  sheet?: Sheet<Act> | null;
}

export interface Sheet<Act> {
  eyebrow?: string;
  title: Nodes<Act>;
  c: Nodes<Act>;
  acts: Nodes<Act>;
  /** Reported when the person dismisses the sheet. It stays until a screen is drawn without it. */
  close: Act;
  width?: number;
}

export interface Handlers<Act> {
  /** `final` is false for a keystroke, and true once the change is committed. */
  input(name: string, value: string | boolean, final: boolean): void;
  /** While an answered promise is pending, `origin` is busy and takes no second press. */
  act(act: Act, origin: HTMLElement): unknown;
}

type Content<Act> = ScreenNode<Act> | Nodes<Act>;

function listOf<Act>(content: Content<Act>): Nodes<Act> {
  return typeof content === 'string' || 'k' in content ? [content] : content;
}

export function p<Act = never>(content: Content<Act>, cls?: ParagraphLook): ScreenNode<Act> {
  return { k: 'p', c: listOf(content), cls };
}

export function span<Act = never>(content: Content<Act>, cls?: SpanLook): ScreenNode<Act> {
  return { k: 'span', c: listOf(content), cls };
}

export function chip(s: string, tone?: string): ChipNode {
  return { k: 'chip', s, tone };
}

export function money(minor: number, ccy: string, big = false): MoneyNode {
  return { k: 'money', minor, ccy, big };
}

export function btn<const Act>(s: string, act: Act, look: ButtonLook = {}): ScreenNode<Act> {
  return { k: 'btn', s, act, ...look };
}

export function link<const Act>(s: string, act: Act): ScreenNode<Act> {
  return { k: 'link', s, act };
}

export function acts<Act>(c: Nodes<Act>, end = true): ScreenNode<Act> {
  return { k: 'acts', c, end };
}

export function card<Act = never>(
  title: Content<Act> | null,
  c: Nodes<Act>,
  options: CardOptions<Act> = {},
): ScreenNode<Act> {
  return { k: 'card', title: title ? listOf(title) : undefined, c, ...options };
}

type LooseRow<Act> = Omit<KvRow<Act>, 'k' | 'v'> & { k: Content<Act>; v: Content<Act> };

export function kv<Act = never>(rows: readonly (LooseRow<Act> | null | undefined | false)[]): ScreenNode<Act> {
  return { k: 'kv', rows: rows.flatMap((row) => (row ? { ...row, k: listOf(row.k), v: listOf(row.v) } : [])) };
}

/** The first node when it is a text, as the spoken name of what the nodes head. */
export function leadingText<Act>(nodes: Nodes<Act> | undefined): string | undefined {
  const first = nodes?.[0];
  return typeof first === 'string' ? first : undefined;
}
