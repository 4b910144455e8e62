/** Which files of a folder belong to which lines, by their names alone. */
import { basename, extname } from 'node:path';
import type { Steps } from '#core/base/steps';
import { groupsOf } from '#shared/collections';
import type { ImportLine } from '#shared/import/lines';
import { mayBeOneSupplier } from '#shared/supplier-names';
import { flat, normNumber } from './numbers';

export interface FileMatch {
  /** The line's. */
  index: number;
  path: string;
  why: string;
}

const LEAST_ID = 4;
const LEAST_NUMBER = 3;

/** The forms of a file's name that the rules search. */
interface NamedFile {
  stem: string;
  flatStem: string;
  number: string;
  /** Its numbers, each for itself. */
  figures: string[];
  /** With a point wherever an amount could have its decimal mark. */
  amounts: string;
  words: string;
}

interface NamedLine {
  line: ImportLine;
  stem: string;
  id: string;
  number: string;
  amount: string;
}

/** The file's name without its folder and extension, in lower case. A Mac may write "č" as two characters. */
function stemOf(path: string): string {
  return basename(path, extname(path)).normalize().toLowerCase();
}

function namedFile(path: string): NamedFile {
  const stem = stemOf(path);
  return {
    stem,
    flatStem: flat(stem),
    number: normNumber(stem),
    figures: (stem.match(/\d+/g) ?? []).map(normNumber),
    amounts: stem.replace(/[,_-]/g, '.'),
    words: stem.replace(/[_.-]+/g, ' '),
  };
}

function namedLine(line: ImportLine): NamedLine {
  return {
    line,
    stem: stemOf(line.fileName ?? ''),
    id: flat(line.externalId),
    number: normNumber(line.number),
    amount: line.total && line.total > 0 ? line.total.toFixed(2) : '',
  };
}

function amountWords({ line, amount }: NamedLine, file: NamedFile): string | null {
  if (!amount || !file.amounts.includes(amount)) return null;
  const { date, supplier } = line;
  if (date && (file.stem.includes(date) || file.flatStem.includes(flat(date)))) return 'by its amount and date';
  return mayBeOneSupplier(supplier, file.words) ? 'by its amount and supplier' : null;
}

/** A part that is no piece of a longer number: "612" doesn't stand in "IMG_20260612". */
function holds({ figures }: NamedFile, name: string, part: string): boolean {
  if (figures.includes(part)) return true;
  return name.includes(part) && new RegExp(`(?<!\\d(?=\\d))${part}(?!(?<=\\d)\\d)`).test(name);
}

/** The surest first. Each answers why the file is the line's, or null. */
const RULES: readonly ((line: NamedLine, file: NamedFile) => string | null)[] = [
  ({ stem }, file) => (stem && stem === file.stem ? 'by its file name' : null),
  ({ id }, file) => (id.length >= LEAST_ID && holds(file, file.flatStem, id) ? 'by its id in the file name' : null),
  ({ line, number }, file) =>
    number.length >= LEAST_NUMBER && holds(file, file.number, number) ? `by its number (${line.number})` : null,
  amountWords,
];

/** The file's one line by the surest rule that finds any; null when that rule finds several. */
function proposalOf(path: string, lines: readonly NamedLine[]): (FileMatch & { rank: number }) | null {
  const file = namedFile(path);
  for (const [rank, rule] of RULES.entries()) {
    const hits = lines.flatMap((named) => {
      const why = rule(named, file);
      return why ? { index: named.line.index, path, why, rank } : [];
    });
    if (hits.length > 0) return hits.length === 1 ? (hits[0] ?? null) : null;
  }
  return null;
}

/** A file goes to a line only when neither has another that fits as well. */
export function* matchFilesToLines(paths: readonly string[], lines: readonly ImportLine[]): Steps<FileMatch[]> {
  const named = lines.map(namedLine);
  const proposals: (FileMatch & { rank: number })[] = [];
  for (const path of paths) {
    const proposal = proposalOf(path, named);
    if (proposal) proposals.push(proposal);
    yield;
  }
  const matches = groupsOf(proposals, ({ index }) => [String(index)]).flatMap((rivals): FileMatch[] => {
    const surest = Math.min(...rivals.map(({ rank }) => rank));
    const [best, another] = rivals.filter(({ rank }) => rank === surest);
    return best && !another ? [{ index: best.index, path: best.path, why: best.why }] : [];
  });
  return matches.sort((one, other) => one.index - other.index);
}
