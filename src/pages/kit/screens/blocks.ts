/** A screen as blocks of finished texts, whose acts are ids such as "job:42". They are drawn as nodes. */

import { acts, btn, chip, type FieldInput, type Handlers, link, type Nodes, p, type ScreenNode, span } from './nodes';
import { waterfall } from './waterfall';
import type { BridgeBar } from './waterfall-bars';

export interface ScreenRecord {
  title: string;
  /** A small line above a sheet's title. */
  label?: string;
  crumbs?: readonly string[];
  chips?: readonly ChipDecl[];
  blocks: readonly ScreenBlock[];
  /** A sheet's buttons. The id "cancel" closes it. */
  acts?: readonly ActDecl[];
}

export interface DrawContext {
  /** What the person has typed, by field id. The kit writes it, and shows it in place of a field's own value. */
  vals: Record<string, string>;
  /** While an answered promise is pending, the control is busy and takes no second press. */
  on(id: string): unknown;
  /**
   * Called once vals has the new text, so it may read the whole form from there. A tick arrives as
   * "1" or as an empty text.
   */
  changed?(id: string, text: string): void;
}

export interface ChipDecl {
  text: string;
  tone?: string;
}

export interface ActDecl {
  id: string;
  label: string;
  primary?: boolean;
  disabled?: boolean;
  /** Why it is disabled. */
  hint?: string;
}

interface LinkDecl {
  text: string;
  act: string;
}

/**
 * The parts can be combined, and cellNodes sets them in a fixed order: text, link, chip, sub. If
 * num is given, it overrides the column's alignment for this one cell.
 */
export interface CellDecl {
  text?: string;
  link?: LinkDecl;
  chip?: ChipDecl;
  sub?: string;
  num?: boolean;
  strong?: boolean;
}

export interface FieldDecl {
  /** The field "photos" is a button that reports the act "photos". */
  id: string;
  label: string;
  kind: 'check' | 'textarea' | 'select' | 'date' | 'number' | 'money' | 'text';
  /** A check is "1" when ticked, and empty when not. */
  value?: string;
  sub?: string;
  hint?: string;
  placeholder?: string;
  /** The longest text that a text area takes. */
  max?: number;
  /**
   * Has no effect on a check or on the photos button, for which fieldNode sets no width.
   */
  half?: boolean;
  options?: readonly { value: string; label: string }[];
}

/**
 * The value of k picks the branch in blockNode, so a new kind needs a case there. Cards and
 * columns hold further blocks, to any depth.
 */
export type ScreenBlock =
  | {
      k: 'card';
      title: string;
      chip?: ChipDecl;
      tone?: string;
      wide?: boolean;
      id?: string;
      body: readonly ScreenBlock[];
    }
  | {
      k: 'kv';
      rows: readonly { k: string; sub?: string; v: string; vsub?: string; strong?: boolean; chip?: ChipDecl }[];
    }
  | {
      k: 'table';
      head: readonly string[];
      /** The indexes of the columns that hold numbers. */
      num?: readonly number[];
      rows: readonly { cells: readonly CellDecl[]; on?: boolean; act?: string }[];
      foot?: readonly CellDecl[];
    }
  | { k: 'rows'; rows: readonly { title: string; sub?: string; right?: string; chip?: ChipDecl; act?: string }[] }
  | { k: 'note'; text: string; links?: readonly LinkDecl[] }
  | { k: 'banner'; tone: string; title: string; text?: string; chip?: ChipDecl }
  | { k: 'tiles'; tiles: readonly { label: string; value: string; sub?: string; tone?: string }[] }
  | { k: 'cols'; cols: readonly (readonly ScreenBlock[])[]; widths?: string }
  | { k: 'acts'; acts: readonly ActDecl[] }
  | { k: 'fields'; fields: readonly FieldDecl[] }
  | { k: 'chips'; chips: readonly ChipDecl[] }
  | { k: 'bridge'; bars: readonly BridgeBar[]; ccy?: string }
  | { k: 'sub'; text: string };

type Node = ScreenNode<string>;
type Values = DrawContext['vals'];

/**
 * A control reports a string or, for a check, a boolean. Since vals holds text alone, true turns
 * into "1" and false into an empty text. Whether a report is final is not passed on, so changed
 * hears of typing under way too.
 */
export function handlersOf(context: DrawContext): Handlers<string> {
  return {
    input(id, value) {
      const tick = value ? '1' : '';
      const text = typeof value === 'string' ? value : tick;
      // Stored before changed is told, as that may draw the screen again from vals.
      context.vals[id] = text;
      context.changed?.(id, text);
    },
    // The answer is handed back, since a promise in it keeps earlier drawings waiting until it
    // settles.
    act: (id) => context.on(id),
  };
}

/**
 * Maps one block to one node. The same vals go down through cards and columns, so a field finds
 * its typed text at whatever depth it lies.
 */
export function blockNode(block: ScreenBlock, vals: Values): Node {
  const all = (blocks: readonly ScreenBlock[]) => blocks.map((inner) => blockNode(inner, vals));
  switch (block.k) {
    case 'card': {
      const { title, tone, id, wide, body } = block;
      return {
        k: 'card',
        title: [title],
        right: chips(block.chip),
        tone,
        id,
        cls: wide ? 'k-screen-wide' : undefined,
        c: all(body),
      };
    }
    case 'kv':
      return {
        k: 'kv',
        rows: block.rows.map((row) => ({
          k: [row.k, detail(row.sub)],
          v: [row.strong ? span(row.v, 'strong') : row.v, ...chips(row.chip)],
          sub: [row.vsub],
        })),
      };
    case 'table':
      return tableNode(block);
    case 'rows':
      return {
        k: 'list',
        rows: block.rows.map((row) => ({
          main: [row.title],
          sub: [row.sub],
          amt: [row.right && span(row.right, 'strong')],
          end: chips(row.chip),
          act: row.act,
        })),
      };
    case 'note':
      return p([block.text, ...(block.links ?? []).flatMap(({ text, act }) => [' ', link(text, act)])], 'note');
    case 'banner':
      return { k: 'banner', tone: block.tone, title: block.title, c: [block.text], right: chips(block.chip) };
    case 'tiles':
      return {
        k: 'tiles',
        items: block.tiles.map(({ label, value, sub, tone }) => ({ k: [label], v: [value], sub: [sub], tone })),
      };
    case 'cols':
      return { k: 'cols', cols: block.cols.map(all), widths: block.widths };
    case 'acts':
      return acts(block.acts.map(actNode));
    case 'fields':
      return { k: 'fields', c: block.fields.map((field) => fieldNode(field, vals)) };
    case 'chips':
      return acts(chips(...block.chips), false);
    case 'bridge':
      return { k: 'el', el: waterfall(block.bars, block.ccy) };
    case 'sub':
      return p(block.text, 'lbl');
  }
}

/**
 * The hint goes along only with a disabled act; on an enabled one it is dropped.
 */
export function actNode({ id, label, primary, disabled, hint }: ActDecl): Node {
  return btn(label, id, { primary, disabled, off: disabled ? hint : undefined });
}

/**
 * Takes optional chips, so callers need no check of their own: a missing one adds nothing, and a
 * block without a chip gets an empty list, for which no room is left.
 */
function chips(...declared: (ChipDecl | undefined)[]): Node[] {
  return declared.flatMap((one) => (one ? chip(one.text, one.tone) : []));
}

function detail(text: string | undefined): Node | undefined {
  return text && span(text, 'cd');
}

function tableNode({ head, num = [], rows, foot }: Extract<ScreenBlock, { k: 'table' }>): Node {
  // With num [1], the cells at index 1 count as numeric, in the foot as in the rows.
  const line = (cells: readonly CellDecl[]) => cells.map((cell, column) => cellNodes(cell, num.includes(column)));
  return {
    k: 'table',
    head: head.map((s, column) => ({ s, r: num.includes(column) })),
    rows: rows.map((row) => ({ ...row, cells: line(row.cells) })),
    foot: foot && line(foot),
  };
}

function cellNodes(cell: CellDecl, isNumericColumn: boolean): Nodes<string> {
  const { text, strong, num = isNumericColumn } = cell;
  const parts: Nodes<string> = [
    text && p(strong ? span(text, 'strong') : text),
    cell.link && link(cell.link.text, cell.link.act),
    ...chips(cell.chip),
    detail(cell.sub),
  ];
  // A wrapper is needed only where a cell departs from its column: num false in a numeric column
  // gives a span "left", num true in a text column gives "right". An unset num has taken the
  // column's value, so the parts go out bare.
  return num === isNumericColumn ? parts : [span(parts, num ? 'right' : 'left')];
}

function fieldNode(field: FieldDecl, vals: Values): Node {
  const { id, label, kind, sub, hint, half } = field;
  // The id alone decides here, whatever kind says. The button holds no value, so vals is not read.
  if (id === 'photos') {
    return span([p(label, 'muted'), acts([btn('+ Add photos…', id), detail(sub)], false)], 'left');
  }
  // Typed text goes first, even when it is empty: with the value "5" and an empty text in vals the
  // field stays cleared, where || would bring the 5 back.
  const input = inputOf(field, vals[id] ?? field.value ?? '');
  // A check shows its sub as the hint; its own hint and half are not used.
  if (kind === 'check') return { k: 'field', name: id, label, input, hint: [sub] };
  return { k: 'field', name: id, label, input, sub, hint: [hint], width: half ? 'half' : 'full' };
}

/**
 * The limit max reaches a text area only. The kind "number" becomes "qty", which gets an amount
 * input in fields.ts, while "date", "money" and "text" keep their names.
 */
function inputOf({ kind, label, placeholder, max, options = [] }: FieldDecl, value: string): FieldInput {
  if (kind === 'check') return { t: 'check', value: value === '1', s: label };
  if (kind === 'select') return { t: 'select', value, options: options.map((option) => [option.value, option.label]) };
  if (kind === 'textarea') return { t: 'textarea', value, placeholder, max, rows: 3 };
  return { t: kind === 'number' ? 'qty' : kind, value, placeholder };
}
