/** What is still to be set up for the fleet, and who does each step. */
import { el } from '#pages/kit/el';
import { card, cardHead, mark } from '../blocks/pieces';
import { goSetup } from '../company-cards/set-up';
import { homeButton } from '../frame/header';
import type { SetupRow } from '../rules/set-up';
import type { FleetCompany } from './company';
import { whoWords } from './need-row';

/** Whom a set-up step waits on. */
const STEP_WHO: Record<SetupRow['who'], { label: string; role: string }> = {
  you: { label: 'You', role: 'Manager' },
  bank: { label: 'Whoever holds the bank', role: 'Operator' },
  crew: { label: 'The crew', role: 'Mossbinder' },
  payroll: { label: 'Whoever runs payroll', role: 'Payroll' },
};

/**
 * Builds the card from one line per step. `person` is the name of whoever looks, or null where it
 * is not known.
 */
export function setupNeedsCard(
  steps: readonly SetupRow[],
  { companies, person }: { companies: readonly FleetCompany[]; person: string | null },
): HTMLElement {
  const title = 'Getting the fleet set up';
  // Done steps come first. `toSorted` leaves the caller's array alone and keeps the given order
  // among the done and among the open steps.
  const lines = steps
    .toSorted((one, other) => Number(other.done) - Number(one.done))
    .map((step) => setupLine(step, companies, person));
  return card(
    'fh-needs',
    title,
    cardHead(title, 'who does each step'),
    el('ul', { class: 'fh-rows' }, lines),
    el(
      'p',
      { class: 'hb-note' },
      'Each step fills a part of this page. Nothing here waits on Tolvik — every step is yours or your team’s.',
    ),
  );
}

/**
 * `open` holds the companies where the step is still to be done. With three companies, two open
 * ones are named one by one, while three of three, or a finished step, read "The fleet". A single
 * company goes by its own label.
 */
function setupLine(step: SetupRow, companies: readonly FleetCompany[], person: string | null): HTMLElement {
  const { key, done, title, doneTitle, detail, action, open, who } = step;
  const isSeveral = companies.length > 1;
  const isEverywhere = done || open.length === companies.length;
  const everywhere = isSeveral ? 'The fleet' : companies[0]?.label;
  // The button leads to the first company that still lacks the step. A finished step has none, so
  // it opens the first company of all; without companies a click does nothing.
  const target = open[0] ?? companies[0];
  // Steps of other people get a ghost mark until they are done. Their label is a description and
  // not a person's name, so `whoWords` receives null in the name's place.
  const isGhost = who !== 'you';
  const label = isGhost ? STEP_WHO[who].label : (person ?? STEP_WHO.you.label);
  const doneWords = isSeveral ? 'Every company' : 'Done';
  return el(
    'li',
    {},
    mark(done ? 'done' : isGhost ? 'ghost' : 'open'),
    el(
      'div',
      { class: 'fh-what' },
      el('span', { class: 'k-muted' }, isEverywhere ? everywhere : open.map((company) => company.label).join(' · ')),
      el('b', {}, done ? doneTitle : title),
      el('span', { class: 'k-muted' }, done ? doneWords : detail),
    ),
    el('div', { class: 'fh-who' }, whoWords(label, STEP_WHO[who].role, isGhost ? null : label)),
    homeButton(done ? 'Open' : action, { small: true, onClick: () => target && goSetup(key, target.mcId) }),
  );
}
