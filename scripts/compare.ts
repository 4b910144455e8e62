/**
 * `npm run compare -- COMMIT` puts the same inputs through the code of that commit and through this tree as it stands. It prints each kind
 * of difference with a count and one example, for a person to judge. "Worse" and "better" only say what the inputs know of the answer.
 * `npm run compare -- COMMIT names slips` asks only about these.
 */
import { execFileSync, fork, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { unique } from '#shared/collections';
import type { Answer } from '../bench/compare/answer';
import { ROOT } from './lib/bundle';

/** Files of `bench/compare`. */
const INPUTS = ['names', 'slips', 'earlier', 'company'];
const VERDICTS = ['worse', 'other', 'better'] as const;
const MOST_BYTES = 2 ** 30;

/** Git says itself why it has none. */
function filesOf(commit: string): Buffer {
  const { status, stdout } = spawnSync('git', ['archive', commit], {
    cwd: ROOT,
    stdio: ['ignore', 'pipe', 'inherit'],
    maxBuffer: MOST_BYTES,
  });
  return status === 0 ? stdout : process.exit(2);
}

/** What makes the inputs is taken from here, so that both versions are asked the same. The packages are nearly those of today. */
function checkOut(files: Buffer, folder: string): void {
  mkdirSync(folder);
  execFileSync('tar', ['-x', '-C', folder], { input: files });
  symlinkSync(join(ROOT, 'node_modules'), join(folder, 'node_modules'), 'junction');
  cpSync(join(ROOT, 'bench'), join(folder, 'bench'), { recursive: true });
}

/** Or why that version has none, as where a function that is asked isn't there yet. */
async function answersOf(tree: string, inputs: string, folder: string): Promise<Answer[] | string> {
  const child = fork(join(tree, 'bench/compare/process.ts'), [inputs, folder], {
    cwd: tree,
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
  });
  let answers: Answer[] | null = null;
  child.once('message', (message: Answer[]) => {
    answers = message;
  });
  const [said] = await Promise.all([child.stderr && text(child.stderr), once(child, 'close')]);
  return answers ?? /^\w*Error.*/m.exec(said ?? '')?.[0] ?? 'it did not run to its end';
}

/** An answer that was another one before. */
interface Difference extends Answer {
  was: string;
}

interface Kind extends Difference {
  count: number;
}

function verdictOf({ right, was, says }: Difference): (typeof VERDICTS)[number] {
  if (right === was) return 'worse';
  return right === says ? 'better' : 'other';
}

/**
 * What shows in an input also shows where more is special about it. So those with the least come first, and each takes in the others
 * that have all of that and more.
 */
function kindsOf(differences: readonly Difference[]): Kind[] {
  const kinds: Kind[] = [];
  for (const difference of differences.toSorted((one, other) => one.madeOf.length - other.madeOf.length)) {
    const { was, says, right, madeOf } = difference;
    const isAlike = (kind: Kind) => kind.was === was && kind.says === says && kind.right === right;
    const known = kinds.find((kind) => isAlike(kind) && kind.madeOf.every((part) => madeOf.includes(part)));
    if (known) known.count++;
    else kinds.push({ ...difference, count: 1 });
  }
  const rank = (kind: Kind) => VERDICTS.indexOf(verdictOf(kind));
  return kinds.sort((one, other) => rank(one) - rank(other) || other.count - one.count);
}

function linesOf(kind: Kind): string[] {
  const { was, says, madeOf, input, count } = kind;
  const heading = `  ${verdictOf(kind).padEnd(6)} ${`${count}×`.padStart(5)}  `;
  return [`${heading}${was} → ${says}: ${madeOf.join(' + ') || 'ordinary ones'}`, ' '.repeat(heading.length) + input];
}

function reportOn(question: string, before: readonly Answer[], now: readonly Answer[]): string[] {
  if (before.length !== now.length) {
    return [`\n  ${question} Left out, as ${now.length > 0 ? 'the commit' : 'this tree'} can’t answer it.`];
  }
  const differences = now.flatMap((answer, index): Difference[] => {
    const was = before[index]?.says ?? '';
    return was === answer.says ? [] : [{ ...answer, was }];
  });
  const count = `${differences.length} of ${now.length} answers differ.`;
  return [`\n  ${question} ${count}`, ...kindsOf(differences).flatMap(linesOf)];
}

function report(before: readonly Answer[], now: readonly Answer[]): string[] {
  const questions = unique([...now, ...before].map(({ question }) => question));
  const to = (question: string, answers: readonly Answer[]) => answers.filter((each) => each.question === question);
  return questions.flatMap((question) => reportOn(question, to(question, before), to(question, now)));
}

async function compare(inputs: string, before: string, folder: string): Promise<string> {
  const [was, is] = await Promise.all([
    answersOf(before, inputs, join(folder, `${inputs}-before`)),
    answersOf(ROOT, inputs, join(folder, `${inputs}-now`)),
  ]);
  if (typeof is === 'string') return `\n${inputs}: left out, as this tree can’t answer. ${is}`;
  if (typeof was === 'string') return `\n${inputs}: left out, as the commit can’t answer. ${was}`;
  return [`\n${inputs}`, ...report(was, is)].join('\n');
}

const [commit, ...asked] = process.argv.slice(2);
if (!commit || asked.some((name) => !INPUTS.includes(name))) {
  console.error(`Name a commit to compare with, and perhaps some of these: ${INPUTS.join(', ')}.`);
  process.exit(2);
}
const files = filesOf(commit);
const folder = mkdtempSync(join(tmpdir(), 'thistlecomb-compare-'));
try {
  const before = join(folder, 'before');
  checkOut(files, before);
  const reports = await Promise.all(
    (asked.length > 0 ? asked : INPUTS).map((inputs) => compare(inputs, before, folder)),
  );
  console.log(reports.join('\n'));
} finally {
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
}
