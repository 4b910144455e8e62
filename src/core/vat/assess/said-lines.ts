/**
 * What a person said of a document's lines. Each is stored with what the line was, because a new reading may split lines or
 * merge them, and another line then stands in its place.
 */
import { sumBy } from '#shared/collections';
import { isOneOf, parseJson, record, recordOrNull, text } from '#shared/values';
import { abs } from '../amounts';
import type { FiscalDocument } from '../document';
import { type BuiltLine, buildLines } from '../lines/build';
import { type KnownNature, NATURES } from '../natures';

function markOf({ line, net }: BuiltLine, amount = net): string {
  const words = (line.description ?? '').toLowerCase().replace(/\s+/g, ' ').trim();
  return `${words}|${amount.toFixed(2)}`;
}

const wordsOf = (mark: string) => mark.slice(0, mark.lastIndexOf('|'));

/** Another reading may word a line otherwise, "Diesel" as "Diesel fuel, 80 l", or name one that had no words. */
function isReworded(mark: string, other: string): boolean {
  const longWords = (each: string): string[] => each.match(/\p{L}{3,}/gu) ?? [];
  const amountOf = (each: string) => each.slice(each.lastIndexOf('|'));
  const isNamedNow = mark.startsWith('|') || other.startsWith('|');
  const sharesWord = longWords(mark).some((word) => longWords(other).includes(word));
  return amountOf(mark) === amountOf(other) && (isNamedNow || sharesWord);
}

/** The natures as they are stored; null when there are none. */
export function storedNatures(natures: unknown, document: FiscalDocument): string | null {
  const said = record(natures);
  if (Object.keys(said).length === 0) return null;
  const lines = buildLines(document).filter(({ index }) => index in said);
  return JSON.stringify({ ...said, lines: Object.fromEntries(lines.map((line) => [line.index, markOf(line)])) });
}

/** By the document's lines as they are now. Natures come from other devices too: one that this release does not know is passed over. */
export function naturesNow(stored: string | null, document: FiscalDocument): Record<number, KnownNature> | undefined {
  const said = recordOrNull(parseJson(stored));
  if (!said) return undefined;
  const marks = record(said.lines);
  const lines = buildLines(document);
  // With its VAT too, which was not always told from a rate.
  const wholes = [sumBy(lines, ({ net }) => net), abs(document.total)].map((amount) => `|${amount.toFixed(2)}`);
  const indexNow = (index: string) => {
    if (!(index in marks)) return [Number(index)];
    const mark = text(marks[index]);
    const own = (isIt: (line: BuiltLine) => boolean) => {
      const found = lines.filter(isIt).map((line) => line.index);
      return found.includes(Number(index)) ? [Number(index)] : found.slice(0, 1);
    };
    // Of a line that was less a discount, its item's own amount may have been kept.
    const alike = own((line) => markOf(line) === mark || markOf(line, abs(line.line.total)) === mark);
    if (alike.length > 0) return alike;
    const reworded = lines.filter((line) => isReworded(markOf(line), mark)).map((line) => line.index);
    if (reworded.length === 1) return reworded;
    // It was said of one line that stood for all of them.
    if (wholes.some((whole) => mark.endsWith(whole))) return lines.map((line) => line.index);
    // What it was is told by its words, whatever it is found to cost.
    return own((line) => wordsOf(markOf(line)) === wordsOf(mark));
  };
  return Object.fromEntries(
    Object.entries(said).flatMap(([index, nature]) =>
      isOneOf(nature, NATURES) ? indexNow(index).map((now) => [now, nature] as const) : [],
    ),
  );
}
