/** The document reader: one PDF or photo in, one validated reading out. It keeps nothing. */

import { aiFailureWords, ClaudeError } from '#core/ai/errors';
import { runMessage } from '#core/ai/messages';
import { errorText } from '#shared/errors';
import { neededObjectIn } from '../answers';
import { SYSTEM_PROMPT, userPrompt } from './prompt';
import type { ParsedDocument } from './record';
import { validate } from './validate';

const MAX_ANSWER_TOKENS = 8192;

export async function parseInvoiceFile(filePath: string): Promise<ParsedDocument> {
  const answer = await runMessage({
    system: SYSTEM_PROMPT,
    userText: userPrompt(),
    documents: [{ filePath }],
    task: 'reader',
    maxTokens: MAX_ANSWER_TOKENS,
    temperature: 0,
  });
  return validate(neededObjectIn(answer, 'Parser returned no JSON object'));
}

/** A failed reading, with a sentence for the person as its message. */
export function plainReadingError(error: unknown): Error {
  const message = errorText(error);
  const reworded = (sentence: string): Error => new Error(sentence, { cause: error });
  if (/unsupported file type/i.test(message)) {
    return reworded('Tolvik reads PDFs and photos (PNG, JPEG, WebP) — this file is neither.');
  }
  if (error instanceof ClaudeError) return reworded(aiFailureWords(error.status, message));
  if (/unexpected token|json/i.test(message)) {
    return reworded('Tolvik could not make sense of this document — try a clearer copy, or add its figures by hand.');
  }
  return error instanceof Error ? error : new Error(message);
}
