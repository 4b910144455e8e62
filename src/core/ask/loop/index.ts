/** Answers one question about one company. The model chooses what to show, and the core computes it. */
import { isConfigured } from '#core/ai/credentials';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { mayRead } from '#core/identity/access';
import { withCompany } from '#core/identity/company-context';
import { isYetToArrive } from '#core/sharing/arrival';
import { getOrThrow } from '#core/store/managed-clients';
import { DOCUMENT_QUESTION, NOT_SET_UP, WENT_WRONG } from '#shared/ask-words';
import { localDay } from '#shared/days';
import { errorText } from '#shared/errors';
import { plural } from '#shared/text';
import { record, text, textOrNull } from '#shared/values';
import { validateAnswer } from '../answer';
import { type AskAnswer, type AskErrorCode, answerText, blankAnswer, errorAnswer } from '../answer/record';
import { type AttachmentReading, readAttachment } from '../attachments';
import { chatExists, chatMessages, type Message, monthSpendUsd, newChat, saveMessage, setTitle } from '../chats';
import { type AskCoverage, coverage, factsBlock } from '../facts';
import { contextOf, readPromptly } from '../records';
import { roleRefusal, runTool, stepFor, WRITING } from '../tools';
import { companyName } from '../welcome';
import { AskRefusal, Conversation } from './conversation';

export interface AskInput {
  question: string;
  chatId?: string | null;
  /** The path of a document to ask about. */
  attachment?: string | null;
}

/**
 * One object is shared through the whole run. `converse` writes the new chat's id into it, and the
 * error paths read it from there.
 */
interface Asking {
  mcId: number;
  question: string;
  /** Empty until the question has a chat. */
  chatId: string;
  attachment: string | null;
  progress(step: string): void;
}

/**
 * Tested before a question starts, not during it: at 49.90 a question still runs in full and may
 * end above the cap.
 */
const MONTHLY_CAP_USD = 50;
const MAX_QUESTION = 2000;
const RECAP_MESSAGES = 4;
const MAX_RECAP_ANSWER = 700;
/**
 * Cuts the joined entries at their end. Four questions of 100 characters with full 700-character
 * answers come to 3234, so the last 234 are lost.
 */
const MAX_RECAP = 3000;

/**
 * Holds the companies with a question under way. Each company has one at a time, while different
 * companies do not block each other.
 */
const busy = perRun(() => new Set<number>());

function recapOf(earlier: readonly Message[]): string {
  if (earlier.length === 0) return '';
  const entries = earlier.map(({ question, answer }) => {
    return `Q: ${question}\nA: ${answer ? answerText(answer).slice(0, MAX_RECAP_ANSWER) : '(no answer)'}`;
  });
  return `EARLIER IN THIS CHAT (for follow-ups):\n${entries.join('\n\n').slice(0, MAX_RECAP)}\n\n`;
}

function userText(question: string, earlier: readonly Message[], attached: AttachmentReading | null): string {
  const document = attached
    ? `ATTACHED DOCUMENT "${attached.name}" (as the reader read it):\n${JSON.stringify(attached.reading)}\n\n`
    : '';
  // The question comes last, after what it may refer to. With no earlier messages and no document,
  // the text is the question line alone.
  return `${recapOf(earlier)}${document}QUESTION: ${question}`;
}

/**
 * Throws AskRefusal, which `answer` turns into a stored code and sentence. It runs before any
 * reading, so a refused question costs nothing.
 */
function assertMayAsk(mcId: number): void {
  if (isYetToArrive(mcId)) {
    const sentence = `${companyName(mcId)} is still arriving on this Mac. Ask again once it is here.`;
    throw new AskRefusal('failed', sentence);
  }
  if (!isConfigured()) throw new AskRefusal('not-set-up', NOT_SET_UP);
  if (monthSpendUsd() >= MONTHLY_CAP_USD) {
    const sentence = 'Ask Tolvik has used this month’s reading allowance on this Mac. It starts again on the 1st.';
    throw new AskRefusal('cap', sentence);
  }
}

async function attachedDocument({ mcId, attachment, progress }: Asking): Promise<AttachmentReading | null> {
  if (!attachment) return null;
  progress('Reading the document you attached…');
  try {
    return await readAttachment(mcId, attachment);
  } catch (error) {
    // Turned into an AskRefusal so that the reader sees what went wrong with the document. Any
    // other error would end as the general WENT_WRONG sentence.
    throw new AskRefusal('failed', errorText(error, 200) || 'That document could not be read.');
  }
}

async function converse(asking: Asking, covered: AskCoverage): Promise<AskAnswer> {
  const { mcId, question, progress } = asking;
  assertMayAsk(mcId);
  progress(`Reading ${plural(covered.lines, 'line')}…`);
  const context = await contextOf(mcId);
  const facts = await readPromptly(factsBlock(context, companyName(mcId), localDay(), covered));
  const attached = await attachedDocument(asking);
  // An empty id and one this company does not have both lead to a new chat. It is made only after
  // the document was read, so a failure there leaves no empty chat behind.
  if (!chatExists(mcId, asking.chatId)) asking.chatId = newChat(getOrThrow(mcId).id, question);
  // The present question is not among these, since it is saved only at the very end.
  const earlier = chatMessages(mcId, asking.chatId, RECAP_MESSAGES);

  const conversation = new Conversation(facts, userText(question, earlier, attached));
  // What comes back is whatever the model wrote, of type unknown. Nothing of it is shown or saved
  // until `validateAnswer` has been through it.
  const proposed = await conversation.hold((name, input) => {
    progress(stepFor(name, input, covered.lines));
    return runTool(context, name, input);
  });
  progress(WRITING);
  const { title, ...checked } = await validateAnswer(context, proposed);
  // A company that was removed meanwhile leaves nothing behind.
  getOrThrow(mcId);
  // Only a chat without saved messages takes the title, so follow-up questions do not rename it.
  if (title && earlier.length === 0) setTitle(asking.chatId, title);
  // The checked fields come second and so replace the blank ones of the same name.
  const result = { ...blankAnswer(asking.chatId, question, covered, attached?.name), ...checked };
  return { ...result, messageId: saveMessage(mcId, result, conversation.usage(), conversation.usd) };
}

async function answer(asking: Asking): Promise<AskAnswer> {
  // Stands outside the try because the refusal below needs `covered`. A failure here goes up to
  // `askQuery`.
  const covered = await coverage(getOrThrow(asking.mcId).id);
  try {
    return await converse(asking, covered);
  } catch (error) {
    // Only refusals have a sentence fit to show. Everything else goes up to `askQuery`, which logs
    // it.
    if (!(error instanceof AskRefusal)) throw error;
    return errorAnswer(asking.chatId, asking.question, error.code, error.message, covered);
  }
}

/** Never rejects: a failure is an answer with an error code and one sentence. */
export async function askQuery(mcId: number, input: unknown, progress: Asking['progress']): Promise<AskAnswer> {
  const given = record(input);
  const attachment = textOrNull(given.attachment) || null;
  // Blanks go before the cut, so they do not use up the 2000 characters. A document sent without
  // words gets a standard question, and with neither the answer is 'empty'.
  const question = text(given.question).trim().slice(0, MAX_QUESTION) || (attachment ? DOCUMENT_QUESTION : '');
  if (!question) return errorAnswer('', '', 'empty', 'Ask a question about the company.');
  const asking = { mcId, question, chatId: textOrNull(given.chatId) ?? '', attachment, progress };
  // Reads the chat id when called, not when defined, so a failure after `converse` has made a chat
  // still names that chat.
  const refuse = (code: AskErrorCode, sentence: string) => errorAnswer(asking.chatId, question, code, sentence);
  if (!mayRead(mcId, 'txn.read')) return refuse('failed', roleRefusal('its transactions'));

  const running = busy();
  // No await stands between this test and the add, so two questions cannot both get through. It
  // returns before the try, so a refused question does not clear the mark of the running one.
  if (running.has(mcId)) return refuse('busy', 'Tolvik is still answering the last question — one moment.');
  running.add(mcId);
  try {
    // Without the await, the finally would free the company while the answer was still being
    // written, and the catch would miss its failures.
    return await withCompany(mcId, () => answer(asking));
  } catch (error) {
    log.warn(`[ask] failed — ${errorText(error, 200)}`);
    return refuse('failed', WENT_WRONG);
  } finally {
    running.delete(mcId);
  }
}

/** The older request for one answer as text. */
export async function copilotQuery(mcId: number, question: string) {
  // Passes no chat id, so each request that gets as far as the model starts a chat of its own.
  const result = await askQuery(mcId, { question }, () => {});
  if (result.error) {
    // Callers get 'no-key' as a fixed word for a missing set-up. Other errors come as their
    // sentence, or as the code when there is none.
    const error = result.error === 'not-set-up' ? 'no-key' : (result.errorText ?? result.error);
    return { answer: '', supportingIds: [], kind: 'none' as const, error };
  }
  return { answer: answerText(result), supportingIds: result.rows.map(({ key }) => key), kind: 'summary' as const };
}
