/** The company's Settings: its budget and provisioning rules, of which the cash rules and the reserve can be changed. */
import { upToDateWords } from '#shared/written-days';
import './rules.css';
import { RotateCw } from 'lucide';
import { note } from '#pages/budget/parts/text';
import { entityTypeFor } from '#pages/companies/roster';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Child, type Content, el, fill } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { withAside } from '#pages/kit/layout';
import { emptyState, failedState, loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { table } from '#pages/kit/table';
import type { MountContext } from '#pages/navigation/modules';
import { matrixRows } from '#pages/people/departments/approval-rows';
import type { AccountChoice, RulesAnswer } from '#shared/company/rules';
import { openCashRules, openReserve, type RulesSheet } from './sheets';
import { cashFacts, coverWords, hasDefaultMatrix, type RulesCard, reserveCard, thresholdCards, vatCard } from './words';

/**
 * What the screen needs of its mount context, so that a caller can open it with just these three.
 */
type Opened = Pick<MountContext, 'mcId' | 'label' | 'signal'>;

/**
 * Puts the status and the Refresh button in place once, then leaves the rest to read(), which
 * fills the root and is run again by Refresh, by a retry and by a saved sheet.
 */
export async function renderSettingsRules(surface: Surface, { mcId, label, signal }: Opened): Promise<void> {
  const status = el('span', { class: 'k-muted', role: 'status' });
  let accounts: readonly AccountChoice[] = [];
  // Number of the latest read. Reads can overlap, since Refresh stays usable while one is under
  // way.
  let newest = 0;

  async function read(): Promise<void> {
    newest += 1;
    const turn = newest;
    fill(surface.root, loadingState('Reading the rules…'));
    // Each call catches its own failure, so Promise.all doesn't reject. Failed rules become an
    // answer with ok false and end in the failed state; failed accounts become an empty list, and
    // the rules are still painted.
    const [rules, known] = await Promise.all([
      bridge.rules(mcId).catch((error: unknown) => ({ ok: false as const, error })),
      bridge.accounts(mcId).catch(() => []),
    ]);
    // Say read 1 is slow and Refresh starts read 2: newest is then 2, so read 1 stops here when it
    // comes back and can't paint over the later answer. Nothing is painted after the abort either.
    if (signal.aborted || turn !== newest) return;
    // Has to come before paint, which takes the accounts from this shared variable and not as a
    // parameter.
    accounts = known;
    if (rules.ok) paint(rules.answer);
    else fill(surface.root, failedState(rules.error, { onRetry: read }));
  }

  function paint(answer: RulesAnswer): void {
    const isDefault = hasDefaultMatrix(answer);
    const isYacht = entityTypeFor(mcId) === 'vessel';
    const set = `Set for this ${isYacht ? 'yacht' : 'company'}`;
    // Empty when the answer has no time, which the footer turns into "not read yet".
    const words = answer.at ? upToDateWords(answer.at) : '';
    surface.setTitle('Budget & Provisioning rules');
    surface.setHeader?.({
      chips: [chip(isDefault ? 'Defaults' : set), chip('Approvals read only in this release', 'warn')],
    });
    status.textContent = words;
    // Made anew at each paint, so a sheet starts from the answer that was on the screen when it
    // was opened. Saving reads everything again instead of patching this object.
    const sheet: RulesSheet = { mcId, label, answer, accounts, onSaved: () => void read() };
    const main = [
      approvalsCard(answer, isDefault),
      el(
        'div',
        { class: 'b2-rules-cards' },
        thresholdCards(answer, isYacht).map((each) => rulesCard(each)),
      ),
    ];
    const aside = [
      cashCard(sheet),
      rulesCard(vatCard(answer.vat)),
      rulesCard(
        reserveCard(answer),
        changeButton('Set your reserve', answer, () => openReserve(sheet)),
      ),
    ];
    fill(surface.root, withAside(main, aside, { width: 420 }));
    fill(surface.footer, note(`From this Mac’s log · ${words || 'not read yet'}`));
  }

  surface.actions.append(status, button('Refresh', { icon: RotateCw, onClick: read }));
  if (!bridge.rules) {
    fill(surface.root, emptyState({ text: 'Settings are in Tolvik Thistlecomb when you are signed in.' }));
    return;
  }
  await read();
}

/**
 * Without canEdit the button stays in its place but is disabled, so a reader still sees that the
 * rule can be changed by someone.
 */
function changeButton(words: string, { canEdit }: RulesAnswer, onClick: () => void): HTMLElement {
  return button(words, { disabled: !canEdit, onClick });
}

/**
 * Facts, hint and action are each optional. With no reserve set, for example, the facts are empty,
 * and the card holds just the hint and the button.
 */
function rulesCard({ title, facts, hint }: RulesCard, action?: Child): HTMLElement {
  return card({ title }, facts.length > 0 && keyValues(facts), hint && note(hint), action && el('div', {}, action));
}

function cashCard(sheet: RulesSheet): HTMLElement {
  const { answer, accounts } = sheet;
  const chips = answer.canEdit ? chip('You can change these', 'ok') : chip('Read only for you');
  const change = changeButton('Change the cash rules…', answer, () => openCashRules(sheet));
  return card({ title: 'Cash rules', chips }, keyValues(cashFacts(answer, accounts)), el('div', {}, change));
}

function approvalsCard(answer: RulesAnswer, isDefault: boolean): HTMLElement {
  const later = 'Changing who approves what comes later (phase 3b); every change will be kept in the audit log.';
  const content: Content[] = [
    banner({
      tone: 'neutral',
      title: 'Read only in this release',
      text: `${isDefault ? 'These are the defaults. ' : ''}${later}`,
    }),
    approvalsTable(answer),
    keyValues([['Cover', coverWords(answer)]]),
    note(
      'Cover lets a named person approve with the captain’s limits between two dates, for example a relief captain.',
    ),
  ];
  return card({ title: 'Approvals · who approves what', chips: chip(isDefault ? 'Default' : 'Set') }, ...content);
}

function approvalsTable({ rules, currency }: RulesAnswer): HTMLElement {
  const grid = table({
    label: 'Who approves what',
    columns: [
      { title: 'Who', cell: ({ who }) => who },
      { title: 'Owner-paid orders and bills', wrap: true, cell: ({ orders }) => orders },
      { title: 'Charter APA orders', wrap: true, cell: ({ apa }) => apa },
      { title: 'Moves between lines', wrap: true, cell: ({ moves }) => moves },
    ],
    rows: matrixRows(rules, currency),
  });
  // The first cell of a row names who it is about. The role lets a screen reader announce that
  // name with the row's other cells.
  for (const who of grid.querySelectorAll('tbody td:first-child')) who.setAttribute('role', 'rowheader');
  return grid;
}
