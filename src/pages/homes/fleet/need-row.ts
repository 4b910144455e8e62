/** One need of a company: who should act on it, and the button that does it or asks for it. */

import { avatar } from '#pages/kit/avatar';
import { runAction } from '#pages/kit/button';
import { type Content, el, fill } from '#pages/kit/el';
import { onEscapeKey, textInput } from '#pages/kit/field';
import { firstNameOf } from '#pages/kit/format';
import { openBanking } from '#pages/navigation/ledger-link';
import { navigate } from '#pages/navigation/routes';
import { initials } from '#pages/people/words';
import { joinPresent } from '#shared/text';
import { mark, opening } from '../blocks/pieces';
import { homeButton } from '../frame/header';
import { openOwnersPayments } from '../frame/payments';
import { postCompanyNote } from '../frame/people';
import { type FleetRow, reminderText } from './rows';
import type { Who } from './who';

/** The module that a row opens. */
const WHERE: Record<Exclude<FleetRow['kind'], 'receipts' | 'owner'>, string> = {
  bank: 'bank',
  budget: 'budget',
  renewal: 'company',
  payroll: 'payroll',
};

/**
 * The two kinds that need more than a module are dealt with first. What is left is exactly what
 * `WHERE` must list, so a new kind of row does not compile until it has a module there.
 */
function openNeed({ kind, mcId }: FleetRow): unknown {
  // Shows outgoing payments without a document, which are the ones a receipt is wanted for.
  if (kind === 'receipts') return openBanking(mcId, { filter: { direction: 'out', compliance: 'without_document' } });
  return kind === 'owner' ? openOwnersPayments(mcId) : navigate({ mcId, module: WHERE[kind] });
}

interface RowOptions {
  who: Who;
  /**
   * The row's position in the painted list; it makes the key that the Assign button and its field
   * share.
   */
  place: number;
  person: string | null;
  /**
   * Draws the whole list again, which is also how an unfinished assignment is cancelled.
   */
  repaint: () => void;
}

/**
 * The box with the person is made before the line, because the Assign action needs it in hand to
 * put a field in its place. The line as a whole opens the need, besides the button it carries.
 */
export function needRow(row: FleetRow, options: RowOptions): HTMLElement {
  const { company, title, sub } = row;
  const { who, person } = options;
  // When the viewer should act the label reads "You", so the initials have to come from the
  // viewer's own name.
  const whoBox = el('div', { class: 'fh-who' }, whoWords(who.label, who.role, who.isYou ? person : who.name));
  const line = el(
    'li',
    {},
    mark('open'),
    el(
      'div',
      { class: 'fh-what' },
      el('span', { class: 'k-muted' }, company),
      el('b', {}, title),
      el('span', { class: 'k-muted' }, sub),
    ),
    whoBox,
    actionFor(row, options, whoBox),
  );
  return opening(line, `${title} — ${company}`, () => openNeed(row));
}

/** The label stands in for a name that may not be known yet. */
export function whoWords(label: string, role: string, name: string | null): Content {
  return [
    avatar(label, { letters: initials(name, '+'), size: 24 }),
    el('div', {}, el('span', {}, label), role && el('span', { class: 'k-muted' }, role)),
  ];
}

/**
 * The order of the checks matters. Budget, payroll and renewal get the same button whoever should
 * act; for the other kinds the viewer gets Open, and somebody else gets a reminder as a note on
 * the company.
 */
function actionFor(row: FleetRow, options: RowOptions, whoBox: HTMLElement): HTMLElement {
  const { kind, mcId, company } = row;
  const { who, place } = options;
  const firstName = firstNameOf(who.name);
  const small = (label: string, onClick: () => unknown) => homeButton(label, { small: true, onClick });
  if (kind === 'budget') return small('Open the budget', () => navigate({ mcId, module: 'budget' }));
  if (kind === 'payroll') return small('Open payroll', () => navigate({ mcId, module: 'payroll' }));
  if (kind === 'renewal') {
    const control = small('Assign', () => showAssignField(row, options, whoBox, control));
    // The field gets this same key, so focus can find its way back to the button after a repaint.
    control.dataset.key = `assign-${place}`;
    return control;
  }
  if (who.isYou) return small('Open', () => openNeed(row));
  const done = firstName ? `${firstName} will see it in ${company}` : `Sent to ${company}`;
  // For an owner named Helena the button says "Nudge Helena". Without a first name it is just
  // "Nudge", and the message names the company alone.
  const label = joinPresent([kind === 'owner' ? 'Nudge' : 'Remind', firstName], ' ');
  return small(label, () => postCompanyNote(mcId, reminderText(row, who.name), done));
}

/**
 * Swaps the person for a text field and hides the button that opened it. Saving fills the box with
 * the name and brings the button back; Escape repaints the list and so drops the field.
 */
function showAssignField(
  row: FleetRow,
  { who, place, repaint: close }: RowOptions,
  whoBox: HTMLElement,
  opener: HTMLElement,
): void {
  const label = 'Who takes it?';
  const assign = homeButton('Assign', { kind: 'pri', small: true, onClick: save });
  const input = textInput({
    value: who.name ?? '',
    label,
    placeholder: label,
    // The focus returns to the row's button, which has the same key.
    attributes: { 'data-key': `assign-${place}` },
    onEnter: () => void runAction(assign, save),
  });
  async function save(): Promise<void> {
    const name = input.value.trim();
    // An empty or blank name sends nothing and keeps the field open.
    if (!name) return input.focus();
    const done = `${name} has it — the note is on ${row.company}`;
    // If the note was not posted the field stays with the typed name in it, ready for another try.
    if (!(await postCompanyNote(row.mcId, reminderText(row, name), done))) return;
    fill(whoBox, name);
    opener.hidden = false;
  }
  onEscapeKey(input, close);
  fill(whoBox, input, assign);
  opener.hidden = true;
  // Comes last because a field can take the focus only once it is in the page.
  input.focus();
}
