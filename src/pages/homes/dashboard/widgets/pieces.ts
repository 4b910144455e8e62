/** The small parts that the widgets are built of. */
import type { ChildSummary } from '#core/homes/dashboard/records';
import { headlineAmount } from '#pages/kit/amount';
import { linkButton as kitLink } from '#pages/kit/button';
import { chip as kitChip, statusDot } from '#pages/kit/chip';
import { type Content, el, flag } from '#pages/kit/el';
import { truncated } from '#pages/kit/text';
import { type Tone, toneOf } from '#pages/kit/tone';
import { isViewOnlyEdition } from '#pages/navigation/edition';
import type { Balances } from '#shared/balances';
import { joinPresent, plural } from '#shared/text';
import { clamp } from '#shared/values';
import { byMagnitude, compact, fitted, money } from '../figures';
import type { DashboardView, WidgetSize } from '../view';

/** `light` and `label` only lead the eye; the others say something. */
export type Dot = 'ok' | 'warn' | 'rose' | 'label' | 'light';

interface FigureOptions {
  large?: boolean;
  /** For an amount that stands beside the main one. */
  dim?: boolean;
  /** The full text, where the figure is a shortened one. */
  title?: string;
}

/** The widget's headline value, in the large size or one step smaller. */
export function figure(text: string, { large, dim, title }: FigureOptions = {}): HTMLElement {
  const element = headlineAmount(text, { large });
  element.classList.toggle('db-dim', dim === true);
  if (title) element.title = title;
  return element;
}

/** An amount as a figure of at most `max` characters. */
export function amountFigure(
  major: number,
  currency: string | null | undefined,
  max: number,
  options: FigureOptions = {},
): HTMLElement {
  return figure(fitted(major, currency, max), { ...options, title: money(major, currency) });
}

/** Says what is missing. */
export function ph(text: string): HTMLElement {
  return el('p', { class: 'db-ph' }, text);
}

/** For an owner's app, which has no bank of its own. */
export function notSharedYet(what: string): Content {
  const how = 'The operator’s app adds them to the company view each time it connects to the bank.';
  return [ph(`No ${what} shared yet`), line(how)];
}

/** The line under a figure. */
export function sub(...parts: Content[]): HTMLElement {
  return el('p', { class: 'k-muted' }, ...parts);
}

export function line(...parts: Content[]): HTMLElement {
  return el('p', { class: 'db-line' }, ...parts);
}

export function chip(text: string, tone: Tone | '' = ''): HTMLElement {
  return kitChip(text, tone || 'neutral');
}

export function li(dot: Dot, text: string, right?: Content): HTMLElement {
  return el('li', {}, el('i', { class: 'k-dot', 'data-tone': toneOf(dot) }), truncated(text), right);
}

export function rows(...items: Content[]): HTMLElement {
  return el('ul', { class: 'db-rows' }, ...items);
}

export function linkButton(text: string, onClick: () => unknown, aria?: string): HTMLButtonElement {
  return kitLink(text, onClick, { attributes: { 'aria-label': aria } });
}

export function owned({ d }: DashboardView): ChildSummary[] {
  return d.children.filter(({ relation }) => relation === 'owns');
}

export function managed({ d }: DashboardView): ChildSummary[] {
  return d.children.filter(({ relation }) => relation === 'manages');
}

/** What was spent against what was expected by today. */
export function paceOf(spent: number, expected: number): { label: string; tone: Tone | '' } {
  if (expected <= 0) return spent > 0 ? { label: 'Spending early', tone: 'warn' } : { label: 'On track', tone: 'ok' };
  const ratio = spent / expected;
  if (ratio > 1.15) return { label: 'Over plan', tone: 'bad' };
  if (ratio > 1) return { label: 'Watch', tone: 'warn' };
  return ratio >= 0.85 ? { label: 'On track', tone: 'ok' } : { label: 'Below plan', tone: '' };
}

/** A gauge of what is used, with a mark at what was expected by today. */
export function bar(used: number, expected: number | null, label: string, tone?: Tone): HTMLElement {
  const toned = tone ?? (expected === null ? '' : paceOf(used, expected).tone);
  const at = (share: number) => `${clamp(share, 0, 1) * 100}%`;
  return el(
    'div',
    { class: 'db-bar', role: 'img', 'aria-label': label, 'data-tone': toned || 'neutral' },
    el('span', { style: `width: ${at(used)}` }),
    expected !== null && el('i', { style: `left: ${at(expected)}` }),
  );
}

/** A company of the group that is not on this Mac. */
export function plainRow(label: string, detail: string, extra?: Content): HTMLElement {
  return el('div', { class: 'db-child' }, childWords(label, [detail]), extra);
}

function childWords(label: string, detail: Content[]): HTMLElement {
  const lines = detail.map((part) =>
    el('span', { class: 'k-muted k-truncate', title: typeof part === 'string' ? part : undefined }, part),
  );
  return el('span', { class: 'db-child-words' }, truncated(label), lines);
}

/** A company of the group; a press opens its Overview. A compact row has the detail beside the name. */
export function childRow(
  view: DashboardView,
  child: ChildSummary,
  detail: Content[],
  extra?: Content,
  isCompact = false,
): HTMLElement {
  const { label, mcId, syncLevel, syncReason } = child;
  const row = el(
    'button',
    { type: 'button', class: 'db-child', 'aria-label': `Open ${label}`, 'data-compact': flag(isCompact) },
    childWords(label, detail),
    extra,
    statusDot(syncLevel ?? 'neutral', syncReason ?? 'Sync state not known yet'),
  );
  row.addEventListener('click', () => view.go('dashboard', mcId));
  return row;
}

/** The two largest balances in one short text, each currency on its own. */
export function cashLine(byCurrency: Balances): string {
  const balances = byMagnitude(byCurrency);
  if (balances.length === 0) {
    return isViewOnlyEdition() ? 'no bank figures shared yet' : 'no bank data on this Mac';
  }
  const others = balances.length - 2;
  const shown = balances.slice(0, 2).map(([currency, amount]) => compact(amount, currency));
  return joinPresent([...shown, others > 0 && `+${others}`]);
}

export function cashCount({ accounts, cards }: { accounts: number; cards: number }): string {
  if (accounts + cards === 0) return 'The banks’ own totals — accounts not listed yet';
  return `${plural(accounts, 'account')} · ${plural(cards, 'card')}`;
}

/** How many rows of a list a widget shows. A medium one keeps its last line for the rest. */
export function placesFor(count: number, size: WidgetSize, atLarge: number): number {
  if (size === 'l') return atLarge;
  return count > 3 ? 2 : 3;
}

/** The share that is documented; null when nothing was counted. */
export function docPct(undocumented: number | null, total: number | null): number | null {
  return undocumented === null || !total ? null : Math.max(0, (total - undocumented) / total);
}
