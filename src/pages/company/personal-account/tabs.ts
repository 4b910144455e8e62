/** The tabs that a personal account shows, and those that can be switched on. */
import { button } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { toast, toastError } from '#pages/kit/toast';
import type { PersonalSummary } from '#shared/personal-account';
import { labelled } from '../parts';
import { callAccount } from './calls';
import { NOT_READ, tabWord } from './words';

const FOR_EDITORS =
  'Switch on what this account needs too — household staff payroll, VAT for someone who invoices. Everything works either way; the tabs are what shows.';

export function personalTabsBlock(
  mcId: number,
  summary: PersonalSummary | null,
  canEdit: boolean,
  repaint: () => void,
): HTMLElement {
  if (!summary) return labelled('Tabs', muted(NOT_READ));
  const { tabs, tabsDefault, tabsOptional, tabsOn } = summary;
  // Falls back to the account's tabs without the optional ones when no defaults are given: tabs a,
  // b and c with c optional show a and b.
  const shown = tabsDefault.length > 0 ? tabsDefault : tabs.filter((tab) => !tabsOptional.includes(tab));

  async function switchTab(tab: string, on: boolean): Promise<void> {
    // The first list is what to switch on and the second what to switch off, so one of them is
    // empty in each call.
    const answer = await callAccount('setTabs', mcId, on ? [tab] : [], on ? [] : [tab]);
    if (!answer.ok) return toastError(answer.error);
    toast(`${tabWord(tab)} ${on ? 'is on this account’s tabs' : 'is off this account’s tabs'}`);
    // Nothing here changes the drawn buttons; the new state shows only once the caller draws the
    // block again.
    repaint();
  }

  const toggles = tabsOptional.map((tab) => {
    // Fixed when the button is drawn, and the click asks for its opposite. The data-key does not
    // depend on it, so fillKeepingFocus can find the same button after a redraw.
    const isOn = tabsOn.includes(tab);
    return button(`${isOn ? '✓' : '+'} ${tabWord(tab)}`, {
      size: 'small',
      disabled: !canEdit,
      attributes: { 'aria-pressed': String(isOn), 'data-key': `tab ${tab}` },
      onClick: () => switchTab(tab, !isOn),
    });
  });
  const hint = el('div', { class: 'cc-hint' }, canEdit ? FOR_EDITORS : 'Its Owners and Managers switch more tabs on.');
  // Without optional tabs the second line is left out, and the hint with it.
  return stack(
    { gap: 2 },
    labelled('Tabs', shown.map(tabWord).join(' · ')),
    toggles.length > 0 && labelled('More tabs', stack({ gap: 1 }, row({ wrap: true }, toggles), hint)),
  );
}
