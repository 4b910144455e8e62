/** One row of the export with what is proposed for it, and the buttons that change that. */
import type { DextDecision } from '#core/import/dext/apply';
import type { DextScanRow } from '#core/import/dext/scan';
import { amountText } from '#pages/kit/amount';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { select } from '#pages/kit/field';
import { dayWord, fmtMoney } from '#pages/kit/format';
import { row as line } from '#pages/kit/layout';
import { muted, truncated } from '#pages/kit/text';
import { joinPresent } from '#shared/text';
import { decided, mayImport, mayLink, STATUS_LABEL, STATUS_TONE } from './words';

interface RowOptions {
  row: DextScanRow;
  decision: DextDecision;
  /** The row draws itself anew after a button; a payment picked from its list changes nothing else. */
  onDecide(decision: DextDecision): void;
}

const ACTIONS = [
  { action: 'link', label: 'Link' },
  { action: 'import', label: 'Import' },
  { action: 'skip', label: 'Skip' },
] as const;

function target({ row, decision, onDecide }: RowOptions): Content {
  const { candidates, transferId, transferLabel, status } = row;
  // A list is drawn only for a link with two or more candidates. Otherwise the cell is text: the
  // payment's label, or words for its absence.
  if (decision.action !== 'link' || candidates.length < 2) {
    return truncated(transferLabel ?? (status === 'no-match' ? 'no transaction with this amount' : '—'));
  }
  // A payment that has a document already stays in the list, so the user sees why it is not
  // offered, but it cannot be picked.
  const choices = candidates.map((candidate) => {
    const { label, documented, nameScore } = candidate;
    // A score of 0.82 reads "name 82%"; a score of 0 gives false, so no percentage is made for it.
    const name = nameScore > 0 && `name ${Math.round(nameScore * 100)}%`;
    return {
      value: candidate.transferId,
      label: joinPresent([label, documented && 'already documented', name]),
      disabled: documented,
    };
  });
  // A payment picked earlier comes before the one the scan proposed.
  return select(choices, {
    label: `Transaction for ${row.supplier || 'this row'}`,
    value: decision.transferId ?? transferId,
    onChange: (chosen) => onDecide({ ...decision, transferId: chosen }),
  });
}

export function scanRow(options: RowOptions): HTMLElement {
  const { row, decision, onDecide } = options;
  const { date, supplier, total, currency, status, reason, confidence } = row;
  // The extra chip is kept to ready rows, where a match on the amount alone would otherwise look
  // as firm as one confirmed by name.
  const isAmountOnly = status === 'ready' && confidence === 'amount-only';
  // Link and Import are turned off when the row's status or its payments rule them out; Skip stays
  // open for every row.
  const allowed = { link: mayLink(row), import: mayImport(row), skip: true };

  // Tells the caller first, then builds a new row from the same options and the new decision and
  // puts it in place of this one. `element` is declared further down, which works because this
  // runs on a click, after it has been set.
  function press(action: DextDecision['action']): void {
    const next = decided(row, decision, action);
    onDecide(next);
    const redrawn = scanRow({ ...options, decision: next });
    element.replaceWith(redrawn);
    // The pressed button left the page with the old row, so focus goes to its successor; without
    // this a keyboard user would lose their place.
    redrawn.querySelector<HTMLElement>('[aria-pressed="true"]')?.focus();
  }
  const buttons = ACTIONS.map(({ action, label }) =>
    button(label, {
      size: 'small',
      disabled: !allowed[action],
      attributes: { 'aria-pressed': String(decision.action === action) },
      onClick: () => press(action),
    }),
  );
  const element = el(
    'div',
    { class: 'dw-row', role: 'group', 'aria-label': supplier || row.receiptId },
    el(
      'div',
      { class: 'dw-words' },
      line(
        {},
        muted(dayWord(date)),
        truncated(supplier || '(no supplier)'),
        amountText(total === null ? '—' : fmtMoney(Math.abs(total), currency)),
      ),
      line(
        {},
        chip(STATUS_LABEL[status], STATUS_TONE[status], { title: reason }),
        isAmountOnly && chip('amount only', 'warn'),
        muted(reason),
      ),
    ),
    el('div', { class: 'dw-target' }, target({ ...options, onDecide: changeTarget })),
    el('div', { class: 'dw-actions' }, buttons),
  );

  /** A later button must start from the payment that was picked. */
  function changeTarget(next: DextDecision): void {
    // Written into the same object because `press` reads `decision` when a button is clicked.
    // After picking "1:b", Skip and then Link still end at "1:b". The row is not redrawn, so the
    // list stays in place.
    Object.assign(decision, next);
    onDecide(decision);
  }
  return element;
}
