/** What the main panel adds to the bank panel: the sub-tabs, and the place where the cash book is drawn. */

import { accessFor } from '#pages/companies/access';
import { entityTypeFor } from '#pages/companies/roster';
import { cashTitle } from '#pages/companies/tabs';
import { chip } from '#pages/kit/chip';
import { classes, el, fill } from '#pages/kit/el';
import { indexAfterKey } from '#pages/kit/keys';
import { region } from '#pages/navigation/frame';
import { navigate } from '#pages/navigation/routes';

type SubTab = 'bank' | 'cash';
type BankingParts = Record<'row' | 'tabs' | 'note' | 'viewOnly' | 'actions' | 'body', HTMLElement>;

/**
 * Built on the first call and kept for good; unmount empties the cash book's slots but leaves
 * these elements in place.
 */
let parts: BankingParts | undefined;

/**
 * Builds the parts and sets them into the bank panel once, and hands back the same elements
 * afterwards. The ids of the two bodies are what the tabs name in aria-controls.
 */
export function bankingParts(): BankingParts {
  if (parts) return parts;
  const tabs = el('div', { id: 'bank-subtabs', class: 'k-tabs', role: 'tablist', 'aria-label': 'Banking' });
  const note = Object.assign(chip('As last read', 'warn'), { id: 'bank-cash-note', hidden: true });
  const row = el('div', { id: 'bank-subrow', hidden: '' }, tabs, note);
  const actions = el('div', { id: 'bank-cash-actions', class: 'tc-actions' });
  const body = el('div', { id: 'bank-cash' });
  region('bank-head').append(actions);
  const viewOnly = el('div', { class: 'tc-viewonly-note' });
  region('bank-head').after(viewOnly, row);
  region('bank-body').after(body);
  parts = { row, tabs, note, viewOnly, actions, body };
  return parts;
}

/**
 * Redraws the row of tabs for one company. With fewer than two sub-tabs there is nothing to choose
 * between, so the row is hidden and no tab is built.
 */
export function paintBankingTabs(company: number, subs: readonly SubTab[], current: SubTab): void {
  const { row, tabs, note, viewOnly } = bankingParts();
  // No manager changes the owner's role.
  viewOnly.textContent =
    accessFor(company)?.role === 'owner'
      ? 'View only — a manager or an operator connects the bank'
      : 'View only — ask a manager to change your role';
  const isShown = subs.length >= 2;
  // Must be read before fill replaces the tabs: the focused tab goes with them, and a person
  // moving by arrow keys would lose their place.
  const hadFocus = tabs.contains(document.activeElement);
  row.hidden = !isShown;
  // Hidden again on each drawing, until the cash book's own header reports chips.
  note.hidden = true;
  region('panel-portal').classList.toggle('bk-has-subtabs', isShown);
  region('panel-portal').classList.toggle('bk-cash-on', isShown && current === 'cash');
  fill(tabs, isShown && subs.map((sub) => subTab(company, subs, sub, sub === current)));
  if (hadFocus) tabs.querySelector<HTMLElement>('.on')?.focus();
}

/**
 * Only the current tab can be reached with the Tab key; the others have tabindex -1 and are
 * reached by the keys handled below.
 */
function subTab(company: number, subs: readonly SubTab[], sub: SubTab, isCurrent: boolean): HTMLElement {
  const tab = el(
    'button',
    {
      type: 'button',
      role: 'tab',
      class: classes(isCurrent && 'on'),
      tabindex: isCurrent ? 0 : -1,
      'aria-selected': String(isCurrent),
      'aria-controls': sub === 'bank' ? 'bank-body' : 'bank-cash',
    },
    sub === 'bank' ? 'Bank accounts' : cashTitle(entityTypeFor(company)),
  );
  tab.addEventListener('click', () => {
    if (!isCurrent) navigate({ mcId: company, module: sub });
  });
  // Moving to a tab opens it at once. The route change leads back to paintBankingTabs, which puts
  // the focus on the new current tab.
  tab.addEventListener('keydown', (event) => {
    // A key that gives no place in subs yields undefined, and keeps its ordinary effect because
    // preventDefault is not reached.
    const next = subs[indexAfterKey(event.key, subs.indexOf(sub), subs.length, 'horizontal')];
    if (!next) return;
    event.preventDefault();
    navigate({ mcId: company, module: next });
  });
  return tab;
}
