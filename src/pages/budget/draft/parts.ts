/** The pieces that the draft editor shares with its panel and its sheets. */
import { word0250 } from '#shared/budget/words/screen-formats';
import './draft.css';
import { button, linkButton } from '#pages/kit/button';
import { type Content, el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import type { ReportLine } from '#shared/budget/report/records';
import { commentCounts } from '../approval/comments';
import { usesFuel } from '../approval/story-tables';
import type { BudgetContext } from '../frame/context';
import { openAside } from '../frame/side-panel';
import { bigMoney } from '../parts/figures';
import { screenMoney0 } from '../words/money';
import { bandEnds, suggestionOf } from './words';

/** To the cent only when it has cents. */
export function bigTotal(minor: number, ccy: string): HTMLElement {
  // The remainder by 100 picks the form: 1250000 leaves 0 and is written whole, while 1250050
  // leaves 50 and keeps its cents.
  return bigMoney(minor, ccy, minor % 100 !== 0);
}

export function lead(...figure: Content[]): HTMLElement {
  return el('div', { class: 'b2-lead' }, ...figure);
}

/**
 * Null and empty words both give null, so no empty tag is drawn.
 */
export function code(words: string | null): HTMLElement | null {
  return words ? el('small', { class: 'b2-code' }, words) : null;
}

/**
 * Cancel goes just before the last item, which is the sheet's main button. Called with a note and
 * a button, it draws note, Cancel, button; with nothing after `close`, Cancel stands alone.
 */
export function sheetButtons(close: () => void, ...last: Content[]): HTMLElement {
  return row(
    { justify: 'end', class: 'b2-sheet-end' },
    ...last.slice(0, -1),
    button('Cancel', { onClick: close }),
    last.at(-1),
  );
}

/** What a line's draft is checked against, as rows of facts. */
export function marketFacts(ctx: BudgetContext, line: ReportLine): [string, string][] {
  // Either part may be missing, and a missing one adds no row, so a line with neither gives an
  // empty list.
  const { band, outturn } = suggestionOf(ctx, line);
  const facts: [string, string][] = [];
  if (band)
    facts.push([
      usesFuel(line) ? `${word0250('suggest.band_label')}, from its use` : word0250('suggest.band_label'),
      bandEnds(band, ctx.ccy()),
    ]);
  if (outturn) facts.push([`${outturn.fiscal_year} outturn`, screenMoney0(outturn.minor, ctx.ccy())]);
  return facts;
}

export function commentsLink(ctx: BudgetContext, { qzid, comments }: ReportLine): HTMLElement | null {
  const open = () => openAside(ctx, { kind: 'changes', line: true, qzid });
  // The report's own count comes first; when it is zero or absent, the count kept by line id is
  // used. If that gives nothing either, there is no link.
  const count = comments || commentCounts(ctx)[qzid];
  return count ? linkButton(`Open the ${ctx.fy} line’s comments (${count})`, open) : null;
}
