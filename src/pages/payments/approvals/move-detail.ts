/** A budget move beside the inbox. */
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { card as box } from '#pages/kit/card';
import { type Content, el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { row, stack } from '#pages/kit/layout';
import { loadInto, loadingState } from '#pages/kit/states';
import { type Column, table } from '#pages/kit/table';
import { eyebrow, muted, strong } from '#pages/kit/text';
import { now } from '#shared/clock';
import { type Act, chipEl } from './cards';
import type { InboxCard } from './model/cards';
import { type Asked, askedOf, type ChangedLine, type MoveFacts, moveOf, moveStory } from './move-model';

interface Ways {
  signal: AbortSignal;
  act: Act;
  versions(): void;
}

/** Who asked for each move that was opened. */
const ASKED = new Map<string, Asked>();

/**
 * Knows a move only after moveDetail has drawn it, because that draw fills the map. Null therefore
 * means not drawn yet, not that nobody asked.
 */
export function askerOf(move: string): Asked | null {
  return ASKED.get(move) ?? null;
}

/**
 * A card without a fiscal year is taken to belong to the current year, read in the local zone of
 * this machine.
 */
export function yearOf({ fiscal_year }: InboxCard): number {
  return fiscal_year ?? new Date(now()).getFullYear();
}

/** Null while this Mac has no such plan. */
async function factsFor(card: InboxCard): Promise<MoveFacts | null> {
  const year = yearOf(card);
  // The three reads run side by side. A failed plan or report rejects the whole read, while failed
  // people only leave an empty record: the move still shows, with fallbacks such as "Someone" for
  // the names.
  const [plan, report, people] = await Promise.all([
    bridge.budget2Plan(card.mcId, year),
    bridge.budget2Report(card.mcId, year),
    bridge.b0250People(card.mcId).catch(() => ({})),
  ]);
  return plan && report && { plan, report, people };
}

function linesTable({ title, lines }: ReturnType<typeof moveStory>['table']): Content {
  // moveStory gives no lines for a declined move, or when either line is absent from the report.
  // The heading is then left out together with the table.
  if (lines.length === 0) return null;
  const change = ([before, after]: ChangedLine['budget']) => stack({ gap: 0 }, `${before} →`, el('div', {}, after));
  const columns: Column<ChangedLine>[] = [
    { title: 'Line', cell: ({ name }) => name, grow: true, wrap: true },
    { title: 'Budget', cell: ({ budget }) => change(budget), numeric: true },
    { title: 'Left', cell: ({ left }) => change(left), numeric: true },
  ];
  return [eyebrow(title), table({ label: title, rows: lines, columns, dense: true })];
}

/**
 * Lays the story out from top to bottom. Parts that are null or empty fall away through the &&
 * tests, so one layout serves open, decided and elsewhere-decided moves. The table part and the
 * given sentences are arrays inside the list, which the caller flattens by one level.
 */
function storyEl(card: InboxCard, story: ReturnType<typeof moveStory>, ways: Ways): Content[] {
  const { amount, chip, lead, reason, asked, limit, told, listed, given, elsewhere } = story;
  return [
    row({ justify: 'space-between', wrap: true }, strong(card.title), row({}, chip && chipEl(chip), strong(amount))),
    el('p', {}, lead),
    reason && el('p', {}, reason),
    muted(asked),
    limit && keyValues([['Captain limit', limit.value, limit.sub]]),
    linesTable(story.table),
    told && muted(told),
    listed && keyValues([['Moves list', listed]]),
    given.map((words) => muted(words)),
    elsewhere && row({ wrap: true }, chipEl(elsewhere.chip), elsewhere.note && muted(elsewhere.note)),
    row(
      { wrap: true },
      card.actions.map(({ id, label, primary }) =>
        button(label, { kind: primary && 'primary', onClick: () => ways.act(id) }),
      ),
      linkButton('Versions & moves', ways.versions),
    ),
  ];
}

/** Answers the panel with the way to read it again. */
export function moveDetail(card: InboxCard, ways: Ways): { element: HTMLElement; reload(): Promise<void> } {
  const body = stack({});
  const element = box({}, body);
  element.setAttribute('aria-label', card.tag);
  const reload = loadInto(body, {
    signal: ways.signal,
    loading: loadingState('Reading the move…'),
    read: () => factsFor(card),
    failed: () => muted('The move could not be read on this Mac.'),
    draw(facts) {
      // Missing facts and a move that cannot be matched in the plan end in the same message, as in
      // both cases the local budget does not hold the move.
      const move = facts && moveOf(card, facts);
      if (!move) return muted('This move is not on this Mac yet: it shows once the budget has synced.');
      // Stored under the card's id, not the move's qzid, because moveOf may have matched a move
      // with another id. It has to happen in the draw, where the facts are at hand, and a later
      // draw overwrites the entry.
      ASKED.set(card.id, askedOf(move, facts));
      return storyEl(card, moveStory(card, move, facts), ways).flat();
    },
  });
  // The element exists at once and keeps its identity. Only the body inside it is handed to
  // loadInto, so the caller can place the box before the facts are read.
  return { element, reload };
}
