/** What the AI checks of documents have in common: a document's identity, and the way to the model. */
import { runMessage } from '#core/ai/messages';
import { servedModel } from '#core/ai/models';
import { storedOf } from '#core/ai/results';
import type { OnceTask } from '#core/ai/results/jobs';
import { type OnceKey, type Outcome, once } from '#core/ai/results/once';
import { isSha } from '#core/base/hash';
import { contentShaOfFile } from '#core/documents/consolidate/identity';
import type { DocumentRow } from '#core/documents/rows';
import { withCompany } from '#core/identity/company-context';
import { docKeyOf } from '#core/sharing/outbox/hooks/documents';

/** The error of a check that has no model to ask. The pages word it themselves. */
export const NO_API_KEY = 'no-api-key';

/** From this confidence on, the model's word is acted on. */
export const CONFIDENCE_MIN = 0.8;

export type DocumentFile = Pick<DocumentRow, 'content_sha256' | 'file_hash' | 'file_path'>;

interface Question {
  system: string;
  userText: string;
  files: string[];
  maxTokens: number;
  timeoutMs?: number;
}

/** The hash by which every device knows the document. Null when it has none and its file cannot be read. */
export function docShaFor(row: DocumentFile): string | null {
  const key = docKeyOf(row);
  return isSha(key) ? key : contentShaOfFile(row.file_path);
}

export function askReader({ files, ...question }: Question): Promise<string> {
  return runMessage({ ...question, task: 'reader', documents: files.map((filePath) => ({ filePath })) });
}

/** Runs a check unless a device of the company has done so, and shares its result. */
export function checkOnce<Out>(key: OnceKey, check: () => Promise<Out>): Promise<Outcome<Out>> {
  return withCompany(key.mcId, () => once(key, async () => ({ out: await check(), model: servedModel('reader') })));
}

/** Whether the gate has stopped asking after repeated failures. That says nothing about the document. */
export function isGivenUp(mcId: number, task: OnceTask, subject: string): boolean {
  return storedOf(mcId, task, subject).row?.state === 'failed:2';
}
