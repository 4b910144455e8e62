/** The side sheet that edits the yacht's season windows. */
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { field, textInput } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { errorLine } from '#pages/kit/sheets/card';
import { strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { PATTERNS } from '#shared/budget/plan/patterns';
import type { Season } from '#shared/budget/plan/records';
import { md } from '#shared/budget/words/formats';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { pad2 } from '#shared/days';
import { joinPresent } from '#shared/text';
import type { YearContext } from '../frame/context';
import { windowReports } from '../frame/kept-reads';
import { openAside } from '../frame/side-panel';
import { note } from '../parts/text';
import { screenMoney0 } from '../words/money';
import { seasonLabel, seasonList } from '../words/seasons';
import { editorWords, mayEdit } from './rights';
import {
  complaintOf,
  emptyWindow,
  isSameList,
  MOST_SEASONS,
  seasonName,
  typedMonthDay,
  windowWords,
} from './season-list';

const SAMPLE = PATTERNS.two_seasons.seasons;

export function openSeasons(ctx: YearContext): void {
  openAside(ctx, { kind: 'sheet', title: 'Seasons', build: (body, close) => buildSeasons(ctx, body, close) });
}

/**
 * The rows write straight into the objects in windows, while saved stays as the baseline that
 * check compares with and send passes on. The two lists must therefore not share season objects,
 * or an edit would change both and never show as a change.
 */
function buildSeasons(ctx: YearContext, body: HTMLElement, close: () => void): void {
  const { mcId, fy } = ctx;
  const saved = seasonList(ctx);
  let windows = seasonList(ctx);
  const count = strong();
  const rows = stack({ gap: 3 });
  const [room, state] = [note(), note()];
  const error = errorLine();
  // The length is read before the list grows, so it is the index of the new row: with two windows,
  // the new one is at index 2 and its name field gets the focus.
  const add = button('Add a window', { onClick: () => setWindows([...windows, emptyWindow(windows)], windows.length) });
  const save = button('Save seasons', { kind: 'primary', onClick: send });

  // Brings the count, the notes, both buttons and the error into line with windows. It has to run
  // after every edit, since the rows change their window without telling anything else. Save stays
  // enabled while the list has a complaint; the complaint is shown here and send refuses it.
  function check(): void {
    const hasChanged = !isSameList(windows, saved);
    const free = MOST_SEASONS - windows.length;
    fill(count, `${ctx.label} · ${windows.length} of ${MOST_SEASONS}`);
    fill(room, free > 0 ? `${free} more can be added` : 'Four windows: none more can be added.');
    const onSaving = 'Saved through this Mac’s log; every app reads the new windows after one sync.';
    fill(state, hasChanged ? onSaving : WORDS_0250.edit.nothing_changed);
    add.disabled = free <= 0;
    save.disabled = !hasChanged || !mayEdit(ctx);
    error.show(hasChanged ? complaintOf(windows) : null);
  }

  // Replaces the whole list and builds every row anew, so numbers and remove handlers match the
  // new positions. Typing calls only check, because a rebuild would take away the field in use.
  function setWindows(list: Season[], focused?: number): void {
    windows = list;
    // Focus moves to the row before the removed one, or to the new first row when the first was
    // removed. With no row left, the lookup below finds no input and the Add button takes the
    // focus.
    const remove = (index: number) => setWindows(windows.toSpliced(index, 1), Math.max(0, index - 1));
    fill(
      rows,
      windows.map((window, index) => windowRow(window, index + 1, check, () => remove(index))),
    );
    check();
    if (focused !== undefined) (rows.children[focused]?.querySelector('input') ?? add).focus();
  }

  // A list with a complaint goes back to check and is not sent. A refusal by the bridge shows in
  // the sheet, which stays open with the edits in it. The sheet closes and the page reloads only
  // after a successful answer.
  async function send(): Promise<void> {
    if (complaintOf(windows)) return check();
    const answer = await bridge.b0250Seasons(mcId, fy, windows, saved);
    if (!answer.ok) return error.show(answer.error);
    close();
    toast('Seasons saved');
    await ctx.reload();
  }

  // The first call has no focus index, so opening the sheet fills the rows and sets the buttons
  // without moving the focus.
  setWindows(windows);
  fill(
    body,
    note(joinPresent(['Calendar', editorWords(ctx)])),
    seasonFigures(ctx),
    count,
    rows,
    row({ gap: 3 }, add, room),
    sampleBox(fy, () => setWindows(SAMPLE.map((season) => ({ ...season })))),
    error,
    row({ justify: 'end' }, button('Cancel', { onClick: close }), save),
    state,
  );
}

/** What a season is, and once it is known, what the year's money comes to in and out of season. */
function seasonFigures(ctx: YearContext): HTMLElement {
  const words =
    'A season is a window of dates repeated every year. Up to 4 windows; two windows may not overlap. The ribbon shades them and the overview’s season filter uses them';
  const introduction = note(`${words}.`);
  if (seasonList(ctx).length === 0) return introduction;
  const [label, ccy, fy] = [seasonLabel(ctx, 'season'), ctx.ccy(), ctx.fy];
  // The introduction is returned at once and filled again when the reports arrive, so the sheet
  // does not wait for them. With no seasons the function has already returned, and no reports are
  // asked for.
  windowReports(ctx).then(
    (reports) => {
      const projected = (token: 'season' | 'off') => screenMoney0(reports[token].totals.projected_minor, ccy);
      fill(introduction, `${words} (${label} ${projected('season')} · off-season ${projected('off')} in ${fy}).`);
    },
    // The introduction is whole without its figures.
    () => {},
  );
  return introduction;
}

/**
 * Edits window in place: each field writes its value first and then calls onChange, which reads
 * the same object through the list. The caller must hand in objects it owns, which is why the
 * sample is copied before it is used.
 */
function windowRow(window: Season, number: number, onChange: () => void, onRemove: () => void): HTMLElement {
  const name = textInput({
    label: `Window ${number} name`,
    placeholder: 'Med season',
    value: window.label,
    onInput(value) {
      window.label = value;
      onChange();
    },
  });
  function dayField(bound: 'from' | 'to', title: string, placeholder: string): HTMLElement {
    const input = textInput({
      label: `Window ${number} ${bound}`,
      placeholder,
      value: window[bound] && md(window[bound]),
    });
    // Read at every key, so that Save is ready without leaving the field; judged only on leaving it.
    input.addEventListener('input', () => {
      // Text that is not a day stores an empty bound, not the last good one, so complaintOf holds
      // back the save until the field can be read again.
      window[bound] = typedMonthDay(input.value);
      onChange();
    });
    input.addEventListener('change', () => {
      input.setAttribute('aria-invalid', String(!window[bound]));
      // A day that was understood is rewritten in the usual form, so "1/4" becomes "1 Apr". Text
      // that was not understood stays as typed, for the person to correct.
      if (window[bound]) input.value = md(window[bound]);
    });
    return field(title, input);
  }
  return el(
    'div',
    { class: 'b2-season' },
    el('span', { class: 'k-muted' }, String(number)),
    field('Name', name),
    dayField('from', 'From', '1 Apr'),
    dayField('to', 'To', '31 Oct'),
    linkButton('Remove', onRemove, { attributes: { 'aria-label': `Remove window ${number}` } }),
  );
}

function sampleBox(fy: number, onUse: () => void): HTMLElement {
  const wrapping = SAMPLE.find(({ from, to }) => from > to);
  // The remainder keeps the second year at two digits: 2026 gives "2026/27", and 2099 gives
  // "2099/00".
  const years = `${fy}/${pad2((fy + 1) % 100)}`;
  return stack(
    { gap: 1, align: 'start', class: 'b2-box' },
    strong(`Sample · ${WORDS_0250.seasons.patterns.two_seasons}`),
    SAMPLE.map((season, index) => el('span', {}, `${index + 1} ${season.label} · ${windowWords(season)}`)),
    wrapping &&
      note(`The ${seasonName(wrapping)} window crosses the year end; the filter reads it as “Season ${years}”.`),
    linkButton('Use this sample', onUse),
  );
}
