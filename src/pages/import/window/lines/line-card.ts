/** The document that the export's line describes, with its file. */
import { headlineAmount } from '#pages/kit/amount';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { dayWord } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import { row } from '#pages/kit/layout';
import { bullets, muted, truncated } from '#pages/kit/text';
import type { ImportLine } from '#shared/import/lines';
import type { LineView } from '#shared/import/sessions';
import { formatCount } from '#shared/written-money';
import type { ImportPage } from '../context';
import { kindWords, moneyWords, positionWords } from '../words';
import { filePanel } from './file-panel';
import { fillIn } from './fill-in';
import { DECISION_WORDS } from './model';

/**
 * Draws the card that describes one line: its place in the export, supplier, amount, state, facts
 * and problems, then the fields to fill in and the files. Nothing here changes the state; fillIn
 * and filePanel bring the controls and handle what they start. Parts that are absent are passed on
 * as null or false, or filtered out before drawing.
 */
const PAID_WORDS = { cash: 'cash', own: 'own money', card: 'card', bank: 'a bank transfer' };

/**
 * The words in brackets mark a decision that was taken automatically for a clear match, to tell it
 * from one made by hand.
 */
function chips({ line, decision }: LineView): HTMLElement {
  const { side, paidWith } = line;
  const isAuto = decision?.auto ? ' (clear match)' : '';
  return row(
    { wrap: true, gap: 1 },
    chip(kindWords(line), side === 'sales' ? 'ok' : 'neutral'),
    paidWith && chip(`Paid with ${PAID_WORDS[paidWith]}`, paidWith === 'cash' ? 'warn' : 'neutral'),
    decision && chip(`${DECISION_WORDS[decision.action]}${isAuto}`, 'accent'),
  );
}

function facts(line: ImportLine): HTMLElement {
  const { date, number, vat, net, currency, dueDate, category, notes, rows } = line;
  // Compared with null and not by truth, so a VAT of 0 is still put into words while an unknown
  // one becomes false.
  const money = (amount: number | null) => amount !== null && moneyWords(amount, currency);
  const all = [
    ['Date', date && dayWord(date)],
    ['Number', number],
    ['VAT', money(vat)],
    ['Net', money(net)],
    ['Due', dueDate && dayWord(dueDate)],
    ['Category', category],
    ['Notes', notes],
    ['From the file', `row ${rows.join(', ')}`],
  ] as const;
  // Drops the facts without a value. The rows are joined into one string, so rows 4 and 5 read
  // "row 4, 5".
  return el('div', { class: 'iw-facts' }, keyValues(all.filter(([, value]) => value)));
}

/**
 * Drawing a card also draws its file panel, which aborts the preview of the panel before it. Call
 * this only to replace the card on screen.
 */
export function lineCard(page: ImportPage, view: LineView): HTMLElement {
  const { line, index, total } = view;
  // Counts the undecided lines of the whole session, not those after this one.
  const undecided = page.state.session?.counts.undecided ?? 0;
  return card(
    { class: 'iw-line' },
    muted(`${positionWords(index, total)} · ${formatCount(undecided)} to decide`),
    row(
      { justify: 'space-between', align: 'baseline', gap: 4 },
      el('h2', {}, truncated(line.supplier ?? 'No supplier on the line')),
      headlineAmount(moneyWords(line.total, line.currency)),
    ),
    chips(view),
    facts(line),
    line.problems.length > 0 && el('div', { class: 'iw-problems' }, bullets(line.problems)),
    fillIn(page, view),
    filePanel(page, view),
  );
}
