/** The classes by which the styles take away what the person may not do. */
import type { AccessRecord } from '#core/identity/access';
import { effectiveAbilities } from '#pages/companies/access';
import type { Ability } from '#shared/abilities';

type Marks = Record<string, boolean>;

/**
 * Without a grant nothing is taken away: holds answers true and frozen is false. With a frozen one
 * every may(…) is false, whatever the abilities.
 */
export function panelMarks(grant: AccessRecord | null): { module: Marks; bank: Marks } {
  const frozen = grant?.state === 'frozen';
  const holds = (ability: Ability) => !grant || effectiveAbilities(grant).includes(ability);
  const may = (ability: Ability) => !frozen && holds(ability);
  // Asks holds and not may, so freezing alone does not set this mark.
  const onlyLooking = grant?.via === 'godmode' && !holds('bank.hold');
  return {
    module: {
      'tc-frozen': frozen,
      'tc-view': frozen || onlyLooking,
      'tc-no-profile-edit': !may('docs.add'),
      'tc-no-budget-edit': !may('budget.edit'),
    },
    bank: {
      'tc-frozen': frozen,
      'tc-bank-viewonly': !may('bank.hold'),
      'tc-pay-off': !may('payments.execute') && !may('payments.draft'),
      'tc-god': onlyLooking,
    },
  };
}

/**
 * Sets or removes each name by its value, so marks left by the last company come off. A name left
 * out of the list would stay as it was.
 */
export function applyMarks(panel: HTMLElement, marks: Marks): void {
  for (const [name, isSet] of Object.entries(marks)) panel.classList.toggle(name, isSet);
}
