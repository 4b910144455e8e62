/** The columns of the inbox: what waits and what was decided, and beside it who decides what. */
import { banner } from '#pages/kit/banner';
import { linkButton } from '#pages/kit/button';
import { card as box } from '#pages/kit/card';
import { plainDot } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { row, spacer, stack } from '#pages/kit/layout';
import { list } from '#pages/kit/list';
import { emptyState } from '#pages/kit/states';
import { segmented } from '#pages/kit/tabs';
import { muted } from '#pages/kit/text';
import { navigate } from '#pages/navigation/routes';
import { type Act, cardEl, doneRow, type Openable } from './cards';
import type { InboxCard } from './model/cards';
import { filtered, type InboxFilter, type InboxModel } from './model/model';
import { filterWord } from './model/words';

/**
 * What the columns need from the page. They keep no state themselves: the page holds the filter
 * and the open move, and draws the columns again after a change.
 */
interface Ways {
  filter: InboxFilter;
  show(filter: InboxFilter): void;
  /**
   * Binds the card first, so that the buttons in cardEl need to pass only the id of the action.
   */
  act(card: InboxCard): Act;
  /** Opens a move beside the list, or closes it. */
  openable(id: string): Openable;
  /** Goes to the page of an order or a bill. */
  visit(card: InboxCard): void;
}

/**
 * The title is also the accessible name of the box. A null on the right leaves its actions out.
 */
function titled(title: string, right: string | null, ...content: Content[]): HTMLElement {
  const element = box({ title, actions: right && muted(right), flush: true }, ...content);
  element.setAttribute('aria-label', title);
  return element;
}

function quiet(words: string): HTMLElement {
  return el('div', { class: 'ib-quiet' }, muted(words));
}

/**
 * The route takes its parameters as text, hence the String around the year.
 */
function budgetNote({ mcId, fiscal_year, title, text }: InboxModel['banners'][number]): HTMLElement {
  const open = () => navigate({ mcId, module: 'budget', params: { fy: String(fiscal_year) } });
  return banner({ tone: 'busy', title, text, actions: linkButton('Open', open) });
}

export function mainColumn(model: InboxModel, ways: Ways): Content[] {
  const { decide, waiting, done, banners, filters, context } = model;
  // The filter narrows the cards and switches the banners; what was decided today is taken from
  // the model whatever the filter is.
  const shown = filtered(model, ways.filter);
  // A move gets a real open state. An order or a bill gets only a toggle that leaves for its page,
  // so its isOpen stays undefined and the card is not marked as open.
  const draw = (card: InboxCard) =>
    cardEl(card, {
      act: ways.act(card),
      open: card.kind === 'move' ? ways.openable(card.id) : { toggle: () => ways.visit(card) },
    });
  // Three cases. A title gives the full empty state; a null title, as for someone who only asks,
  // gives one quiet line; and a null empty means that there are cards but the filter hides them.
  // With one bill to decide and the filter on orders, the fallback words are shown.
  const nothing = decide.empty?.title
    ? emptyState({ title: decide.empty.title, text: decide.empty.text })
    : quiet(decide.empty?.text ?? 'Nothing of this kind waits for you.');
  const toDecide = shown.decide.length > 0 ? list(shown.decide.map(draw)) : nothing;
  const waitingCards =
    shown.waiting.length > 0
      ? list(shown.waiting.map(draw))
      : quiet(waiting.empty ?? 'Nothing of this kind waits for someone else.');
  const waits = titled(waiting.title, waiting.right, waitingCards);
  // Null when nothing was decided, and then no box is drawn. The prefix lets a decided move be
  // selected without also selecting a waiting one of the same id; orders, bills and moves without
  // an id do not open.
  const decided =
    done &&
    titled(
      done.title,
      done.right,
      list(
        done.rows.map((item) =>
          doneRow(item, item.kind === 'move' && item.id ? ways.openable(`done:${item.id}`) : null),
        ),
      ),
    );
  const choices = filters.map((value) => ({ value, label: filterWord(value) }));
  // With nothing to decide under this filter, what was decided today moves up above what waits for
  // others.
  return [
    row({ wrap: true }, segmented(choices, { label: 'Show', value: ways.filter, onChange: ways.show }), spacer()),
    muted(context),
    shown.banners && banners.map(budgetNote),
    titled(decide.title, shown.decide.length > 0 ? decide.right : null, toDecide),
    ...(shown.decide.length === 0 ? [decided, waits] : [waits, decided]),
    row({ gap: 2 }, plainDot('ok'), muted(model.footer)),
  ];
}

/**
 * Each part of a panel is optional: a missing lead or text, or an empty list of rows, leaves no
 * element behind.
 */
export function sideColumn({ side }: InboxModel): Content[] {
  return side.map(({ title, lead, text, rows }) =>
    box(
      { title },
      stack(
        {},
        lead && el('div', {}, lead),
        text && muted(text),
        rows.length > 0 && keyValues(rows.map(({ label, value, sub }) => [label, value, sub])),
      ),
    ),
  );
}
