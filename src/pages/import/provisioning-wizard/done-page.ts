/** What the import has brought in. */
import { button } from '#pages/kit/button';
import { card, figure } from '#pages/kit/card';
import type { Content } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { grid, row, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { muted, strong } from '#pages/kit/text';
import { localParts } from '#pages/provisioning/words/time';
import { nowIso } from '#shared/clock';
import { joinPresent } from '#shared/text';
import { dateLong } from '#shared/written-days';
import { localZone, zoneCity } from '#shared/zones';
import { categoriesInForce, startOver, type Wizard } from './state';
import { type Checked, doneWords, KINDS } from './words';

const APPLIED = 'Import applied exactly the last check.';
/** Opening stock is the one list that does bring counts. */
const COUNTS_STAY = ' Stock is not counted by an import: places keep their counts.';

/**
 * Builds the first line of the page, such as a long date, then the time with the zone's city, then
 * the yacht's label.
 */
function nowWords({ label }: Wizard): string {
  const zone = localZone();
  // Read once, so that the day and the clock time come from the same instant, even at midnight.
  const now = nowIso();
  return joinPresent([dateLong(now, zone), `${localParts(now, zone).time} ${zoneCity(zone)}`, label]);
}

/**
 * Answers a list of parts, which the caller spreads into the page after the stepper. The card of
 * mapped categories is `false` in that list when no category was mapped.
 */
export function donePage(wizard: Wizard, done: Checked, draw: () => void): Content {
  const { kind, file, answer } = wizard;
  const { title, text } = KINDS[kind];
  const header = file?.header ?? [];
  const categories = categoriesInForce(wizard);
  // `answer` is still the check that was applied, because an import that succeeds sets `done` and
  // leaves `answer` alone. The columns and the category names are read from that check, the
  // numbers of lines from `done`.
  const { tiles, mapped } = doneWords({ kind, done, check: answer ?? done, header, categories });
  // Empties the same wizard object and then draws it, since `startOver` changes the state but
  // shows nothing. The yacht and the kind of list are not among the values it resets, so the next
  // import begins with both as they were.
  const back = () => {
    startOver(wizard);
    draw();
  };
  return [
    muted(nowWords(wizard)),
    stack(
      { gap: 1 },
      strong(`${file?.name ?? 'The file'} imported · ${done.summary}`),
      muted(`${APPLIED}${kind === 'stock' ? '' : COUNTS_STAY}`),
    ),
    card(
      { title: 'Imported' },
      grid(
        { columns: 3, gap: 4 },
        tiles.map(({ label, value, sub }) => figure({ label, value, note: sub })),
      ),
      keyValues([
        ['File', file?.name],
        ['What', joinPresent([title, text])],
      ]),
    ),
    mapped.length > 0 &&
      card(
        { title: `Categories mapped · ${mapped.length}` },
        list(
          mapped.map(({ text: word, name }) =>
            listRow({
              title: `“${word}”`,
              subtitle: 'category in the file',
              end: stack({ gap: 0, align: 'end' }, name, muted('Tolvik category')),
            }),
          ),
        ),
        muted('Every line whose category was one of these took the category chosen for it.'),
      ),
    row({}, button('‹ Import', { onClick: back })),
  ];
}
