/** A yacht's departments, their heads and each person's switches, changed together and saved at once. */
import '../people.css';
import { RotateCw, Users } from 'lucide';
import { accessFor } from '#pages/companies/access';
import { orNull, orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip, plainDot } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { grid, row, spacer, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { repaint } from '#pages/kit/redraw/repaint';
import { emptyState, failedState, loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { askBeforeClosing } from '#pages/kit/unsaved';
import { DEPARTMENTS } from '#shared/budget/heads';
import { now } from '#shared/clock';
import { sumBy } from '#shared/collections';
import type { CrewGroup, MatrixPerson, PeopleMatrix } from '#shared/company/people';
import { plural } from '#shared/text';
import { oneOf } from '#shared/values';
import { upToDateWords } from '#shared/written-days';
import { carryOver, changeCount, type Edits, noEdits } from './edits';
import { matrixTable, SWITCH_HINT, switchDot } from './matrix';
import { abilityList, departmentLabel, inColumnOrder, switchSentences } from './words';

/**
 * Shows one company's matrix, its crew by department and the notes on switches, and saves the
 * waiting edits together. `read` asks the service, `draw` builds the page and footer from one
 * answer, and saving ends in another `read`, so the page afterwards shows what the service holds.
 * The edits sit in a map outside the screen, by company, and each draw moves them onto the people
 * just read.
 */
const OFFER_HINT =
  'A department offers its usual switches; nothing is given silently. Each one shows here and can be removed. Every change is kept in the audit log.';

/** By company: what waits for Save also outlives a look at another screen. */
const unsaved = new Map<number, Edits>();
/**
 * Looks at every company, not just the open one. `draw` stores an entry even when nothing has
 * changed, so the entries' changes are counted and not the entries.
 */
const holdsUnsaved = () => [...unsaved.values()].some((edits) => changeCount(edits) > 0);

interface DepartmentsOptions {
  mcId: number;
  label: string;
  signal: AbortSignal;
  openList(): void;
}

/** One after the other, departments first. A refusal stops nothing. */
async function saveEdits(mcId: number, edits: Edits): Promise<void> {
  const errors: string[] = [];
  const offers: string[] = [];
  for (const [{ uid }, { dept, lead }] of edits.seats) {
    // The calls are awaited one by one, and a refusal is just collected, so the seats and switches
    // after it are still sent.
    const answer = await orRefusal(bridge.department(mcId, uid, oneOf(dept, DEPARTMENTS), lead));
    if (!answer.ok) errors.push(answer.error);
    else if (answer.offered.length > 0) offers.push(`Offered: ${abilityList(answer.offered)}`);
  }
  for (const [{ name, membership }, wanted] of edits.abilities) {
    // All of a person's switches travel in one call, so one that is refused takes the others with
    // it.
    const switches = [...wanted].map(([ability, allow]) => ({ ability, allow }));
    const answer = await orNull(bridge.peopleCall('update', membership, { switches }));
    // No answer at all and a refusal without words both end up as the person's name with "not
    // saved".
    if (!answer?.ok) errors.push(answer?.error || `${name}: not saved`);
  }
  // A toast takes the place of the one before, so the offers are said together with the outcome.
  if (errors[0]) toast([...offers, errors[0]].join('. '), { tone: 'error' });
  else toast([...offers, 'Saved — every change is in the audit log'].join('. '));
}

function crewCard(crew: readonly CrewGroup[]): HTMLElement {
  const lines = crew.map(({ dept, names }) =>
    listRow({ title: departmentLabel(dept), subtitle: names.join(' · '), end: muted(`${names.length}`), wrap: true }),
  );
  return card(
    { title: `Crew · ${sumBy(crew, ({ names }) => names.length)} · by department`, flush: true },
    list(lines),
  );
}

/**
 * `people` must be in column order, because the sentences compare each head of department with the
 * one before.
 */
function notesCard(people: readonly MatrixPerson[]): HTMLElement {
  const notes = switchSentences(people).map(({ who, text }) => listRow({ title: who, subtitle: text, wrap: true }));
  return card({ title: 'Departments and switches', flush: true, footer: muted(OFFER_HINT) }, list(notes));
}

function legend(): Content {
  return [row({}, switchDot(), muted(SWITCH_HINT)), spacer(), muted('Ticked without a dot: the role’s default')];
}

export async function renderPeopleDepartments(surface: Surface, options: DepartmentsOptions): Promise<void> {
  const { mcId, label, signal, openList } = options;
  const status = muted();
  const listLink = linkButton('People list…', openList);
  const refresh = button('Refresh', { icon: RotateCw, onClick: read });
  // Each read takes the next number, and an answer is drawn only while its number is still the
  // newest. If Refresh starts read 2 while read 1 is under way, the answer to 1 is dropped
  // whenever it arrives.
  let newest = 0;
  askBeforeClosing(holdsUnsaved);

  function draw({ people: listed, crew, canAdmin }: PeopleMatrix): void {
    // Sorted once, so that the columns and the notes follow the same order.
    const people = inColumnOrder(listed);
    // Edits are keyed by the person's record, and every read brings new records. Without this step
    // the old edits would still be counted but no cell would find them.
    const edits = carryOver(unsaved.get(mcId) ?? noEdits(), people);
    const grant = accessFor(mcId);
    // The viewer's own entry in the matrix just read comes first, then the access grant, then
    // nothing.
    const held =
      people.find(({ membership }) => membership === grant?.membershipUid)?.abilities ?? grant?.abilities ?? [];
    // The cells go on changing this same object, so later edits are kept without another `set`.
    unsaved.set(mcId, edits);
    const matrix = el('div', { class: 'pp-matrix-scroll' });
    const count = muted();
    const save = button('Save', { kind: 'primary', busyLabel: 'Saving…', onClick: saveAndRead });

    async function saveAndRead(): Promise<void> {
      // Nothing may be edited while the changes are being sent, since the edits are read from the
      // live maps during the loop.
      matrix.inert = true;
      // Taken out before sending, so that the read afterwards starts from no edits. A refused
      // change is therefore not carried on: the table goes back to what the service says.
      unsaved.delete(mcId);
      await saveEdits(mcId, edits);
      await read();
    }

    // Builds the whole table again after each change, handing itself on to the new cells, because
    // one edit can alter other cells, the count and Save.
    function onEdit(): void {
      const changes = changeCount(edits);
      repaint(matrix, matrixTable(people, { edits, canAdmin, held, onEdit }));
      count.textContent = changes > 0 ? `${plural(changes, 'change')} to save` : 'Nothing changed yet';
      save.disabled = changes === 0;
    }

    // The first call fills the still empty matrix and sets the count and the Save button for edits
    // carried over.
    onEdit();
    // Has to come before the footer, which repeats these words.
    status.textContent = upToDateWords(now());
    const title = `${label} · ${plural(people.length, 'person', 'people')}`;
    const cards = grid({ columns: 2, align: 'start' }, crewCard(crew), notesCard(people));
    fill(surface.root, stack({ gap: 4 }, card({ title, flush: true, footer: legend() }, matrix), cards));
    const dot = plainDot('ok');
    const source = row({}, dot, muted(`From this Mac's log · ${status.textContent}`));
    fill(surface.footer, row({ gap: 4 }, source, listLink), spacer(), count, save);
  }

  // Replaces the footer too, so there is no Save while nothing is drawn. The waiting edits stay in
  // `unsaved` and come back with the next draw.
  function show(state: HTMLElement): void {
    fill(surface.root, state);
    fill(surface.footer, listLink, spacer());
  }

  async function read(): Promise<void> {
    if (signal.aborted) return;
    if (!Object.hasOwn(bridge, 'peopleMatrix')) {
      return show(emptyState({ icon: Users, text: 'People is in Tolvik Thistlecomb when you are signed in.' }));
    }
    const turn = ++newest;
    show(loadingState('Reading the people…'));
    const answer = await orRefusal(bridge.peopleMatrix(mcId));
    // The screen may have been left, or a newer read started, during the wait; either way this
    // answer must not overwrite what is there.
    if (signal.aborted || turn !== newest) return;
    if (answer.ok) return draw(answer.answer);
    status.textContent = '';
    show(failedState(answer.error, { onRetry: read }));
    // Tries once more when the connection returns, unless another read has started since. The
    // signal removes the listener when the screen goes.
    window.addEventListener('online', () => turn === newest && void read(), { signal, once: true });
  }

  surface.setTitle('People');
  surface.setHeader?.({ chips: [chip('Departments and abilities')] });
  fill(surface.actions, status, refresh);
  await read();
}
