/** What the pages of a payslip and of a settlement share. */
import { sumBy } from '#shared/collections';
import { groupIban } from '#shared/iban';
import type { LineSide, PayslipLine } from '#shared/payroll/records';
import type { StatementRequest } from '../../records';
import { signed } from '../../vocabulary';
import { block, type Content, type Html, html } from '../html';
import { numCell } from '../tables';

export function employerOf(named: string | null, { accountHolder, clientLabel }: StatementRequest): string {
  return named || accountHolder?.name || clientLabel || 'Employer';
}

export function sideTotal(lines: readonly PayslipLine[], side: LineSide): number {
  return sumBy(lines, (line) => (line.side === side ? line.amount : 0));
}

export function ibanLine(iban: string | null, bic: string | null = null): Html | null {
  if (!iban) return null;
  return block('party-kv', html`<span>IBAN</span> <b class="mono">${groupIban(iban)}</b>${bic && ` · BIC ${bic}`}`);
}

export function hero(caption: string, amount: number, currency: string, cells: Record<string, Content>): Html {
  return html`<div class="hero">
    <div>${block('label', caption)}${block('hero-figure', html`${signed(amount)} <span class="unit">${currency}</span>`)}</div>
    <div class="hero-cells">
      ${Object.entries(cells).map(([label, value]) => html`<div>${block('label', label)}<b>${value}</b></div>`)}
    </div>
  </div>`;
}

/** The label spans every column but the last. */
export function totalRow(label: string, columns: number, figure: string, className = 'total'): Html {
  return html`<tr class="${className}"><td colspan="${columns - 1}">${label}</td>${numCell(figure)}</tr>`;
}

export function amountDue(label: string, amount: number, currency: string): Html {
  return html`<table class="pay due"><tbody>${totalRow(label, 2, `${signed(amount)} ${currency}`)}</tbody></table>`;
}
