/** The cells and rows that the money tables share. */
import { roundMoney } from '#shared/money';
import { MINUS } from '#shared/written-money';
import type { Flow } from '../rows';
import { DASH, fmtNum, signed } from '../vocabulary';
import { type Content, type Html, html } from './html';

export interface TableSpec {
  /** The heads of the columns of words, which come first. */
  heads: readonly string[];
  /** The heads of the columns of figures, which align right. */
  figures?: readonly string[];
  /** The heads of the columns of words that follow the figures. */
  lastHeads?: readonly string[];
  caption?: string;
  className?: string;
  rows: Content;
}

export function table({ heads, figures = [], lastHeads = [], caption, className, rows }: TableSpec): Html {
  const headCells = [
    heads.map((head) => html`<th>${head}</th>`),
    figures.map((head) => html`<th class="num">${head}</th>`),
    lastHeads.map((head) => html`<th>${head}</th>`),
  ];
  return html`<table class="${className}">
    ${caption && html`<caption>${caption}</caption>`}
    <thead><tr>${headCells}</tr></thead>
    <tbody>${rows}</tbody>
  </table>`;
}

/** A row of one cell across the table. The class "group" heads the rows that follow it. */
export function wideRow(className: string, columns: number, content: Content): Html {
  return html`<tr class="${className}"><td colspan="${columns}">${content}</td></tr>`;
}

export function numCell(content: Content, tone = ''): Html {
  return html`<td class="num ${tone}">${content}</td>`;
}

export function moneyIn(amount: number, currency?: string): string {
  return amount ? `+${fmtNum(amount, currency)}` : DASH;
}

export function moneyOut(amount: number, currency?: string): string {
  return amount ? `${MINUS}${fmtNum(amount, currency)}` : DASH;
}

/** Judged in cents, so that what a sum leaves over does not turn a zero red. */
export function netTone(net: number): 'good' | 'bad' {
  return roundMoney(net) < 0 ? 'bad' : 'good';
}

export function netCell(net: number, currency?: string): Html {
  return numCell(signed(net, currency), netTone(net));
}

export function balanceCell(balance: number | null | undefined, currency: string): Html {
  return Number.isFinite(balance) ? numCell(signed(Number(balance), currency)) : numCell(DASH, 'dim');
}

/** Money in and money out, each a dash when it is nothing. */
export function inOutCells(flow: Flow, currency: string): Html[] {
  return [
    numCell(moneyIn(flow.in, currency), flow.in ? '' : 'dim'),
    numCell(moneyOut(flow.out, currency), flow.out ? '' : 'dim'),
  ];
}

/** Money in, money out and their net. */
export function flowCells(flow: Flow, currency: string): Html[] {
  return [...inOutCells(flow, currency), netCell(flow.in - flow.out, currency)];
}

/** As `flowCells`, but a total shows its figures even when they are zero. */
export function totalCells(flow: Flow, currency: string): Html[] {
  return [
    numCell(`+${fmtNum(flow.in, currency)}`),
    numCell(`${MINUS}${fmtNum(flow.out, currency)}`),
    netCell(flow.in - flow.out, currency),
  ];
}

/** "+1,000.00 in · — out" */
export function flowWords(flow: Flow, currency: string): string {
  return `${moneyIn(flow.in, currency)} in · ${moneyOut(flow.out, currency)} out`;
}

export function hasMoney(flow: Flow): boolean {
  return flow.in !== 0 || flow.out !== 0;
}
