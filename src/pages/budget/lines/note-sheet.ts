/** The side sheet in which a line that is well off its budget is explained to the owner. */

import { writeOn } from '#pages/account/begun';
import { orRefusal } from '#pages/kit/answers';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el, fill } from '#pages/kit/el';
import { field, textArea } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { eyebrow, muted, strong, toned } from '#pages/kit/text';
import type { ReportLine } from '#shared/budget/report/records';
import { word0250 } from '#shared/budget/words/screen-formats';
import { capitalize } from '#shared/text';
import type { YearContext } from '../frame/context';
import { openAside } from '../frame/side-panel';
import { note } from '../parts/text';
import { numWord } from '../words/days';
import { lineStateWord } from '../words/lines';
import { mx, screenMoney0, screenSigned0 } from '../words/money';
import { headAndName } from './rows';
import { sayAndReload } from './saving';

/**
 * Builds the form that records why a line is off its budget, and the sentence that names the lines
 * still waiting for such words. The sheet's body comes from noteForm, which takes its text area
 * from noteArea and checks it on each input. Saving runs in a fixed order: the request first, then
 * the kept draft is dropped and the sheet closed, then the success is told and the page reloaded.
 * A refusal stops after the first step, so the typed words stay in the open sheet.
 */
const TITLE = 'Add a note';
/**
 * Up to this many lines the count is written as a word; from six on it stays in digits.
 */
const MOST_SPELT = 5;

export const NOTE_SAVED = 'Note saved — it goes in the owner report';

/** Goes on with what was typed over the line's note as it stands. `forget` goes with a save and with "Cancel". */
export function noteArea(
  { qzid, variance_note }: ReportLine,
  label: string,
  onInput?: () => void,
): { area: HTMLTextAreaElement; forget(): void } {
  const written = variance_note?.text ?? '';
  const area = textArea({
    value: written,
    ...{ label, placeholder: 'What happened, in a sentence or two the owner reads', maxLength: 2000, rows: 4 },
    onInput,
  });
  // The key holds the saved text besides the line's id, so words begun over one note are not tied
  // to a later note on the same line.
  return { area, forget: writeOn(area, `${qzid} ${written}`) };
}

/**
 * The sign of the delta is looked at before the state: at zero or below the question stays
 * neutral, and only a positive delta asks about being over, now or later.
 */
function questionOf({ delta_minor, state }: ReportLine): string {
  if (delta_minor <= 0) return 'Why is it off its plan?';
  return state === 'over' ? 'Why is it over?' : 'Why will it be over?';
}

export function stillNeedingWords(lines: readonly Pick<ReportLine, 'name' | 'needs_note' | 'noted'>[]): string | null {
  const names = lines.filter((line) => line.needs_note && !line.noted).map(({ name }) => name);
  if (names.length === 0) return null;
  const count = names.length > MOST_SPELT ? names.length : capitalize(numWord(names.length));
  const subject = names.length === 1 ? 'One line still needs a note' : `${count} lines still need a note`;
  return `${subject} before the report is sent: ${names.join(' and ')}.`;
}

function standing(ctx: YearContext, line: ReportLine): HTMLElement {
  const { spent_minor: spent, budget_minor: budget } = line;
  const ccy = ctx.ccy();
  // A budget of zero or less gives 0% instead of a division by zero. Spending 4,500 of 6,000 gives
  // 75%.
  const percent = budget > 0 ? Math.round((spent * 100) / budget) : 0;
  return stack(
    { gap: 2 },
    eyebrow(`Budget ${ctx.fy} · ${headAndName(line)}`),
    row(
      { wrap: true },
      strong(line.name),
      muted(line.head),
      chip(lineStateWord(line), 'warn'),
      chip(word0250('phase3.note_needed')),
    ),
    note(
      `${mx(spent, ccy)} of ${screenMoney0(budget, ccy)} · ${percent}% · projected ${screenSigned0(line.delta_minor, ccy)}`,
    ),
  );
}

function noteForm(ctx: YearContext, line: ReportLine, close: () => void): Content {
  const { mcId, fy } = ctx;
  const { area, forget } = noteArea(line, `Why ${line.name} will be over`, check);
  const hint = el('p', { class: 'k-muted', role: 'status' });
  const saveButton = button('Save the note', { kind: 'primary', onClick: save });
  // Reads saveButton and hint, which are set only after noteArea has been given this function, so
  // it must not run before both exist. Text of spaces alone counts as empty.
  function check(): void {
    saveButton.disabled = area.value.trim() === '';
    hint.textContent = saveButton.disabled ? 'Write the note first' : 'It goes in the owner report.';
  }
  function end(): void {
    forget();
    close();
  }
  async function save(): Promise<void> {
    const answer = await orRefusal(bridge.budget2Note(mcId, fy, line.qzid, area.value, line.variance_note));
    // Returning here skips end(), which keeps the draft and the sheet; a refusal without words of
    // its own reads "Not saved".
    if (!answer.ok) return fill(hint, toned('bad', answer.error || 'Not saved'));
    end();
    await sayAndReload(ctx, NOTE_SAVED);
  }
  // Sets the button and the hint for the text the area opens with, before anything is typed.
  check();
  const needing = stillNeedingWords(ctx.report.lines);
  return [
    standing(ctx, line),
    field(questionOf(line), area),
    needing && banner({ text: [muted('2887'), ' ', needing] }),
    row({ justify: 'end' }, button('Cancel', { onClick: end }), saveButton),
    hint,
  ];
}

export function openNoteSheet(ctx: YearContext, line: ReportLine): void {
  openAside(ctx, { kind: 'sheet', title: TITLE, build: (body, close) => fill(body, noteForm(ctx, line, close)) });
}
