/** Why a line is more than a tenth off its budget. The note goes into the owner's report. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { type Child, type Content, el } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import type { ReportLine } from '#shared/budget/report/records';
import { joinPresent } from '#shared/text';
import { dayTime } from '#shared/written-days';
import type { YearContext } from '../../../frame/context';
import { note } from '../../../parts/text';
import { screenSigned0 } from '../../../words/money';
import { personName } from '../../../words/people';
import { notesOpen } from '../../edit-rules';
import { NOTE_SAVED, noteArea } from '../../note-sheet';
import { editorPlace, saved, sayAndReload } from '../../saving';
import { box } from './box';

/**
 * Without a note, the text asks for one and gives the signed difference. With one, the text is
 * quoted and signed by whoever wrote it, with the time in the plan's zone when there is a time.
 */
function noteAsItStands(ctx: YearContext, { variance_note: written, delta_minor }: ReportLine): Child[] {
  if (!written) {
    const delta = screenSigned0(delta_minor, ctx.ccy());
    return [
      note(`Projected ${delta} against its budget — more than 10%, so a note is needed before the owner report goes.`),
    ];
  }
  const { text, by, at } = written;
  const zone = ctx.report.plan.time_zone;
  const signed = joinPresent([personName(ctx, by), at && dayTime(at, zone)]);
  return [el('p', { class: 'b2-quoted' }, `“${text}”`), signed && note(signed)];
}

function noteForm(ctx: YearContext, line: ReportLine, close: () => void): Content {
  const { area, forget } = noteArea(line, `Why ${line.name} is off its plan`);
  // Both ways out of the form pass through here, so what noteArea holds for this line is dropped
  // before the editor closes.
  function end(): void {
    forget();
    close();
  }
  async function save(): Promise<void> {
    const text = area.value;
    // Blank text with no stored note leaves nothing to save, so the form just closes. Blank text
    // over a stored note goes on, since that is how a note is removed.
    if (!text.trim() && !line.variance_note) return end();
    // The note as it was when the form was drawn goes with the new text. If the save does not
    // succeed, the form stays open with what was typed, because neither forget nor close has run.
    if (!(await saved(bridge.budget2Note(ctx.mcId, ctx.fy, line.qzid, text, line.variance_note)))) return;
    end();
    // Comes after the form is closed, so that the reload draws the saved note and not the editor.
    // Blank text is reported as a removal.
    await sayAndReload(ctx, text.trim() ? NOTE_SAVED : 'Note removed');
  }
  return [area, row({}, button('Save the note', { onClick: save }), button('Cancel', { kind: 'quiet', onClick: end }))];
}

export function noteBox(ctx: YearContext, line: ReportLine): HTMLElement {
  const question = line.delta_minor > 0 ? 'Why is this line over?' : 'Why is this line off its plan?';
  const label = line.variance_note ? 'Change the note' : 'Write the note…';
  // The key joins the kind of editor and the line, which keeps this one apart from the rule editor
  // of the same line. The button to write appears only while notes are open; the text is shown
  // either way.
  const place = editorPlace(ctx, `note ${line.qzid}`, {
    show: (edit) => [...noteAsItStands(ctx, line), notesOpen(ctx) && row({}, button(label, { onClick: edit }))],
    form: (close) => noteForm(ctx, line, close),
  });
  return box(`${question} It goes in the owner report`, place);
}
