/** What the steps of an approval share: a field for a few sentences, and a call whose refusal is shown beside it. */
import { orRefusal } from '#pages/kit/answers';
import { markInvalid, textArea } from '#pages/kit/field';

const LONGEST_TEXT = 2000;

type ErrorLine = { show(sentence: string | null): void };
type Answer = { ok: true } | { ok: false; error: string };

export function wordsArea(placeholder: string, rows = 4): HTMLTextAreaElement {
  return textArea({ placeholder, rows, maxLength: LONGEST_TEXT });
}

/** The trimmed text; when there is none, the sentence is shown and the field marked. */
export function requiredWords(area: HTMLTextAreaElement, error: ErrorLine, sentence: string): string {
  const words = area.value.trim();
  if (!words) {
    error.show(sentence);
    markInvalid(area, () => error.show(null));
  }
  return words;
}

/** The answer to a call that was granted. A refusal or a failure is shown in the error line, and answers null. */
export async function granted<Given extends Answer>(
  error: ErrorLine,
  call: Promise<Given>,
): Promise<Extract<Given, { ok: true }> | null> {
  error.show(null);
  const answer = await orRefusal(call);
  if (isGranted<Given>(answer)) return answer;
  if (!answer.ok) error.show(answer.error);
  return null;
}

function isGranted<Given extends Answer>(answer: Given | Answer): answer is Extract<Given, { ok: true }> {
  return answer.ok;
}
