/** Has the core read the export, again after every change that the person makes to how. */
import { bridge } from '#pages/kit/bridge';
import type { ImportReadAnswer, ReadOverride } from '#shared/import/lines';
import type { ColumnMapping, Platform, ReadOptions } from '#shared/import/platforms';
import type { ImportPage } from '../context';

/** The last reading that was asked for, or the start of the import. */
let last: Promise<void> = Promise.resolve();

/** What is chosen while the file is being read comes after that, and goes by what it has brought. */
export function afterReading(work: () => Promise<void>): Promise<void> {
  last = last.then(work, work);
  return last;
}

async function read(
  page: ImportPage,
  path: string,
  override: ReadOverride,
  answers: Partial<ReadOptions>,
): Promise<void> {
  const answer = await page.run(() => bridge.importRead(path, override), 'Reading the file…');
  if (answer) Object.assign(page.state, { read: answer, answers });
  // Even without one, or a list would go on showing a choice that does not hold.
  page.paint();
}

export async function readExport(page: ImportPage, path: string | null | undefined): Promise<void> {
  if (path) await afterReading(() => read(page, path, {}, {}));
}

/**
 * Only what the person has said is sent as said: an order of dates that the core merely took for granted would
 * otherwise count as confirmed by a change of something else.
 */
function readAgain(
  page: ImportPage,
  { path }: ImportReadAnswer,
  change: (current: ImportReadAnswer) => Pick<ReadOverride, 'platform' | 'mapping'>,
  option: Partial<ReadOptions> = {},
): Promise<void> {
  return afterReading(async () => {
    const current = page.state.read;
    // Another file has taken its place, or the import has started.
    if (current?.path !== path) return;
    const answers = { ...page.state.answers, ...option };
    await read(page, path, { ...change(current), options: answers }, answers);
  });
}

/** The platform brings its own columns. */
export function readAsPlatform(page: ImportPage, answer: ImportReadAnswer, platform: Platform): Promise<void> {
  return readAgain(page, answer, () => ({ platform }));
}

export function readWithColumn(
  page: ImportPage,
  answer: ImportReadAnswer,
  name: keyof ColumnMapping,
  column: number | undefined,
): Promise<void> {
  return readAgain(page, answer, ({ platform, mapping }) => {
    const { [name]: _, ...others } = mapping;
    return { platform, mapping: column === undefined ? others : { ...others, [name]: column } };
  });
}

export function readWithOption(
  page: ImportPage,
  answer: ImportReadAnswer,
  option: Partial<ReadOptions>,
): Promise<void> {
  return readAgain(page, answer, ({ platform, mapping }) => ({ platform, mapping }), option);
}
