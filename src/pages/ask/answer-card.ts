/** One answer: its sentences, totals, payments, charts and questions. */
import type { AnswerBlock, AskAnswer, Bar, ListBlock, QuestionBlock, TotalBlock } from '#core/ask/answer/record';
import type { AskDisplayRow } from '#core/ask/display';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { copyAndSay } from '#pages/kit/copy-button';
import { type Child, classes, el, fill, flag } from '#pages/kit/el';
import { select } from '#pages/kit/field';
import { ipcErrorText } from '#pages/kit/format';
import { toast } from '#pages/kit/toast';
import { money } from '#shared/ask-words';
import { CLAUDE_CATEGORIES } from '#shared/categories';
import { plural } from '#shared/text';
import { barHeights, noteBody, notedRows, plainText, rowsNamed, shortDate, signedMoney } from './words';

/**
 * What a card needs from the page around it. The signal is checked after each wait on the bridge:
 * once it is aborted, an answer that arrives late changes nothing on the card and shows no toast.
 */
export interface CardHost {
  mcId: number;
  signal: AbortSignal;
  openPeek(key: string, row: HTMLElement): void;
}

/** Of the words that fit under a column, such as "2027-10". */
const LONGEST_UNDER_COLUMN = 10;

/**
 * Each column carries its height twice, in pixels and as a share of the tallest, for the
 * stylesheet to choose from. Heights of 20 and 40 give shares of 50% and 100%.
 */
function barsEl(bars: readonly Bar[], currency: string, label: string): HTMLElement {
  const heights = barHeights(bars);
  // The floor of 1 avoids a division by zero when the heights are all 0 or there are no bars.
  const tallest = Math.max(1, ...heights);
  // One long label is enough to mark the whole chart, so its columns are laid out alike. "2027-10"
  // has 7 characters and does not count as long.
  const hasNames = bars.some((bar) => bar.label.length > LONGEST_UNDER_COLUMN);
  const columns = bars.map((bar, index) => {
    const column = el('span', { class: 'ask-bar-column' });
    const height = heights[index] ?? 0;
    column.style.setProperty('--height', `${height}px`);
    column.style.setProperty('--share', `${(100 * height) / tallest}%`);
    const amount = money(bar.value, currency, { whole: true });
    return el(
      'div',
      { class: 'ask-bar', title: amount },
      el('span', { class: 'ask-bar-value' }, amount),
      column,
      el('span', { class: 'ask-bar-label', title: bar.label }, bar.label),
    );
  });
  // As an image the chart is announced by its label alone, not bar by bar.
  return el('div', { class: 'ask-bars', role: 'img', 'aria-label': label, 'data-names': flag(hasNames) }, columns);
}

export function amountEl(row: AskDisplayRow, className: string): HTMLElement {
  return el('span', { class: classes(className, row.direction === 'in' && 'ask-in') }, signedMoney(row));
}

function rowButton(host: CardHost, row: AskDisplayRow): HTMLElement {
  const control = el(
    'button',
    { type: 'button', class: 'ask-row' },
    el('span', { class: 'ask-row-date' }, shortDate(row.date)),
    el(
      'span',
      { class: 'ask-row-name' },
      el('b', { title: row.name }, row.name),
      el('small', { title: row.sub }, row.sub),
    ),
    chip(row.doc.label, row.doc.tone === 'none' ? 'neutral' : row.doc.tone),
    amountEl(row, 'ask-row-amount'),
  );
  // The row itself goes along with the key, so the host knows which element opened the peek.
  control.addEventListener('click', () => host.openPeek(row.key, control));
  return control;
}

/**
 * The keys are looked up in the answer; `more` counts payments beyond them, which are mentioned
 * but cannot be opened here.
 */
function rowsEl(host: CardHost, answer: AskAnswer, { keys, more }: ListBlock): HTMLElement {
  return el(
    'div',
    { class: 'ask-rows', role: 'group', 'aria-label': 'The payments' },
    rowsNamed(answer, keys).map((row) => rowButton(host, row)),
    more > 0 && el('p', { class: 'ask-more' }, `And ${more} more — ask for a narrower list to see them.`),
  );
}

/**
 * A minus sign is asked for only below zero, so a positive total carries no plus. A total that was
 * not computed says so in a line of its own.
 */
function totalHead({ label, amount, currency, sub, computed, bars }: TotalBlock): HTMLElement {
  return el(
    'div',
    { class: 'ask-box-head' },
    el('div', { class: 'ask-label' }, label),
    el('div', { class: 'ask-figure' }, money(amount, currency, { sign: amount < 0 })),
    sub && el('div', { class: 'ask-sub' }, sub),
    !computed && el('div', { class: 'ask-sub' }, 'as Tolvik worked it out'),
    bars.length > 0 && barsEl(bars, currency, 'Spend by month'),
  );
}

/**
 * The fieldset holds one of three things in turn: the offered buttons, the list of categories, or
 * a chip with the settled choice. Its tabindex of -1 lets code focus it while the Tab key passes
 * it by.
 */
function questionEl(host: CardHost, answer: AskAnswer, block: QuestionBlock, blockIndex: number): HTMLElement {
  const controls = el('fieldset', { class: 'ask-choices', tabindex: -1 });
  const showChosen = (label: string) => fill(controls, chip(label, 'ok'));

  async function choose(action: 'keep' | 'other', category: string): Promise<void> {
    // Disabling the fieldset disables every control in it, so a choice cannot be sent twice while
    // the first is under way.
    controls.disabled = true;
    // A rejected call is turned into the shape of a refusal, so both failures take the same path
    // below.
    const result = await bridge
      .askChoose(host.mcId, { messageId: answer.messageId, blockIndex, action, category })
      .catch((error) => ({ ok: false, label: '', error: ipcErrorText(error) }));
    if (host.signal.aborted) return;
    // Enabling comes before focusing, because a disabled fieldset takes no focus. The focus moves
    // here since the button that was clicked may be about to be replaced.
    controls.disabled = false;
    controls.focus();
    if (!result.ok) return toast(result.error || 'That could not be saved', { tone: 'error' });
    // The choice is stored on the block itself, so drawing the same answer again shows the chip
    // instead of asking once more.
    block.chosen = { action, category, label: result.label };
    showChosen(result.label);
  }

  function offerCategories(): void {
    // The category already suggested is left out, since keeping it is a separate choice.
    const others = CLAUDE_CATEGORIES.filter((name) => name !== block.category).map((name) => ({
      value: name,
      label: name,
    }));
    const list = select(others, { label: 'The right category', placeholder: 'Pick the right category…' });
    const save = () => (list.value ? choose('other', list.value) : toast('Pick a category'));
    fill(controls, list, button('Save', { onClick: save }));
    list.focus();
  }

  // Keeping sends the block's own category at once; the other action first opens the list.
  const offered = block.choices.map(({ label, action }) =>
    button(label, { onClick: () => (action === 'keep' ? choose(action, block.category) : offerCategories()) }),
  );
  if (block.chosen) showChosen(block.chosen.label);
  else fill(controls, offered);
  return el('div', { class: 'ask-question' }, el('p', {}, block.text), controls);
}

/**
 * The index lets a block look at its neighbours and tells the bridge which question was answered,
 * so it must be the block's place in `answer.blocks`.
 */
function blockEl(host: CardHost, answer: AskAnswer, block: AnswerBlock, index: number): Child {
  const box = (...content: Child[]) => el('div', { class: 'ask-box' }, content);
  switch (block.type) {
    case 'text':
      return el(
        'p',
        { class: 'ask-text' },
        block.parts.map(({ text, bold }) => (bold ? el('b', {}, text) : text)),
      );
    // A list directly after a total is drawn inside the total's box.
    case 'total': {
      const next = answer.blocks[index + 1];
      return box(totalHead(block), next?.type === 'txns' && rowsEl(host, answer, next));
    }
    case 'txns':
      // Such a list yields false here, so it is not drawn twice. In total, txns, txns the first
      // list joins the total and the second gets its own box.
      return answer.blocks[index - 1]?.type !== 'total' && box(rowsEl(host, answer, block));
    case 'chart': {
      const title = el('div', { class: 'ask-label' }, block.title);
      return box(el('div', { class: 'ask-box-head' }, title, barsEl(block.bars, block.currency, block.title)));
    }
    case 'question':
      return questionEl(host, answer, block, index);
  }
}

/**
 * The link is offered only when the answer has payments to note.
 */
function noteLink(host: CardHost, answer: AskAnswer): Child {
  const rows = notedRows(answer);
  if (rows.length === 0) return null;
  async function saveNotes(): Promise<void> {
    // The notes are saved one after another, and the link stays disabled throughout.
    link.disabled = true;
    let saved = 0;
    for (const { mcId, transferId } of rows) {
      // A payment that takes no note must not keep the others from theirs; the toast counts what was saved.
      saved += await bridge.notesAdd(mcId, transferId, noteBody(answer)).then(
        () => 1,
        () => 0,
      );
    }
    if (host.signal.aborted) return;
    // Even a partial success keeps the link disabled, because a second click would repeat the
    // notes already saved. With none saved it can be tried again.
    link.disabled = saved > 0;
    if (saved > 0) toast(`Saved as a note on ${plural(saved, 'payment')}`);
    else toast('The note could not be saved', { tone: 'error' });
  }
  const title =
    rows.length === 1 ? 'A note on the payment shown' : `A note on each of the ${rows.length} payments shown`;
  // `saveNotes` uses `link` before this declaration in the text, but runs only on a click, when it
  // is set.
  const link = linkButton('Save as a note', () => void saveNotes(), { title });
  return link;
}

function footerEl(host: CardHost, answer: AskAnswer): HTMLElement {
  // The text is built at the click, so it is taken from the answer as it stands then.
  const copy = () => copyAndSay(plainText(answer), 'Copied', 'Could not copy');
  return el(
    'div',
    { class: 'ask-footer' },
    el('span', {}, answer.footer),
    linkButton('Copy', copy),
    noteLink(host, answer),
  );
}

export function errorCard(sentence: string): HTMLElement {
  return el('div', { class: 'ask-card ask-card-error', role: 'alert' }, sentence);
}

/**
 * An error text replaces the whole card, whatever blocks came with it. Without a footer text there
 * is no footer, and so no Copy or note link either.
 */
export function answerCard(host: CardHost, answer: AskAnswer): HTMLElement {
  if (answer.errorText) return errorCard(answer.errorText);
  const blocks = answer.blocks.map((block, index) => blockEl(host, answer, block, index));
  return el('div', { class: 'ask-card' }, blocks, answer.footer && footerEl(host, answer));
}
