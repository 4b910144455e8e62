/** The document reader: one PDF or photo in, one validated reading out. It keeps nothing. */

import { aiFailureWords, ClaudeError } from '#core/ai/errors';
import { runMessageRich } from '#core/ai/messages';
import { MINUTE_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { neededObjectIn } from '../answers';
import { SYSTEM_PROMPT, userPrompt } from './prompt';
import type { ParsedDocument } from './record';
import { validate } from './validate';

const MAX_ANSWER_TOKENS = 8192;
/** The longest answer takes two minutes to write. */
const TIMEOUT_MS = 4 * MINUTE_MS;
/** The VAT of each rate is enough for a return. */
const WITHOUT_LINES =
  '- This document has more lines than fit into the answer: leave lineItems empty, and give vatLines one entry per VAT rate.';

export async function parseInvoiceFile(filePath: string): Promise<ParsedDocument> {
  const ask = (userText: string) =>
    runMessageRich({
      system: SYSTEM_PROMPT,
      userText,
      documents: [{ filePath }],
      task: 'reader',
      maxTokens: MAX_ANSWER_TOKENS,
      temperature: 0,
      timeoutMs: TIMEOUT_MS,
    });
  const whole = await ask(userPrompt());
  // A yacht's provisions easily fill hundreds of lines.
  const { text } = whole.isCut ? await ask(`${userPrompt()}\n${WITHOUT_LINES}`) : whole;
  return validate(neededObjectIn(text, 'Parser returned no JSON object'));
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
