/** Reading a chat back, and the one change that an answer can lead to: a person settling a guessed category. */
import { denyReason, mayRead } from '#core/identity/access';
import { setManualCategory } from '#core/ledger/categorize';
import { rememberMerchantCategory } from '#core/ledger/categorize/merchants';
import { isCategory } from '#shared/categories';
import { indexBy, unique } from '#shared/collections';
import { idOf, integerOrNull, type JsonRecord, record } from '#shared/values';
import { type AskAnswer, keysOf } from './answer/record';
import { categoryWord } from './answer/words';
import { chatExists, chatMessages, getMessage, updateAnswer } from './chats';
import { displayRow } from './display';
import { lookUpRows } from './records';
import { OWN } from './records/filter';
import { NO_NAME } from './records/row';

export interface ChoiceRequest {
  messageId: number;
  blockIndex: number;
  action: 'keep' | 'other';
  category?: string;
}

interface ChoiceResult {
  ok: boolean;
  label: string;
  changed: number;
  error?: string;
}

/** The rows are read again, so that they show today's categories and documents. */
export async function askChat(mcId: number, chatId: string): Promise<AskAnswer[]> {
  // A missing right and an unknown chat both give an empty list, so the caller cannot tell them
  // apart.
  if (!mayRead(mcId, 'txn.read') || !chatExists(mcId, chatId)) return [];
  const answers = chatMessages(mcId, chatId).flatMap(({ answer }) => answer ?? []);
  // One lookup serves the whole chat, because each lookup pairs own transfers anew.
  const found = await lookUpRows(mcId, keysOf(answers.flatMap(({ blocks }) => blocks)));
  const rows = indexBy(found.map(displayRow), ({ key }) => key);
  return answers.map((answer) => ({
    ...answer,
    rows: unique(keysOf(answer.blocks)).flatMap((key) => rows.get(key) ?? []),
  }));
}

function refused(error: string): ChoiceResult {
  return { ok: false, label: '', changed: 0, error };
}

/**
 * The answer comes along with the block, because a change to the block is saved by storing the
 * whole answer. An index that is missing or not an integer becomes -1, which finds no block.
 */
function questionOf(mcId: number, { messageId, blockIndex }: JsonRecord) {
  const answer = getMessage(mcId, idOf(messageId))?.answer;
  const block = answer?.blocks[integerOrNull(blockIndex) ?? -1];
  return answer && block?.type === 'question' ? { answer, block } : null;
}

/**
 * The refusals come before the first write, so a refused choice changes nothing.
 */
export async function askChoose(mcId: number, request: unknown): Promise<ChoiceResult> {
  const given = record(request);
  const block = questionOf(mcId, given)?.block;
  if (!block) return refused('That question is no longer here.');
  const denial = denyReason(mcId, 'docs.add');
  if (denial) return refused(denial);
  // Whatever is not `keep` counts as `other`, and then the request must name the category. For
  // `keep` it comes from the stored question, whatever the request says.
  const action = given.action === 'keep' ? 'keep' : 'other';
  const category = action === 'keep' ? block.category : given.category;
  if (!isCategory(category) || category === OWN) return refused('Pick a category.');

  // An old question must not undo what was settled in the ledger since.
  const rows = (await lookUpRows(mcId, block.keys)).filter((row) => row.category === block.category);
  if (rows.length === 0) return refused(`None of these payments is under ${block.category} any more.`);
  for (const row of rows) {
    // Needed for `keep` too: the category stays the same, but from now on it is one set by hand.
    await setManualCategory(row.mc, row.id, category);
    // A line shown with the dash has no name under which a category could be remembered.
    if (row.name !== NO_NAME) rememberMerchantCategory(row.name, category);
  }
  const label = action === 'keep' ? `Kept as ${categoryWord(category)} ✓` : `Moved to ${category} ✓`;
  // Read again, since another question of the same answer may have been settled meanwhile.
  const asked = questionOf(mcId, given);
  // If the question has gone by now, the categories stay changed and the choice still succeeds; it
  // is just not marked in the chat.
  if (asked) {
    asked.block.chosen = { action, category, label };
    updateAnswer(asked.answer);
  }
  return { ok: true, label, changed: rows.length };
}
