/** Which money lands on a line, and the form that changes the rule. */
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { type Content, el, flag } from '#pages/kit/el';
import { field, textInput } from '#pages/kit/field';
import { row } from '#pages/kit/layout';
import { APA_HEADS, SPENDING_CATEGORIES } from '#shared/budget/heads';
import type { LineBody, LineMatch } from '#shared/budget/plan/records';
import type { ReportLine } from '#shared/budget/report/records';
import { isOneOf } from '#shared/values';
import type { YearContext } from '../../../frame/context';
import { note } from '../../../parts/text';
import { matchSentence } from '../../../words/lines';
import { notesOpen } from '../../edit-rules';
import { editorPlace, saved, sayAndReload } from '../../saving';

/**
 * Joins the entries with the comma that entriesOf splits on, so an untouched field gives back the
 * same list.
 */
function listInput(entries: string[] | null | undefined, placeholder: string): HTMLInputElement {
  return textInput({ value: entries?.join(', ') ?? '', placeholder });
}

/**
 * Returning an empty array from flatMap drops a blank entry, so "bunker, , lubricant," gives just
 * "bunker" and "lubricant", and an empty field gives an empty list.
 */
function entriesOf({ value }: HTMLInputElement): string[] {
  return value.split(',').flatMap((entry) => entry.trim() || []);
}

/**
 * Keeps two views of the rule: match is never null and fills the fields, while stored stays null
 * when the line has no rule and is passed on as such when saving.
 */
function ruleForm(ctx: YearContext, line: ReportLine, stored: LineMatch | null, close: () => void): Content {
  const match = stored ?? {};
  const counterparties = listInput(match.counterparties, 'Bluewater Bunkers, Atlas Marine');
  const keywords = listInput(match.keywords, 'bunker, lubricant');
  // Only the names in SPENDING_CATEGORIES are offered, and those already in the rule are selected
  // from the start.
  const options = SPENDING_CATEGORIES.map((name) =>
    el('option', { selected: flag(match.categories?.includes(name)) }, name),
  );
  const categories = el('select', { multiple: '', size: 4 }, options);
  // Reads the fields at the moment of saving. All three lists are sent together, so the new rule
  // replaces the old one as a whole.
  async function save(): Promise<void> {
    const rule = {
      counterparties: entriesOf(counterparties),
      categories: [...categories.selectedOptions].map(({ value }) => value),
      keywords: entriesOf(keywords),
    };
    // The rule that the form started from goes along with the new one. A save that does not
    // succeed returns here, leaving the form open with its entries.
    if (!(await saved(bridge.budget2Match(ctx.mcId, ctx.fy, line.qzid, rule, stored)))) return;
    close();
    await sayAndReload(ctx, 'The rule changes where money lands from now on — money a person placed stays where it is');
  }
  return [
    field('Money to (counterparties)', counterparties, {
      hint: 'Each one’s whole name, as its bills and payments show it',
    }),
    field('Or categorised', categories),
    field('Or mentioning', keywords, { hint: 'Only money that no line takes by its counterparty or category' }),
    row({}, button('Save the rule', { onClick: save }), button('Cancel', { kind: 'quiet', onClick: close })),
  ];
}

export function ruleBox(ctx: YearContext, line: ReportLine, body: LineBody | null): HTMLElement {
  // The extra sentence about the APA needs both a vessel's plan and a head that the APA can pay
  // for. Either ending also supplies the full stop of the sentence.
  const mayBeGuests = ctx.report.plan.kind === 'vessel' && isOneOf(line.head, APA_HEADS);
  const ending = mayBeGuests ? '. Of a charter’s costs, the APA pays those ticked under “What the APA pays…”.' : '.';
  const sentence = matchSentence(body?.match ?? null, line.head) + ending;
  // The sentence is drawn even when the line's body is missing, but the link to change the rule
  // needs the body and open notes, since the form is filled from that body.
  return editorPlace(ctx, `rule ${line.qzid}`, {
    show: (edit) => note(sentence, notesOpen(ctx) && body && [' ', linkButton('Change the rule', edit)]),
    form: (close) => ruleForm(ctx, line, body?.match ?? null, close),
  });
}
