/** Has the core read the export, again after every change that the person makes to how. */
import { bridge } from '#pages/kit/bridge';
import type { ImportReadAnswer, ReadOverride } from '#shared/import/lines';
import type { ColumnMapping, Platform, ReadOptions } from '#shared/import/platforms';
import type { ImportPage } from '../context';

async function read(
  page: ImportPage,
  path: string,
  override: ReadOverride,
  answers: Partial<ReadOptions>,
): Promise<void> {
  const answer = await page.run(() => bridge.importRead(path, override), 'Reading the file…');
  if (!answer) return;
  Object.assign(page.state, { read: answer, answers });
  page.paint();
}

export async function readExport(page: ImportPage, path: string | null | undefined): Promise<void> {
  if (path) await read(page, path, {}, {});
}

/**
 * Only what the person has said is sent as said: an order of dates that the core merely took for granted would
 * otherwise count as confirmed by a change of something else.
 */
async function readAgain(
  page: ImportPage,
  { path }: ImportReadAnswer,
  change: Pick<ReadOverride, 'platform' | 'mapping'>,
  answers = page.state.answers,
): Promise<void> {
  await read(page, path, { ...change, options: answers }, answers);
}

/** The platform brings its own columns. */
export function readAsPlatform(page: ImportPage, answer: ImportReadAnswer, platform: Platform): Promise<void> {
  return readAgain(page, answer, { platform });
}

export function readWithColumns(page: ImportPage, answer: ImportReadAnswer, mapping: ColumnMapping): Promise<void> {
  return readAgain(page, answer, { platform: answer.platform, mapping });
}

export function readWithOption(
  page: ImportPage,
  answer: ImportReadAnswer,
  option: Partial<ReadOptions>,
): Promise<void> {
  const { platform, mapping } = answer;
  return readAgain(page, answer, { platform, mapping }, { ...page.state.answers, ...option });
}
